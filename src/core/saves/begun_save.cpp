#include "core/saves/begun_save.h"

#include <algorithm>

namespace core {

namespace {

using base::EntryKind;

void redo_file(TitleSave& save, const std::string& name, const ByteRanges& written,
               std::span<const u8> former) {
    for (const auto& [start, end] : written) {
        if (end == to_the_end) std::ignore = save.resize(name, former.size());
        const auto bytes = former.first(std::min<u64>(end, former.size()));
        if (start < bytes.size()) std::ignore = save.write(name, start, bytes.subspan(start));
    }
}

} // namespace

TitleSave changed_part_of(const TitleSave& save) {
    TitleSave part = save;
    std::erase_if(part.entries, [&](const auto& entry) { return !save.changed.contains(entry.first); });
    return part;
}

void redo_changes(TitleSave& save, const TitleSave& former) {
    for (const auto& [name, written] : former.changed) {
        const SavedEntry* const then = former.entry_at(name);
        const bool is_file = then && then->contents;
        if (written == everything) std::ignore = save.remove(name);
        if (!then) continue;
        const bool is_missing = save.kind_of(name) == EntryKind::none;
        if (is_missing) {
            const std::string above = name.substr(0, name.rfind('/'));
            if (above != name && save.kind_of(above) == EntryKind::none)
                std::ignore = save.make_folder(above);
            std::ignore = is_file ? save.make_file(name, 0) : save.make_folder(name);
        }
        if (is_file) redo_file(save, name, is_missing ? everything : written, then->contents->bytes);
        if (is_missing) save.changed[name] = written;
    }
    save.missing.insert(former.missing.begin(), former.missing.end());
}

} // namespace core
