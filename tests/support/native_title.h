// One of our titles with the library that the recompiler makes of it. Needs the computer's C compiler.
#pragma once

#include "support/sandbox.h"
#include "support/titles.h"

struct NativeTitle {
    /// Recompiles it, or throws.
    explicit NativeTitle(std::string_view title);

    /// Like `boot_title`, but on the library.
    std::unique_ptr<core::System> boot(core::BootConfig config = {}) const;

    std::string name;
    TempFolder folder;
    std::filesystem::path library;
};
