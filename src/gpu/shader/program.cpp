/*
 * Turns the raw words of a shader program into decoded instructions, and digests them. The top six
 * bits of a word select the opcode; this decides where the operand fields lie, and the descriptor
 * that the word points to adds swizzles, signs and the write mask. `build_program_info` does this
 * for each word, whether a run gets there or not, and gathers the register masks on the way. The
 * hashes take 64 words at a time and depend on their order.
 */
#include "gpu/shader/program.h"

#include <bit>

#include <fmt/format.h>

namespace gpu {

namespace {

using enum PicaOpcode;

// `Mad` and `MadI` take eight values because their destination, bits 24 to 28, reaches into the
// top six bits. `Cmp` takes two because its comparison for x uses bit 26.
struct Encoding {
    PicaOpcode opcode;
    std::string_view name;
    u32 codes = 1; ///< how many values of the top six bits it takes
};

constexpr Encoding encodings[] = {
    {Add, "Add"},       {Dp3, "Dp3"},    {Dp4, "Dp4"},      {Dph, "Dph"},         {Dst, "Dst"},
    {Ex2, "Ex2"},       {Lg2, "Lg2"},    {LitP, "LitP"},    {Mul, "Mul"},         {Sge, "Sge"},
    {Slt, "Slt"},       {Flr, "Flr"},    {Max, "Max"},      {Min, "Min"},         {Rcp, "Rcp"},
    {Rsq, "Rsq"},       {Mova, "Mova"},  {Mov, "Mov"},      {DphI, "DphI"},       {DstI, "DstI"},
    {SgeI, "SgeI"},     {SltI, "SltI"},  {Break, "Break"},  {Nop, "Nop"},         {End, "End"},
    {BreakC, "BreakC"}, {Call, "Call"},  {CallC, "CallC"},  {CallU, "CallU"},     {IfU, "IfU"},
    {IfC, "IfC"},       {Loop, "Loop"},  {Emit, "Emit"},    {SetEmit, "SetEmit"}, {JmpC, "JmpC"},
    {JmpU, "JmpU"},     {Cmp, "Cmp", 2}, {MadI, "MadI", 8}, {Mad, "Mad", 8},
};

// Codes that no encoding claims, such as 0x10, stay null, so whoever reads the table has to test
// for that.
constexpr auto encoding_by_code = [] {
    std::array<const Encoding*, 64> table{};
    for (const Encoding& encoding : encodings)
        for (u32 i = 0; i < encoding.codes; ++i) table[static_cast<u32>(encoding.opcode) + i] = &encoding;
    return table;
}();

u32 code_of(u32 word) {
    return bits(word, 26, 6);
}

/// Source `number` (0 to 2), with its swizzle and sign from the descriptor.
SourceOperand source(u32 descriptor, unsigned number, u32 index, u32 relative = 0) {
    // The write mask fills bits 0 to 3, then each source has nine bits: the sign lowest, the
    // swizzle above it with x on top. A field of 0x36 means x, y, z, w without negation: its bits
    // 7 and 8 give 0, and the pairs below give 1, 2 and 3.
    const u32 field = descriptor >> (4 + 9 * number);
    SourceOperand operand{.index = static_cast<u8>(index),
                          .relative = static_cast<Relative>(relative),
                          .negate = bit(field, 0)};
    for (unsigned component = 0; component < 4; ++component)
        operand.swizzle[component] = static_cast<u8>(bits(field, 7 - 2 * component, 2));
    return operand;
}

void decode_three_sources(DecodedInstruction& out, u32 word, u32 descriptor) {
    const u32 relative = bits(word, 22, 2);
    out.dest = static_cast<u8>(bits(word, 24, 5));
    out.src1 = source(descriptor, 0, bits(word, 17, 5));
    // Five bits end at 0x1f, below the uniforms, so only the seven-bit field can name one and
    // takes the relative addressing with it. That is the second source for `Mad` and the third for
    // `MadI`.
    if (out.opcode == Mad) {
        out.src2 = source(descriptor, 1, bits(word, 10, 7), relative);
        out.src3 = source(descriptor, 2, bits(word, 5, 5));
    } else {
        out.src2 = source(descriptor, 1, bits(word, 12, 5));
        out.src3 = source(descriptor, 2, bits(word, 5, 7), relative);
    }
}

void decode_two_sources(DecodedInstruction& out, u32 word, u32 descriptor) {
    const u32 relative = bits(word, 19, 2);
    out.dest = static_cast<u8>(bits(word, 21, 5));
    // Here the second source has the seven-bit field, and with it the relative addressing; for the
    // other opcodes it is the first.
    if (out.opcode >= DphI && out.opcode <= SltI) {
        out.src1 = source(descriptor, 0, bits(word, 14, 5));
        out.src2 = source(descriptor, 1, bits(word, 7, 7), relative);
    } else {
        out.src1 = source(descriptor, 0, bits(word, 12, 7), relative);
        out.src2 = source(descriptor, 1, bits(word, 7, 5));
    }
}

DecodedInstruction decode_instruction(u32 word, const OperandDescriptors& descriptors) {
    DecodedInstruction out{.word = word, .opcode = decode_opcode(word)};
    // The opcode must be set by now, because `descriptor()` takes five bits of the word for three
    // sources and seven otherwise. Flow instructions get operands too, but those are only bits of
    // their other fields.
    const u32 descriptor = descriptors[out.descriptor()];
    out.mask = static_cast<u8>(bits(descriptor, 0, 4));
    (has_three_sources(out.opcode) ? decode_three_sources : decode_two_sources)(out, word, descriptor);
    return out;
}

void note_registers(ProgramInfo& info, const DecodedInstruction& instruction) {
    if (is_flow(instruction.opcode) || instruction.opcode == Unknown) return;
    const auto note = [](u16& mask, u32 index) {
        if (index < first_temporary) mask |= static_cast<u16>(1 << index);
    };
    note(info.inputs_read, instruction.src1.index);
    // This counts for opcodes with one source as well, so `inputs_read` may hold more inputs than
    // a run reads.
    note(info.inputs_read, instruction.src2.index);
    if (has_three_sources(instruction.opcode)) note(info.inputs_read, instruction.src3.index);
    if (!writes_register(instruction.opcode)) return;
    if (instruction.dest < first_temporary)
        note(info.outputs_written, instruction.dest);
    else
        note(info.temporaries_written, instruction.dest - first_temporary);
}

} // namespace

PicaOpcode decode_opcode(u32 word) {
    const Encoding* encoding = encoding_by_code[code_of(word)];
    return encoding ? encoding->opcode : Unknown;
}

std::string opcode_text(u32 word) {
    const Encoding* encoding = encoding_by_code[code_of(word)];
    return encoding ? std::string(encoding->name) : fmt::format("Unknown({})", code_of(word));
}

std::shared_ptr<const ProgramInfo> build_program_info(const ProgramWords& program,
                                                      const OperandDescriptors& descriptors, u64 hash) {
    auto info = std::make_shared<ProgramInfo>();
    // The caller's hash is stored unchecked; `analyze_program` later finds the decoded form by it.
    info->hash = hash;
    for (u32 pc = 0; pc < program_word_count; ++pc) {
        info->instructions[pc] = decode_instruction(program[pc], descriptors);
        note_registers(*info, info->instructions[pc]);
    }
    return info;
}

// The multiplier is odd, so with the same seed two different digests cannot give the same result.
u64 fold_state_hash(u64 seed, u64 digest) {
    return (std::rotl(seed, 5) ^ digest) * 0x517cc1b727220a95;
}

u64 hash_state_block(u64 seed, StateBlock block) {
    // Four chains, so that the processor overlaps their multiplications.
    std::array<u64, 4> lanes{};
    for (size_t first = 0; first < block.size(); first += lanes.size())
        for (size_t i = 0; i < lanes.size(); ++i) lanes[i] = fold_state_hash(lanes[i], block[first + i]);

    u64 digest = 0;
    for (const u64 lane : lanes) digest = fold_state_hash(digest, lane);
    // The seed enters only here, so the four chains do not have to wait for the block before.
    return fold_state_hash(seed, digest);
}

// Takes 64 blocks of program words, then 2 of descriptors. Both lengths must stay multiples of
// `state_block_words`, or the last block would reach past the end.
u64 program_hash(const ProgramWords& program, const OperandDescriptors& descriptors) {
    u64 hash = 0;
    for (const std::span<const u32> words :
         {std::span<const u32>(program), std::span<const u32>(descriptors)})
        for (size_t first = 0; first < words.size(); first += state_block_words)
            hash = hash_state_block(hash, words.subspan(first).first<state_block_words>());
    return hash;
}

} // namespace gpu
