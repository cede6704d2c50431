// One of the GPU's two shader units: its program, its uniforms and how far an upload has got. Written on the
// emulation thread; while a draw is shaded, workers read it.
#pragma once

#include "gpu/formats/vectors.h"
#include "gpu/shader/runnable_program.h"

namespace gpu {

inline constexpr u32 float_uniform_count = 96;

/// All that a run needs besides its inputs. A draw that is shaded later keeps a copy.
struct ShaderState {
    std::array<Vec4, float_uniform_count> float_uniforms{};
    std::array<u32, 4> int_uniforms{}; ///< from the low byte up: repeats, start, step
    u16 bool_uniforms = 0;
    u32 entry_point = 0;

    /// The decoded program. Only the part that can be reached from the entry point is sure to be this unit's.
    /// Whoever changes a word, a descriptor or the entry point resets it.
    std::shared_ptr<const ProgramInfo> program_info;
    u64 runnable_identity = 0; ///< valid while `program_info` is there
};

struct ShaderUnit : ShaderState {
    ProgramWords program{};
    OperandDescriptors operand_descriptors{};

    u32 program_cursor = 0;
    u32 descriptor_cursor = 0;
    u32 float_uniform_index = 0;
    u32 staged_count = 0;
    bool float_uniform_f32 = false; ///< a vector arrives as four f32, not as three words of 24-bit floats
    std::array<u32, 4> staged_words{};

    /// Programs met before, the last used first: a title switches among a few all the time.
    std::vector<std::shared_ptr<const RunnableProgram>> known_programs;
};

/// Makes sure that `program_info` is there, as it must be for a run.
void prepare_shader_unit(ShaderUnit&);

/// Every cache knows the unit's program by this, together with its entry point. Slow for a unit that is not
/// prepared.
u64 program_identity(const ShaderUnit&);

/// Whether two prepared units would shade alike. Floats are compared by their bits.
bool same_shader_state(const ShaderState&, const ShaderState&);

/// A unit that nothing was written to, for draws that have no geometry unit.
const ShaderUnit& default_shader_unit();

} // namespace gpu
