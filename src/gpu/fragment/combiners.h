// The six combiner stages that mix a fragment's colours and textures into one colour, decoded from the
// registers.
#pragma once

#include <array>

#include "gpu/register_cache.h"
#include "gpu/registers.h"

namespace gpu {

enum class CombinerSource : u8 {
    primary,
    fragment_primary,
    fragment_secondary,
    texture0,
    texture1,
    texture2,
    procedural,
    buffer,
    constant,
    previous,
};

enum class CombinerOperation : u8 {
    replace,
    modulate,
    add,
    add_signed,
    interpolate,
    subtract,
    dot3,
    dot3_alpha,
    multiply_add,
    add_multiply,
};

/// The sources and operands keep the registers' order; an operand is the register's code.
struct CombinerFunction {
    std::array<CombinerSource, 3> sources{};
    std::array<u8, 3> operands{};
    CombinerOperation operation{};
    f32 scale = 1;
};

struct CombinerStage {
    CombinerFunction color, alpha;
    std::array<f32, 4> constant{};
    bool updates_buffer_color = false, updates_buffer_alpha = false;
    bool skipped = false; ///< hands on the previous stage's output unchanged
};

inline constexpr size_t combiner_stage_count = 6;

struct CombinerConfig {
    std::array<CombinerStage, combiner_stage_count> stages;
    std::array<f32, 4> buffer_color{};
};

using CombinerCache = RegisterCache<CombinerConfig, 32>;

/// How many of its three sources an operation reads.
size_t source_count(CombinerOperation operation);

CombinerConfig decode_combiner_stages(const Registers& registers);
const CombinerConfig& combiner_config(CombinerCache& cache, const Registers& registers);

/// Whether any stage reads the light's colours. If not, a draw can skip fragment lighting altogether.
bool tev_uses_fragment_lighting(const CombinerConfig& config);

} // namespace gpu
