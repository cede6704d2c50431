/*
 * Turns a game's RomFS tables into an editable tree and lays a mod's host folders over it.
 * Directories and files sit in two flat vectors and refer to each other by index, so a removed
 * file keeps its slot and merely leaves its directory's list. `romfs` is merged before `romfs_ext`
 * is walked, so a patch works on a replaced or added file as it does on the game's own. Contents
 * stay where they are, as an image offset or a host path, until a patch needs the bytes. A host
 * file that can't be read ends the build, while a misfit entry is logged and passed over.
 */
#include "fs/mod_tree.h"

#include <set>
#include <unordered_map>

#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "fs/patch.h"
#include "fs/region.h"

namespace fs {

namespace {

using base::path_to_text;
using std::filesystem::path;

constexpr base::Log logger{"morvek_fs::layered"};

constexpr size_t deepest_folder = 64;

/// Beyond this the offsets of a mod's files, which follow the game's, could overflow.
constexpr u64 max_game_data_size = u64{1} << 62;

// `name` is the UTF-8 text that is matched against the tree, while `path` keeps the host's own
// form for opening the entry.
struct HostDirEntry {
    std::filesystem::path path;
    std::string name;
    bool is_directory;
};

/// The error names the file: it is one among many, and the caller's sentence only names the mod's folder.
FsError host_failure(const path& file, std::string_view reason) {
    return {fs_error::Io{base::fail("{}: {}", path_to_text(file), reason)}};
}

FsError past_the_image() {
    return {fs_error::MalformedRomFs{"a file runs past the end of the image"}};
}

FsResult<std::vector<u8>> read_host_file(const path& file) {
    auto bytes = base::read_file(file);
    if (!bytes) return host_failure(file, bytes.error().message);
    return std::move(*bytes);
}

FsResult<std::vector<HostDirEntry>> list_host_dir(const path& folder, const path& mod_folder) {
    const auto paths = base::list_folder(folder);
    if (!paths) return host_failure(folder, paths.error().message);
    std::vector<HostDirEntry> entries;
    for (const path& entry : *paths) {
        if (leads_out(entry, mod_folder)) continue;
        std::string name = path_to_text(entry.filename());
        if (is_system_file(name)) continue;
        // The text must convert back to the same file name. One that was altered on the way would
        // enter the tree under a name that the host entry doesn't have.
        if (base::is_utf8(name) && base::text_to_path(name) == entry.filename())
            entries.push_back({entry, std::move(name), base::is_folder(entry)});
        else
            logger.warn("mods: {} has a name a RomFS can't hold", base::lossy_utf8(path_to_text(entry)));
    }
    return entries;
}

// Goes through the directories with a stack of its own, so deep nesting in the image can't exhaust
// the call stack. `pending` pairs a directory's record with the index of its node. One `RomFsWalk`
// serves the entire copy, because it remembers which records it has handed out and so ends on
// tables that loop.
FsResult<ModTree> copy_game_tree(const RomFsView& view) {
    const auto root = romfs_root_dir(view);
    TRY(root);
    ModTree tree{.dirs = {RomFsDirNode{.name = root->name}}};
    RomFsWalk walk(view);
    for (std::vector<std::pair<RomFsDirEntry, size_t>> pending{{*root, 0}}; !pending.empty();) {
        // A value and not a reference: the pop destroys the element, and `emplace_back` below may
        // move the vector's storage.
        const auto [directory, node] = std::move(pending.back());
        pending.pop_back();
        for (RomFsFileEntry& file : walk.files(directory)) {
            // An end beyond 64 bits saturates and is refused by the limit in `build_mod_tree`; a
            // wrapped sum would look small and pass.
            tree.game_data_size =
                std::max(tree.game_data_size, saturating_add(file.data_offset, file.data_size));
            tree.dirs[node].files.push_back(tree.files.size());
            // The node keeps the offset within the RomFS data, the source gets the one within the
            // image. With data starting at 0x1000, a file at 0x200 has the source offset 0x1200.
            tree.files.push_back({{std::move(file.name), node, file.data_offset, file.data_size},
                                  RomFsImageSlice{saturating_add(view.data_start(), file.data_offset)}});
        }
        for (const RomFsDirEntry& child : walk.subdirs(directory))
            pending.emplace_back(child, add_romfs_dir(tree.dirs, node, child.name));
    }
    return tree;
}

/// Where a mod's paths begin: in a nameless directory when the root holds nothing else.
size_t base_directory(const ModTree& tree) {
    const RomFsDirNode& root = tree.dirs[0];
    // If node 1 is the root's sole child and has no name, the result is 1 and a mod's `a/b` lands
    // beneath it. A file or a second child in the root makes it 0.
    const bool wrapped =
        root.files.empty() && root.children.size() == 1 && tree.dirs[root.children[0]].name.empty();
    return wrapped ? root.children[0] : 0;
}

/// Finds the files, or the subdirectories, of one directory by name. It is fast, since a pack of voices
/// replaces tens of thousands of files in one.
class NameIndex {
public:
    // Names that differ only in ASCII case share one key, and the spelling is kept beside the
    // index so that `find` can prefer the exact one.
    void add(const std::string& name, size_t node) {
        namesakes[base::ascii_lower(name)].push_back({name, node});
    }

