// Reads installable archives (.cia), in which games, their updates and their add-on content come. A `Cia`
// says which contents an archive holds and where; the contents themselves are not copied.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/error.h"
#include "fs/rom_image.h"

namespace fs {

/// The upper half of a title id. Games have other values.
enum class TitleKind : u32 { download_play = 0x00040001, update = 0x0004000E, dlc = 0x0004008C };

constexpr TitleKind title_kind(u64 title_id) {
    return static_cast<TitleKind>(title_id >> 32);
}

struct ContentChunk {
    bool present = false; ///< An archive may list contents that it does not hold.
    u64 offset = 0;       ///< In the archive; as stated, so possibly past its end.
    u64 size = 0;
    u32 id = 0;
    u16 index = 0;
    u16 type = 0;

    bool is_encrypted() const { return bit(type, 0); }
};

struct Cia {
    std::vector<ContentChunk> contents;
    u64 title_id = 0;
    u16 title_version = 0;

    bool is_update() const { return title_kind(title_id) == TitleKind::update; }
    bool is_dlc() const { return title_kind(title_id) == TitleKind::dlc; }
    /// A game, its updates and its add-on content share the low half of their ids.
    bool belongs_to(u64 program_id) const {
        return static_cast<u32>(title_id) == static_cast<u32>(program_id);
    }

    /// The first with this content index, or null.
    const ContentChunk* find_content(u16 index) const;
};

/// A range of bytes in an image.
struct ImageRange {
    u64 offset = 0;
    u64 size = 0;

    bool operator==(const ImageRange&) const = default;
};

/// Whether the bytes begin with a whole archive header.
bool is_cia(std::span<const u8> bytes);

FsResult<Cia> parse_cia(std::span<const u8> bytes);

/// Whether any content that the title needs is encrypted, be it by the archive or in its own format.
bool is_encrypted(const Cia& cia, std::span<const u8> bytes);

/// Where level 3 of a content's RomFS lies. The size is the stated one, so in a file that was cut short the
/// range reaches past the end.
std::optional<ImageRange> cia_content_romfs(const Cia& cia, const RomImage& image, u16 content_index);

/// The names and icon that stand after the contents, for `parse_smdh`.
std::optional<std::span<const u8>> cia_smdh(std::span<const u8> bytes);

/// "major.minor.micro".
std::string title_version_text(u16 version);

/// The archive that a game sends to the guests of a Download Play session: the first .cia in the partition
/// for such archives, else among the game's own files. `image` is a title image of any kind, and the range
/// lies inside it.
std::optional<ImageRange> find_dlp_child(std::span<const u8> image);

} // namespace fs
