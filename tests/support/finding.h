// Whether a text was found, for a check that tells what there was instead (`printed_values.h`).
#pragma once

#include <span>
#include <string>

struct Finding {
    bool found = false;
    std::string instead;

    operator bool() const { return found; }
};

/// Tells of the last few of `all`.
Finding not_found_among(std::span<const std::string> all);
