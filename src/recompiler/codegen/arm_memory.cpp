// ARM loads and stores: single, swapping, exclusive and multiple.
#include <array>
#include <bit>

#include "recompiler/codegen/arm.h"
#include "recompiler/codegen/formulas.h"

namespace recompiler {
namespace {

/// The addressing that single transfers share. `open` declares `base` and the offset address `oa`.
class Transfer {
public:
    // Post-indexed addressing (bit 24 clear) writes the base back whatever bit 21 says; with
    // pre-indexing, bit 21 decides. An empty `immediate` means that the offset comes from a
    // register.
    Transfer(const Instruction& in, std::optional<u32> immediate)
        : base(in.reg(16)), data(in.reg(12)), writes_back(!in.flag(24) || in.flag(21)), in(in),
          pre_indexed(in.flag(24)), adds(in.flag(23)), immediate(immediate) {}

    // Callers must test this before open(), because the interpreter's statement replaces the whole
    // text and no brace may be left open.
    bool writes_back_to_pc() const { return writes_back && base == pc_register; }

    // Leaves a brace open for the function that writes the access to close. LDR r0, [r1, #-8]
    // gives `oa = base - 0x8u`. With an immediate, `register_offset` is ignored.
    void open(std::string_view register_offset) const {
        in.line("{{ uint32_t base = {}, oa = base {} {};", in.operand(base), adds ? '+' : '-',
                immediate ? hex_text(*immediate) : register_offset);
    }

    /// `word` is 1 for the second half of a doubleword.
    std::string read(u32 size, i32 word = 0) const {
        // Building this text also records the access through span(). So call it once for each
        // access, in the order in which the accesses happen; a second call would shift the
        // numbering that record_access relies on.
        return span_read_text(span(size, word, false), size, at(word));
    }
    std::string write(u32 size, std::string_view value, i32 word = 0) const {
        return span_write_text(span(size, word, true), size, at(word), narrowed(size, value));
    }

    const u32 base;
    const u32 data;
    const bool writes_back;

private:
    std::string at(i32 word) const {
        // Post-indexed transfers use the unchanged base, and `oa` serves just for the write-back.
        return fmt::format("{}{}", pre_indexed ? "oa" : "base", word ? " + 4" : "");
    }

    // Only a constant distance from a register other than PC can be covered by a span. Nothing
    // else is recorded.
    std::optional<SpanUse> span(u32 size, i32 word, bool store) const {
        if (!immediate || base == pc_register) return std::nullopt;
        const i32 distance = pre_indexed ? static_cast<i32>(*immediate) : 0;
        // The distance is measured from the register's value before the write-back. For the second
        // word of a doubleword at [r1, #-8] it is -8 + 4 = -4, and for a post-indexed access it
        // starts from 0.
        return record_access(in, base, (adds ? distance : -distance) + word * 4, size, store);
    }

