#include "frontend/running_game.h"

namespace frontend {

std::optional<u64> running_program_id(const std::optional<RunningGame>& game) {
    return game ? program_id_of(*game->system) : std::nullopt;
}

} // namespace frontend
