/*
 * Executes single ARM or Thumb instructions in unicorn, with a Cpu as the state and the caller's
 * Memory behind it. step() loads the whole Cpu into the engine, runs one instruction, and reads
 * the state back if no exception came. One page is mapped directly and can hold code; accesses
 * below and above it go through callbacks to the slow bus functions. A hook leaves the number of
 * an exception in a member, which step() clears before each run and examines after it.
 */
#include "reference/unicorn_cpu.h"

#include <stdexcept>

#include <unicorn/unicorn.h>

using namespace memory;
using namespace cpu;

namespace {

constexpr u32 exception_svc = 2;
constexpr u32 exception_data_abort = 4;
constexpr u32 exception_breakpoint = 7;

/// Between them they show every banked register.
constexpr Mode banked_modes[] = {Mode::System,     Mode::Fiq,   Mode::Irq,
                                 Mode::Supervisor, Mode::Abort, Mode::Undefined};

void check(uc_err error) {
    if (error != UC_ERR_OK) throw std::runtime_error(uc_strerror(error));
}

void set(uc_engine* engine, int name, u32 value) {
    check(uc_reg_write(engine, name, &value));
}

u32 get(uc_engine* engine, int name) {
    u32 value = 0;
    check(uc_reg_read(engine, name, &value));
    return value;
}

// Takes indices below the PC. SP and LR have names apart from the row that starts at R0.
int core_register(u32 index) {
    return index == reg_sp   ? UC_ARM_REG_SP
           : index == reg_lr ? UC_ARM_REG_LR
                             : UC_ARM_REG_R0 + static_cast<int>(index);
}

constexpr std::pair<int, u32 CpuRegisters::*> plain_registers[] = {
    {UC_ARM_REG_FPSCR, &CpuRegisters::fpscr},
    {UC_ARM_REG_C13_C0_3, &CpuRegisters::tpidruro},
};

// Coprocessor register 13 of p15, reached by its coordinates; those not given are zero. For a read
// the value is a mere placeholder that unicorn overwrites.
uc_arm_cp_reg user_thread_id(u32 value) {
    return {.cp = 15, .crn = 13, .opc2 = 2, .val = value};
}

} // namespace

// The engine keeps pointers to this object and to its two windows, so the object must stay where
// it is. Callbacks receive an offset within their range, to which the window adds its base.
UnicornCpu::UnicornCpu(Memory& memory, u32 page)
    : code_page(page), below_code{&memory, 0}, above_code{&memory, page + page_size} {
    check(uc_open(UC_ARCH_ARM, UC_MODE_ARM, &engine));
    check(uc_ctl_set_cpu_model(engine, UC_CPU_ARM_11MPCORE));
    // Full access to coprocessors 10 and 11, without which floating-point instructions would be
    // undefined.
    constexpr uc_arm_cp_reg vfp_full_access{.cp = 15, .crn = 1, .opc2 = 2, .val = 0xF << 20};
    check(uc_reg_write(engine, UC_ARM_REG_CP_REG, &vfp_full_access));
    set(engine, UC_ARM_REG_FPEXC, Cpu{}.fpexc);

    const uc_cb_mmio_read_t read = [](uc_engine*, u64 offset, unsigned size, void* data) -> u64 {
        const Window& window = *static_cast<Window*>(data);
        return bus_read_slow(*window.memory, window.base + static_cast<u32>(offset), size);
    };
    const uc_cb_mmio_write_t write = [](uc_engine*, u64 offset, unsigned size, u64 value, void* data) {
        const Window& window = *static_cast<Window*>(data);
        bus_write_slow(*window.memory, window.base + static_cast<u32>(offset), size, static_cast<u32>(value));
    };
    check(uc_mmio_map(engine, 0, code_page, read, &below_code, write, &below_code));
    // Unicorn uses the host's bytes themselves, so what the caller writes to this page is there at
    // once. The pointer is taken now: mapping the page elsewhere later would go unnoticed.
    check(uc_mem_map_ptr(engine, code_page, page_size, UC_PROT_ALL, memory.mapped[code_page >> page_bits]));
    // In 32 bits, 0 minus the base is the distance to the end of the address space: 0xFFEFF000 for
    // a base of 0x00101000.
    check(uc_mmio_map(engine, above_code.base, 0 - above_code.base, read, &above_code, write, &above_code));

    const uc_cb_hookintr_t on_exception = [](uc_engine* stopped, u32 number, void* data) {
        static_cast<UnicornCpu*>(data)->exception = number;
        uc_emu_stop(stopped);
    };
    uc_hook hook;
    // A range that begins after its end, 1 to 0, makes the hook apply to every address.
    check(uc_hook_add(engine, &hook, UC_HOOK_INTR, reinterpret_cast<void*>(on_exception), this, 1, 0));
}

