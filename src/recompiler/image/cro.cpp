#include "recompiler/image/cro.h"

#include "base/bytes.h"
#include "base/text.h"

namespace recompiler {
namespace {

using base::load;

constexpr u32 magic_at = 0x80;
constexpr u32 name_at = 0xC0;

/// The header holds a table's offset, and in the next word the count of its entries.
struct Table {
    u32 offset_at;
    u32 entry_size;
};
constexpr Table segment_table{0xC8, 12};
constexpr Table named_export_table{0xD0, 8};
constexpr Table indexed_export_table{0xD8, 4};
constexpr Table import_module_table{0xF0, 20};
constexpr Table external_relocation_table{0xF8, 12};
constexpr Table internal_relocation_table{0x128, 12};
constexpr u32 anonymous_import_size = 8;

CroRelocation relocation_at(const u8* entry) {
    return {
        .target = load<u32>(entry), .type = entry[4], .segment = entry[5], .addend = load<u32>(entry + 8)};
}

/// After any read outside the file, `ok` is false.
class CroReader {
public:
    explicit CroReader(std::span<const u8> bytes) : file(bytes), reader(bytes), allowance(2 * bytes.size()) {}

    bool ok() const { return reader.ok() && !overdrawn; }

    std::string module_name() { return cro_string(reader.at<u32>(name_at)); }

    template <class Read> auto cro_table(Table table, Read read) {
        return entries(reader.at<u32>(table.offset_at), reader.at<u32>(table.offset_at + 4), table.entry_size,
                       read);
    }

    CroImports imports_at(const u8* entry) {
        const u32 head = load<u32>(entry + 12);
        const u32 count = load<u32>(entry + 16);
        if (!ok() || !spend(u64{count} * anonymous_import_size)) return {};
        return {cro_string(load<u32>(entry)), entries(head, count, anonymous_import_size, load<CroLocation>)};
    }

private:
    template <class Read>
    std::vector<std::invoke_result_t<Read, const u8*>> entries(u32 offset, u32 count, u32 size, Read read) {
        if (count == 0) return {};
        const std::span<const u8> bytes = reader.bytes_at(offset, u64{count} * size);
        std::vector<std::invoke_result_t<Read, const u8*>> list;
        for (size_t at = 0; at < bytes.size(); at += size) list.push_back(read(&bytes[at]));
        return list;
    }

    std::string cro_string(u32 offset) {
        if (offset > file.size()) return {};
        const std::string_view rest = base::text_of(file.subspan(offset));
        const std::string_view text = rest.substr(0, rest.find('\0'));
        return spend(text.size()) ? base::lossy_utf8(text) : std::string();
    }

    /// Entries may all point at the same long name or table. What they point at in an honest file adds up to
    /// less than the file.
    bool spend(u64 size) {
        overdrawn |= size > allowance;
        if (!overdrawn) allowance -= size;
        return !overdrawn;
    }

    std::span<const u8> file;
    base::ByteReader reader;
    u64 allowance;
    bool overdrawn = false;
};

bool has_magic(std::span<const u8> file) {
    const auto magic = base::slice(file, magic_at, 4);
    return magic && (base::text_of(*magic) == "CRO0" || base::text_of(*magic) == "CRS0");
}

} // namespace

bool CroRelocation::is_absolute() const {
    // 2 and 38 are the processor's own numbers for a 32-bit address; the console's loader takes 10 for one
    // too.
    return type == 2 || type == 10 || type == 38;
}

std::optional<u32> CroModule::resolve(CroLocation location) const {
    const u32 index = bits(location, 0, 4);
    const u32 offset = location >> 4;
    if (index >= segments.size() || offset >= segments[index].size) return std::nullopt;
    return segments[index].offset + offset;
}

std::optional<u32> CroModule::resolve_code(CroLocation location) const {
    const std::optional<u32> address = resolve(location);
    return address && segments[bits(location, 0, 4)].is_code() ? address : std::nullopt;
}

std::optional<CroModule> parse_cro(std::span<const u8> file) {
    if (!has_magic(file)) return std::nullopt;

    CroReader reader(file);
    CroModule module;
    module.name = reader.module_name();
    module.segments = reader.cro_table(segment_table, [](const u8* entry) {
        return CroSegment{load<u32>(entry), load<u32>(entry + 4), load<u32>(entry + 8)};
    });
    module.exports =
        reader.cro_table(named_export_table, [](const u8* entry) { return load<u32>(entry + 4); });
    const std::vector<CroLocation> indexed = reader.cro_table(indexed_export_table, load<CroLocation>);
    module.exports.insert(module.exports.end(), indexed.begin(), indexed.end());
    module.internal_relocations = reader.cro_table(internal_relocation_table, relocation_at);
    module.external_relocations = reader.cro_table(external_relocation_table, relocation_at);
    module.anonymous_imports =
        reader.cro_table(import_module_table, [&](const u8* entry) { return reader.imports_at(entry); });

    if (!reader.ok()) return std::nullopt;
    return module;
}

} // namespace recompiler
