/*
 * Carries requests to services through the calling thread's command buffer: send_request copies
 * the words in, and the reply comes back in the same place. open_service asks the service manager
 * for a session, and service_manager connects and registers on its first call, then keeps the
 * port.
 */
#include "ipc.h"

enum { command_buffer_word = 0x80 / 4, receive_buffers_word = 0x180 / 4 };
enum { register_client = 0x0001, get_service_handle = 0x0005 };

u32* thread_local_storage(void) {
    u32* storage;
    __asm__ volatile("mrc p15, 0, %0, c13, c0, 3" : "=r"(storage));
    return storage;
}

u32* command_buffer(void) {
    return thread_local_storage() + command_buffer_word;
}

void set_receive_buffer(u32 index, void* buffer, u32 size) {
    u32* entry = thread_local_storage() + receive_buffers_word + 2 * index;
    entry[0] = ipc_static_buffer(size, index);
    entry[1] = (u32)buffer;
}

/* The words come from an array of their own, so a request made while they are evaluated, as by
   service_manager in open_service, cannot spoil them. */
u32* send_request(Handle session, const u32* words, size_t count) {
    u32* buffer = command_buffer();
    for (size_t index = 0; index < count; ++index) buffer[index] = words[index];
    must(svc_send_sync_request(session), "sending a request");
    return buffer;
}

Handle service_manager(void) {
    static Handle port;
    if (!port) {
        must(svc_connect_to_port(&port, "srv:"), "connecting to srv:");
        must(REQUEST(port, ipc_header(register_client, 0, 2), IPC_PROCESS_ID, 0)[1], "registering");
    }
    return port;
}

Handle open_service(const char* name) {
    u32 letters[2] = {0};
    const size_t length = strlen(name);
    /* The name travels in two words padded with zeros: "cfg:u" fills five bytes and leaves three
       at 0. */
    memcpy(letters, name, length < sizeof letters ? length : sizeof letters);
    const u32* reply =
        REQUEST(service_manager(), ipc_header(get_service_handle, 4, 0), letters[0], letters[1], length, 0);
    must(reply[1], name);
    /* Word 2 describes the handle that follows it in word 3. */
    return reply[3];
}
