// Who this console is to others: its id and its nickname. Settled once at start-up.
#pragma once

#include "frontend/settings/settings.h"

namespace frontend {

/// Gives a console without an id a random one and saves it. Then lets the environment replace the id and the
/// nickname, so that two copies on one computer can meet; that is not saved here.
void settle_identity(Settings& settings);

} // namespace frontend
