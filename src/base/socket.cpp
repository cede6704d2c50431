#include "base/socket.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <system_error>

#ifdef _WIN32
#include <winsock2.h>
#include <ws2tcpip.h>
#else
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#endif

#include "base/bytes.h"
#include "base/system_error.h"
#include "base/text.h"

namespace base {
namespace {

using namespace std::chrono_literals;
using Kind = SocketError::Kind;

enum class Direction : u8 { in, out };

std::string text_of_code(int code) {
    return reason_of({code, std::system_category()}).message;
}

// Every socket is non-blocking: a call tries, and waits in `wait_for` when the system was not ready.

#ifdef _WIN32

using Native = SOCKET;
constexpr Native no_socket = INVALID_SOCKET;
constexpr int send_flags = 0, both_directions = SD_BOTH;
/// On Windows, SO_REUSEADDR would let a second listener take the port, and a closed port is free at once
/// without it.
constexpr int listener_option = SO_EXCLUSIVEADDRUSE;
/// Older headers lack the names of these.
constexpr int keep_idle_option = 3, keep_count_option = 16, keep_interval_option = 17;

void start_sockets() {
    static WSADATA ignored;
    [[maybe_unused]] static const int started = WSAStartup(MAKEWORD(2, 2), &ignored);
}

int last_code() {
    return WSAGetLastError();
}

std::string text_of_lookup_code(int code) {
    return text_of_code(code);
}

bool is_not_ready(int code) {
    return code == WSAEWOULDBLOCK || code == WSAEINTR;
}

bool is_broken_listener(int code) {
    return code == WSAENOTSOCK || code == WSAEINVAL || code == WSAEOPNOTSUPP || code == WSANOTINITIALISED;
}

Native prepared(Native socket) {
    if (socket == no_socket) return socket;
    u_long non_blocking = 1;
    ioctlsocket(socket, FIONBIO, &non_blocking);
    SetHandleInformation(reinterpret_cast<HANDLE>(socket), HANDLE_FLAG_INHERIT, 0);
    return socket;
}

Native open_native(int family) {
    start_sockets();
    return prepared(
        WSASocketW(family, SOCK_STREAM, 0, nullptr, 0, WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT));
}

Native accept_native(Native listener) {
    return prepared(::accept(listener, nullptr, nullptr));
}

void close_native(Native socket) {
    closesocket(socket);
}

/// `select`, since WSAPoll misses a failed connect on older systems.
bool is_ready_within(Native socket, Direction direction, std::chrono::milliseconds time) {
    fd_set wanted{1, {socket}}, failed = wanted;
    timeval limit{0, static_cast<long>(time.count() * 1000)};
    return select(0, direction == Direction::in ? &wanted : nullptr,
                  direction == Direction::out ? &wanted : nullptr, &failed, &limit) != 0;
}

#else

using Native = int;
constexpr Native no_socket = -1;
constexpr int send_flags = MSG_NOSIGNAL, both_directions = SHUT_RDWR;
constexpr int listener_option = SO_REUSEADDR;
constexpr int keep_idle_option = TCP_KEEPIDLE, keep_count_option = TCP_KEEPCNT,
              keep_interval_option = TCP_KEEPINTVL;

void start_sockets() {}

int last_code() {
    return errno;
}

std::string text_of_lookup_code(int code) {
    return code == EAI_SYSTEM ? text_of_code(errno) : gai_strerror(code);
}

bool is_not_ready(int code) {
    return code == EAGAIN || code == EINPROGRESS || code == EINTR;
}

bool is_broken_listener(int code) {
    return code == EBADF || code == ENOTSOCK || code == EINVAL;
}

Native open_native(int family) {
    return ::socket(family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
}

Native accept_native(Native listener) {
    return accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
}

void close_native(Native socket) {
    close(socket);
}

bool is_ready_within(Native socket, Direction direction, std::chrono::milliseconds time) {
    pollfd wanted{socket, direction == Direction::in ? short{POLLIN} : short{POLLOUT}, 0};
    return poll(&wanted, 1, static_cast<int>(time.count())) > 0;
}

#endif

} // namespace

struct SocketHandle {
    explicit SocketHandle(Native socket) : native(socket) {}
    ~SocketHandle() { close_native(native); }

