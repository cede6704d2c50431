/*
 * Turns a function's blocks into x86-64 bytes with Xbyak. The constructor gives the values of each
 * block their registers, which settles the size of the stack frame; write() then puts out the
 * entry, one or two bodies, the common end and the constants, in that order. A body walks the
 * layout and writes each block's steps, then its exit. Shader variables pass from block to block
 * through the state and the frame, and exits that end a run put the result in eax and jump to the
 * common end.
 */
#include "gpu/shader/jit/machine_code.h"

#include <algorithm>
#include <map>

#include <xbyak/xbyak.h>

#include "base/environment.h"
#include "gpu/shader/flow.h"
#include "gpu/shader/jit/flow_plan.h"
#include "gpu/shader/jit/listing.h"
#include "gpu/shader/jit/registers.h"
#include "gpu/shader/jit/runtime.h"

namespace gpu::jit {

namespace {

using Xbyak::Address;
using Xbyak::Label;
using Xbyak::Xmm;
using Kind = Place::Kind;

constexpr u32 vector_size = sizeof(Lanes);
constexpr u32 page_size = 4096;

/// A run with fewer steps left bails out instead of starting another pass of a loop.
constexpr u32 least_budget_for_a_loop = 16384;

/// Windows' callers expect xmm6 and up to survive a call.
constexpr int first_kept_vector = base::on_windows ? 6 : 16;

/// Offsets in the stack frame. It starts with the 32 bytes that belong to a callee on Windows.
namespace frame {
constexpr u32 kept_vectors = 32;
constexpr u32 loop_counters = kept_vectors + (16 - first_kept_vector) * vector_size;
constexpr u32 variables = loop_counters + max_flow_frames * sizeof(u32);
// vmovaps needs addresses that are multiples of 16, so the loop counters must take up a multiple
// of 16 bytes for the parts behind them to stay aligned.
constexpr u32 spills = variables + (variable_count - first_temporary_variable) * vector_size;
} // namespace frame

/// In the order of `Helper`.
constexpr std::array scratch_helpers{morvek_floor, morvek_exp2, morvek_log2, morvek_lit};

/// The shader's product takes five instructions; the processor's takes one, and differs only where it gives
/// NaN.
enum class Products : u8 { careful, plain };

/// The code is assembled in ordinary memory, and copied to where it may run.
struct PlainMemory : Xbyak::Allocator {
    bool useProtect() const override { return false; }
};

class Writer : Xbyak::CodeGenerator {
public:
    // Allocation comes before any writing, because enter() needs the final frame size and both
    // bodies use the same steps. A spill into slot 2 makes the frame at least `spills` + 48 bytes
    // long.
    Writer(const Function& written, PlainMemory& memory, Listing* notes)
        : CodeGenerator(page_size, Xbyak::AutoGrow, &memory), function(written), listing(notes),
          may_loop(function.has_exit<exits::JumpBack>()) {
        // Many jumps go to labels whose distance is not known yet. Xbyak would take the short form
        // for them, and throw once a label turned out to be more than 127 bytes ahead.
        setDefaultJmpNEAR(true);
        for (const Block& block : function.blocks) {
            for (const MachineStep& step : steps.emplace_back(allocate_registers(block.nodes)))
                if (step.op == Op::spill)
                    frame_size = std::max(frame_size, frame::spills + (step.detail + 1) * vector_size);
        }
    }

    /// Full code first tries the whole program with plain products, and starts over if they made a NaN. A
    /// program that emits triangles cannot start over, since it could not take them back.
    std::span<const u8> write(CompileMode mode) {
        enter();
        if (mode == CompileMode::full && !function.has_exit<exits::Emit>()) {
            cmp(field(offsetof(JitState, met_nan)), 0);
            jne(start_over);
            vxorps(nans, nans, nans);
            write_body(Products::plain);
            L(start_over);
            mov(field(offsetof(JitState, met_nan)), 1);
        }
        write_body(Products::careful);
        leave();
        write_constants();
        // Fills in the label addresses that Xbyak leaves open while its buffer can still grow, so
        // the bytes may be read only after this.
        ready();
        return {getCode(), getSize()};
    }

private:
    void enter() {
        note("shader:");
        for (const Xbyak::Reg64& kept : kept_registers) push(kept);
        // Windows grows a stack only page by page.
        for (u32 depth = page_size; depth < frame_size; depth += page_size) test(dword[rsp - depth], eax);
        sub(rsp, frame_size);
        for (int k = first_kept_vector; k < 16; ++k) vmovaps(kept_vector(k), Xmm(k));

        mov(state, arguments[0]);
        mov(uniforms, qword[state + offsetof(JitState, float_uniforms)]);
        lea(zeros_offset, ptr[state + offsetof(JitState, zeros)]);
        // A distance and not an address, so that load_relative_uniform can put it in place of an
        // offset from the uniforms.
        sub(zeros_offset, uniforms);
    }

