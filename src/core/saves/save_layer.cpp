/*
 * Keeps changes sorted by name, so that what is in a folder stands together and can be listed or
 * erased as one stretch. Lookups see this layer alone. Adding another layer merges files page by
 * page and replaces other entries whole, but leaves `missing` and `written` as they are.
 */
#include "core/saves/save_layer.h"

#include "base/environment.h"
#include "base/text.h"

namespace core {

namespace {

using namespace save_change;

/// Adds the changes of `later` to `file`.
void add_file(File& file, const File& later) {
    // What lay past `later.kept` no longer counts. With 0x18000 bytes kept, the pages from 2 on
    // go, while page 1 stays unless `later` brings its own.
    file.pages.erase(file.pages.lower_bound(File::pages_in(later.kept)), file.pages.end());
    file.size = later.size;
    // If this file keeps 10 bytes and `later` keeps 50, bytes 10 to 50 must stay zeros and not
    // come from a lower layer.
    file.kept = std::min(file.kept, later.kept);
    for (const auto& [index, page] : later.pages) file.pages.insert_or_assign(index, page);
}

} // namespace

bool NameOrder::operator()(std::string_view a, std::string_view b) const {
    return base::on_windows ? base::unicode_lower(a) < base::unicode_lower(b) : a < b;
}

const SaveChange* SaveLayer::find(std::string_view name) const {
    const auto found = changes.find(name);
    return found == changes.end() ? nullptr : &found->second;
}

const File* SaveLayer::find_file(std::string_view name) const {
    const SaveChange* const change = find(name);
    return change ? std::get_if<File>(change) : nullptr;
}

bool SaveLayer::hides(std::string_view name) const {
    bool hidden = false;
    for_folders_above(name, [&](std::string_view folder) { hidden |= changes.contains(folder); });
    return hidden;
}

void SaveLayer::add_names_in(std::string_view folder, NameSet& names) const {
    const std::string start = std::string(folder) + '/';
    for (auto at = changes.lower_bound(start); at != changes.end(); ++at) {
        const std::string_view name = at->first;
        if (NameOrder()(start, name.substr(0, start.size()))) break;
        names.emplace(name.substr(start.size(), name.find('/', start.size()) - start.size()));
    }
}

SaveChange& SaveLayer::put(std::string_view name, SaveChange change) {
    // `name` must not point into a key of this layer, as that is erased before the name is used
    // again.
    erase_tree(changes, name);
    return changes.emplace(name, std::move(change)).first->second;
}

void SaveLayer::add(const SaveLayer& later) {
    // A folder comes before its entries, or putting it would erase those just added.
    for (const auto& [name, change] : later.changes) {
        const auto* const file = std::get_if<File>(&change);
        const auto here = changes.find(name);
        auto* const file_here = here == changes.end() ? nullptr : std::get_if<File>(&here->second);
        if (file && file_here)
            add_file(*file_here, *file);
        else
            put(name, change);
    }
}

void SaveLayer::note_written(std::string_view name, u64 start, u64 end) {
    ByteRanges& ranges = written[std::string(name)];
    // Ranges that the new one touches become a part of it.
    auto next = ranges.upper_bound(end);
    // With 0 to 10 and 20 to 30 noted, writing 10 to 20 leaves one range, 0 to 30.
    while (next != ranges.begin() && std::prev(next)->second >= start) {
        --next;
        start = std::min(start, next->first);
        end = std::max(end, next->second);
        next = ranges.erase(next);
    }
    ranges.emplace(start, end);
}

u64 SaveLayer::held() const {
    u64 size = 0;
    for (const auto& [name, change] : changes)
        if (const auto* file = std::get_if<File>(&change)) size += file->pages.size() * File::page_size;
    return size;
}

u64 SaveLayer::growth() const {
    u64 size = 0;
    // `kept` must not exceed `size`, or the difference would wrap around.
    for (const auto& [name, change] : changes)
        if (const auto* file = std::get_if<File>(&change)) size += file->size - file->kept;
    return size;
}

} // namespace core
