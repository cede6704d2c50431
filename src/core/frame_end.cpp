#include "core/frame_end.h"

#include "base/bytes.h"
#include "core/hardware_renderer.h"
#include "core/saves/save_keeper.h"
#include "core/system.h"
#include "gpu/interpolation/interpolator.h"

namespace core {

namespace {

/// The one title that draws every frame and still gets pictures in between.
constexpr u64 full_rate_interpolated_title = 0x000400000077A100;
/// How many frames each picture stays in a title that draws every second frame.
constexpr u64 half_rate_gap = 2;
/// Hints for the recompiler are written once a minute, so a crash loses only the latest.
constexpr u64 frames_between_hints = 3600;

/// A title works out the time from this record and the cycle counter.
struct DateTimeRecord {
    u64 time_ms = 0;
    u64 at_cycle = 0;
    u64 cycle_rate = cycles_per_second;
    u64 drift = 0;
};
constexpr u32 date_time_offsets[] = {0x20, 0x40};

u64 console_time_ms(const System& system) {
    return system.clocks.clock_base_ms + ticks_to_ms(system.cpu.cycles);
}

void update_clock_page(System& system) {
    const DateTimeRecord record{console_time_ms(system), system.cpu.cycles};
    u8* const page = system.memory.physical.host_pointer(shared_page_address, memory::page_size);
    for (const u32 offset : date_time_offsets) base::store(page + offset, record);
}

bool worth_showing(const gpu::InterpolationReport& report) {
    return report.blended != 0 && 2 * u64{report.matched} >= report.draws &&
           4 * u64{report.fresh_rejections} <= report.matched;
}

void schedule_inbetween(System& system) {
    gpu::Gpu& gpu = system.gpu;
    const PacingVerdict verdict =
        pace_frame(system.pacing, framebuffer_info(system, Screen::top), system.kernel.program_id,
                   [&] { return end_interpolation_frame(*gpu.frame_interpolator); });
    if (verdict != PacingVerdict::carry_on)
        gpu.renderer->forget_surface_marks(verdict == PacingVerdict::interpolate);
}

} // namespace

PacingVerdict pace_frame(InbetweenSchedule& pacing, const std::optional<gpu::ScreenLocation>& top_screen,
                         u64 program_id, const std::function<gpu::InterpolationReport()>& close_picture) {
    const u64 gap = ++pacing.frames_presented - pacing.last_change;
    pacing.show_inbetween = false;
    pacing.doubles_frame_rate = false;
    if (!top_screen || top_screen == pacing.last_location) {
        return gap > half_rate_gap ? PacingVerdict::stop_interpolating : PacingVerdict::carry_on;
    }

    pacing.last_change = pacing.frames_presented;
    pacing.last_location = top_screen;
    pacing.last_report = close_picture();
    const bool full_rate = gap == 1 && program_id == full_rate_interpolated_title;
    if (gap != half_rate_gap && !full_rate) return PacingVerdict::stop_interpolating;

    pacing.show_inbetween = worth_showing(*pacing.last_report);
    pacing.doubles_frame_rate = pacing.show_inbetween && full_rate;
    pacing.inbetween_frames += pacing.show_inbetween;
    return PacingVerdict::interpolate;
}

void end_of_frame(System& system) {
    drop_idle_snapshot(system);
    ++system.clocks.frame_count;
    if (system.recompiled.hints && system.clocks.frame_count % frames_between_hints == 0)
        write_hints(*system.recompiled.hints);
    if (system.fs.keeper) {
        system.fs.keeper->end_of_frame();
        if (const auto trouble = system.fs.keeper->take_trouble()) tell_player(system.diagnostics, *trouble);
    }
    update_clock_page(system);
    system.kernel.rebuild_timer_list();
    drop_lost_renderer(system);
    system.gpu.observer->on_frame_end(console_time_ms(system));
    finish_gsp_frame(system);
    if (system.gpu.frame_interpolator) schedule_inbetween(system);
    signal_gsp_interrupt(system, GspInterrupt::top_vblank);
    expect_bottom_vblank(system);
}

} // namespace core
