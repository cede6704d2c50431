/*
 * Runs one scene on a software canvas and a hardware canvas and counts the pixels whose color,
 * depth or stencil disagree. Each run resets the registers, clears both buffers and calls the
 * scene; then the hardware renderer writes its results back, and both canvases are sampled from
 * guest memory at the console's resolution. Hooks in the Vulkan table count the draws, so that one
 * which did not reach the GPU is noticed. The hooks and their counters are global, so one
 * comparison should be in use at a time.
 */
#include "draw_comparison.h"

#include <cmath>

#include <doctest/doctest.h>

#include "display/discrete_card.h"
#include "display/hardware/renderer.h"
#include "gpu/draw/fragment_setup.h"
#include "gpu/formats/tiling.h"
#include "gpu/transfer/memory_fill.h"
#include "support/pictures.h"

using namespace gpu;

namespace {

constexpr u32 background = 0x203040FF, far_away = 0x00FFFFFF;

VolkDeviceTable driver;
u64 recorded_draws = 0;
VkPipeline last_pipeline = VK_NULL_HANDLE;

// Copies the table before changing it, so the hooks pass calls on to whatever was there, the
// imitated card's functions included.
void watch_commands(VolkDeviceTable& table) {
    driver = table;
    table.vkCmdDraw = [](auto... arguments) { ++recorded_draws, driver.vkCmdDraw(arguments...); };
    table.vkCmdDrawIndexed = [](auto... arguments) {
        ++recorded_draws, driver.vkCmdDrawIndexed(arguments...);
    };
    table.vkCmdBindPipeline = [](VkCommandBuffer commands, VkPipelineBindPoint point, VkPipeline pipeline) {
        // Compute pipelines are left out, as they would hide the one that the last draw used.
        if (point == VK_PIPELINE_BIND_POINT_GRAPHICS) last_pipeline = pipeline;
        driver.vkCmdBindPipeline(commands, point, pipeline);
    };
}

u8* depth_bytes(Canvas& canvas, u32 x, u32 y) {
    // `y` counts from the bottom, while memory starts with the top row, hence the flip.
    return &canvas.vram()[Canvas::depth_offset +
                          canvas.depth_size() * tiled_pixel_index(x, canvas.height - 1 - y, canvas.width)];
}

struct Sample {
    u32 color = 0;
    i32 depth = 0; ///< of 24 bits
    u8 stencil = 0;

    bool operator==(const Sample&) const = default;
};

/// The top row first.
std::vector<Sample> samples_of(Canvas& canvas) {
    std::vector<Sample> samples;
    const u32 size = canvas.depth_size();
    for (u32 k = 0; k < Canvas::columns * Canvas::rows; ++k) {
        // Takes the middle of each enlarged pixel: at a zoom of 3, column 0 is read at x = 1 and
        // column 1 at x = 4.
        const u32 x = k % Canvas::columns * canvas.zoom + canvas.zoom / 2;
        const u32 y = (Canvas::rows - 1 - k / Canvas::columns) * canvas.zoom + canvas.zoom / 2;
        const u32 word = base::load<u32>(depth_bytes(canvas, x, y));
        // The load reads four bytes whatever the format, so the bits of the next pixel are cut
        // off. Depth of 16 bits is moved up to the scale of 24: 0x8000 becomes 0x800000.
        samples.push_back({canvas.pixel(x, y), i32(size == 2 ? bits(word, 0, 16) << 8 : bits(word, 0, 24)),
                           u8(size == 4 ? word >> 24 : 0)});
    }
    return samples;
}

/// Whether the bytes behind the buffers are still 0, since nothing lies there.
bool is_clear_behind_buffers(Canvas& canvas) {
    // Four bytes a pixel is what `clear` fills, even where the format in use needs fewer.
    const u32 size = 4 * canvas.width * canvas.height;
    const auto is_clear = [&](u32 start, u32 end) {
        return std::ranges::all_of(canvas.vram().subspan(start, end - start),
                                   [](u8 byte) { return byte == 0; });
    };
    return is_clear(Canvas::color_offset + size, Canvas::depth_offset) &&
           is_clear(Canvas::depth_offset + size, Canvas::texture_offset(0));
}

bool is_close(const Sample& a, const Sample& b, ColorFormat format, u32 steps) {
    constexpr u32 step_of[][4] = {{}, {}, {9, 5, 9, 0}, {9, 9, 9, 0}, {17, 17, 17, 17}};
    for (u32 c = 0; c < 4; ++c) {
        // The channels become signed before they are subtracted, since an unsigned difference
        // would wrap. With a step of 17 and `steps` of 2, a channel may be off by 4 + 34 = 38.
        const u32 off = std::abs(i32(bits(a.color, 8 * c, 8)) - i32(bits(b.color, 8 * c, 8)));
        if (off > 4 + steps * step_of[u32(format)][c]) return false;
    }
    // The software rounds the corners of a clipped triangle to sixteenths of a pixel, and the GPU does not.
    return std::abs(a.depth - b.depth) <= 0x1000000 / 1024 && a.stencil == b.stencil;
}

} // namespace

