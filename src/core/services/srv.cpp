/*
 * Answers requests to the service manager through a table from command numbers to functions. The
 * state in system.srv, a notification semaphore and a list of pending notifications, lasts from
 * one request to the next. Registering and subscribing are merely acknowledged, and every service
 * is reported as registered, in keeping with get_service_handle, which makes a session for
 * whatever name it reads.
 */
#include "core/services/srv.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/log/log.h"
#include "base/text.h"
#include "core/system.h"

namespace core {

namespace {

constexpr base::Log logger{"morvek_core::services::srv"};

void enable_notification(System& system, CommandBuffer request) {
    constexpr const char* name = "srv:notification";
    auto& semaphore = system.srv.notification_semaphore;
    // Made on the first request only; later requests get another handle to the same semaphore.
    if (!semaphore) semaphore = system.kernel.create_service_object(Semaphore{.name = name, .maximum = 16});
    reply_handle(request, system.kernel.create_handle(*semaphore, name));
}

void get_service_handle(System& system, CommandBuffer request) {
    // The name's eight bytes lie packed in command words, and a stated length above 8 is cut to 8.
    const auto bytes = std::bit_cast<std::array<char, 8>>(request.wide(1));
    const std::string name = base::lossy_utf8({bytes.data(), std::min<size_t>(request[3], bytes.size())});
    const Handle handle = system.kernel.create_object(ClientSession{name}, name).handle;
    logger.debug("srv:GetServiceHandle(\"{}\") -> 0x{:X}", name, handle);
    reply_handle(request, handle);
}

void receive_notification(System& system, CommandBuffer request) {
    std::vector<u32>& pending = system.srv.pending_notifications;
    // The reply is 0 when nothing is pending. The entry is read before it is popped.
    reply_words(request, {pending.empty() ? 0 : pending.back()});
    if (!pending.empty()) pending.pop_back();
}

void is_service_registered(System&, CommandBuffer request) {
    reply_words(request, {1});
}

constexpr Command commands[] = {
    {0x0001, "RegisterClient", acknowledge},
    {0x0002, "EnableNotification", enable_notification},
    {0x0005, "GetServiceHandle", get_service_handle},
    {0x0009, "Subscribe", acknowledge},
    {0x000A, "Unsubscribe", acknowledge},
    {0x000B, "ReceiveNotification", receive_notification},
    {0x000E, "IsServiceRegistered", is_service_registered},
};

} // namespace

bool srv_handle(System& system, CommandBuffer request, u32 header) {
    return run_command(commands, system, request, header);
}

} // namespace core
