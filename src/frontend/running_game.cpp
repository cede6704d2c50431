/*
 * Picks a frame's input and starts the frame with it; `next_input` goes before `begin_frame`,
 * which raises the frame number, so the first frame replays number 0.
 */
#include "frontend/running_game.h"

namespace frontend {

core::PadInput next_input(RunningGame& game, const core::PadInput& players) {
    return game.replay ? replayed_input(*game.replay, game.frame_number) : players;
}

void begin_frame(RunningGame& game, const core::PadInput& input) {
    ++game.frame_number;
    if (game.recorder) game.recorder->record(input);
    set_input(*game.system, input);
}

std::optional<u64> running_program_id(const std::optional<RunningGame>& game) {
    return game ? program_id_of(*game->system) : std::nullopt;
}

} // namespace frontend
