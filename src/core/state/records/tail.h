// The saved records that follow the services: open files, modules, the memory map and the run loop's values.
#pragma once

#include "core/state/machine_state.h"
#include "core/state/records/terms.h"

namespace memory {

// Saves and loads what remains of a state after the services: the memory map, the open files, the
// loaded modules and the values of the run loop. The small records are listed before those that
// contain them.
template <class A, Like<MemoryRegion> T> void fields(A& a, T& region) {
    auto& [base, size, physical_address, permissions, state] = region;
    core::saved::all(a, base::as::u32, base, size, physical_address, permissions);
    a.tag(state, MemoryState::Locked);
}

template <class A, Like<PageMapping> T> void fields(A& a, T& mapping) {
    auto& [page, read_target, write_target] = mapping;
    core::saved::all(a, base::as::u32, page, read_target, write_target);
}

template <class A, Like<FcramArea> T> void fields(A& a, T& area) {
    auto& [first_page, page_count] = area;
    a.u32(first_page);
    a.u32(page_count);
}

} // namespace memory

namespace core {

namespace saved_source {

// The first of four kinds of source that an open file can have. It gives the image only by number,
// with a range in it, so the bytes themselves are not in this record.
template <class A, Like<ImageRange> T> void fields(A& a, T& range) {
    auto& [image, offset, length] = range;
    a.u32(image);
    a.u64(offset);
    a.u64(length);
}

template <class A, Like<HostFile> T> void fields(A& a, T& file) {
    auto& [path] = file;
    a.path(path);
}

// The only kind of source that carries the contents in the state itself. The others refer to them
// by a number or a path.
template <class A, Like<OwnedBytes> T> void fields(A& a, T& owned) {
    auto& [bytes] = owned;
    a.bytes(bytes);
}

template <class A, Like<OverlayFile> T> void fields(A& a, T& file) {
    auto& [overlay, image] = file;
    a.u32(overlay);
    a.u32(image);
}

} // namespace saved_source

template <class A, Like<SavedOpenFile> T> void fields(A& a, T& file) {
    auto& [key, name, source, origin_saved_apart] = file;
    a.u32(key);
    a.text(name);
    // Saves which kind of source this is, followed by the fields of that kind from `saved_source`.
    // The file's `origin` is in the named fact "files", which goes through the open files in the
    // order of this list.
    a.tag(source);
}

// `unsaved_named_imports` is not in the file, so a module has the default there after a load.
template <class A, Like<CroModule> T> void fields(A& a, T& module) {
    auto& [name, base, size, named_exports, indexed_exports, segment_addresses, auto_link,
           unsaved_named_imports] = module;
    a.text(name);
    a.u32(base);
    a.u32(size);
    a.map(named_exports, base::as::text, base::as::u32);
    a.seq(indexed_exports, base::as::u32);
    a.seq(segment_addresses, base::as::u32);
    a.flag(auto_link);
}

template <class A, Like<CroRegistry> T> void fields(A& a, T& registry) {
    auto& [static_module, loaded, unresolved_names] = registry;
    a.opt(static_module, base::as::u32);
    a.seq(loaded);
    a.seq(unresolved_names, base::as::text);
}

template <class A, Like<CroCopy> T> void fields(A& a, T& copy) {
    auto& [buffer, physical_address, mapped_length, size] = copy;
    saved::all(a, base::as::u32, buffer, physical_address, mapped_length, size);
}

template <class A, Like<LdrRoState> T> void fields(A& a, T& loader) {
    auto& [copies] = loader;
    a.map(copies, base::as::u32);
}

template <class A, Like<SavedMemoryMap> T> void fields(A& a, T& map) {
    auto& [regions, pages, fcram_pages, application_area, system_area, base_area] = map;
    a.seq(regions);
    a.seq(pages);
    // The elements are a type of one byte, which `recast` views as a bool for the flag. They must
    // therefore hold 0 or 1: a byte such as 2 is no valid bool, and casting it is undefined.
    a.seq(fcram_pages, saved::recast<bool>(base::as::flag));
    saved::all(a, base::as::record, application_area, system_area, base_area);
}

template <class A, Like<SavedByte> T> void fields(A& a, T& byte) {
    auto& [before, written] = byte;
    a.byte(before);
    a.byte(written);
}

template <class A, Like<SavedCheatValues> T> void fields(A& a, T& values) {
    auto& [name, saved_bytes] = values;
    a.text(name);
    // Maps a 32-bit key to a `SavedByte`, so each entry has the byte from before and the one that
    // was written.
    a.map(saved_bytes, base::as::u32);
}

template <class A, Like<RunState> T> void fields(A& a, T& run) {
    auto& [exited, faulted, debug_output, fatal_reports, lcd_force_black, clocks, trail, cheat_values] = run;
    // The clocks and the trail are taken apart here as well, so that a new member in either of
    // them also stops the build until it is listed.
    auto& [clock_base_ms, frame_count, next_frame_end, next_service_time, next_reschedule_tick,
           interpreted_instructions, recompiled_instructions] = clocks;
    auto& [trail_entries, trail_count] = trail;
    a.flag(exited);
    a.flag(faulted);
    a.text(debug_output);
    a.seq(fatal_reports, base::as::text);
    a.flag(lcd_force_black);
    // Not the order of the struct: the format has `frame_count` before `clock_base_ms`. As all
    // five have the same type, a swap would compile and load wrong values without an error.
    saved::all(a, base::as::u64, frame_count, clock_base_ms, next_frame_end, next_service_time,
               next_reschedule_tick);
    a.seq(trail_entries, base::as::u32);
    // The two instruction counters belong to `clocks`, but the format has them after the trail.
    // `trail_count` is a value of its own beside the length of `trail_entries`.
    saved::all(a, base::as::u64, trail_count, interpreted_instructions, recompiled_instructions);
    a.seq(cheat_values);
}

} // namespace core
