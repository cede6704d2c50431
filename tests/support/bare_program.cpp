/*
 * Loads a title into one block of memory and runs it until it ends, either in the interpreter
 * alone or in native code with the interpreter filling the gaps. Both ways pass their events to
 * one handler, which collects printed text, notes the end and throws on everything else. A second
 * type takes only the title's executable, finds its functions and writes their sources.
 */
#include "support/bare_program.h"

#include <stdexcept>

#include "cpu/step.h"
#include "recompiler/image/modules.h"

using namespace memory;
using namespace cpu;

namespace {

constexpr u32 svc_exit_process = 0x03;
constexpr u32 svc_output_debug_string = 0x3D;

/// For the zeroed data and the stack.
constexpr u32 room_after_data = 0x40000;

template <class T> T or_throw(base::Result<T> result) {
    if (!result) throw std::runtime_error(result.error().message);
    return std::move(*result);
}

// Data at 0x200000 with 3 pages of 0x1000 ends at 0x203000, and with the room after it at
// 0x243000.
u32 end_of_memory(const recompiler::ExHeaderInfo& layout) {
    return layout.data.address + layout.data.pages * page_size + room_after_data;
}

void handle(BareProgram& program, const StepEvent& event) {
    if (!event) return;
    const bool is_svc = event.kind == StepKind::Svc;
    if (is_svc && event.a == svc_output_debug_string)
        program.output += program.memory.read_cstring(program.cpu.r[0], program.cpu.r[1]);
    else if (is_svc && event.a == svc_exit_process)
        program.ended = true;
    else
        throw std::runtime_error("the program stopped\n" + dump_registers(program.cpu));
}

// Runs before every step, so that a wild jump is reported with its registers.
void require_mapped_pc(const BareProgram& program) {
    if (!program.memory.is_mapped(program.cpu.r[reg_pc]))
        throw std::runtime_error("the program left its code\n" + dump_registers(program.cpu));
}

} // namespace

BareProgram::BareProgram(std::string_view title)
    : image(or_throw(recompiler::read_title_image(title_file(fmt::format("{}.cxi", title))))) {
    const u32 start = image.exheader.text.address, end = end_of_memory(image.exheader);
    // One block from the start of FCRAM holds code, data and stack, so an offset from the start of
    // the text is also an offset into FCRAM. `writable_bytes` relies on this.
    memory.map_physical(start, fcram_base, end - start, permission::read_write, MemoryState::Code);
    memory.write_bytes(start, or_throw(recompiler::read_code(image)));
    cpu.r[reg_pc] = start;
    cpu.r[reg_sp] = end;
}

std::span<u8> BareProgram::writable_bytes() {
    const recompiler::ExHeaderInfo& layout = image.exheader;
    return memory.physical.fcram.span().subspan(layout.data.address - layout.text.address,
                                                end_of_memory(layout) - layout.data.address);
}

void BareProgram::interpret() {
    InstructionTrail trail;
    while (!ended) {
        require_mapped_pc(*this);
        handle(*this, run_burst(cpu, memory, trail, ~u64{0}, anywhere).event);
    }
}

u64 BareProgram::run_native(const contract::LoadedCode& code, i32 slice,
                            const std::function<void()>& on_budget_exit) {
    NativeHost host(cpu, memory, code);
    u64 granted = 0;
    while (!ended) {
        require_mapped_pc(*this);
        // Bit 0 carries the Thumb state, which keeps ARM and Thumb code at the same address apart.
        if (!host.lookup(cpu.r[reg_pc] | u32{cpu.cpsr.thumb})) {
            // One instruction only, after which native code is looked up again. It uses none of
            // the budget.
            handle(*this, step_instruction(cpu, memory));
        } else if (host.enter() == contract::EXIT_BUDGET) {
            if (on_budget_exit) on_budget_exit();
            host.context.budget += slice;
            granted += slice;
        } else {
            handle(*this, host.event);
        }
    }
    // What was granted less what is left: three slices of 1000 with 250 remaining give 2750.
    return granted - host.context.budget;
}

// The program is needed only for its image and is gone after this line. The functions follow in
// the body, since discovery reads the finished `executable`.
DiscoveredProgram::DiscoveredProgram(std::string_view title)
    : executable(or_throw(recompiler::load_modules(BareProgram(title).image)).front().module) {
    functions = recompiler::discover_functions(executable).functions;
}

std::vector<recompiler::GeneratedFile> DiscoveredProgram::sources(base::WorkPool& pool) const {
    const recompiler::CodeUnit units[] = {{executable, functions, std::nullopt}};
    return recompiler::write_unit(units, {}, pool);
}