    // A reference, so a Transfer must not outlive the instruction it was made from.
    const Instruction& in;
    const bool pre_indexed;
    const bool adds;
    const std::optional<u32> immediate;
};

bool is_load(const Instruction& in) {
    return in.flag(20);
}

// An amount of 0 has a special meaning for three of the shifts: LSR and ASR then shift by 32, and
// ROR becomes a rotation by one through the carry. Addressing leaves the carry flag alone, so no
// carry text is needed.
std::string scaled_offset_text(const Instruction& in) {
    const std::string m = in.operand(in.reg(0));
    const u32 amount = in.field(7, 5);
    switch (static_cast<Shift>(in.field(5, 2))) {
    case Shift::Lsl: return fmt::format("({} << {})", m, amount);
    case Shift::Lsr: return amount ? fmt::format("({} >> {})", m, amount) : "0";
    case Shift::Asr: return fmt::format("(uint32_t)((int32_t){} >> {})", m, amount ? amount : 31);
    default:
        return amount ? fmt::format("ror32({}, {})", m, amount)
                      : fmt::format("(((uint32_t)ctx->c << 31) | ({} >> 1))", m);
    }
}

/// Ends the braces of a load into PC. A pop is taken for a return, anything else for a jump.
Flow close_with_jump(const Instruction& in, std::string_view target, bool is_pop) {
    // The closing brace goes in the same text as the jump, as nothing may follow the jump in the
    // block.
    in.leave("{}({}); }}", is_pop ? "RETURN_TO_A" : "JUMP_TO", target);
    return Flow::leaves;
}

Flow write_word_load(const Instruction& in, const Transfer& transfer, u32 size) {
    // The value is held in `v`, so the write-back can come next without disturbing it.
    in.line("uint32_t v = {};", transfer.read(size));
    // Skipped when both name one register, because the loaded value wins. It must stand before the
    // jump, after which nothing in the block runs.
    if (transfer.writes_back && transfer.base != transfer.data) in.line("ctx->r[{}] = oa;", transfer.base);
    if (transfer.data == pc_register) {
        // Matches LDR PC, [SP], #4, the pop of a single register: immediate offset, post-indexed,
        // added, base 13, offset 4.
        const bool is_ldr_pc_sp_4 = (in.opcode & 0x038F0FFF) == 0x008D0004;
        return close_with_jump(in, "v", is_ldr_pc_sp_4);
    }
    in.line("ctx->r[{}] = v; }}", transfer.data);
    return Flow::continues;
}

Flow write_word_store(const Instruction& in, const Transfer& transfer, u32 size) {
    // Stored before the write-back, so a register that is both base and data is stored with its
    // old value.
    in.line("{};", transfer.write(size, in.late_operand(transfer.data)));
    if (transfer.writes_back) in.line("ctx->r[{}] = oa;", transfer.base);
    in.line("}}");
    return Flow::continues;
}

/// Numbered by the instruction's L bit and bits 6-5.
enum class HalfwordKind : u8 { strh = 1, ldrd, strd, ldrh = 5, ldrsb, ldrsh };

// A doubleword needs an even register and the one after it. Register 14 is even, but its partner
// would be PC. STRH alone may name PC, because it reads the register through operand().
bool has_usable_data_register(HalfwordKind kind, u32 data) {
    if (kind == HalfwordKind::ldrd || kind == HalfwordKind::strd)
        return data % 2 == 0 && data != link_register;
    return kind == HalfwordKind::strh || data != pc_register;
}

/// A loaded value is assigned after the write-back, so it wins when both name one register.
void write_halfword_access(const Instruction& in, const Transfer& transfer, HalfwordKind kind) {
    const u32 t = transfer.data;
    const std::string write_back =
        transfer.writes_back ? fmt::format(" ctx->r[{}] = oa;", transfer.base) : "";
    // Shared by the loads of a single register; it also closes the brace that open() left.
    const auto load = [&](std::string_view value) {
        in.line("uint32_t v = {};{} ctx->r[{}] = v; }}", value, write_back, t);
    };
    switch (kind) {
    case HalfwordKind::ldrh: return load(transfer.read(2));
    case HalfwordKind::ldrsb: return load(sign_extended(1, transfer.read(1)));
    case HalfwordKind::ldrsh: return load(sign_extended(2, transfer.read(2)));
    case HalfwordKind::strh: return in.line("{};{} }}", transfer.write(2, in.operand(t)), write_back);
    case HalfwordKind::ldrd: {
        // Both words are read into locals before a register changes, so the base may be one of the
        // pair. Low is built first, which gives the accesses the numbers 0 and 1.
        const std::string low = transfer.read(4), high = transfer.read(4, 1);
        return in.line("uint32_t lo = {}, hi = {};{} ctx->r[{}] = lo; ctx->r[{}] = hi; }}", low, high,
                       write_back, t, t + 1);
    }
    case HalfwordKind::strd: {
        // Declarators are evaluated from left to right, so the low word is recorded first here
        // too.
        const std::string low = transfer.write(4, register_text(t)),
                          high = transfer.write(4, register_text(t + 1), 1);
        return in.line("{}; {};{} }}", low, high, write_back);
    }
    }
}

/// Swaps and exclusive accesses take no part in spans.
std::string plain_read(u32 size, std::string_view address) {
    return span_read_text(std::nullopt, size, address);
}

std::string plain_write(u32 size, std::string_view address, std::string_view value) {
    return span_write_text(std::nullopt, size, address, narrowed(size, value));
}

// Refers to the local `address` that emit_exclusive declares. So the second word is still read
// from the right place when the first load overwrites the base register.
std::string exclusive_load_text(u32 size, u32 t) {
    if (size < 8) return fmt::format("ctx->r[{}] = {};", t, plain_read(size, "address"));
    return fmt::format("{} ctx->r[{}] = {};", exclusive_load_text(4, t), t + 1, plain_read(4, "address + 4"));
}

std::string exclusive_store_text(const Instruction& in, u32 size, u32 t) {
    if (size < 8) return plain_write(size, "address", in.operand(t)) + ";";
    // register_text is enough for the second word: emit_exclusive admits pairs only up to register
    // 13, so t + 1 is at most 14.
    return fmt::format("{} {};", exclusive_store_text(in, 4, t),
                       plain_write(4, "address + 4", register_text(t + 1)));
}

// `list` has one bit for each register; bit 0 stands for register 0.
struct BlockTransfer {
    u32 base;
    u32 list;
    bool writes_back;

