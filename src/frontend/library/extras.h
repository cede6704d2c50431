// Files that belong to a game rather than being one: updates, add-on content and Download Play programs.
// Any thread may look at files this way.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/types.h"

namespace frontend {

struct ExtraTitle {
    std::filesystem::path path;
    u64 title_id = 0;
    u16 version = 0;
};

inline constexpr char encrypted_problem[] = "Encrypted, Morvek needs a decrypted dump";

/// An extra that cannot be used, since it is encrypted.
struct Refused : ExtraTitle {};

/// A game, or no title at all.
struct NotExtra {};

/// Reads little more than the headers of the file and of its contents.
std::variant<Refused, ExtraTitle, NotExtra> check_dump(const std::filesystem::path& path);

/// The extras of one game.
struct GameExtras {
    std::optional<ExtraTitle> update;
    std::optional<ExtraTitle> download_play;
    std::vector<ExtraTitle> dlc;
    std::vector<Refused> encrypted;
};

/// Adds an extra to the game's. Only the newest update is kept, and of equal ones the first. Of Download Play
/// programs the last is kept, and of add-on content all.
void attach_extra(GameExtras& extras, ExtraTitle extra);
void attach_extra(GameExtras& extras, Refused extra);

/// The encrypted updates and add-on content that the game has to do without: nothing else takes their place.
std::vector<Refused> missed_extras(const GameExtras& extras);

/// Finds the extras in the folder of a game's image, sorted by name. An image that is itself an extra has
/// none.
GameExtras find_extras_beside(const std::filesystem::path& image, u64 program_id);

} // namespace frontend
