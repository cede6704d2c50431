/*
 * Writes a layer as a plan followed by the raw bytes of its pages, and reads it back. Pages have
 * no lengths of their own in the bytes: reader and writer both go through the files by name and
 * their pages by number, and the length follows from the file's size. What was read is checked
 * against the rules for names, folders and sizes before the caller can rely on it.
 */
#include "core/saves/layer_bytes.h"

#include <algorithm>

#include "base/text.h"
#include "core/host_name.h"

namespace core {

namespace save_change {

// After reading, the pages are null pointers until `read_layer` fills them.
template <class A, Like<File> T> void fields(A& a, T& file) {
    a.u64(file.size);
    a.u64(file.kept);
    // Only the pages' numbers: their bytes all stand at the end.
    a.map(file.pages, base::as::u64, [](auto&, auto&) {});
}

} // namespace save_change

namespace {

using namespace save_change;

constexpr auto whole_layer = [](auto& a, auto& layer) {
    a.map(layer.changes, name_as_bytes, [](auto& b, auto& change) { b.tag(change); });
    a.map(layer.missing, name_as_bytes, base::as::u64);
};

// "/a/b" splits into an empty element, "a" and "b". A name without the leading slash fails at the
// first element.
bool is_sound_name(std::string_view name) {
    const auto elements = base::split(name, '/');
    return elements.front().empty() && std::all_of(elements.begin() + 1, elements.end(),
                                                   [](auto element) { return is_plain_host_name(element); });
}

bool is_sound_change(const SaveLayer& layer, std::string_view name, const SaveChange& change) {
    // Entries can only lie in folders. The save itself is a folder, and its format file is none.
    bool is_in_folders = true;
    // A folder above may be unchanged or new, but a removed one or a file cannot contain anything.
    for_folders_above(name, [&](std::string_view folder) {
        const SaveChange* const above = layer.find(folder);
        is_in_folders &= !above || std::holds_alternative<NewFolder>(*above);
    });
    const auto* const file = std::get_if<File>(&change);
    const bool is_folder = std::holds_alternative<NewFolder>(change);
    if (name.empty() || name == format_name)
        return is_folder == name.empty() && (!file || file->kept <= file->size);
    return is_in_folders && is_sound_name(name) && (!file || file->kept <= file->size);
}

} // namespace

// The spans point into the layer's pages, so the layer must outlive the result and stay unchanged.
LayerBytes bytes_of_layer(const SaveLayer& layer) {
    LayerBytes bytes{.plan = *base::encode_compact(layer, whole_layer)};
    for (const auto& [name, change] : layer.changes)
        if (const auto* file = std::get_if<File>(&change))
            for (const auto& [index, page] : file->pages) bytes.pages.emplace_back(*page);
    return bytes;
}

SaveLayer read_layer(base::CompactReader& reader) {
    SaveLayer layer;
    whole_layer(reader, layer);
    for (auto& [name, change] : layer.changes) {
        auto* const file = std::get_if<File>(&change);
        if (!file) continue;
        for (auto& [index, page] : file->pages) {
            reader.require(index < File::pages_in(file->size));
            const u64 length = reader.ok() ? file->length_of_page(index) : 0;
            // No more is allocated than the reader has left, so a huge size in damaged bytes fails
            // at the next line without using up memory.
            page = std::make_shared<std::vector<u8>>(std::min<u64>(length, reader.remaining()));
            reader.require(page->size() == length);
            reader.raw(*page);
        }
    }
    for (const auto& [name, change] : layer.changes) reader.require(is_sound_change(layer, name, change));
    return layer;
}

} // namespace core
