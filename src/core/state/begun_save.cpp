#include "core/state/begun_save.h"

#include <algorithm>

#include "base/text.h"
#include "core/saves/layer_bytes.h"

namespace core {

namespace {

/// The layer follows, each of its bytes as a character.
constexpr std::string_view entry_start = "save ";

} // namespace

void save_begun_save(const SaveLayer& begun, std::vector<SavedCheatValues>& values) {
    if (begun.changes.empty()) return;
    auto [bytes, pages] = bytes_of_layer(begun);
    for (const auto page : pages) bytes.insert(bytes.end(), page.begin(), page.end());
    values.push_back(
        {.name = std::string(entry_start) += base::to_utf8(std::u32string(bytes.begin(), bytes.end()))});
}

base::Result<SaveLayer> begun_save_in(const std::vector<SavedCheatValues>& values) {
    const auto found = std::ranges::find_if(
        values, [](const SavedCheatValues& entry) { return entry.name.starts_with(entry_start); });
    if (found == values.end()) return SaveLayer();
    const std::u32string characters =
        base::to_code_points(std::string_view(found->name).substr(entry_start.size()));
    const std::vector<u8> bytes(characters.begin(), characters.end());
    constexpr size_t max_memory = 256 << 20;
    base::CompactReader reader(bytes, max_memory);
    SaveLayer layer = read_layer(reader);
    TRY(reader.finish());
    return layer;
}

} // namespace core
