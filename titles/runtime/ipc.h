// Requests to the console's services:
//     const Handle cfg = open_service("cfg:u");
//     const u32* reply = REQUEST(cfg, ipc_header(0x0002, 0, 0));
// The reply's word 1 is the service's result, and its values follow.
#pragma once

#include "svc.h"

static inline u32 ipc_header(u32 command, u32 normal_words, u32 translate_words) {
    return command << 16 | normal_words << 6 | translate_words;
}

/// The translate words that stand before a handle, the process id, or a buffer's address.
enum { IPC_COPIED_HANDLE = 0x00, IPC_MOVED_HANDLE = 0x10, IPC_PROCESS_ID = 0x20 };

static inline u32 ipc_static_buffer(u32 size, u32 index) {
    return size << 14 | index << 10 | 2;
}

/// `permissions` says what the service may do with the buffer.
static inline u32 ipc_mapped_buffer(u32 size, u32 permissions) {
    return size << 4 | 8 | permissions << 1;
}

/// The calling thread's 512 bytes of local storage, and the 64 words of its command buffer in them.
u32* thread_local_storage(void);
u32* command_buffer(void);

/// Where services put the bulk of a reply to this thread.
void set_receive_buffer(u32 index, void* buffer, u32 size);

/// Gives the command buffer, which holds the reply until the thread's next request. Breaks when the kernel
/// refuses the session.
u32* send_request(Handle session, const u32* words, size_t count);

/// The header, then the request's words.
#define REQUEST(session, ...)                                                                                \
    send_request(session, (const u32[]){__VA_ARGS__}, COUNT_OF(((u32[]){__VA_ARGS__})))

/// The port of the service manager, connected and registered with on first use.
Handle service_manager(void);

/// A session; the name has 8 characters at most.
Handle open_service(const char* name);
