#include "core/saves/write_layer.h"

#include <algorithm>

#include "base/files.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/saves/whole_save.h"

namespace core {

namespace {

using namespace save_change;
using base::EntryKind;
using Path = std::filesystem::path;

/// Windows does not remove a read-only file. Other systems only ask who may change its folder.
base::Result<void> remove_tree(const Path& path) {
    auto removed = base::remove_tree(path);
    if (removed || !base::is_access_denied(removed.error())) return removed;
    std::error_code kept;
    std::filesystem::permissions(path, std::filesystem::perms::owner_write,
                                 std::filesystem::perm_options::add, kept);
    return base::remove_tree(path);
}

struct LayerWriter {
    base::Result<void> operator()(Removed) const { return remove_tree(path); }

    /// Leaves what the layer also has in the folder: that comes later, and is changed in place.
    base::Result<void> operator()(NewFolder) const {
        // The save's folder itself may be a link.
        const bool is_there =
            name.empty() ? base::is_folder(path) : base::kind_of_entry(path) == EntryKind::folder;
        if (!is_there) TRY(remove_tree(path));
        TRY(base::create_folders(path));
        const auto entries = base::list_folder(path);
        TRY(entries);
        for (const Path& entry : *entries)
            if (!layer.find(name + '/' + base::path_to_text(entry.filename()))) TRY(remove_tree(entry));
        return {};
    }

    base::Result<void> operator()(const File& file) const {
        // A second name of the file (a hard link) is somebody's backup, which must stay as it is.
        std::error_code unknown;
        const bool has_other_name = std::filesystem::hard_link_count(path, unknown) > 1 && !unknown;
        const bool is_replaced = file.kept == 0 && (has_other_name || !base::require_write_access(path));
        if (base::kind_of_entry(path) != EntryKind::file || is_replaced) {
            TRY(remove_tree(path));
            TRY(base::create_folders(path.parent_path()));
            TRY(base::write_file(path, ""));
        }
        // A file is changed in place, at its old size if possible: that is the least work for the disk, and
        // the least that a power cut can harm. Where the layer leaves out pages of zeros, the old contents
        // have to be cut off first.
        const auto new_pages =
            std::distance(file.pages.lower_bound(File::pages_in(file.kept)), file.pages.end());
        const bool has_gaps =
            File::pages_in(file.size) - File::pages_in(file.kept) > static_cast<u64>(new_pages);
        if (has_gaps && base::size_of_file(path).value_or(0) > file.kept)
            TRY(base::set_file_size(path, file.kept));
        if (base::size_of_file(path).value_or(0) != file.size) TRY(base::set_file_size(path, file.size));

        auto opened = base::open_file(path, "r+b");
        TRY(opened);
        for (const auto& [index, page] : file.pages)
            if (!base::seek_file(opened->get(), index * File::page_size) ||
                std::fwrite(page->data(), 1, page->size(), opened->get()) != page->size())
                return base::last_c_library_error();
        if (std::fflush(opened->get()) != 0) return base::last_c_library_error();
        return base::write_to_disk(opened->get());
    }

    const SaveLayer& layer;
    const std::string& name;
    const Path path;
};

} // namespace

base::Result<void> write_layer(const SaveLayer& layer, const Path& save) {
    // The saves may have been on a stick that was pulled: whatever is made now would lie in its mount point,
    // and be lost.
    if (!base::is_folder(save.parent_path())) return base::fail("the folder of the saves has gone");
    std::set<Path> folders;
    for (const auto& [name, change] : layer.changes) {
        const Path path = Path(save) += base::text_to_path(name);
        if (lies_behind_link(save, name))
            return base::fail("{} lies behind a link now", base::path_to_text(path));
        if (const auto written = std::visit(LayerWriter{layer, name, path}, change); !written)
            return base::fail("{} cannot be changed: {}", base::path_to_text(path), written.error());
        folders.insert(path.parent_path());
        if (std::holds_alternative<NewFolder>(change)) folders.insert(path);
    }
    for (const Path& folder : folders)
        if (base::is_folder(folder)) TRY(base::write_to_disk(folder));
    return {};
}

} // namespace core
