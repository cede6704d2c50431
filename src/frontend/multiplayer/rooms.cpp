/*
 * Connects to rooms on a background task and swaps the finished connection in from `poll_room`,
 * which therefore has to run each frame. Hosting takes the same path: the room is opened here,
 * parked in `opening`, and joined over the loopback address like a distant one. Before a
 * connection is replaced or dropped, `unlink_room` takes the console and the Download Play guest
 * off it. `relink_room` then ties a running console to the new one.
 */
#include "frontend/multiplayer/rooms.h"

#include "base/environment.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/room/protocol.h"
#include "core/room/server.h"
#include "core/services/wireless/dlp_guest.h"
#include "core/services/wireless/uds.h"
#include "frontend/app.h"
#include "frontend/multiplayer/download_play.h"

namespace frontend {
namespace {

constexpr base::Log logger{"morvek"};
constexpr size_t max_room_members = 16;

void report_failed_join(App& app, const base::Error& error) {
    app.ui.message = fmt::format("Could not join the room, {}.", error);
    // All players who have typed no nickname are called "Player".
    if (error.message.find(core::from_room::nickname_taken) != std::string::npos)
        app.ui.add_message("Type another nickname at the top of the Multiplayer window, and join again.");
}

std::string own_computer(u16 port) {
    return fmt::format("127.0.0.1:{}", port);
}

void finish_joining(App& app) {
    Multiplayer& multiplayer = app.multiplayer;
    auto outcome = multiplayer.joining.poll();
    if (multiplayer.joining.pending()) return;
    multiplayer.holds_title = false;
    // Taken out before the outcome is looked at, so that each early return below closes the room
    // again.
    std::unique_ptr<core::Room> opened = std::move(multiplayer.opening);
    // Empty in frames in which no join has finished, and after a join whose task could not start.
    if (!outcome) return;
    if (!*outcome) return report_failed_join(app, outcome->error());

    // The old room is left only now that the new one has answered. The console and the guest must
    // let go before the next assignment destroys the connection they use.
    unlink_room(app);
    multiplayer.room_client = std::move(**outcome);
    if (opened) multiplayer.room_server = std::move(opened);
    if (app.game) relink_room(app);
}

/// A variable that is not valid text counts as not set.
std::optional<std::string> text_variable(const std::string& name) {
    const auto value = base::environment_variable(name);
    return value && base::is_utf8(*value) ? value : std::nullopt;
}

std::string trimmed_variable(const std::string& name) {
    // Unset, invalid and blank variables all come out as an empty string, so callers need a single
    // test.
    return std::string(base::trim(text_variable(name).value_or("")));
}

} // namespace

// Defined here because the header only declares the `core` types, and a `std::unique_ptr` needs
// the whole type to destroy what it holds.
Multiplayer::Multiplayer() = default;
Multiplayer::Multiplayer(Multiplayer&&) noexcept = default;
Multiplayer::~Multiplayer() = default;

void open_room_on_port(App& app) {
    // Asked before a room is opened, since `join_room` would turn the request down too and leave
    // the new room unjoined.
    if (app.multiplayer.joining.pending()) return;
    const Settings& settings = app.settings;
    std::string name{base::trim(settings.room_name)};
    // A name of blanks alone counts as none, so a player called Ann opens "Ann's room".
    if (name.empty()) name = fmt::format("{}'s room", player_name(settings));

    auto room = core::room_open(settings.room_port,
                                {.name = name, .password = app.ui.room_password, .most = max_room_members});
    if (!room) {
        app.ui.message =
            fmt::format("The room could not be opened on port {}, {}", settings.room_port, room.error());
        return;
    }
    // Must be in place before the join begins, as `finish_joining` looks for it here.
    app.multiplayer.opening = std::move(*room);
    join_room(app, own_computer(app.multiplayer.opening->port()));
}

void join_room(App& app, std::string_view address) {
    if (app.multiplayer.joining.pending()) return;
    // The task holds its own strings: `address` is only a view, and the player may edit the
    // nickname or password while it connects.
    const auto connect = [room = std::string(base::trim(address)), nickname = player_name(app.settings),
                          password = app.ui.room_password](std::stop_token stop) {
        return core::room_connect(room, nickname, password, stop);
    };
    if (const auto started = app.multiplayer.joining.start("room joining", connect); !started)
        report_failed_join(app, started.error());
}

void leave_room(App& app) {
    // Goes first because it tells the console only while `room_client` is still set. The client is
    // then dropped before the server it may be connected to.
    unlink_room(app);
    app.multiplayer.room_client.reset();
    app.multiplayer.room_server.reset();
}

void enter_room_from_environment(App& app) {
    const auto given_mode = text_variable("YRB_UDS_MODE");
    if (!given_mode) return;
    const std::string mode = base::ascii_lower(base::trim(*given_mode));
    // Set ahead of both modes, since opening and joining each read it from here.
    app.ui.room_password = text_variable("YRB_UDS_PASS").value_or("");

    Settings& settings = app.settings;
    if (mode == "host") {
        // A port that does not parse, or a blank name, leaves the setting as it was.
        if (const auto port = base::parse_integer<u16>(trimmed_variable("YRB_UDS_PORT")))
            settings.room_port = *port;
        if (std::string name = trimmed_variable("YRB_UDS_ROOM"); !name.empty()) settings.room_name = name;
        open_room_on_port(app);
        logger.info("YRB V2 UDS: auto-host room on port {}", settings.room_port);
    } else if (mode == "join") {
        // Without an address the room is sought on this computer, at the port of a fresh
        // `Settings` rather than the one the player has set.
        settings.room_address = text_variable("YRB_UDS_ADDR").value_or(own_computer(Settings{}.room_port));
        join_room(app, settings.room_address);
        logger.info("YRB V2 UDS: auto-join room at {}", settings.room_address);
    }
    // False for an unknown mode or a join that did not start, so that the first title does not
    // wait for nothing. `finish_joining` clears it later.
    app.multiplayer.holds_title = app.multiplayer.joining.pending();
}

void poll_room(App& app) {
    Multiplayer& multiplayer = app.multiplayer;
    finish_joining(app);
    if (multiplayer.room_client && !multiplayer.room_client->client->connected) {
        leave_room(app);
        app.ui.message = "The room closed, or the connection to it was lost.";
    }
    // Asked again because the branch above may have dropped the client, which `poll_download_play`
    // dereferences.
    if (multiplayer.room_client && !app.game) poll_download_play(app);
}

void unlink_room(App& app) {
    app.multiplayer.dlp_guest.reset();
    if (app.game && app.multiplayer.room_client) set_room_link(*app.game->system, std::nullopt);
}

void relink_room(App& app) {
    const auto& connection = app.multiplayer.room_client;
    if (!connection) return;
    if (app.game) set_room_link(*app.game->system, room_link(*connection));
    // Also sent without a game, when the empty title tells the others that nothing is played any
    // more.
    room_set_playing(*connection, app.game ? app.game->title : "");
}

} // namespace frontend
