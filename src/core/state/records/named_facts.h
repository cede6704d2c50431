// The named facts: what a saved state holds besides the fields of its format. They follow the last field,
// each under its own name. A state loads only in the version that saved it, but a new fact needs no new
// version: earlier builds pass over it, and where their states lack it, its members keep their defaults.
//
// To save a new member of a struct:
//
// 1. Add a fact to `for_named_facts`, under a name that no fact has ever had. Do not add the member to an
//    existing fact: the states of earlier builds would be refused.
// 2. Name the member in the struct's list in this folder, and let that name end in `_saved_apart`.
// 3. If a wrong value could do harm, refuse it in check.cpp: a state may come from a stranger.
// 4. Give the member a value in tests/support/states.cpp, and have state_reader.py and test_states.py in
//    tests/program find it in the file.
#pragma once

#include "core/saves/save_fields.h"
#include "core/state/machine_state.h"
#include "core/state/records/terms.h"

namespace core {

/// Calls `fact` with the name of each fact, and with a function that writes or reads its values. A load reads
/// the format's fields first, so the lists in `state` already have their lengths.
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
    // The format has no coefficients for a sound filter that is off, but a title may switch it on again
    // without repeating them.
    fact("idle filters", [&](auto& a) {
        a.array(parts.dsp.voices, [](auto& each, auto& voice) {
            auto &simple = voice.simple_filter, &biquad = voice.biquad_filter;
            if (!simple.on) saved::all(each, base::as::z32, simple.b0, simple.a1);
            if (!biquad.on)
                saved::all(each, base::as::z32, biquad.b0, biquad.b1, biquad.b2, biquad.a[0], biquad.a[1]);
        });
    });
    fact("begun save", [&](auto& a) { fields(a, state.begun_save); });
}

} // namespace core
