// Random instructions as native code, alone and in runs, against the interpreter and against unicorn.
// MORVEK_TEST_ROUNDS=n makes the run n times as long.
#include <set>

#include <doctest/doctest.h>

#include "cpu/step.h"
#include "recompiler/discover/classify.h"
#include "reference/processor_states.h"
#include "reference/unicorn_cpu.h"
#include "reference/unicorn_differences.h"
#include "support/native_host.h"
#include "support/random_instructions.h"

using namespace memory;
using namespace cpu;
using namespace recompiler;

namespace {

constexpr u32 code_page = 0x00100000;
constexpr u32 memory_seed = 2;
constexpr u32 flush_to_zero = 1 << 24;

// The limit must not be 0, as it is a divisor.
u32 below(Random& random, size_t limit) {
    return static_cast<u32>(random() % limit);
}

u32 size_of(bool thumb) {
    return thumb ? 2 : 4;
}

// Writes the low bytes of the value at a guest address, which must not lie below code_base. The
// image grows as needed, and a gap before the new bytes is filled with zeros.
void put(GuestModule& image, u32 address, u32 value, u32 size) {
    const size_t at = address - image.code_base;
    image.code.resize(std::max(image.code.size(), at + size));
    std::memcpy(&image.code[at], &value, size);
}

/// Titles run in one mode, with no interrupt masked.
Cpu random_title_cpu(Random& random, bool thumb, u32 pc) {
    Cpu cpu = random_cpu(random, thumb);
    switch_mode(cpu, Mode::System);
    cpu.cpsr.a = cpu.cpsr.i = cpu.cpsr.f = false;
    cpu.r[reg_pc] = pc;
    return cpu;
}

/// A processor with a memory of its own.
struct Machine {
    u8* bytes() { return memory.physical.fcram.data(); }

    // Copies the processor and the random part of memory. What lies beyond random_memory_size
    // stays as it is, so it has to be alike in both machines already.
    void start_as(Machine& other) {
        cpu = other.cpu;
        std::memcpy(bytes(), other.bytes(), random_memory_size);
    }

    bool has_memory_of(Machine& other) {
        return std::memcmp(bytes(), other.bytes(), random_memory_size) == 0;
    }

    Cpu cpu;
    // The same seed in every machine gives them the same contents and mappings to begin with.
    Memory memory = random_memory(memory_seed);
};

/// Now and then no page is in the tables, so that every access goes to the host.
void choose_page_tables(NativeHost& host, Random& random) {
    static const PageTable empty(virtual_page_count);
    const bool slow = below(random, 8) == 0;
    host.context.read_pages = slow ? empty.data() : host.memory.fast_read.data();
    host.context.write_pages = slow ? empty.data() : host.memory.fast_write.data();
}

/// Words that the architecture need not define. Only the interpreter can say what they do here.
constexpr std::string_view wild = "any word";
// An x is a random bit. Most rows fix the condition to 1110, so that the word is executed whatever
// the flags are. The last puts 15, the PC, in the register fields at bits 16, 12 and 0.
constexpr InstructionRow wild_arm_rows[] = {
    {wild, "xxxx xxxx xxxx xxxx xxxx xxxx xxxx xxxx"}, {wild, "1110 000x xxxx xxxx xxxx xxxx 1xx1 xxxx"},
    {wild, "1110 00x1 0xx0 xxxx xxxx xxxx xxxx xxxx"}, {wild, "1110 011x xxxx xxxx xxxx xxxx xxx1 xxxx"},
    {wild, "1110 11xx xxxx xxxx xxxx 101x xxxx xxxx"}, {wild, "1110 0xxx xxxx 1111 1111 xxxx xxxx 1111"},
};
constexpr InstructionRow wild_thumb_row = {wild, "1011 xxxx xxxx xxxx"};

struct Sample {
    std::string_view family;
    bool thumb = false;
    u32 offset = 0;
    /// With the halfword that follows it in Thumb code: the rest of a BL or BLX, or a branch to itself.
    u32 word = 0;