UnicornCpu::~UnicornCpu() {
    uc_close(engine);
}

void UnicornCpu::load(const Cpu& cpu) {
    Cpu view = cpu;
    // Register writes go to the bank of the engine's current mode, so both sides change mode
    // together. The view is a copy because switch_mode() alters it. The real CPSR is set last,
    // since this loop leaves the engine in the last mode of the list.
    for (const Mode mode : banked_modes) {
        switch_mode(view, mode);
        set(engine, UC_ARM_REG_CPSR, static_cast<u32>(mode));
        set(engine, UC_ARM_REG_SPSR, pack_psr(view.spsr));
        for (u32 index = 0; index < reg_pc; ++index) set(engine, core_register(index), view.r[index]);
    }
    for (int index = 0; index < 32; ++index) set(engine, UC_ARM_REG_S0 + index, cpu.vfp[index]);
    for (const auto& [name, field] : plain_registers) set(engine, name, cpu.*field);
    const uc_arm_cp_reg thread_id = user_thread_id(cpu.tpidrurw);
    check(uc_reg_write(engine, UC_ARM_REG_CP_REG, &thread_id));
    set(engine, UC_ARM_REG_CPSR, pack_psr(cpu.cpsr));
}

void UnicornCpu::store(Cpu& cpu) {
    // CPSR and PC are read before the loop, which overwrites the engine's CPSR to reach each bank.
    const Psr cpsr = unpack_psr(get(engine, UC_ARM_REG_CPSR));
    cpu.r[reg_pc] = get(engine, UC_ARM_REG_PC);
    for (const Mode mode : banked_modes) {
        switch_mode(cpu, mode);
        set(engine, UC_ARM_REG_CPSR, static_cast<u32>(mode));
        cpu.spsr = unpack_psr(get(engine, UC_ARM_REG_SPSR));
        for (u32 index = 0; index < reg_pc; ++index) cpu.r[index] = get(engine, core_register(index));
    }
    // First the bank of the mode in which the instruction ended, then the flags: setting cpsr
    // alone would leave the registers of the last mode in view.
    switch_mode(cpu, cpsr.mode);
    cpu.cpsr = cpsr;
    for (int index = 0; index < 32; ++index) cpu.vfp[index] = get(engine, UC_ARM_REG_S0 + index);
    for (const auto& [name, field] : plain_registers) cpu.*field = get(engine, name);
    uc_arm_cp_reg thread_id = user_thread_id(0);
    check(uc_reg_read(engine, UC_ARM_REG_CP_REG, &thread_id));
    cpu.tpidrurw = static_cast<u32>(thread_id.val);
}

// Gives the kind of event, or nullopt for a data abort. The Cpu is changed only when the result is
// Nothing.
std::optional<StepKind> UnicornCpu::step(Cpu& cpu) {
    load(cpu);
    exception.reset();
    // The caller changes the code behind unicorn's back, and a cached translation would run the
    // previous instruction. The arguments pass through a variadic call, so they need their exact
    // 64-bit type.
    check(uc_ctl_remove_cache(engine, u64{code_page}, u64{code_page} + page_size));

    // Bit 0 of the start chooses the instruction set. No instruction lies at an odd end.
    constexpr u64 no_end = 1;
    const uc_err error = uc_emu_start(engine, cpu.r[reg_pc] | u32{cpu.cpsr.thumb}, no_end, 0, 1);
    if (error == UC_ERR_INSN_INVALID) return StepKind::Undefined;
    if (exception == exception_svc) return StepKind::Svc;
    if (exception == exception_breakpoint) return StepKind::Breakpoint;
    if (exception == exception_data_abort) return std::nullopt;

    // A branch out of the code page is complete when unicorn finds that it cannot fetch from there.
    if (error != UC_ERR_FETCH_PROT) check(error);
    store(cpu);
    return StepKind::Nothing;
}
