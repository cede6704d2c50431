/*
 * Creates kernel objects together with the reference that keeps them, and checks that a state's
 * slots and ids fit together. An object for the title gets its reference from a handle; objects
 * for services, threads and the process are retained directly and have no handle at first. Thread
 * and process objects are made when first asked for, which resolve_handle does for the
 * pseudo-handles.
 */
#include "core/kernel/kernel.h"

#include <algorithm>

namespace core {

namespace {

// The last case accepts every other kind, so a new kind that stores a thread slot passes unchecked
// until it gets a case of its own.
bool names_only_slots_below(const KernelObject& object, size_t thread_count) {
    const auto exists = [&](ThreadSlot slot) { return slot < thread_count; };
    const auto waiter_exists = [&](AddressArbiter::Waiter waiter) { return exists(waiter.slot); };
    return std::visit(overloaded{
                          [&](const Thread& thread) { return exists(thread.slot); },
                          [&](const Mutex& mutex) { return !mutex.owner || exists(*mutex.owner); },
                          [&](const AddressArbiter& arbiter) {
                              return std::ranges::all_of(arbiter.waiters, waiter_exists);
                          },
                          [](const auto&) { return true; },
                      },
                      object);
}

} // namespace

ObjectId Kernel::own_process_object() {
    if (!process_object) {
        process_object = objects.insert(Process{});
        objects.retain(*process_object);
    }
    return *process_object;
}

Handle Kernel::create_handle(ObjectId id, std::string debug_name) {
    return handles.create(objects, id, std::move(debug_name));
}

NewObject Kernel::create_object(KernelObject object, std::string debug_name) {
    const ObjectId id = objects.insert(std::move(object));
    return {id, create_handle(id, std::move(debug_name))};
}

NewObject Kernel::create_event(ResetType reset_type, std::string name) {
    // The name is copied twice: the order in which arguments are evaluated is unspecified, so
    // moving it in one could empty it for the other.
    return create_object(Event{name, reset_type}, name);
}

ObjectId Kernel::create_service_object(KernelObject object) {
    const ObjectId id = objects.insert(std::move(object));
    objects.retain(id);
    return id;
}

ObjectId Kernel::create_service_event(ResetType reset_type, std::string name) {
    return create_service_object(Event{std::move(name), reset_type});
}

ObjectId Kernel::thread_object(ThreadSlot slot) {
    // One lookup both finds and adds. Only a new entry gets an object and a reference, so repeated
    // calls do not add references.
    const auto [entry, is_new] = thread_objects.try_emplace(slot);
    if (is_new) {
        entry->second = objects.insert(Thread{slot});
        objects.retain(entry->second);
    }
    return entry->second;
}

bool Kernel::valid() const {
    // current_thread indexes `threads` without a bounds check, so a slot past the end must be
    // caught here.
    if (current && *current >= threads.size()) return false;
    for (size_t slot = 0; slot < threads.size(); ++slot) {
        if (threads[slot].slot != slot) return false;
    }
    const auto sound_slot = [&](const std::optional<ObjectTable::Slot>& slot) {
        return !slot || names_only_slots_below(slot->object, threads.size());
    };
    // The range test must come first, as it keeps ids beyond the table from reaching `live`.
    const auto is_free = [&](ObjectId id) { return id < objects.slots.size() && !objects.live(id); };
    return std::ranges::all_of(objects.slots, sound_slot) && std::ranges::all_of(objects.free_ids, is_free);
}

} // namespace core