void Canvas::set_viewport(i32 x, i32 y, u32 viewport_width, u32 viewport_height) {
    // Ten bits hold a negative origin in two's complement: -8 at a zoom of 1 becomes 0x3F8.
    registers[reg::viewport_origin] = bits(y * zoom, 0, 10) << 16 | bits(x * zoom, 0, 10);
    registers[reg::viewport_half_width] = f32_to_f24(viewport_width * zoom / 2.0f);
    registers[reg::viewport_half_height] = f32_to_f24(viewport_height * zoom / 2.0f);
}

u32 Canvas::depth_size() const {
    // The register must hold 0 to 3, as the index is not checked.
    return std::array{2, 4, 3, 4}[registers[reg::depth_buffer_format]];
}

void Canvas::clear() {
    for (const auto& [offset, value] : {std::pair{color_offset, background}, {depth_offset, far_away}}) {
        const u32 start = memory::vram_base + offset;
        // Fills words even when pixels are smaller. With 16-bit depth, 0x00FFFFFF gives 0xFFFF and
        // 0x00FF in turn.
        memory_fill(gpu, view, start, start + 4 * width * height, value, 4);
    }
}

void Canvas::fill_with_noise(SceneRandom& random) {
    // The sizes come from the registers, so a scene has to set its formats before it asks for
    // noise.
    const u32 color_size = bytes_per_pixel(color_buffer_state(registers, 0).format);
    for (const auto& [offset, size] : {std::pair{color_offset, color_size}, {depth_offset, depth_size()}}) {
        const std::vector<u32> noise = random.words(columns * rows);
        std::vector<u8> bytes(width * height * size);
        for (u32 k = 0; k < width * height; ++k) {
            const u32 x = k % width, y = k / width;
            // One word serves a whole enlarged pixel: at a zoom of 2, x = 5 and y = 3 read word 1
            // * 128 + 2 = 130. Both canvases thus take equally many random numbers and get the
            // same picture.
            std::memcpy(&bytes[size * tiled_pixel_index(x, y, width)], &noise[y / zoom * columns + x / zoom],
                        size);
        }
        memory.write_bytes(memory::vram_virtual_base + offset, bytes);
    }
}

