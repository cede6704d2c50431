// A title's whole save in memory, as the title sees and changes it. A copy is cheap: it shares each file with
// the original until one of them changes it.
//
// An entry's name is what its path has after that of the save's folder: "/d/a" for a file in the folder, ""
// for the folder itself, and `format_name` for a file beside it.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/files.h"

namespace core {

/// This file tells what the title formatted its save with.
inline constexpr std::string_view format_name = ".format";

/// Whether a title could have chosen it.
bool is_sound_name(std::string_view name);

/// Windows knows no two names that differ only in the case of their letters.
struct NameOrder {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};
template <class T> using ByName = std::map<std::string, T, NameOrder>;

/// What an entry looks like: the number of its kind, or the sum of a file's contents. A file whose contents
/// nobody has read could be any.
using Look = u64;
inline constexpr Look nothing_there = static_cast<Look>(base::EntryKind::none);
inline constexpr Look any_file = static_cast<Look>(base::EntryKind::file);

struct SavedEntry {
    struct Contents {
        std::vector<u8> bytes;
        /// Once this is set, the bytes never change.
        std::optional<Look> look;
    };

    Look look() const { return contents ? contents->look.value() : static_cast<Look>(kind); }
    void hold(std::vector<u8> bytes) { contents = std::make_shared<Contents>(Contents{std::move(bytes)}); }
    void seal();

    base::EntryKind kind{};
    /// Where a link leads in the save. Nothing if that lies outside, or is missing. Only players make links,
    /// and the title sees what they lead to.
    std::optional<std::string> target;
    /// What a file has. Null while the folder's own file counts, which is too large to be held in memory, or
    /// can't be read.
    std::shared_ptr<Contents> contents;
};

/// The end of each range by its start.
using ByteRanges = std::map<u64, u64>;
inline constexpr u64 to_the_end = UINT64_MAX;
inline const ByteRanges everything{{0, to_the_end}};

struct FolderEntry {
    std::string name;
    /// Not for a link to a folder.
    bool is_folder = false;
    u64 size = 0;
};

/// The path on the host of an entry of the save in `folder`.
std::filesystem::path path_of(const std::filesystem::path& folder, std::string_view name);

class TitleSave {
public:
    TitleSave() = default;
    explicit TitleSave(std::filesystem::path save) : folder(std::move(save)) {}

    /// `link` is a link without a target.
    base::EntryKind kind_of(std::string_view name) const;
    u64 size_of(std::string_view name) const;
    /// What is in a folder, in the order of names.
    base::Result<std::vector<FolderEntry>> list(std::string_view name) const;
    /// Gives how many bytes were read: none if the file cannot be read.
    size_t read(std::string_view name, u64 offset, std::span<u8> bytes) const;

    // These fail for what the disk would refuse later, so that the title hears of it in time.

    base::Result<void> write(std::string_view name, u64 offset, std::span<const u8> bytes);
    base::Result<void> resize(std::string_view name, u64 size);
    /// The file is all zeros, whatever was there.
    base::Result<void> make_file(std::string_view name, u64 size);
    /// The folder is empty, whatever was there. Missing folders above it are made as well.
    base::Result<void> make_folder(std::string_view name);
    /// Nothing may be at `to`.
    base::Result<void> rename(std::string_view from, std::string_view to);
    base::Result<void> remove(std::string_view name);

    /// The name of the entry to which `name` leads on the disk: that may ignore case.
    std::string name_on_disk(const std::string& name) const;
    /// Follows links. Null when there is nothing.
    const SavedEntry* find(std::string_view name) const;
    // These two give a link itself.
    const SavedEntry* entry_at(std::string_view name) const;
    Look look_at(std::string_view name) const;
    /// The size of all files but those that the folder alone has.
    u64 size_in_memory() const;
    /// The size of those files that the title has changed, and that have at least `least` bytes.
    u64 size_of_changed(u64 least) const;
    /// What the title changes from now on belongs to a new save.
    void begin_anew();

    ByName<SavedEntry> entries;
    /// What the title has changed since the save began, with the bytes that it has written of a file. A range
    /// ends at `to_the_end` if the title has also chosen where the file ends. The range of an entry that it
    /// has removed, or made anew in place of another, is everything.
    ByName<ByteRanges> changed;
    /// Files for which the disk had no room, and from which byte on. A file goes from here once the title has
    /// written it after all.
    ByName<u64> missing;

private:
    std::string follow(std::string_view name) const;

    // For names in which links have been followed.

    base::Result<void> require_place(const std::string& name) const;
    base::Result<void> require_change(const std::string& name, u64 offset, u64 new_size);
    base::Result<void> require_room_for(const std::string& name, u64 offset, u64 new_size);
    base::Result<void> hold(const std::string& name, SavedEntry& file) const;
    base::Result<std::vector<u8>*> bytes_to_change(const std::string& name, u64 start, u64 end, u64 new_size);

    std::filesystem::path folder;
    u64 size_at_first = 0;
};

} // namespace core
