// A title of ours on the bare processor, interpreted or as native code. It has two system calls: it may
// print, and it may end.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "recompiler/image/rom.h"
#include "support/native_host.h"

struct BareProgram {
    /// Ready to start. `title` is a folder of titles/.
    explicit BareProgram(std::string_view title);

    /// Its data and zeroed data, and then its stack.
    std::span<u8> writable_bytes();

    void interpret();

    /// Runs the title's native code, and interprets what has none. Whenever the budget runs out, it calls
    /// `on_budget_exit` and gives `slice` more. Gives how much was used in all.
    u64 run_native(const contract::LoadedCode& code, i32 slice,
                   const std::function<void()>& on_budget_exit = {});

    recompiler::TitleImage image;
    cpu::Cpu cpu;
    memory::Memory memory;
    std::string output;
    bool ended = false;
};

/// A title's executable, and its functions as a first build finds them.
struct DiscoveredProgram {
    explicit DiscoveredProgram(std::string_view title);

    std::vector<recompiler::GeneratedFile> sources(base::WorkPool& pool = base::WorkPool::shared()) const;

    recompiler::GuestModule executable;
    recompiler::FunctionMap functions;
};
