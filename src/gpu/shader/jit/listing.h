// Compiled code as text, for whoever sets MORVEK_SHADER_JIT_DUMP: a line for each step, with its offset, what
// it does, and its bytes.
#pragma once

#include <span>
#include <string>

#include "gpu/shader/jit/registers.h"

namespace gpu::jit {

class Listing {
public:
    /// Each says what the code from `offset` on is.
    void note_heading(size_t offset, std::string_view);
    void note_block(size_t offset, BlockNumber);
    void note_step(size_t offset, const MachineStep&);
    void note_exit(size_t offset, const Block&);

    std::string text(std::span<const u8> code) const;

private:
    struct Line {
        size_t offset;
        std::string text;
    };

    std::vector<Line> lines;
};

} // namespace gpu::jit
