#include "gpu/shader/unit.h"

#include <algorithm>
#include <cstring>

namespace gpu {

namespace {

constexpr size_t max_remembered_programs = 64;
constexpr size_t block_count = (sizeof(ProgramWords) + sizeof(OperandDescriptors)) / 4 / state_block_words;

/// Equal to `program_hash`. A block of zeros has the digest 0, so the copies start out true.
u64 hash_changed_blocks(ShaderUnit& unit) {
    unit.block_hashes.resize(block_count);
    auto known = unit.block_hashes.begin();
    u64 hash = 0;
    for_each_state_block(unit.program, unit.operand_descriptors, [&](StateBlock block) {
        if (!std::equal(block.begin(), block.end(), known->words.begin())) {
            std::copy(block.begin(), block.end(), known->words.begin());
            known->digest = state_block_digest(block);
        }
        hash = fold_state_hash(hash, known->digest);
        ++known;
    });
    return hash;
}

} // namespace

u64 program_identity(const ShaderUnit& unit) {
    return unit.program_info ? unit.program_info->hash : program_hash(unit.program, unit.operand_descriptors);
}

void prepare_shader_unit(ShaderUnit& unit) {
    if (unit.program_info) return;
    const u64 hash = hash_changed_blocks(unit);
    if (const auto known = unit.program_infos.find(hash); known != unit.program_infos.end()) {
        unit.program_info = known->second;
        return;
    }
    if (unit.program_infos.size() >= max_remembered_programs) unit.program_infos.clear();
    unit.program_info = build_program_info(unit.program, unit.operand_descriptors, hash);
    unit.program_infos.emplace(hash, unit.program_info);
}

ShaderUnit copy_for_shading(const ShaderUnit& unit) {
    return {.float_uniforms = unit.float_uniforms,
            .int_uniforms = unit.int_uniforms,
            .bool_uniforms = unit.bool_uniforms,
            .entry_point = unit.entry_point,
            .program_info = unit.program_info};
}

bool same_shader_state(const ShaderUnit& a, const ShaderUnit& b) {
    return a.entry_point == b.entry_point && a.bool_uniforms == b.bool_uniforms &&
           a.int_uniforms == b.int_uniforms && program_identity(a) == program_identity(b) &&
           std::memcmp(&a.float_uniforms, &b.float_uniforms, sizeof a.float_uniforms) == 0;
}

const ShaderUnit& default_shader_unit() {
    static const ShaderUnit unit;
    return unit;
}

} // namespace gpu