    void leave() {
        note("return:");
        // eax holds the result from here on and must be left alone.
        L(finished);
        for (int k = first_kept_vector; k < 16; ++k) vmovaps(Xmm(k), kept_vector(k));
        add(rsp, frame_size);
        std::for_each(kept_registers.rbegin(), kept_registers.rend(), [&](auto& kept) { pop(kept); });
        ret();
    }

    // Has to follow the bodies, since address() adds a constant when an operand first asks for it.
    // The padding aligns the constants relative to the start of the code, which must itself lie on
    // a multiple of 16 for the vmovaps that loads them.
    void write_constants() {
        note("constants:");
        while (getSize() % vector_size != 0) int3();
        for (auto& [word, label] : constants) {
            L(label);
            for (u32 lane = 0; lane < lane_count; ++lane) dd(word);
        }
    }

    void write_body(Products kind) {
        products = kind;
        labels = std::vector<Label>(function.blocks.size());
        note(kind == Products::plain ? "with plain products:" : "with careful products:");
        xor_(aL, aL);
        if (may_loop) mov(budget, max_shader_steps);
        for (size_t k = 0; k < function.layout.size(); ++k) {
            const BlockNumber number = function.layout[k];
            block = &function.blocks[number];
            following = k + 1 < function.layout.size() ? std::optional(function.layout[k + 1]) : std::nullopt;
            L(labels[number]);
            if (listing) listing->note_block(getSize(), number);
            // Charged for the whole block at once. The budget can fall below zero, so the exits
            // compare it as a signed number.
            if (may_loop && block->instruction_count != 0) sub(budget, block->instruction_count);
            for (const MachineStep& step : steps[number]) {
                if (listing) listing->note_step(getSize(), step);
                write_step(step);
            }
            if (listing) listing->note_exit(getSize(), *block);
            std::visit([this](const auto& exit) { write_exit(exit); }, block->exit);
        }
    }

    /// An operand in memory or in a register. The assembler's overloads take the common base of both.
    struct AnyOperand {
        std::optional<Address> in_memory;
        Xmm in_register;

        operator const Xbyak::Operand&() const {
            return in_memory ? static_cast<const Xbyak::Operand&>(*in_memory) : in_register;
        }
    };

    void write_step(const MachineStep& step) {
        const auto& places = step.operands;
        const Xmm to(static_cast<int>(step.target)), a = vector_register(places[0]);
        const AnyOperand second = any_operand(places[1]);
        const Xbyak::Operand& b = second;
        const u32 n = step.detail;
        switch (step.op) {
        case Op::product: return products == Products::plain ? vmulps(to, a, b) : emit_pica_mul(to, a, b);
        case Op::add: return vaddps(to, a, b);
        case Op::subtract: return vsubps(to, a, b);
        case Op::divide: return vdivps(to, a, b);
        case Op::square_root: return vsqrtps(to, a);
        case Op::floor: return vroundps(to, a, 0b1001);
        case Op::negate: return vxorps(to, a, address({Kind::constant, 0x80000000}));
        // vminps and vmaxps give their second operand when either one is a NaN, so these operands
        // must not be swapped.
        case Op::min: return vminps(to, a, b);
        case Op::max: return vmaxps(to, a, b);
        case Op::bit_and: return vandps(to, a, b);
        // Inverts the first operand: ~a & b.
        case Op::bit_and_not: return vandnps(to, a, b);
        case Op::bit_or: return vorps(to, a, b);
        case Op::bit_xor: return vxorps(to, a, b);
        case Op::compare: return vcmpps(to, a, b, static_cast<u8>(n));
        // Takes b in the lanes where the sign bit of the third operand is set, and a in the
        // others.
        case Op::select: return vblendvps(to, a, b, vector_register(places[2]));
        case Op::truncate: return vcvttps2dq(to, a);
        case Op::interleave_low: return vunpcklps(to, a, b);
        case Op::interleave_high: return vunpckhps(to, a, b);
        case Op::shuffle: return vshufps(to, a, b, static_cast<u8>(n));
        case Op::bool_uniform: return load_bool_uniform(to, n);
        case Op::lane_uniform:
            mov(eax, address(places[0], n % lane_count));
            return load_relative_uniform(to, n / lane_count);
        case Op::loop_uniform: mov(eax, aL); return load_relative_uniform(to, n);
        case Op::from_scratch: return vmovaps(to, scratch(n));
        case Op::to_scratch: return vmovaps(scratch(n), a);
        case Op::call: return call_helper(scratch_helpers[n]);
        // LaneBranch reads these bits from eax at the end of the block, so no step in between may
        // use eax.
        case Op::lane_bits: return vmovmskps(eax, a);
        case Op::store: return vmovaps(address({Kind::variable, n}), a);
        case Op::watch: return watch(any_operand(places[0]));
        case Op::spill: return vmovaps(address({Kind::spilled, n}), a);
        default:
            return places[0].kind == Kind::uniform ? vbroadcastss(to, address(places[0]))
                                                   : vmovaps(to, address(places[0]));
        }
    }

