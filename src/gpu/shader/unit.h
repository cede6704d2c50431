// One of the GPU's two shader units: its program, its uniforms and how far an upload has got. Written on the
// emulation thread; while a draw is shaded, workers read it.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "gpu/formats/vectors.h"
#include "gpu/shader/program.h"

namespace gpu {

inline constexpr u32 float_uniform_count = 96;

struct ShaderUnit {
    ProgramWords program{};
    OperandDescriptors operand_descriptors{};
    std::array<Vec4, float_uniform_count> float_uniforms{};
    std::array<u32, 4> int_uniforms{}; ///< from the low byte up: repeats, start, step
    u16 bool_uniforms = 0;
    u32 entry_point = 0;

    u32 program_cursor = 0;
    u32 descriptor_cursor = 0;
    u32 float_uniform_index = 0;
    u32 staged_count = 0;
    bool float_uniform_f32 = false; ///< a vector arrives as four f32, not as three words of 24-bit floats
    std::array<u32, 4> staged_words{};

    /// The decoded program. Whoever changes a word or a descriptor resets it.
    std::shared_ptr<const ProgramInfo> program_info;

    /// Programs met before, by hash: a title switches among a few all the time.
    std::unordered_map<u64, std::shared_ptr<const ProgramInfo>> program_infos;

    /// Program and descriptors as they were last hashed, so that only changed blocks are hashed again.
    struct HashedBlock {
        std::array<u32, state_block_words> words{};
        u64 digest = 0;
    };
    std::vector<HashedBlock> block_hashes;
};

/// Makes sure that `program_info` is there.
void prepare_shader_unit(ShaderUnit&);

/// The hash of its program, whether it is prepared or not.
u64 program_identity(const ShaderUnit&);

/// Shades like the unit, which must be prepared, but has only the decoded form of the program.
ShaderUnit copy_for_shading(const ShaderUnit&);

/// Whether two units would shade alike. Floats are compared by their bits.
bool same_shader_state(const ShaderUnit&, const ShaderUnit&);

/// A unit that nothing was written to, for draws that have no geometry unit.
const ShaderUnit& default_shader_unit();

} // namespace gpu
