/*
 * Formats records into lines, keeps the newest in a ring and passes them to a `LineWriter` once a
 * file is open. `open_file` replays the ring into the new file, so the start of the log is there
 * too. One mutex guards ring, writer and GPU name; `add_crash` alone goes on if it cannot get it.
 */
#include "base/log/journal.h"

#include <chrono>

#include "base/log/filter.h"
#include "base/process.h"

namespace base {
namespace {

constexpr u64 max_file_size = 64 << 20;

/// A presenter introduces itself as "Vulkan on <GPU>, ..." or "OpenGL <version> on <GPU>".
std::optional<std::string> gpu_named_in(std::string_view target, std::string_view message) {
    constexpr std::string_view vulkan = "Vulkan on ", opengl = "OpenGL ", on = " on ";
    if (!target.starts_with("morvek_gpu::backend")) return std::nullopt;
    if (message.starts_with(vulkan)) {
        message.remove_prefix(vulkan.size());
        // "Vulkan on X, driver 1" gives "X (Vulkan)". Without a comma `find` gives `npos` and the
        // whole rest is taken.
        return fmt::format("{} (Vulkan)", message.substr(0, message.find(',')));
    }
    const size_t at = message.starts_with(opengl) ? message.find(on, opengl.size()) : message.npos;
    if (at == message.npos) return std::nullopt;
    return fmt::format("{} (OpenGL)", message.substr(at + on.size()));
}

/// Moves the file before it removes it. Windows replaces no file that is in use, such as the log of another
/// morvek that still runs, but lets it be moved.
void make_way(const std::filesystem::path& path) {
    // The process id keeps two running instances from choosing the same name.
    const auto doomed = std::filesystem::path(path) += fmt::format(".{}", own_process_id());
    if (path_exists(path) && rename_file(path, doomed)) std::ignore = remove_tree(doomed);
}

} // namespace

void Journal::open_file(const std::filesystem::path& folder) {
    const auto path = folder / "morvek.log", previous = folder / "morvek.previous.log";
    std::ignore = create_folders(folder);
    // Without a current log the previous one stays, as nothing would take its place.
    if (path_exists(path)) make_way(previous);
    std::ignore = rename_file(path, previous);
    auto opened = create_movable_file(path);
    if (!opened) return;
    // Must come before any other use of the stream. Unbuffered, it leaves no text in the process
    // to be lost in a crash.
    std::setvbuf(opened->get(), nullptr, _IONBF, 0);

    const std::lock_guard lock(mutex);
    // The old writer goes first, because its thread still writes to the old `file`. The lock is
    // held through the replay, so new lines come after the old ones.
    writer.reset();
    file = std::move(*opened);
    writer = std::make_unique<LineWriter>(file.get(), max_file_size);
    for (const auto& line : ring) writer->add(line);
}

std::string Journal::add(f64 seconds, LogLevel level, std::string_view target, std::string_view message) {
    std::string line = fmt::format("[{:9.3f} {:<5} {}] {}", seconds, level_name(level), target, message);
    auto gpu = gpu_named_in(target, message);

    const std::lock_guard lock(mutex);
    if (writer) writer->add(line);
    if (gpu) gpu_name = std::move(gpu);
    push(line);
    return line;
}

void Journal::add_crash(std::string_view line, std::string (*backtrace)()) {
    constexpr std::chrono::milliseconds patience{100};
    // The holder may never let go, so the wait is short and the file gets its report regardless.
    // The ring is changed only under the lock.
    const std::unique_lock lock(mutex, patience);
    if (writer) writer->write_now(line);
    if (writer) writer->write_now(backtrace());
    if (lock) push(line);
}

RecentLog Journal::recent() const {
    const std::lock_guard lock(mutex);
    return {{ring.begin(), ring.end()}, gpu_name};
}

void Journal::flush(std::chrono::milliseconds patience) {
    const std::unique_lock lock(mutex, patience);
    if (lock && writer) writer->flush(patience);
}

// The caller holds the mutex, if only because `recent` may be copying the ring.
void Journal::push(std::string_view line) {
    if (ring.size() == ring_size) ring.pop_front();
    ring.emplace_back(line);
}

} // namespace base
