/*
 * Spares a unit from decoding its program again when it was met before. `prepare_shader_unit`
 * first compares words with the remembered programs; on a miss it hashes the whole program, which
 * may still find a decoded form to share. `program_identity` and `same_shader_state` rely on the
 * identity that this leaves in the unit.
 */
#include "gpu/shader/unit.h"

#include <algorithm>
#include <cstring>

namespace gpu {

namespace {

/// The same program counts again for each entry point, but its decoded form is shared.
constexpr size_t max_remembered_programs = 256;

std::shared_ptr<const RunnableProgram> analyze_program(const ShaderUnit& unit) {
    const u64 hash = program_hash(unit.program, unit.operand_descriptors);
    const auto same =
        std::ranges::find(unit.known_programs, hash, [](const auto& known) { return known->info->hash; });
    return find_runnable_program(same != unit.known_programs.end()
                                     ? (*same)->info
                                     : build_program_info(unit.program, unit.operand_descriptors, hash),
                                 unit.operand_descriptors, unit.entry_point);
}

} // namespace

// Nothing is stored for an unprepared unit, so each call analyzes it again.
u64 program_identity(const ShaderUnit& unit) {
    return unit.program_info ? unit.runnable_identity : analyze_program(unit)->identity;
}

void prepare_shader_unit(ShaderUnit& unit) {
    if (unit.program_info) return;
    auto& programs = unit.known_programs;
    auto found = std::ranges::find_if(programs, [&](const auto& known) {
        return known->entry_point == unit.entry_point && known->is_in(unit.program, unit.operand_descriptors);
    });
    if (found == programs.end()) {
        // Done before `pop_back`, so that the entry about to go can still lend its decoded form.
        auto analyzed = analyze_program(unit);
        if (programs.size() >= max_remembered_programs) programs.pop_back();
        found = programs.insert(programs.end(), std::move(analyzed));
    }
    // Moves the program to the front and keeps the others in order: A, B, C with C found becomes
    // C, A, B.
    std::rotate(programs.begin(), found, found + 1);
    unit.program_info = programs.front()->info;
    unit.runnable_identity = programs.front()->identity;
}

// By their bits, 0.0 and -0.0 differ, while a NaN equals its own copy.
bool same_shader_state(const ShaderState& a, const ShaderState& b) {
    return a.entry_point == b.entry_point && a.bool_uniforms == b.bool_uniforms &&
           a.int_uniforms == b.int_uniforms && a.runnable_identity == b.runnable_identity &&
           std::memcmp(&a.float_uniforms, &b.float_uniforms, sizeof a.float_uniforms) == 0;
}

const ShaderUnit& default_shader_unit() {
    static const ShaderUnit unit;
    return unit;
}

} // namespace gpu
