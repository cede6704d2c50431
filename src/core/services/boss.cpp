/*
 * Answers the commands of the background download service without downloading anything. A table
 * maps each command to a handler: many give fixed answers, while others work on the state in
 * system.boss, which holds the task ids, the opt-out flag and the finish event. Starting a task
 * ends it at once, and its outcome then reads as failed. Where a request's buffer descriptors have
 * to go back with the answer, boss_reply copies them.
 */
#include "core/services/boss.h"

#include <algorithm>

#include "base/bytes.h"
#include "core/ipc/answers.h"

#include "core/system.h"

namespace core {

namespace {

constexpr ResultCode no_such_data{0xC8A0F843};

constexpr u16 task_count_property = 0x35, task_ids_property = 0x36;
// The title chooses the size of a property's buffer, so this bounds how much one request can make
// receive_property write.
constexpr u32 max_property_size = 0x10000;

/// Replies with success, the values, and the request's buffer descriptors as they came.
void boss_reply(CommandBuffer request, std::initializer_list<u32> values) {
    // The reply goes into the same words as the request, and the descriptors may change place, so
    // all of it is gathered in a vector before the first word is overwritten. After 3 normal
    // words, two descriptors sit at 4 and 5; in a reply without values they move to 2 and 3.
    const u32 header = request[0], translated = translate_word_count(header);
    // The result code, 0 here, counts as a normal word, hence the 1 added to the number of values.
    std::vector<u32> words = {ipc_header(request.command, static_cast<u32>(1 + values.size()), translated),
                              0};
    words.insert(words.end(), values);
    for (u32 i = 0; i < translated; ++i) words.push_back(request[1 + normal_word_count(header) + i]);
    for (u32 i = 0; i < words.size(); ++i) request.set(i, words[i]);
}

template <u32... values> void return_buffers(System&, CommandBuffer request) {
    // The template's values become the reply, which lets the command table hold fixed answers
    // without a function for each.
    boss_reply(request, {values...});
}

u64 read_task_id(memory::Memory& memory, u32 address, u32 size) {
    // An id is at most eight bytes. A shorter one is filled up with zeros, so "AB" and "AB"
    // followed by zeros name the same task, and an empty buffer gives id 0.
    auto bytes = read_buffer(memory, address, std::min<u32>(size, sizeof(u64)));
    bytes.resize(sizeof(u64));
    return base::load<u64>(bytes.data());
}

void register_task(System& system, CommandBuffer request) {
    auto& tasks = system.boss.task_ids;
    const u64 id = read_task_id(system.memory, request[5], request[1]);
    // Registering a known id again succeeds and leaves the list as it is.
    if (std::ranges::find(tasks, id) == tasks.end()) tasks.push_back(id);
    boss_reply(request, {});
}

void unregister_task(System& system, CommandBuffer request) {
    // Succeeds as well when the id was not in the list.
    std::erase(system.boss.task_ids, read_task_id(system.memory, request[4], request[1]));
    boss_reply(request, {});
}

void receive_property(System& system, CommandBuffer request) {
    const auto property = static_cast<u16>(request[1]);
    const u32 size = request[2], address = request[4];
    std::vector<u8> content;
    // With three tasks, the count takes 2 bytes and the id list 3 * 8 = 24. For any other property
    // the content stays empty.
    if (property == task_count_property) base::append(content, static_cast<u16>(system.boss.task_ids.size()));
    if (property == task_ids_property)
        for (const u64 id : system.boss.task_ids) base::append(content, id);
    // Only the write is capped. The reply repeats the size that the title gave, even when a null
    // address means that nothing is written.
    if (address != 0) fill_buffer(system.memory, address, std::min(size, max_property_size), content);
    boss_reply(request, {size});
}

void set_optout_flag(System& system, CommandBuffer request) {
    // Only the low byte of the word is kept.
    system.boss.optout_flag = static_cast<u8>(request[1]);
    reply_success(request);
}

void get_optout_flag(System& system, CommandBuffer request) {
    reply_words(request, {system.boss.optout_flag});
}

constexpr const char* task_finish_name = "BOSS:task finish";

ObjectId task_finish_event(System& system) {
    auto& event = system.boss.task_finish_event;
    // Made on first use, which is either the title asking for the handle or a task being started.
    // Both go through here, so a signal given before the title has a handle still reaches the
    // event it gets later.
    if (!event) event = system.kernel.create_service_event(ResetType::one_shot, task_finish_name);
    return *event;
}

void get_task_finish_handle(System& system, CommandBuffer request) {
    reply_new_handle(system.kernel, request, task_finish_event(system), task_finish_name);
}

/// Without a network the task is over at once, and the title may be waiting for its end.
void start_task_immediately(System& system, CommandBuffer request) {
    // Noted before the signal, so the outcome is in place for whoever the event wakes.
    system.boss.received_in_vain = true;
    system.kernel.signal_event(task_finish_event(system));
    boss_reply(request, {});
}

void get_task_outcome(System& system, CommandBuffer request) {
    constexpr u32 failed = 7;
    // Serves both the state and the result command. It doesn't look at which task the title asks
    // about: one start makes them all read 7.
    boss_reply(request, {system.boss.received_in_vain ? failed : 0, 0, 0});
}

// clang-format off
constexpr Command commands[] = {
    {0x0001, "InitializeSession",       acknowledge},
    {0x0002, "SetStorageInfo",          acknowledge},
    {0x0003, "UnregisterStorage",       acknowledge},
    {0x0004, "GetStorageInfo",          answer<0>},
    {0x0005, {},                        return_buffers<>},
    {0x0006, {},                        return_buffers<>},
    {0x0007, "GetNewArrivalFlag",       answer<0>},
    {0x0008, "RegisterNewArrivalEvent", acknowledge},
    {0x0009, "SetOptoutFlag",           set_optout_flag},
    {0x000A, "GetOptoutFlag",           get_optout_flag},
    {0x000B, "RegisterTask",            register_task},
    {0x000C, "UnregisterTask",          unregister_task},
    {0x000D, {},                        return_buffers<>},
    {0x000E, "GetTaskIdList",           acknowledge},
    {0x000F, {},                        return_buffers<>},
    {0x0010, "GetNsDataIdList",         return_buffers<0, 0>},
    {0x0011, "GetNsDataIdList1",        return_buffers<0, 0>},
    {0x0012, "GetNsDataIdList2",        return_buffers<0, 0>},
    {0x0013, "GetNsDataIdList3",        return_buffers<0, 0>},
    {0x0014, {},                        return_buffers<>},
    {0x0015, "SendPropertyHandle",      acknowledge},
    {0x0016, "ReceiveProperty",         receive_property},
    {0x0017, {},                        return_buffers<>},
    {0x0018, {},                        return_buffers<>},
    {0x0019, "GetTaskInterval",         return_buffers<0>},
    {0x001A, "GetTaskCount",            return_buffers<0>},
    {0x001B, "GetTaskServiceStatus",    return_buffers<0>},
    {0x001C, {},                        return_buffers<>},
    {0x001D, "StartTaskImmediate",      start_task_immediately},
    {0x001E, {},                        return_buffers<>},
    {0x001F, "GetTaskFinishHandle",     get_task_finish_handle},
    {0x0020, "GetTaskState",            get_task_outcome},
    {0x0021, "GetTaskResult",           get_task_outcome},
    {0x0022, "GetTaskCommErrorCode",    return_buffers<0, 0, 0>},
    {0x0023, "GetTaskStatus",           return_buffers<0>},
    {0x0024, "GetTaskError",            return_buffers<0>},
    {0x0025, {},                        return_buffers<>},
    {0x0026, "DeleteNsData",            acknowledge},
    {0x0027, "GetNsDataHeaderInfo",     refuse<no_such_data>},
    {0x0028, "ReadNsData",              refuse<no_such_data>},
    {0x0029, "SetNsDataAdditionalInfo", acknowledge},
    {0x002A, "GetNsDataAdditionalInfo", answer<0>},
    {0x002B, "SetNsDataNewFlag",        acknowledge},
    {0x002C, "GetNsDataNewFlag",        answer<0>},
    {0x002D, "GetNsDataLastUpdate",     refuse<no_such_data>},
    {0x002E, "GetErrorCode",            answer<0>},
    {0x002F, "RegisterStorageEntry",    acknowledge},
    {0x0030, "GetStorageEntryInfo",     answer_zeros<2>},
    {0x0031, "SetStorageOption",        acknowledge},
    {0x0032, "GetStorageOption",        answer_zeros<4>},
    {0x0033, {},                        return_buffers<>},
    {0x0034, "GetTaskProperty0",        return_buffers<0>},
    {0x0035, "RegisterImmediateTask",   register_task},
    {0x0036, {},                        return_buffers<>},
    {0x0037, {},                        return_buffers<>},
};
// clang-format on

} // namespace

bool boss_handle(System& system, CommandBuffer request, u32 header) {
    // The return value of run_command goes to the caller as it is; a command that the table lacks
    // gets no default answer here.
    return run_command(commands, system, request, header);
}

} // namespace core