    /// Keeps the product if it is a number or a factor is NaN; else gives +0.
    void emit_pica_mul(const Xmm& to, const Xmm& a, const Xbyak::Operand& b) {
        // The factors are tested first, since the result may overwrite the register of either. For
        // 0 times infinity both masks are zero, and the last step gives +0. For NaN times 2 the
        // first mask is all ones and the NaN stays. For 2 times 3 the second mask keeps the 6.
        vcmpunordps(xmm14, a, b);
        vmulps(to, a, b);
        vcmpordps(xmm15, to, to);
        vorps(xmm14, xmm14, xmm15);
        vandps(to, to, xmm14);
    }

    /// A mask that is set is itself a NaN, so it stays set.
    void watch(const Xbyak::Operand& value) {
        if (products == Products::plain) vcmpunordps(nans, nans, value);
    }

    // Needed before a plain run ends or calls a helper. A lane that is set has its sign bit on,
    // which is the bit vtestps looks at.
    void start_over_after_nan() {
        if (products != Products::plain) return;
        vtestps(nans, nans);
        jnz(start_over);
    }

    void load_bool_uniform(const Xmm& to, u32 number) {
        bt(field(offsetof(JitState, bool_uniforms)), static_cast<u8>(number));
        // Turns the carry flag, where bt has put the bit, into 0 or 0xFFFFFFFF.
        sbb(eax, eax);
        vmovd(to, eax);
        vpshufd(to, to, 0);
    }

    /// The offset is in eax.
    void load_relative_uniform(const Xmm& to, u32 number) {
        // A negative sum wraps to a large unsigned number, so one comparison catches both ends.
        // With 5 as the number, an offset of -2 gives uniform 3, at byte 48; an offset of -6 gives
        // 0xFFFFFFFF, which lies far beyond the end, so the zeros are read.
        add(eax, number);
        shl(rax, 4);
        cmp(rax, float_uniform_count * vector_size);
        cmovae(rax, zeros_offset);
        vmovups(to, ptr[uniforms + rax]);
    }

    template <class Helper> void call_helper(Helper* helper) {
        start_over_after_nan();
        mov(arguments[0], state);
        mov(rax, reinterpret_cast<uintptr_t>(helper));
        call(rax);
        // Outside Windows a callee may overwrite xmm15. The test before the call has shown that it
        // held no NaN, so clearing it loses nothing.
        if (products == Products::plain) vxorps(nans, nans, nans);
    }

    void write_exit(exits::Finish) {
        start_over_after_nan();
        // Comes before the test because xor changes the flags, and because setle fills only the
        // lowest byte.
        xor_(eax, eax);
        if (may_loop) {
            // If the budget is used up, the interpreter would have cut the run off in its last stretch, so
            // the group bails out.
            test(budget, budget);
            setle(al);
        }
        jmp(finished);
    }

    void write_exit(exits::BailOut) {
        // Wrong products may have led the run here, so a NaN sends it to the careful body instead
        // of giving the group up.
        start_over_after_nan();
        mov(eax, 1);
        jmp(finished);
    }

    void write_exit(exits::Jump) { go_to(0); }

    void write_exit(exits::JumpBack) {
        // The code up to the next check may still cost more than what is left, which is why the
        // exit for Finish looks at the budget again.
        cmp(budget, least_budget_for_a_loop);
        jge(successor(0));
        write_exit(exits::BailOut{});
    }

    void write_exit(exits::BoolBranch branch) {
        test(field(offsetof(JitState, bool_uniforms)), 1u << branch.uniform);
        jnz(successor(0));
        go_to(1);
    }

    void write_exit(exits::LaneBranch) {
        // One bit for each lane: 15 means all four, which take successor 0, and 0 means none,
        // which take successor 1. A mixed group, such as 5, goes to successor 2.
        cmp(eax, (1 << lane_count) - 1);
        je(successor(0));
        test(eax, eax);
        jz(successor(1));
        go_to(2);
    }

    void write_exit(exits::LoopStart loop) {
        // Byte 0 of the uniform is the count, byte 1 the first value of aL, and byte 2, which
        // LoopEnd reads, the signed step.
        movzx(eax, int_uniform(loop.uniform, 0));
        mov(loop_counter(loop.depth), eax);
        movzx(aL, int_uniform(loop.uniform, 1));
        go_to(0);
    }

