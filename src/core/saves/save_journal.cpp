#include "core/saves/save_journal.h"

#include <algorithm>
#include <cstddef>
#include <deque>

#include "base/bytes.h"
#include "base/city_hash.h"
#include "base/files.h"
#include "base/system_error.h"
#include "base/text.h"
#include "core/saves/layer_bytes.h"
#include "core/saves/log.h"
#include "core/saves/write_layer.h"

namespace core {

namespace {

using Path = std::filesystem::path;

enum class Stage : u64 { done, waiting, begun };

/// A single write changes it, which no disk does by halves.
struct Mark {
    Stage stage = Stage::done;
    /// Of the folder as it is before. Once the save has begun to go there, of what it leaves alone.
    u64 folder_digest = 0;
};

/// The layer's bytes follow.
struct Header {
    std::array<char, 8> magic{'S', 'A', 'V', 'E', 'J', 'R', 'N', 'L'};
    u64 number = 0, follows = 0;
    u64 sum_of_layer = 0;
    Mark mark;
};

Path path_of(const Path& save, u64 number) {
    return Path(save) += fmt::format(".{}.journal", number % 3 + 1);
}

u64 sum_of(const LayerBytes& bytes) {
    std::vector<u8> sums;
    base::append(sums, base::city_hash64(bytes.plan));
    for (const auto page : bytes.pages) base::append(sums, base::city_hash64(page));
    return base::city_hash64(sums);
}

/// Of those that count, the latest first.
std::vector<Header> read_headers(const Path& save) {
    std::vector<Header> headers;
    for (u64 number = 0; number < 3; ++number) {
        const auto file = base::open_file(path_of(save, number), "rb");
        Header header;
        const bool found = file && std::fread(&header, sizeof header, 1, file->get()) == 1;
        if (found && header.magic == Header().magic && header.mark.stage != Stage::done)
            headers.push_back(header);
    }
    std::ranges::sort(headers, std::greater(), &Header::number);
    return headers;
}

/// Nothing for one of which the disk has lost something.
std::shared_ptr<const SaveLayer> read_layer(const Path& save, const Header& header) {
    const auto bytes = base::read_file(path_of(save, header.number));
    if (!bytes || bytes->size() < sizeof header) return nullptr;
    auto layer = layer_of_bytes(std::span(*bytes).subspan(sizeof header));
    if (!layer || sum_of(bytes_of_layer(*layer)) != header.sum_of_layer) return nullptr;
    return std::make_shared<const SaveLayer>(std::move(*layer));
}

base::Result<void> set_mark(const Path& save, u64 number, Mark mark) {
    std::vector<u8> bytes;
    base::append(bytes, mark);
    return base::write_file_at(path_of(save, number), offsetof(Header, mark), bytes);
}

/// All of them: the disk must know which ones count no more before the latest is one of those.
base::Result<void> write_journals_to_disk(const Path& save) {
    for (u64 number = 0; number < 3; ++number)
        if (const Path file = path_of(save, number); base::is_file(file)) TRY(base::write_to_disk(file));
    return base::write_to_disk(save.parent_path());
}

base::Result<void> write_whole(std::FILE* file, const Header& header, const LayerBytes& bytes) {
    bool written = base::seek_file(file, sizeof header);
    const auto write = [&](std::span<const u8> piece) {
        written = written && std::fwrite(piece.data(), 1, piece.size(), file) == piece.size();
    };
    write(bytes.plan);
    std::ranges::for_each(bytes.pages, write);
    // Until now, the file had one that counts no more.
    written = written && base::seek_file(file, 0);
    write({reinterpret_cast<const u8*>(&header), sizeof header});
    if (!written || std::fflush(file) != 0) return base::last_c_library_error();
    return {};
}

} // namespace

base::Result<void> write_journal(const Path& save, const SaveJournal& journal) {
    const LayerBytes bytes = bytes_of_layer(*journal.layer);
    const Header header{.number = journal.number,
                        .follows = journal.follows,
                        .sum_of_layer = sum_of(bytes),
                        .mark = {journal.has_begun ? Stage::begun : Stage::waiting, journal.folder_digest}};
    const Path path = path_of(save, journal.number);
    auto file = base::open_file(path, base::is_file(path) ? "r+b" : "wb");
    TRY(file);
    const auto written = write_whole(file->get(), header, bytes);
    file->reset();
    if (!written) std::ignore = base::remove_tree(path);
    return written;
}

void drop_journal(const Path& save, u64 number) {
    std::ignore = set_mark(save, number, {Stage::done});
}

base::Result<void> finish_journal(const Path& save, const SaveJournal& journal, FolderSums& untouched) {
    const Path file = path_of(save, journal.number);
    untouched = read_sums(save, *journal.layer, untouched);
    SaveJournal begun = journal;
    begun.folder_digest = digest_of(untouched);
    begun.has_begun = true;
    // Somebody may have tidied up.
    TRY(base::is_file(file) ? set_mark(save, journal.number, {Stage::begun, begun.folder_digest})
                            : write_journal(save, begun));
    if (const auto synced = write_journals_to_disk(save); !synced) {
        // Systems forget what they could not write, and say so once.
        std::ignore = write_journal(save, begun);
        return synced;
    }

    const auto written = write_layer(*journal.layer, save);
    if (written)
        TRY(set_mark(save, journal.number, {Stage::done}));
    else if (digest_of(read_sums(save)) == journal.folder_digest)
        // While the folder has nothing of it, another save can still be put there.
        TRY(set_mark(save, journal.number, {Stage::waiting, journal.folder_digest}));
    TRY(base::write_to_disk(file));
    return written;
}

std::vector<SaveJournal> read_journals(const Path& save) {
    const std::vector<Header> headers = read_headers(save);
    std::deque<SaveJournal> found;
    // The latest has all that others had before it, but for the one that it follows.
    for (const Header& header : headers)
        if (found.empty() || header.number == found.front().follows)
            if (auto layer = read_layer(save, header))
                found.push_front({header.number, header.follows, std::move(layer), header.mark.folder_digest,
                                  header.mark.stage == Stage::begun});

    std::vector<SaveJournal> sound;
    FolderSums sums = found.empty() ? FolderSums() : read_sums(save);
    for (SaveJournal& journal : found) {
        const u64 before = digest_of(sums);
        const u64 now = journal.has_begun ? digest_of(read_sums(save, *journal.layer)) : before;
        if (now != journal.folder_digest) {
            saves_log.warn("the last save was interrupted, but there is another one in {} now",
                           base::path_to_text(save));
            break;
        }
        add_layer(sums, *journal.layer);
        sound.push_back(std::move(journal));
    }
    for (const Header& header : headers)
        if (std::ranges::find(sound, header.number, &SaveJournal::number) == sound.end())
            drop_journal(save, header.number);
    return sound;
}

bool has_journals(const Path& save) {
    return !read_headers(save).empty();
}

void remove_journal_files(const Path& save) {
    for (u64 number = 0; number < 3; ++number) std::ignore = base::remove_tree(path_of(save, number));
}

} // namespace core
