/*
 * Listens on a D-Bus connection of its own until the desktop portal loses its name on the bus.
 * Every call goes through `dbus`, which looks the function up by name, so the program runs without
 * the library too: the connection is then null and the wait ends at once.
 */
#include "platform/portal.h"

#include "platform/sdl.h"

namespace platform {
namespace {

/// A function of the library through which SDL, too, talks to the desktop; it is loaded where it exists.
template <class Result, class... Arguments> Result dbus(const char* name, Arguments... arguments) {
    // The argument types are taken from the call and must match the C function's exactly, hence
    // the casts such as `u32{false}`.
    static SDL_SharedObject* const library = SDL_LoadObject("libdbus-1.so.3");
    const auto function = library ? SDL_LoadFunction(library, name) : nullptr;
    return function ? reinterpret_cast<Result (*)(Arguments...)>(function)(arguments...) : Result();
}

bool take_signals(void* bus) {
    bool any = false;
    while (void* const message = dbus<void*>("dbus_connection_pop_message", bus)) {
        // The bus also sends a new connection signals about its own name, so the member is
        // checked. The loop goes on after a match to empty the queue.
        any |= dbus<u32>("dbus_message_is_signal", message, "org.freedesktop.DBus", "NameOwnerChanged") != 0;
        dbus<void>("dbus_message_unref", message);
    }
    return any;
}

} // namespace

bool wait_for_end_of_portal(const std::stop_token& stop) {
    constexpr int session_bus = 0, milliseconds = 500;
    void* const no_error = nullptr;
    void* const bus = dbus<void*>("dbus_bus_get_private", session_bus, no_error);
    if (!bus) return false;
    // By default, the library would end the whole program when the bus goes away.
    dbus<void>("dbus_connection_set_exit_on_disconnect", bus, u32{false});
    dbus<void>("dbus_bus_add_match", bus,
               "type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',"
               "arg0='org.freedesktop.portal.Desktop',arg2=''",
               no_error);
    bool has_ended = false;
    // Each round waits at most 500 ms, which bounds how late a stop is noticed. A lost connection
    // counts as an end.
    while (!has_ended && !stop.stop_requested())
        has_ended = !dbus<u32>("dbus_connection_read_write", bus, milliseconds) || take_signals(bus);
    // A private connection has to be closed before its last reference goes.
    dbus<void>("dbus_connection_close", bus);
    dbus<void>("dbus_connection_unref", bus);
    return has_ended;
}

} // namespace platform
