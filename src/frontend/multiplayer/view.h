// The room as the Multiplayer window shows it, made anew for each frame in which that window is open. Every
// text that a peer chose is fit to be shown.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "fs/smdh.h"

namespace frontend {

struct LibraryState;
struct Multiplayer;

struct MemberRow {
    std::string nickname;
    /// Empty when no game runs.
    std::string playing;
};

struct OfferRow {
    std::string title;
    /// The nickname of the member who offers it.
    std::string host;
    u8 guests = 0, most = 0;
    std::optional<decltype(fs::SmdhInfo::icon)> icon;
    /// Why it cannot be joined.
    std::optional<std::string> reason;
};

struct DownloadView {
    std::string status;
    std::optional<f32> fraction;
};

using DownloadPlayView = std::variant<std::vector<OfferRow>, DownloadView>;

struct RoomView {
    std::string name;
    std::vector<MemberRow> members;
    /// Set if the room was opened here.
    std::optional<u16> hosted_port;
    /// Set while no game runs.
    std::optional<DownloadPlayView> download_play;
};

/// Nothing outside a room.
std::optional<RoomView> room_view(const Multiplayer& multiplayer, const LibraryState& library);

} // namespace frontend
