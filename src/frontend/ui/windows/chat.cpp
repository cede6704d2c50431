// The chat over a game: a pill with the newest messages above it, or the open panel in their place.
#include "base/sat.h"
#include "frontend/chat/overlay.h"
#include "frontend/gui/corner.h"
#include "frontend/ui/windows/windows.h"

namespace frontend {

namespace {

using gui::Face;
using gui::rgba;
using gui::with_alpha;

// `accent` marks what concerns the player: their own nickname, unread messages and the send
// button. `others` is for the nicknames of everyone else.
constexpr gui::Color accent = rgba(255, 214, 10), others = rgba(0, 224, 255), muted = rgba(138, 168, 208);
constexpr gui::Color good = rgba(16, 232, 152), warning = rgba(255, 178, 40), alert = rgba(255, 76, 104);
constexpr gui::TextStyle message_style{12, Face::regular, rgba(240, 246, 255)};
constexpr gui::TextStyle small_style{10.5f, Face::regular, muted};

/// The distance from the screen's edges, and from the panel's to its content.
constexpr f32 margin = 10;
/// The distance between the parts of a message.
constexpr f32 word_distance = 4;

// The relay's state in words and in colour. The panel's header shows both, the pill just the
// colour, as its dot.
struct StatusLine {
    std::string text;
    gui::Color color;
};

// `Connecting` leaves the switch for the last return, which thus also serves a value that has no
// case. The count is raised to at least 1: with 0 users the line still reads "1 en ligne".
StatusLine status_line(const ChatShared& seen) {
    switch (seen.status) {
    case ChatStatus::Online: return {fmt::format("{} en ligne", std::max<u64>(seen.users, 1)), good};
    case ChatStatus::Outdated: return {"Relais à mettre à jour", warning};
    case ChatStatus::Offline: return {"Hors ligne", alert};
    case ChatStatus::Connecting: break;
    }
    return {"Connexion...", warning};
}

gui::TextStyle nickname_style(const ChatMessage& message) {
    return {12, Face::strong, message.mine ? accent : others};
}

/// The width of the panel's content.
f32 panel_width() {
    // The 4 margins are the screen's edge and the panel's padding, on both sides. A screen 400
    // wide gives 360; from 416 on the width stays at 376, and below 276 at 236.
    return std::clamp(gui::screen_size().x - 4 * margin, 236.0f, 376.0f);
}

// While the panel is closed

void chat_recent_line(const ChatMessage& message, Instant now) {
    constexpr std::chrono::duration<f32> fading{1.5f};
    // The time the message has left, in units of the 1.5 s fade. With 0.75 s left this is 0.5; the
    // clamp keeps it at 1 before the fade starts and at 0 after the lifetime.
    const f32 fade = std::clamp((chat_message_lifetime - (now - message.received)) / fading, 0.0f, 1.0f);
    // Fill, stroke and text go through here with the same `fade`, so they vanish together, each
    // from its own alpha: at 0.5 the fill's 195 becomes about 97.
    const auto faded = [&](gui::Color color, f32 alpha = 255) {
        return with_alpha(color, base::sat<u8>(alpha * fade));
    };
    const gui::FrameLook look{.padding = {8, 3},
                              .fill = faded(rgba(8, 15, 32), 195),
                              .stroke = faded(rgba(0, 200, 255), 110),
                              .rounding = 5};
    const gui::TextStyle sender = nickname_style(message);
    gui::framed(look, [&] {
        gui::phrases({{fmt::format("[{}] {}:", message.game, message.nick), sender.in(faded(sender.color))},
                      {message.text, message_style.in(faded(message_style.color))}},
                     word_distance);
    });
}

void show_recent_messages(const ChatShared& seen, Instant now) {
    // Leaves before the area is opened, so that an empty history draws nothing at all.
    if (seen.history.empty()) return;
    const gui::Spacing close({0, 2});
    // The offset of 42 clears the pill: that starts at 10 and is 18 high with a padding of 4 above
    // and below, so it ends at 36 and leaves a gap of 6. Change these numbers together.
    gui::corner_area({"Recent chat", {margin, 42}, std::min(panel_width(), 370.0f), false}, [&] {
        for (const ChatMessage& message : seen.history) chat_recent_line(message, now);
    });
}

void chat_pill(ChatOverlay& chat, const ChatShared& seen) {
    // The text after `###` is what ImGui takes as the button's identity, so it stays the same
    // button while the unread count in its label changes.
    constexpr f32 height = 18;
    // The blanks leave room for the dot.
    const std::string text =
        seen.unread == 0 ? "   Chat [F7]###pill" : fmt::format("   Chat [F7]  (+{})###pill", seen.unread);
    const gui::TextStyle style{12, Face::strong, seen.unread == 0 ? rgba(220, 234, 252) : accent};
    // Taken before the button is drawn, since that moves the cursor on.
    const ImVec2 dot = ImGui::GetCursorScreenPos() + ImVec2(6, height / 2);
    if (gui::framed_button(text, style, {.padding = {6, 0}}, height)) toggle_chat(chat);
    // Drawn after the button, so that the dot lies on top of its fill.
    ImGui::GetWindowDrawList()->AddCircleFilled(dot, 3.5f, status_line(seen).color);
}

void show_pill(ChatOverlay& chat, const ChatShared& seen) {
    const gui::FrameLook look{.padding = {9, 4},
                              .fill = rgba(8, 14, 29, 195),
                              .stroke = seen.unread > 0 ? accent : rgba(43, 73, 117, 170),
                              .stroke_width = 1.2f};
    gui::corner_area({"Chat pill", {margin, margin}, panel_width()},
                     [&] { gui::framed(look, [&] { chat_pill(chat, seen); }); });
}

// The panel

void header(ChatOverlay& chat, const StatusLine& status) {
    constexpr std::string_view hint = "[F7 / Échap]", cross = "✕";
    constexpr gui::TextStyle cross_style{11.5f, Face::strong, rgba(255, 170, 185)};
    constexpr gui::FrameLook cross_look{.padding = {7, 0}, .fill = rgba(48, 20, 34), .stroke = alert};
    constexpr f32 distance = 6, cross_height = 22;
    // Rounded up so that a fraction of a pixel does not cut the cross. The width is needed before
    // the button is drawn, to limit the status and to place the hint.
    const f32 cross_width = std::ceil(gui::text_width(cross, cross_style)) + 2 * cross_look.padding.x;

    gui::label("⚡ CHAT SERVEUR", {13.5f, Face::strong, accent});
    gui::beside(distance);
    // The status may take what the cross and the distance before it leave, so a long one cannot
    // push the cross out of the panel.
    gui::label(fmt::format("● {}", status.text), {11.5f, Face::regular, status.color},
               gui::room() - distance - cross_width);
    gui::beside(distance);
    // On a narrow screen the hint gives way to the status.
    const f32 with_hint = std::ceil(gui::text_width(hint, small_style)) + distance + cross_width;
    if (with_hint <= gui::room()) {
        gui::align(with_hint);
        gui::label(hint, small_style);
        gui::beside(distance);
    }
    // Needed with or without the hint: it puts the cross at the right end. The gap then lowers it
    // by half of what it lacks in height against a usual control.
    gui::align(cross_width);
    gui::gap((gui::control_height - cross_height) / 2);
    // The rest of the panel is still drawn in this frame; `show_chat` turns to the pill in the
    // next one.
    if (gui::framed_button(cross, cross_style, cross_look, cross_height)) chat.chat_open = false;
}

// Stands in for the list while the history is empty. Online and connecting share the last text.
std::string_view text_without_messages(ChatStatus status) {
    if (status == ChatStatus::Outdated)
        return "Le serveur distant tourne encore sur l'ancienne version.\n"
               "Mets à jour Serveur/index.js sur ton hébergeur (ou teste en local) !";
    if (status == ChatStatus::Offline)
        return "Serveur relais injoignable — reconnexion automatique en cours...";
    return "Aucun message pour le moment. Dis bonjour !";
}

void message_list(const ChatShared& seen) {
    constexpr gui::TextStyle game_style{10.5f, Face::strong, rgba(130, 195, 255)};
    const gui::Spacing close({0, 2});
    // The explanation gives way to messages once there are some. From then on a lost connection
    // shows in the header alone.
    if (seen.history.empty()) gui::text(text_without_messages(seen.status), {12, Face::italic, muted});
    for (const ChatMessage& message : seen.history)
        gui::phrases({{message.time, small_style},
                      {fmt::format("[{}]", message.game), game_style},
                      {fmt::format("{}:", message.nick), nickname_style(message)},
                      {message.text, message_style}},
                     word_distance);
}

void input_row(ChatOverlay& chat) {
    constexpr std::string_view send = "ENVOYER";
    constexpr gui::TextStyle send_style{11.5f, Face::strong, rgba(10, 16, 30)};
    constexpr gui::FrameLook send_look{.padding = {14, 0}, .fill = accent, .stroke = gui::color::white};
    // The button is measured first, and the field gets the rest of the row.
    const f32 send_width = std::ceil(gui::text_width(send, send_style)) + 2 * send_look.padding.x;

    // The exchange uses up the focus request, so the field takes the focus once rather than in
    // each frame.
    const bool entered = gui::text_field("Message", chat.input_line,
                                         {.hint = fmt::format("Message ({})...", chat.identity.nickname),
                                          .width = gui::room() - gui::spacing.x - send_width,
                                          .max_characters = max_chat_characters,
                                          .takes_focus = std::exchange(chat.focus_request, false),
                                          .keeps_focus = true});
    gui::beside();
    // The button comes first in the condition, so it is drawn even in the frame where Enter was
    // pressed in the field.
    if (!gui::framed_button(send, send_style, send_look, gui::control_height) && !entered) return;
    send_chat_input(chat);
    // The field is already drawn by now, so this works in the next frame. It lets the player go on
    // typing after a click on the button.
    chat.focus_request = true;
}

void chat_panel(ChatOverlay& chat, const ChatShared& seen) {
    // The list shrinks before the header and the input do: a screen 240 high leaves it 124, and
    // from 306 on it has its full 190.
    constexpr f32 list_height = 190, min_list_height = 40, all_but_the_list = 116;
    const gui::Spacing none({gui::spacing.x, 0});
    header(chat, status_line(seen));
    gui::separator();
    gui::following_list("messages",
                        std::clamp(gui::screen_size().y - all_but_the_list, min_list_height, list_height),
                        [&] { message_list(seen); });
    gui::gap(6);
    input_row(chat);
}

void show_panel(ChatOverlay& chat, const ChatShared& seen) {
    constexpr gui::FrameLook look{.padding = {margin, margin},
                                  .fill = rgba(7, 14, 29, 232),
                                  .stroke = rgba(0, 212, 255),
                                  .stroke_width = 1.5f,
                                  .rounding = 8};
    // The padding is added on both sides, so that the content keeps the width `panel_width` gives.
    gui::corner_area({"Chat", {margin, margin}, panel_width() + 2 * margin},
                     [&] { gui::framed(look, [&] { chat_panel(chat, seen); }); });
}

} // namespace

void show_chat(UiFrame& frame) {
    ChatOverlay& chat = frame.chat;
    // One look serves the whole frame, so the pill, the messages and the panel agree with each
    // other. Without a value nothing is drawn.
    const std::optional<ChatShared> seen = look_at_chat(chat, frame.now);
    if (!seen) return;
    if (chat.chat_open) return show_panel(chat, *seen);
    show_recent_messages(*seen, frame.now);
    show_pill(chat, *seen);
    // The chat was closed when this path was chosen, so this is true just in the frame where a
    // click on the pill opened it. The path with the panel leaves the field alone.
    frame.chat_opened = chat.chat_open;
}

} // namespace frontend
