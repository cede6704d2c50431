/*
 * Reduces a decoded program to the words that matter from one entry point, and folds them into an
 * identity. `find_runnable_program` lists these words once; `is_in` then checks the list against
 * another upload without decoding or hashing it.
 */
#include "gpu/shader/runnable_program.h"

#include <algorithm>

#include "gpu/shader/reachable.h"

namespace gpu {

bool RunnableProgram::is_in(const ProgramWords& program, const OperandDescriptors& descriptors) const {
    return std::ranges::all_of(words, [&](const Word& word) {
        const auto [place, value] = word;
        return value ==
               (place < program_word_count ? program[place] : descriptors[place - program_word_count]);
    });
}

std::shared_ptr<const RunnableProgram> find_runnable_program(std::shared_ptr<const ProgramInfo> info,
                                                             const OperandDescriptors& descriptors,
                                                             u32 entry_point) {
    auto made = std::make_shared<RunnableProgram>();
    made->entry_point = entry_point;
    std::array<bool, std::tuple_size_v<OperandDescriptors>> used{};
    for (const u32 at : find_reachable_instructions(*info, entry_point)) {
        const DecodedInstruction& instruction = info->instructions[at];
        made->words.push_back({at, instruction.word});
        used[instruction.descriptor()] |= !is_flow(instruction.opcode);
    }
    // Descriptor 5 gets the place 4096 + 5 = 4101, which `is_in` turns back into an index.
    for (u32 index = 0; index < used.size(); ++index)
        if (used[index]) made->words.push_back({program_word_count + index, descriptors[index]});

    // The places rise, so equal words are folded in the same order. The entry point is not part of
    // the identity and has to be compared separately.
    for (const auto [place, value] : made->words)
        made->identity = fold_state_hash(made->identity, u64{place} << 32 | value);
    made->info = std::move(info);
    return made;
}

} // namespace gpu
