// Who this run is to other players: its console id, its nickname, and its names in the chat. Settled once at
// start-up.
#pragma once

#include "frontend/settings/settings.h"

/// Gives a console without an id a random one and saves it. Then lets the environment replace the id and the
/// nickname, so that two copies on one computer can meet; that is not saved here.
void settle_identity(Settings& settings);

struct ChatIdentity {
    /// "host:port".
    std::string relay;
    std::string nickname;
    /// Players with the same word hear each other.
    std::string game;
};

/// From the environment where it says so, and cleaned of what the relay's lines cannot carry.
ChatIdentity choose_chat_identity(std::string_view nickname, const std::filesystem::path& program_file);
