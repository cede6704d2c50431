// What has changed in a save, as a value that lies over the save's folder or over an older layer. Reading
// through a layer, adding one to another and writing one into the folder follow the same three rules, one for
// each kind of change.
//
// An entry's name is what follows the path of the save's folder: "/d/a" for one in it, "" for the folder
// itself, and `format_name` for the file beside it.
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

/// Of the file that tells what the title formatted its save with.
inline constexpr std::string_view format_name = ".format";

/// Windows knows no two names that differ only in the case of their letters.
struct NameOrder {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

using NameSet = std::set<std::string, NameOrder>;

namespace save_change {

/// With all that was in it.
struct Removed {};

/// Nothing below shows through it.
struct NewFolder {};

/// A file changes in pages, so that little of a large one is held.
struct File {
    static constexpr u64 page_size = 0x10000;
    /// Shared among layers that were committed, and then never changed.
    using Page = std::shared_ptr<std::vector<u8>>;

    static u64 pages_in(u64 size) { return size / page_size + (size % page_size != 0); }
    u64 length_of_page(u64 index) const { return std::min(page_size, size - index * page_size); }

    u64 size = 0;
    /// Where it has no page of its own, the file is as below up to here, and zeros from here on.
    u64 kept = 0;
    /// By their numbers, each as long as it is in the file. One whose length has changed is always here.
    std::map<u64, Page> pages;
};

} // namespace save_change

using SaveChange = std::variant<save_change::Removed, save_change::NewFolder, save_change::File>;

/// Where each ends, by its start. No two touch.
using ByteRanges = std::map<u64, u64>;
inline constexpr u64 to_the_end = UINT64_MAX;

struct SaveLayer {
    /// Null when what is below counts, unless this layer `hides` it.
    const SaveChange* find(std::string_view name) const;
    const save_change::File* find_file(std::string_view name) const;
    /// Whether nothing below shows at `name` because of a folder above it.
    bool hides(std::string_view name) const;
    /// The names directly in a folder that have changed, or in which something has.
    void add_names_in(std::string_view folder, NameSet& names) const;

    /// In place of all that it knew of the entry and what is in it.
    SaveChange& put(std::string_view name, SaveChange change);
    /// Lays `later` over this one.
    void add(const SaveLayer& later);

    void note_written(std::string_view name, u64 start, u64 end);

    /// How many bytes it holds.
    u64 held() const;
    /// How much longer files are than what they keep. A whole save keeps nothing, so that is its size.
    u64 growth() const;

    std::map<std::string, SaveChange, NameOrder> changes;
    /// What has found no room on the disk, and from where on, unless the title has written there again.
    std::map<std::string, u64, NameOrder> missing;
    /// What of a file the title has written itself, as pages also hold what was there before. `to_the_end`
    /// when it has made the file end anew. An entry that it has removed is all of it written, also if there
    /// is a new one.
    std::map<std::string, ByteRanges, NameOrder> written;
};

void erase_below(auto& by_name, std::string_view folder) {
    // '0' follows '/'.
    by_name.erase(by_name.lower_bound(std::string(folder) + '/'),
                  by_name.lower_bound(std::string(folder) + '0'));
}

/// Leaves neither the entry nor what is in it.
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
