/*
 * Serves the authors of packs first and the lookup second. The first call reads the environment,
 * and the settings then stay as they are for the process. If a list or dumps are wanted, each
 * texture is hashed both ways under one guard, noted as handled, listed and perhaps written as
 * PNG. The pack is searched after that, outside the guard, whatever became of the dump.
 */
#include "gpu/pack/hook.h"

#include <algorithm>
#include <bit>
#include <unordered_set>

#include "base/bytes.h"
#include "base/environment.h"
#include "base/files.h"
#include "base/image/image.h"
#include "base/text.h"
#include "gpu/pack/log.h"
#include "gpu/pack/names.h"

namespace gpu {

namespace {

constexpr u32 max_dump_scale = 8;

struct DumpSettings {
    base::File hash_list;
    std::optional<std::filesystem::path> folder;
    u32 scale = 1;
    std::unordered_set<u64> handled; ///< raw hashes
};

/// Null when neither the list nor the dumps are asked for.
std::unique_ptr<base::Guarded<DumpSettings>> read_pack_settings() {
    const auto list = base::environment_variable("MORVEK_TEXTURE_HASHES");
    const auto folder = base::environment_variable("MORVEK_DUMP_TEXTURES");
    if (!list && !folder) return nullptr;

    const std::string scale = base::environment_variable("MORVEK_DUMP_SCALE").value_or("");
    // A missing scale or one that does not parse becomes 1, 0 is raised to 1, and 20 is lowered to
    // 8.
    DumpSettings settings{.scale =
                              std::clamp(base::parse_integer<u32>(scale).value_or(1), 1u, max_dump_scale)};
    if (folder) settings.folder = base::text_to_path(*folder);
    if (list) {
        // Opened for appending, so lines of earlier runs stay. If it can't be opened, only the
        // listing is off.
        if (auto file = base::open_file(base::text_to_path(*list), "ab"))
            settings.hash_list = std::move(*file);
    }
    return std::make_unique<base::Guarded<DumpSettings>>(std::move(settings));
}

void list_hashes(std::FILE* list, const GuestTexture& texture, u64 raw, u64 upload) {
    const std::string line = fmt::format("{}x{} {} {:016X} {:016X}\n", texture.width, texture.height,
                                         static_cast<u32>(texture.format), raw, upload);
    std::fputs(line.c_str(), list);
    // Flushed line by line, so that the list is complete even if the process ends abruptly.
    std::fflush(list);
}

base::Result<void> write_dump(const std::filesystem::path& path, const GuestTexture& texture,
                              std::span<const u32> texels, u32 scale) {
    const u32 width = texture.width * scale, height = texture.height * scale;
    std::vector<u8> rgba(size_t{width} * height * sizeof(u32));
    u8* pixel = rgba.data();
    for (u32 y = 0; y < height; ++y) {
        // Repeats each texel `scale` times in both directions: with a width of 4 and a scale of 2,
        // the pixel at x 5, y 3 takes texel 3 / 2 * 4 + 5 / 2 = 6.
        for (u32 x = 0; x < width; ++x, pixel += sizeof(u32))
            base::store(pixel, texels[y / scale * texture.width + x / scale]);
    }
    if (path.has_parent_path()) TRY(base::create_folders(path.parent_path()));
    return base::write_png(path, rgba, width, height);
}

void list_and_dump(DumpSettings& settings, const GuestTexture& texture, std::span<const u32> texels,
                   std::vector<u8>& scratch) {
    const auto raw = texture_pack_hash(HashMode::raw, texture, scratch);
    // The raw hash comes first because it needs no untiling: a texture that was handled before
    // costs no more than this.
    if (!raw || settings.handled.contains(*raw)) return;
    const auto upload = texture_pack_hash(HashMode::upload, texture, scratch);
    if (!upload) return;
    // Noted before anything is written, so a dump that fails is not tried again at each decode.
    settings.handled.insert(*raw);

    if (settings.hash_list) list_hashes(settings.hash_list.get(), texture, *raw, *upload);
    // Only sides that are powers of two are dumped: 64x32 is, 48x32 is merely listed.
    if (!settings.folder || !std::has_single_bit(texture.width) || !std::has_single_bit(texture.height))
        return;
    // Named by the upload hash, which is also the one tried first for a pack without pack.json.
    const auto path = *settings.folder / picture_name(texture, *upload);
    // An existing file is kept: a pack's author may have painted over it.
    if (base::path_exists(path)) return;
    if (const auto written = write_dump(path, texture, texels, settings.scale); !written)
        pack_log.warn("could not save {}, {}", base::path_to_text(path), written.error());
}

} // namespace

std::shared_ptr<PackEntry> texture_pack_hook(const TexturePack* pack, const GuestTexture& texture,
                                             std::span<const u32> texels, std::vector<u8>& scratch) {
    static const auto dumps = read_pack_settings();
    if (dumps)
        dumps->with([&](DumpSettings& settings) { list_and_dump(settings, texture, texels, scratch); });
    return pack ? find_pack_picture(*pack, texture, scratch) : nullptr;
}

} // namespace gpu
