// Helps to damage an encoded machine state where it matters. Most of its bytes are tables, so tests aim at
// single records.
#pragma once

#include <span>
#include <vector>

#include "base/types.h"

struct RecordPlace {
    size_t start = 0, size = 0;
    /// Where the record's length is saved, if it is.
    std::optional<size_t> length_at;
};

/// Where the records of an undamaged state lie: each service, each thread, two voices, the remaining records
/// and the named facts.
std::vector<RecordPlace> record_places(std::span<const u8> machine_state);

/// Replaces the number to which the byte at `at` belongs.
void replace_number(std::vector<u8>& machine_state, size_t at, u64 number);

/// Corrects the record's saved length after a change that made the record grow.
void mend_length(std::vector<u8>& machine_state, const RecordPlace& record, size_t growth);
