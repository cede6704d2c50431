/*
 * Draws one game of the library as a card with its icon, its description and its actions. Each
 * frame the row first works out where the game stands with the recompiler, and both the
 * description and the list of actions are built from that. The list is built a second time for an
 * idle game, just to measure it, and the measure decides whether the actions stand beside the
 * description or below it. Clicks change no game here: they queue commands in the frame or open
 * the game's own settings.
 */
#include "frontend/ui/windows/library_row.h"

#include "frontend/gui/images.h"
#include "frontend/ui/windows/library_picture.h"
#include "frontend/ui/windows/recompile.h"
#include "frontend/ui/windows/windows.h"
#include "fs/cia.h"

namespace frontend {

namespace {

/// The height of a name, a publisher and the marks. Whatever is lower is centred in it.
constexpr f32 usual_height = 58;
/// The space around the icon, and after the last action.
constexpr f32 inset = (usual_height - gui::icon_side) / 2;

// A failure's message can be long, so the row shows it in no more than this many lines.
constexpr size_t max_failure_lines = 2;

/// Where a game stands with the recompiler. At most one member is set.
struct RecompileState {
    // Not owned. It points at a job found through the frame, so a state must not be kept beyond
    // the frame it was made in.
    const RecompileJob* running = nullptr;
    bool waits = false;
    std::optional<std::string> failure;
};

// The order of the checks is the priority: running, then waiting, then failed. A game whose last
// job failed and which has been queued again therefore counts as waiting, and its old failure is
// no longer shown. A game without a job is treated as done, which is neither active nor failed, so
// it can still turn out to be waiting.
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
    // A mark goes on the current line while its width fits there. Otherwise it starts a new line,
    // and the gap keeps the two lines of tags apart.
    const auto mark = [](std::string_view text, gui::Color color) {
        if (!gui::beside_if_fits(gui::tag_width(text), 6)) gui::gap(5);
        gui::tag(text, color);
    };
    gui::text(title_key(entry.program_id), gui::style::tiny.in(gui::color::weak_text));
    // One mark at most comes from this chain. A game that is both stale and changed shows the
    // older version's mark, and the plain "recompiled" appears when neither of the two holds.
    if (entry.stale)
        mark("recompiled by an older version", gui::color::notable);
    else if (entry.changed)
        mark("changed, recompile again", gui::color::notable);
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
    // Without a publisher there is one line fewer, so half a line above the name keeps it near the
    // middle. Rounding down keeps the text on a whole point: a line height of 17 gives 8, not 8.5.
    if (entry.publisher.empty()) gui::gap(std::floor(gui::line_height({}) / 2));
    gui::text(entry.name, gui::style::strong.sized(16));
    if (!entry.publisher.empty()) gui::text(entry.publisher);
    // An entry with a problem ends here, with neither marks nor a recompile failure. It gets no
    // actions either, see game_actions_row.
    if (entry.problem) return gui::text(*entry.problem, gui::style::plain.in(gui::color::problem));
    marks(frame, entry);
    if (recompile.failure)
        gui::short_text(fmt::format("failed, {}", *recompile.failure),
                        gui::style::plain.in(gui::color::failure), max_failure_lines);
}

// What can be done

constexpr std::string_view settings_help = "What this game has of its own, over the general settings.";
constexpr std::string_view mods_help = "Open the game's mods folder. Files put in its romfs folder replace "
                                       "the game's, and a texture pack goes in its textures folder.";
constexpr std::string_view recompile_help =
    "Turn the game's code into native code with tolvane, which makes it run faster. It takes around ten "
    "minutes and needs a C compiler, gcc or clang, or Zig, which Morvek offers to download when the computer "
    "has neither.";

gui::Tool action(std::string name, std::function<void()> click, std::string_view help = {}) {
    return gui::button_tool(std::move(name), std::move(click), {.emphasis = gui::Emphasis::quiet}, help);
}

// Adds either a progress bar or a waiting label with "Cancel", or a lone recompile button. The
// bar's callback holds references to the state and the frame, so both must live until the toolbar
// has been drawn. The last value of the two wide tools is their full width less 40, which is 220 -
// 40 = 180 for the bar, and their callbacks draw at the width they are handed.
void add_recompile_actions(std::vector<gui::Tool>& actions, UiFrame& frame, const LibraryEntry& entry,
                           const RecompileState& state) {
    constexpr std::string_view waiting = "waiting to recompile";
    constexpr f32 least_width = 40;
    if (state.running)
        actions.push_back({progress_width,
                           [&](f32 width) { compile_progress_text(*state.running, frame.now, width); },
                           progress_width - least_width});
    if (state.waits)
        actions.push_back({gui::button_width(waiting),
                           [=](f32 width) { gui::centered_label(waiting, gui::style::weak, width); },
                           gui::button_width(waiting) - least_width});

    if (state.running || state.waits)
        actions.push_back(action("Cancel", queuing(frame, ui_command::CancelRecompile{entry.program_id})));
    else
        actions.push_back(action(entry.recompiled ? "Recompile again" : "Recompile",
                                 queuing(frame, ui_command::Recompile{{{entry.path, entry.program_id}}}),
                                 recompile_help));
}

/// The buttons of a game's row, from left to right.
std::vector<gui::Tool> game_actions_row(UiFrame& frame, const LibraryEntry& entry,
                                        const RecompileState& recompile) {
    // row_content takes an empty list to mean that the description gets the whole width.
    if (entry.problem) return {};
    const auto own_settings = [&] { open_per_game_settings(frame.ui, {entry.program_id, entry.name}); };
    std::vector actions{
        action("Settings", own_settings, settings_help),
        action("Mods", queuing(frame, ui_command::OpenModsFolder{entry.program_id}), mods_help)};
    add_recompile_actions(actions, frame, entry, recompile);
    actions.push_back(gui::button_tool("▶ Play", queuing(frame, ui_command::StartGame{entry.path}),
                                       {.emphasis = gui::Emphasis::accent, .text_size = 15}));
    return actions;
}

// The row

void padded_icon(const Icon* icon) {
    // The dummy claims a square of the usual height, so the group measures the same whatever the
    // icon does. The cursor then returns to the corner, moved by the inset, to draw the icon in
    // the middle of that square.
    const ImVec2 corner = ImGui::GetCursorPos();
    gui::group([&] {
        ImGui::Dummy({usual_height, usual_height});
        ImGui::SetCursorPos(corner + ImVec2(inset, inset));
        gui::icon(icon);
    });
}

/// The actions stand beside the description, or below it where they would leave it no room.
void row_content(UiFrame& frame, const LibraryEntry& entry) {
    constexpr f32 after_icon = 7, min_description_width = 130;
    // Must outlive the toolbar at the end of this function, as the progress bar's callback refers
    // to it.
    const RecompileState recompile = recompile_state(frame, entry.program_id);
    const std::vector<gui::Tool> actions = game_actions_row(frame, entry, recompile);

    padded_icon(entry.icon.get());
    gui::beside(after_icon);
    // The description's room does not depend on a recompile, or the games below would move when one starts.
    const f32 usual_width = toolbar_width(game_actions_row(frame, entry, {}));
    // With a room of 600, actions of 380, a spacing of 8 and an inset of 5, 207 points are left,
    // enough for one row. With a room of 500 it is 107, below the minimum of 130, and the actions
    // go below.
    const f32 beside_actions = gui::room() - usual_width - gui::spacing.x - inset;
    const bool one_row = !actions.empty() && beside_actions >= min_description_width;
    gui::group([&] { description(frame, entry, recompile); }, one_row ? beside_actions : gui::room());
    if (actions.empty()) return;

    if (one_row) gui::beside();
    // The actions keep the same distance from the card's edges as the icon does.
    gui::align(gui::room() - inset);
    const auto show_actions = [&] {
        // Centres the buttons on the usual height, which the icon fills. Below the description
        // there is nothing beside them to line up with.
        if (one_row) gui::gap((usual_height - gui::control_height) / 2);
        toolbar(actions);
    };
    gui::group(show_actions, gui::room() - inset);
}

} // namespace

void library_row(UiFrame& frame, const LibraryEntry& entry) {
    // The choice follows the loaded texture, not the setting, so the card stays without a
    // background while the picture is still being decoded.
    gui::card(frame.ui.background_texture ? ground_over_picture : gui::color::none,
              [&] { row_content(frame, entry); });
}

} // namespace frontend
