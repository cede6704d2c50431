// bench_draw: what frames cost when they are drawn in software. Then what each of 2,000 small draws costs the
// emulation thread, in software and with the hardware renderer, whose own work is not timed. With Mesa, set
// MESA_SHADER_CACHE_DISABLE=1.
//
// `bench_draw software` stops after the first table. It takes a command that prints the same table, and shows
// the two side by side. So, with the presets release and windows built, this says what drawing costs under
// Wine:
//     build/release/bin/bench_draw software wine build/windows/bin/bench_draw.exe software

#include <chrono>
#include <cstdlib>

#include "base/environment.h"
#include "display/hardware/renderer.h"
#include "frames.h"
#include "gpu/command/command_list.h"
#include "gpu/transfer/display_transfer.h"
#include "software.h"

using namespace gpu;

namespace {

constexpr u32 warm_up_frames = 3, timed_frames = 20;

thread_local u64 allocations = 0;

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
    const u32 size = small_draws.store(scene);
    Cost cost;
    for (u32 frame = 0; frame < warm_up_frames + timed_frames; ++frame) {
        allocations = 0;
        const auto start = Clock::now();
        process_command_list(scene.gpu, scene.view, CommandListBuilder::list_address, size);
        const std::chrono::duration<f64, std::micro> taken = Clock::now() - start;
        if (frame >= warm_up_frames)
            cost = {std::min(cost.microseconds, taken.count() / small_draw_count),
                    cost.allocations + allocations};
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

int main(int argc, char** argv) {
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    const bool only_software = !arguments.empty();
    auto result = time_software(only_software ? std::span(arguments).subspan(1) : arguments);
    if (result && !only_software) result = run();
    if (!result) fmt::print(stderr, "{}\n", result.error());
    return result ? 0 : 1;
}
