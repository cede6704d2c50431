// A session on an open file, which acts as an empty file once it is closed.
#include "base/bytes.h"
#include "base/file_map.h"
#include "base/files.h"
#include "base/text.h"
#include "core/gpu_view.h"
#include "core/ipc/answers.h"
#include "core/services/fs/host_archive.h"
#include "core/services/fs/log.h"
#include "core/services/fs/sessions.h"
#include "fs/region.h"

#include "core/system.h"

namespace core {

namespace {

using file_source::HostFile;
using file_source::ImageRange;
using file_source::Layered;
using file_source::Owned;

/// As much as a console has memory; no title can write more at once.
constexpr u32 max_write_size = 256 << 20;
// Files that are not in memory are read in pieces of at most this size, so a large read needs no
// buffer as large as itself.
constexpr u32 max_read_buffer_size = 4 << 20;
/// How much memory all of a title's open files may take together.
constexpr u64 max_owned_size = 256 << 20;

// The size starts at bit 4, above the fixed bit 3 and the permissions from bit 1: 0x100 bytes with
// permissions 2 give 0x100C.
constexpr u32 mapped_buffer_descriptor(u32 size, u32 permissions) {
    return size << 4 | 8 | permissions << 1;
}

// Null once the session's file is closed. Each command has its own answer to that: reading gives
// no bytes and the size is 0, but opening a part fails.
OpenFile* file_of(FsService& service, CommandBuffer request) {
    const auto found = service.files.find(request.target.session_id);
    return found == service.files.end() ? nullptr : &found->second;
}

// Null for a closed file and also for an open one that is not a plain file of the host. Writing
// and resizing treat both alike.
HostFile* host_file_of(FsService& service, CommandBuffer request) {
    OpenFile* file = file_of(service, request);
    return file ? std::get_if<HostFile>(&file->source) : nullptr;
}

/// Copies `size` bytes of a file to the title. Each overload gives how many there were, as a file may be
/// shorter than it says.
struct Transfer {
    // The offset counts from the start of the range. Saturating keeps a huge sum from wrapping
    // round to the front of the image, where it would pass as a valid place.
    u32 operator()(const file_source::ImageRange& range) const {
        const auto bytes = base::slice(range.image->bytes(), fs::saturating_add(range.start, offset), size);
        if (!bytes) fs_log.warn("fs: read past the end of the ROM image");
        return bytes ? deliver(0, *bytes) : 0;
    }
    u32 operator()(const Owned& owned) const {
        // Relies on read_into_guest having cut the size to the file's length, as subspan does not
        // check its bounds.
        return deliver(0, std::span(owned.bytes).subspan(offset, size));
    }
    u32 operator()(const HostFile& host) const {
        return through_buffer(
            [&](u64 at, std::span<u8> piece) { return host_file_read_at(host, at, piece); });
    }
    u32 operator()(const Layered& layered) const {
        return through_buffer(
            [&](u64 at, std::span<u8> piece) { return layered.overlay->read_at(*layered.image, at, piece); });
    }

    // The count of bytes already delivered moves the destination, so that the pieces join up in
    // the title's memory.
    u32 deliver(u32 done, std::span<const u8> bytes) const {
        write_bytes_coherent(system, destination + done, bytes);
        return static_cast<u32>(bytes.size());
    }

    // A read of 10 MiB goes out in pieces of 4, 4 and 2 MiB, all through one buffer.
    u32 through_buffer(auto read_at) const {
        std::vector<u8> buffer(std::min(size, max_read_buffer_size));
        u32 done = 0;
        while (done < size) {
            const std::span piece(buffer.data(), std::min(size - done, max_read_buffer_size));
            const size_t count = read_at(offset + done, piece);
            done += deliver(done, piece.first(count));
            // A short piece means that the file ended early. The sum so far is then the true
            // count.
            if (count < piece.size()) break;
        }
        return done;
    }

