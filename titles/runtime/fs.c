#include "fs.h"

enum { empty_path = 1, binary_path, ascii_path };

// A path is two normal words and, further on, two translate words.
#define PATH(path) ascii_path, strlen(path) + 1
#define PATH_BUFFER(path, index) ipc_static_buffer(strlen(path) + 1, index), (u32)(path)
#define WIDE(value) (u32)(value), (u32)((value) >> 32)

static Handle service(void) {
    static Handle session;
    if (!session) {
        session = open_service("fs:USER");
        must(REQUEST(session, ipc_header(0x0801, 0, 2), IPC_PROCESS_ID, 0)[1], "greeting fs:USER");
    }
    return session;
}

static Result take_handle(Handle* handle, const u32* reply) {
    if (reply[1] == 0) *handle = reply[3];
    return reply[1];
}

Result fs_open_archive(Archive* archive, u32 id) {
    const u32* reply = REQUEST(service(), ipc_header(0x080C, 3, 2), id, empty_path, 1, PATH_BUFFER("", 0));
    if (reply[1] == 0) *archive = reply[2] | (u64)reply[3] << 32;
    return reply[1];
}

Result fs_close_archive(Archive archive) {
    return REQUEST(service(), ipc_header(0x080E, 2, 0), WIDE(archive))[1];
}

Result fs_commit(Archive archive) {
    enum { commit = 0 };
    u8 unused = 0;
    return REQUEST(service(), ipc_header(0x080D, 5, 4), WIDE(archive), commit, 1, 1,
                   ipc_mapped_buffer(1, PERMIT_READ), (u32)&unused, ipc_mapped_buffer(1, PERMIT_WRITE),
                   (u32)&unused)[1];
}

Result fs_format_save_data(u32 blocks, u32 directories, u32 files) {
    return REQUEST(service(), ipc_header(0x080F, 6, 0), blocks, directories, files, 0, 0, false)[1];
}

Result fs_open_file(Handle* file, Archive archive, const char* path, u32 flags) {
    return take_handle(file, REQUEST(service(), ipc_header(0x0802, 7, 2), 0, WIDE(archive), PATH(path), flags,
                                     0, PATH_BUFFER(path, 0)));
}

Result fs_create_file(Archive archive, const char* path, u64 size) {
    return REQUEST(service(), ipc_header(0x0808, 8, 2), 0, WIDE(archive), PATH(path), 0, WIDE(size),
                   PATH_BUFFER(path, 0))[1];
}

static Result delete_entry(u32 command, Archive archive, const char* path) {
    return REQUEST(service(), ipc_header(command, 5, 2), 0, WIDE(archive), PATH(path),
                   PATH_BUFFER(path, 0))[1];
}

Result fs_delete_file(Archive archive, const char* path) {
    return delete_entry(0x0804, archive, path);
}

Result fs_delete_directory(Archive archive, const char* path, bool with_contents) {
    return delete_entry(with_contents ? 0x0807 : 0x0806, archive, path);
}

Result fs_rename_file(Archive archive, const char* from, const char* to) {
    return REQUEST(service(), ipc_header(0x0805, 9, 4), 0, WIDE(archive), PATH(from), WIDE(archive), PATH(to),
                   PATH_BUFFER(from, 1), PATH_BUFFER(to, 2))[1];
}

Result fs_open_directory(Handle* directory, Archive archive, const char* path) {
    return take_handle(directory, REQUEST(service(), ipc_header(0x080B, 4, 2), WIDE(archive), PATH(path),
                                          PATH_BUFFER(path, 0)));
}

Result fs_create_directory(Archive archive, const char* path) {
    return REQUEST(service(), ipc_header(0x0809, 6, 2), 0, WIDE(archive), PATH(path), 0,
                   PATH_BUFFER(path, 0))[1];
}

static Result open_directly(Handle* file, u32 id, const u32 archive_path[3], const u32 file_path[3]) {
    enum { size = 3 * sizeof(u32) };
    return take_handle(file, REQUEST(service(), ipc_header(0x0803, 8, 4), 0, id, binary_path, size,
                                     binary_path, size, OPEN_READ, 0, ipc_static_buffer(size, 2),
                                     (u32)archive_path, ipc_static_buffer(size, 0), (u32)file_path));
}

Result fs_open_own(Handle* file, u32 part) {
    return open_directly(file, ARCHIVE_SELF, (u32[3]){0}, (u32[3]){part});
}

Result fs_open_content(Handle* file, u64 program_id, u32 medium, u32 content) {
    return open_directly(file, ARCHIVE_TITLE, (u32[3]){WIDE(program_id), medium},
                         (u32[3]){0, content, OWN_ROMFS});
}

u32 fs_read(Handle file, u64 offset, void* buffer, u32 size) {
    const u32* reply = REQUEST(file, ipc_header(0x0802, 3, 2), WIDE(offset), size,
                               ipc_mapped_buffer(size, PERMIT_WRITE), (u32)buffer);
    must(reply[1], "reading");
    return reply[2];
}

Result fs_write(Handle file, u64 offset, const void* buffer, u32 size) {
    return REQUEST(file, ipc_header(0x0803, 4, 2), WIDE(offset), size, 0,
                   ipc_mapped_buffer(size, PERMIT_READ), (u32)buffer)[1];
}

u64 fs_size(Handle file) {
    const u32* reply = REQUEST(file, ipc_header(0x0804, 0, 0));
    return reply[2] | (u64)reply[3] << 32;
}

Result fs_set_size(Handle file, u64 size) {
    return REQUEST(file, ipc_header(0x0805, 2, 0), WIDE(size))[1];
}

Result fs_open_again(Handle* session, Handle file) {
    return take_handle(session, REQUEST(file, ipc_header(0x080C, 0, 0)));
}

static void close_session(Handle session, u32 command) {
    must(REQUEST(session, ipc_header(command, 0, 0))[1], "closing");
    must(svc_close_handle(session), "closing a handle");
}

void fs_close_file(Handle file) {
    close_session(file, 0x0808);
}

bool fs_next_entry(Handle directory, DirectoryEntry* entry) {
    return REQUEST(directory, ipc_header(0x0801, 1, 2), 1, ipc_mapped_buffer(sizeof *entry, PERMIT_WRITE),
                   (u32)entry)[2] == 1;
}

void fs_close_directory(Handle directory) {
    close_session(directory, 0x0802);
}
