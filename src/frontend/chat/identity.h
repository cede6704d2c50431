// Where the chat connects to, and under which names. Chosen once at start-up.
#pragma once

#include <filesystem>
#include <string>

namespace frontend {

struct ChatIdentity {
    /// "host:port".
    std::string relay;
    std::string nickname;
    /// Players with the same word hear each other.
    std::string game;
};

/// Takes what the environment sets, and removes what the relay's lines cannot carry.
ChatIdentity choose_chat_identity(std::string_view nickname, const std::filesystem::path& program_file);

} // namespace frontend
