/*
 * Turns the ids that services keep into the names a state has for them, and back. Numbers below
 * 0x10000 are ids and the rest are handles, so the kernel's handle table must have been read
 * before the objects are looked for.
 */
#include "core/state/kept_objects.h"

#include <algorithm>

namespace core {

namespace {

constexpr Handle first_handle = 0x10000;

std::optional<ObjectId> find_block(const ObjectTable& objects, std::string_view name) {
    for (ObjectId id = 0; id < objects.slots.size(); ++id)
        if (const auto* block = objects.get<SharedMemory>(id); block && block->name == name) return id;
    return std::nullopt;
}

// An id is returned as it is, and a handle is looked up. If that handle is gone, a memory block
// can still be found by its name, while other objects are given up.
std::optional<ObjectId> find_object(const Kernel& kernel, u32 saved, std::string_view block_name) {
    if (saved < first_handle) return saved;
    if (const auto id = kernel.handles.find(saved)) return id;
    return block_name.empty() ? std::nullopt : find_block(kernel.objects, block_name);
}

/// Whether somebody besides the title holds the object.
bool is_kept(const Kernel& kernel, ObjectId id) {
    // The title's share is its handles plus its threads' waits. With two handles, one wait and
    // three references, nobody else holds the object, and find_kept_objects then adds the
    // service's own reference.
    size_t held_by_title =
        std::ranges::count(kernel.handles.targets, id, &std::pair<const Handle, ObjectId>::second);
    for (const ThreadRecord& thread : kernel.threads)
        held_by_title += std::ranges::count(thread.waiting_on, id);
    return kernel.objects.references(id) > held_by_title;
}

} // namespace

u32 saved_name(const HandleTable& handles, ObjectId object) {
    std::optional<Handle> lowest;
    for (const auto& [handle, id] : handles.targets)
        if (id == object) lowest = std::min(handle, lowest.value_or(handle));
    return lowest.value_or(object);
}

void find_kept_objects(ConsoleParts& parts) {
    Kernel& kernel = parts.kernel;
    const auto find = [&](std::optional<ObjectId>& object, std::string_view block_name) {
        if (object) object = find_object(kernel, *object, block_name);
        // An object that was not found is empty by now and gets no reference.
        if (object && !is_kept(kernel, *object)) kernel.objects.retain(*object);
    };
    for_kept_objects(parts.srv, find);
    for_kept_objects(parts.apt, find);
    for_kept_objects(parts.gsp, find);
    for_kept_objects(parts.hid, find);
}

} // namespace core
