/*
 * Turns a folder into a table from texture hashes to pack entries, and looks textures up in it.
 * Loading lists all files first, since pack.json may lie anywhere among them and decides how the
 * pictures are interpreted. Pictures are judged by their names alone; their contents are read
 * later, when an entry is asked for its picture. A lookup tries the pack's own kind of hash and
 * then the other.
 */
#include "gpu/pack/pack.h"

#include <algorithm>
#include <set>

#include "base/files.h"
#include "base/text.h"
#include "gpu/pack/log.h"
#include "gpu/pack/names.h"

namespace gpu {

namespace {

using Path = std::filesystem::path;

constexpr u32 max_depth = 64;

/// Lists files depth first, each folder sorted by name. A folder that links lead to twice is listed once.
void walk_pack_dir(const Path& folder, u32 depth, std::set<Path>& visited, std::vector<Path>& files) {
    std::error_code error;
    const Path real = std::filesystem::canonical(folder, error);
    // Resolved paths expose links that lead back to a folder already listed, which would otherwise
    // recurse. Where resolving fails, only the top folder is still tried.
    const bool fresh = error ? depth == 0 : visited.insert(real).second;
    if (!fresh || depth > max_depth) return;
    for (const Path& entry : base::list_folder(folder).value_or({})) {
        if (base::is_folder(entry))
            walk_pack_dir(entry, depth + 1, visited, files);
        else
            files.push_back(entry);
    }
}

/// A pack is often unpacked with a folder of its own around it, so the file may lie further down.
Path choose_pack_json(const Path& folder, const std::vector<Path>& files) {
    const Path name = "pack.json";
    const auto depth = [](const Path& path) { return std::distance(path.begin(), path.end()); };
    const Path* nearest = nullptr;
    for (const Path& file : files) {
        // The strict comparison keeps the first of several files at the same depth, in the order
        // of the walk.
        if (file.filename() == name && (!nearest || depth(file) < depth(*nearest))) nearest = &file;
    }
    // When none was found, this path leads to no file, from which `parse_pack_json` makes the
    // defaults.
    if (!nearest || *nearest == folder / name) return folder / name;
    pack_log.info("the texture pack's pack.json is {}", base::path_to_text(*nearest));
    return *nearest;
}

enum class FileKind : u8 { picture, compressed_picture, other };

FileKind kind_of(std::string_view name) {
    const std::string lower = base::ascii_lower(name);
    const auto pieces = base::split(lower, '.');
    // "a.png" and "a.b.png" pass, while "a" and "a.b.c.png" have too few or too many pieces.
    // "a.norm.png" is sorted out below as a normal map.
    if (!base::is_utf8(name) || pieces.size() < 2 || pieces.size() > 3) return FileKind::other;
    if (pieces.back() == "dds" || pieces.back() == "ktx") return FileKind::compressed_picture;
    const bool is_normal_map = pieces.size() == 3 && pieces[1] == "norm";
    return pieces.back() == "png" && !is_normal_map ? FileKind::picture : FileKind::other;
}

std::vector<u64> hashes_of(const std::string& name, const PackJson& json) {
    const auto mapped = json.textures.find(name);
    std::vector<u64> hashes = mapped != json.textures.end() ? mapped->second : std::vector<u64>();
    const auto own = hash_in_picture_name(name);
    // A hash that pack.json already gives for this file is not added again, or the file would
    // compete with itself and count as left out.
    if (own && std::ranges::count(hashes, *own) == 0) hashes.push_back(*own);
    return hashes;
}

} // namespace

std::shared_ptr<const TexturePack> load_texture_pack(const Path& folder) {
    if (!base::is_folder(folder)) return nullptr;
    std::set<Path> visited;
    std::vector<Path> files;
    walk_pack_dir(folder, 0, visited, files);
    const PackJson json = parse_pack_json(choose_pack_json(folder, files));

    TexturePack pack{.hash_mode = json.hash_mode};
    size_t compressed = 0, left_out = 0;
    for (const Path& file : files) {
        const std::string name = base::path_to_text(file.filename());
        const FileKind kind = kind_of(name);
        compressed += kind == FileKind::compressed_picture;
        if (kind != FileKind::picture) continue;
        // `emplace` keeps an entry that is already there, so the first file in the order of the
        // walk wins a hash, and each later one adds 1 to `left_out`. A file with several hashes
        // gets an entry for each, with its own state.
        for (const u64 hash : hashes_of(name, json))
            left_out +=
                !pack.pictures.emplace(hash, std::make_shared<PackEntry>(file, hash, !json.flip_png_files))
                     .second;
    }

    const std::string place = base::path_to_text(folder);
    if (compressed > 0)
        pack_log.warn(
            "{} pictures of the texture pack in {} are DDS or KTX, which Morvek does not read, only PNG",
            compressed, place);
    // Comes after the warning, so that a pack of nothing but DDS or KTX files still explains
    // itself. Null spares the callers from hashing textures for an empty table.
    if (pack.pictures.empty()) return nullptr;
    pack_log.info("texture pack in {}, {} pictures, textures hashed {}{}", place, pack.pictures.size(),
                  pack.hash_mode == HashMode::raw ? "by their bytes" : "as Verev uploaded them",
                  left_out > 0 ? fmt::format(", {} files left out for another of the same hash", left_out)
                               : "");
    return std::make_shared<const TexturePack>(std::move(pack));
}

std::shared_ptr<PackEntry> find_pack_picture(const TexturePack& pack, const GuestTexture& texture,
                                             std::vector<u8>& scratch) {
    const HashMode other = pack.hash_mode == HashMode::raw ? HashMode::upload : HashMode::raw;
    // The second hash is computed only if the first finds nothing. A texture that has no hash of
    // one kind, such as an upload hash for a size that is not whole tiles, can still be found by
    // the other.
    for (const HashMode mode : {pack.hash_mode, other}) {
        const auto hash = texture_pack_hash(mode, texture, scratch);
        const auto found = hash ? pack.pictures.find(*hash) : pack.pictures.end();
        if (found != pack.pictures.end()) return found->second;
    }
    return nullptr;
}

} // namespace gpu
