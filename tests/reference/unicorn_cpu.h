// Unicorn's ARM11 MPCore, stepped one instruction at a time on our own `Cpu` and `Memory` records, so that
// whatever executes guest code can be compared with something that nobody here wrote.
#pragma once

#include <optional>

#include "cpu/cpu.h"
#include "memory/memory.h"

struct uc_struct;

class UnicornCpu {
public:
    /// Instructions must lie in the page at `code_page`, which unicorn reads and writes directly. Its
    /// accesses to all other pages go through the bus, where a write recorder sees them.
    UnicornCpu(memory::Memory& memory, u32 code_page);
    UnicornCpu(const UnicornCpu&) = delete;
    ~UnicornCpu();

    /// Executes the instruction at r15 and gives the kind of its event, or nothing for a data abort. After an
    /// event `cpu` is unchanged. The exclusive monitor is unicorn's own and is not copied.
    std::optional<cpu::StepKind> step(cpu::Cpu& cpu);

private:
    void load(const cpu::Cpu& cpu);
    void store(cpu::Cpu& cpu);

    uc_struct* engine = nullptr;
    u32 code_page;
    std::optional<u32> exception;

    struct Window {
        memory::Memory* memory;
        u32 base;
    };
    Window below_code;
    Window above_code;
};
