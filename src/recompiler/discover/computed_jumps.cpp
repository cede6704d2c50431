#include "recompiler/discover/computed_jumps.h"

#include "recompiler/discover/plausible.h"
#include "recompiler/discover/walk.h"

namespace recompiler::discovery {
namespace {

constexpr size_t max_unrolled_length = 256;
/// How many instructions before the jump its index may be tripled.
constexpr u32 max_tripling_distance = 4;
/// In bytes, from a Thumb `switch` to its cases.
constexpr u32 max_case_distance = 0x8000;

/// Looks for ADD index, Rn, Rn, LSL #1.
bool index_is_tripled(const GuestModule& module, u32 jump) {
    const u32 index = bits(module.word(jump), 0, 4);
    for (u32 back = 1; back <= max_tripling_distance && module.contains(jump - 4 * back, 4); ++back) {
        const u32 word = module.word(jump - 4 * back);
        const bool triples = (word & 0x0FE00FF0) == 0x00800080 && bits(word, 16, 4) == bits(word, 0, 4);
        if (triples && bits(word, 12, 4) == index) return true;
    }
    return false;
}

/// The nearest PUSH of LR in that direction, which begins a function; or else where the search ends.
u32 function_border(const State& state, u32 jump, i32 step) {
    u32 address = jump;
    for (u32 distance = 0; distance < max_case_distance && state.module.contains(address, 2); distance += 2) {
        const bool pushes_lr = (state.module.halfword(address) & 0xFF00) == 0xB500;
        if (pushes_lr && state.kind_at(address) != ByteKind::data) break;
        address += step;
    }
    return address;
}

/// Looks for an LDRB that reads one byte before the return address, and for what turns an entry into a case.
bool reads_table_at_return(const GuestModule& module, u32 routine) {
    constexpr u32 length = 6;
    if (routine % 4 != 0 || !module.contains(routine, 4 * length)) return false;
    if ((module.word(routine) & 0xFFFF0FFF) != 0xE55E0001) return false;
    for (u32 i = 1; i < length; ++i)
        if (is_case_from_link(module.word(routine + 4 * i))) return true;
    return false;
}

} // namespace

std::vector<u32> unrolled_loop_entries(const State& state, u32 jump) {
    const GuestModule& module = state.module;
    const u32 first = jump + 8;
    std::vector<u32> run;
    for (u32 address = first; classify_at(module, {address, false}).kind == ControlKind::Plain;
         address += 4) {
        if (state.kind_at(address) == ByteKind::data || run.size() == max_unrolled_length) return {};
        // A table of addresses or offsets would pass for instructions under the condition "equal".
        if (module.word(address) >> 24 == 0) return {};
        run.push_back(address);
    }
    if (!looks_like_code(module, {first, false}, run, false)) return {};

    const size_t stride = index_is_tripled(module, jump) ? 3 : 1;
    std::vector<u32> entries;
    for (size_t i = 0; i < run.size(); i += stride) entries.push_back(run[i]);
    return entries;
}

bool is_thumb_switch(u16 instruction) {
    return (instruction & 0xFF87) == 0x4687;
}

std::vector<u32> thumb_switch_cases(const State& state, u32 jump, std::span<const u32> literals) {
    // No table says how long it is, and the next function's follows at once: only the addresses tell.
    const u32 low = function_border(state, jump, -2), high = function_border(state, jump, 2);
    const auto is_case = [&](u32 address) {
        return address % 2 == 0 && address - low < high - low && state.module.contains(address, 2) &&
               state.kind_at(address) != ByteKind::data;
    };
    const std::map<u32, u32>& pointers = state.module.constant_pointers;
    std::vector<u32> cases;
    for (u32 slot : literals) {
        for (auto row = pointers.find(slot);
             row != pointers.end() && row->first == slot && is_case(row->second); ++row, slot += 4)
            cases.push_back(row->second);
    }
    return cases;
}

std::optional<ByteTable> byte_table_behind_call(const GuestModule& module, u32 routine, u32 address) {
    if (!module.contains(address) || !reads_table_at_return(module, routine)) return std::nullopt;
    const u8* const table = &module.code[address - module.code_base];
    ByteTable found{.size = table[0] + 2u, .cases = {}};
    if (!module.contains(address, found.size)) return std::nullopt;
    for (u32 i = 1; i < found.size; ++i) found.cases.push_back(address + 2 * table[i]);
    return found;
}

} // namespace recompiler::discovery
