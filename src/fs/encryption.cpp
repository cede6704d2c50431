#include "fs/encryption.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/sha.h"
#include "fs/exheader.h"

namespace fs {

namespace {

/// While the extended header is encrypted, it seems to belong to another program. Only the lower halves of
/// the ids are compared, since an update's extended header may name its game.
bool has_other_exheader(std::span<const u8> partition, const NcchHeader& header) {
    const auto bytes = base::slice(partition, ncch_header_size, exheader_size);
    const auto exheader = parse_exheader(bytes.value_or(std::span<const u8>{}));
    return exheader && static_cast<u32>(exheader->program_id) != static_cast<u32>(header.program_id);
}

/// The newer methods have separate keys for the extended header and the code, so the code may be encrypted
/// alone. Then its digest is wrong.
bool has_other_code(std::span<const u8> partition, const NcchHeader& header) {
    if (header.crypto_method() == 0 || header.exefs.offset > partition.size()) return false;
    const auto exefs = partition.subspan(header.exefs.offset);
    const auto files = parse_exefs_header(exefs);
    if (!files) return false;
    const auto code = std::ranges::find(*files, ".code", &ExeFsEntry::name);
    if (code == files->end()) return true;
    const auto bytes = base::slice(exefs, exefs_header_size + code->offset, code->size);
    return bytes && base::sha256(*bytes) != code->hash;
}

bool has_other_romfs(std::span<const u8> partition, const NcchHeader& header) {
    constexpr std::string_view magic = "IVFC";
    if (!header.has_romfs()) return false;
    const auto start = base::slice(partition, header.romfs.offset, magic.size());
    return start && base::text_of(*start) != magic;
}

} // namespace

bool is_encrypted(std::span<const u8> partition, const NcchHeader& header) {
    if (header.states_no_encryption()) return false;
    const bool is_program = header.exheader_size != 0;
    return (is_program && (has_other_exheader(partition, header) || has_other_code(partition, header))) ||
           has_other_romfs(partition, header);
}

} // namespace fs
