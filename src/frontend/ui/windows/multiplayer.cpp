/*
 * Shows the multiplayer window, which takes one of two shapes. Outside a room it offers the forms
 * to join or open one, and inside a room it lists the members and, where the room view has it,
 * Download Play. The fields write straight into the settings and the UI state, while the buttons
 * push commands onto the frame, so nothing here touches the network itself. The view of the room
 * is read afresh each time the window is drawn.
 */
#include "frontend/ui/windows/windows.h"

#include "base/text.h"
#include "frontend/gui/images.h"

namespace frontend {

namespace {

// Opening the window and drawing it must use the same name, as bring_to_front finds the window by
// it.
constexpr std::string_view window_name = "Multiplayer";
constexpr f32 button_width = 80;
constexpr f32 max_list_height = 220;

/// True when Enter is pressed in the field.
bool field_row(std::string_view name, std::string& text, gui::FieldLook look) {
    gui::form_label(name);
    return gui::text_field(name, text, look);
}

void nickname_row(Settings& settings) {
    field_row("Nickname", settings.nickname, {.hint = "Player", .max_characters = 10});
    gui::help("The name others see, and the console's own, which games show. It changes with the next game "
              "started.");
}

// Enter in either field does the same as the button. The results are joined with |=, which
// evaluates its right side even when the left is already true. With || the password field and the
// button would not be drawn in the frame where Enter is pressed in the address.
void join_form(UiFrame& frame) {
    gui::section("Join a room");
    bool joins = field_row("Address", frame.settings.room_address, {.hint = "192.168.0.10:24873"});
    joins |= field_row("Password", frame.ui.room_password, {.hint = "none", .password = true});
    if (frame.joining_room) {
        gui::spinner();
        gui::beside();
    }
    gui::align(button_width);
    const bool has_address = !base::trim(frame.settings.room_address).empty();
    joins |= gui::button("Join",
                         {.emphasis = gui::Emphasis::accent, .width = button_width, .enabled = has_address});
    // The address is checked again because Enter in a field gets past the disabled button. The
    // command carries no data: the address stays in the settings and the password in the UI state.
    if (joins && has_address) frame.commands.push_back(ui_command::JoinRoom{});
}

void open_form(UiFrame& frame) {
    gui::section("Open a room");
    field_row("Name", frame.settings.room_name, {.hint = "Morvek"});
    gui::form_label("Port");
    // The field edits a wider copy, which is written back when it changes. The upper limit of
    // 65535 is the largest u16, so the cast loses nothing, and ports below 1024 are left out
    // because many systems reserve them.
    if (u32 port = frame.settings.room_port; gui::number_field("Port", port, {1024, 65535}))
        frame.settings.room_port = static_cast<u16>(port);
    gui::text("The password above, when there is one, is the room's.", gui::style::weak);
    gui::align(button_width);
    if (gui::button("Open", {.width = button_width})) frame.commands.push_back(ui_command::OpenRoom{});
}

void room_and_members(UiFrame& frame, const RoomView& room) {
    gui::section(fmt::format("In the room {}", room.name));
    if (room.hosted_port)
        gui::text(
            fmt::format("Open on port {}. Others join with this computer's address and that port. Over the "
                        "internet the router has to let that port through.",
                        *room.hosted_port));
    gui::gap(4);
    gui::scroll_area("members", max_list_height, [&] {
        gui::indented([&] {
            for (const auto& [nickname, playing] : room.members)
                gui::text(playing.empty() ? nickname : fmt::format("{}, playing {}", nickname, playing));
        });
    });
    gui::gap(4);
    // Host and guest send the same command, and just the label tells them apart.
    if (gui::button(room.hosted_port ? "Close the room" : "Leave the room"))
        frame.commands.push_back(ui_command::LeaveRoom{});
}

void offer_row(UiFrame& frame, size_t index, const OfferRow& offer) {
    // The rows all have a button called "Join", so the index keeps their identities apart.
    const gui::Identity identity(index);
    gui::gap(index == 0 ? 2 : 8);
    if (offer.icon) {
        gui::icon(&*offer.icon);
        gui::beside();
    }
    // The text leaves room for the button and one spacing, so that a long title does not push the
    // button off the row.
    gui::group(
        [&] {
            gui::text(offer.title, gui::style::strong);
            gui::text(fmt::format("from {}, {} of {} joined", offer.host, offer.guests, offer.most),
                      gui::style::weak);
        },
        gui::room() - button_width - gui::spacing.x);
    gui::beside();
    gui::align(button_width);
    // The command names the offer by its position, so the index must be the one in the list that
    // the frame shows. An offer with a reason against joining cannot be clicked, and the reason
    // stands below it.
    if (gui::button("Join",
                    {.emphasis = gui::Emphasis::accent, .width = button_width, .enabled = !offer.reason}))
        frame.commands.push_back(ui_command::JoinDownloadPlay{index});
    if (offer.reason) gui::text(*offer.reason, gui::style::weak);
}

void offer_list(UiFrame& frame, std::span<const OfferRow> offers) {
    for (size_t index = 0; index < offers.size(); ++index) offer_row(frame, index, offers[index]);
    if (offers.empty())
        gui::text(
            "No one in the room offers a game to download. A game offers one from its own Download Play "
            "menu.",
            gui::style::weak);
}

void download_progress(UiFrame& frame, const DownloadView& download) {
    gui::text(download.status);
    // Without a known fraction there is the status text alone, not an empty bar.
    if (download.fraction) gui::progress_bar(*download.fraction, "");
    if (gui::button("Leave", {.width = button_width}))
        frame.commands.push_back(ui_command::LeaveDownloadPlay{});
}

void download_play(UiFrame& frame, const DownloadPlayView& view) {
    gui::section("Download Play");
    // Both kinds of view need a handler here, since std::visit does not compile when an
    // alternative has none.
    std::visit(overloaded{
                   [&](const std::vector<OfferRow>& offers) { offer_list(frame, offers); },
                   [&](const DownloadView& download) { download_progress(frame, download); },
               },
               view);
}

} // namespace

void open_multiplayer(UiState& ui) {
    ui.multiplayer_open = true;
    gui::bring_to_front(window_name);
}

void show_multiplayer(UiFrame& frame) {
    gui::window({.name = window_name, .open = &frame.ui.multiplayer_open}, [&] {
        gui::text(
            "Local wireless play with others goes through a room, which one of you opens and the others "
            "join over the network.",
            gui::style::weak);
        gui::gap(4);
        nickname_row(frame.settings);
        if (const auto& room = frame.room_view) {
            room_and_members(frame, *room);
            if (room->download_play) download_play(frame, *room->download_play);
        } else {
            // Lasts to the end of this branch, so both forms are disabled while a join is under
            // way. The nickname above stays editable.
            const gui::Enabled enabled(!frame.joining_room);
            join_form(frame);
            open_form(frame);
        }
    });
}

} // namespace frontend
