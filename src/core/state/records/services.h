// The saved records of the system's own services: applets, the GPU's door, files, and the small ones.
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

template <class A, Like<SrvState> T> void fields(A& a, T& srv) {
    a.opt(srv.notification_semaphore, base::as::u32);
    a.seq(srv.pending_notifications, base::as::u32);
}

template <class A, Like<AppletParameter> T> void fields(A& a, T& parameter) {
    saved::all(a, base::as::u32, parameter.sender, parameter.destination, parameter.signal);
    a.bytes(parameter.data);
    a.opt(parameter.object, base::as::u32);
}

template <class A, Like<MappedFont> T> void fields(A& a, T& font) {
    a.u32(font.address);
    a.u32(font.id);
}

template <class A, Like<CaptureMemory> T> void fields(A& a, T& capture) {
    a.u32(capture.id);
    a.u32(capture.size);
}

template <class A, Like<KeyboardSession> T> void fields(A& a, T& keyboard) {
    a.text(keyboard.request.hint);
    a.text(keyboard.request.text);
    a.u64(keyboard.request.max_length);
    a.seq(keyboard.request.buttons, base::as::text);
    a.tag(keyboard.request.valid, ValidInput::FixedLength);
    a.bytes(keyboard.config);
    a.opt(keyboard.text_memory, base::as::u32);
}

template <class A, Like<AptState> T> void fields(A& a, T& apt) {
    saved::all(a, base::as::opt(base::as::u32), apt.lock, apt.notification_event, apt.parameter_event);
    a.opt(apt.parameter);
    a.u32(apt.cpu_time_limit);
    a.flag(apt.initialized);
    a.opt(apt.shared_font);
    a.opt(apt.library_applet, base::as::u32);
    a.opt(apt.capture_memory);
    a.bytes(apt.sys_menu_arg);
    a.opt(apt.keyboard);
}

template <class A, Like<GxCommand> T> void fields(A& a, T& command) {
    a.byte(command.command);
    a.array(command.params, base::as::u32);
}

template <class A, Like<PostedSwap> T> void fields(A& a, T& swap) {
    a.u32(swap.index);
    a.u32(swap.left_address);
}

template <class A, Like<GspState> T> void fields(A& a, T& gsp) {
    a.opt(gsp.shared_memory, base::as::u32);
    a.u32(gsp.shared_memory_address);
    // Twice: the first place is for the title's handle to it, which nobody needs any more.
    a.opt(gsp.relay_event, base::as::u32);
    a.opt(gsp.relay_event, base::as::u32);
    a.u32(gsp.thread_slot);
    a.flag(gsp.rights_held);
    a.seq(gsp.gx_commands);
    a.opt(gsp.top_swap_seen);
    a.opt(gsp.bottom_swap_seen);
    a.flag(gsp.queue_deferred);
}

template <class A, Like<NcchPath> T> void fields(A& a, T& path) {
    saved::recast<std::array<u32, 2>>(saved::words)(a, path.program_id);
    a.byte(path.media_type);
}

template <class A, Like<OpenArchive> T> void fields(A& a, T& archive) {
    a.u32(archive.id);
    a.opt(archive.ncch_path);
    a.opt(archive.root, base::as::path);
}

template <class A, Like<DirectoryEntry> T> void fields(A& a, T& entry) {
    a.text(entry.name);
    a.flag(entry.is_directory);
    a.u64(entry.size);
}

template <class A, Like<DirectoryListing> T> void fields(A& a, T& listing) {
    a.seq(listing.entries);
    a.u64(listing.next);
}

/// Without the open files, which have a list of their own.
template <class A, Like<FsService> T> void fields(A& a, T& fs) {
    a.map(fs.archives, base::as::u64);
    a.u64(fs.next_archive_handle);
    a.u32(fs.next_file_id);
    a.map(fs.directories, base::as::u32);
    a.u32(fs.next_directory_id);
    a.u32(fs.priority);
    a.u64(fs.rom_busy_until);
    a.u64(fs.host_busy_until);
}

template <class A, Like<NfcState> T> void fields(A& a, T& nfc) {
    a.u32(nfc.state);
    a.opt(nfc.events, saved::words);
}

template <class A, Like<CecdState> T> void fields(A& a, T& cecd) {
    a.u32(cecd.state);
    a.opt(cecd.events, saved::words);
}

template <class A, Like<BossState> T> void fields(A& a, T& boss) {
    a.u32(boss.optout_flag);
    a.opt(boss.task_finish_event, base::as::u32);
    a.seq(boss.task_ids, saved::recast<std::array<u8, 8>>(base::as::raw));
}

template <class A, Like<IpcState> T> void fields(A& a, T& ipc) {
    a.map(ipc.unhandled_commands, base::as::pair(base::as::text, base::as::u16), base::as::u32);
}

} // namespace core
