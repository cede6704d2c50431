#include "recompiler/discover/computed_jumps.h"

#include <bit>

#include "base/bytes.h"
#include "recompiler/discover/plausible.h"
#include "recompiler/discover/walk.h"

namespace recompiler::discovery {
namespace {

constexpr size_t max_unrolled_length = 256;
/// The index of an unrolled loop may be tripled this many instructions before the jump.
constexpr u32 max_tripling_distance = 4;
/// The comparison that bounds a `switch`, and the ADR that names its table, stand at most this many
/// instructions before its jump.
constexpr u32 max_preparation = 16;
/// More cases than any real `switch` has, and few enough to read them for every jump of a hostile program.
constexpr u32 max_counted_cases = 4096;
/// The cases of a Thumb `switch` lie at most this many bytes from it.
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

/// Goes back from `address`, over at most `reach` instructions, to the first for which `read` gives a value.
std::optional<u32> read_before(const GuestModule& module, u32 address, u32 reach, auto read) {
    for (u32 at = address - 4; address - at <= 4 * reach && module.contains(at, 4); at -= 4)
        if (const std::optional<u32> found = read(module.word(at), at)) return found;
    return std::nullopt;
}

/// The literal that the nearest LDR before `address` loads into register `number`. Compilers move such a load
/// out of loops, so it may be far away.
std::optional<u32> loaded_literal(const GuestModule& module, u32 address, u32 number) {
    constexpr u32 max_distance = 0x1000;
    return read_before(module, address, max_distance, [&](u32 word, u32 at) -> std::optional<u32> {
        const bool loads = (word & 0x0F7FF000) == (0x051F0000 | number << 12);
        const u32 literal = loads ? classify_arm(word, at).target : 0;
        return loads && module.contains(literal, 4) ? std::optional(module.word(literal)) : std::nullopt;
    });
}

u32 immediate_operand(u32 word) {
    return std::rotr(bits(word, 0, 8), static_cast<int>(2 * bits(word, 8, 4)));
}

/// How a `switch` table among the constants stores an entry.
struct Count {
    u32 size = 0;
    bool is_signed = false;
};

/// The kind of entry that the instruction loads, if it adds a table's address and an index, both in
/// registers.
std::optional<Count> loaded_count(u32 word) {
    switch (word & 0x0FF00FF0) {
    case 0x07D00000: return Count{1, false}; // LDRB
    case 0x019000B0: return Count{2, false}; // LDRH
    case 0x019000D0: return Count{1, true};  // LDRSB
    case 0x019000F0: return Count{2, true};  // LDRSH
    default: return std::nullopt;
    }
}

std::optional<u32> read_count(const GuestModule& module, Count count, u32 address) {
    const auto bytes = base::slice(module.constants, address - module.constants_base, count.size);
    if (!bytes) return std::nullopt;
    const u32 value = count.size == 2 ? base::load<u16>(bytes->data()) : bytes->front();
    return count.is_signed ? static_cast<u32>(sign_extend(value, 8 * count.size)) : value;
}

/// The nearest PUSH of LR in the direction of `step`, where a function begins; without one, where the search
/// ended.
u32 function_border(const State& state, u32 jump, i32 step) {
    u32 address = jump;
    for (u32 distance = 0; distance < max_case_distance && state.module.contains(address, 2); distance += 2) {
        const bool pushes_lr = (state.module.halfword(address) & 0xFF00) == 0xB500;
        if (pushes_lr && state.kind_at(address) != ByteKind::data) break;
        address += step;
    }
    return address;
}

/// Looks for an LDRB that reads the table's first byte, at LR - 1, and for the instruction that turns an
/// entry into a case's address.
bool reads_table_at_return(const GuestModule& module, u32 routine) {
    constexpr u32 length = 6;
    if (routine % 4 != 0 || !module.contains(routine, 4 * length)) return false;
    if ((module.word(routine) & 0xFFFF0FFF) != 0xE55E0001) return false;
    for (u32 i = 1; i < length; ++i)
        if (is_case_from_link(module.word(routine + 4 * i))) return true;
    return false;
}

} // namespace

std::optional<u32> address_table_of(const GuestModule& module, u32 load) {
    constexpr u32 pc = 15;
    const u32 base = bits(module.word(load), 16, 4);
    if (base == pc) return load + 8;
    return read_before(module, load, max_preparation, [&](u32 word, u32 address) -> std::optional<u32> {
        if (bits(word, 12, 4) != base) return std::nullopt;
        switch (word & 0x0FFF0000) {
        case 0x028F0000: return address + 8 + immediate_operand(word);
        case 0x024F0000: return address + 8 - immediate_operand(word);
        default: return std::nullopt;
        }
    });
}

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

std::vector<u32> counted_switch_cases(const State& state, u32 jump) {
    const GuestModule& module = state.module;
    if (!module.contains(jump - 4, 4)) return {};
    const u32 load = module.word(jump - 4);
    const auto count = loaded_count(load);
    if (!count || bits(load, 12, 4) != bits(module.word(jump), 0, 4)) return {};

    const auto table = loaded_literal(module, jump, bits(load, 16, 4));
    if (!table) return {};
    const auto last = read_before(module, jump, max_preparation, [&](u32 word, u32 address) {
        const bool compares_registers = (word & 0x0FF0FFF0) == 0x01500000;
        if (!compares_registers) return compared_number(word);
        return std::optional(loaded_literal(module, address, bits(word, 0, 4)).value_or(max_counted_cases));
    });
    if (!last || *last >= max_counted_cases) return {};

    std::vector<u32> cases;
    for (u32 index = 0; index <= *last; ++index) {
        const auto skipped = read_count(module, *count, *table + index * count->size);
        const u32 address = jump + 8 + 4 * skipped.value_or(0);
        if (!skipped || !module.contains(address, 4) || state.kind_at(address) == ByteKind::data) return {};
        cases.push_back(address);
    }
    return cases;
}

std::optional<u32> compared_number(u32 word) {
    const bool compares_immediate = (word & 0x0FF0F000) == 0x03500000;
    if (!compares_immediate) return std::nullopt;
    return immediate_operand(word);
}

bool is_thumb_switch(u16 instruction) {
    return (instruction & 0xFF87) == 0x4687;
}

std::vector<u32> thumb_switch_cases(const State& state, u32 jump, std::span<const u32> literals) {
    // The table doesn't say how long it is, and the next function's table follows at once. Only the addresses
    // in it tell where it ends.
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
