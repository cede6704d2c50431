/*
 * Finds a path's place within a folder by following the links of both and comparing them part by
 * part, so `/a/bc` is not inside `/a/b`.
 */
#include "base/links.h"

#include <algorithm>

#include "base/files_system.h"

namespace base {

std::optional<std::filesystem::path> place_in(const std::filesystem::path& folder,
                                              const std::filesystem::path& path) {
    const auto end = follow_links(path), root = follow_links(folder);
    if (!end || !root) return std::nullopt;
    const auto [in_root, in_end] = std::ranges::mismatch(*root, *end);
    if (in_root != root->end()) return std::nullopt;
    std::filesystem::path way;
    // Stays empty if both lead to the same place.
    for (auto part = in_end; part != end->end(); ++part) way /= *part;
    return way;
}

} // namespace base
