/*
 * Reads packaged titles, writes files and unpacks RomFS data for tests, turning failed results
 * into exceptions. `files_in_level3` parses bytes such as `level3_of` gives, then walks the
 * directory tree from its root into a map.
 */
#include "support/packaged.h"

#include "base/bytes.h"
#include "base/files.h"
#include "support/sandbox.h"

using namespace fs;

namespace {

template <class T, class E> T or_throw(base::Result<T, E> result) {
    if (!result) throw std::runtime_error(fmt::format("{}", result.error()));
    // A `void` result has nothing to move out, so this line is compiled only for the other types.
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// Recurses with `prefix` as the path so far. Each child directory adds its name and a slash, so
// file c in a/b is stored as "a/b/c".
void collect_files(std::map<std::string, std::string>& files, const RomFsView& view,
                   std::span<const u8> level3, const RomFsDirEntry& directory, const std::string& prefix) {
    for (const RomFsFileEntry& file : romfs_dir_files(view, directory))
        files[prefix + file.name] = base::text_of(romfs_file_bytes(view, level3, file).value());
    for (const RomFsDirEntry& child : romfs_dir_subdirs(view, directory))
        collect_files(files, view, level3, child, prefix + child.name + "/");
}

} // namespace

std::filesystem::path packaged_file(std::string_view name) {
    return title_file("packaged") / name;
}

std::vector<u8> packaged_bytes(std::string_view name) {
    return or_throw(base::read_file(packaged_file(name)));
}

Ncch open_packaged(std::string_view name) {
    return or_throw(open_title_image(packaged_file(name)));
}

void put_file(const std::filesystem::path& path, std::span<const u8> bytes) {
    or_throw(base::create_folders(path.parent_path()));
    or_throw(base::write_file(path, bytes));
}

void put_file(const std::filesystem::path& path, std::string_view text) {
    put_file(path, base::bytes_of(text));
}

std::vector<u8> level3_of(const Ncch& partition) {
    // Without an overlay the copy runs from the level 3 offset to the end of the image's bytes,
    // along with anything that follows level 3.
    if (!partition.overlay) {
        const auto rest = partition.image->bytes().subspan(partition.romfs.value().level3_offset);
        return {rest.begin(), rest.end()};
    }
    std::vector<u8> level3(partition.overlay->size);
    partition.overlay->read_at(*partition.image, 0, level3);
    return level3;
}

std::map<std::string, std::string> files_in_level3(std::span<const u8> level3) {
    const RomFsView view = or_throw(parse_romfs_level3(level3, 0));
    std::map<std::string, std::string> files;
    collect_files(files, view, level3, or_throw(romfs_root_dir(view)), "");
    return files;
}
