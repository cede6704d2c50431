// A session on an open directory, which hands out the entries that it had when it was opened.
#include "base/bytes.h"
#include "base/text.h"
#include "core/gpu_view.h"
#include "core/services/fs/results.h"
#include "core/services/fs/sessions.h"

#include "core/system.h"

namespace core {

namespace {

/// As the title reads it. Each name is followed by at least one zero.
struct GuestEntry {
    std::array<char16_t, 262> name{};
    std::array<char, 10> short_name{};
    std::array<char, 4> short_extension{};
    u16 always_one = 1;
    u16 is_directory = 0;
    u16 is_file = 0;
    u64 size = 0;
};
// Entries are copied out as raw bytes, so this layout is what the title sees. The fields before
// the size take 524 + 10 + 4 + 6 = 544 bytes, which puts it at 0x220 without padding, and its
// eight bytes make 0x228.
static_assert(sizeof(GuestEntry) == 0x228);

GuestEntry encode(const DirectoryEntry& entry) {
    constexpr size_t short_name_length = 8;
    constexpr size_t short_extension_length = 3;
    GuestEntry guest{.is_directory = entry.is_directory, .is_file = !entry.is_directory, .size = entry.size};
    // Copies at most 261 units, so a longer name is cut and the last unit stays zero.
    base::to_utf16(entry.name).copy(guest.name.data(), guest.name.size() - 1);

    const std::string upper = base::ascii_upper(entry.name);
    // The last dot divides the name: "music.bcstm" gives "MUSIC" and "BCS". Directories, and files
    // without a dot, put up to eight letters in the short name and leave the extension empty.
    const size_t dot = entry.is_directory ? upper.npos : upper.rfind('.');
    upper.copy(guest.short_name.data(), std::min(dot, short_name_length));
    if (dot != upper.npos) upper.copy(guest.short_extension.data(), short_extension_length, dot + 1);
    return guest;
}

// The place in the listing is kept between calls: five entries read two at a time give 2, 2, 1 and
// then 0, which marks the end.
u32 hand_out(System& system, DirectoryListing& listing, u32 most, u32 destination) {
    std::vector<u8> bytes;
    u32 count = 0;
    for (; count < most && listing.next < listing.entries.size(); ++count)
        base::append(bytes, encode(listing.entries[listing.next++]));
    write_bytes_coherent(system, destination, bytes);
    return count;
}

void read_entries(System& system, CommandBuffer request) {
    const u32 descriptor = request[2];
    const u32 destination = request[3];
    const auto found = system.fs.directories.find(request.target.session_id);
    const bool is_open = found != system.fs.directories.end();
    // A closed session answers like a listing that has come to its end, with success and no
    // entries.
    const u32 count = is_open ? hand_out(system, found->second, request[1], destination) : 0;
    reply(request, fs_result::success, {count}, {descriptor, destination});
}

void close_directory(System& system, CommandBuffer request) {
    system.fs.directories.erase(request.target.session_id);
    reply_success(request);
}

constexpr Command commands[] = {
    {0x0801, "Read", read_entries},
    {0x0802, "Close", close_directory},
};

} // namespace

bool fs_directory_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
