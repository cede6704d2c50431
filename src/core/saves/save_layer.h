// A layer holds changes to a save. It lies over the save's folder, or over an older layer. There are three
// kinds of changes, and each means the same whether a layer is read through, added to another one or written
// into the folder.
//
// The name of an entry is what follows the path of the save's folder: "/d/a" for an entry in the folder, ""
// for the folder itself, and `format_name` for the file beside it.
#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/types.h"

namespace core {

/// The name of the file that tells how the title has formatted its save.
inline constexpr std::string_view format_name = ".format";

/// On Windows, names that differ only in the case of their letters are the same.
struct NameOrder {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

using NameSet = std::set<std::string, NameOrder>;

namespace save_change {

/// The entry is gone, with all that was in it.
struct Removed {};

/// An empty folder, whatever lower layers have there.
struct NewFolder {};

/// A file that has changed. Only its changed pages are held, as it may be large.
struct File {
    static constexpr u64 page_size = 0x10000;
    /// Committed layers share their pages, which never change from then on.
    using Page = std::shared_ptr<std::vector<u8>>;

    static u64 pages_in(u64 size) { return size / page_size + (size % page_size != 0); }
    u64 length_of_page(u64 index) const { return std::min(page_size, size - index * page_size); }

    u64 size = 0;
    /// What is in none of `pages` is as in the layer below up to here, and zeros from here on.
    u64 kept = 0;
    /// The changed pages by their numbers. Only the last page of the file can be shorter than `page_size`. A
    /// page whose length has changed is always here.
    std::map<u64, Page> pages;
};

} // namespace save_change

using SaveChange = std::variant<save_change::Removed, save_change::NewFolder, save_change::File>;

/// The end of each range by its start. No two ranges touch.
using ByteRanges = std::map<u64, u64>;
inline constexpr u64 to_the_end = UINT64_MAX;

struct SaveLayer {
    /// Null if this layer does not change the entry itself. Then the layer below counts, unless this one
    /// `hides` it.
    const SaveChange* find(std::string_view name) const;
    const save_change::File* find_file(std::string_view name) const;
    /// Whether this layer removes or replaces a folder that has `name` in it. Then nothing that lower layers
    /// have there counts.
    bool hides(std::string_view name) const;
    /// Adds the names of all entries directly in `folder` that have changed, or in which something has.
    void add_names_in(std::string_view folder, NameSet& names) const;

    /// Replaces all that the layer has of the entry and of what is in it.
    SaveChange& put(std::string_view name, SaveChange change);
    /// Lays `later` over this one.
    void add(const SaveLayer& later);

    void note_written(std::string_view name, u64 start, u64 end);

    /// How many bytes of files the layer holds in memory.
    u64 held() const;
    /// By how much its files are longer than what they keep of the layer below. A whole save keeps nothing,
    /// so that is its size.
    u64 growth() const;

    std::map<std::string, SaveChange, NameOrder> changes;
    /// Files that the disk had no room for, each with the place from which on bytes are missing. A file is
    /// taken out once the title has written there again.
    std::map<std::string, u64, NameOrder> missing;
    /// The parts of each file that the title has written itself; its pages also hold what was there before. A
    /// range goes `to_the_end` where the title has cut the file off. An entry that the title has removed
    /// counts as written from start to end, even if there is a new one in its place.
    std::map<std::string, ByteRanges, NameOrder> written;
};

void erase_below(auto& by_name, std::string_view folder) {
    // The character after '/' is '0'.
    by_name.erase(by_name.lower_bound(std::string(folder) + '/'),
                  by_name.lower_bound(std::string(folder) + '0'));
}

/// Erases the entry and all that is in it.
void erase_tree(auto& by_name, std::string_view name) {
    erase_below(by_name, name);
    by_name.erase(std::string(name));
}

/// Calls `use` with the names of the folders above an entry, the save's own first.
void for_folders_above(std::string_view name, auto use) {
    if (!name.starts_with('/')) return;
    for (size_t end = 0; end != name.npos; end = name.find('/', end + 1)) use(name.substr(0, end));
}

} // namespace core
