#include "core/saves/title_save.h"

#include <algorithm>
#include <utility>

#include "base/city_hash.h"
#include "base/environment.h"
#include "base/system_error.h"
#include "base/text.h"
#include "base/zeroed_memory.h"
#include "core/host_name.h"
#include "core/saves/disk_room.h"
#include "fs/region.h"

namespace core {

namespace {

using base::EntryKind;
using Path = std::filesystem::path;

/// The most that a save may have in memory. No console's storage ever had a tenth of it.
constexpr u64 max_held = 256 << 20;

base::Error refusal(std::errc reason) {
    return base::reason_of(std::make_error_code(reason));
}

/// Whether the name is that of `top`, or of an entry in it.
bool belongs_to(std::string_view name, std::string_view top) {
    const std::string_view start = name.substr(0, top.size());
    return (name.size() == top.size() || (name.size() > top.size() && name[top.size()] == '/')) &&
           !NameOrder()(top, start) && !NameOrder()(start, top);
}

void erase_tree(auto& by_name, std::string_view top) {
    std::erase_if(by_name, [&](const auto& entry) { return belongs_to(entry.first, top); });
}

/// Whether the save's disk takes a file of this name: each file system refuses others. That is tried beside
/// the save's folder, and never in it.
base::Result<void> require_file_name(const Path& save, std::string_view name) {
    const auto is_common = [](char character) {
        return character == '.' || base::is_ascii_name_character(static_cast<u8>(character));
    };
    // Every disk takes these.
    if (name.size() <= 64 && !name.ends_with('.') && std::ranges::all_of(name, is_common)) return {};
    // The save's folder itself may be a link to another disk.
    std::error_code missing;
    const Path folder = std::filesystem::canonical(save, missing);
    const Path place = Path(missing ? save : folder) += ".names";
    // If there is no place to try the name, it may well be fine.
    if (!base::create_folders(place)) return {};
    const auto tried = base::write_file(place / base::text_to_path(name), "");
    std::ignore = base::remove_tree(place);
    return tried;
}

} // namespace

bool is_sound_name(std::string_view name) {
    if (name.empty() || name == format_name) return true;
    const auto elements = base::split(name, '/');
    return elements.front().empty() && std::all_of(elements.begin() + 1, elements.end(),
                                                   [](auto element) { return is_plain_host_name(element); });
}

bool NameOrder::operator()(std::string_view a, std::string_view b) const {
    return base::on_windows ? base::unicode_lower(a) < base::unicode_lower(b) : a < b;
}

void SavedEntry::seal() {
    // The smallest numbers are the looks of entries without a sum.
    if (contents && !contents->look) contents->look = base::city_hash64(contents->bytes) | 4;
}

const SavedEntry* TitleSave::entry_at(std::string_view name) const {
    const auto found = entries.find(name);
    return found == entries.end() ? nullptr : &found->second;
}

Look TitleSave::look_at(std::string_view name) const {
    const SavedEntry* const entry = entry_at(name);
    return entry ? entry->look() : nothing_there;
}

Path path_of(const Path& folder, std::string_view name) {
    return Path(folder) += base::text_to_path(name);
}

std::string TitleSave::name_on_disk(const std::string& asked) const {
    if (!asked.starts_with('/') || entries.contains(asked)) return asked;
    const size_t last = asked.rfind('/');
    const std::string above = name_on_disk(asked.substr(0, last)), name = above + asked.substr(last);
    const std::string listed = above + '/' + base::path_to_text(base::listed_name(path_of(folder, name)));
    return entries.contains(listed) ? listed : name;
}

/// The name without links that leads to the same entry.
std::string TitleSave::follow(std::string_view asked) const {
    std::string name;
    for (size_t start = 0, end = 0; start < asked.size(); start = end) {
        end = std::min(asked.find('/', start + 1), asked.size());
        name += asked.substr(start, end - start);
        const SavedEntry* const entry = entry_at(name);
        if (entry && entry->target) name = *entry->target;
    }
    return name;
}

const SavedEntry* TitleSave::find(std::string_view name) const {
    return entry_at(follow(name));
}

EntryKind TitleSave::kind_of(std::string_view name) const {
    const SavedEntry* const entry = find(name);
    return entry ? entry->kind : EntryKind::none;
}

u64 TitleSave::size_of(std::string_view asked) const {
    const std::string name = follow(asked);
    const SavedEntry* const entry = entry_at(name);
    if (!entry || entry->kind != EntryKind::file) return 0;
    return entry->contents ? entry->contents->bytes.size()
                           : base::size_of_file(path_of(folder, name)).value_or(0);
}

u64 TitleSave::size_in_memory() const {
    u64 size = 0;
    for (const auto& [name, entry] : entries)
        if (entry.contents) size += entry.contents->bytes.size();
    return size;
}

u64 TitleSave::size_of_changed(u64 least) const {
    u64 size = 0;
    for (const auto& [name, ranges] : changed)
        if (const u64 one = size_of(name); one >= least) size += one;
    return size;
}

base::Result<std::vector<FolderEntry>> TitleSave::list(std::string_view asked) const {
    const std::string name = follow(asked);
    std::vector<FolderEntry> list;
    for (const auto& [path, entry] : entries) {
        if (!belongs_to(path, name) || path.rfind('/') != name.size()) continue;
        const EntryKind kind = kind_of(path);
        if (kind == EntryKind::folder || kind == EntryKind::file)
            list.push_back({path.substr(name.size() + 1), entry.kind == EntryKind::folder, size_of(path)});
    }
    return list;
}

size_t TitleSave::read(std::string_view asked, u64 offset, std::span<u8> bytes) const {
    const std::string name = follow(asked);
    const u64 size = size_of(name);
    if (offset >= size) return 0;
    const auto& held = entry_at(name)->contents;
    if (!held) return base::read_file_at(path_of(folder, name), offset, bytes);
    const u64 count = std::min<u64>(bytes.size(), size - offset);
    std::copy_n(&held->bytes[offset], count, bytes.begin());
    return count;
}

void TitleSave::begin_anew() {
    changed.clear();
    missing.clear();
    size_at_first = size_in_memory();
    for (auto& [name, entry] : entries) entry.seal();
}

/// Whether the folder's entry at `name` could be made, replaced or removed.
base::Result<void> TitleSave::require_place(const std::string& name) const {
    const std::string above = name.substr(0, name.rfind('/'));
    if (above != name && kind_of(above) != EntryKind::folder) return refusal(std::errc::not_a_directory);
    if (!entries.contains(name)) TRY(require_file_name(folder, name.substr(name.rfind('/') + 1)));
    return base::require_write_access(path_of(folder, name).parent_path());
}

/// The same for a file that changes, which also has to be writable, and needs room on the disk.
base::Result<void> TitleSave::require_change(const std::string& name, u64 offset, u64 new_size) {
    TRY(require_place(name));
    if (!changed.contains(name)) TRY(base::require_write_access(path_of(folder, name)));
    return require_room_for(name, offset, new_size);
}

/// Whether the disk has room when the file changes from `offset` on, and gets this size.
base::Result<void> TitleSave::require_room_for(const std::string& name, u64 offset, u64 new_size) {
    const SavedEntry* const file = entry_at(name);
    const u64 others = size_in_memory() - (file && file->contents ? file->contents->bytes.size() : 0);
    const u64 grown = fs::saturating_add(others, new_size);
    const Path home = folder.parent_path();
    // The whole save goes into a journal first.
    base::Result<void> room = require_room(home, grown, 0);
    // A new save needs room from its first folder on: one without files would look broken to the title.
    if (room && (grown > size_at_first || entries.empty()))
        room = require_room(base::is_folder(folder) ? folder : home, grown - std::min(grown, size_at_first));
    if (room && grown > max_held) room = refusal(std::errc::no_space_on_device);

    if (!room && base::is_disk_full(room.error()))
        missing[name] = std::min(missing.try_emplace(name, offset).first->second, offset);
    if (room && missing.contains(name) && offset <= missing[name]) missing.erase(name);
    return room;
}

/// Reads the file into memory, if it is not there yet.
base::Result<void> TitleSave::hold(const std::string& name, SavedEntry& file) const {
    if (file.contents) return {};
    auto bytes = base::read_file(path_of(folder, name));
    TRY(bytes);
    file.hold(std::move(*bytes));
    return {};
}

/// The bytes of a file that gets this size, and in which the title writes from `start` to `end`.
base::Result<std::vector<u8>*> TitleSave::bytes_to_change(const std::string& name, u64 start, u64 end,
                                                          u64 new_size) {
    if (kind_of(name) != EntryKind::file) return refusal(std::errc::no_such_file_or_directory);
    TRY(require_change(name, start, new_size));
    SavedEntry& file = entries.at(name);
    TRY(hold(name, file));
    if (file.contents->look) {
        // The game waits for this copy, which takes a third of the time with large pages.
        std::vector<u8> copy;
        copy.reserve(std::max<u64>(new_size, file.contents->bytes.size()));
        base::prefer_large_pages({copy.data(), copy.capacity()});
        copy = file.contents->bytes;
        file.hold(std::move(copy));
    }
    file.contents->bytes.resize(new_size);

    // A range that touches the one before it becomes a part of that.
    ByteRanges& ranges = changed[name];
    const auto next = ranges.upper_bound(start);
    const bool touches = next != ranges.begin() && std::prev(next)->second >= start;
    u64& known_end = touches ? std::prev(next)->second : ranges[start];
    known_end = std::max(known_end, end);
    return &file.contents->bytes;
}

base::Result<void> TitleSave::write(std::string_view asked, u64 offset, std::span<const u8> bytes) {
    if (bytes.empty()) return resize(asked, size_of(asked));
    const std::string name = follow(asked);
    const u64 end = fs::saturating_add(offset, bytes.size());
    const auto file = bytes_to_change(name, offset, end, std::max(size_of(name), end));
    TRY(file);
    std::ranges::copy(bytes, &(**file)[offset]);
    return {};
}

base::Result<void> TitleSave::resize(std::string_view asked, u64 size) {
    const std::string name = follow(asked);
    const u64 before = size_of(name), start = std::min(size, before);
    TRY(bytes_to_change(name, start, size == before ? start : to_the_end, size));
    return {};
}

base::Result<void> TitleSave::make_file(std::string_view asked, u64 size) {
    const std::string name = follow(asked);
    if (kind_of(name) == EntryKind::folder) return refusal(std::errc::is_a_directory);
    TRY(require_change(name, 0, size));
    if (entries.contains(name)) TRY(remove(name));
    changed[name];
    SavedEntry& file = entries[name];
    file.kind = EntryKind::file;
    file.hold(std::vector<u8>(size));
    return {};
}

base::Result<void> TitleSave::make_folder(std::string_view asked) {
    const std::string name = follow(asked);
    TRY(require_room_for(name, 0, 0));
    if (entries.contains(name)) {
        TRY(remove(name));
        // The folder itself was there, and stays.
        changed.erase(name);
    }
    const std::string path = name + '/';
    for (size_t end = 0; end != path.npos; end = path.find('/', end + 1)) {
        const std::string each = path.substr(0, end);
        if (entries.contains(each)) continue;
        TRY(require_place(each));
        entries[each].kind = EntryKind::folder;
        changed[each];
    }
    return {};
}

base::Result<void> TitleSave::remove(std::string_view asked) {
    // A link goes itself, and not what it leads to.
    const size_t last = std::min(asked.rfind('/'), asked.size());
    const std::string name = follow(asked.substr(0, last)) += asked.substr(last);
    TRY(require_place(name));
    erase_tree(entries, name);
    erase_tree(missing, name);
    erase_tree(changed, name);
    changed[name] = everything;
    return {};
}

base::Result<void> TitleSave::rename(std::string_view from, std::string_view to) {
    const std::string source = follow(from), target = follow(to);
    TRY(require_place(target));
    if (belongs_to(target, source) || !entries.contains(source)) return refusal(std::errc::invalid_argument);
    ByName<SavedEntry> moved;
    for (const auto& [name, entry] : entries) {
        if (!belongs_to(name, source)) continue;
        // Following it might never end.
        if (entry.kind == EntryKind::link) return refusal(std::errc::invalid_argument);
        SavedEntry& copy = moved[target + name.substr(source.size())] = entry;
        if (entry.kind == EntryKind::file) TRY(hold(name, copy));
        // If only a link to the file is renamed, both names have the same contents from here on.
        copy.seal();
    }
    for (const auto& [name, start] : ByName<u64>(missing))
        if (belongs_to(name, source)) missing[target + name.substr(source.size())] = start;
    TRY(remove(from));
    for (auto& [name, entry] : moved) {
        changed[name] = entry.kind == EntryKind::file ? everything : ByteRanges();
        entries.insert_or_assign(name, std::move(entry));
    }
    return {};
}

} // namespace core
