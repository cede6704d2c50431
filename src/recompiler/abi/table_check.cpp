/*
 * Checks the tables of loaded code before they are used as indexes: first each module's, then the
 * main unit's. Within a unit the entries come first and the optional origins after them. That
 * order matters, because a check reads an array only once an earlier one has shown that the
 * pointers it needs are set.
 */
#include "recompiler/abi/table_check.h"

#include <algorithm>

namespace contract {
namespace {

// Looks for a neighbour pair whose left address is greater or equal, so a duplicate address fails
// as well as a descent.
bool entries_ascend(std::span<const Entry> entries) {
    return std::ranges::adjacent_find(entries, std::greater_equal{}, &Entry::address) == entries.end();
}

bool pieces_ascend(std::span<const Piece> pieces) {
    // Pieces may touch or be empty but not overlap: {0,4},{4,8} passes, {0,4},{3,8} fails.
    u32 reached = 0;
    for (const Piece& piece : pieces) {
        if (piece.start < reached || piece.end < piece.start) return false;
        reached = piece.end;
    }
    return true;
}

bool runs_are_in_range(const Origins& origins) {
    for (const Origin& function : std::span(origins.functions, origins.count)) {
        // The tables don't say how many runs there are, but no function has more runs than there are pieces.
        if (u64{function.first} + function.count > u64{origins.count} * origins.piece_count) return false;
        for (const Run& run : std::span(origins.runs + function.first, function.count)) {
            // `end` is exclusive, so it may equal `piece_count`.
            if (run.first > run.end || run.end > origins.piece_count) return false;
        }
    }
    return true;
}

// `owners` holds one item for each entry, which is why the length comes from outside.
bool owners_are_in_range(const Origins& origins, size_t entry_count) {
    return origins.stale && std::ranges::all_of(std::span(origins.owners, entry_count), [&](u32 owner) {
               return owner == no_origin || owner < origins.count;
           });
}

/// `origins` may be null.
bool unit_is_sound(std::span<const Entry> entries, const Origins* origins) {
    if (!entries_ascend(entries)) return false;
    if (!origins) return true;
    if (origins->owners && !owners_are_in_range(*origins, entries.size())) return false;
    // A unit without pieces is never compared with the guest's code.
    if (!origins->pieces || origins->piece_count == 0) return true;
    return origins->functions && origins->runs && origins->stale && origins->starts &&
           pieces_ascend({origins->pieces, origins->piece_count}) && runs_are_in_range(*origins);
}

} // namespace

bool tables_are_sound(const LoadedCode& code) {
    for (size_t index = 0; index < code.modules.size(); ++index) {
        const Module& module = code.modules[index];
        if (!module.name || !module.base || (module.count != 0 && !module.entries)) return false;
        // Slot 0 of `origins` is the main unit's, so module 0 has slot 1.
        if (!unit_is_sound({module.entries, module.count}, code.origins ? &code.origins[1 + index] : nullptr))
            return false;
    }
    return unit_is_sound(code.entries, code.origins);
}

} // namespace contract
