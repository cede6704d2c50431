/*
 * Reduces a save to the entries its title has changed, and later replays those on a save that may
 * have moved on. Each entry is replayed in order: remove it if all of it was replaced, make it if
 * it is missing, copy the written bytes, then put back the record of what was written. Results are
 * ignored, so one failure does not stop the rest.
 */
#include "core/saves/begun_save.h"

#include <algorithm>

namespace core {

namespace {

using base::EntryKind;

/// Writes all ranges at once: a damaged state can have millions, or such that overlap.
void redo_file(TitleSave& save, const std::string& name, const ByteRanges& written,
               std::span<const u8> former) {
    u64 size = save.size_of(name), done = 0;
    // With a former file of 10 bytes, today's of 6 and a range from 4 to 8, the size becomes 8. A
    // range to the end sets the former size, even a smaller one.
    for (const auto& [start, last] : written)
        if (const u64 end = std::min<u64>(last, former.size()); last == to_the_end || start < end)
            size = last == to_the_end ? end : std::max(size, end);
    // This refuses a file that is too large to be read.
    if (!save.resize(name, size)) return;
    std::vector<u8> bytes(size);
    save.read(name, 0, bytes);
    for (const auto& [start, last] : written) {
        const u64 end = std::min<u64>(last, former.size()), first = std::max(start, done);
        if (first < end) std::ranges::copy(former.subspan(first, end - first), &bytes[first]);
        // `done` is how far copying has come, so overlapping ranges copy a byte once. This relies
        // on ranges that are sorted by their start.
        done = std::max(done, end);
    }
    std::ignore = save.write(name, 0, bytes);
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
        // The calls above may have noted wider ranges than the title wrote, so its own record is
        // put back.
        if (save.changed.contains(name)) save.changed[name] = written;
    }
    save.missing.insert(former.missing.begin(), former.missing.end());
}

} // namespace core