    void write_exit(exits::LoopEnd loop) {
        movsx(eax, int_uniform(loop.uniform, 2));
        add(aL, eax);
        // Borrows when the counter is already 0, so the body runs once more than the count: with 2
        // it goes 2, 1, 0, and the third pass leaves. aL is stepped first because its add would
        // overwrite the carry.
        sub(loop_counter(loop.depth), 1);
        jc(successor(1));
        go_to(0);
    }

    void write_exit(exits::SetEmit set) {
        mov(arguments[1], set.word);
        call_helper(morvek_set_emit);
        go_to(0);
    }

    void write_exit(exits::Emit) {
        call_helper(morvek_emit);
        go_to(0);
    }

    const Label& successor(size_t k) const { return labels[block->successors[k]]; }

    void go_to(size_t k) {
        if (block->successors[k] != following) jmp(successor(k));
    }

    /// Output variables lie where the host reads them.
    Address address(Place place, u32 lane = 0) {
        // Inputs and variables are numbered by component: input 6 is component 2 of register 1 and
        // starts 6 * 16 = 96 bytes in. A constant ignores the lane, since all its lanes hold the
        // same word.
        const u32 offset = place.number * vector_size + lane * sizeof(f32);
        switch (place.kind) {
        case Kind::constant: return ptr[rip + constants[place.number]];
        case Kind::input: return ptr[state + offsetof(JitState, inputs) + offset];
        case Kind::uniform: return ptr[uniforms + place.number * sizeof(f32)];
        case Kind::spilled: return ptr[rsp + frame::spills + offset];
        default:
            if (place.number < first_temporary_variable)
                return ptr[state + offsetof(JitState, outputs) + offset];
            return ptr[rsp + frame::variables + (offset - first_temporary_variable * vector_size)];
        }
    }

    static Xmm vector_register(Place place) {
        return Xmm(place.kind == Kind::in_register ? static_cast<int>(place.number) : 0);
    }

    AnyOperand any_operand(Place place) {
        if (place.kind == Kind::in_register || place.kind == Kind::none) return {{}, vector_register(place)};
        return {address(place), xmm0};
    }

    Address field(size_t offset) const { return dword[state + offset]; }
    Address scratch(u32 slot) const { return ptr[state + offsetof(JitState, scratch) + slot * vector_size]; }
    Address loop_counter(u32 depth) const { return dword[rsp + frame::loop_counters + depth * sizeof(u32)]; }

    Address int_uniform(u32 number, u32 part) const {
        return byte[state + offsetof(JitState, int_uniforms) + number * sizeof(u32) + part];
    }

    Address kept_vector(int number) const {
        return ptr[rsp + frame::kept_vectors + static_cast<u32>(number - first_kept_vector) * vector_size];
    }

    void note(std::string_view heading) {
        if (listing) listing->note_heading(getSize(), heading);
    }

    // Helpers leave these five alone, and pushing them aligns the stack.
    const Xbyak::Reg64 state = rbx, uniforms = rbp;
    const Xbyak::Reg64 zeros_offset = r12; ///< from the uniforms to the state's zeros
    const Xbyak::Reg32 aL = r13d, budget = r14d;
    const std::array<Xbyak::Reg64, 5> kept_registers{rbx, rbp, r12, r13, r14};

    const std::array<Xbyak::Reg64, 2> arguments =
        base::on_windows ? std::array{rcx, rdx} : std::array{rdi, rsi};
    const Xmm nans = xmm15; ///< with plain products: the lanes in which a watch has seen one

    const Function& function;
    Listing* const listing;
    const bool may_loop;
    std::vector<std::vector<MachineStep>> steps; ///< by block
    u32 frame_size = frame::spills;
    std::map<u32, Label> constants;
    Label start_over, finished;

    // These belong to the body that is being written.
    Products products = Products::careful;
    std::vector<Label> labels;
    const Block* block = nullptr;
    std::optional<BlockNumber> following;
};

} // namespace

base::Result<MachineCode> write_machine_code(const Function& function, CompileMode mode, bool with_listing) {
    try {
        PlainMemory memory;
        Listing listing;
        Writer writer(function, memory, with_listing ? &listing : nullptr);
        const std::span<const u8> bytes = writer.write(mode);
        // Copies the bytes while the writer, whose buffer they lie in, still exists.
        return MachineCode{{bytes.begin(), bytes.end()}, listing.text(bytes)};
    } catch (const Xbyak::Error& error) {
        return base::Error{error.what()};
    }
}

} // namespace gpu::jit
