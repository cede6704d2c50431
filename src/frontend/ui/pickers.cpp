/*
 * Opens the desktop's dialogs and turns their answers into settings. `open_picker` puts an entry
 * with the purpose, the time and a channel for the answer into `app.pickers.open`.
 * `take_picked_paths` polls these entries and removes those that have been answered. An answer
 * that can't be used becomes a message, and the others are stored according to their purpose.
 */
#include "frontend/ui/pickers.h"

#include "base/environment.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "frontend/app.h"
#include "frontend/apply_settings.h"
#include "frontend/library/upkeep.h"
#include "frontend/settings/document.h"
#include "frontend/settings/store.h"

namespace frontend {

namespace {

constexpr base::Log logger{"morvek"};

platform::PickerRequest request_for(PickerPurpose purpose) {
    constexpr platform::FileFilter pictures{"Pictures", "png;jpg;jpeg;webp;bmp"};
    switch (purpose) {
    case PickerPurpose::library_picture: return {"A picture for the library", pictures};
    case PickerPurpose::camera_picture: return {"A picture for the cameras", pictures};
    case PickerPurpose::games_folder: break;
    }
    // The folder request ends up here through the `break`, and has no file filter.
    return {"Where your games are"};
}

void use_path(App& app, PickerPurpose purpose, const std::filesystem::path& path) {
    switch (purpose) {
    case PickerPurpose::games_folder:
        // The scan is given no path, only `app`, so the setting has to be in place before it
        // starts.
        app.settings.games = path;
        save_settings(app.settings);
        return start_library_scan(app);
    case PickerPurpose::library_picture: app.settings.background = path; return save_settings(app.settings);
    case PickerPurpose::camera_picture:
        // Picking a picture also switches the cameras to it, whatever they showed before.
        app.settings.camera = CameraChoice::Picture;
        app.settings.camera_picture = path;
        return apply_settings(app);
    }
}

void use_answer(App& app, PickerPurpose purpose, const platform::Picked& picked) {
    // The answer has two layers. An error means that no dialog could be shown. A success without a
    // path matches none of the branches, so the settings stay as they are.
    if (!picked) {
        logger.warn("no file picker, {}", picked.error());
        app.ui.message = fmt::format("This desktop can't show a file picker.{}",
                                     base::on_windows ? "" : " Installing zenity gives it one.");
    } else if (*picked && !is_storable_path(**picked)) {
        app.ui.message = fmt::format("{} can't be kept in the settings, as its name isn't valid text.",
                                     base::lossy_utf8(base::path_to_text(**picked)));
    } else if (*picked && purpose == PickerPurpose::games_folder && !base::is_folder(**picked)) {
        app.ui.message = fmt::format("{} is no folder that can be read. Choose a drive or a folder on it.",
                                     base::lossy_utf8(base::path_to_text(**picked)));
    } else if (*picked) {
        use_path(app, purpose, **picked);
    }
}

} // namespace

void open_picker(App& app, PickerPurpose purpose) {
    // SDL may wait 25 seconds to hear whether the desktop has such a dialog, and refuses any other meanwhile.
    // A dialog that is silent for longer may have died, or lie behind all windows.
    constexpr std::chrono::seconds patience{30};
    const Instant now = app.clock.now();
    const auto is_awaited = [&](const OpenPicker& picker) {
        // Asked again after 10 seconds, the same question is ignored; after 31 seconds, a second
        // dialog opens. The older entry stays in the list, so a late answer to it still counts.
        // Another purpose is never held back by this test.
        return picker.purpose == purpose && now - picker.since < patience;
    };
    if (!app.window.presenter || std::ranges::any_of(app.pickers.open, is_awaited)) return;
    app.pickers.open.push_back(
        {purpose, now, app.pickers.show(app.window.presenter->window, request_for(purpose))});
}

void take_picked_paths(App& app) {
    // Answers are used while the list is being walked, so nothing that `use_answer` calls may open
    // a picker: adding an entry could move the list in memory.
    std::erase_if(app.pickers.open, [&](const OpenPicker& open) {
        const auto picked = open.answers.poll();
        if (picked) use_answer(app, open.purpose, *picked);
        return picked.has_value();
    });
}

} // namespace frontend