    u32 opcode() const { return thumb ? word & 0xFFFF : word; }
    // The first half of a BL or BLX has 11110 in its top five bits, as 0xF000 does.
    bool is_pair() const { return thumb && bits(word, 11, 5) == 0b11110; }
    // The interpreter takes the two halves of a pair as two instructions, and the budget counts
    // them so too.
    i32 steps() const { return is_pair() ? 2 : 1; }
};

/// A module in which each sample is an entry that stands alone, and each family a function. Loading it at the
/// right address brings any sample into the one page in which unicorn runs code.
struct SampleModule {
    SampleModule() = default;
    SampleModule(Random& random, u32 samples_per_family) {
        for (const bool thumb : {false, true}) {
            for (const InstructionRow& row : thumb ? thumb_rows() : arm_rows())
                add_family(random, row, thumb, samples_per_family);
        }
        for (const InstructionRow& row : wild_arm_rows) add_family(random, row, false, samples_per_family);
        add_family(random, wild_thumb_row, true, samples_per_family);
    }

    // Draws count samples, at least one, since the function is filed under its first entry. Every
    // instruction is an entry, so native code can be entered at any of them.
    void add_family(Random& random, const InstructionRow& row, bool thumb, u32 count) {
        DiscoveredFunction function{.thumb = thumb};
        for (u32 i = 0; i < count; ++i) function.instructions.push_back(add(random, row, thumb));
        function.entries = function.instructions;
        functions[function.entries.front()] = function;
    }

    u32 add(Random& random, const InstructionRow& row, bool thumb) {
        // Each sample has a page to itself and starts in one of its first 64 instruction places.
        // Sample 3, in Thumb code with a draw of 5, lies three pages and 10 bytes into the image.
        const u32 offset = static_cast<u32>(samples.size()) * page_size + below(random, 64) * size_of(thumb);
        Sample sample{row.name, thumb, offset, random_opcode(random, row)};
        // The second half of a BL is 0xF800 with any 11 bits. That of a BLX is 0xE800 with an even
        // number, as it goes to word-aligned ARM code and bit 0 must be clear.
        const u32 suffix =
            below(random, 2) ? 0xF800 | below(random, 0x800) : 0xE800 | below(random, 0x400) * 2;
        // 0xE7FE branches back by 4 bytes, which cancels the 4 that the PC reads ahead, so it
        // stays where it is.
        if (thumb) sample.word |= (sample.is_pair() ? suffix : 0xE7FE) << 16;
        // One sample in four, in Thumb code only among pairs, is recorded as a linked branch. The
        // image then holds the unlinked word while prepare() puts the sample's own word into
        // memory, so the generated code cannot have the instruction built in.
        const bool is_linked = below(random, 4) == 0 && (!thumb || sample.is_pair());
        put(image, offset, is_linked ? unlinked(sample) : sample.word, 4);
        if (is_linked) image.linked_branches.push_back(offset);
        samples.push_back(sample);
        return offset;
    }

    /// A branch as a module's file has it, whatever has come in its place since.
    static u32 unlinked(const Sample& sample) {
        // Bits 25 to 27 are 101 in a B or BL, and condition 0xF would make it a BLX. The condition
        // and the link bit survive: 0x1A000010 becomes 0x1AFFFFFF. Anything else becomes
        // 0xEBFFFFFE, a BL to itself. The Thumb pair is one as well: its halves add -4096 and
        // 4092, which makes -4.
        const bool keeps_opcode = bits(sample.word, 25, 3) == 0b101 && sample.word >> 28 != 0xF;
        if (sample.thumb) return 0xFFFEF7FF;
        return keeps_opcode ? sample.word | 0xFFFFFF : 0xEBFFFFFE;
    }

