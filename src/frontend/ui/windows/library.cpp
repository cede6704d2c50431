/*
 * Draws the library, the screen with the games to start: a bar with the folder and the tools, and
 * below it the list or a sentence that says why there is none. What is shown follows from the
 * folder setting, the state of the scan and the recompile queues in the frame. Tools that act on
 * folders or recompiles queue commands, while those for settings and multiplayer open their
 * windows directly.
 */
#include "base/text.h"
#include "frontend/ui/windows/library_picture.h"
#include "frontend/ui/windows/library_row.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

constexpr char choose_folder[] = "Choose folder…";
constexpr std::string_view folders_inside = "Folders inside it are not searched.";

/// The games whose code an older version made, and that nothing is being done about.
std::vector<RecompileRequest> outdated_titles(const UiFrame& frame) {
    std::vector<RecompileRequest> requests;
    // Left out are titles with an active job or a waiting request. A job that has ended does not
    // count, so its title is offered again if the entry is still stale. Two files of one title
    // give a single request, with the path of the first.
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

/// These buttons come and go with the recompiles.
std::vector<gui::Tool> recompile_tools(UiFrame& frame) {
    std::vector<gui::Tool> tools;
    // The part after `###` keeps the button's identity while the number in its label changes.
    if (const size_t waiting = frame.waiting_recompiles.size(); waiting > 0)
        tools.push_back(gui::button_tool(fmt::format("Cancel the {} waiting###cancel", waiting),
                                         queuing(frame, ui_command::CancelWaitingRecompiles{}), {},
                                         "The game recompiling now carries on."));
    // The command carries the list the label counted, so a click recompiles just the titles
    // announced.
    if (const auto outdated = outdated_titles(frame); !outdated.empty())
        tools.push_back(gui::button_tool(
            fmt::format("Recompile outdated ({})###outdated", outdated.size()),
            queuing(frame, ui_command::Recompile{outdated}), {},
            "These games were recompiled by an older version of Morvek. Recompiling them again gives them "
            "its improvements. They go one at a time, around ten minutes each, and games can be played "
            "meanwhile."));
    return tools;
}

std::vector<gui::Tool> usual_tools(UiFrame& frame) {
    return {gui::button_tool(choose_folder, queuing(frame, ui_command::ChooseGamesFolder{})),
            gui::button_tool("Refresh", queuing(frame, ui_command::RescanLibrary{}),
                             {.enabled = frame.settings.games.has_value()}),
            gui::button_tool("Multiplayer", [&] { open_multiplayer(frame.ui); }),
            gui::button_tool("Settings", [&] { open_settings(frame.ui); })};
}

void folder_label(const Settings& settings, f32 width) {
    // A long path is cut at its start, as its end names the folder itself.
    if (settings.games)
        gui::label(base::lossy_utf8(base::path_to_text(*settings.games)), {}, width, gui::Cut::start);
    else
        gui::label("no games folder yet", gui::style::weak, width);
}

/// The usual tools stand at the right end, or in a row of their own where they would leave the folder no
/// room. The recompile buttons take their room from the folder, so that the games do not move when one comes.
void top_bar(UiFrame& frame) {
    constexpr f32 min_folder_width = 90, clearance = 14;
    const std::vector<gui::Tool> usual = usual_tools(frame);
    gui::label("Morvek", gui::style::heading.sized(18));
    gui::beside(clearance);
    // Decided by the usual tools alone, so that a recompile button that comes or goes does not
    // move them to another row. With tools 300 wide, the room after the name must be at least 404:
    // 300, the clearance of 14 and 90 for the folder.
    const bool one_row = gui::room() - toolbar_width(usual) - clearance >= min_folder_width;
    std::vector<gui::Tool> tools = recompile_tools(frame);
    // Appended after the recompile tools, so that the usual ones keep their place at the right
    // end.
    if (one_row) tools.insert(tools.end(), usual.begin(), usual.end());

    // What the tools leave for the folder. At 0 or less its label is dropped, and the tools follow
    // the name directly.
    const f32 beside_tools = gui::room() - (tools.empty() ? 0 : toolbar_width(tools) + clearance);
    if (beside_tools > 0) folder_label(frame.settings, beside_tools);
    if (!tools.empty()) {
        // Without the folder's label, the `beside` after the name still holds.
        if (beside_tools > 0) gui::beside();
        toolbar(tools);
    }
    if (!one_row) toolbar(usual);
}

void ask_for_folder(UiFrame& frame) {
    gui::centered_text("Pick the folder your games are in to see them here.", gui::style::plain.sized(15));
    gui::gap(8);
    gui::align(gui::button_width(choose_folder), 0.5f);
    if (gui::button(choose_folder, {.emphasis = gui::Emphasis::accent}))
        frame.commands.push_back(ui_command::ChooseGamesFolder{});
}

void show_scanning() {
    constexpr std::string_view text = "Looking for games…";
    // The row is centred as a whole, so its width is summed up before the first part is drawn.
    gui::align(gui::spinner_side + gui::spacing.x + gui::text_width(text), 0.5f);
    gui::spinner();
    gui::beside();
    gui::label(text);
}

void show_no_games() {
    gui::centered_text("No .3ds, .cci, .cxi or .cia files in that folder.");
    gui::centered_text(folders_inside);
}

void show_games(UiFrame& frame) {
    const LibraryState& library = frame.library;
    const size_t count = library.entries.size();
    // `has_folders` adds a row for the note: 12 games with folders beside them give 13 rows, and
    // index 12 is the note.
    gui::long_list("games", count + library.has_folders, [&](size_t index) {
        if (index < count)
            library_row(frame, library.entries[index]);
        else
            gui::centered_text(folders_inside, gui::style::weak);
    });
}

void central_area(UiFrame& frame) {
    const LibraryState& library = frame.library;
    // During a scan the list gives way to the spinner, even if entries are there.
    if (frame.settings.games && !library.scan.pending() && !library.entries.empty()) return show_games(frame);

    // Puts the sentence a third of the way down, on a whole pixel.
    gui::gap(std::floor(ImGui::GetContentRegionAvail().y / 3));
    const auto sentence = [&] {
        // The order matters: without a folder neither the scan nor a problem means anything, and a
        // scan under way comes before a problem. What is left is a folder without games.
        if (!frame.settings.games)
            ask_for_folder(frame);
        else if (library.scan.pending())
            show_scanning();
        else if (library.problem)
            gui::centered_text(fmt::format("This folder can't be read: {}", *library.problem));
        else
            show_no_games();
    };
    // Over a picture the sentence gets a ground of its own, to stay readable.
    if (frame.ui.background_texture)
        gui::card(ground_over_picture, sentence);
    else
        sentence();
}

} // namespace

void show_library(UiFrame& frame) {
    // Comes first, since the texture it looks after is read below, for the screen and for the card
    // in `central_area`.
    keep_library_picture(frame.ui, frame.settings.background);
    gui::screen({.name = "Library",
                 .bar = [&] { top_bar(frame); },
                 .body = [&] { central_area(frame); },
                 .picture = frame.ui.background_texture.get(),
                 .picture_opacity = frame.settings.background_opacity});
}

} // namespace frontend
