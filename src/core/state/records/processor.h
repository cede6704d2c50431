// The processor's saved record.
#pragma once

#include "core/state/records/terms.h"
#include "cpu/cpu.h"

namespace cpu {

template <class A, Like<Psr> T> void fields(A& a, T& psr) {
    static constexpr Mode modes[] = {Mode::User,  Mode::Fiq,       Mode::Irq,   Mode::Supervisor,
                                     Mode::Abort, Mode::Undefined, Mode::System};
    core::saved::all(a, base::as::flag, psr.n, psr.z, psr.c, psr.v, psr.q);
    a.byte(psr.ge);
    core::saved::all(a, base::as::flag, psr.e, psr.a, psr.i, psr.f, psr.thumb);
    a.tag(psr.mode, modes);
}

template <class A, Like<BankedSpLr> T> void fields(A& a, T& bank) {
    a.u32(bank.sp);
    a.u32(bank.lr);
}

template <class A, Like<CodeRange> T> void fields(A& a, T& range) {
    a.u32(range.start);
    a.u32(range.length);
}

template <class A, Like<Cpu> T> void fields(A& a, T& cpu) {
    a.array(cpu.r, base::as::u32);
    fields(a, cpu.cpsr);
    fields(a, cpu.spsr);
    a.array(cpu.banked_sp_lr);
    a.array(cpu.banked_spsr);
    a.array(cpu.fiq_r8_r12, base::as::u32);
    a.array(cpu.user_r8_r12, base::as::u32);

    a.array(cpu.vfp, base::as::u32);
    a.u32(cpu.fpscr);
    a.u32(cpu.fpexc);

    core::saved::all(a, base::as::u32, cpu.tpidrurw, cpu.tpidruro, cpu.tpidrprw, cpu.control);
    a.flag(cpu.icache_flush);
    a.seq(cpu.icache_lines);

    a.opt(cpu.exclusive, base::as::u32);
    a.flag(cpu.branched);
    a.flag(cpu.waiting);
    a.u64(cpu.cycles);
}

} // namespace cpu