    // read_into_guest fills these fields by position, so their order must stay as it is.
    System& system;
    u64 offset;
    u32 size;
    u32 destination;
};

// Cuts the read to what the file has: 20 bytes from offset 90 of a file of 100 become 10. An
// offset at or past the end has to leave first, since the subtraction below would wrap.
u32 read_into_guest(System& system, const FileSource& source, u64 offset, u32 size, u32 destination) {
    const u64 length = size_of(source);
    if (offset >= length) return 0;
    const auto available = static_cast<u32>(std::min<u64>(size, length - offset));
    return std::visit(Transfer{system, offset, available, destination}, source);
}

/// Makes the thread sleep as long as a console would need, because titles count on their other threads
/// running meanwhile. Transfers of one medium queue behind each other, but none waits longer than it takes
/// itself: music goes on while a level loads.
void wait_for_medium(System& system, u64& busy_until, u64 count) {
    constexpr u64 ns_per_byte = 94;
    constexpr u64 shortest_transfer_ns = 80'346;
    constexpr u64 access_ns = 582'778;
    // Up to 854 bytes the shortest transfer counts, so even an empty read takes 80,346 + 582,778 =
    // 663,124 ns. For 1000 bytes it is 94,000 + 582,778 = 676,778 ns.
    const u64 duration = ns_to_ticks(std::max(ns_per_byte * count, shortest_transfer_ns) + access_ns);
    const u64 now = system.cpu.cycles;
    // The start is when the medium gets free, but no later than one duration from now. If now is
    // 1000 and the duration 100, a medium busy until 1050 gives 1050 to 1150, and one busy until
    // 1500 gives 1100 to 1200.
    const u64 start = std::clamp(busy_until, now, time_after(now, duration));
    const u64 end = time_after(start, duration);
    // A transfer that did not wait its full turn can end before those ahead of it, and must not
    // move the queue's end back.
    busy_until = std::max(busy_until, end);
    system.kernel.sleep_until(end);
}

void read_file(System& system, CommandBuffer request) {
    FsService& service = system.fs;
    const u64 offset = request.wide(1);
    const u32 size = request[3];
    const u32 destination = request[5];
    fs_log.trace("fs: file {} read offset 0x{:X} size 0x{:X}", request.target.session_id, offset, size);

    const OpenFile* file = file_of(service, request);
    u32 count = 0;
    // A file of the host can be cut short by another program while it is being read. That ends in
    // an error for the title instead of ending the emulator.
    const bool whole = base::survive_shrinking_files([&] {
        if (file) count = read_into_guest(system, file->source, offset, size, destination);
    });
    // Without an open file the guarded step does nothing, so the file is not null here.
    if (!whole) {
        fs_log.error("fs: {} can no longer be read", file->name);
        return reply_result(request, fs_result::host_failure);
    }
    reply(request, fs_result::success, {count},
          {mapped_buffer_descriptor(size, memory::permission::write), destination});
    // Files of the host queue apart from everything else, so neither holds up the other. A closed
    // file waits in the second queue, as an empty read.
    wait_for_medium(system, host_file_of(service, request) ? service.host_busy_until : service.rom_busy_until,
                    count);
}

FsOutcome<> write_from_guest(System& system, HostFile& host, u64 offset, u32 size, u32 source) {
    // The size comes straight from the title, so it is checked before a buffer of that size is
    // made.
    if (size > max_write_size) {
        host_archive_log.error("fs: writing {} failed: {} bytes are more than a title has",
                               base::path_to_text(host.path), size);
        return fs_result::host_failure;
    }
    std::vector<u8> bytes(size);
    // Has to come before the bytes are read, or the file would miss what was drawn but is not yet
    // in the title's memory.
    write_back_drawn(system, source, size);
    system.memory.read_bytes(source, bytes);
    return host_file_write_at(host, offset, bytes);
}

// What is known about this very file goes first, and the general message is used only when there
// is nothing to say about it, so the player gets one message at most.
void tell_of_failure(System& system, const HostFile& host, u64 size, ResultCode result) {
    if (const auto trouble = host_file_trouble(host, size))
        tell_player(system.diagnostics, *trouble);
    else
        tell_if_host_failed(system, result);
}

/// A file that can never be written takes no bytes, and the title is told of success.
void write_file(System& system, CommandBuffer request) {
    const u32 size = request[3];
    const u32 source = request[6];
    HostFile* host = host_file_of(system.fs, request);
    const auto outcome =
        host ? write_from_guest(system, *host, request.wide(1), size, source) : FsOutcome<>{};
    // The count is all or nothing: the full size after success, and 0 after a failure or for a
    // file that cannot be written.
    reply(request, code_of(outcome), {host && outcome ? size : 0},
          {mapped_buffer_descriptor(size, memory::permission::read), source});
    if (!host) return;
    if (!outcome) tell_of_failure(system, *host, size, outcome.error());
    // A write refused for its size moved no bytes and is charged as an empty one. After any other
    // failure the full size is charged.
    wait_for_medium(system, system.fs.host_busy_until, size > max_write_size ? 0 : size);
}

// Only owned bytes count towards the limit. The other sources refer to an image or to files that
// are read when needed.
u64 owned_size(const FileSource& source) {
    const auto* owned = std::get_if<Owned>(&source);
    return owned ? owned->bytes.size() : 0;
}

// Added up afresh each time, so there is no running total to keep right as files open and close.
u64 owned_size(const FsService& service) {
    u64 size = 0;
    for (const auto& [id, file] : service.files) size += owned_size(file.source);
    return size;
}

/// Called before a file is copied: copying one that is then refused would hold up the frame as well.
FsOutcome<> require_memory(const FsService& service, std::string_view name, u64 size) {
    // Files that copy nothing open even when the limit is reached. With 200 MiB in use, 56 MiB
    // more still fit, and one byte beyond that is refused.
    if (size == 0 || size + owned_size(service) <= max_owned_size) return {};
    fs_log.error("fs: {} does not open, the title has too many files in memory", name);
    return fs_result::host_failure;
}

/// `size` bytes of a file as a file of their own. They are copied, unless they lie in the title's image.
FsOutcome<FileSource> part_of(const FsService& service, const OpenFile& file, u64 start, u64 size) {
    const FileSource& source = file.source;
    if (auto range = part_in_image(source, start, size)) return std::move(*range);
    TRY(require_memory(service, file.name, size));
    // The bytes start as zero and the counts of the reads below are not looked at, so whatever a
    // short read leaves out stays zero.
    Owned part{std::vector<u8>(size)};
    // The case for an image is empty because part_in_image has already answered for such a source.
    std::visit(
        overloaded{
            [](const ImageRange&) {},
            [&](const HostFile& host) { host_file_read_at(host, start, part.bytes); },
            [&](const Owned& owned) { std::copy_n(owned.bytes.begin() + start, size, part.bytes.begin()); },
            [&](const Layered& layered) { layered.overlay->read_at(*layered.image, start, part.bytes); },
        },
        source);
    return part;
}

/// Titles open an archive that lies in a file this way.
void open_part(System& system, CommandBuffer request) {
    const OpenFile* file = file_of(system.fs, request);
    if (!file) return reply_result(request, fs_result::unknown_handle);
    // The start is cut first, so that the length minus the start cannot wrap. In a file of 100
    // bytes, 50 bytes from 80 become 20, and a start past the end gives an empty part.
    const u64 length = size_of(file->source), start = std::min(request.wide(1), length);
    auto part = part_of(system.fs, *file, start, std::min(request.wide(3), length - start));
    if (!part) return reply_result(request, part.error());
    reply_with_file(system, request, OpenFile{name_of_part(file->name, start, length), std::move(*part)});
}

void get_size(System& system, CommandBuffer request) {
    const OpenFile* file = file_of(system.fs, request);
    const u64 size = file ? size_of(file->source) : 0;
    reply_long(request, size);
}

void set_size(System& system, CommandBuffer request) {
    HostFile* host = host_file_of(system.fs, request);
    const auto outcome = host ? host_file_set_size(*host, request.wide(1)) : FsOutcome<>{};
    // Without a host file the outcome is a success, so a failure means that the pointer is set.
    if (!outcome) tell_of_failure(system, *host, request.wide(1), outcome.error());
    reply_result(request, code_of(outcome));
}

void close_file(System& system, CommandBuffer request) {
    system.fs.files.erase(request.target.session_id);
    reply_success(request);
}

/// Titles give each of their threads a session, and each closes its own.
void open_second_session(System& system, CommandBuffer request) {
    const OpenFile* file = file_of(system.fs, request);
    // The new session gets the id of the closed file, finds nothing under it and so acts as closed
    // too.
    if (!file) return reply_handle(request, new_file_session(system.kernel, request.target.session_id));
    // reply_with_file checks this again, but by then the file has been copied to be passed to it.
    const auto room = require_memory(system.fs, file->name, owned_size(file->source));
    if (!room) return reply_result(request, room.error());
    reply_with_file(system, request, *file);
}

// clang-format off
constexpr Command commands[] = {
    {0x0801, "OpenPart",          open_part},
    {0x0802, "Read",              read_file},
    {0x0803, "Write",             write_file},
    {0x0804, "GetSize",           get_size},
    {0x0805, "SetSize",           set_size},
    {0x0806, "GetAttributes",     answer<0>},
    {0x0807, "",                  acknowledge},
    {0x0808, "Close",             close_file},
    {0x0809, "",                  acknowledge},
    {0x080A, "",                  acknowledge},
    {0x080B, "GetPriority",       answer<0>},
    {0x080C, "OpenSecondSession", open_second_session},
};
// clang-format on

} // namespace

// A host file is asked for its size at each call, while the others carry theirs with them. A
// layered file has the size of its overlay, not that of the image below.
u64 size_of(const FileSource& source) {
    return std::visit(overloaded{
                          [](const ImageRange& range) { return range.size; },
                          [](const HostFile& host) { return host_file_size(host); },
                          [](const Owned& owned) { return u64{owned.bytes.size()}; },
                          [](const Layered& layered) { return layered.overlay->size; },
                      },
                      source);
}

// Finds a part that can be served from the image without a copy; empty means that the caller has
// to copy it. For a plain range the size is not checked against the range, so callers cut it
// first.
std::optional<ImageRange> part_in_image(const FileSource& source, u64 start, u64 size) {
    if (const auto* range = std::get_if<ImageRange>(&source))
        return ImageRange{range->image, fs::saturating_add(range->start, start), size};
    const auto* layered = std::get_if<Layered>(&source);
    if (!layered) return std::nullopt;
    for (const fs::RomFsExtent& extent : layered->overlay->extents) {
        const auto* slice = std::get_if<fs::RomFsImageSlice>(&extent.source);
        // The part must lie within a single extent that comes from the image. For an extent at
        // 1000 with length 500 and image offset 8000, 300 bytes from 1200 start at 8200 in the
        // image, but 301 bytes reach past its end. Comparing the start first keeps the subtraction
        // from wrapping.
        if (slice && start >= extent.offset && start - extent.offset + size <= extent.length)
            return ImageRange{layered->image, slice->offset + (start - extent.offset), size};
    }
    return std::nullopt;
}

// The last number is the size of the whole file, not of the part: a part of "a" from 16 in 64
// bytes is "a#16/64".
std::string name_of_part(std::string_view whole, u64 start, u64 whole_size) {
    return fmt::format("{}#{}/{}", whole, start, whole_size);
}

void reply_with_file(System& system, CommandBuffer request, FsOutcome<OpenFile> file) {
    // Measured up front, because the file is moved away or replaced by an error before the wait at
    // the end needs the number.
    const u64 copied = file ? owned_size(file->source) : 0;
    if (file)
        if (const auto room = require_memory(system.fs, file->name, copied); !room) file = room.error();
    if (file)
        reply_handle(request,
                     new_file_session(system.kernel, register_open_file(system.fs, std::move(*file))));
    else
        reply_result(request, file.error());
    // Files that were not copied cost nothing here; their waiting comes with the reads.
    if (copied > 0) wait_for_medium(system, system.fs.rom_busy_until, copied);
}

bool fs_file_handle(System& system, CommandBuffer request, u32 header) {
    // Asked first so that the file is not looked up for each command when nobody traces.
    if (fs_log.enabled(base::LogLevel::trace)) {
        const OpenFile* file = file_of(system.fs, request);
        fs_log.trace("fs: file {} ('{}') command 0x{:04X}", request.target.session_id,
                     file ? file->name : "<closed>", request.command);
    }
    return run_command(commands, system, request, header);
}

} // namespace core
