// What a saved state tells besides the fields of its format. Each fact stands behind the last field, under
// its own name, so that a new one moves nothing: a reader passes over names that it does not know, and a fact
// that is missing keeps its first value.
//
// To add a fact, give it a line in `for_named_facts`, with a name that no other has had. Then give it a value
// in tests/support/states.cpp, and have state_reader.py and test_states.py in tests/program find it in the
// file.
#pragma once

#include "core/state/begun_save.h"
#include "core/state/machine_state.h"
#include "core/state/records/terms.h"

namespace core {

/// Calls `fact` with each name and with what writes or reads its fields. By then all other records are read.
void for_named_facts(auto& state, auto fact) {
    auto& parts = state.parts;
    fact("title", [&](auto& a) { a.u64(state.title_code); });
    fact("files",
         [&](auto& a) { a.array(state.open_files, [](auto& each, auto& file) { each.u64(file.origin); }); });
    fact("places in line", [&](auto& a) {
        a.u64(parts.kernel.last_place);
        a.array(parts.kernel.threads, [](auto& each, auto& thread) { each.u64(thread.place_in_line); });
    });
    fact("service objects", [&](auto& a) {
        saved::all(a, base::as::opt(base::as::u32), parts.srv.notification_semaphore, parts.apt.lock,
                   parts.apt.notification_event, parts.apt.parameter_event, parts.gsp.shared_memory,
                   parts.hid.shared_memory);
        if (parts.apt.shared_font) a.u32(parts.apt.shared_font->id);
    });
    fact("GPU reports", [&](auto& a) { a.seq(parts.gsp.reports); });
    fact("pipes", [&](auto& a) {
        a.array(parts.dsp.listeners, [](auto& each, auto& listener) { each.u32(listener.pipe); });
    });
    // A title may switch a sound filter on again without repeating its coefficients.
    fact("idle filters", [&](auto& a) {
        a.array(parts.dsp.voices, [](auto& each, auto& voice) {
            auto &simple = voice.simple_filter, &biquad = voice.biquad_filter;
            if (!simple.on) saved::all(each, base::as::z32, simple.b0, simple.a1);
            if (!biquad.on)
                saved::all(each, base::as::z32, biquad.b0, biquad.b1, biquad.b2, biquad.a[0], biquad.a[1]);
        });
    });
    fact("begun save", [&](auto& a) { begun_save(a, state.begun_save); });
}

} // namespace core
