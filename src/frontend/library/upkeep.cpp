#include "frontend/library/upkeep.h"

#include "frontend/app.h"
#include "frontend/library/scan.h"

namespace frontend {

void start_library_scan(App& app) {
    if (!app.settings.games) return;
    const auto scan = [folder = *app.settings.games, data_dir = app.data_dir](std::stop_token stop) {
        return library_scan(folder, data_dir, stop);
    };
    if (const auto started = app.library.scan.start("library scan", scan); !started)
        app.ui.message = fmt::format("failed to spawn thread, {}", started.error());
}

void take_scan_result(App& app) {
    auto result = app.library.scan.poll();
    if (!result) return;
    app.library.entries = std::move(result->entries);
    app.library.download_play_programs = std::move(result->download_play_programs);
}

} // namespace frontend
