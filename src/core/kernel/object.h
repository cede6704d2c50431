// The kernel's objects, the reference-counted table that owns them, and the handles by which a title names
// them. Services keep object ids, each with a reference of its own. Never pointers: the table moves when it
// grows. Never handles either: those are the title's, which may close them at any time.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "base/types.h"

namespace core {

/// A place in the object table. The id of a freed object is the next one to be used again.
using ObjectId = u32;
/// A title's name for an object; never used twice.
using Handle = u32;
/// A place in the kernel's thread list; not the id that the title sees.
using ThreadSlot = u32;

inline constexpr Handle current_thread_handle = 0xFFFF8000;
inline constexpr Handle current_process_handle = 0xFFFF8001;

enum class ResetType : u8 {
    /// The wait that takes the signal clears it.
    one_shot,
    /// Signalled until it is cleared.
    sticky,
    /// Releases whoever waits at that moment.
    pulse,
};

struct Thread {
    ThreadSlot slot = 0;
};

struct Event {
    std::string name;
    ResetType reset_type = ResetType::one_shot;
    bool signaled = false;
};

/// Its owner may lock it again.
struct Mutex {
    std::string name;
    std::optional<ThreadSlot> owner;
    u32 lock_count = 0;
};

struct Semaphore {
    std::string name;
    i32 count = 0;
    i32 maximum = 0;
};

struct Timer {
    std::string name;
    ResetType reset_type = ResetType::one_shot;
    bool signaled = false;
    /// In cycles; set while the timer is armed.
    std::optional<u64> deadline;
    /// In cycles; 0 fires once.
    u64 interval = 0;
};

struct AddressArbiter {
    struct Waiter {
        ThreadSlot slot = 0;
        u32 address = 0;

        bool operator==(const Waiter&) const = default;
    };

    std::string name;
    /// In order of arrival. A wait that timed out leaves its entry behind.
    std::vector<Waiter> waiters;
};

struct SharedMemory {
    std::string name;
    /// Where its creator sees the block; 0 when the kernel took new pages for it.
    u32 address = 0;
    /// In bytes, not rounded.
    u32 size = 0;
    u32 physical_address = 0;
    /// Where the title mapped it last.
    std::optional<u32> mapped_at;
};

struct ClientSession {
    /// The service that gets its requests.
    std::string name;
    /// The service's own number for the session, such as an open file's; 0 for a session that was opened by
    /// name.
    u32 session_id = 0;
};

struct ClientPort {
    std::string name;
};

struct Process {};
struct ResourceLimit {};

using KernelObject = std::variant<Thread, Event, Mutex, Semaphore, Timer, AddressArbiter, SharedMemory,
                                  ClientSession, ClientPort, Process, ResourceLimit>;

/// "Thread", "Event" and so on.
std::string_view kind_name(const KernelObject& object);

/// Ids that name no live object are harmless everywhere.
struct ObjectTable {
    struct Slot {
        KernelObject object;
        u32 references = 0;
    };

    std::vector<std::optional<Slot>> slots;
    /// A stack: the last one is used first.
    std::vector<ObjectId> free_ids;

    /// The object has no reference yet: make a handle for it, or `retain` it.
    ObjectId insert(KernelObject object);
    void retain(ObjectId id);
    /// Frees the object with its last reference.
    void release(ObjectId id);

    /// The pointers hold until the next `insert`.
    KernelObject* find(ObjectId id) { return live(id) ? &slots[id]->object : nullptr; }
    const KernelObject* find(ObjectId id) const { return live(id) ? &slots[id]->object : nullptr; }
    template <class Kind> Kind* get(ObjectId id) { return std::get_if<Kind>(find(id)); }
    template <class Kind> const Kind* get(ObjectId id) const { return std::get_if<Kind>(find(id)); }

    bool live(ObjectId id) const { return id < slots.size() && slots[id].has_value(); }
    u32 references(ObjectId id) const { return live(id) ? slots[id]->references : 0; }
};

/// Each handle holds one reference. The two pseudo-handles are the kernel's business:
/// `Kernel::resolve_handle`.
struct HandleTable {
    std::unordered_map<Handle, ObjectId> targets;
    Handle next_handle = 0x10000;
    /// For whoever debugs a title; the same keys as `targets`.
    std::unordered_map<Handle, std::string> names;

    Handle create(ObjectTable& objects, ObjectId id, std::string name);
    /// The object that the handle named, which may be gone now; nothing for an unknown handle.
    std::optional<ObjectId> close(ObjectTable& objects, Handle handle);
    std::optional<ObjectId> find(Handle handle) const {
        const auto entry = targets.find(handle);
        return entry == targets.end() ? std::nullopt : std::optional(entry->second);
    }
};

} // namespace core
