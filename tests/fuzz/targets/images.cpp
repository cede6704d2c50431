// The same bytes as a cartridge, an archive, an executable and each of their parts, under a mod.
// Watches: fs/*.cpp base/text.cpp
#include "fs/blz.h"
#include "fs/smdh.h"
#include "fs/title.h"
#include "fuzz/target.h"
#include "support/packaged.h"
#include "support/sandbox.h"

using namespace fs;

namespace {

using std::filesystem::path;

/// For an error, also makes its sentence, as a caller does to show it.
template <class T> bool succeeded(const FsResult<T>& result) {
    // A caller that drops the answer still gets this check, which is why some parsers below are
    // wrapped in succeeded with no condition around them.
    promised(result || !result.error().message().empty(), "an error has a sentence");
    return result.ok();
}

// Walks the tree with a list of pending directories instead of recursion, so a deep tree does not
// use up the call stack. No record is kept of the directories already seen: the loop ends when
// walk.subdirs has no more to give. A root that can't be read gives an empty list.
std::vector<RomFsFileEntry> all_files(const RomFsView& view) {
    std::vector<RomFsFileEntry> files;
    const auto root = romfs_root_dir(view);
    if (!succeeded(root)) return files;
    RomFsWalk walk(view);
    for (std::vector<RomFsDirEntry> pending{*root}; !pending.empty();) {
        const RomFsDirEntry directory = std::move(pending.back());
        pending.pop_back();
        std::ranges::move(walk.files(directory), std::back_inserter(files));
        std::ranges::move(walk.subdirs(directory), std::back_inserter(pending));
    }
    return files;
}

// Reads the overlay's tables as if they were a game's own and compares the number of files: 10 in
// the game, 2 added and 1 removed must give 11.
void read_overlay(const LayeredRomFs& overlay, const RomImage& image, size_t game_file_count) {
    const auto view = parse_romfs_level3(overlay.metadata, 0);
    promised(succeeded(view), "an overlay's tables can be read");
    const auto files = all_files(*view);
    promised(files.size() == game_file_count + overlay.counts.added - overlay.counts.removed,
             "no file is lost");
    for (const RomFsFileEntry& file : files) {
        const u64 offset = view->data_start() + file.data_offset;
        // The size is compared with what is left after the offset, because adding the two could
        // wrap around. The first test keeps that subtraction from going below zero: in an overlay
        // of 100 bytes, a file at 90 may have 10.
        promised(offset <= overlay.size && file.data_size <= overlay.size - offset,
                 "a file lies in its overlay");
        // All 64 bytes are asked for whatever the file's size, so a read can run on past the
        // file's end.
        std::array<u8, 64> buffer;
        overlay.read_at(image, offset, buffer);
        overlay.file_bytes(offset, file.data_size);
    }
}

void read_romfs(const RomFsView& view, const RomImage& image, const path& mod_folder) {
    const auto files = all_files(view);
    for (const RomFsFileEntry& file : files) romfs_file_bytes(view, image.bytes(), file);
    succeeded(romfs_find_file(view, "data/levels/none"));
    const auto overlay = LayeredRomFs::build(view, image, mod_folder);
    // The build can fail, and it can also succeed without giving an overlay; only a real one is
    // read.
    if (succeeded(overlay) && *overlay) read_overlay(**overlay, image, files.size());
}

// Takes the result of opening a partition as it is, so both callers can pass theirs on and a
// failure ends here with its sentence checked.
void read_partition(const FsResult<Ncch>& partition, const path& mod_folder) {
    if (!succeeded(partition)) return;
    // A partition that opened must have a readable extended header, whereas the raw bytes in feed
    // may fail the same parser.
    promised(succeeded(parse_exheader(partition->exheader_bytes())), "the extended header is whole");
    if (const auto code = partition->exefs_section(".code")) succeeded(blz_decompress(*code));
    if (const auto icon = partition->exefs_section("icon")) parse_smdh(*icon);
    if (partition->romfs) read_romfs(*partition->romfs, *partition->image, mod_folder);
}

void read_archive(const std::shared_ptr<const RomImage>& image, const path& mod_folder) {
    if (const auto smdh = cia_smdh(image->bytes()))
        promised(parse_smdh(*smdh).has_value(), "an SMDH is whole");
    const auto cia = parse_cia(image->bytes());
    if (!succeeded(cia)) return;
    // These indexes are tried without asking how many contents the archive has.
    for (u16 index = 0; index < 3; ++index) cia_content_romfs(*cia, *image, index);
    is_encrypted(*cia, image->bytes());
    if (cia->is_update()) read_partition(open_cia_executable(*cia, image), mod_folder);
}

struct Images : FuzzTarget {
    Images() {
        // PATCHEOF is the smallest IPS patch, a header and an end mark with no records between
        // them, so sound.bin.ips is well formed and changes nothing.
        for (const char* file : {"romfs/data/title.bin", "romfs/added.bin", "romfs_ext/data/sound.bin.ips",
                                 "romfs_ext/readme.txt.stub"})
            put_file(mod / file, "PATCHEOF");
    }

    Seeds seeds() override {
        return seeds_of_titles({"packaged/game.cxi", "packaged/game.cci", "packaged/game.cia",
                                "packaged/host.cci", "packaged/host.cia", "packaged/game.level3",
                                "packaged/extras/update.cia", "packaged/extras/dlc.cia",
                                "packaged/encrypted/in_name.cxi"});
    }

    void feed(Input bytes) override {
        const auto image = std::make_shared<const RomImage>(std::vector(bytes.begin(), bytes.end()));
        read_partition(open_title_image(image), mod.path);
        read_archive(image, mod.path);
        // The tables are parsed from the input but read through the image; both hold the same
        // bytes, so the offsets agree.
        if (const auto level3 = parse_romfs_level3(bytes, 0); succeeded(level3))
            read_romfs(*level3, *image, mod.path);
        if (const auto child = find_dlp_child(bytes))
            promised(base::slice(bytes, child->offset, child->size).has_value(),
                     "a child lies in its cartridge");
        succeeded(parse_exheader(bytes));
        succeeded(blz_decompress(bytes));
        parse_smdh(bytes);
    }

    TempFolder mod;
};

const Listed<Images> listed("images");

} // namespace
