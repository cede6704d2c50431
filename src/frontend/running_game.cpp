#include "frontend/running_game.h"

#include "core/system.h"

void SystemDeleter::operator()(System* system) const {
    delete system;
}

std::optional<u64> running_program_id(const std::optional<RunningGame>& game) {
    if (!game || !game->system->title.game) return std::nullopt;
    return game->system->kernel.program_id;
}