    std::vector<GeneratedFile> sources() const {
        const GuestModule no_code;
        const FunctionMap no_functions;
        // An empty program comes first, and the samples follow as a named module, which
        // Rig::load() can place anew for each sample.
        const CodeUnit units[] = {{no_code, no_functions, std::nullopt}, {image, functions, "samples"}};
        return write_unit(units, {});
    }

    std::vector<Sample> samples;
    GuestModule image;
    FunctionMap functions;
};

// Runs one sample at a time as native code, in the interpreter and in unicorn, each on a machine
// of its own. load() has to bring the sample into the code page before run() or compare() enters
// it.
class Rig {
public:
    explicit Rig(const contract::LoadedCode& code) : host(native.cpu, native.memory, code) {}

    // A sample three pages and 20 bytes into the image puts the module three pages below
    // code_page, and so lies at code_page + 20. For a sample further in than code_page is high,
    // the base wraps below zero, and adding the offset wraps it back.
    void load(const Sample& sample) { host.place_module(code_page - (sample.offset & ~page_offset_mask)); }

    /// The floats that the sample leaves behind.
    std::array<u32, 32> run(const Sample& sample, const std::array<u32, 32>& floats) {
        native.cpu.r[reg_pc] = code_page + (sample.offset & page_offset_mask);
        native.cpu.vfp = floats;
        host.context.budget = sample.steps();
        host.enter();
        return native.cpu.vfp;
    }

    /// Gives what differs, or nothing.
    std::optional<std::string> compare(const Sample& sample, Random& random) {
        const bool unicorn_can_follow = prepare(sample, random);
        // Kept for the report, since the steps below overwrite the state that prepare() made.
        const Cpu before = interpreted.cpu;
        const auto report = [&](std::string_view with, const Cpu& theirs) {
            return fmt::format("{}\nbefore: {}\nours: {}\ntheirs: {}", with, describe(before),
                               describe(native.cpu), describe(theirs));
        };

        host.context.budget = sample.steps();
        host.enter();
        // The first half of a pair goes through on its own. The event that counts is that of the
        // second.
        if (sample.is_pair()) step_instruction(interpreted.cpu, interpreted.memory);
        const StepEvent event = step_instruction(interpreted.cpu, interpreted.memory);
        // Thumb code of this architecture has no floating-point instructions, so its registers
        // must match bit for bit.
        if (!sample.thumb) accept_any_nan(native.cpu, interpreted.cpu, sample.word);
        // The budget was exactly what the sample takes, so 0 must be left. The registers are
        // compared as CpuRegisters, without the rest of Cpu.
        if (host.context.budget != 0 || host.event != event || CpuRegisters(native.cpu) != interpreted.cpu ||
            !native.has_memory_of(interpreted))
            return report("the interpreter", interpreted.cpu);

        if (!unicorn_can_follow) return std::nullopt;
        ++compared_with_unicorn;
        // One step here stands against two of the interpreter for a pair. A data abort in unicorn
        // gives nullopt, which equals no kind and so is reported.
        if (unicorn.step(reference.cpu) != event.kind) return report("unicorn's event", reference.cpu);
        if (!sample.thumb) accept_any_nan(native.cpu, reference.cpu, sample.word);
        // After an event only its kind is compared, because UnicornCpu::step() then leaves
        // reference.cpu as it was before the instruction.
        if (!event &&
            (comparable(native.cpu) != comparable(reference.cpu) || !native.has_memory_of(reference)))
            return report("unicorn", reference.cpu);
        return std::nullopt;
    }

