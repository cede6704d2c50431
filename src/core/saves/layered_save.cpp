/*
 * Shows a save as a stack: the changes in `begun`, then the committed layers, then the folder on
 * the disk. A question goes down from the top until a layer knows the name or hides it. Changes go
 * into `begun` alone and leave the folder untouched. A changing call first resolves links, then
 * checks what the disk would allow, and at last notes the written range and puts the change.
 * `go_on_with` replays the changes of a former layer through the same calls.
 */
#include "core/saves/layered_save.h"

#include <algorithm>
#include <utility>

#include "base/links.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/saves/disk_name.h"
#include "core/saves/disk_room.h"
#include "fs/region.h"

namespace core {

namespace {

using namespace save_change;
using base::EntryKind;

constexpr u64 page_size = File::page_size;

/// How many bytes of changes are held in memory at most. No console's save has a tenth of that.
constexpr u64 max_held = 1 << 30;

// The kinds stand in the order of the alternatives in `SaveChange`. A link is not among them,
// since links are found only in the folder.
EntryKind kind_of_change(const SaveChange& change) {
    constexpr EntryKind kinds[] = {EntryKind::none, EntryKind::folder, EntryKind::file};
    return kinds[change.index()];
}

base::Error refusal(std::errc reason) {
    return base::reason_of(std::make_error_code(reason));
}

} // namespace

std::filesystem::path LayeredSave::path_of(std::string_view name) const {
    return Path(folder) += base::text_to_path(name);
}

/// The layers from the top down. Null stands for the folder, which lies below the last.
const SaveLayer* LayeredSave::layer(size_t depth) const {
    // With two committed layers, depth 0 is `begun`, 1 and 2 are the committed ones from the
    // newest on, and 3 gives null.
    if (depth == 0) return &begun;
    return depth <= committed.size() ? committed[depth - 1].get() : nullptr;
}

// True if no layer has a say on the name, so that the disk's own entry is what the title sees.
bool LayeredSave::shows_folder(std::string_view name) const {
    for (size_t depth = 0; const SaveLayer* const at = layer(depth); ++depth)
        if (at->find(name) || at->hides(name)) return false;
    return true;
}

/// Replaces the links in `name` with what they lead to, as long as that is in the save.
std::string LayeredSave::follow(std::string name) const {
    // If "/a" leads to "/c", then "/a/b" becomes "/c/b", and the search goes on behind "/c". Each
    // round uses up one element of the rest, so links in a circle cannot keep it going. A link
    // that leads out of the save ends the search and stays in the name.
    for (size_t end = 0; name.starts_with('/') && end < name.size();) {
        end = std::min(name.find('/', end + 1), name.size());
        const std::string entry = name.substr(0, end);
        if (!shows_folder(entry) || !base::is_link(path_of(entry))) continue;
        const auto place = base::place_in(folder, path_of(entry));
        if (!place) break;
        const std::string target = place->empty() ? "" : '/' + base::path_to_text(place->generic_string());
        name.replace(0, end, target);
        end = target.size();
    }
    return name;
}

/// As `follow`, but a link that is the last element stays.
std::string LayeredSave::follow_folders(std::string_view name) const {
    const size_t last = std::min(name.rfind('/'), name.size());
    return follow(std::string(name.substr(0, last))) += name.substr(last);
}

EntryKind LayeredSave::kind_of(std::string_view name) const {
    return kind_at(follow(std::string(name)));
}

EntryKind LayeredSave::kind_at(const std::string& name) const {
    for (size_t depth = 0; const SaveLayer* const at = layer(depth); ++depth) {
        // The layer's own entry is asked for before `hides`, because a folder that was replaced
        // can have new entries in it.
        if (const SaveChange* change = at->find(name)) return kind_of_change(*change);
        if (at->hides(name)) return EntryKind::none;
    }
    // The save's folder itself may be a link.
    if (name.empty()) return base::is_folder(folder) ? EntryKind::folder : EntryKind::none;
    return base::kind_of_entry(path_of(name));
}

u64 LayeredSave::size_of(std::string_view name) const {
    return size_at(follow(std::string(name)));
}

u64 LayeredSave::size_at(const std::string& name, size_t depth) const {
    for (; const SaveLayer* const at = layer(depth); ++depth) {
        if (const File* file = at->find_file(name)) return file->size;
        if (at->find(name) || at->hides(name)) return 0;
    }
    return base::size_of_file(path_of(name)).value_or(0);
}

base::Result<std::vector<FolderEntry>> LayeredSave::list(std::string_view folder_name) const {
    const std::string name = follow(std::string(folder_name));
    NameSet names;
    // This gathers names from every layer, even those that a higher one has removed. `kind_of`
    // sorts these out below.
    for (size_t depth = 0; const SaveLayer* const at = layer(depth); ++depth) at->add_names_in(name, names);
    if (shows_folder(name)) {
        const auto entries = base::list_folder(path_of(name));
        TRY(entries);
        for (const Path& entry : *entries) names.insert(base::path_to_text(entry.filename()));
    }

    std::vector<FolderEntry> list;
    for (const std::string& each : names) {
        const std::string entry = name + '/' + each;
        const EntryKind kind = kind_of(entry);
        // A link that is still one after following leads out of the save or nowhere, so the title
        // does not get to see it.
        if (kind == EntryKind::none || kind == EntryKind::link) continue;
        // A link to a folder is listed as a link, which `copy` relies on. One to a file passes for
        // the file.
        const bool is_link = kind == EntryKind::folder && kind_at(entry) == EntryKind::link;
        list.push_back({each, is_link ? EntryKind::link : kind, size_of(entry)});
    }
    return list;
}

size_t LayeredSave::read(std::string_view file, u64 offset, std::span<u8> bytes) const {
    const std::string name = follow(std::string(file));
    if (!used.contains(name)) used.insert(name);
    const u64 size = size_at(name);
    // Reading 16 bytes at offset 8 of a file of 10 gives 2. At the end or behind it the count is
    // 0, as it is when reading fails.
    const size_t count = offset < size ? std::min<u64>(bytes.size(), size - offset) : 0;
    return read_from(0, name, offset, bytes.first(count)) ? count : 0;
}

/// Reads what the layer at `depth` and those below it have there, and zeros where they have nothing. False
/// when the host's file cannot be read.
bool LayeredSave::read_from(size_t depth, const std::string& name, u64 offset, std::span<u8> bytes) const {
    if (bytes.empty()) return true;
    const SaveLayer* const at = layer(depth);
    if (!at) {
        const auto file = base::open_file(path_of(name), "rb");
        if (!file || !base::seek_file(file->get(), offset)) return false;
        const size_t count = std::fread(bytes.data(), 1, bytes.size(), file->get());
        std::ranges::fill(bytes.subspan(count), 0);
        return std::ferror(file->get()) == 0;
    }
    // A layer without a say passes the whole request on. One that has a folder there, or has
    // removed or hidden the entry, ends the search and gives zeros.
    if (!at->find(name) && !at->hides(name)) return read_from(depth + 1, name, offset, bytes);

    static const File nothing;
    const File* const found = at->find_file(name);
    const File& file = found ? *found : nothing;
    while (!bytes.empty()) {
        // Finds the page that contains `offset`, or else the next one held. The piece ends with
        // that page, or where the next one starts.
        const auto page = file.pages.lower_bound(offset / page_size);
        const u64 start = page == file.pages.end() ? UINT64_MAX : page->first * page_size;
        const u64 end = start <= offset ? start + page->second->size() : start;
        const auto piece = bytes.first(std::min<u64>(end - offset, bytes.size()));
        if (start <= offset) {
            std::copy_n(&(*page->second)[offset - start], piece.size(), piece.begin());
        } else {
            // In a gap between held pages, bytes below `kept` come from the layers beneath. With
            // `kept` at 100, a piece of 80 bytes from 60 takes 40 from there, and the other 40 are
            // zeros.
            const u64 kept = std::min<u64>(std::max(file.kept, offset) - offset, piece.size());
            if (!read_from(depth + 1, name, offset, piece.first(kept))) return false;
            std::ranges::fill(piece.subspan(kept), 0);
        }
        bytes = bytes.subspan(piece.size());
        offset += piece.size();
    }
    return true;
}

/// Must be called before the file changes from `offset` on. Checks that there is room for `more` bytes in the
/// layer, and for files in the folder to grow by `growth`. If the disk is full, `begun` notes that. Without
/// `growth`, the change makes no file larger.
base::Result<void> LayeredSave::make_room(const std::string& name, u64 offset, u64 more,
                                          std::optional<u64> growth) {
    const u64 held = begun.held() + more, grown = fs::saturating_add(begun.growth(), growth.value_or(0));
    const Path home = folder.parent_path();
    base::Result<void> room = require_passing_room(home, fs::saturating_add(held, grown));
    // A save that has no folder yet is measured by the disk of the folder above.
    if (room && growth) room = require_room(base::is_folder(folder) ? folder : home, grown);
    if (room && held > max_held) room = refusal(std::errc::no_space_on_device);

    const auto gap = begun.missing.find(name);
    // The gap remembers the lowest offset at which a change failed on a full disk. After a failure
    // at 4096, a later change from 4096 or below clears it, while one from 8192 leaves it.
    if (!room && base::is_disk_full(room.error()))
        begun.missing[name] = gap == begun.missing.end() ? offset : std::min(gap->second, offset);
    if (room && gap != begun.missing.end() && offset <= gap->second) begun.missing.erase(gap);
    return room;
}

/// Fails if the disk would not let the entry `name` be made, replaced or removed.
base::Result<void> LayeredSave::require_place(const std::string& name) const {
    const size_t last = name.rfind('/');
    // A name that exists already has been accepted, so only a new one is tried. For a name without
    // a slash, `last + 1` wraps round to 0 and gives the whole name.
    if (kind_at(name) == EntryKind::none) TRY(require_name(folder, name.substr(last + 1)));
    const Path above = path_of(name).parent_path();
    // A folder that exists only in a layer has no access rights to check yet.
    const bool is_there = last == name.npos || shows_folder(name.substr(0, last));
    return is_there && base::path_exists(above) ? base::require_write_access(above) : base::Result<void>();
}

/// Fails if this program may not change what the folder has at `name`.
base::Result<void> LayeredSave::require_access(const std::string& name) const {
    const Path path = path_of(name);
    return shows_folder(name) && base::path_exists(path) ? base::require_write_access(path)
                                                         : base::Result<void>();
}

// Gives the file's entry in `begun`, and makes one at the first change. That entry keeps the full
// size and holds no pages, so nothing is copied until a page is touched. The pointer is good only
// as long as the entry stays in `begun`.
base::Result<LayeredSave::File*> LayeredSave::changed_file(const std::string& name) {
    if (begun.find_file(name)) return &std::get<File>(begun.changes.find(name)->second);
    TRY(require_access(name));
    const u64 size = size_at(name);
    File file{.size = size, .kept = size};
    // The file may have a second name (a hard link) as a backup. So the file is left alone, and a new one is
    // made.
    std::error_code unknown;
    // When the count fails, it is the largest number there is, so the error has to be checked as
    // well.
    if (shows_folder(name) && std::filesystem::hard_link_count(path_of(name), unknown) > 1 && !unknown)
        TRY(hold_all_pages(name, file));
    return &std::get<File>(begun.put(name, std::move(file)));
}

/// Copies the page into `file`, unless it is there already.
base::Result<void> LayeredSave::hold_page(const std::string& name, File& file, u64 index) const {
    if (file.pages.contains(index)) return {};
    auto page = std::make_shared<std::vector<u8>>(file.length_of_page(index));
    // The page enters the file only after it was read, so a failure leaves the file as it was.
    if (!read_from(0, name, index * page_size, *page)) return refusal(std::errc::io_error);
    file.pages[index] = std::move(page);
    return {};
}

base::Result<void> LayeredSave::hold_all_pages(const std::string& name, File& file) const {
    for (u64 index = 0; index < File::pages_in(file.size); ++index) TRY(hold_page(name, file, index));
    // With every page held, nothing may be taken from the layers beneath any more.
    file.kept = 0;
    return {};
}

base::Result<void> LayeredSave::set_size(const std::string& name, u64 size) {
    const auto changed = changed_file(name);
    TRY(changed);
    File& file = **changed;
    if (size == file.size) return {};
    if (size < file.size) begun.note_written(name, size, to_the_end);
    // If pages had 4096 bytes, cutting 10000 to 5000 would hold page 1, drop page 2 and shorten
    // page 1 to 904 bytes. Growing back would fill page 1 with zeros up to 4096. The page at the
    // cut must be held, since `add_layer` takes pages below `kept` that are not held for
    // unchanged.
    const u64 cut = std::min(size, file.size), index = cut / page_size;
    if (cut % page_size != 0) TRY(hold_page(name, file, index));
    file.size = size;
    file.kept = std::min(file.kept, size);
    file.pages.erase(file.pages.lower_bound(File::pages_in(size)), file.pages.end());
    if (const auto page = file.pages.find(index); page != file.pages.end())
        page->second->resize(file.length_of_page(index));
    return {};
}

base::Result<void> LayeredSave::write(std::string_view asked, u64 offset, std::span<const u8> bytes) {
    const std::string name = follow(std::string(asked));
    if (kind_at(name) != EntryKind::file) return refusal(std::errc::no_such_file_or_directory);
    // The sum stops at the largest number, so a huge offset cannot wrap round and pass for a write
    // inside the file.
    const u64 size = size_at(name), end = fs::saturating_add(offset, bytes.size());
    // The additional page allows for the rest of a page that is only partly written.
    TRY(make_room(name, offset, bytes.size() + page_size,
                  end > size ? std::optional(end - size) : std::nullopt));

    // The file grows first, because the lengths of pages below depend on its new size. An empty
    // write makes nothing longer, though the file still gets its entry in `begun`.
    if (!bytes.empty() && end > size) TRY(set_size(name, end));
    const auto changed = changed_file(name);
    TRY(changed);
    File& file = **changed;
    if (!bytes.empty()) begun.note_written(name, offset, end);
    while (!bytes.empty()) {
        // With pages of 4096 bytes, writing 5000 bytes at 4000 takes pieces of 96, 4096 and 808.
        // If the file ends there, the last piece is a whole page too, and only the first page is
        // read.
        const u64 index = offset / page_size, start = offset % page_size;
        const auto piece = bytes.first(std::min<u64>(page_size - start, bytes.size()));
        // A page that is written as a whole need not be read.
        if (piece.size() == file.length_of_page(index)) {
            file.pages[index] = std::make_shared<std::vector<u8>>(piece.begin(), piece.end());
        } else {
            TRY(hold_page(name, file, index));
            std::ranges::copy(piece, &(*file.pages[index])[start]);
        }
        bytes = bytes.subspan(piece.size());
        offset += piece.size();
    }
    return {};
}

base::Result<void> LayeredSave::resize(std::string_view asked, u64 size) {
    const std::string name = follow(std::string(asked));
    if (kind_at(name) != EntryKind::file) return refusal(std::errc::no_such_file_or_directory);
    const u64 before = size_at(name);
    TRY(make_room(name, std::min(size, before), page_size,
                  size > before ? std::optional(size - before) : std::nullopt));
    return set_size(name, size);
}

base::Result<void> LayeredSave::make_file(std::string_view asked, u64 size) {
    // A link at the end of the name is itself replaced by the file, whereas `write` and `resize`
    // go through it to its target.
    const std::string name = follow_folders(asked);
    if (kind_at(name) == EntryKind::folder) return refusal(std::errc::is_a_directory);
    TRY(require_place(name));
    TRY(require_access(name));
    TRY(make_room(name, 0, 0, size));
    if (kind_at(name) == EntryKind::file) begun.note_written(name, 0, to_the_end);
    // The new file holds no pages and keeps nothing, so it reads as zeros and takes no room in
    // memory.
    begun.put(name, File{.size = size});
    return {};
}

base::Result<void> LayeredSave::make_folder(std::string_view asked) {
    const std::string name = follow_folders(asked);
    TRY(require_place(name));
    TRY(require_access(name));
    TRY(make_room(name, 0, 0, 0));
    for_folders_above(name, [&](std::string_view folder_above) {
        if (kind_of(folder_above) == EntryKind::none) begun.put(folder_above, NewFolder{});
    });
    // The new folder starts out empty, so ranges noted for entries that were in it no longer
    // count.
    erase_below(begun.written, name);
    begun.put(name, NewFolder{});
    return {};
}

// Asks for no room, so a title can delete on a full disk. A name that does not exist is marked as
// removed as well.
base::Result<void> LayeredSave::remove(std::string_view asked) {
    const std::string name = follow_folders(asked);
    TRY(require_place(name));
    erase_tree(begun.missing, name);
    erase_below(begun.written, name);
    // This range over the whole entry is what tells `redo` later that the old entry had gone, even
    // if a new one was made in its place.
    begun.note_written(name, 0, to_the_end);
    begun.put(name, Removed{});
    return {};
}

// A rename is a copy followed by a removal, as a layer has no change of its own for it. If the
// copy fails halfway, the target is marked as removed and the source stays.
base::Result<void> LayeredSave::rename(std::string_view from, std::string_view to) {
    const std::string source = follow_folders(from), target = follow_folders(to);
    TRY(require_place(target));
    if (const auto copied = copy(source, target); !copied) {
        begun.put(target, Removed{});
        return copied;
    }
    // The gap has to move before `remove`, which erases it at the source.
    if (const auto gap = begun.missing.find(source); gap != begun.missing.end())
        begun.missing[target] = gap->second;
    return remove(source);
}

/// Copies an entry, with all that is in it, to a free name.
base::Result<void> LayeredSave::copy(const std::string& from, const std::string& to) {
    const std::string name = follow(from);
    const EntryKind kind = kind_at(name);
    if (kind == EntryKind::file) {
        File file{.size = size_at(name)};
        // No growth is counted: `rename` removes the source afterwards, so the files together get
        // no larger. The bytes still need room in the layer.
        TRY(make_room(to, 0, file.size, {}));
        TRY(hold_all_pages(name, file));
        begun.note_written(to, 0, to_the_end);
        begun.put(to, std::move(file));
        return {};
    }
    // Copying "/a" to "/a/b" would go on copying its own result.
    if (kind != EntryKind::folder || to.starts_with(name + '/')) return refusal(std::errc::invalid_argument);
    const auto entries = list(name);
    TRY(entries);
    // The folder comes before its entries, as putting it replaces what was there.
    begun.put(to, NewFolder{});
    for (const FolderEntry& entry : *entries) {
        // Links to folders could make the tree endless.
        if (entry.kind == EntryKind::link) return refusal(std::errc::invalid_argument);
        TRY(copy(name + '/' + entry.name, to + '/' + entry.name));
    }
    return {};
}

// `former` must not be `begun` itself, which is emptied first. A change that fails is skipped and
// the others still go on.
void LayeredSave::go_on_with(const SaveLayer& former) {
    begun = {};
    static const ByteRanges nothing;
    for (const auto& [name, change] : former.changes) {
        const auto written = former.written.find(name);
        std::ignore = redo(name, change, written == former.written.end() ? nothing : written->second);
    }
    // The former gaps are added at the end, since replaying the writes could clear them.
    begun.missing.insert(former.missing.begin(), former.missing.end());
}

base::Result<void> LayeredSave::redo(const std::string& name, const SaveChange& change,
                                     const ByteRanges& written) {
    bool is_in_folders = true;
    for_folders_above(name, [&](std::string_view folder_above) {
        const EntryKind above = kind_of(folder_above);
        is_in_folders &= above == EntryKind::folder || above == EntryKind::none;
    });
    const EntryKind now = kind_of(name), then = kind_of_change(change);
    if (!is_in_folders || now == EntryKind::link) return refusal(std::errc::not_a_directory);

    // The title had removed or replaced the entry, so today's must not shine through. Otherwise a
    // folder that exists today stays with its contents.
    const bool had_gone = written == ByteRanges{{0, to_the_end}};
    if (then != EntryKind::file) {
        if (had_gone && now != EntryKind::none) TRY(remove(name));
        const bool is_missing = had_gone || now == EntryKind::none;
        return then == EntryKind::folder && is_missing ? make_folder(name) : base::Result<void>();
    }
    if (now != EntryKind::none) return redo_file(name, std::get<File>(change), written);

    if (const size_t end = name.rfind('/');
        end != name.npos && kind_of(name.substr(0, end)) == EntryKind::none)
        TRY(make_folder(name.substr(0, end)));
    TRY(make_file(name, 0));
    // Nothing of the file is there today, so every page held is written, whatever ranges were
    // noted.
    return redo_file(name, std::get<File>(change), {{0, to_the_end}});
}

base::Result<void> LayeredSave::redo_file(const std::string& name, const File& former,
                                          const ByteRanges& written) {
    for (const auto& [start, end] : written) {
        if (end == to_the_end) {
            // Cutting at the start and growing again turns the old bytes from there on into zeros,
            // before the held pages are laid over them.
            TRY(resize(name, start));
            TRY(resize(name, former.size));
        }
        for (auto at = former.pages.lower_bound(start / page_size); at != former.pages.end(); ++at) {
            const u64 page_start = at->first * page_size;
            if (page_start >= end) break;
            // Pages also hold neighbouring bytes that the title had not written, and today's save
            // may have newer ones. With pages of 4096 bytes, the range from 5000 to 6000 takes
            // just bytes 904 to 1903 of page 1.
            const u64 first = std::max(start, page_start) - page_start;
            const u64 last = std::min<u64>(end - page_start, at->second->size());
            if (first < last)
                TRY(write(name, page_start + first, std::span(*at->second).subspan(first, last - first)));
        }
    }
    return {};
}

} // namespace core
