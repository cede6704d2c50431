#include "frontend/start/run.h"

#include <algorithm>
#include <future>

#include "base/console.h"
#include "base/environment.h"
#include "base/log/crash.h"
#include "base/log/logger.h"
#include "base/machine.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/thread.h"
#include "frontend/app.h"
#include "frontend/boot/last_save.h"
#include "frontend/settings/store.h"
#include "frontend/start/data_dir.h"
#include "frontend/start/headless.h"
#include "frontend/start/identity.h"
#include "frontend/start/usage.h"
#include "frontend/start/windowed.h"
#include "platform/dialogs.h"

namespace frontend {

namespace {

enum ExitCode { success = 0, could_not_start = 1, wrong_command_line = 2 };

/// Whoever started a window by a click sees no standard error.
void complain(const std::string& message, bool wants_window) {
    base::print_error(fmt::format("morvek: {}", message));
    base::flush_log(std::chrono::seconds{2});
    if (!wants_window) return;
    base::close_own_console();
    if (base::nobody_reads_errors()) platform::show_error_box(message);
}

ExitCode exit_early(const EarlyExit& exit, bool wants_window) {
    if (exit.shows_usage) base::print_text(stdout, usage_text);
    if (!exit.error) return success;
    complain(*exit.error, wants_window);
    return wrong_command_line;
}

void close_window(App& app) {
    if (app.window.presenter) app.window.presenter->window.hide();
    finish_save(app);
    app.game.reset();
    app.window.gui.reset();
    app.window.presenter.reset();
}

/// The game is closed first, and its window with it; a graphics driver that is stuck gets some seconds more.
/// Then nobody sees the program any more, and a slow disk has time for the last settings.
/// Whatever is left gets a second. A worker may still sit in a system call that hears no stop, such as the
/// look-up of a name, or a folder on a share that hangs: nobody waits for that.
void end_soon(App& app, ExitCode code) {
    if (app.args.headless) return;
    platform::close_pickers();
    std::promise<void> closed, saved;
    auto impatient = base::start_thread("ending", [code, window = closed.get_future().share(),
                                                   settings = saved.get_future().share()](std::stop_token) {
        if (window.wait_for(std::chrono::seconds{5}) == std::future_status::ready)
            settings.wait_for(std::chrono::seconds{10});
        std::this_thread::sleep_for(std::chrono::seconds{1});
        base::flush_log();
        base::end_own_process(code);
    });
    if (impatient) impatient->detach();
    close_window(app);
    closed.set_value();
    finish_saving_settings();
    saved.set_value();
}

App start_up(CommandLine args) {
    auto [settings, notice] = load_settings();
    settle_identity(settings);

    App app(std::move(args), std::move(settings));
    app.ui.message = std::move(notice);
    app.data_dir = choose_data_dir(app.args);
    if (app.data_dir) {
        if (const auto failure = make_data_dir(*app.data_dir)) app.ui.add_message(*failure);
        base::journal().open_file(*app.data_dir);
        migrate_user_folder(*app.data_dir);
    }
    if (const auto closed = check_settings_file()) app.ui.add_message(*closed);
    app.chat.identity = choose_chat_identity(app.settings.nickname, base::program_file().value_or(""));
    return app;
}

} // namespace

int run(std::span<const std::string> arguments, const contract::LinkedTitle* linked_title,
        std::unique_ptr<AppHooks> hooks) {
    base::prepare_console();
    base::install_logger();
    base::install_panic_hook();
    base::keep_freed_memory();

    const bool wants_window = std::ranges::find(arguments, "--headless") == arguments.end();
    auto args = parse_command_line(arguments);
    if (!args) return exit_early(args.error(), wants_window);
    if (wants_window) base::close_own_console();

    App app = start_up(std::move(*args));
    app.linked_title = linked_title;
    app.hooks = std::move(hooks);

    const auto ran = app.args.headless ? run_headless(app, *app.args.headless) : run_in_window(app);
    if (!ran) {
        base::journal().add(base::log_seconds(), base::LogLevel::error, "morvek", ran.error().message);
        // The window would stand there frozen until the message is dismissed.
        close_window(app);
        complain(ran.error().message, wants_window);
    }
    const ExitCode code = ran ? success : could_not_start;
    end_soon(app, code);
    return code;
}

} // namespace frontend
