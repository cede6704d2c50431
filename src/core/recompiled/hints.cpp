/*
 * Loads the known interpreter start addresses into a set, adds to it as new ones are noted, and
 * merges it with the file again before storing it. The set only grows, so comparing its size with
 * `written` is enough to tell whether there is anything new.
 */
#include "core/recompiled/hints.h"

#include <utility>

#include "base/log/log.h"
#include "base/text.h"
#include "recompiler/abi/hints.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::hints"};

} // namespace

HintsRecorder::~HintsRecorder() {
    write_hints(*this);
}

std::unique_ptr<HintsRecorder> open_hints(const std::filesystem::path& library, u32 start, u32 end) {
    auto hints = std::make_unique<HintsRecorder>();
    hints->path = contract::hints_path(library);
    hints->start = start;
    hints->end = end;
    for (const u32 address : contract::read_hints(hints->path)) hints->addresses.insert(address);
    hints->written = hints->addresses.size();
    return hints;
}

void note_interpreted_start(HintsRecorder& hints, u32 key) {
    // Keys 0x1000 and 0x1800 share slot 0 and push each other out. That costs only another insert,
    // which the set ignores for a key it has.
    if (std::exchange(hints.recent[key / 2 % hints.recent.size()], key) == key) return;
    const u32 address = key & ~1u;
    if (hints.start <= address && address < hints.end) hints.addresses.insert(key);
}

void write_hints(HintsRecorder& hints) {
    if (hints.addresses.size() == hints.written) return;
    // Another program may have written to the file since the start.
    for (const u32 address : contract::read_hints(hints.path)) hints.addresses.insert(address);
    if (const auto written = contract::write_hints_file(hints.path, hints.addresses); !written)
        return logger.warn("could not write {}, {}", base::path_to_text(hints.path), written.error());
    hints.written = hints.addresses.size();
}

} // namespace core
