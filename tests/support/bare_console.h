// A console without a title, for tests that play the title's part themselves: they make its system calls and
// service requests, or lay a few instructions into its memory.
#pragma once

#include <initializer_list>
#include <vector>

#include "core/system.h"

struct BareConsole {
    /// Readable, writable and zero at first. The first thread starts at its beginning.
    static constexpr u32 scratch = 0x00100000;
    static constexpr u32 scratch_size = 0x10000;
    static constexpr u32 main_priority = 0x30;

    /// With one thread, "main", which is running.
    explicit BareConsole(core::BootConfig config = {});

    /// A system call of the current thread, with the arguments from r0 on; gives r0. Makes no scheduling
    /// pass.
    u32 svc(u32 number, std::initializer_list<u32> arguments = {});
    /// A system call that succeeds with a value in r1, which it gives; throws when the call fails.
    u32 svc_value(u32 number, std::initializer_list<u32> arguments = {});

    /// Hands the words, header first, to a service, and gives as much of the reply as its header announces.
    std::vector<u32> request(core::IpcTarget target, const std::vector<u32>& words);
    std::vector<u32> request(std::string_view service, const std::vector<u32>& words) {
        return request(core::IpcTarget{service}, words);
    }
    /// The current thread's.
    core::CommandBuffer command_buffer();

    /// Where services put the bulk of their replies to the current thread.
    void set_receive_buffer(u32 address, u32 size);

    void write_words(u32 address, const std::vector<u32>& words);
    void write_bytes(u32 address, const std::vector<u8>& bytes) { memory.write_bytes(address, bytes); }
    std::vector<u32> read_words(u32 address, u32 count);
    std::vector<u8> read_bytes(u32 address, u32 size);

    core::System system;
    core::Kernel& kernel = system.kernel;
    memory::Memory& memory = system.memory;
    cpu::Cpu& cpu = system.cpu;
};
