// Where to damage an encoded machine state so that it matters. Most of its bytes are tables, and a changed
// length of a number would only shift all that follows.
#pragma once

#include <span>
#include <vector>

#include "base/types.h"

struct RecordPlace {
    size_t start = 0, size = 0;
};

/// Where the records of an undamaged state lie: each service, each thread, two voices and the others.
std::vector<RecordPlace> record_places(std::span<const u8> machine_state);

/// Replaces the number to which the byte at `at` belongs.
void replace_number(std::vector<u8>& machine_state, size_t at, u64 number);
