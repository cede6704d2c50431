#include "core/saves/save_journal.h"

#include <array>

#include "base/city_hash.h"
#include "base/system_error.h"
#include "core/saves/disk_room.h"
#include "core/saves/save_fields.h"

namespace core {

namespace {

using Path = std::filesystem::path;

/// The journal's fields follow, and then the contents of its files. Copying them into the fields first would
/// take the title's time.
struct Header {
    std::array<char, 7> magic{'J', 'O', 'U', 'R', 'N', 'A', 'L'};
    char version = '1';
    u64 size = 0, sum = 0;
};

/// Stands in the fields for a file's contents.
struct Extent {
    u64 size = 0;
    Look look = nothing_there;
};

/// Calls `each` with every file that is held in memory.
void for_contents(TitleSave& save, auto each) {
    for (auto& [name, entry] : save.entries)
        if (entry.contents) each(entry);
}

constexpr auto journal_fields = [](auto& a, auto& journal) {
    a.u64(journal.number);
    a.map(journal.looks, name_as_bytes, [](auto& b, auto& known) { b.set(known, base::as::u64); });
    fields(a, journal.save);
};

Path path_of(const Path& folder, u32 place) {
    return Path(folder) += fmt::format(".{}.journal", place + 1);
}

/// Nothing for one that is not whole.
base::Result<std::optional<SaveJournal>> read(const Path& folder, u32 place) {
    const auto bytes = base::read_file(path_of(folder, place));
    TRY(bytes);
    base::ByteReader stored(*bytes);
    const Header header = stored.read<Header>();
    const auto body = stored.take(header.size);
    if (!stored.ok() || header.magic != Header().magic) return {std::nullopt};
    if (header.version != Header().version) return base::fail("a newer version of Morvek has saved it");
    if (base::city_hash64(body) != header.sum) return {std::nullopt};

    SaveJournal journal{.save = TitleSave(folder), .place = place};
    base::CompactReader reader(body);
    journal_fields(reader, journal);
    for_contents(journal.save, [&](SavedEntry& file) {
        const Extent extent = base::ByteReader(file.contents->bytes).read<Extent>();
        const auto contents = stored.take(extent.size);
        file.hold({contents.begin(), contents.end()});
        file.seal();
        reader.require(file.contents->look == extent.look);
    });
    return reader.finish() ? std::optional(std::move(journal)) : std::nullopt;
}

} // namespace

base::Result<void> write_journal(const Path& folder, const SaveJournal& journal, bool is_there) {
    SaveJournal outline = journal;
    std::vector<std::span<const u8>> parts;
    for_contents(outline.save, [&](SavedEntry& file) {
        parts.push_back(file.contents->bytes);
        std::vector<u8> extent;
        base::append(extent, Extent{file.contents->bytes.size(), *file.contents->look});
        file.hold(std::move(extent));
    });
    const std::vector<u8> fields = *base::encode_compact(outline, journal_fields);
    std::vector<u8> start;
    base::append(start, Header{.size = fields.size(), .sum = base::city_hash64(fields)});
    start.insert(start.end(), fields.begin(), fields.end());
    parts.insert(parts.begin(), start);

    const Path path = path_of(folder, journal.place);
    // One that another user has left can only be replaced. A kill must not leave half of one that counts.
    const bool in_place = !is_there && base::require_write_access(path).ok();
    const Path place = in_place ? path : Path(path) += ".new";
    const auto file = base::open_file(place, base::may_exist(place) ? "r+b" : "wb");
    TRY(file);
    // What could not be written is not written later.
    std::setvbuf(file->get(), nullptr, _IONBF, 0);
    for (const std::span<const u8> part : parts)
        if (!part.empty() && std::fwrite(part.data(), 1, part.size(), file->get()) != part.size())
            return base::last_c_library_error();
    return in_place ? base::Result<void>() : base::rename_file(place, path);
}

base::Result<void> write_journal_to_disk(const Path& folder, const SaveJournal& journal) {
    TRY(base::write_to_disk(path_of(folder, journal.place)));
    return base::write_to_disk(folder.parent_path());
}

base::Result<void> finish_journal(const Path& folder, const SaveJournal& journal) {
    const Path path = path_of(folder, journal.place);
    // It is smaller than a sector, so a power cut leaves either the old one or this one.
    TRY(write_journal(folder, {.number = journal.number, .place = journal.place}));
    TRY(base::write_to_disk(path));
    if (require_room(folder.parent_path(), journal.save.size_in_memory())) return {};
    // On a FAT disk, nobody can read the file until its size is synced as well.
    constexpr u64 sector = 512;
    TRY(base::set_file_size(path, sector));
    return base::write_to_disk(path);
}

base::Result<SaveJournal> find_journal(const Path& folder) {
    SaveJournal newest;
    for (u32 place = 0; place < journal_places; ++place) {
        if (!base::may_exist(path_of(folder, place))) continue;
        auto journal = read(folder, place);
        TRY(journal);
        if (*journal && (*journal)->number > newest.number) newest = std::move(**journal);
    }
    return newest;
}

bool has_journals(const Path& folder) {
    for (u32 place = 0; place < journal_places; ++place)
        if (base::may_exist(path_of(folder, place))) return true;
    return false;
}

base::Result<void> remove_journals(const Path& folder, u32 newest) {
    if (!has_journals(folder)) return {};
    for (u32 place = 0; place < journal_places; ++place)
        if (place != newest) TRY(base::remove_tree(path_of(folder, place)));
    TRY(base::write_to_disk(folder.parent_path()));
    return base::remove_tree(path_of(folder, newest));
}

} // namespace core
