// MRC and MCR, and the system control coprocessor: a few registers, open to every mode.
#include <algorithm>

#include "base/log/log.h"
#include "cpu/alu.h"
#include "cpu/arm.h"
#include "cpu/vfp.h"

namespace cpu {

namespace {

// Moves values between ARM registers and coprocessors. coprocessor_transfer hands VFP opcodes on,
// warns about unknown coprocessors, and turns the fields of a CP15 opcode into a Cp15Register that
// cp15_read and cp15_write look up in two tables. Writes that concern the instruction cache do not
// act at once: they leave a request in the Cpu, either icache_flush for everything or entries in
// icache_lines.
constexpr base::Log cp15_log{"morvek_cpu::cp15"};
constexpr base::Log coprocessor_log{"morvek_cpu::arm::misc"};

constexpr u32 system_control_coprocessor = 15;
constexpr u32 cache_line_size = 32;
/// With more lines than this, the whole instruction cache counts as invalidated.
constexpr size_t max_cache_lines = 4096;

// The four numbers that together name a CP15 register. The constants below list them in this
// order.
struct Cp15Register {
    u32 opc1;
    u32 crn;
    u32 crm;
    u32 opc2;

    // Lookups compare all four fields; the cache operations, for one, share opc1 and crn.
    bool operator==(const Cp15Register&) const = default;
};

constexpr Cp15Register main_id{0, 0, 0, 0};
constexpr Cp15Register cache_type{0, 0, 0, 1};
constexpr Cp15Register control{0, 1, 0, 0};
constexpr Cp15Register invalidate_instruction_cache{0, 7, 5, 0};
constexpr Cp15Register invalidate_instruction_line{0, 7, 5, 1};
constexpr Cp15Register flush_prefetch_buffer{0, 7, 5, 4};
constexpr Cp15Register invalidate_both_caches{0, 7, 7, 0};
constexpr Cp15Register prefetch_instruction_line{0, 7, 13, 1};
constexpr Cp15Register user_thread_id{0, 13, 0, 2};
constexpr Cp15Register read_only_thread_id{0, 13, 0, 3};
constexpr Cp15Register privileged_thread_id{0, 13, 0, 4};

// Values that can only be read. A write to one of them is logged and dropped, because cp15_write
// does not search this table.
constexpr std::pair<Cp15Register, u32> constants[] = {
    {main_id, 0x410FB024},
    {cache_type, 0x0F0D2112},
};

// Registers that simply hold what was written. Adding an entry here makes a register both readable
// and writable.
constexpr std::pair<Cp15Register, u32 CpuRegisters::*> stored_registers[] = {
    {control, &CpuRegisters::control},
    {user_thread_id, &CpuRegisters::tpidrurw},
    {read_only_thread_id, &CpuRegisters::tpidruro},
    {privileged_thread_id, &CpuRegisters::tpidrprw},
};

// The pointer leads into cpu itself, so cp15_write can store through it. It is null for a name
// that is not in the table.
u32* find_stored(Cpu& cpu, Cp15Register wanted) {
    for (const auto& [name, field] : stored_registers) {
        if (name == wanted) {
            return &(cpu.*field);
        }
    }
    return nullptr;
}

bool is_cache_operation(Cp15Register name) {
    return name.opc1 == 0 && name.crn == 7;
}

void note_cache_line(Cpu& cpu, u32 address) {
    // Rounds down to the start of the line: 0x1234 becomes 0x1220.
    const CodeRange line{address & ~(cache_line_size - 1), cache_line_size};
    // A line is listed once, however often it is named, so repeats do not use up the limit.
    if (std::find(cpu.icache_lines.begin(), cpu.icache_lines.end(), line) == cpu.icache_lines.end()) {
        cpu.icache_lines.push_back(line);
    }
    // The 4097th distinct line replaces the list with a full flush, which covers every line in it
    // and keeps the search above bounded.
    if (cpu.icache_lines.size() > max_cache_lines) {
        cpu.icache_flush = true;
        cpu.icache_lines.clear();
    }
}

u32 cp15_read(Cpu& cpu, Cp15Register name) {
    if (const u32* stored = find_stored(cpu, name)) {
        return *stored;
    }
    for (const auto& [constant_name, value] : constants) {
        if (constant_name == name) {
            return value;
        }
    }
    cp15_log.debug("CP15 read of unimplemented c{},c{},{},{}", name.crn, name.crm, name.opc1, name.opc2);
    // An unknown register reads as zero and execution goes on.
    return 0;
}

// The other cache operations (barriers, data-cache maintenance, wait for interrupt) have nothing to do.
void cp15_write(Cpu& cpu, Cp15Register name, u32 value) {
    if (u32* stored = find_stored(cpu, name)) {
        *stored = value;
    } else if (name == invalidate_instruction_cache || name == flush_prefetch_buffer ||
               name == invalidate_both_caches) {
        // Lines already listed may stay, since the full flush includes them.
        cpu.icache_flush = true;
    } else if (name == invalidate_instruction_line || name == prefetch_instruction_line) {
        // A prefetch is noted just like an invalidation of that line.
        note_cache_line(cpu, value);
    } else if (!is_cache_operation(name)) {
        cp15_log.debug("CP15 write of unimplemented c{},c{},{},{} = 0x{:08X}", name.crn, name.crm, name.opc1,
                       name.opc2, value);
    }
}

} // namespace

void coprocessor_transfer(Cpu& cpu, u32 opcode) {
    // This test comes first, as VFP transfers share the encoding and differ only in the
    // coprocessor number.
    if (is_for_vfp(opcode)) {
        return vfp_register_transfer(cpu, opcode);
    }
    if (coprocessor_of(opcode) != system_control_coprocessor) {
        coprocessor_log.warn("access to unimplemented coprocessor p{} at 0x{:08X}", coprocessor_of(opcode),
                             instruction_address(cpu));
        // Neither the ARM register nor any flag changes.
        return;
    }
    // 0xEE1D0F70 gives {0, 13, 0, 3}, the read_only_thread_id, with r0 as the destination.
    const Cp15Register name{bits(opcode, 21, 3), bits(opcode, 16, 4), bits(opcode, 0, 4), bits(opcode, 5, 3)};
    const u32 rt = register_at(opcode, 12);
    if (bit(opcode, 20)) {
        // For a read, r15 as the destination means the condition flags, not a jump.
        write_register_or_flags(cpu, rt, cp15_read(cpu, name));
    } else {
        cp15_write(cpu, name, cpu.r[rt]);
    }
}

} // namespace cpu
