#include "base/text.h"
#include "frontend/ui/windows/library_picture.h"
#include "frontend/ui/windows/library_row.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

constexpr std::string_view choose_folder = "Choose folder…";

/// The games whose code an older version made, and that nothing is being done about.
std::vector<RecompileRequest> outdated_titles(const UiFrame& frame) {
    std::vector<RecompileRequest> requests;
    for (const LibraryEntry& entry : frame.library.entries) {
        if (!entry.stale) continue;
        const u64 id = entry.program_id;
        const RecompileJob* job = find_job(frame.recompile_jobs, id);
        if (job && is_active(read_job_status(*job))) continue;
        if (!asks_for(frame.waiting_recompiles, id) && !asks_for(requests, id))
            requests.push_back({entry.path, id});
    }
    return requests;
}

struct Tool {
    std::string text;
    std::function<void()> click;
    bool enabled = true;
    std::string_view help;
};

std::vector<Tool> tools_of(UiFrame& frame) {
    const auto queuing = [&](UiCommand command) {
        return [&frame, command = std::move(command)] { frame.commands.push_back(command); };
    };
    std::vector<Tool> tools;
    if (const size_t waiting = frame.waiting_recompiles.size(); waiting > 0)
        tools.push_back({.text = fmt::format("Cancel the {} waiting", waiting),
                         .click = queuing(ui_command::CancelWaitingRecompiles{}),
                         .help = "The game recompiling now carries on."});
    if (auto outdated = outdated_titles(frame); !outdated.empty())
        tools.push_back({.text = fmt::format("Recompile outdated ({})", outdated.size()),
                         .click = queuing(ui_command::Recompile{std::move(outdated)}),
                         .help =
                             "These games were recompiled by an older version of Morvek. Recompiling them "
                             "again gives them its improvements. They go one at a time, around ten minutes "
                             "each, and games can be played meanwhile."});
    tools.push_back({std::string(choose_folder), queuing(ui_command::ChooseGamesFolder{})});
    tools.push_back({"Refresh", queuing(ui_command::RescanLibrary{}), frame.settings.games.has_value()});
    tools.push_back({"Multiplayer", [&] { frame.ui.multiplayer_open = true; }});
    tools.push_back({"Settings", [&] { frame.ui.settings_open = true; }});
    return tools;
}

void folder_label(const Settings& settings, f32 width) {
    if (settings.games)
        gui::label(base::lossy_utf8(base::path_to_text(*settings.games)), {}, width, gui::Cut::start);
    else
        gui::label("no games folder yet", gui::style::weak, width);
}

/// The tools stand at the right end, or in rows of their own where they would leave the folder no room.
void top_bar(UiFrame& frame) {
    constexpr f32 distance = 6, min_folder_width = 130, after_name = 14;
    const std::vector<Tool> tools = tools_of(frame);
    f32 tools_width = -distance;
    for (const Tool& tool : tools) tools_width += gui::button_width(tool.text) + distance;

    gui::label("Morvek", gui::style::heading.sized(18));
    gui::beside(after_name);
    const f32 folder_width = gui::room() - tools_width - after_name;
    const bool one_row = folder_width >= min_folder_width;
    folder_label(frame.settings, one_row ? folder_width : gui::room());
    if (one_row) gui::beside();
    gui::align(tools_width);

    for (const Tool& tool : tools) {
        if (&tool != &tools.front()) gui::beside_if_fits(gui::button_width(tool.text), distance);
        if (gui::button(tool.text, {.enabled = tool.enabled})) tool.click();
        gui::help(tool.help);
    }
}

void ask_for_folder(UiFrame& frame) {
    const gui::Identity apart_from_the_tool(0);
    gui::centered_text("Pick the folder your games are in to see them here.", gui::style::plain.sized(15));
    gui::gap(8);
    gui::align(gui::button_width(choose_folder), 0.5f);
    if (gui::button(choose_folder, {.emphasis = gui::Emphasis::accent}))
        frame.commands.push_back(ui_command::ChooseGamesFolder{});
}

void show_scanning() {
    constexpr std::string_view text = "Looking for games…";
    gui::align(gui::spinner_side + gui::spacing.x + gui::text_width(text), 0.5f);
    gui::spinner();
    gui::beside();
    gui::label(text);
}

void central_area(UiFrame& frame) {
    const LibraryState& library = frame.library;
    if (frame.settings.games && !library.scan.pending() && !library.entries.empty())
        return gui::long_list("games", library.entries.size(),
                              [&](size_t index) { library_row(frame, library.entries[index]); });

    gui::gap(std::floor(ImGui::GetContentRegionAvail().y / 3));
    if (!frame.settings.games)
        ask_for_folder(frame);
    else if (library.scan.pending())
        show_scanning();
    else
        gui::centered_text("No .3ds, .cci, .cxi or .cia files in that folder.");
}

} // namespace

void show_library(UiFrame& frame) {
    keep_library_picture(frame.ui, frame.settings.background);
    gui::screen({.name = "Library",
                 .bar = [&] { top_bar(frame); },
                 .body = [&] { central_area(frame); },
                 .picture = frame.ui.background_texture.get(),
                 .picture_opacity = frame.settings.background_opacity});
}

} // namespace frontend
