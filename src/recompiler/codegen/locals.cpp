/*
 * Rewrites a function body so that the guest state it uses lives in C locals. `keep_in_locals`
 * scans the lines, lets `find_stores` decide what each must store, groups the budget exits, and
 * then writes declarations, macros and the rewritten lines. Stores go through `SYNC_OUT`, which is
 * redefined in the middle of the output when the set changes, so a definition must stand before
 * the line that uses it. The scan has to come first, because it fills the slot set that the later
 * steps take.
 */
#include "recompiler/codegen/locals.h"

#include <algorithm>
#include <bit>
#include <map>
#include <stdexcept>
#include <vector>

#include <fmt/ranges.h>

#include "base/text.h"
#include "recompiler/codegen/liveness.h"
#include "recompiler/codegen/scan.h"
#include "recompiler/codegen/text.h"

namespace recompiler {
namespace {

/// Where the budget ends, the code stores some locals and leaves. So many of the most frequent sets of locals
/// have an exit each; all rarer ones share one more.
constexpr size_t own_exit_count = 16;

/// What a function keeps in locals.
struct Locals {
    SlotSet slots = 0;
    // Set when at least one block head needs a budget exit.
    bool budget = false;
    bool page_tables = false;
};

template <class Visit> void for_each_local(SlotSet slots, Visit visit) {
    // Each round clears the lowest set bit, so the slots come in ascending order: 0b1010 visits 1,
    // then 3.
    for (; slots != 0; slots &= slots - 1)
        visit(local_register_decl(static_cast<u32>(std::countr_zero(slots))));
}

std::vector<ScannedLine> scan_lines(std::string_view body, SlotSet& used) {
    std::vector<ScannedLine> lines;
    // One state serves all lines, so that open braces and unfinished statements carry over to the
    // next line.
    ScanState state;
    for (const std::string_view line : base::split_lines(body))
        lines.push_back(rewrite_context_uses(line, used, state));
    return lines;
}

std::vector<SlotSet> plan_budget_exits(std::span<const LineStores> stores) {
    std::map<SlotSet, size_t> counts;
    for (const LineStores& line : stores) {
        if (line.at_budget_exit) ++counts[*line.at_budget_exit];
    }
    std::vector<std::pair<SlotSet, size_t>> by_frequency(counts.begin(), counts.end());
    // Sets with equal counts keep the map's order, so the same body gives the same numbering of
    // exits.
    std::stable_sort(by_frequency.begin(), by_frequency.end(),
                     [](auto a, auto b) { return a.second > b.second; });

    std::vector<SlotSet> exits;
    for (const auto& [set, count] : by_frequency) {
        // The comparison lets in one more than `own_exit_count`. With 20 different sets, exits 0
        // to 15 hold one set each, the 17th set opens exit 16, and the last three are merged into
        // it. A merged exit may store more than a block needs, which merely writes current values.
        if (exits.size() <= own_exit_count)
            exits.push_back(set);
        else
            exits.back() |= set;
    }
    return exits;
}

void declare_local(std::string& out, const LocalDecl& local) {
    write_indented(out, "{} {} = {};", local.type, local.name, local.in_context);
}

void declare_locals(std::string& out, const Locals& locals) {
    // Each local starts with the context's value, so at entry none differs from it, as the forward
    // pass in liveness.cpp assumes. FPSCR is masked out because it is declared below, together
    // with its macro.
    for_each_local(locals.slots & ~slot_bit(fpscr_slot),
                   [&](const LocalDecl& local) { declare_local(out, local); });
    out += "#undef SYNC_OUT\n#undef SYNC_IN\n";
    if (locals.slots & slot_bit(fpscr_slot)) {
        declare_local(out, local_register_decl(fpscr_slot));
        out += "#undef FPSCR\n#define FPSCR(c) fpscr_\n";
    }
    if (locals.budget) {
        write_indented(out, "int32_t budget_ = ctx->budget;");
        out += "#undef BUDGET_LEFT\n#define BUDGET_LEFT budget_\n";
    }
    if (locals.page_tables) {
        write_indented(
            out, "uint8_t *const *read_pages_ = ctx->read_pages, *const *write_pages_ = ctx->write_pages;");
        out += "#undef READ_PAGES\n#undef WRITE_PAGES\n";
        out += "#define READ_PAGES(c) read_pages_\n#define WRITE_PAGES(c) write_pages_\n";
    }
}

void define_reload(std::string& out, const Locals& locals) {
    std::vector<std::string> reloads;
    for_each_local(locals.slots, [&](const LocalDecl& local) {
        reloads.push_back(local.name + " = " + local.in_context + ";");
    });
    if (locals.budget) reloads.emplace_back("budget_ = ctx->budget;");
    if (locals.page_tables)
        reloads.emplace_back("read_pages_ = ctx->read_pages; write_pages_ = ctx->write_pages;");
    write_line(out, "#define SYNC_IN() do {{ {} }} while (0)", fmt::join(reloads, " "));
}

// For slots 0 and 1 and a local budget, the body becomes `ctx->r[0] = reg0_; ctx->r[1] = reg1_;
// ctx->budget = budget_;`.
void define_sync(std::string& out, SlotSet stores, bool budget_in_local) {
    out += "#undef SYNC_OUT\n#define SYNC_OUT() do { ";
    for_each_local(stores, [&](const LocalDecl& local) {
        out.append(local.in_context).append(" = ").append(local.name).append("; ");
    });
    // The budget has no slot and is not tracked, so it is stored even when the set is empty.
    if (budget_in_local) out += "ctx->budget = budget_; ";
    out += "} while (0)\n";
}

/// Turns `BLOCK(address, count);` into a `BLOCK_TO` that names its exit.
void write_block_head(std::string& out, std::string_view line, SlotSet stores,
                      std::span<const SlotSet> exits) {
    constexpr std::string_view macro = "BLOCK(", end = ");";
    line = line.substr(0, line.find_last_not_of(" \t") + 1);
    const size_t at = line.find(macro);
    if (at == line.npos || !line.ends_with(end)) throw std::logic_error("a block's check");
    line.remove_suffix(end.size());
    // The last exit is left out of the search, so a set that is not found gets the last index,
    // which is its own exit or the shared one. `exits` is not empty here, since this block's set
    // was counted.
    const auto exit = std::find(exits.begin(), exits.end() - 1, stores) - exits.begin();
    // With exit 2, `BLOCK(0x1000, 5);` becomes `BLOCK_TO(0x1000, 5, out_of_budget_2);`.
    write_line(out, "{}BLOCK_TO({}, out_of_budget_{});", line.substr(0, at), line.substr(at + macro.size()),
               exit);
}

void write_budget_exits(std::string& out, std::span<const SlotSet> exits) {
    for (size_t exit = 0; exit < exits.size(); ++exit) {
        // The budget is in a local whenever there are exits, hence the constant `true`.
        define_sync(out, exits[exit], true);
        write_indented(out, "OUT_OF_BUDGET_AT(out_of_budget_{});", exit);
    }
}

} // namespace

std::string keep_in_locals(std::string_view body) {
    Locals locals;
    const std::vector<ScannedLine> lines = scan_lines(body, locals.slots);
    const std::vector<LineStores> stores = find_stores(lines, locals.slots);
    const std::vector<SlotSet> exits = plan_budget_exits(stores);
    locals.budget = !exits.empty();
    // A plain text search: a match that is no memory access costs just two unused locals.
    locals.page_tables = body.find("mem_") != body.npos;

    std::string out;
    out.reserve(body.size() * 3 / 2);
    declare_locals(out, locals);
    define_reload(out, locals);
    SlotSet stored = 0; // what the `SYNC_OUT` in force stores
    define_sync(out, stored, locals.budget);

    for (size_t i = 0; i < lines.size(); ++i) {
        const std::string& text = lines[i].text;
        // This one line gives way to all the planned exits. Without block heads there are none,
        // and it is dropped.
        if (text.ends_with("OUT_OF_BUDGET();")) {
            write_budget_exits(out, exits);
            continue;
        }
        if (stores[i].at_sync && *stores[i].at_sync != stored) {
            stored = *stores[i].at_sync;
            define_sync(out, stored, locals.budget);
        }
        if (stores[i].at_budget_exit)
            write_block_head(out, text, *stores[i].at_budget_exit, exits);
        else
            out.append(text).push_back('\n');
    }
    return out;
}

} // namespace recompiler
