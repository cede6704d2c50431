// The processor's saved record.
#pragma once

#include "core/state/records/terms.h"
#include "cpu/cpu.h"

namespace cpu {

// Saves and loads the processor's registers, its status words and what it keeps about its
// instruction cache. The small records come first, and the one for `Cpu` puts them together.
template <class A, Like<Psr> T> void fields(A& a, T& psr) {
    auto& [n, z, c, v, q, ge, e, a_bit, i, f, thumb, mode] = psr;
    static constexpr Mode modes[] = {Mode::User,  Mode::Fiq,       Mode::Irq,   Mode::Supervisor,
                                     Mode::Abort, Mode::Undefined, Mode::System};
    core::saved::all(a, base::as::flag, n, z, c, v, q);
    a.byte(ge);
    core::saved::all(a, base::as::flag, e, a_bit, i, f, thumb);
    // Takes the list of modes, where other records give `tag` a single enumerator. A mode that is
    // added to the enum must be added to the list too.
    a.tag(mode, modes);
}

template <class A, Like<BankedSpLr> T> void fields(A& a, T& bank) {
    auto& [sp, lr] = bank;
    a.u32(sp);
    a.u32(lr);
}

template <class A, Like<CodeRange> T> void fields(A& a, T& range) {
    auto& [start, length] = range;
    a.u32(start);
    a.u32(length);
}

template <class A, Like<Cpu> T> void fields(A& a, T& cpu) {
    // Views the processor as its base class, so that the binding below can name the base's
    // members. The reference is const for writing and not for reading, which has to fill them.
    std::conditional_t<A::reads, CpuRegisters, const CpuRegisters>& registers = cpu;
    auto& [r, cpsr, spsr, banked_sp_lr, banked_spsr, fiq_r8_r12, user_r8_r12, vfp, fpscr, fpexc, tpidrurw,
           tpidruro, tpidrprw, control, exclusive] = registers;
    // A structured binding cannot name the members of a class together with those of its base, so the other
    // members of `Cpu` are counted.
    constexpr bool has_new_member = requires {
        std::remove_const_t<T>{{}, {}, {}, {}, {}, {}, {}};
    };
    // The seven initializers stand for the base, the five members saved below through `cpu.`, and
    // one more. With five members the seventh has no place and the braces do not compile, so the
    // check passes. A sixth member would give it one and stop the build. Whoever adds a member
    // lengthens the list by one `{}`.
    static_assert(!has_new_member, "list the new member here");
    a.array(r, base::as::u32);
    fields(a, cpsr);
    fields(a, spsr);
    a.array(banked_sp_lr);
    a.array(banked_spsr);
    a.array(fiq_r8_r12, base::as::u32);
    a.array(user_r8_r12, base::as::u32);

    a.array(vfp, base::as::u32);
    a.u32(fpscr);
    a.u32(fpexc);

    core::saved::all(a, base::as::u32, tpidrurw, tpidruro, tpidrprw, control);
    // The members of `Cpu` itself stand among those of its base, because the format sets the
    // order. Do not group them by class.
    a.flag(cpu.icache_flush);
    a.seq(cpu.icache_lines);

    a.opt(exclusive, base::as::u32);
    a.flag(cpu.branched);
    a.flag(cpu.waiting);
    a.u64(cpu.cycles);
}

} // namespace cpu
