#include "base/bytes.h"
#include "base/city_hash.h"
#include "core/loader/loader.h"

namespace core {

namespace {

/// The files' contents do not count. Saved states hold places in the tables, and only an edition with other
/// tables has other places.
u64 digest_of_tables(const fs::Ncch& partition) {
    if (!partition.romfs) return 0;
    const fs::RomFsView& romfs = *partition.romfs;
    std::vector<u8> tables;
    base::append(tables, romfs.header);
    tables.insert(tables.end(), romfs.dir_table.begin(), romfs.dir_table.end());
    tables.insert(tables.end(), romfs.file_table.begin(), romfs.file_table.end());
    return base::city_hash64(tables);
}

} // namespace

Edition edition_of(const fs::Ncch& game) {
    return {.code = base::city_hash64(game.own_exefs_section(".code").value_or(std::span<const u8>())),
            .files = digest_of_tables(game),
            .update_files = game.update ? digest_of_tables(*game.update) : 0};
}

} // namespace core
