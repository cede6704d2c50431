// What the services have in common: bodies for commands whose reply never changes, events that are made when
// a title first asks for them, and the console's fixed identity.
#pragma once

#include <array>
#include <optional>

#include "core/ipc/ipc.h"
#include "core/kernel/kernel.h"

namespace core {

/// The result of everything that would need the internet.
inline constexpr ResultCode not_connected{0xC8809C0C};

/// Success and these words.
template <u32... words> void answer(System&, CommandBuffer request) {
    reply_words(request, {words...});
}

template <size_t count> void answer_zeros(System&, CommandBuffer request) {
    reply_words(request, std::array<u32, count>{});
}

template <ResultCode result> void refuse(System&, CommandBuffer request) {
    reply_result(request, result);
}

/// The ids in `events`, made now as one-shot events of these names if this is their first use.
template <size_t count>
const std::array<ObjectId, count>& events_on_demand(Kernel& kernel,
                                                    std::optional<std::array<ObjectId, count>>& events,
                                                    const std::array<const char*, count>& names) {
    if (!events) {
        events.emplace();
        for (size_t i = 0; i < count; ++i)
            (*events)[i] = kernel.create_service_event(ResetType::one_shot, names[i]);
    }
    return *events;
}

/// Replies with `result`, and signals the title's event, whose handle is in that word of the request. For
/// what is over as soon as it began. A title may wait for the event even after a failure.
void reply_and_signal(System& system, CommandBuffer request, ResultCode result, u32 word);

template <u32 word, ResultCode result = ResultCode{}>
void finish_at_once(System& system, CommandBuffer request) {
    reply_and_signal(system, request, result, word);
}

/// Success and a new handle to an object that the service keeps.
void reply_new_handle(Kernel& kernel, CommandBuffer request, ObjectId id, std::string debug_name);

/// For a service whose shared memory found no free page.
void reply_out_of_memory(CommandBuffer request);

/// The bytes of a buffer that the title passed; zeros for the address 0. The caller bounds `size`.
std::vector<u8> read_buffer(memory::Memory& memory, u32 address, u32 size);

/// Fills a buffer of the title's with as much of `content` as fits, then zeros. The size may be anything: the
/// zeros end at the first unmapped page.
void fill_buffer(memory::Memory& memory, u32 address, u32 size, std::span<const u8> content = {});

/// Success, the `words`, and the thread's first static buffer, of which up to `limit` bytes are filled
/// with `data` and then zeros. Gives the buffer's address.
u32 reply_with_static_buffer(CommandBuffer request, std::initializer_list<u32> words,
                             std::span<const u8> data, u32 limit);

/// The 48 bits that this console is known by.
inline constexpr u64 fixed_console_id = 0x00004D6F7276656B;

} // namespace core