    size_t compared_with_unicorn = 0;

private:
    /// Sets the processors up. False if unicorn cannot be compared: it has an exclusive monitor of its own,
    /// and flushes operands to zero too.
    bool prepare(const Sample& sample, Random& random) {
        const u32 pc = code_page + (sample.offset & page_offset_mask);
        Cpu& cpu = interpreted.cpu = random_title_cpu(random, sample.thumb, pc);
        const bool beyond_unicorn = below(random, 4) == 0;
        if (beyond_unicorn) {
            cpu.fpscr |= flush_to_zero;
            // The base register of an exclusive store is named in bits 16 to 19. With its value as
            // the marked address the store can succeed, which random values would hardly ever
            // allow.
            cpu.exclusive = cpu.r[bits(sample.word, 16, 4)];
        }
        // The code goes into the interpreter's memory first, and start_as() carries it to the
        // other two. What follows the sample is a branch to itself, in Thumb code two of them.
        bus_write32(interpreted.memory, pc, sample.word);
        bus_write32(interpreted.memory, pc + 4, sample.thumb ? 0xE7FEE7FE : 0xEAFFFFFE);
        native.start_as(interpreted);
        reference.start_as(interpreted);
        choose_page_tables(host, random);
        // The known differences depend on the state before the instruction, so they are looked up
        // here and not after the steps.
        return !beyond_unicorn && sample.family != wild &&
               !known_difference(cpu, sample.opcode(), interpreted.memory);
    }

    // Declared before host and unicorn, whose constructors use them: members are initialized in
    // this order.
    Machine native, interpreted, reference;
    NativeHost host;
    UnicornCpu unicorn{reference.memory, code_page};
};

/// Functions of random instructions, with forward branches and many accesses off the same few registers. Each
/// ends in a system call.
class RandomRuns {
public:
    static constexpr u32 length = 48;

    RandomRuns(Random& random, u32 count) {
        image.code_base = code_page;
        // Every third function is Thumb code. It gets the same room as an ARM one and fills half
        // of it.
        for (u32 i = 0; i < count; ++i) add_function(random, i % 3 == 0, code_page + i * length * 4);
    }

    GuestModule image;
    FunctionMap functions;

private:
    void add_function(Random& random, bool thumb, u32 start) {
        const u32 size = size_of(thumb);
        // A set, because several branches may go to the same place, and because it yields the
        // entries in ascending order.
        std::set<u32> entries = {start};
        DiscoveredFunction& function = functions[start] = {.thumb = thumb};
        for (u32 left = length, address = start; left-- > 0; address += size) {
            // Conditions 0 to 13 leave out 14 and 15, which in a Thumb branch would encode an
            // undefined instruction and a system call.
            const u32 kind = below(random, 12), skipped = below(random, 6) + 1, condition = below(random, 14);
            u32 opcode = kind < 5 ? nearby_access(random, thumb) : plain_instruction(random, thumb);
            if (left == 0) {
                opcode = thumb ? 0xDF01 : 0xEF000001;
            } else if (kind == 0 && skipped < left) {
                // A branch may reach the closing system call but not pass it: with 3 instructions
                // left, skipping 2 lands on it. The PC reads two instructions ahead, so skipping 1
                // is encoded as 0.
                opcode = (thumb ? 0xD000 | condition << 8 : 0x0A000000 | condition << 28) | (skipped - 1);
                entries.insert(address + (skipped + 1) * size);
            }
            put(image, address, opcode, size);
            function.instructions.push_back(address);
        }
        function.entries.assign(entries.begin(), entries.end());
    }

    // The base field of the ARM forms is 000x, so r0 or r1, and immediate offsets are short.
    // Accesses in one run therefore often meet at the same addresses.
    static u32 nearby_access(Random& random, bool thumb) {
        static constexpr InstructionRow thumb_forms[] = {{"", "011x x00x xx00 xxxx"},
                                                         {"", "100x x0xx 000x xxxx"}};
        static constexpr InstructionRow arm_forms[] = {{"", "cccc 0101 xx0x 000x rrrr 0000 0xxx xxxx"},
                                                       {"", "cccc 010x xxxx 000x rrrr 0000 000x xxxx"},
                                                       {"", "cccc 0001 x10x 000x 0xx0 00xx 1x11 xxxx"},
                                                       {"", "cccc 1101 x00x 000x xxxx 101x 0000 xxxx"}};
        return random_opcode(random, thumb ? thumb_forms[below(random, 2)] : arm_forms[below(random, 4)]);
    }

