// Where to damage an encoded machine state so that it matters. Most of its bytes are tables, and a changed
// length of a number would only shift all that follows.
#pragma once

#include <span>
#include <vector>

#include "base/types.h"

struct RecordPlace {
    size_t start = 0, size = 0;
    /// Where the record's length stands, if it has one.
    std::optional<size_t> length_at;
};

/// Where the records of an undamaged state lie: each service, each thread, two voices, the others and the
/// named facts.
std::vector<RecordPlace> record_places(std::span<const u8> machine_state);

/// Replaces the number to which the byte at `at` belongs.
void replace_number(std::vector<u8>& machine_state, size_t at, u64 number);

/// After a change to the record by which the state has grown: its length tells that.
void mend_length(std::vector<u8>& machine_state, const RecordPlace& record, size_t growth);
