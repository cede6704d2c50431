// One instant of the console's sound, as the DSP hands it to the front end.
#pragma once

#include "base/types.h"

struct StereoSample {
    i16 left = 0, right = 0;

    bool operator==(const StereoSample&) const = default;
};
