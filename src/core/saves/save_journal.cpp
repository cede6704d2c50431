#include "core/saves/save_journal.h"

#include <algorithm>
#include <cstddef>

#include "base/city_hash.h"
#include "base/system_error.h"
#include "core/saves/layer_bytes.h"

namespace core {

namespace {

using Path = std::filesystem::path;

using Stage = JournalFiles::Stage;

enum class Version : char { first = 'L', second = '2' };

/// The start of a journal's file. `Body` follows it.
struct Header {
    std::array<char, 7> magic{'S', 'A', 'V', 'E', 'J', 'R', 'N'};
    Version version = Version::second;
    u64 number = 0, follows = 0;
    u64 sum = 0;
    /// This is changed later by a single small write, which no disk does by halves.
    Stage stage = Stage::done;
    u64 saved_at = 0;
};

/// All that follows the header: the save before the layer, the names that the title has used, and the layer.
/// The first version has the layer alone.
struct Body {
    struct Piece {
        std::span<const u8> bytes;
        /// Whether the bytes are a page of the journal's layers. Such a page never changes, so its address
        /// identifies it.
        bool is_page = false;
    };

    Body(const SaveJournal& journal, Version version) : layer(bytes_of_layer(*journal.layer)) {
        if (version != Version::first) {
            pieces.push_back({has_before = {journal.before != nullptr}});
            if (journal.before) add(before = bytes_of_layer(*journal.before));
            pieces.push_back({used = *base::encode_compact(journal.used, names)});
        }
        add(layer);
    }
    Body(const Body&) = delete;
    Body& operator=(const Body&) = delete;

    void add(const LayerBytes& bytes) {
        pieces.push_back({bytes.plan});
        for (const auto page : bytes.pages) pieces.push_back({page, true});
    }

    static constexpr auto names = [](auto& a, auto& set) { a.set(set, name_as_bytes); };

