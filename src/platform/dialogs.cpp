#include "platform/dialogs.h"

#ifndef _WIN32
#include <csignal>
#include <unistd.h>
#endif

#include "base/environment.h"
#include "base/files.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/sdl.h"

namespace platform {
namespace {

/// Lives until SDL answers, which may be on any thread.
struct OpenDialog {
    base::Channel<Picked> answers;
    SDL_DialogFileFilter filter{};
};

Picked picked_from(const char* const* paths) {
    if (!paths) return sdl_error();
    if (!paths[0] || !*paths[0]) return std::nullopt;
    return base::text_to_path(paths[0]);
}

void on_answer(void* context, const char* const* paths, int) {
    const std::unique_ptr<OpenDialog> dialog(static_cast<OpenDialog*>(context));
    dialog->answers.send(picked_from(paths));
}

/// Shows a dialog on a thread of its own. SDL first asks a Linux desktop whether it has such a dialog, and
/// waits for the answer: half a minute where that service is broken.
bool ask_beside(const std::function<void()>& ask) {
    auto thread = base::start_thread("file dialog", [=](std::stop_token) {
        const auto keeps_sdl = Subsystem::start(SDL_INIT_EVENTS);
        ask();
    });
    if (thread) thread->detach();
    return static_cast<bool>(thread);
}

} // namespace

void show_error_box(const std::string& text) {
    SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, "Morvek", text.c_str(), nullptr);
}

base::Channel<Picked> show_picker(const Window& parent, const PickerRequest& request) {
    auto dialog = std::make_unique<OpenDialog>();
    const base::Channel<Picked> answers = dialog->answers;

    const SDL_PropertiesID properties = SDL_CreateProperties();
    SDL_SetPointerProperty(properties, SDL_PROP_FILE_DIALOG_WINDOW_POINTER, parent.sdl_window());
    SDL_SetStringProperty(properties, SDL_PROP_FILE_DIALOG_TITLE_STRING, request.title.c_str());
    if (request.files) {
        dialog->filter = {request.files->name, request.files->extensions};
        SDL_SetPointerProperty(properties, SDL_PROP_FILE_DIALOG_FILTERS_POINTER, &dialog->filter);
        SDL_SetNumberProperty(properties, SDL_PROP_FILE_DIALOG_NFILTERS_NUMBER, 1);
    }
    const auto show = [kind = request.files ? SDL_FILEDIALOG_OPENFILE : SDL_FILEDIALOG_OPENFOLDER,
                       context = dialog.release(), properties] {
        SDL_ShowFileDialogWithProperties(kind, on_answer, context, properties);
        SDL_DestroyProperties(properties);
    };
    if (base::on_windows || !ask_beside(show)) show();
    return answers;
}

void close_pickers() {
#ifndef _WIN32
    // SDL has no call that closes a dialog. Where the desktop has no portal, it shows the dialog by starting
    // zenity, which only SIGKILL ends.
    for (const std::filesystem::path& process : base::list_folder("/proc").value_or({})) {
        const auto status = base::open_file(process / "stat", "r");
        int id = 0, parent = 0;
        if (status && std::fscanf(status->get(), "%d (zenity) %*c %d", &id, &parent) == 2 &&
            parent == getpid())
            kill(id, SIGKILL);
    }
#endif
}

} // namespace platform
