// Looks names up in the host's folders as a card does, which ignores upper and lower case. The names of a
// folder are read once and kept until somebody else changes it, so that a title can make thousands of files.
// Each thread keeps its own.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

namespace core {

/// The entry that has this name, whatever the case of its ASCII letters; of several, the first in byte order.
std::optional<std::filesystem::path> find_in_any_case(const std::filesystem::path& folder,
                                                      std::string_view name);

/// Exists while we change one entry ourselves. The folder's other names then need not be read again.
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
