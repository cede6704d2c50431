// Random settings of the fragment stage, on the computer's GPU against the software rasterizer.
#include <doctest/doctest.h>

#include "base/environment.h"
#include "draw_comparison.h"
#include "support/random_states.h"

using namespace gpu;

namespace {

/// Two triangles in each of eight cells. They do not overlap, and have nothing in common but their edges.
std::vector<ShadedVertex> random_layer(SceneRandom& random) {
    std::vector<ShadedVertex> vertices;
    for (u32 cell = 0; cell < 8; ++cell) {
        const f32 x = cell % 4 / 2.0f - 1, y = cell / 4 - 1.0f;
        for (const ShadedVertex& corner : flat_quad(x + 0.01f, y + 0.02f, x + 0.48f, y + 0.97f))
            vertices.push_back(random.vertex(corner.position[0], corner.position[1], 0));
    }
    return on_grid(vertices);
}

/// Random tests and masks would hide most of what the shader does.
void show_every_fragment(Registers& registers) {
    registers[reg::alpha_test] = registers[reg::stencil_test] = registers[reg::color_operation] = 0;
    registers[reg::logic_op] = static_cast<u32>(LogicOp::copy);
    registers[reg::depth_color_mask] = 0x1F00;
    registers[reg::color_buffer_format] = 0;
}

/// Changes settings under which the picture shows little but how each side rounds.
void avoid_magnified_rounding(Registers& registers) {
    // Noise that is finer than the pixels, or that reads far outside its table at a negative frequency.
    registers[reg::proctex_noise_frequency] &= 0x3FFF3FFF;
    // A GPU filters with weights of 8 bits, and a logic operation turns 127 and 128 into opposites.
    if (logic_op(registers) == LogicOp::off) return;
    for (const u32 unit : reg::texture_unit) registers[unit + 2] &= ~(1u << 24 | 6);
}

void set_random_state(Canvas& canvas, SceneRandom& random) {
    canvas.load_tables(random);
    std::vector<u8> texels(0x8000);
    random.fill(texels);
    canvas.memory.write_bytes(memory::vram_virtual_base + Canvas::texture_offset(0), texels);
    randomize_fragment_state(canvas.registers, random);
    canvas.registers[reg::viewport_origin] = 0;
}

void draw_any_state(Canvas& canvas, u32 seed) {
    SceneRandom random(seed);
    Registers& registers = canvas.registers;
    set_random_state(canvas, random);
    if (seed % 2 != 0) show_every_fragment(registers);
    avoid_magnified_rounding(registers);

    canvas.fill_with_noise(random);
    // The GPU keeps all 8 bits of a 16-bit target, so a second layer would find more than one bit of alpha.
    const u32 layers = bits(registers[reg::color_buffer_format], 16, 3) == 2 ? 1 : 2;
    for (u32 layer = 0; layer < layers; ++layer) canvas.draw_through_list(random_layer(random));
}

/// Varies only what a generic pipeline reads from its blocks, so that lavapipe compiles just two and there is
/// time for many. Half of the states show the lighting or the procedural texture as it is.
void draw_shader_state(Canvas& canvas, u32 seed) {
    SceneRandom random(seed);
    Registers& registers = canvas.registers;
    set_random_state(canvas, random);
    show_every_fragment(registers);
    avoid_magnified_rounding(registers);
    registers[reg::depth_map_enable] = registers[reg::lighting_enable] = 1;
    registers[reg::depth_buffer_write] = 0;
    // Only with four bytes a pixel does `clear` leave the same in every pixel, and so at every scale.
    registers[reg::depth_buffer_format] = 3;
    registers[reg::texture_config] |= 1 << 10 | 7;
    for (const u32 unit : reg::texture_unit) {
        // The coordinates are clamped to the edge or to the border, which takes only one sampler for both.
        registers[unit + 1] = 16 << 16 | 16;
        registers[unit + 2] &= 0x70001100;
        registers[unit + 3] = 0;
    }
    if (constexpr u32 shown_sources[] = {1, 2, 6}; seed % 6 < 3) {
        std::fill_n(&registers[reg::combiner_stage[5]], reg::combiner_stage_size, 0);
        canvas.set_stage(5, CombinerOperation::replace, shown_sources[seed % 6]);
    }
    canvas.draw_through_list(random_layer(random));
}

u32 number_in(const std::string& variable, u32 otherwise) {
    return base::parse_integer<u32>(base::environment_variable(variable).value_or("")).value_or(otherwise);
}

/// MORVEK_DRAW_STATES, MORVEK_DRAW_SEED and MORVEK_DRAW_SCALE ask for a longer run, or another.
void check_states(std::string_view name, void (*draw_state)(Canvas&, u32 seed), u32 usual_count) {
    const ScopedVariable no_background("MORVEK_WAIT_FOR_SHADERS", "1");
    const u32 first = number_in("MORVEK_DRAW_SEED", 1), count = number_in("MORVEK_DRAW_STATES", usual_count);
    DrawComparison comparison(number_in("MORVEK_DRAW_SCALE", 1));
    Difference total;
    for (u32 seed = first; seed < first + count; ++seed) {
        const Difference difference = comparison.compare(
            fmt::format("{}-{}", name, seed), [&](Canvas& canvas) { draw_state(canvas, seed); }, 2);
        CHECK_MESSAGE(difference.is_small(), "seed ", seed, ": ", difference.wrong, " wrong pixels");
        total.pixels += difference.pixels;
        total.wrong += difference.wrong;
    }
    if (count > usual_count) MESSAGE(total.wrong, " of ", total.pixels, " pixels are wrong");
}

} // namespace

TEST_CASE("random states come out as in software, each through a pipeline of its own") {
    check_states("state", draw_any_state, 16);
}

TEST_CASE(
    "random lights, procedural textures and combiners come out as in software, through generic pipelines") {
    const ScopedVariable generic("MORVEK_GENERIC_SHADERS", "1");
    check_states("shading", draw_shader_state, 150);
}