    /// An instruction that goes on to the next, in the same mode.
    u32 plain_instruction(Random& random, bool thumb) {
        const auto rows = thumb ? thumb_rows() : arm_rows();
        // Draws until a word passes. The trial run comes last, after the cheaper checks on the
        // word itself.
        for (;;) {
            const InstructionRow& row = rows[below(random, rows.size())];
            const u32 opcode = random_opcode(random, row);
            const ControlClass control =
                thumb ? classify_thumb(static_cast<u16>(opcode), false, 0, 0) : classify_arm(opcode, 0);
            const bool changes_mode = row.name.starts_with("MSR") || row.name.starts_with("CPS");
            if (control.kind == ControlKind::Plain && !changes_mode && executes(opcode, thumb)) return opcode;
        }
    }

    // Tries the opcode in the interpreter, on a fresh processor: it must raise no event and leave
    // the PC at the next instruction.
    bool executes(u32 opcode, bool thumb) {
        const bool conditional = !thumb && opcode >> 28 < recompiler::condition_always;
        Cpu cpu;
        cpu.cpsr.thumb = thumb;
        cpu.r[reg_pc] = code_page;
        // A condition that fails would hide an undefined instruction, so it is replaced by
        // "always": 0x00810002, an addition if equal, is tried as 0xE0810002. Condition 0xF is no
        // condition and stays.
        bus_write32(scratch, code_page,
                    conditional ? (opcode & 0x0FFFFFFF) | recompiler::condition_always << 28 : opcode);
        return !step_instruction(cpu, scratch) && cpu.r[reg_pc] == code_page + size_of(thumb);
    }

    Memory scratch = random_memory(memory_seed);
};

/// False when an operation gave a NaN, whose bits are the host's choice and may have gone anywhere since.
bool interpret_to_system_call(Machine& machine) {
    for (Cpu& cpu = machine.cpu;;) {
        // Read before the step, which moves the PC on.
        const u32 word = bus_read32(machine.memory, cpu.r[reg_pc]);
        const auto before = cpu.vfp;
        if (step_instruction(cpu, machine.memory)) return true;
        // Matches the arithmetic of coprocessors 10 and 11. Loads, stores and transfers to core
        // registers only move bits, so a NaN in them is no reason to drop the run.
        const bool computes_floats = !cpu.cpsr.thumb && (word & 0x0F000E10) == 0x0E000A00;
        for (size_t i = 0; computes_floats && i < before.size(); ++i) {
            // A result may equal the old value, so the destination counts even if unchanged. Its
            // field at bit 12 is i / 2 for a single register and for both halves of a double. With
            // a vector length set, more registers may be written, so all of them count.
            const bool written =
                cpu.vfp[i] != before[i] || i / 2 == bits(word, 12, 4) || bits(cpu.fpscr, 16, 3) != 0;
            // Without its sign, a float above infinity is a NaN. Halves of doubles are judged
            // alike: the high word of a NaN is caught, and so is that of infinity, 0x7FF00000,
            // which merely costs a run.
            if (written && (cpu.vfp[i] & 0x7FFFFFFF) > 0x7F800000) return false;
        }
    }
}

} // namespace

TEST_CASE("a NaN made of numbers is positive, as on the console") {
    constexpr InstructionRow rows[] = {
        {"vdiv.f32 s0, s1, s2", "1110 1110 1000 0000 0000 1010 1000 0001"},
        {"vsqrt.f32 s0, s3", "1110 1110 1011 0001 0000 1010 1110 0001"},
        {"vsub.f64 d0, d2, d2", "1110 1110 0011 0010 0000 1011 0100 0010"},
    };
    Random random;
    SampleModule module;
    for (const InstructionRow& row : rows) module.add_family(random, row, false, 1);
    const NativeLibrary library(module.sources());
    Rig rig(library.code);
    constexpr u32 minus_one = 0xBF800000, infinity_high = 0x7FF00000;
    for (const Sample& sample : module.samples) {
        INFO(std::string(sample.family));
        rig.load(sample);
        // These make 0 / 0, the root of -1 in s3, and infinity minus infinity, with d2 made of s4
        // and s5.
        const auto after = rig.run(sample, {0, 0, 0, minus_one, 0, infinity_high});
        const bool wide = bit(sample.word, 8);
        // The result is in s0, or for a double has its high word in s1, which is why the flag
        // serves as the index.
        CHECK(after[wide] == (wide ? 0x7FF80000 : 0x7FC00000));
    }
}

