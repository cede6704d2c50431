// The saved records of the services for applets, the GPU and files, and of several small services.
#pragma once

#include "core/services/apt/apt.h"
#include "core/services/boss.h"
#include "core/services/cecd.h"
#include "core/services/fs/service.h"
#include "core/services/gsp/gsp.h"
#include "core/services/nfc.h"
#include "core/services/srv.h"
#include "core/state/records/terms.h"

namespace core {

// Saves and loads what the small services, the applet service, the GPU service and the file
// service remember. Where the format has the title's handle to an object, the record writes that
// handle, and the object's id comes from a second field or from the named fact "service objects",
// which is read later and replaces the handle.
template <class A, Like<SrvState> T> void fields(A& a, T& srv) {
    auto& [notification_semaphore, pending_notifications] = srv;
    a.opt(notification_semaphore, saved::handle(a));
    a.seq(pending_notifications, base::as::u32);
}

template <class A, Like<AppletParameter> T> void fields(A& a, T& parameter) {
    auto& [sender, destination, signal, data, object] = parameter;
    saved::all(a, base::as::u32, sender, destination, signal);
    a.bytes(data);
    a.opt(object, base::as::u32);
}

template <class A, Like<CaptureMemory> T> void fields(A& a, T& capture) {
    auto& [id, size] = capture;
    a.u32(id);
    a.u32(size);
}

// The name `unsaved_keys` only satisfies the binding: no call below uses it, so a load leaves it
// at its default.
template <class A, Like<KeyboardRequest> T> void fields(A& a, T& request) {
    auto& [hint, text, max_length, buttons, valid, unsaved_keys] = request;
    a.text(hint);
    a.text(text);
    a.u64(max_length);
    a.seq(buttons, base::as::text);
    a.tag(valid, ValidInput::FixedLength);
}

template <class A, Like<KeyboardSession> T> void fields(A& a, T& keyboard) {
    auto& [request, config, text_memory] = keyboard;
    // A direct call, since a session always has a request. No mark of presence goes before it,
    // unlike the optional `text_memory`.
    fields(a, request);
    a.bytes(config);
    a.opt(text_memory, base::as::u32);
}

template <class A, Like<AptState> T> void fields(A& a, T& apt) {
    auto& [lock, notification_event, parameter_event, parameter, cpu_time_limit, initialized, shared_font,
           library_applet, capture_memory, sys_menu_arg, keyboard, unsaved_successor] = apt;
    // Loading puts the title's handles into these three members for the moment. The fact "service
    // objects" then puts the ids in their place, so nothing may use them as ids in between.
    saved::all(a, base::as::opt(saved::handle(a)), lock, notification_event, parameter_event);
    a.opt(parameter);
    a.u32(cpu_time_limit);
    a.flag(initialized);
    a.opt(shared_font, [&](auto& each, auto& font) {
        auto& [address, id] = font;
        each.u32(address);
        // `saved::handle` gets the outer `a`, since that is the writer that knows the title's
        // handles, while the value goes out through `each`. The fact "service objects" adds the
        // font's id only if a font is present, so this optional value must be read before it.
        saved::handle(a)(each, id);
    });
    a.opt(library_applet, base::as::u32);
    a.opt(capture_memory);
    a.bytes(sys_menu_arg);
    a.opt(keyboard);
}

template <class A, Like<GxCommand> T> void fields(A& a, T& gx) {
    auto& [command, params] = gx;
    a.byte(command);
    a.array(params, base::as::u32);
}

// Not part of the record of `GspState` below: the reports go into the file as the named fact "GPU
// reports", which uses this list for each of them.
template <class A, Like<GpuReport> T> void fields(A& a, T& report) {
    auto& [interrupt, due, caller, looks, caller_ran] = report;
    a.tag(interrupt, GspInterrupt::dma);
    a.u64(due);
    a.opt(caller, base::as::u32);
    a.u32(looks);
    a.flag(caller_ran);
}

template <class A, Like<PostedSwap> T> void fields(A& a, T& swap) {
    auto& [index, left_address] = swap;
    a.u32(index);
    a.u32(left_address);
}

template <class A, Like<GspState> T> void fields(A& a, T& gsp) {
    auto& [shared_memory, shared_memory_address, relay_event, thread_slot, rights_held, gx_commands,
           top_swap_seen, bottom_swap_seen, queue_deferred, reports_saved_apart, unsaved_bottom_vblank_due] =
        gsp;
    a.opt(shared_memory, saved::handle(a));
    a.u32(shared_memory_address);
    a.opt(relay_event, saved::handle(a));
    // The same member a second time, now as the object's id. Take an event with id 7 and the
    // handles 0x20 and 0x30: the line above writes 0x20 and this one 7. A load reads 0x20 first
    // and then overwrites it with 7, so the two lines must not change places. If the title has
    // closed both handles, both fields hold 7.
    a.opt(relay_event, base::as::u32);
    a.u32(thread_slot);
    a.flag(rights_held);
    a.seq(gx_commands);
    a.opt(top_swap_seen);
    a.opt(bottom_swap_seen);
    a.flag(queue_deferred);
}

template <class A, Like<NcchPath> T> void fields(A& a, T& path) {
    auto& [program_id, media_type] = path;
    // The format has two 32-bit words here, so the eight bytes of the id are viewed as such. On a
    // little-endian machine a 64-bit 0x0000000500000002 becomes 2, then 5. Reading puts the same
    // bytes together again.
    saved::recast<std::array<u32, 2>>(saved::words)(a, program_id);
    a.byte(media_type);
}

template <class A, Like<OpenArchive> T> void fields(A& a, T& archive) {
    auto& [id, ncch_path, root] = archive;
    a.u32(id);
    a.opt(ncch_path);
    a.opt(root, base::as::path);
}

template <class A, Like<DirectoryEntry> T> void fields(A& a, T& entry) {
    auto& [name, is_directory, size] = entry;
    a.text(name);
    a.flag(is_directory);
    a.u64(size);
}

template <class A, Like<DirectoryListing> T> void fields(A& a, T& listing) {
    auto& [entries, next] = listing;
    a.seq(entries);
    a.u64(next);
}

/// The open files are saved apart, as a list of `SavedOpenFile`.
template <class A, Like<FsService> T> void fields(A& a, T& fs) {
    // The next handle and the next ids are saved along with the tables, so that numbering goes on
    // after a load where it stopped. `next_file_id` is here although the files themselves are not.
    auto& [unsaved_user_dir, archives, next_archive_handle, files_saved_apart, next_file_id, directories,
           next_directory_id, priority, rom_busy_until, host_busy_until, unsaved_save_archive_was_open,
           unsaved_keeper] = fs;
    a.map(archives, base::as::u64);
    a.u64(next_archive_handle);
    a.u32(next_file_id);
    a.map(directories, base::as::u32);
    a.u32(next_directory_id);
    a.u32(priority);
    a.u64(rom_busy_until);
    a.u64(host_busy_until);
}

template <class A, Like<NfcState> T> void fields(A& a, T& nfc) {
    auto& [state, events] = nfc;
    a.u32(state);
    a.opt(events, saved::words);
}

template <class A, Like<CecdState> T> void fields(A& a, T& cecd) {
    auto& [state, events] = cecd;
    a.u32(state);
    a.opt(events, saved::words);
}

template <class A, Like<BossState> T> void fields(A& a, T& boss) {
    auto& [optout_flag, task_finish_event, unsaved_received_in_vain, task_ids] = boss;
    a.u32(optout_flag);
    a.opt(task_finish_event, base::as::u32);
    // Each task id is eight bytes without a meaning of their own here. `std::bit_cast` does not
    // compile if the size of an id ever changes.
    a.seq(task_ids, saved::recast<std::array<u8, 8>>(base::as::raw));
}

template <class A, Like<IpcState> T> void fields(A& a, T& ipc) {
    auto& [unhandled_commands] = ipc;
    // The key is a pair of a text and a 16-bit number, and the value a 32-bit number.
    a.map(unhandled_commands, base::as::pair(base::as::text, base::as::u16), base::as::u32);
}

} // namespace core