void Canvas::load_tables(SceneRandom& random) {
    CommandListBuilder list;
    // `pack` makes an entry's word from its value and from the step to the next.
    const auto load = [&](u32 index_register, u32 port, u32 table, u32 size, auto pack) {
        const f32 waves = 1 + random.below(2), phase = random.between(0, 6);
        // Stays between 0.05 and 0.95, so the scaled values fit their fields. Whole waves make the
        // step after the last entry lead back to the first.
        const auto curve = [&](u32 k) { return 0.5f + 0.45f * std::sin(phase + waves * 6.2832f * k / size); };
        std::vector<u32> words;
        for (u32 k = 0; k < size; ++k) words.push_back(pack(curve(k), curve(k + 1) - curve(k)));
        // The index is written first, with entry 0 of the table, and the words then follow through
        // the port.
        list.write(index_register, table << 8).stream(port, words);
    };
    // Goes through i32 because converting a negative float straight to unsigned is undefined. In
    // 13 bits, -5 becomes 0x1FFB.
    const auto field = [](f32 value, u32 count) { return bits(u32(i32(value)), 0, count); };
    for (u32 table = 0; table < LightingLuts::table_count; ++table)
        load(reg::lighting_lut_index, reg::lighting_lut_data, table, 256, [&](f32 value, f32 step) {
            // Here the step is a magnitude with its sign in bit 23, unlike the two's complement of
            // the tables below. A value of 0.5 with a step of -0.01 gives 0x8147FF.
            return field(value * 4095, 12) | field(std::abs(step) * 2047, 11) << 12 | (step < 0) << 23;
        });
    load(reg::fog_lut_index, reg::fog_lut_data, 0, 128,
         [&](f32 value, f32 step) { return field(value * 2048, 11) << 13 | field(step * 2048, 13); });
    for (const u32 table : {0, 2, 3})
        load(reg::proctex_lut_index, reg::proctex_lut_data, table, 128,
             [&](f32 value, f32 step) { return field(value * 4095, 12) | field(step * 4095, 12) << 12; });
    for (const u32 table : {4, 5})
        load(reg::proctex_lut_index, reg::proctex_lut_data, table, 256, [&](f32 value, f32) {
            const f32 top = table == 4 ? 255 : 8;
            return pack_color(value * top, (1 - value) * top, value * value * top, std::sqrt(value) * top);
        });
    // The tables are loaded here; until then the list has just been collecting.
    list.run(gpu, view);
}

std::vector<ShadedVertex> on_grid(std::vector<ShadedVertex> vertices) {
    for (ShadedVertex& vertex : vertices) {
        auto& [x, y, z, w] = vertex.position;
        // Rounds after the division by w and multiplies it back in, so the grid applies to the
        // projected place: 0.3 becomes 38 / 128. `w` must not be 0.
        for (f32* place : {&x, &y}) *place = std::round(*place / w * 128) / 128 * w;
    }
    return vertices;
}

DrawComparison::DrawComparison(u32 scale) : software(scale) {
    const auto device = vulkan.open_device();
    // Comes before the hooks, and both before the renderer is made, so that it does all its work
    // through the changed table.
    imitate_discrete_card(*device);
    watch_commands(device->vk);
    auto created = display::create_hardware_renderer({.scale = scale, .device = device});
    if (!created) FAIL(created.error().message);
    hardware.gpu.renderer = std::move(created->renderer);
}

VkPipeline DrawComparison::bound_pipeline() {
    return last_pipeline;
}

Difference DrawComparison::compare(std::string_view name, const std::function<void(Canvas&)>& scene,
                                   u32 steps) {
    // The scene runs once for each canvas, so it has to do the same both times; one that uses
    // random numbers must start its generator inside.
    recorded_draws = 0;
    for (Canvas* canvas : {&software, &hardware}) {
        canvas->gpu.counters = {};
        canvas->reset_registers();
        canvas->clear();
        scene(*canvas);
    }
    REQUIRE(hardware.gpu.renderer->write_back_all(hardware.view));
    // The renderer's side counts every draw it was given, so a draw that went another way makes
    // the two numbers differ.
    CHECK(recorded_draws == hardware.gpu.counters.draws);
    CHECK(log.count("could not") == 0);
    for (Canvas* canvas : {&software, &hardware}) CHECK(is_clear_behind_buffers(*canvas));

    const std::vector<Sample> expected = samples_of(software), found = samples_of(hardware);
    const ColorFormat format = color_buffer_state(software.registers, 0).format;
    Difference difference{.pixels = expected.size()};
    std::vector<u8> picture(3 * 4 * expected.size());
    for (size_t k = 0; k < expected.size(); ++k) {
        const bool wrong = !is_close(expected[k], found[k], format, steps);
        difference.wrong += wrong;
        // `clear` wrote the color as a word, whose bytes a sample has in the opposite order.
        difference.drawn += expected[k].color != base::byte_swap(background);
        // Expected, found and wrong pixels lie one below the other, 8192 pixels each, with the
        // wrong ones in white.
        const u32 panels[] = {expected[k].color, found[k].color, wrong ? ~0u : 0};
        for (size_t panel = 0; panel < 3; ++panel)
            base::store(&picture[4 * (panel * expected.size() + k)], panels[panel] | 0xFF000000);
    }
    keep_picture(fmt::format("draw-{}-{}x", name, software.zoom), picture, Canvas::columns, 3 * Canvas::rows);
    return difference;
}
