// The layout of a relocatable module (.cro) and of the executable's description for them (static.crs). The
// recompiler reads such a file and the console links one in guest memory; both take its numbers from here.
#pragma once

#include "base/types.h"

namespace fs {

namespace cro {

/// Words of the header, by their offset in the module.
inline constexpr u32 magic_at = 0x80;
inline constexpr u32 name_at = 0x84;
inline constexpr u32 next_at = 0x88;
inline constexpr u32 previous_at = 0x8C;
inline constexpr u32 file_size_at = 0x90;
inline constexpr u32 trimmed_size_at = 0x98;
inline constexpr u32 unresolved_handler_at = 0xAC;

/// "CRO0", or "CRS0" for the executable's description.
constexpr bool is_magic(u32 word) {
    return word == 0x304F5243 || word == 0x30535243;
}

/// The header holds a table's offset, and in the next word the count of its entries.
struct Table {
    u32 offset_at;
    u32 entry_size;

    constexpr u32 count_at() const { return offset_at + 4; }
};

inline constexpr Table code_bytes{0xB0, 1};
inline constexpr Table data_bytes{0xB8, 1};
inline constexpr Table module_name{0xC0, 1};
inline constexpr Table segments{0xC8, 12};
inline constexpr Table named_exports{0xD0, 8};
inline constexpr Table indexed_exports{0xD8, 4};
inline constexpr Table export_names{0xE0, 1};
inline constexpr Table unread_1{0xE8, 8};
inline constexpr Table import_modules{0xF0, 20};
inline constexpr Table import_patches{0xF8, 12};
inline constexpr Table named_imports{0x100, 8};
inline constexpr Table indexed_imports{0x108, 8};
inline constexpr Table tag_imports{0x110, 8};
inline constexpr Table import_names{0x118, 1};
inline constexpr Table static_symbols{0x120, 8};
inline constexpr Table internal_relocations{0x128, 12};
inline constexpr Table static_patches{0x130, 12};

/// All tables except the code and the data, in the header's order.
inline constexpr Table tables[] = {
    module_name, segments,       named_exports,  indexed_exports,      export_names,
    unread_1,    import_modules, import_patches, named_imports,        indexed_imports,
    tag_imports, import_names,   static_symbols, internal_relocations, static_patches,
};

/// An entry of `import_modules` has a module's name, and two lists of what is imported from it: by index and
/// by tag. A list is an offset and a count.
inline constexpr u32 imported_name_at = 0;
inline constexpr u32 imported_indices_at = 4;
inline constexpr u32 imported_tags_at = 12;

/// An import of any kind is a name, an index or a tag, and then the offset of its batch of relocations.
inline constexpr u32 import_batch_at = 4;

/// An entry of `static_symbols` is a place in the module whose address is written into the executable: a tag,
/// and then the offset of a batch in `static_patches`, whose records name the words to write.
inline constexpr u32 static_batch_at = 4;

/// A named export is a name and then a tag.
inline constexpr u32 export_tag_at = 4;

/// Fields of a relocation record, after the tag of the word that it writes.
inline constexpr u32 relocation_type_at = 4;
inline constexpr u32 source_segment_at = 5; ///< Only in `internal_relocations`.
inline constexpr u32 ends_batch_at = 5;     ///< Only in `import_patches`.
inline constexpr u32 batch_resolved_at = 6;
inline constexpr u32 addend_at = 8;

/// A tag names a place in a module: a segment's index, and an offset into that segment.
constexpr u32 tag_segment(u32 tag) {
    return bits(tag, 0, 4);
}
constexpr u32 tag_offset(u32 tag) {
    return tag >> 4;
}

/// The ARM ELF standard's own numbers. Any other value is unknown.
enum class RelocationType : u8 {
    Nothing = 0,
    AbsoluteAddress = 2,
    RelativeAddress = 3,
    ThumbBranch = 10,
    ArmBranch = 28,       ///< A call, which can change to Thumb code.
    ModifyArmBranch = 29, ///< A jump, or a call under a condition: only its offset is written.
    AlignedRelativeAddress = 42,
};

constexpr RelocationType relocation_type(u8 byte) {
    // The standard leaves it to the platform what 38 and 41 mean. Here they mean the same as 2 and 3.
    if (byte == 38) return RelocationType::AbsoluteAddress;
    if (byte == 41) return RelocationType::RelativeAddress;
    return RelocationType{byte};
}

} // namespace cro

} // namespace fs
