// What a shader program is once it runs: the instructions that can be reached from its entry point, and the
// operand descriptors that they use. Titles upload short programs over longer ones; whatever the rest of the
// longer one is, the short program stays the same. Pure; the record never changes and is shared between
// threads.
#pragma once

#include <vector>

#include "gpu/shader/program.h"

namespace gpu {

struct RunnableProgram {
    /// A word that a run may depend on. Its place counts through the program and on through the descriptors.
    struct Word {
        u32 place = 0, value = 0;
    };

    u32 entry_point = 0;
    std::shared_ptr<const ProgramInfo> info;
    std::vector<Word> words;
    /// Equal for the same words at the same places.
    u64 identity = 0;

    /// Whether this is what runs in a unit with these words, from the same entry point.
    bool is_in(const ProgramWords&, const OperandDescriptors&) const;
};

/// `info` is the decoded form of the program.
std::shared_ptr<const RunnableProgram> find_runnable_program(std::shared_ptr<const ProgramInfo> info,
                                                             const OperandDescriptors&, u32 entry_point);

} // namespace gpu
