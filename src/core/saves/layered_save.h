// A save as its title sees it, in layers: on top the changes that the title has begun, below them those that
// it has committed and the folder may not have yet, and at the bottom the folder. Only the console's thread
// uses it.
//
// Entries have names as in save_layer.h. Links that the player has put into the folder count as what they
// lead to, unless they lead out of the folder.
#pragma once

#include <filesystem>
#include <span>

#include "base/files.h"
#include "core/saves/save_layer.h"

namespace core {

struct FolderEntry {
    std::string name;
    /// Never `none`.
    base::EntryKind kind{};
    u64 size = 0;
};

class LayeredSave {
public:
    explicit LayeredSave(std::filesystem::path save) : folder(std::move(save)) {}

    /// Gives `link` only for a link that leads out of the save, or nowhere.
    base::EntryKind kind_of(std::string_view name) const;
    u64 size_of(std::string_view name) const;
    /// In the order of their names.
    base::Result<std::vector<FolderEntry>> list(std::string_view name) const;
    /// Gives how many bytes were read: none if the file cannot be read.
    size_t read(std::string_view name, u64 offset, std::span<u8> bytes) const;

    // These change `begun` alone. They fail if the disk has no room for the change or would refuse it, so
    // that the title hears of that in time.

    base::Result<void> write(std::string_view name, u64 offset, std::span<const u8> bytes);
    base::Result<void> resize(std::string_view name, u64 size);
    /// The file is all zeros, whatever was there.
    base::Result<void> make_file(std::string_view name, u64 size);
    /// The folder is empty, whatever was there. Folders above it are made too if they are missing.
    base::Result<void> make_folder(std::string_view name);
    /// Nothing may be at `to`.
    base::Result<void> rename(std::string_view from, std::string_view to);
    base::Result<void> remove(std::string_view name);

    /// Replaces `begun` with what the title had begun when a state was saved. These changes are made again to
    /// the save as it is now: it loses only bytes that the title had written over by then, and entries that
    /// it had removed. Changes that cannot be made are left out.
    void go_on_with(const SaveLayer& former);

    SaveLayer begun;
    /// The latest first.
    std::vector<std::shared_ptr<const SaveLayer>> committed;
    /// What the title has read or saved.
    mutable NameSet used;

private:
    using Path = std::filesystem::path;
    using File = save_change::File;

    Path path_of(std::string_view name) const;
    const SaveLayer* layer(size_t depth) const;
    bool shows_folder(std::string_view name) const;
    std::string follow(std::string name) const;
    std::string follow_folders(std::string_view name) const;

    // The names that these take must have no links in them.

    base::EntryKind kind_at(const std::string& name) const;
    u64 size_at(const std::string& name, size_t depth = 0) const;
    bool read_from(size_t depth, const std::string& name, u64 offset, std::span<u8> bytes) const;
    base::Result<void> make_room(const std::string& name, u64 offset, u64 more, std::optional<u64> growth);
    base::Result<void> require_place(const std::string& name) const;
    base::Result<void> require_access(const std::string& name) const;
    base::Result<File*> changed_file(const std::string& name);
    base::Result<void> hold_page(const std::string& name, File& file, u64 index) const;
    base::Result<void> hold_all_pages(const std::string& name, File& file) const;
    base::Result<void> set_size(const std::string& name, u64 size);
    base::Result<void> copy(const std::string& from, const std::string& to);
    base::Result<void> redo(const std::string& name, const SaveChange& change, const ByteRanges& written);
    base::Result<void> redo_file(const std::string& name, const File& former, const ByteRanges& written);

    const Path folder;
};

} // namespace core
