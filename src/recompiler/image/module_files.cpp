/*
 * Walks a title's RomFS for module files and parses them, from replacement bytes if there are any
 * and otherwise from the title. A `ModuleReader` holds the limit on stored bytes for one search,
 * so the whole folder tree shares it. Both entry points look up the root first, because the reader
 * dereferences the RomFS as soon as it is built.
 */
#include "recompiler/image/module_files.h"

#include "base/text.h"

namespace recompiler {
namespace {

std::string joined(const std::string& prefix, const std::string& name) {
    return prefix.empty() || name.empty() ? prefix + name : prefix + '/' + name;
}

class ModuleReader {
public:
    ModuleReader(const TitleImage& image, const ReplacementFile& replacement)
        : title(image), replacement_file(replacement), walk(*image.romfs) {}

    std::optional<ModuleFile> read_cro(const std::string& path, const fs::RomFsFileEntry& entry) {
        // An empty `std::function` throws when called, hence the test. Replacement bytes do not
        // count towards the limit.
        std::optional<std::vector<u8>> bytes = replacement_file ? replacement_file(path) : std::nullopt;
        if (!bytes) bytes = stored_bytes(entry);
        if (!bytes) return std::nullopt;
        std::optional<CroModule> tables = parse_cro(*bytes);
        if (!tables) return std::nullopt;
        return ModuleFile{std::move(*tables), std::move(*bytes)};
    }

    void read_folder(const fs::RomFsDirEntry& folder, const std::string& path, int depth,
                     std::vector<ModuleFile>& modules) {
        for (const fs::RomFsFileEntry& entry : walk.files(folder)) {
            if (!base::ascii_lower(entry.name).ends_with(".cro")) continue;
            if (auto module = read_cro(joined(path, entry.name), entry))
                modules.push_back(std::move(*module));
        }
        // The root has depth 0, so files at depth 64 are still read but the folders beside them
        // are not entered.
        if (depth == max_module_folder_depth) return;
        for (const fs::RomFsDirEntry& child : walk.subdirs(folder))
            read_folder(child, joined(path, child.name), depth + 1, modules);
    }

private:
    std::optional<std::vector<u8>> stored_bytes(const fs::RomFsFileEntry& entry) {
        const auto bytes = romfs_file_bytes(*title.romfs, title.file.bytes(), entry);
        // A file too large for what is left is passed over without using any of it: with 10 MiB
        // left, one of 12 is skipped and a later one of 4 is read.
        if (!bytes || bytes->size() > allowance) return std::nullopt;
        allowance -= bytes->size();
        return std::vector<u8>(bytes->begin(), bytes->end());
    }

    const TitleImage& title;
    const ReplacementFile& replacement_file;
    fs::RomFsWalk walk;
    u64 allowance = max_module_bytes;
};

std::optional<fs::RomFsDirEntry> romfs_root(const TitleImage& title) {
    if (!title.romfs) return std::nullopt;
    const fs::FsResult<fs::RomFsDirEntry> root = romfs_root_dir(*title.romfs);
    return root ? std::optional(*root) : std::nullopt;
}

} // namespace

std::vector<ModuleFile> read_cro_modules(const TitleImage& title, const ReplacementFile& replacement_file) {
    std::vector<ModuleFile> modules;
    if (const auto root = romfs_root(title))
        ModuleReader(title, replacement_file).read_folder(*root, "", 0, modules);
    return modules;
}

std::optional<ModuleFile> read_static_crs(const TitleImage& title, const ReplacementFile& replacement_file) {
    const std::string name = "static.crs";
    const auto root = romfs_root(title);
    if (!root) return std::nullopt;
    // The first match in the root counts. A replacement is asked for only when the RomFS has such
    // a file, and under the lower-case name whatever the stored case.
    for (const fs::RomFsFileEntry& entry : romfs_dir_files(*title.romfs, *root))
        if (base::ascii_lower(entry.name) == name)
            return ModuleReader(title, replacement_file).read_cro(name, entry);
    return std::nullopt;
}

} // namespace recompiler
