/*
 * Compiles generated C sources into a library and runs its code against a `Cpu` and a `Memory`.
 * `enter` looks up the code for r15, copies the registers into the context, calls the code and
 * copies them back. Running code reaches the host through the callback table, whose functions find
 * their `NativeHost` in `context->user`. Lookups go through a direct-mapped cache in front of
 * binary searches.
 */
#include "support/native_host.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "base/files.h"
#include "core/recompiled/context.h"
#include "recompiler/toolchain/compile.h"

using namespace cpu;
using namespace core;

namespace {

constexpr size_t cache_size = 0x1000;
constexpr uintptr_t stack_allowance = 1 << 20;

NativeHost& host_of(contract::Context* context) {
    return *static_cast<NativeHost*>(context->user);
}

template <class T> T read(contract::Context* context, u32 address) {
    return memory::bus_read<T>(host_of(context).memory, address);
}

template <class T> void write(contract::Context* context, u32 address, T value) {
    bus_write(host_of(context).memory, address, value);
}

void interpret(contract::Context* context, u32 address, u32 opcode) {
    NativeHost& host = host_of(context);
    Cpu& cpu = host.cpu;
    store_registers(*context, cpu);
    const bool thumb = cpu.cpsr.thumb;
    const u32 size = thumb ? 2 : 4;
    // An instruction that reads r15 sees its own address plus two instructions: at 0x1000 that is
    // 0x1008 in ARM state and 0x1004 in Thumb.
    cpu.r[reg_pc] = address + 2 * size;
    if (thumb)
        interpret_thumb(host.event, cpu, host.memory, static_cast<u16>(opcode));
    else
        interpret_arm(host.event, cpu, host.memory, opcode);

    // Clearing the flag while reading it keeps this branch from being counted again after the next
    // interpreted instruction.
    const bool branched = std::exchange(cpu.branched, false);
    if (!branched) cpu.r[reg_pc] = address + size;
    // After a branch, an event or a change between ARM and Thumb, the code that follows in the
    // caller may be the wrong code to run, so it is told to unwind.
    if (branched || host.event || cpu.cpsr.thumb != thumb) context->exit = contract::EXIT_UNWIND;
    load_registers(*context, cpu);
}

contract::Code lookup(contract::Context* context, u32 address) {
    return host_of(context).lookup(address);
}

void svc(contract::Context* context, u32 number) {
    host_of(context).event = {StepKind::Svc, number, 0};
    context->svc = number;
    context->exit = contract::EXIT_SVC;
}

constexpr contract::Host callbacks = {read<u8>,   read<u16>, read<u32>, write<u8>, write<u16>,
                                      write<u32>, interpret, lookup,    svc};

contract::Code find_entry(std::span<const contract::Entry> entries, u32 key) {
    // Needs entries sorted by ascending address. The first one not below the key counts only if it
    // matches exactly.
    const auto entry = std::partition_point(entries.begin(), entries.end(),
                                            [&](const contract::Entry& each) { return each.address < key; });
    return entry != entries.end() && entry->address == key ? entry->code : nullptr;
}

base::Result<contract::LoadedCode> build(const TempFolder& folder,
                                         std::span<const recompiler::GeneratedFile> sources,
                                         std::string_view compiler) {
    std::vector<std::string> jobs;
    for (const auto& [name, contents] : sources) {
        TRY(base::write_file(folder / name, contents));
        if (name.ends_with(".c")) jobs.push_back(name);
    }
    const auto library = folder / contract::library_file_name(0);
    TRY(recompiler::compile_and_link(*recompiler::parse_compiler_command(compiler), folder.path, jobs,
                                     library, {}, false));
    return contract::open_library(library);
}

} // namespace

NativeLibrary::NativeLibrary(std::span<const recompiler::GeneratedFile> sources, std::string_view compiler) {
    auto built = build(folder, sources, compiler);
    if (!built) {
        const auto log = base::read_text_file(folder / recompiler::build_log_name);
        throw std::runtime_error(fmt::format("{}\n{}", built.error().message, log ? *log : ""));
    }
    code = std::move(*built);
}

NativeHost::NativeHost(Cpu& cpu, memory::Memory& memory, const contract::LoadedCode& code)
    : cpu(cpu), memory(memory), code(code), cache(cache_size) {
    context.read_pages = memory.fast_read.data();
    context.write_pages = memory.fast_write.data();
    context.vfp = cpu.vfp.data();
    context.fpscr = &cpu.fpscr;
    context.host = &callbacks;
    context.user = this;
    context.stack_limit = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - stack_allowance;
    context.held_floor = std::numeric_limits<i32>::max();
}

void NativeHost::place_module(u32 address) {
    *code.modules.front().base = address;
    // Cached answers, nulls included, were found with the old base and would be stale once the
    // module moves.
    std::fill(cache.begin(), cache.end(), CachedEntry{});
}

contract::Code NativeHost::search(u32 key) const {
    if (const contract::Code found = find_entry(code.entries, key); found || code.modules.empty())
        return found;
    const contract::Module& module = code.modules.front();
    // Module entries are relative to the base: with the base at 0x100000, key 0x100011 is searched
    // for as 0x11.
    return find_entry({module.entries, module.count}, key - *module.base);
}

contract::Code NativeHost::lookup(u32 key) {
    // Halving drops the Thumb bit, so 0x100 and 0x101 share a slot, as do keys 0x2000 apart. The
    // slot keeps the whole key to tell them apart.
    CachedEntry& slot = cache[key / 2 % cache_size];
    if (slot.key != key) slot = {key, search(key)};
    return slot.code;
}

u32 NativeHost::enter() {
    event = {};
    // Thumb code has odd keys: r15 at 0x100 looks up 0x101 in Thumb state and 0x100 in ARM state.
    const contract::Code entry = lookup(cpu.r[reg_pc] | u32{cpu.cpsr.thumb});
    if (!entry) return contract::EXIT_UNWIND;
    load_registers(context, cpu);
    context.exit = contract::EXIT_NONE;
    entry(&context);
    store_registers(context, cpu);
    return context.exit;
}