    std::vector<u8> has_before, used;
    LayerBytes before, layer;
    std::vector<Piece> pieces;
};

u64 sum_of(const std::vector<u64>& sums) {
    return base::city_hash64({reinterpret_cast<const u8*>(sums.data()), sums.size() * sizeof(u64)});
}

u64 sum_of(const Body& body) {
    std::vector<u64> sums;
    for (const Body::Piece& piece : body.pieces) sums.push_back(base::city_hash64(piece.bytes));
    return sum_of(sums);
}

Path path_of(const Path& save, u64 number) {
    return Path(save) += fmt::format(".{}.journal", number % journal_count + 1);
}

/// Nothing for a file whose journal does not count.
base::Result<std::optional<Header>> read_header(std::FILE* file) {
    Header header;
    if (!base::seek_file(file, 0)) return base::last_c_library_error();
    const bool is_whole = std::fread(&header, sizeof header, 1, file) == 1;
    if (std::ferror(file)) return base::last_c_library_error();
    if (!is_whole || header.magic != Header().magic || header.stage == Stage::done) return {std::nullopt};
    return {header};
}

/// Nothing if the disk has lost a part of the journal.
std::optional<SaveJournal> read_journal(const Header& header, std::span<const u8> body) {
    SaveJournal journal{.number = header.number,
                        .follows = header.follows,
                        .saved_at = header.version == Version::first ? 0 : header.saved_at,
                        .has_begun = header.stage == Stage::begun};
    base::CompactReader reader(body);
    const auto read = [&] { return std::make_shared<const SaveLayer>(read_layer(reader)); };
    if (header.version != Version::first) {
        bool has_before = false;
        reader.flag(has_before);
        if (has_before) journal.before = read();
        Body::names(reader, journal.used);
    }
    journal.layer = read();
    if (!reader.ok() || sum_of(Body(journal, header.version)) != header.sum) return std::nullopt;
    return journal;
}

} // namespace

/// Null for a missing file, unless this `makes` it.
base::Result<JournalFiles::SharedFile> JournalFiles::open(u64 number, bool makes) {
    const Path path = path_of(save, number);
    const std::lock_guard guard(opening);
    SharedFile& file = files[number % journal_count];
    const bool is_there = base::path_exists(path);
    // Somebody may have deleted the file.
    if (!is_there) file.reset();
    if (file || (!is_there && !makes)) return file;
    auto opened = base::open_file(path, is_there ? "r+b" : "w+b");
    // The file may belong to another user, who has run the program here. If the folder is ours, we can
    // replace it with a copy of our own.
    if (!opened && is_there && base::is_access_denied(opened.error()))
        if (const auto bytes = base::read_file(path); bytes && base::replace_file_durably(path, *bytes))
            opened = base::open_file(path, "r+b");
    // The disk may have been made read-only.
    if (!opened && is_there) opened = base::open_file(path, "rb");
    TRY(opened);
    // Without a buffer, the library cannot write later what it failed to write at first.
    std::setvbuf(opened->get(), nullptr, _IONBF, 0);
    return file = std::move(*opened);
}

base::Result<std::vector<SaveJournal>> JournalFiles::read() {
    std::vector<SaveJournal> found;
    for (u64 number = 0; number < journal_count; ++number) {
        const auto file = open(number, false);
        TRY(file);
        const auto header = *file ? read_header(file->get()) : std::optional<Header>();
        TRY(header);
        if (!*header) continue;
        if ((*header)->version != Version::first && (*header)->version != Version::second)
            return base::fail("a newer version of Morvek has saved it");
        const auto bytes = base::read_file(path_of(save, number));
        TRY(bytes);
        if (auto journal = read_journal(**header, std::span(*bytes).subspan(sizeof(Header))))
            found.push_back(std::move(*journal));
        else
            std::ignore = drop(number);
    }

    // The latest journal has the changes of all others in it, except for the one that it follows.
    std::ranges::sort(found, {}, &SaveJournal::number);
    const u64 latest = found.empty() ? 0 : found.back().number;
    const u64 followed = found.empty() ? 0 : found.back().follows;
    std::erase_if(found, [&](const SaveJournal& journal) {
        const bool counts = journal.number == latest || journal.number == followed;
        if (!counts) std::ignore = drop(journal.number);
        return !counts;
    });
    return found;
}

base::Result<void> JournalFiles::write(const SaveJournal& journal) {
    // All files are made at once: other programs, such as virus scanners, may keep a new file busy for a
    // while, and later journals must not run into that.
    for (u64 number = 0; number < journal_count; ++number) std::ignore = open(number, true);
    auto file = open(journal.number, true);
    TRY(file);
    const std::lock_guard guard(writing);
    Contents& contents = all_contents[journal.number % journal_count];
    Contents former = std::exchange(contents, {});
    if (former.file != *file) former = {};

    // The file still has an older journal, which counts no more. Most pages of the save before the layer are
    // in it already, and need not be written again.
    const Body body(journal, Version::second);
    std::vector<u64> sums;
    bool written = true;
    const auto write_at = [&](u64 offset, std::span<const u8> bytes) {
        written = written && base::seek_file(file->get(), offset) &&
                  std::fwrite(bytes.data(), 1, bytes.size(), file->get()) == bytes.size();
    };
    u64 offset = sizeof(Header);
    for (const auto& [bytes, is_page] : body.pieces) {
        const auto known = former.pages.find(bytes.data());
        const bool is_known = is_page && known != former.pages.end();
        sums.push_back(is_known ? known->second.sum : base::city_hash64(bytes));
        if (!is_known || known->second.offset != offset) write_at(offset, bytes);
        if (is_page) contents.pages[bytes.data()] = {offset, sums.back()};
        offset += bytes.size();
    }
    const Header header{.number = journal.number,
                        .follows = journal.follows,
                        .sum = sum_of(sums),
                        .stage = journal.has_begun ? Stage::begun : Stage::waiting,
                        .saved_at = journal.saved_at};
    write_at(0, {reinterpret_cast<const u8*>(&header), sizeof header});
    if (written) {
        contents.file = *file;
        contents.journal = journal;
        return {};
    }
    const base::Error failure = base::last_c_library_error();
    contents = former = {};
    file->reset();
    const std::lock_guard files_guard(opening);
    files[journal.number % journal_count].reset();
    std::ignore = base::remove_tree(path_of(save, journal.number));
    return failure;
}

base::Result<void> JournalFiles::begin(const SaveJournal& journal) {
    SaveJournal begun = journal;
    begun.has_begun = true;
    // Somebody may have deleted the file.
    TRY(base::is_file(path_of(save, journal.number)) ? mark(journal.number, Stage::begun) : write(begun));
    const auto synced = write_to_disk(journal.number);
    // After a failure, the system forgets what it could not write to the disk, so the whole journal is
    // written again for the next try.
    if (!synced) {
        {
            const std::lock_guard guard(writing);
            all_contents = {};
        }
        std::ignore = write(begun);
    }
    return synced;
}

base::Result<void> JournalFiles::end(u64 number) {
    TRY(drop(number));
    const auto file = open(number, false);
    TRY(file);
    return *file ? base::write_to_disk(file->get()) : base::Result<void>();
}

base::Result<void> JournalFiles::drop(u64 number) {
    return mark(number, Stage::done);
}

base::Result<void> JournalFiles::mark(u64 number, Stage stage) {
    const auto file = open(number, false);
    TRY(file);
    if (*file && (!base::seek_file(file->get(), offsetof(Header, stage)) ||
                  std::fwrite(&stage, sizeof stage, 1, file->get()) != 1))
        return base::last_c_library_error();
    return {};
}

/// Writes all files to the disk, so that it knows which journals count no more. Otherwise an older one could
/// count again once the latest is done. The file of `first` comes first, as later journals are worth little
/// without it.
base::Result<void> JournalFiles::write_to_disk(u64 first) {
    for (u64 number = first; number < first + journal_count; ++number) {
        const auto file = open(number, false);
        if (file && *file) TRY(base::write_to_disk(file->get()));
    }
    return base::write_to_disk(save.parent_path());
}

void JournalFiles::remove() {
    const std::scoped_lock guard(writing, opening);
    // Windows removes no file that is open.
    all_contents = {};
    for (u64 number = 0; number < journal_count; ++number) {
        files[number].reset();
        std::ignore = base::remove_tree(path_of(save, number));
    }
}

bool has_journals(const Path& save) {
    for (u64 number = 0; number < journal_count; ++number) {
        const auto file = base::open_file(path_of(save, number), "rb");
        const auto header = file ? read_header(file->get()) : file.error();
        if (header ? header->has_value() : !base::is_missing(header.error())) return true;
    }
    return false;
}

} // namespace core
