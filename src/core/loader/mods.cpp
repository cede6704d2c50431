/*
 * Turns the files of a title's mod folder into changes to a loaded title. `apply_mods` swaps the
 * extended header and lays the file trees over the game and its update, while `patched_code`
 * builds the code image from the title's own code, a replacement and patches. Both find the folder
 * through the program id in the game's header. `patched_code` reads `game.exheader` and
 * `game.update`, so the update has to be linked and `apply_mods` run before it if the mod's header
 * is to count. A mod file that can't be used is passed over and what stood before it stays.
 */
#include "core/loader/mods.h"

#include "base/files.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/id_path.h"
#include "fs/blz.h"
#include "fs/mod_tree.h"
#include "fs/patch.h"

namespace core {

namespace {

using base::path_to_text;
using std::filesystem::path;

constexpr base::Log logger{"morvek_core::mods"};

constexpr std::string_view exheader_file = "exheader.bin";
constexpr std::string_view code_file = "code.bin";

// Pairs a file name with the function that applies its format, so `has_mods` and `patched_code` go
// through the same table.
struct CodePatch {
    std::string_view file;
    fs::ApplyPatch apply;
};
// The order here is the order of application: a BPS patch sees the code that the IPS patch left.
constexpr CodePatch code_patches[] = {{"code.ips", fs::apply_ips}, {"code.bps", fs::apply_bps}};

// A folder that can't be listed counts as empty, and so does one that holds nothing but system
// files.
bool has_entries(const path& folder) {
    return std::ranges::any_of(base::list_folder(folder).value_or({}), [](const path& entry) {
        return !fs::is_system_file(path_to_text(entry.filename()));
    });
}

// `lay_mods` answers on two levels: an error when the folder can't be used, and otherwise counts
// that are absent when nothing changed.
void lay_over_game(fs::Ncch& game, const path& folder) {
    const auto laid = game.lay_mods(folder);
    if (!laid)
        logger.warn("mods: {} can't be laid over the game: {}", path_to_text(folder), laid.error());
    else if (const auto& counts = *laid)
        logger.info("mods from {}: {} files replaced, {} added, {} patched, {} removed", path_to_text(folder),
                    counts->replaced, counts->added, counts->patched, counts->removed);
    else
        logger.info("mods: {} changes nothing in the game's files", path_to_text(folder));
}

// The same mod folder that goes over the game goes over the update too. An update that stays
// unchanged gets no line in the log.
void lay_over_update(fs::Ncch& update, const path& folder) {
    const auto laid = update.lay_mods(folder);
    if (!laid)
        logger.warn("mods: {} can't be laid over the update: {}", path_to_text(folder), laid.error());
    else if (const auto& counts = *laid)
        logger.info("mods over the update's files: {} replaced, {} added, {} patched, {} removed",
                    counts->replaced, counts->added, counts->patched, counts->removed);
}

// An update's code takes the place of the game's, so the recursion ends at the title that supplies
// the section. The compression flag is read from that same title's header, not from the game's.
fs::FsResult<std::vector<u8>> own_code(const fs::Ncch& title) {
    if (title.update) return own_code(*title.update);
    const auto stored = title.exefs_section(".code");
    if (!stored) return fs::FsError{fs::fs_error::NoCodeSection{}};
    if (title.exheader.code_compressed) return fs::blz_decompress(*stored);
    return std::vector<u8>(stored->begin(), stored->end());
}

// A file shorter than the end of the data segment is tried as compressed. With data at code offset
// 0x5000 and 0x1000 bytes long, that is any file below 0x6000 bytes. If decompression fails, the
// bytes stay as they were read.
void replace_code(std::vector<u8>& code, const path& file, const fs::ExHeader& exheader) {
    auto replacement = base::read_file(file);
    if (!replacement) {
        logger.warn("mods: {}: {}", path_to_text(file), replacement.error());
        return;
    }
    code = std::move(*replacement);
    // Only its size tells that it may be compressed.
    if (code.size() < exheader.data_code_offset() + exheader.data.size)
        if (auto plain = fs::blz_decompress(code)) code = std::move(*plain);
    logger.info("mods: the game's code is {}", path_to_text(file));
}

// `code` is assigned only on success, so after a failed patch the next one still works on the last
// good image. A read error is wrapped as an `Io` error to share the one warning below.
void patch_code(std::vector<u8>& code, const path& file, fs::ApplyPatch apply) {
    const auto patch = base::read_file(file);
    auto patched = patch ? apply(*patch, code) : fs::FsError{fs::fs_error::Io{patch.error()}};
    if (!patched) {
        logger.warn("mods: {}: {}", path_to_text(file), patched.error());
        return;
    }
    code = std::move(*patched);
    logger.info("mods: {} patched the game's code", path_to_text(file));
}

} // namespace

path mods_dir(const path& data_dir, u64 program_id) {
    return path_of_id(data_dir / "mods", program_id);
}

path mod_textures_dir(const path& data_dir, u64 program_id) {
    return mods_dir(data_dir, program_id) / "textures";
}

// A candidate in "exefs" that is missing or that `leads_out` refuses does not end the search; the
// mod's own folder is tried next. The folder is checked as well as the file.
std::optional<path> mod_file(const path& mod_folder, std::string_view name) {
    for (const path& folder : {mod_folder / "exefs", mod_folder})
        if (path file = folder / base::text_to_path(name);
            base::is_file(file) && !fs::leads_out(folder, mod_folder) && !fs::leads_out(file, mod_folder))
            return file;
    return std::nullopt;
}

// Presence is enough here: an "exheader.bin" counts even if `read_exheader_override` would refuse
// it later, so true does not promise that anything changes.
bool has_mods(const path& data_dir, u64 program_id) {
    const path folder = mods_dir(data_dir, program_id);
    if (!base::is_folder(folder)) return false;
    const auto has_patch = [&](const CodePatch& patch) { return mod_file(folder, patch.file).has_value(); };
    return has_entries(folder / "romfs") || has_entries(folder / "romfs_ext") ||
           mod_file(folder, code_file) || std::ranges::any_of(code_patches, has_patch) ||
           base::is_file(folder / exheader_file);
}

std::optional<ExHeaderOverride> read_exheader_override(const fs::Ncch& game, const path& data_dir) {
    const path folder = mods_dir(data_dir, game.header.program_id), file = folder / exheader_file;
    if (!base::is_file(file) || fs::leads_out(file, folder)) return std::nullopt;
    const auto contents = base::read_file(file);
    if (!contents) return std::nullopt;
    // A longer file is accepted, and only its first `exheader_size` bytes are used. A shorter one
    // would make the load below read past its end.
    if (contents->size() < fs::exheader_size) {
        logger.warn("mods: {} is {} bytes, an exheader has {}", path_to_text(file), contents->size(),
                    fs::exheader_size);
        return std::nullopt;
    }

    // The lowest flag bit says whether the stored code is compressed, and that code still comes
    // from the game. For a game with plain code, a flag byte of 0x03 becomes 0x02. It is set
    // before parsing so that `bytes` and `parsed` agree.
    auto bytes = base::load<std::array<u8, fs::exheader_size>>(contents->data());
    bytes[fs::exheader_flags_offset] =
        (bytes[fs::exheader_flags_offset] & ~1u) | u32{game.exheader.code_compressed};
    auto parsed = fs::parse_exheader(bytes);
    if (!parsed) {
        logger.warn("mods: {}: {}", path_to_text(file), parsed.error());
        return std::nullopt;
    }
    // The start of the code serves as the test of identity, since a header for another layout
    // would map the segments at the wrong addresses.
    if (parsed->text.address != game.exheader.text.address) {
        logger.warn("mods: {} is not this game's exheader, or is still encrypted, it is left out",
                    path_to_text(file));
        return std::nullopt;
    }
    return ExHeaderOverride{bytes, std::move(*parsed)};
}

void apply_mods(fs::Ncch& game, const std::optional<path>& data_dir) {
    if (!data_dir) return;
    const path folder = mods_dir(*data_dir, game.header.program_id);
    if (!base::is_folder(folder)) return;
    // The override is checked against the game's own header, so it has to be read before that
    // header is overwritten.
    if (auto replacement = read_exheader_override(game, *data_dir)) {
        logger.info("mods: the game's exheader is {}", path_to_text(folder / exheader_file));
        game.exheader = std::move(replacement->parsed);
    }
    lay_over_game(game, folder);
    if (game.update) lay_over_update(*game.update, folder);
}

fs::FsResult<PatchedCode> patched_code(const fs::Ncch& game, const std::optional<path>& data_dir) {
    auto original = own_code(game);
    TRY(original);
    if (!data_dir) return PatchedCode{std::move(*original)};

    const path folder = mods_dir(*data_dir, game.header.program_id);
    // The original is kept beside the working copy for the comparison at the end.
    std::vector<u8> code = *original;
    if (const auto file = mod_file(folder, code_file)) replace_code(code, *file, game.exheader);
    for (const CodePatch& patch : code_patches)
        if (const auto file = mod_file(folder, patch.file)) patch_code(code, *file, patch.apply);
    // Contents decide, not the presence of files: a "code.bin" equal to the title's own code
    // leaves this false, and the recompiled code is then not treated as facing a mod.
    const bool changed = code != *original;
    return PatchedCode{std::move(code), changed};
}

} // namespace core
