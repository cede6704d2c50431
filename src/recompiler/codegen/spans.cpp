/*
 * Finds loads or stores that can share one look-up by reading the text already written for a
 * function. `group_accesses` walks the instructions and gathers accesses off one unchanged
 * register value; `Planner` then sorts each group by offset and cuts it into clusters of bounded
 * length. A cluster of two or more becomes a named declaration plus an entry per access, and an
 * access without an entry is written as a plain memory call.
 */
#include "recompiler/codegen/spans.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

#include "recompiler/codegen/scan.h"

namespace recompiler {
namespace {

/// A longer span would cross a page's end too often to be worth the look-up.
constexpr i32 max_span_length = 512;

/// After a statement with any of these, the host may have taken pages away.
constexpr std::array<std::string_view, 12> stop_tokens = {
    "CALL(",      "CALL_RETURNING(", "SVC(",     "SVC_TICK(",   "SVC_WAIT(",     "SVC_RELEASE(",
    "INTERPRET(", "RETURN",          "JUMP_TO(", "VFP_VECTOR(", "OUT_OF_BUDGET", "SYNC_",
};

struct Item {
    MemoryAccess access;
    u32 index = 0; // within its instruction

    i32 end() const { return access.offset + static_cast<i32>(access.size); }
};

/// Accesses off a register that holds one value from the instruction at `start` to the last of them.
struct Group {
    // The declaration goes before this instruction, where the register already holds the value
    // that the whole group uses.
    u32 start = 0;
    std::vector<Item> items;
};

/// For each register, the index of the group that still takes accesses.
using OpenGroups = std::array<std::optional<size_t>, 16>;

bool ends_stretch(std::string_view text) {
    return std::any_of(stop_tokens.begin(), stop_tokens.end(),
                       [&](std::string_view token) { return text.find(token) != text.npos; });
}

// An update closes a group just as a write does: after `ctx->r[3] += 4;` the same offsets mean
// other addresses.
void close_written_registers(std::string_view text, OpenGroups& open) {
    constexpr std::string_view prefix = "ctx->r[";
    for (size_t at = text.find(prefix); at != text.npos; at = text.find(prefix, at + 1)) {
        const auto use = match_indexed_use(text.substr(at), prefix, "]");
        if (use && use->index < open.size() && classify_use(text, at, at + use->length) != UseKind::Read)
            open[use->index].reset();
    }
}

// Both lists must run in the same order. Each instruction takes the accesses at the front that
// carry its address, so one out of order would hold up those behind it.
std::vector<Group> group_accesses(std::span<const u32> entries, std::span<const InstructionText> instructions,
                                  std::span<const MemoryAccess> accesses) {
    std::vector<Group> groups;
    OpenGroups open;
    for (const auto& [address, text] : instructions) {
        size_t count = 0;
        while (count < accesses.size() && accesses[count].address == address) ++count;
        const auto own = accesses.first(count);
        // Done before the `continue` below, so that the next instruction finds its own accesses in
        // front.
        accesses = accesses.subspan(count);

        // Control can reach an entry from elsewhere, without passing a declaration that stands
        // earlier.
        if (std::binary_search(entries.begin(), entries.end(), address)) open = {};
        if (ends_stretch(text)) {
            open = {};
            continue;
        }
        for (u32 index = 0; index < own.size(); ++index) {
            auto& group = open[own[index].base_register];
            if (!group) {
                group = groups.size();
                groups.push_back({address, {}});
            }
            groups[*group].items.push_back({own[index], index});
        }
        // Comes last because an access uses the register's value from before its instruction: `ldr
        // r0, [r0]` still joins the old group and then closes it.
        close_written_registers(text, open);
    }
    return groups;
}

class Planner {
public:
    // A store span is declared at the group's start even if a load opened the group.
    void add_spans(const Group& group, bool store) {
        std::vector<Item> items;
        std::copy_if(group.items.begin(), group.items.end(), std::back_inserter(items),
                     [&](const Item& item) { return item.access.store == store; });
        std::stable_sort(items.begin(), items.end(),
                         [](const Item& a, const Item& b) { return a.access.offset < b.access.offset; });

        // With words at 0, 508 and 512 the limit is 512: the second ends exactly there and fits,
        // while the third ends at 516 and starts a new cluster. Being alone, it gets no span.
        for (auto first = items.begin(); first != items.end();) {
            const i32 limit = first->access.offset + max_span_length;
            const auto last =
                std::find_if(first, items.end(), [&](const Item& item) { return item.end() > limit; });
            if (last - first >= 2) add_span(group.start, {first, last});
            first = last;
        }
    }

    SpanPlan plan;

private:
    void add_span(u32 declared_at, std::span<const Item> cluster) {
        const MemoryAccess& first = cluster.front().access;
        const std::string name = fmt::format("hs{}_", count++);
        i32 end = first.offset;
        for (const Item& item : cluster) {
            // A higher offset may end sooner: a word at 0 and a byte at 1 end at 4, not 2.
            end = std::max(end, item.end());
            plan.accesses[{item.access.address, item.index}] = {
                name, static_cast<u32>(item.access.offset - first.offset)};
        }
        plan.declarations[declared_at].push_back(
            {name, first.base_register, first.offset, static_cast<u32>(end - first.offset), first.store});
    }

    // Runs on across the groups of one plan, which keeps the span names distinct.
    u32 count = 0;
};

} // namespace

SpanPlan hoist_spans(std::span<const u32> entries, std::span<const InstructionText> instructions,
                     std::span<const MemoryAccess> accesses) {
    Planner planner;
    for (const Group& group : group_accesses(entries, instructions, accesses)) {
        planner.add_spans(group, false);
        planner.add_spans(group, true);
    }
    return std::move(planner.plan);
}

std::string span_read_text(const std::optional<SpanUse>& span, u32 size, std::string_view address) {
    if (!span) return fmt::format("mem_read{}(ctx, {})", size * 8, address);
    return fmt::format("SPAN_READ{}({}, {}, {})", size * 8, span->name, span->delta, address);
}

std::string span_write_text(const std::optional<SpanUse>& span, u32 size, std::string_view address,
                            std::string_view value) {
    if (!span) return fmt::format("mem_write{}(ctx, {}, {})", size * 8, address, value);
    return fmt::format("SPAN_WRITE{}({}, {}, {}, {})", size * 8, span->name, span->delta, address, value);
}

} // namespace recompiler
