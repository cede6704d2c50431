// bench_draw: what a frame of 2,000 small draws costs the emulation thread, in software and through the
// hardware renderer. Each draw has a matrix and vertices of its own; every fourth changes the texture and the
// combiners, and a quarter of them are lit. The GPU's own work is not timed. Set MESA_SHADER_CACHE_DISABLE=1
// for Mesa.

#include <chrono>
#include <cstdlib>

#include "base/environment.h"
#include "display/hardware/renderer.h"
#include "gpu/command/command_list.h"
#include "gpu/transfer/display_transfer.h"
#include "support/raster_scene.h"

using namespace gpu;

namespace {

constexpr u32 draws = 2000, warm_up_frames = 3, timed_frames = 20;

thread_local u64 allocations = 0;

/// Gives the size of the list, which it stores.
u32 store_frame(RasterScene& scene) {
    SceneRandom random(1);
    for (const u32 unit : {1, 0}) scene.set_texture(unit, 32, 32, random.words(32 * 32), 6);
    scene.set_light(8);
    scene.registers[reg::texture_config] = 1;
    scene.registers[reg::depth_color_mask] = 0x1F01 | u32(CompareFunction::less_or_equal) << 4;
    scene.set_stage(0, CombinerOperation::modulate, 0x30);

    CommandListBuilder list = scene.start_list(random.triangles(4 * draws, 0.01f));
    list.upload_program(reg::vertex_unit,
                        assemble_shader("Dp4 o0.x c0 v0; Dp4 o0.y c1 v0; Dp4 o0.z c2 v0; Dp4 o0.w c3 v0;"
                                        "Mov o1 v1; Mov o2 v2; Mov o3 v3; Mov o4 v4; Mov o5 v5; End"));
    for (u32 k = 0; k < draws; ++k) {
        if (k % 4 == 0) {
            list.write(reg::texture0_address,
                       (memory::vram_base + RasterScene::texture_offset(k / 4 % 2)) / 8)
                .write(reg::combiner_stage[0], k % 16 == 0 ? 0x310031 : 0x300030)
                .write(reg::combiner_stage[0] + 3, random.word());
        }
        const Vec4 matrix[] = {{1, 0, 0, random.between(-0.1f, 0.1f)}, {0, 1}, {0, 0, 1}, {0, 0, 0, 1}};
        list.set_uniforms(reg::vertex_unit, 0, matrix).draw_arrays(12 * k, 12);
    }
    return list.store(scene.memory, CommandListBuilder::list_address);
}

/// Also waits for the GPU, so that its work does not disturb the next frame's timing.
void show_frame(RasterScene& scene) {
    constexpr u32 offset = 0x400000, size = 400 << 16 | 240;
    display_transfer(scene.gpu, scene.view, memory::vram_base, memory::vram_base + offset, size, size, 0);
    if (Renderer* renderer = scene.gpu.renderer.get()) {
        const FramebufferBytes screen{
            memory::vram_virtual_base + offset,         240, 400, 240, ColorFormat::Rgba8,
            scene.vram().subspan(offset, 240 * 400 * 4)};
        renderer->read_back_screen(renderer->find_screen_surface(screen).value(), false);
    }
}

struct Cost {
    f64 microseconds = 1e9; ///< of a draw, in the fastest frame
    u64 allocations = 0;    ///< in all timed frames
};

Cost measure(std::unique_ptr<Renderer> renderer) {
    using Clock = std::chrono::steady_clock;
    RasterScene scene(240, 400);
    scene.gpu.renderer = std::move(renderer);
    const u32 size = store_frame(scene);
    Cost cost;
    for (u32 frame = 0; frame < warm_up_frames + timed_frames; ++frame) {
        allocations = 0;
        const auto start = Clock::now();
        process_command_list(scene.gpu, scene.view, CommandListBuilder::list_address, size);
        const std::chrono::duration<f64, std::micro> taken = Clock::now() - start;
        if (frame >= warm_up_frames)
            cost = {std::min(cost.microseconds, taken.count() / draws), cost.allocations + allocations};
        show_frame(scene);
    }
    return cost;
}

base::Result<void> print_row(std::string_view name, Cost software) {
    auto created = display::create_hardware_renderer({});
    TRY(created);
    const Cost cost = measure(std::move(created->renderer));
    fmt::print("{:<28}{:>8.2f}{:>10.2f}x{:>14}\n", name, cost.microseconds,
               cost.microseconds / software.microseconds, cost.allocations / timed_frames);
    return {};
}

base::Result<void> run() {
    const Cost software = measure(nullptr);
    fmt::print("{:<28}{:>8}{:>11}{:>14}\n", "", "us/draw", "software's", "new a frame");
    fmt::print("{:<28}{:>8.2f}{:>10.2f}x{:>14}\n", "software, on all cores", software.microseconds, 1.0,
               software.allocations / timed_frames);
    base::set_environment_variable("MORVEK_WAIT_FOR_SHADERS", "1");
    base::set_environment_variable("MORVEK_GPU_SHADERS", "1");
    TRY(print_row("shaded on the GPU", software));
    base::set_environment_variable("MORVEK_CPU_SHADERS", "1");
    return print_row("shaded on the CPU", software);
}

} // namespace

void* operator new(size_t size) {
    ++allocations;
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}

[[gnu::noinline]] void operator delete(void* block) noexcept {
    std::free(block);
}

[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
    std::free(block);
}

int main() {
    const auto result = run();
    if (!result) fmt::print(stderr, "{}\n", result.error());
    return result ? 0 : 1;
}
