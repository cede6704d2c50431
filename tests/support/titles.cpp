/*
 * Boots one of the project's titles with settings that don't depend on the machine, runs it, and
 * collects its text for comparison with the expected text.
 */
#include "support/titles.h"

#include <stdexcept>

#include "base/bytes.h"
#include "base/files.h"
#include "core/boot.h"
#include "support/sandbox.h"

using namespace core;

std::unique_ptr<System> boot_title(std::string_view name, BootConfig config) {
    constexpr u64 start_of_2020_ms = 3'786'825'600'000;
    // Milliseconds since the start of 1900: 43,829 days of 86,400,000 each.
    if (!config.clock) config.clock = start_of_2020_ms;
    if (!config.recompiled_path && !config.linked_title) config.recompiled = false;
    auto system = boot_console(std::move(config), title_file(fmt::format("{}.cxi", name)));
    if (!system) throw std::runtime_error(fmt::format("{}", system.error()));
    return std::unique_ptr<System>{system->release()};
}

StepOutcome run_frames(System& system, u32 frames) {
    StepOutcome outcome = StepOutcome::running;
    while (frames-- > 0 && outcome == StepOutcome::running) outcome = run_frame(system);
    return outcome;
}

std::string printed_text(const System& system) {
    std::string text = system.svc.debug_output;
    // Each search starts after the line feed that was kept, so four in a row become two and a
    // blank line survives; starting at `at` again would merge them into one.
    for (size_t at = text.find("\n\n"); at != text.npos; at = text.find("\n\n", at + 1)) text.erase(at, 1);
    return text;
}

std::string expected_text(std::string_view name) {
    const auto bytes = base::read_file(source_file(fmt::format("titles/{}/expected.txt", name)));
    if (!bytes) throw std::runtime_error(fmt::format("{}", bytes.error()));
    return std::string{base::text_of(*bytes)};
}
