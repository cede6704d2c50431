/*
 * Writes a begun save as its plan, then its pages, then the written ranges under each file's name.
 * The reader takes them in the same order, and one shared function describes the ranges for both
 * directions.
 */
#include "core/state/begun_save.h"

#include "core/saves/layer_bytes.h"

namespace core {

namespace {

constexpr auto written_ranges = [](auto& a, auto& written) {
    a.map(written, name_as_bytes, [](auto& b, auto& ranges) { b.map(ranges, base::as::u64, base::as::u64); });
};

} // namespace

void begun_save(base::CompactWriter& writer, const SaveLayer& begun) {
    const auto [plan, pages] = bytes_of_layer(begun);
    writer.make_room(begun.held());
    writer.raw(plan);
    for (const auto page : pages) writer.raw(page);
    written_ranges(writer, begun.written);
}

void begun_save(base::CompactReader& reader, SaveLayer& begun) {
    begun = read_layer(reader);
    written_ranges(reader, begun.written);
}

} // namespace core
