#include "frontend/ui/windows/library_row.h"

#include "frontend/gui/images.h"
#include "frontend/ui/windows/recompile.h"
#include "frontend/ui/windows/windows.h"
#include "fs/cia.h"

namespace frontend {

namespace {

constexpr f32 between_actions = 6, play_text_size = 15;
/// Of a name, a publisher and the marks. Whatever is lower stands in the middle of it.
constexpr f32 usual_height = 58;
constexpr std::string_view play = "▶ Play", cancel = "Cancel", waiting_label = "waiting to recompile";

/// Where a game stands with the recompiler. At most one member is set.
struct RecompileState {
    const RecompileJob* running = nullptr;
    bool waits = false;
    std::optional<std::string> failure;
};

RecompileState recompile_state(const UiFrame& frame, u64 program_id) {
    const RecompileJob* job = find_job(frame.recompile_jobs, program_id);
    const JobState state = job ? read_job_status(*job) : job::Done{};
    if (is_active(state)) return {.running = job};
    if (asks_for(frame.waiting_recompiles, program_id)) return {.waits = true};
    if (const auto* failed = std::get_if<job::Failed>(&state)) return {.failure = failed->message};
    return {};
}

// What is known

void marks(const UiFrame& frame, const LibraryEntry& entry) {
    const auto mark = [](std::string_view text, gui::Color color) {
        gui::beside_if_fits(gui::tag_width(text), between_actions);
        gui::tag(text, color);
    };
    gui::text(title_key(entry.program_id), gui::style::weak.sized(11.5f));
    if (entry.stale)
        mark("recompiled by an older version", gui::color::notable);
    else if (entry.recompiled)
        mark("recompiled", gui::color::good);
    if (entry.has_mods) mark("mods", gui::color::customized);
    if (has_game_settings(frame.settings, entry.program_id)) mark("own settings", gui::color::customized);
    if (const auto& update = entry.extras.update)
        mark(fmt::format("update {}", fs::title_version_text(update->version)), gui::color::notable);
    if (!entry.extras.dlc.empty()) mark("DLC", gui::color::notable);
}

void description(const UiFrame& frame, const LibraryEntry& entry, const RecompileState& recompile) {
    const gui::Spacing tight({gui::spacing.x, 1});
    if (entry.publisher.empty()) gui::gap(std::floor(gui::line_height({}) / 2));
    gui::text(entry.name, gui::style::strong.sized(16));
    if (!entry.publisher.empty()) gui::text(entry.publisher);
    if (entry.problem) return gui::text(*entry.problem, gui::style::plain.in(gui::color::problem));
    marks(frame, entry);
    if (recompile.failure)
        gui::text(fmt::format("failed, {}", *recompile.failure), gui::style::plain.in(gui::color::failure));
}

// What can be done

/// One thing in the row of actions. Widths are known beforehand, so that the description can keep clear.
struct Action {
    f32 width;
    gui::Content show;
};

Action button_action(std::string_view text, std::string_view help, std::function<void()> click) {
    return {gui::button_width(text), [=] {
                if (gui::button(text, {.emphasis = gui::Emphasis::quiet})) click();
                gui::help(help);
            }};
}

void add_recompile_actions(std::vector<Action>& actions, UiFrame& frame, const LibraryEntry& entry,
                           const RecompileState& state) {
    if (state.running)
        actions.push_back({progress_width, [&] { compile_progress_text(*state.running, frame.now); }});
    if (state.waits)
        actions.push_back(
            {std::ceil(gui::text_width(waiting_label)), [] { gui::label(waiting_label, gui::style::weak); }});
    if (state.running || state.waits)
        return actions.push_back(button_action(
            cancel, "", [&] { frame.commands.push_back(ui_command::CancelRecompile{entry.program_id}); }));

    actions.push_back(button_action(
        entry.recompiled ? "Recompile again" : "Recompile",
        "Turn the game's code into native code with tolvane, which makes it run faster. It takes around ten "
        "minutes and needs a C compiler, gcc or clang, or Zig, which Morvek offers to download when the "
        "computer "
        "has neither.",
        [&] {
            frame.commands.push_back(ui_command::Recompile{{{entry.path, entry.program_id}}});
        }));
}

/// From left to right.
std::vector<Action> actions_of(UiFrame& frame, const LibraryEntry& entry, const RecompileState& recompile) {
    std::vector<Action> actions{
        button_action("Settings", "What this game has of its own, over the general settings.",
                      [&] {
                          frame.ui.game_settings_for = GameSettingsTarget{entry.program_id, entry.name};
                      }),
        button_action("Mods",
                      "Open the game's mods folder. Files put in its romfs folder replace the game's, and a "
                      "texture pack goes in its textures folder.",
                      [&] { frame.commands.push_back(ui_command::OpenModsFolder{entry.program_id}); }),
    };
    add_recompile_actions(actions, frame, entry, recompile);
    actions.push_back(
        {gui::button_width(play, play_text_size), [&] {
             if (gui::button(play, {.emphasis = gui::Emphasis::accent, .text_size = play_text_size}))
                 frame.commands.push_back(ui_command::StartGame{entry.path});
         }});
    return actions;
}

f32 width_of(std::span<const Action> actions) {
    f32 width = 0;
    for (const Action& action : actions) width += action.width + between_actions;
    return width;
}

/// At the right end of as many rows as they need.
void game_actions_row(std::span<const Action> actions) {
    while (!actions.empty()) {
        size_t count = actions.size();
        while (count > 1 && width_of(actions.first(count)) > gui::room()) --count;
        gui::align(width_of(actions.first(count)));
        for (size_t i = 0; i < count; ++i) {
            if (i > 0) gui::beside(between_actions);
            actions[i].show();
        }
        actions = actions.subspan(count);
    }
}

void padded_icon(const Icon* icon) {
    constexpr f32 padding = (usual_height - gui::icon_side) / 2;
    const ImVec2 corner = ImGui::GetCursorPos();
    gui::group([&] {
        ImGui::Dummy({usual_height, usual_height});
        ImGui::SetCursorPos(corner + ImVec2(padding, padding));
        gui::icon(icon);
    });
}

void row_content(UiFrame& frame, const LibraryEntry& entry) {
    constexpr f32 after_icon = 7, min_description_width = 170;
    const RecompileState recompile =
        entry.problem ? RecompileState{} : recompile_state(frame, entry.program_id);
    const std::vector<Action> actions =
        entry.problem ? std::vector<Action>{} : actions_of(frame, entry, recompile);

    padded_icon(entry.icon.get());
    gui::beside(after_icon);
    const f32 beside_actions = gui::room() - width_of(actions) - gui::spacing.x;
    const bool one_row = !actions.empty() && beside_actions >= min_description_width;
    gui::group([&] { description(frame, entry, recompile); }, one_row ? beside_actions : gui::room());
    if (actions.empty()) return;

    if (one_row) gui::beside();
    gui::group([&] {
        if (one_row) gui::gap((usual_height - gui::control_height) / 2);
        game_actions_row(actions);
    });
}

} // namespace

void library_row(UiFrame& frame, const LibraryEntry& entry) {
    // Over a picture, the text needs a ground of its own.
    constexpr u8 opacity = 217;
    const bool over_picture = frame.ui.background_texture != nullptr;
    gui::card(over_picture ? gui::with_alpha(gui::color::bar, opacity) : gui::color::none,
              [&] { row_content(frame, entry); });
}

} // namespace frontend
