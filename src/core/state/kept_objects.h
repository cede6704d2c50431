// Services keep their objects by id. The format of saved states is older than that: where some of these ids
// stand, it has a handle of the title's to the object.
#pragma once

#include <concepts>

#include "core/state/machine_state.h"

namespace core {

/// Calls `each` with every such id, and with the name of its memory block if it is one.
void for_kept_objects(SrvState& srv, auto each) {
    each(srv.notification_semaphore, "");
}

void for_kept_objects(AptState& apt, auto each) {
    for (auto* object : {&apt.lock, &apt.notification_event, &apt.parameter_event}) each(*object, "");
    if (!apt.shared_font) return;
    std::optional font = apt.shared_font->id;
    each(font, "SharedFont");
    apt.shared_font->id = font.value_or(0);
}

void for_kept_objects(GspState& gsp, auto each) {
    each(gsp.shared_memory, "GSP");
}

void for_kept_objects(HidState& hid, auto each) {
    each(hid.shared_memory, "HID");
}

template <class T>
concept KeepsObjects = std::same_as<T, SrvState> || std::same_as<T, AptState> || std::same_as<T, GspState> ||
    std::same_as<T, HidState>;

/// The handle that a state names the object by. One whose handles are all closed keeps its id, which is lower
/// than any handle.
u32 saved_name(const HandleTable& handles, ObjectId object);

/// After reading: finds the objects again. A state from before the services kept them may lack one, which is
/// then made anew when it is asked for.
void find_kept_objects(ConsoleParts& parts);

} // namespace core