TEST_CASE("every family of instructions does what the interpreter and unicorn do") {
    constexpr u32 samples_per_family = 12, states_per_sample = 24;
    Random random;
    for (u32 round = 0; round < rounds(); ++round) {
        const SampleModule module(random, samples_per_family);
        const NativeLibrary library(module.sources());
        Rig rig(library.code);
        for (const Sample& sample : module.samples) {
            rig.load(sample);
            std::optional<std::string> difference;
            // Stops at a sample's first difference, while the samples after it still run.
            for (u32 state = 0; state < states_per_sample && !difference; ++state)
                difference = rig.compare(sample, random);
            if (difference)
                FAIL_CHECK(
                    fmt::format("{}: 0x{:08X} differs from {}", sample.family, sample.word, *difference));
        }
        // Guards against a prepare() that rules unicorn out too often, which would let the test
        // pass with little compared.
        CHECK(rig.compared_with_unicorn > module.samples.size() * states_per_sample / 2);
    }
}

TEST_CASE("runs of random instructions end as in the interpreter, wherever the budget cuts them") {
    constexpr u32 function_count = 18, states_per_function = 200;
    Random random;
    for (u32 round = 0; round < rounds(); ++round) {
        const RandomRuns runs(random, function_count);
        const CodeUnit units[] = {{runs.image, runs.functions, std::nullopt}};
        const NativeLibrary library(write_unit(units, {}));
        Machine native, interpreted;
        for (Machine* machine : {&native, &interpreted}) {
            // The code lies right behind the random memory, outside what start_as() copies and
            // has_memory_of() compares, so one copy serves all runs. The 18 functions of 48 words
            // take 3456 bytes, which have to fit in this one page.
            machine->memory.map_physical(code_page, fcram_base + random_memory_size, page_size,
                                         permission::read, MemoryState::Code);
            std::memcpy(machine->bytes() + random_memory_size, runs.image.code.data(),
                        runs.image.code.size());
        }
        NativeHost host(native.cpu, native.memory, library.code);

        u32 compared = 0;
        for (u32 i = 0; i < function_count * states_per_function; ++i) {
            const auto& [start, function] = *std::next(runs.functions.begin(), i % function_count);
            interpreted.cpu = random_title_cpu(random, function.thumb, start);
            native.start_as(interpreted);
            const u64 beginning = interpreted.cpu.cycles;
            if (!interpret_to_system_call(interpreted)) continue;

            choose_page_tables(host, random);
            host.context.budget = 0;
            u64 granted = 0;
            do {
                const u32 slice = below(random, RandomRuns::length);
                // What is left of the budget carries over to the next slice. A slice may be 0.
                host.context.budget += static_cast<i32>(slice);
                granted += slice;
            } while (host.enter() == contract::EXIT_BUDGET);
            // What was granted less what is left is what was spent: slices of 10, 30 and 20 with
            // 12 left make 48 cycles.
            const bool took_as_long = granted - host.context.budget == interpreted.cpu.cycles - beginning;
            if (!took_as_long || CpuRegisters(native.cpu) != interpreted.cpu ||
                !native.has_memory_of(interpreted))
                FAIL(fmt::format("round {} at {:08X}\nours: {}\ntheirs: {}", round, start,
                                 describe(native.cpu), describe(interpreted.cpu)));
            ++compared;
        }
        // Of 3600 runs in a round, more than 1200 must have got past the NaN check.
        CHECK(compared > function_count * states_per_function / 3);
    }
}
