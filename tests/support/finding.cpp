/*
 * Describes a failed search by at most the last 40 texts, with dots in front when earlier ones
 * were left out.
 */
#include "support/finding.h"

#include <fmt/ranges.h>

Finding not_found_among(std::span<const std::string> all) {
    constexpr size_t enough = 40;
    const auto last = all.last(std::min(all.size(), enough));
    return {false, fmt::format("{}{}", last.size() < all.size() ? "... " : "", last)};
}
