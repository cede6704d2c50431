/*
 * Counts the references to kernel objects and translates a title's handles into object ids. A
 * handle adds a reference when it is created and drops it when it is closed, and the object goes
 * with the last one. Its id then lies on a stack for the next insert, so an id kept without a
 * reference may come to name a different object.
 */
#include "core/kernel/object.h"

#include <array>

namespace core {

std::string_view kind_name(const KernelObject& object) {
    // The order must match the alternatives of KernelObject, because index() picks the name.
    static constexpr std::array<std::string_view, std::variant_size_v<KernelObject>> names = {
        "Thread",       "Event",         "Mutex",      "Semaphore", "Timer",        "AddressArbiter",
        "SharedMemory", "ClientSession", "ClientPort", "Process",   "ResourceLimit"};
    return names[object.index()];
}

ObjectId ObjectTable::insert(KernelObject object) {
    if (free_ids.empty()) {
        slots.emplace_back(Slot{std::move(object)});
        return static_cast<ObjectId>(slots.size() - 1);
    }
    const ObjectId id = free_ids.back();
    free_ids.pop_back();
    slots[id] = Slot{std::move(object)};
    return id;
}

void ObjectTable::retain(ObjectId id) {
    if (live(id)) ++slots[id]->references;
}

void ObjectTable::release(ObjectId id) {
    if (!live(id)) return;
    // A count of 0 frees the object too, so one that was inserted but never retained goes at its
    // first release.
    if (slots[id]->references > 1) {
        --slots[id]->references;
        return;
    }
    slots[id].reset();
    free_ids.push_back(id);
}

Handle HandleTable::create(ObjectTable& objects, ObjectId id, std::string name) {
    const Handle handle = next_handle++;
    targets[handle] = id;
    names[handle] = std::move(name);
    objects.retain(id);
    return handle;
}

std::optional<ObjectId> HandleTable::close(ObjectTable& objects, Handle handle) {
    const auto id = find(handle);
    if (!id) return std::nullopt;
    targets.erase(handle);
    names.erase(handle);
    objects.release(*id);
    return id;
}

} // namespace core
