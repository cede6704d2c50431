#include "frontend/running_game.h"

#include "core/system.h"

void SystemDeleter::operator()(System* system) const {
    delete system;
}
