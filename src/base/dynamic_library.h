// A shared library, loaded for as long as this value lives. Its symbols stay its own: they neither replace
// those of the program nor serve libraries loaded later. While a library is loaded, opening its path again
// gives the same code, even when the file was replaced.
#pragma once

#include <filesystem>
#include <memory>

#include "base/result.h"

namespace base {

class DynamicLibrary {
public:
    /// Never searches: a relative path starts at the current folder. Shows no dialog when it fails.
    static Result<DynamicLibrary> open(const std::filesystem::path& path);

    /// The address of an exported variable or function.
    Result<void*> symbol(const char* name) const;

private:
    struct Unloader {
        void operator()(void* library) const;
    };

    explicit DynamicLibrary(void* loaded) : handle(loaded) {}

    std::unique_ptr<void, Unloader> handle;
};

} // namespace base
