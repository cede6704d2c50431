// What a saved state says of other consoles is checked, not believed: its network may be long over.
#pragma once

#include <vector>

#include "core/services/wireless/dlp.h"
#include "core/services/wireless/uds.h"

namespace core {

/// Whom the console played with before a state replaced it.
struct FormerNetwork {
    UdsState uds;
    std::vector<DlpGuestRecord> guests;
};

FormerNetwork former_network(const System& system);

/// Called after the load. Consoles that the loaded network lacks are told goodbye, and a network that this
/// console was not in just before ends, as if its host had left.
void settle_loaded_network(System& system, const FormerNetwork& before);

} // namespace core