    bool holds(u32 number) const { return (list >> number & 1) != 0; }
};

/// Declares `p`, the lowest address, and `fin`, the base after the transfer.
void open_block_transfer(const Instruction& in, const BlockTransfer& block) {
    const bool before = in.flag(24), increments = in.flag(23);
    const int bytes = std::popcount(block.list) * 4;
    // Registers go to memory in ascending order whatever the direction, so the transfer can always
    // count up from `p`. For three registers, decrement before starts at base - 12 and decrement
    // after at base - 8; `fin` is base - 12 in both.
    const std::string lowest =
        increments ? (before ? "base + 4" : "base") : fmt::format("base - {}", before ? bytes : bytes - 4);
    in.line("{{ uint32_t base = ctx->r[{}], p = {}, fin = base {} {};", block.base, lowest,
            increments ? '+' : '-', bytes);
}

Flow write_store_multiple(const Instruction& in, const BlockTransfer& block) {
    std::vector<std::string> values;
    for (u32 number = 0; number < 16; ++number) {
        // A base that is written back is stored with its old value only if it is the lowest
        // register in the list. STMIA r1!, {r0, r1} stores `fin` for r1, while {r1, r2} stores the
        // old r1.
        const bool stores_new_base = number == block.base && block.writes_back && !values.empty();
        if (block.holds(number)) values.push_back(stores_new_base ? "fin" : in.late_operand(number));
    }
    emit_span_transfer(in.out, false, values);
    // Comes after the stores, whose values still read the base register.
    if (block.writes_back) in.line("ctx->r[{}] = fin;", block.base);
    in.line("(void)p; (void)fin; }}");
    return Flow::continues;
}

Flow write_load_multiple(const Instruction& in, const BlockTransfer& block) {
    // The write-back can come first, as the loads address memory through `p`. It is skipped if the
    // base is in the list, so that the loaded value stays.
    if (block.writes_back && !block.holds(block.base)) in.line("ctx->r[{}] = fin;", block.base);
    std::vector<std::string> places;
    for (u32 number = 0; number < pc_register; ++number) {
        if (block.holds(number)) places.push_back(register_text(number));
    }
    if (block.holds(pc_register)) {
        // PC is the highest register and so takes the last word. It goes to a local, since the
        // jump has to wait until the other registers are loaded.
        in.line("uint32_t next;");
        places.emplace_back("next");
    }
    emit_span_transfer(in.out, true, places);
    // Loading PC from the stack pointer is treated as a return, and from any other base as a jump.
    if (block.holds(pc_register)) return close_with_jump(in, "next", block.base == stack_register);
    in.line("(void)p; (void)fin; }}");
    return Flow::continues;
}

} // namespace

Flow emit_word_transfer(const Instruction& in) {
    // Bit 25 set means a register offset here, the reverse of its meaning in data processing.
    const Transfer transfer(in, in.flag(25) ? std::nullopt : std::optional(in.field(0, 12)));
    if (transfer.writes_back_to_pc()) return emit_interpret(in);
    transfer.open(in.flag(25) ? scaled_offset_text(in) : "");
    const u32 size = in.flag(22) ? 1 : 4;
    return is_load(in) ? write_word_load(in, transfer, size) : write_word_store(in, transfer, size);
}

Flow emit_halfword_transfer(const Instruction& in) {
    // The L bit becomes bit 2 of the kind: a load with 10 in bits 6-5 gives 6, which is ldrsb.
    const auto kind = static_cast<HalfwordKind>(in.field(20, 1) << 2 | in.field(5, 2));
    // The immediate is split: bits 11-8 are its high half and bits 3-0 its low half, so 2 and 4
    // make 0x24.
    const Transfer transfer(in,
                            in.flag(22) ? std::optional(in.field(8, 4) << 4 | in.field(0, 4)) : std::nullopt);
    if (transfer.writes_back_to_pc() || !has_usable_data_register(kind, transfer.data))
        return emit_interpret(in);
    transfer.open(in.operand(in.reg(0)));
    write_halfword_access(in, transfer, kind);
    return Flow::continues;
}

Flow emit_swap(const Instruction& in) {
    if (in.reg(12) == pc_register) return emit_interpret(in);
    const u32 size = in.flag(22) ? 1 : 4;
    // The address, the new value and the old value are all in locals before the store, so the
    // three registers may coincide.
    in.line("{{ uint32_t address = {}, source = {}, old = {}; {}; ctx->r[{}] = old; }}",
            in.operand(in.reg(16)), in.operand(in.reg(0)), plain_read(size, "address"),
            plain_write(size, "address", "source"), in.reg(12));
    return Flow::continues;
}

Flow emit_exclusive(const Instruction& in) {
    // Indexed by bits 22-21: word, doubleword, byte, halfword.
    static constexpr std::array<u32, 4> sizes = {4, 8, 1, 2};
    const u32 size = sizes[in.field(21, 2)];
    // A store keeps its data register in bits 3-0, as bits 15-12 name the register for the status.
    const u32 data = is_load(in) ? in.reg(12) : in.reg(0);
    if (in.reg(12) == pc_register || (size == 8 && data > stack_register)) return emit_interpret(in);

    const std::string address = in.operand(in.reg(16));
    if (is_load(in)) {
        // The load leaves a mark and its address in the context, for a later exclusive store to
        // compare.
        in.line("{{ uint32_t address = {}; ctx->exclusive = 1; ctx->exclusive_address = address; {} }}",
                address, exclusive_load_text(size, data));
    } else {
        // Stores only if the mark is set and the address is the same. Success clears the mark and
        // gives a status of 0; otherwise memory is untouched and the status is 1.
        in.line("{{ uint32_t address = {0}; if (ctx->exclusive && ctx->exclusive_address == address) "
                "{{ {1} ctx->exclusive = 0; ctx->r[{2}] = 0; }} else ctx->r[{2}] = 1; }}",
                address, exclusive_store_text(in, size, data), in.reg(12));
    }
    return Flow::continues;
}

Flow emit_block_transfer(const Instruction& in) {
    const BlockTransfer block{in.reg(16), in.field(0, 16), in.flag(21)};
    const bool privileged = in.flag(22);
    // Bit 22 selects the user registers or an exception return. With an empty list refused as
    // well, the writers below have at least one register to transfer.
    if (privileged || block.list == 0 || block.base == pc_register) return emit_interpret(in);
    open_block_transfer(in, block);
    return is_load(in) ? write_load_multiple(in, block) : write_store_multiple(in, block);
}

} // namespace recompiler
