// Machine code made at run time. Its pages are writable while they are filled and executable afterwards,
// never both.
#pragma once

#include "base/result.h"
#include "base/zeroed_memory.h"

namespace base {

class ExecutableMemory {
public:
    /// Fails with the system's reason where it forbids such code.
    static Result<ExecutableMemory> copy_of(std::span<const u8> code);

    /// The function that starts at the first byte. It stays where it is when its owner moves.
    template <class Function> Function* function() const {
        return reinterpret_cast<Function*>(const_cast<u8*>(pages.data()));
    }

private:
    explicit ExecutableMemory(size_t size) : pages(size) {}

    ZeroedArray<u8> pages;
};

} // namespace base
