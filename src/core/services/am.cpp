/*
 * Answers a title's questions about its add-on content, its update and its tickets from what
 * `system.title` has loaded. A handler looks the program id up, writes records of 24 bytes into
 * the list that the title supplies, and replies with a result or a count. No handler changes any
 * state of its own, so the requests can come in any order.
 */
#include "core/services/am.h"

#include <algorithm>

#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

constexpr ResultCode no_such_title{0xD8A083FA};
constexpr u32 max_list_length = 0x10000;

// The records that the title is given, 24 bytes each.
struct ContentInfo {
    // The fields add up to 24 bytes without padding: 2 + 2 + 4 + 8 + 4 + 4. Their order is the
    // layout that the title reads.
    u16 index, type;
    u32 id;
    u64 size;
    u32 state, reserved;
};
struct TitleInfo {
    u64 program_id, size;
    u32 version, kind;
};
struct TicketInfo {
    u64 program_id, ticket_id;
    u32 version, reserved;
};

// The cast compiles only for a record of exactly 24 bytes, so a changed field cannot shift the
// list unnoticed. Position 2 starts 48 bytes into it.
template <class Info> void write_info(memory::Memory& memory, u32 list, u32 position, const Info& info) {
    memory.write_bytes(list + position * 24, std::bit_cast<std::array<u8, 24>>(info));
}

// Content that is present gets the flags 2 | 1 = 3, and content that is merely listed gets 2.
ContentInfo describe(const fs::ContentChunk& content) {
    constexpr u32 downloaded = 1, owned = 2;
    return {content.index,
            content.type,
            content.id,
            content.size,
            content.present ? owned | downloaded : owned,
            0};
}

// The pointer leads into the title's own data; null means that no such add-on content is loaded.
const fs::Cia* find_dlc(const System& system, u64 program_id) {
    const DlcTitle* dlc = system.title.find_dlc(program_id);
    return dlc ? &dlc->cia : nullptr;
}

std::optional<u16> dlc_version(const System& system, u64 program_id) {
    const fs::Cia* dlc = find_dlc(system, program_id);
    return dlc ? std::optional(dlc->title_version) : std::nullopt;
}

// The id must be that of the update itself, as its header gives it.
std::optional<u16> update_version(const System& system, u64 program_id) {
    const fs::Ncch* update = system.title.game ? system.title.game->update.get() : nullptr;
    if (!update || update->header.program_id != program_id) return std::nullopt;
    return update->title_version;
}

void count_contents(System& system, CommandBuffer request) {
    const fs::Cia* dlc = find_dlc(system, request.wide(2));
    if (!dlc) return reply_result(request, no_such_title);
    reply_words(request, {static_cast<u32>(dlc->contents.size())});
}

void find_contents(System& system, CommandBuffer request) {
    const fs::Cia* dlc = find_dlc(system, request.wide(2));
    if (!dlc) return reply_result(request, no_such_title);
    // Indices have 16 bits, so 0x10000 entries are enough to name each one once.
    const u32 count = std::min(request[4], max_list_length), indices = request[6], output = request[8];
    // Record i belongs to index i of the request. If the second of three indices is unknown, bytes
    // 24 to 47 of the output keep their old contents, and the request still succeeds.
    for (u32 i = 0; i < count; ++i)
        if (const fs::ContentChunk* content = dlc->find_content(bus_read16(system.memory, indices + 2 * i)))
            write_info(system.memory, output, i, describe(*content));
    reply_success(request);
}

void list_contents(System& system, CommandBuffer request) {
    const fs::Cia* dlc = find_dlc(system, request.wide(3));
    if (!dlc) return reply_result(request, no_such_title);
    const u32 count = request[1], skipped = request[5], output = request[7];
    u32 written = 0;
    // The count needs no limit, as the contents end the loop. With 10 contents, 8 skipped and 5
    // asked for, it writes 2 and replies 2. Skipping past the end gives 0.
    for (size_t i = skipped; i < dlc->contents.size() && written < count; ++i)
        write_info(system.memory, output, written++, describe(dlc->contents[i]));
    reply_words(request, {written});
}

/// For a title that is not installed, the output stays as it is and the whole request fails.
template <auto version_of> void get_title_infos(System& system, CommandBuffer request) {
    constexpr u32 title_kind = 0x40;
    const u32 count = std::min(request[2], max_list_length), ids = request[4], output = request[6];
    ResultCode result;
    for (u32 i = 0; i < count; ++i) {
        // An id takes two words, the low one first: id 1 is in words 2 and 3.
        const u32 low = read_word(system.memory, ids, 2 * i);
        const u64 id = u64{read_word(system.memory, ids, 2 * i + 1)} << 32 | low;
        if (const auto version = version_of(system, id)) {
            write_info(system.memory, output, i, TitleInfo{id, 0, *version, title_kind});
        } else {
            // The loop goes on after a missing title, so the installed ones behind it still get
            // their records.
            result = no_such_title;
        }
    }
    reply_result(request, result);
}

/// Add-on content has exactly one ticket.
void count_tickets(System& system, CommandBuffer request) {
    if (!find_dlc(system, request.wide(1))) return reply_result(request, no_such_title);
    reply_words(request, {1});
}

void list_tickets(System& system, CommandBuffer request) {
    const fs::Cia* dlc = find_dlc(system, request.wide(2));
    // The only ticket is at position 0, so any later start lists nothing. An unknown title gets a
    // count of 0 here, where `count_tickets` replies with an error.
    const bool listed = dlc && request[1] != 0 && request[4] == 0;
    if (listed) write_info(system.memory, request[6], 0, TicketInfo{dlc->title_id, 0, dlc->title_version, 0});
    reply_words(request, {listed});
}

// clang-format off
constexpr Command commands[] = {
    {0x1001, "GetDLCContentInfoCount",   count_contents},
    {0x1002, "FindDLCContentInfos",      find_contents},
    {0x1003, "ListDLCContentInfos",      list_contents},
    {0x1005, "GetDLCTitleInfos",         get_title_infos<dlc_version>},
    {0x1006, "GetNumDataTitleTickets",   count_tickets},
    {0x1007, "ListDataTitleTicketInfos", list_tickets},
    {0x1009, "IsDataTitleInUse",         refuse<no_such_title>},
    {0x100D, "GetPatchTitleInfos",       get_title_infos<update_version>},
};
// clang-format on

} // namespace

bool am_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
