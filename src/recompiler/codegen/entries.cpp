/*
 * Gathers generated C in three strings: a unit's own definitions go straight into `text`, while
 * the rows of the module and origin tables wait in `module_rows` and `origins_rows` until `finish`
 * wraps them in arrays. `add_unit` first merges functions and overrides into one map ordered by
 * address. That map supplies the entry rows, their count and the owners column, so these agree row
 * for row. `finish` comes once, after the last unit, because it moves `text` out.
 */
#include "recompiler/codegen/entries.h"

#include <algorithm>
#include <map>
#include <vector>

#include <fmt/ranges.h>

#include "recompiler/abi/contract.h"
#include "recompiler/codegen/origins.h"
#include "recompiler/codegen/text.h"

namespace recompiler {
namespace {

// `owner` is an index into the unit's `kept`, the same index that numbers the stale and start
// arrays; an override belongs to no function and gets `no_origin`.
struct EntryRow {
    std::string_view code;
    u32 owner = contract::no_origin;
};

/// By address, bit 0 set for Thumb.
using EntryMap = std::map<u32, EntryRow>;

/// A function owns its start. Any other shared entry goes to the function with the lowest start.
EntryMap collect_entries(const UnitTables& unit) {
    EntryMap entries;
    for (u32 index = 0; index < unit.kept.size(); ++index) {
        const KeptFunction& kept = unit.kept[index];
        const EntryRow row{kept.name, index};
        const u32 state = kept.function->thumb;
        // `try_emplace` leaves an existing row alone, so the earliest function in `kept` keeps a
        // shared address. The assignment below replaces whatever is there, so a start goes to its
        // own function even when an earlier one listed it. A Thumb start of 0x1000 gets the key
        // 0x1001.
        for (const u32 address : unit.entries[index]) entries.try_emplace(address | state, row);
        entries[kept.start | state] = row;
    }
    // Runs last so that an override replaces a function's row. The address is used as given: to
    // match a Thumb row it has to carry bit 0 already.
    for (const OverrideSpec& spec : unit.overrides)
        entries[spec.address] = {spec.override_name, contract::no_origin};
    return entries;
}

/// A module's name comes from its file, and must not be able to end the literal and go on as code.
std::string string_literal(std::string_view text) {
    std::string literal = "\"";
    for (const char c : text) {
        // Three octal digits are the most that a C escape takes, so a digit that follows stays
        // separate: a quote and then 7 give `\0427`, read back as `\042` and `7`. Escaping `?`
        // rules out trigraphs.
        if (c >= ' ' && c <= '~' && c != '"' && c != '\\' && c != '?')
            literal += c;
        else
            literal += fmt::format("\\{:03o}", static_cast<u8>(c));
    }
    return literal + '"';
}

/// The two tables that the host writes to switch a function off. C has no empty arrays.
void write_switches(std::string& out, const UnitTables& unit) {
    const size_t size = std::max<size_t>(unit.kept.size(), 1);
    std::vector<std::string> starts;
    for (const KeptFunction& kept : unit.kept) starts.push_back(fmt::format("0x{:08X}u", kept.start));
    write_line(out, "RECOMP_HIDDEN uint8_t {}recomp_stale[{}];", unit.prefix, size);
    write_line(out, "RECOMP_HIDDEN uint32_t {}recomp_starts[{}] = {{{}}};", unit.prefix, size,
               fmt::join(starts, ", "));
}

void write_origins(std::string& out, std::string_view prefix, const UnitOrigins& origins,
                   const EntryMap& entries) {
    write_line(out, "static const Piece {}origin_pieces[] = {{", prefix);
    for (const contract::Piece& piece : origins.pieces)
        write_indented(out, "{{0x{:08X}u, 0x{:08X}u, 0x{:016X}ull}},", piece.start, piece.end, piece.hash);
    write_line(out, "}};");

    write_line(out, "static const Origin {}origin_functions[] = {{", prefix);
    for (const contract::Origin& origin : origins.functions)
        write_indented(out, "{{{}, {}, 0x{:08X}u}},", origin.first, origin.count, origin.start);
    write_line(out, "}};");

    write_line(out, "static const Run {}origin_runs[] = {{", prefix);
    for (const contract::Run& run : origins.runs) write_indented(out, "{{{}, {}}},", run.first, run.end);
    write_line(out, "}};");

    write_line(out, "static const uint32_t {}origin_owners[] = {{", prefix);
    // Walks the same map as the entry table, so owner n belongs to entry n.
    for (const auto& [address, row] : entries) write_indented(out, "{}u,", row.owner);
    write_line(out, "}};\n");
}

} // namespace

void EntriesFile::add_unit(const UnitTables& unit) {
    const std::string_view prefix = unit.prefix;
    const EntryMap entries = collect_entries(unit);

    write_line(text, "#include \"{}functions.h\"\n", prefix);
    if (unit.module_name) {
        const u32 end = unit.image.code_base + static_cast<u32>(unit.image.code.size());
        write_indented(module_rows, "{{{0}, &{1}base, 0x{2:X}u, {3}, {1}entries}},",
                       string_literal(*unit.module_name), prefix, end, entries.size());
        ++module_count;
        write_line(text, "uint32_t {}base;", prefix);
        write_line(text, "static const Entry {}entries[] = {{", prefix);
    } else {
        write_line(text, "RECOMP_EXPORT const uint32_t recomp_entry_count = {};", entries.size());
        write_line(text, "RECOMP_EXPORT const Entry recomp_entries[] = {{");
    }
    for (const auto& [address, row] : entries) write_indented(text, "{{0x{:08X}u, {}}},", address, row.code);
    write_line(text, "}};\n");
    write_switches(text, unit);

    const UnitOrigins origins = trace_origins(unit.image, unit.kept);
    // A unit without pieces still gets a row, with null pointers in place of the tables. Rows thus
    // follow the order of `add_unit`: with the executable first, module k has origin row k + 1.
    std::string tables = "0, 0, 0, 0";
    if (!origins.pieces.empty()) {
        write_origins(text, prefix, origins, entries);
        tables =
            fmt::format("{0}origin_pieces, {0}origin_functions, {0}origin_runs, {0}origin_owners", prefix);
    }
    write_indented(origins_rows, "{{{0}, {1}, {2}, {3}recomp_stale, {3}recomp_starts}},", unit.kept.size(),
                   origins.pieces.size(), tables, prefix);
}

std::string EntriesFile::finish() {
    write_line(text, "RECOMP_EXPORT const uint32_t recomp_abi = RECOMP_ABI;");
    write_line(text, "RECOMP_EXPORT const uint32_t recomp_generation = {}u;", contract::recomp_generation);
    write_line(text, "RECOMP_EXPORT const uint32_t recomp_module_count = {};", module_count);
    write_line(text, "RECOMP_EXPORT const Module recomp_modules[] = {{\n{}}};", module_rows);
    write_line(text, "RECOMP_EXPORT const Origins recomp_origins[] = {{\n{}}};", origins_rows);
    return std::move(text);
}

} // namespace recompiler