    /// The exact name, or else the first that differs only in ASCII case.
    std::optional<size_t> find(const std::string& name) {
        // `operator[]` creates an empty list for an unknown name, so emptiness is what tells that
        // nothing was found.
        const std::vector<Named>& list = namesakes[base::ascii_lower(name)];
        if (list.empty()) return std::nullopt;
        // With `Voice.bin` and `voice.bin` both present, either finds itself, while `VOICE.BIN`
        // finds the one that was added first.
        const auto exact = std::ranges::find(list, name, &Named::first);
        return (exact != list.end() ? *exact : list.front()).second;
    }

    // Hides the file from later lookups and notes its index. The directory's own list still names
    // it until `apply_romfs_ext` prunes that list.
    void remove(const std::string& name, size_t node) {
        std::erase_if(namesakes[base::ascii_lower(name)],
                      [&](const Named& named) { return named.second == node; });
        removed.insert(node);
    }
    bool was_removed(size_t node) const { return removed.contains(node); }

private:
    using Named = std::pair<std::string, size_t>;

    std::unordered_map<std::string, std::vector<Named>> namesakes;
    std::set<size_t> removed;
};

// The index is a snapshot of the directory. Code that adds a file to the tree afterwards has to
// add it here as well, as `merge_host_file` does.
NameIndex files_in(const ModTree& tree, size_t dir) {
    NameIndex files;
    for (const size_t file : tree.dirs[dir].files) files.add(tree.files[file].node.name, file);
    return files;
}

NameIndex directories_in(const ModTree& tree, size_t dir) {
    NameIndex directories;
    for (const size_t child : tree.dirs[dir].children) directories.add(tree.dirs[child].name, child);
    return directories;
}

FsResult<void> merge_host_file(ModTree& tree, const HostDirEntry& entry, size_t dir, NameIndex& files) {
    const auto size = base::size_of_file(entry.path);
    if (!size) return host_failure(entry.path, size.error().message);

    if (const auto found = files.find(entry.name)) {
        // A replaced file keeps the game's spelling and its place in the directory; just its size
        // and source change.
        tree.files[*found].node.data_size = *size;
        tree.files[*found].source = RomFsHostFile{entry.path};
        ++tree.counts.replaced;
    } else {
        // The new file is indexed at once, so a later host entry that differs only in case
        // replaces it instead of adding a twin. Its index is the vector's size before the push
        // below.
        files.add(entry.name, tree.files.size());
        tree.dirs[dir].files.push_back(tree.files.size());
        tree.files.push_back(
            {{.name = entry.name, .parent = dir, .data_size = *size}, RomFsHostFile{entry.path}});
        ++tree.counts.added;
    }
    return {};
}

/// A link may lead back to a folder that is being merged.
bool leads_in_circles(const path& folder, const std::vector<path>& ancestors) {
    const auto is_folder_itself = [&](const path& ancestor) {
        // On an error `equivalent` gives false, so a folder that can't be compared counts as a
        // different one. The depth limit still ends the descent then.
        std::error_code unknown;
        return std::filesystem::equivalent(folder, ancestor, unknown);
    };
    // The list holds the mod's folder and `romfs` too, so folders up to 63 levels below `romfs`
    // are merged and those on the 64th are left out.
    return ancestors.size() > deepest_folder || std::ranges::any_of(ancestors, is_folder_itself);
}

/// The first of the ancestors is the mod's own folder.
FsResult<void> merge_host_dir(ModTree& tree, const path& folder, size_t dir, std::vector<path> ancestors) {
    const auto entries = list_host_dir(folder, ancestors.front());
    TRY(entries);
    // This has to come before the entries are checked, or a link to this very folder would go
    // unnoticed for one more level.
    ancestors.push_back(folder);
    NameIndex files = files_in(tree, dir), directories = directories_in(tree, dir);
    for (const HostDirEntry& entry : *entries) {
        if (!entry.is_directory) {
            TRY(merge_host_file(tree, entry, dir, files));
        } else if (leads_in_circles(entry.path, ancestors)) {
            logger.warn("mods: {} lies too deep or inside itself, it is left out", path_to_text(entry.path));
        } else {
            // A match keeps the game's directory and its spelling. A new directory is indexed at
            // once, so `Voice` and `voice` on a case-sensitive host end up in one.
            const auto found = directories.find(entry.name);
            const size_t child = found ? *found : add_romfs_dir(tree.dirs, dir, entry.name);
            if (!found) directories.add(entry.name, child);
            TRY(merge_host_dir(tree, entry.path, child, ancestors));
        }
    }
    return {};
}

// Copies the contents from whichever source holds them now. Owned bytes are the result of an
// earlier patch, so a second patch for the same file builds on the first.
FsResult<std::vector<u8>> current_contents(const ModTree::File& file, const RomImage& image) {
    if (const auto* owned = std::get_if<RomFsOwnedBytes>(&file.source)) return owned->bytes;
    if (const auto* host = std::get_if<RomFsHostFile>(&file.source)) return read_host_file(host->path);
    // Offset and size are the image's own claims and may not fit it. That ends the build, unlike a
    // patch that merely fails to apply.
    const auto bytes =
        base::slice(image.bytes(), std::get<RomFsImageSlice>(file.source).offset, file.node.data_size);
    if (!bytes) return past_the_image();
    return std::vector<u8>(bytes->begin(), bytes->end());
}

FsResult<void> patch_file(ModTree& tree, size_t index, const path& patch_path, ApplyPatch apply,
                          const RomImage& image) {
    ModTree::File& file = tree.files[index];
    const auto patch = read_host_file(patch_path);
    TRY(patch);
    const auto contents = current_contents(file, image);
    TRY(contents);
    auto patched = apply(*patch, *contents);
    // A patch that doesn't apply is no error for the mod as a whole: the file keeps its contents
    // and size, and isn't counted.
    if (!patched) {
        logger.warn("mods: {}: {}", path_to_text(patch_path), patched.error());
        return {};
    }
    // The size is taken first, since the move below leaves `patched` without its bytes.
    file.node.data_size = patched->size();
    file.source = RomFsOwnedBytes{std::move(*patched)};
    ++tree.counts.patched;
    return {};
}

FsResult<void> apply_patch_or_stub(ModTree& tree, const HostDirEntry& entry, NameIndex& files,
                                   const RomImage& image) {
    // The last dot decides: `bgm.bin.IPS` is an `ips` patch for `bgm.bin`.
    const size_t dot = entry.name.rfind('.');
    const std::string extension =
        dot == std::string::npos ? "" : base::ascii_lower(entry.name.substr(dot + 1));
    if (extension != "ips" && extension != "bps" && extension != "stub") {
        logger.warn("mods: {} is not a patch or a stub", path_to_text(entry.path));
        return {};
    }
    // `dot` is a real position here, because a name without one has no extension and was turned
    // away above.
    const std::string name = entry.name.substr(0, dot);
    const auto file = files.find(name);
    if (!file) {
        logger.warn("mods: {} is for a file the game doesn't have", path_to_text(entry.path));
        return {};
    }
    if (extension != "stub")
        return patch_file(tree, *file, entry.path, extension == "bps" ? apply_bps : apply_ips, image);
    files.remove(name, *file);
    ++tree.counts.removed;
    return {};
}

// Follows the folders of `romfs_ext` down the tree without creating directories. Going down takes
// an existing child in the tree, so a link that loops runs out at the tree's own depth and no list
// of ancestors is needed.
FsResult<void> apply_romfs_ext(ModTree& tree, const path& folder, size_t dir, const RomImage& image,
                               const path& mod_folder) {
    const auto entries = list_host_dir(folder, mod_folder);
    TRY(entries);
    NameIndex files = files_in(tree, dir), directories = directories_in(tree, dir);
    for (const HostDirEntry& entry : *entries) {
        if (!entry.is_directory)
            TRY(apply_patch_or_stub(tree, entry, files, image));
        else if (const auto child = directories.find(entry.name))
            TRY(apply_romfs_ext(tree, entry.path, *child, image, mod_folder));
        else
            logger.warn("mods: {} is for a directory the game doesn't have", path_to_text(entry.path));
    }
    // One pass serves the directory's stubs together, where erasing per stub would search a list
    // of perhaps tens of thousands again and again.
    std::erase_if(tree.dirs[dir].files, [&](size_t file) { return files.was_removed(file); });
    return {};
}

} // namespace

bool leads_out(const path& entry, const path& mod_folder) {
    // A link that stays within the mod's folder is let through.
    if (!base::is_link(entry) || base::lies_in(entry, mod_folder)) return false;
    logger.warn("mods: {} leads out of the mod's folder, it is left out",
                base::lossy_utf8(path_to_text(entry)));
    return true;
}

bool is_system_file(std::string_view name) {
    // These are in lower case because the name is lowered before it is compared; an entry with a
    // capital would not match.
    constexpr std::string_view names[] = {".ds_store",   "__macosx",    "thumbs.db",
                                          "ehthumbs.db", "desktop.ini", ".directory"};
    return name.starts_with("._") || std::ranges::count(names, base::ascii_lower(name)) > 0;
}

FsResult<ModTree> build_mod_tree(const RomFsView& view, const RomImage& image, const path& mod_folder) {
    auto tree = copy_game_tree(view);
    TRY(tree);
    const size_t top = base_directory(*tree);
    // A missing folder just skips its step. The folder itself is tested for leading out here,
    // since `list_host_dir` tests only what lies inside.
    if (const path files = mod_folder / "romfs"; base::is_folder(files) && !leads_out(files, mod_folder))
        TRY(merge_host_dir(*tree, files, top, {mod_folder}));
    if (const path patches = mod_folder / "romfs_ext";
        base::is_folder(patches) && !leads_out(patches, mod_folder))
        TRY(apply_romfs_ext(*tree, patches, top, image, mod_folder));
    if (tree->game_data_size > max_game_data_size) return past_the_image();
    return tree;
}

} // namespace fs
