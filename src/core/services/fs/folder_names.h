// Looks names up in the host's folders as a card does, which does not mind upper and lower case. The names of
// a folder are read once and kept until somebody else changes it, so that a title can make thousands of
// files. They belong to the thread that asks.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

namespace core {

/// The entry that has the name but for the case of ASCII letters; the first in byte order.
std::optional<std::filesystem::path> find_in_any_case(const std::filesystem::path& folder,
                                                      std::string_view name);

/// Stands around a change of ours to one entry, which leaves the folder's other names known.
class OwnChange {
public:
    explicit OwnChange(const std::filesystem::path& entry);
    OwnChange(const OwnChange&) = delete;
    ~OwnChange();

private:
    std::filesystem::path entry;
    bool was_known;
};

} // namespace core
