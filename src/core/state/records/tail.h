// The saved records that follow the services: open files, modules, the memory map and the run loop's values.
#pragma once

#include "core/state/machine_state.h"
#include "core/state/records/terms.h"

namespace memory {

template <class A, Like<MemoryRegion> T> void fields(A& a, T& region) {
    core::saved::all(a, base::as::u32, region.base, region.size, region.physical_address, region.permissions);
    a.tag(region.state, MemoryState::Locked);
}

template <class A, Like<PageMapping> T> void fields(A& a, T& mapping) {
    core::saved::all(a, base::as::u32, mapping.page, mapping.read_target, mapping.write_target);
}

template <class A, Like<FcramArea> T> void fields(A& a, T& area) {
    a.u32(area.first_page);
    a.u32(area.page_count);
}

} // namespace memory

namespace core {

namespace saved_source {

template <class A, Like<ImageRange> T> void fields(A& a, T& range) {
    a.u32(range.image);
    a.u64(range.offset);
    a.u64(range.length);
}

template <class A, Like<HostFile> T> void fields(A& a, T& file) {
    a.path(file.path);
}

template <class A, Like<OwnedBytes> T> void fields(A& a, T& owned) {
    a.bytes(owned.bytes);
}

template <class A, Like<OverlayFile> T> void fields(A& a, T& file) {
    a.u32(file.overlay);
    a.u32(file.image);
}

} // namespace saved_source

template <class A, Like<SavedOpenFile> T> void fields(A& a, T& file) {
    a.u32(file.key);
    a.text(file.name);
    a.tag(file.source);
}

template <class A, Like<CroModule> T> void fields(A& a, T& module) {
    a.text(module.name);
    a.u32(module.base);
    a.u32(module.size);
    a.map(module.named_exports, base::as::text, base::as::u32);
    a.seq(module.indexed_exports, base::as::u32);
    a.seq(module.segment_addresses, base::as::u32);
    a.flag(module.auto_link);
}

template <class A, Like<CroRegistry> T> void fields(A& a, T& registry) {
    a.opt(registry.static_module, base::as::u32);
    a.seq(registry.loaded);
    a.seq(registry.unresolved_names, base::as::text);
}

template <class A, Like<CroCopy> T> void fields(A& a, T& copy) {
    saved::all(a, base::as::u32, copy.buffer, copy.physical_address, copy.mapped_length, copy.size);
}

template <class A, Like<LdrRoState> T> void fields(A& a, T& loader) {
    a.map(loader.copies, base::as::u32);
}

template <class A, Like<SavedMemoryMap> T> void fields(A& a, T& map) {
    a.seq(map.regions);
    a.seq(map.pages);
    a.seq(map.fcram_pages, saved::recast<bool>(base::as::flag));
    saved::all(a, base::as::record, map.application_area, map.system_area, map.base_area);
}

template <class A, Like<SavedByte> T> void fields(A& a, T& byte) {
    a.byte(byte.before);
    a.byte(byte.written);
}

template <class A, Like<SavedCheatValues> T> void fields(A& a, T& values) {
    a.text(values.name);
    a.map(values.saved_bytes, base::as::u32);
}

template <class A, Like<RunState> T> void fields(A& a, T& run) {
    a.flag(run.exited);
    a.flag(run.faulted);
    a.text(run.debug_output);
    a.seq(run.fatal_reports, base::as::text);
    a.flag(run.lcd_force_black);
    saved::all(a, base::as::u64, run.clocks.frame_count, run.clocks.clock_base_ms, run.clocks.next_frame_end,
               run.clocks.next_service_time, run.clocks.next_reschedule_tick);
    a.seq(run.trail.entries, base::as::u32);
    a.u64(run.trail.count);
    a.u64(run.clocks.interpreted_instructions);
    a.u64(run.clocks.recompiled_instructions);
    a.seq(run.cheat_values);
}

} // namespace core
