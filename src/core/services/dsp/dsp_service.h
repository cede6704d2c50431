// The sound processor's service.
#pragma once

struct DspState {
    /// The title has started it: from then on no round of the periodic services may be skipped.
    bool running = false;
};
