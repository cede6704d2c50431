// Where to damage an encoded machine state so that it matters. Most of its bytes are tables, and a changed
// length of a number would only shift all that follows.
#pragma once

#include <span>
#include <vector>

#include "base/types.h"

struct RecordPlace {
    size_t start = 0, size = 0;
};

/// Of each service, each thread, two voices and the other records of a sound state.
std::vector<RecordPlace> record_places(std::span<const u8> machine_state);

/// Puts another number in the place of the one that holds the byte.
void replace_number(std::vector<u8>& machine_state, size_t at, u64 number);
