#include "core/state/begun_save.h"

#include <algorithm>

#include "base/compact.h"
#include "base/text.h"
#include "base/zeroed_memory.h"
#include "core/saves/layer_bytes.h"

namespace core {

namespace {

/// The layer follows, and what of it the title has written. Each of their bytes stands there as a character.
constexpr std::string_view entry_start = "save ";

constexpr auto written_ranges = [](auto& a, auto& written) {
    a.map(written, name_as_bytes, [](auto& b, auto& ranges) { b.map(ranges, base::as::u64, base::as::u64); });
};

/// Without a branch, as no processor foresees them in packed data.
void append_as_characters(std::string& text, std::span<const u8> bytes) {
    const size_t start = text.size();
    text.resize(start + 2 * bytes.size());
    char* next = &text[start];
    for (const u8 byte : bytes) {
        const u8 is_long = byte >> 7;
        next[0] = static_cast<char>(0xC0 | byte >> 6);
        next[is_long] = static_cast<char>(byte & ~(is_long << 6));
        next += 1 + is_long;
    }
    text.resize(next - text.data());
}

/// The text is UTF-8, but may have characters that stand for no byte.
std::vector<u8> bytes_in(std::string_view text) {
    std::vector<u8> bytes(text.size());
    u8* next = bytes.data();
    u8 before = 0;
    for (const u8 character : base::bytes_of(text)) {
        // Behind a lead, the six bits of this one follow the lead's last two.
        const u8 is_follower = character >> 7;
        *next = static_cast<u8>((character & ~(is_follower << 7)) | (before << 6 & -is_follower));
        next += character < 0xC0;
        before = character;
    }
    bytes.resize(next - bytes.data());
    return bytes;
}

/// For an older state, which does not tell: all that the layer holds, and has removed.
void note_all_written(SaveLayer& layer) {
    for (const auto& [name, change] : layer.changes) {
        if (std::holds_alternative<save_change::Removed>(change)) layer.note_written(name, 0, to_the_end);
        const auto* const file = std::get_if<save_change::File>(&change);
        if (!file) continue;
        for (const auto& [index, page] : file->pages)
            layer.note_written(name, index * file->page_size, index * file->page_size + page->size());
    }
}

} // namespace

void save_begun_save(const SaveLayer& begun, std::vector<SavedCheatValues>& values) {
    if (begun.changes.empty()) return;
    const auto [plan, pages] = bytes_of_layer(begun);
    const std::vector<u8> written = *base::encode_compact(begun.written, written_ranges);
    std::string entry(entry_start);
    entry.reserve(entry.size() + 2 * (plan.size() + begun.held() + written.size()));
    base::prefer_large_pages({reinterpret_cast<u8*>(entry.data()), entry.capacity()});
    append_as_characters(entry, plan);
    for (const auto page : pages) append_as_characters(entry, page);
    append_as_characters(entry, written);
    values.push_back({.name = std::move(entry)});
}

base::Result<SaveLayer> begun_save_in(const std::vector<SavedCheatValues>& values) {
    const auto found = std::ranges::find_if(
        values, [](const SavedCheatValues& entry) { return entry.name.starts_with(entry_start); });
    if (found == values.end()) return SaveLayer();
    const std::vector<u8> bytes = bytes_in(std::string_view(found->name).substr(entry_start.size()));
    constexpr size_t max_memory = 256 << 20;
    base::CompactReader reader(bytes, max_memory);
    SaveLayer layer = read_layer(reader);
    if (reader.remaining() != 0)
        written_ranges(reader, layer.written);
    else
        note_all_written(layer);
    TRY(reader.finish());
    return layer;
}

} // namespace core
