/*
 * Builds four archives in memory as finished RomFS images. The region, word list and Mii archives
 * collect their files as entries and end in `build_archive`, which lays the entries out twice and
 * has the image built. The font skips that step and puts its image together by hand, since its
 * file belongs in the root alone. The font and the country files first pass through
 * `lz_container`. Nothing is kept between calls, so a caller gets a fresh image each time.
 */
#include "core/services/fs/system_archives.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/log/log.h"
#include "core/services/shared_font/shared_font.h"
#include "fs/romfs_build.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::system_archives"};

using Bytes = std::vector<u8>;

struct Country {
    std::string_view region;
    u32 number;
    std::string_view name;
};

constexpr Country countries[] = {
    {"CN", 160, "China"}, {"EU", 110, "United Kingdom"}, {"JP", 1, "Japan"},
    {"KR", 136, "Korea"}, {"TW", 128, "Taiwan"},         {"US", 49, "United States"},
};

constexpr u32 language_count = 16;
/// Says how a record sorts in each language, with a byte each. There is only one record, which is always the
/// first.
constexpr size_t sort_order_size = language_count;

constexpr std::string_view mii_resource_name = "CFL_Res.dat";

void append_words(Bytes& bytes, std::initializer_list<u32> words) {
    for (const u32 word : words) base::append(bytes, word);
}

void append_zeros(Bytes& bytes, size_t count) {
    bytes.resize(bytes.size() + count);
}

// Writes the same name for all 16 languages, in fields of 128 bytes, so a block has 2,048 bytes.
// "Japan" takes 10 bytes as UTF-16 and 118 zeros follow. A name of more than 64 UTF-16 units would
// be cut off by the resize.
void write_country_name_block(Bytes& bytes, std::string_view name) {
    constexpr size_t name_size = 128;
    Bytes field = fs::romfs_name_utf16(name);
    field.resize(name_size);
    for (u32 language = 0; language < language_count; ++language)
        bytes.insert(bytes.end(), field.begin(), field.end());
}

Bytes country_list(const Country& country) {
    constexpr u32 country_count = 1;
    constexpr size_t unused_size = 32;
    Bytes bytes;
    for (u32 pass = 0; pass < 2; ++pass) {
        // The country's number goes into the top byte, so it has to stay below 256: 49 becomes
        // 0x31000000. Both passes write the same record of 16 + 2,048 + 48 bytes, and with the 20
        // zeros at the end the list has 4,244 bytes.
        append_words(bytes, {country_count, country.number << 24, 1, 0});
        write_country_name_block(bytes, country.name);
        append_zeros(bytes, sort_order_size + unused_size);
    }
    append_zeros(bytes, sort_order_size + sizeof(u32));
    return bytes;
}

Bytes country_details(const Country& country) {
    Bytes bytes;
    for (u32 pass = 0; pass < 2; ++pass) {
        // Unlike in `country_list`, the two records differ, in their first word: 0, then 1.
        append_words(bytes, {pass, country.number << 24});
        write_country_name_block(bytes, country.name);
        append_zeros(bytes, sort_order_size + 2 * sizeof(u16));
    }
    append_zeros(bytes, sort_order_size + sizeof(u32));
    return bytes;
}

/// The title expects these files compressed. This packs the bytes as they are, in groups of literals.
Bytes lz_container(const Bytes& payload) {
    constexpr u32 lz_kind = 0x11;
    constexpr size_t group_size = 8;
    constexpr u8 all_literal = 0;
    Bytes bytes;
    // The low byte tells the kind and the 24 bits above it the unpacked size, so a payload must
    // stay below 16 MiB. A country list of 4,244 (0x1094) bytes gives 0x00109411.
    append_words(bytes, {static_cast<u32>(payload.size()) << 8 | lz_kind});
    for (size_t at = 0; at < payload.size(); ++at) {
        // A zero flag byte announces eight literal bytes, and the last group may be shorter. For
        // 4,244 bytes that makes 531 flag bytes, and 4,779 bytes with the header.
        if (at % group_size == 0) bytes.push_back(all_literal);
        bytes.push_back(payload[at]);
    }
    return bytes;
}

Bytes mii_resources(const std::optional<std::filesystem::path>& data_dir) {
    constexpr size_t stand_in_size = 4096;
    // The order decides: the first folder with a file that can be read and is not empty wins, and
    // the working folder goes before the data folder.
    std::vector<std::filesystem::path> folders = {"sysdata", ""};
    if (data_dir) folders.insert(folders.end(), {*data_dir / "sysdata", *data_dir});
    for (const auto& folder : folders) {
        Bytes bytes = base::read_file(folder / mii_resource_name).value_or({});
        if (bytes.empty()) continue;
        logger.info("using the dumped Mii resources ({} KiB)", bytes.size() / 1024);
        return bytes;
    }
    logger.info("no Mii resource file found, Miis will have nothing to be drawn from");
    return Bytes(stand_in_size);
}

/// Puts each file both into the root and below a nameless directory, where a console has it: some titles
/// start from one, some from the other.
Bytes build_archive(std::vector<fs::RomFsImageEntry> entries) {
    // The count is taken before the loop, because the loop itself adds entries and would otherwise
    // never reach the end.
    const size_t count = entries.size();
    for (size_t index = 0; index < count; ++index)
        entries.push_back({"/" + entries[index].path, entries[index].bytes});
    return fs::build_romfs_image(entries);
}

} // namespace

Bytes bad_word_list_archive() {
    // The version file is eight zero bytes. The word files, "0.txt" to "15.txt", start with a byte
    // order mark.
    std::vector<fs::RomFsImageEntry> entries = {{"badwordlist_ver.txt", Bytes(8)}};
    for (u32 index = 0; index < language_count; ++index)
        entries.push_back({fmt::format("{}.txt", index), fs::romfs_name_utf16("\uFEFFqzxqzxqzxqzx\n")});
    return build_archive(std::move(entries));
}

Bytes region_manifest_archive() {
    std::vector<fs::RomFsImageEntry> entries;
    for (const Country& country : countries) {
        entries.push_back(
            {fmt::format("{}/country_LZ.bin", country.region), lz_container(country_list(country))});
        entries.push_back({fmt::format("{}/{}_LZ.bin", country.region, country.number),
                           lz_container(country_details(country))});
    }
    return build_archive(std::move(entries));
}

Bytes shared_font_archive(const std::optional<std::filesystem::path>& data_dir) {
    const Bytes font = lz_container(shared_font_file(data_dir));
    // Titles look for the font in the root itself, unlike the files of the other archives.
    std::array root{fs::RomFsDirNode{.files = {0}}};
    // The size is that of the packed font, because those are the bytes appended right behind the
    // metadata.
    std::array files{fs::RomFsFileNode{.name = "cbf_std.bcfnt.lz", .data_size = font.size()}};
    Bytes image = fs::build_romfs_metadata(root, files);
    image.insert(image.end(), font.begin(), font.end());
    return image;
}

Bytes mii_data_archive(const std::optional<std::filesystem::path>& data_dir) {
    return build_archive({{std::string(mii_resource_name), mii_resources(data_dir)}});
}

} // namespace core
