/*
 * Builds a RomFS with a mod's changes and serves reads from it. `build` gets the merged tree, and
 * `lay_out` gives each replaced, added or patched file a place after the game's data, then makes
 * the tables that describe the result. `read_at` puts a requested range together from those tables
 * and from the extents, which must stay sorted by offset and must not overlap, as both lookups are
 * binary searches.
 */
#include "fs/layered.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"

namespace fs {

namespace {

constexpr base::Log logger{"morvek_fs::layered"};

/// Where the file is too short, the buffer stays as it is.
void read_host_file_at(const std::filesystem::path& path, u64 offset, std::span<u8> buffer) {
    const auto file = base::open_file(path, "rb");
    const bool reached = file && base::seek_file(file->get(), offset);
    const bool filled = reached && std::fread(buffer.data(), 1, buffer.size(), file->get()) == buffer.size();
    // A read that merely meets the end of the file gives no warning; `ferror` tells it from a real
    // failure. `reached` is tested first because `file` may be empty.
    if (!reached || (!filled && std::ferror(file->get())))
        logger.warn("mods: {} can't be read", base::path_to_text(path));
}

// Copies the whole length or nothing. When `slice` gives no bytes, the zeros that both callers of
// `read_source` put in the buffer remain.
void copy_if_there(std::span<const u8> from, u64 offset, std::span<u8> buffer) {
    if (const auto bytes = base::slice(from, offset, buffer.size()))
        std::ranges::copy(*bytes, buffer.begin());
}

void read_source(const RomFsSource& source, std::span<const u8> image, u64 offset, std::span<u8> buffer) {
    if (buffer.empty()) return;
    std::visit(overloaded{
                   [&](const RomFsImageSlice& slice) { copy_if_there(image, slice.offset + offset, buffer); },
                   [&](const RomFsHostFile& file) { read_host_file_at(file.path, offset, buffer); },
                   [&](const RomFsOwnedBytes& owned) { copy_if_there(owned.bytes, offset, buffer); },
               },
               source);
}

/// The game's data stays where it was as one extent, and the mod's files follow it.
LayeredRomFs lay_out(ModTree tree, u64 game_data_start) {
    LayeredRomFs layered{.counts = tree.counts};
    layered.extents.push_back({RomFsImageSlice{game_data_start}, 0, tree.game_data_size});
    // Until the tables exist, offsets count from the start of the file data. If the alignment were
    // 16, with 100 bytes of game data, mod files of 20 and 5 bytes would go to 112 and 144, and
    // `next_free` would end at 160.
    u64 next_free = align_up(tree.game_data_size, romfs_data_alignment);

    // Removed files are in no directory's list, and get no record.
    std::vector<RomFsFileNode> files;
    for (RomFsDirNode& dir : tree.dirs) {
        // Each index is rewritten from `tree.files` to the compact `files`: with file 1 removed, 0
        // and 2 become 0 and 1. Nodes and sources are moved out, so a file may be listed only
        // once.
        for (size_t& index : dir.files) {
            auto& [node, source] = tree.files[index];
            if (!std::holds_alternative<RomFsImageSlice>(source)) {
                node.data_offset = next_free;
                layered.extents.push_back({std::move(source), next_free, node.data_size});
                next_free = align_up(next_free + node.data_size, romfs_data_alignment);
            }
            index = files.size();
            files.push_back(std::move(node));
        }
    }

    layered.metadata = build_romfs_metadata(tree.dirs, files);
    // Only now is the size of the tables known, so the extents move up by it. The nodes keep
    // offsets that count from the start of the file data.
    for (RomFsExtent& extent : layered.extents) extent.offset += layered.metadata.size();
    layered.size = layered.metadata.size() + next_free;
    return layered;
}

} // namespace

FsResult<std::shared_ptr<const LayeredRomFs>>
LayeredRomFs::build(const RomFsView& view, const RomImage& image, const std::filesystem::path& mod_folder) {
    auto tree = build_mod_tree(view, image, mod_folder);
    TRY(tree);
    // Null here is a success, not an error, so callers have to test the pointer as well as the
    // result.
    if (tree->counts == ModCounts{}) return nullptr;
    return std::make_shared<const LayeredRomFs>(lay_out(std::move(*tree), view.data_start()));
}

size_t LayeredRomFs::read_at(const RomImage& image, u64 offset, std::span<u8> buffer) const {
    // This also keeps `size - offset` below from wrapping around.
    if (offset >= size) return 0;
    buffer = buffer.first(std::min<u64>(buffer.size(), size - offset));
    std::fill(buffer.begin(), buffer.end(), u8{0});
    const u64 end = offset + buffer.size();
    if (offset < metadata.size())
        copy_if_there(metadata, offset, buffer.first(std::min<u64>(end, metadata.size()) - offset));

    const auto ends_before = [&](const RomFsExtent& extent) {
        return extent.offset + extent.length <= offset;
    };
    // The search skips extents that end at or before `offset`. With extents at 1000 to 1100 and
    // 1112 to 1132, a read of 30 bytes from 1095 takes 5 bytes from the first, leaves 12 zeros for
    // the gap and takes 13 from the second.
    for (auto extent = std::ranges::partition_point(extents, ends_before);
         extent != extents.end() && extent->offset < end; ++extent) {
        const u64 from = std::max(offset, extent->offset);
        const u64 to = std::min(end, extent->offset + extent->length);
        read_source(extent->source, image.bytes(), from - extent->offset,
                    buffer.subspan(from - offset, to - from));
    }
    return buffer.size();
}

std::optional<std::vector<u8>> LayeredRomFs::file_bytes(u64 offset, u64 length) const {
    // Empty files share their offset with what follows them.
    for (auto extent = std::ranges::lower_bound(extents, offset, {}, &RomFsExtent::offset);
         extent != extents.end() && extent->offset == offset; ++extent) {
        if (extent->length != length || std::holds_alternative<RomFsImageSlice>(extent->source)) continue;
        std::vector<u8> bytes(length);
        // The image can be left empty because slices of it were skipped above.
        read_source(extent->source, {}, 0, bytes);
        return bytes;
    }
    return std::nullopt;
}

} // namespace fs
