/*
 * Turns the tables of a module file into plain vectors, and the locations in them into file
 * offsets. `parse_cro` checks the magic and then gives the file to one `CroReader`, which finds
 * the tables through offsets and counts in the header. A failed read only marks the reader, so the
 * tables are read one after another and `ok` decides at the end. The resolve methods work on the
 * finished module and need only its segments.
 */
#include "recompiler/image/cro.h"

#include "base/bytes.h"
#include "base/text.h"

namespace recompiler {
namespace {

using base::load;

CroRelocation relocation_at(const u8* entry) {
    return {.target = load<u32>(entry),
            .type = fs::cro::relocation_type(entry[fs::cro::relocation_type_at]),
            .segment = entry[fs::cro::source_segment_at],
            .addend = load<u32>(entry + fs::cro::addend_at)};
}

/// After any read outside the file, `ok` is false.
class CroReader {
public:
    explicit CroReader(std::span<const u8> bytes) : file(bytes), reader(bytes), allowance(2 * bytes.size()) {}

    bool ok() const { return reader.ok() && !overdrawn; }

    std::string module_name() { return cro_string(reader.at<u32>(fs::cro::module_name.offset_at)); }

    template <class Read> auto cro_table(fs::cro::Table table, Read read) {
        return entries(reader.at<u32>(table.offset_at), reader.at<u32>(table.count_at()), table.entry_size,
                       read);
    }

    CroImports imports_at(const u8* entry) {
        const u32 head = load<u32>(entry + fs::cro::imported_tags_at);
        const u32 count = load<u32>(entry + fs::cro::imported_tags_at + 4);
        // The cost is counted before the list is read, and in 64 bits: with entries of 4 bytes, a
        // count of 0x40000000 would come to 0 in 32 bits. Once the reader has failed, further
        // entries end here.
        if (!ok() || !spend(u64{count} * fs::cro::tag_imports.entry_size)) return {};
        return {cro_string(load<u32>(entry)),
                entries(head, count, fs::cro::tag_imports.entry_size, load<CroLocation>)};
    }

private:
    template <class Read>
    std::vector<std::invoke_result_t<Read, const u8*>> entries(u32 offset, u32 count, u32 size, Read read) {
        // An empty table may have any offset, even one outside the file, and does not fail the
        // reader.
        if (count == 0) return {};
        const std::span<const u8> bytes = reader.bytes_at(offset, u64{count} * size);
        std::vector<std::invoke_result_t<Read, const u8*>> list;
        for (size_t at = 0; at < bytes.size(); at += size) list.push_back(read(&bytes[at]));
        return list;
    }

    std::string cro_string(u32 offset) {
        // An offset past the end gives an empty name but leaves `ok` alone. One equal to the size
        // passes, as `subspan` accepts it and yields nothing.
        if (offset > file.size()) return {};
        const std::string_view rest = base::text_of(file.subspan(offset));
        const std::string_view text = rest.substr(0, rest.find('\0'));
        return spend(text.size()) ? base::lossy_utf8(text) : std::string();
    }

    /// Many entries of a hostile file may point at the same long name or table, so all that they point at is
    /// counted. In an honest file it adds up to less than the file.
    bool spend(u64 size) {
        // Once set, this stays set: with 100 left, a request for 150 fails, and so does a later
        // one for 10.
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
    const auto magic = base::slice(file, fs::cro::magic_at, 4);
    return magic && fs::cro::is_magic(load<u32>(magic->data()));
}

} // namespace

std::optional<u32> CroModule::resolve(CroLocation location) const {
    const u32 index = fs::cro::tag_segment(location);
    const u32 offset = fs::cro::tag_offset(location);
    // Location 0x1231 is offset 0x123 in segment 1, so with that segment at 0x2000 the result is
    // 0x2123. An offset equal to the size is already outside.
    if (index >= segments.size() || offset >= segments[index].size) return std::nullopt;
    return segments[index].offset + offset;
}

std::optional<u32> CroModule::resolve_code(CroLocation location) const {
    const std::optional<u32> address = resolve(location);
    return address && segments[fs::cro::tag_segment(location)].is_code() ? address : std::nullopt;
}

std::optional<CroModule> parse_cro(std::span<const u8> file) {
    if (!has_magic(file)) return std::nullopt;

    CroReader reader(file);
    CroModule module;
    module.name = reader.module_name();
    module.segments = reader.cro_table(fs::cro::segments, [](const u8* entry) {
        return CroSegment{load<u32>(entry), load<u32>(entry + 4), load<u32>(entry + 8)};
    });
    module.exports = reader.cro_table(
        fs::cro::named_exports, [](const u8* entry) { return load<u32>(entry + fs::cro::export_tag_at); });
    const std::vector<CroLocation> indexed = reader.cro_table(fs::cro::indexed_exports, load<CroLocation>);
    module.exports.insert(module.exports.end(), indexed.begin(), indexed.end());
    module.internal_relocations = reader.cro_table(fs::cro::internal_relocations, relocation_at);
    module.external_relocations = reader.cro_table(fs::cro::import_patches, relocation_at);
    module.executable_relocations = reader.cro_table(fs::cro::static_patches, relocation_at);
    module.anonymous_imports =
        reader.cro_table(fs::cro::import_modules, [&](const u8* entry) { return reader.imports_at(entry); });

    // Checked last, since the callbacks can fail the reader too; a module with half its tables is
    // not returned.
    if (!reader.ok()) return std::nullopt;
    return module;
}

} // namespace recompiler
