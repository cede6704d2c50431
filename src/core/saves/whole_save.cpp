/*
 * Turns a save's folder into one layer, makes the changes of other layers to it, and compares the
 * results. Reading walks down from the save's folder, then takes the format file beside it, with
 * one running size for both. A change goes into a copy of the layer that is given. Both ways to
 * get a save leave each file with all of its pages, and the comparison relies on that.
 */
#include "core/saves/whole_save.h"

#include <algorithm>

#include "base/files.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/host_name.h"

namespace core {

namespace {

using namespace save_change;
using base::EntryKind;
using Path = std::filesystem::path;

// In bytes, for all files together: a save of exactly 16777216 still passes.
constexpr u64 max_size = 16 << 20;

base::Result<SaveChange> read_file(const Path& path) {
    const auto size = base::size_of_file(path);
    TRY(size);
    const auto opened = base::open_file(path, "rb");
    TRY(opened);
    File file{.size = *size};
    for (u64 index = 0; index < File::pages_in(file.size); ++index) {
        auto page = std::make_shared<std::vector<u8>>(file.length_of_page(index));
        const size_t count = std::fread(page->data(), 1, page->size(), opened->get());
        // A file that has shrunk since its size was taken ends here too. Otherwise the zeros that
        // the page was made with would pass for its contents.
        if (count != page->size())
            return base::fail("{} cannot be read", base::path_to_text(path.filename()));
        file.pages[index] = std::move(page);
    }
    return SaveChange(std::move(file));
}

struct SaveReader {
    base::Result<void> read(const std::string& name) {
        const Path path = Path(save) += base::text_to_path(name);
        // Counted before the file is read, so the one that crosses the limit is never loaded. The
        // sum never falls, so later calls return early as well, and read_whole_save gives null.
        size += base::is_file(path) ? base::size_of_file(path).value_or(0) : 0;
        if (size > max_size) return {};
        auto entry = read_save_entry(save, name);
        TRY(entry);
        if (!*entry) return {};
        const bool is_folder = std::holds_alternative<NewFolder>(**entry);
        whole.changes.emplace(name, std::move(**entry));
        if (!is_folder) return {};
        const auto entries = base::list_folder(path);
        TRY(entries);
        for (const Path& each : *entries) {
            const std::string inside = base::path_to_text(each.filename());
            // The test that is_sound_name makes of each element: what no title could have named is
            // left out, with all that is in it.
            if (!is_plain_host_name(inside)) continue;
            // A file that we may not read belongs to another user, and not to the title.
            const auto found = read(name + '/' + inside);
            if (!found && !base::is_access_denied(found.error())) return found;
        }
        return {};
    }

    const Path& save;
    SaveLayer whole = {};
    u64 size = 0;
};

/// Adds the pages of zeros, which a layer leaves out and a whole save has.
void add_zeros(File& file) {
    // Full pages of zeros share this one, so a page's bytes must not be changed in place. A
    // shorter last page gets its own.
    static const auto zeros = std::make_shared<std::vector<u8>>(File::page_size);
    file.kept = 0;
    for (u64 index = 0; index < File::pages_in(file.size); ++index) {
        const u64 length = file.length_of_page(index);
        if (!file.pages.contains(index))
            file.pages[index] = length == zeros->size() ? zeros : std::make_shared<std::vector<u8>>(length);
    }
}

} // namespace

bool lies_behind_link(const Path& save, std::string_view name) {
    bool is_behind = false;
    for_folders_above(name, [&](std::string_view folder) {
        if (!folder.empty()) is_behind |= base::is_link(Path(save) += base::text_to_path(folder));
    });
    return is_behind;
}

base::Result<std::optional<SaveChange>> read_save_entry(const Path& save, std::string_view name) {
    if (lies_behind_link(save, name)) return {std::nullopt};
    const Path path = Path(save) += base::text_to_path(name);
    const EntryKind kind = base::kind_of_entry(path);
    // The save's folder itself may be a link.
    if (kind == EntryKind::folder || (name.empty() && base::is_folder(path)))
        return {SaveChange(NewFolder())};
    if (kind != EntryKind::file) return {std::nullopt};
    auto file = read_file(path);
    TRY(file);
    return {std::move(*file)};
}

base::Result<WholeSave> read_whole_save(const Path& save) {
    SaveReader reader{save};
    TRY(reader.read(""));
    TRY(reader.read(std::string(format_name)));
    return reader.size > max_size ? nullptr : std::make_shared<const SaveLayer>(std::move(reader.whole));
}

WholeSave changed_save(const WholeSave& save, const SaveLayer& change) {
    if (!save) return nullptr;
    SaveLayer changed = *save;
    changed.add(change);
    // Nothing lies under a whole save, so a removal has nothing left to hide.
    std::erase_if(changed.changes,
                  [](const auto& entry) { return std::holds_alternative<Removed>(entry.second); });
    u64 size = 0;
    for (auto& [name, entry] : changed.changes) {
        const auto* const file = std::get_if<File>(&entry);
        size += file ? file->size : 0;
    }
    // This has to come before add_zeros, which would otherwise make an entry for every page of a
    // huge file that has few pages of its own.
    if (size > max_size) return nullptr;
    for (auto& [name, entry] : changed.changes)
        if (auto* const file = std::get_if<File>(&entry)) add_zeros(*file);
    return std::make_shared<const SaveLayer>(std::move(changed));
}

bool are_same(const SaveChange* entry, const SaveChange* other) {
    if (!entry || !other) return entry == other;
    const auto *const file = std::get_if<File>(entry), *const other_file = std::get_if<File>(other);
    if (!file || !other_file) return entry->index() == other->index();
    // The pages' numbers need no look: files of equal size with all their pages have the same
    // ones. Pages that both saves share are equal without a look at their bytes.
    return file->size == other_file->size &&
           std::ranges::equal(file->pages, other_file->pages, [](const auto& page, const auto& other_page) {
               return page.second == other_page.second || *page.second == *other_page.second;
           });
}

bool are_same(const SaveLayer& save, const SaveLayer& other) {
    return std::ranges::equal(save.changes, other.changes, [](const auto& entry, const auto& other_entry) {
        return entry.first == other_entry.first && are_same(&entry.second, &other_entry.second);
    });
}

} // namespace core