    const Native native;
    /// Windows does not end the waits on a socket that is shut down, so they look at this.
    std::atomic<bool> shut = false;
};

namespace {

/// How long a stop request may go unnoticed.
constexpr auto wait_slice = 50ms;
/// Windows counts a call's bytes in an int.
constexpr size_t max_transfer = 1 << 30;

SocketError broken(int code) {
    return {Kind::broken, text_of_code(code)};
}

SocketError closed() {
    return {Kind::closed, "the connection is closed"};
}

void set_option(const SocketHandle& socket, int level, int option, int value) {
    setsockopt(socket.native, level, option, reinterpret_cast<const char*>(&value), sizeof value);
}

const sockaddr* system_form(const SocketAddress& address) {
    return reinterpret_cast<const sockaddr*>(address.bytes.data());
}

SocketResult<std::shared_ptr<SocketHandle>> open_for(const SocketAddress& address) {
    const Native native = open_native(load<u16>(address.bytes.data() + offsetof(sockaddr, sa_family)));
    if (native == no_socket) return broken(last_code());
    return std::make_shared<SocketHandle>(native);
}

/// Success says only that the next call has something to report, which may be an error.
SocketResult<void> wait_for(const SocketHandle& socket, Direction direction, Deadline deadline,
                            const std::stop_token& stop = {}) {
    while (!socket.shut && !stop.stop_requested()) {
        const Deadline now = std::chrono::steady_clock::now();
        if (now >= deadline) return SocketError{Kind::timed_out, "timed out"};
        const auto left = std::min<Deadline::duration>(deadline - now, wait_slice);
        if (is_ready_within(socket.native, direction, std::chrono::ceil<std::chrono::milliseconds>(left)))
            return {};
    }
    return closed();
}

/// Repeats a send or a receive until it moves a byte.
SocketResult<size_t> transfer(const SocketHandle& socket, Direction direction, Deadline deadline, auto call) {
    while (!socket.shut) {
        const auto moved = call();
        if (moved > 0) return static_cast<size_t>(moved);
        const int code = last_code();
        if (moved == 0 || socket.shut) break;
        if (!is_not_ready(code)) return broken(code);
        TRY(wait_for(socket, direction, deadline));
    }
    return closed();
}

SocketResult<std::shared_ptr<SocketHandle>> connect_to(const SocketAddress& address, Deadline deadline,
                                                       const std::stop_token& stop) {
    auto opened = open_for(address);
    TRY(opened);
    const SocketHandle& socket = **opened;
    if (::connect(socket.native, system_form(address), address.size) == 0) return opened;
    if (const int code = last_code(); !is_not_ready(code)) return broken(code);
    TRY(wait_for(socket, Direction::out, deadline, stop));

    int code = 0;
    socklen_t size = sizeof code;
    if (getsockopt(socket.native, SOL_SOCKET, SO_ERROR, reinterpret_cast<char*>(&code), &size) != 0)
        code = last_code();
    if (code != 0) return broken(code);
    return opened;
}

} // namespace

Result<std::vector<SocketAddress>> resolve_address(std::string_view text) {
    const size_t colon = text.rfind(':');
    if (colon == text.npos || text.ends_with(']')) return fail("it has no port");
    const auto port = parse_integer<u16>(text.substr(colon + 1));
    if (!port) return fail("its port is no number from 0 to 65535");
    std::string_view host = text.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    if (host.empty() || host.find('\0') != host.npos) return fail("it names no host");

    start_sockets();
    addrinfo wanted{};
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* first = nullptr;
    if (const int code =
            getaddrinfo(std::string(host).c_str(), std::to_string(*port).c_str(), &wanted, &first))
        return Error{text_of_lookup_code(code)};

    std::vector<SocketAddress> addresses;
    for (const addrinfo* found = first; found; found = found->ai_next) {
        SocketAddress address{.size = static_cast<u32>(found->ai_addrlen)};
        if (address.size > address.bytes.size()) continue;
        std::memcpy(address.bytes.data(), found->ai_addr, address.size);
        addresses.push_back(address);
    }
    freeaddrinfo(first);
    return addresses;
}

Socket::Socket(std::shared_ptr<SocketHandle> connected) : handle(std::move(connected)) {
    set_option(*handle, IPPROTO_TCP, TCP_NODELAY, 1);
#ifdef TCP_NOTSENT_LOWAT
    // Otherwise Linux accepts megabytes that a slow line has yet to send, and the sender does not notice that
    // the line is slow.
    set_option(*handle, IPPROTO_TCP, TCP_NOTSENT_LOWAT, 0x1000);
#endif
}

SocketResult<Socket> Socket::connect(std::span<const SocketAddress> addresses, Deadline deadline,
                                     const std::stop_token& stop) {
    SocketError last{Kind::broken, "there is no address to try"};
    for (; !addresses.empty() && last.kind != Kind::closed; addresses = addresses.subspan(1)) {
        const Deadline now = std::chrono::steady_clock::now();
        auto connected = connect_to(addresses.front(), now + (deadline - now) / std::ssize(addresses), stop);
        if (connected) return Socket(std::move(*connected));
        last = connected.error();
    }
    return last;
}

void Socket::keep_alive(std::chrono::seconds idle, std::chrono::seconds interval, int probes) const {
    set_option(*handle, SOL_SOCKET, SO_KEEPALIVE, 1);
    set_option(*handle, IPPROTO_TCP, keep_idle_option, static_cast<int>(idle.count()));
    set_option(*handle, IPPROTO_TCP, keep_interval_option, static_cast<int>(interval.count()));
    set_option(*handle, IPPROTO_TCP, keep_count_option, probes);
#ifdef TCP_USER_TIMEOUT
    // While sent bytes are not acknowledged, Linux sends no probes, and would repeat those bytes for a
    // quarter of an hour.
    const std::chrono::milliseconds patience = idle + interval * probes;
    set_option(*handle, IPPROTO_TCP, TCP_USER_TIMEOUT, static_cast<int>(patience.count()));
#endif
}

std::string Socket::peer_text() const {
    sockaddr_storage storage{};
    const auto peer = reinterpret_cast<sockaddr*>(&storage);
    socklen_t size = sizeof storage;
    char host[NI_MAXHOST], port[NI_MAXSERV];
    if (getpeername(handle->native, peer, &size) != 0 ||
        getnameinfo(peer, size, host, sizeof host, port, sizeof port, NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return {};
    return peer->sa_family == AF_INET6 ? fmt::format("[{}]:{}", host, port)
                                       : fmt::format("{}:{}", host, port);
}

SocketResult<size_t> Socket::send_some(std::span<const u8> bytes, Deadline deadline) const {
    if (bytes.empty()) return size_t{0};
    return transfer(*handle, Direction::out, deadline, [&] {
        return send(handle->native, text_of(bytes).data(), std::min(bytes.size(), max_transfer), send_flags);
    });
}

SocketResult<void> Socket::send_all(std::span<const u8> bytes, Deadline deadline) const {
    while (!bytes.empty()) {
        const auto sent = send_some(bytes, deadline);
        TRY(sent);
        bytes = bytes.subspan(*sent);
    }
    return {};
}

SocketResult<size_t> Socket::receive_some(std::span<u8> buffer, Deadline deadline) const {
    if (buffer.empty()) return size_t{0};
    return transfer(*handle, Direction::in, deadline, [&] {
        return recv(handle->native, reinterpret_cast<char*>(buffer.data()),
                    std::min(buffer.size(), max_transfer), 0);
    });
}

SocketResult<void> Socket::receive_all(std::span<u8> buffer, Deadline deadline) const {
    while (!buffer.empty()) {
        const auto received = receive_some(buffer, deadline);
        if (!received && received.error().kind == Kind::closed)
            return SocketError{Kind::closed, "failed to fill whole buffer"};
        TRY(received);
        buffer = buffer.subspan(*received);
    }
    return {};
}

void Socket::shut_down() const {
    handle->shut = true;
    shutdown(handle->native, both_directions);
}

Result<Listener> Listener::open(std::string_view address) {
    const auto found = resolve_address(address);
    TRY(found);
    if (found->empty()) return fail("there is no address to listen on");
    const SocketAddress& local = found->front();
    const auto opened = open_for(local);
    if (!opened) return Error{opened.error().message};

    const SocketHandle& socket = **opened;
    set_option(socket, SOL_SOCKET, listener_option, 1);
    SocketAddress bound;
    socklen_t size = bound.bytes.size();
    if (bind(socket.native, system_form(local), local.size) != 0 || listen(socket.native, SOMAXCONN) != 0 ||
        getsockname(socket.native, reinterpret_cast<sockaddr*>(bound.bytes.data()), &size) != 0)
        return Error{text_of_code(last_code())};

    static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));
    return Listener(*opened, byte_swap(load<u16>(&bound.bytes[offsetof(sockaddr_in, sin_port)])));
}

SocketResult<Socket> Listener::accept(Deadline deadline, const std::stop_token& stop) const {
    while (true) {
        const Native native = accept_native(handle->native);
        if (native != no_socket) return Socket(std::make_shared<SocketHandle>(native));
        if (const int code = last_code(); !is_not_ready(code))
            return SocketError{is_broken_listener(code) ? Kind::broken : Kind::passing, text_of_code(code)};
        TRY(wait_for(*handle, Direction::in, deadline, stop));
    }
}

} // namespace base
