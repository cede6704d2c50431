// TCP connections, the same on every system. No call waits beyond its deadline, none raises a signal, and
// child processes inherit no socket. One thread may send on a `Socket` while another receives and a third
// shuts it down.
#pragma once

#include <array>
#include <chrono>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/result.h"

namespace base {

using Deadline = std::chrono::steady_clock::time_point;
inline constexpr Deadline no_deadline = Deadline::max();

inline Deadline deadline_in(std::chrono::steady_clock::duration time) {
    return std::chrono::steady_clock::now() + time;
}

struct SocketError {
    enum class Kind : u8 {
        /// The deadline passed. A connection that the system gave up on is `broken` instead.
        timed_out,
        /// The peer has sent its last byte, this side was shut down, or a stop was requested.
        closed,
        /// From `accept`: the caller hung up or descriptors ran out, and the listener is as good as before.
        passing,
        broken,
    };

    Kind kind;
    std::string message;
};

template <class T> using SocketResult = Result<T, SocketError>;

/// An IPv4 or IPv6 address with a port, in the system's own form.
struct SocketAddress {
    alignas(8) std::array<u8, 32> bytes{};
    u32 size = 0;
};

/// "host:port", "1.2.3.4:port" or "[::1]:port". Looking up a name takes as long as the system's resolver
/// likes.
Result<std::vector<SocketAddress>> resolve_address(std::string_view text);

/// Owns the system's socket.
struct SocketHandle;

/// A connection. Small writes leave at once instead of waiting to be combined.
class Socket {
public:
    /// Tries the addresses in order, each for its share of the time that is left. The error is the last
    /// one's.
    static SocketResult<Socket> connect(std::span<const SocketAddress> addresses, Deadline deadline,
                                        const std::stop_token& stop = {});

    /// Makes the system probe a peer that was silent for `idle`, and break the connection when it has not
    /// answered `probes` probes, `interval` apart.
    void keep_alive(std::chrono::seconds idle, std::chrono::seconds interval, int probes) const;

    /// As "1.2.3.4:5678"; empty when the connection is gone.
    std::string peer_text() const;

    /// Waits until the system takes at least one byte, and says how many it took.
    SocketResult<size_t> send_some(std::span<const u8> bytes, Deadline deadline) const;
    SocketResult<void> send_all(std::span<const u8> bytes, Deadline deadline) const;

    /// Waits for at least one byte, and says how many came. Bytes that have already arrived are given even
    /// after the deadline.
    SocketResult<size_t> receive_some(std::span<u8> buffer, Deadline deadline) const;
    /// Fills the buffer. An end before that is `closed`, with the text "failed to fill whole buffer".
    SocketResult<void> receive_all(std::span<u8> buffer, Deadline deadline) const;

    /// Ends both directions, and the waits of other threads. What was sent before still arrives.
    void shut_down() const;

private:
    friend class Listener;
    explicit Socket(std::shared_ptr<SocketHandle> connected);

    /// Copies of a `Socket` are one connection, which the last of them closes.
    std::shared_ptr<SocketHandle> handle;
};

class Listener {
public:
    /// Listens on the first address of "host:port": "0.0.0.0" is every IPv4 interface, port 0 any free one. A
    /// port that was closed a moment ago can be had again, and one that somebody listens on cannot.
    static Result<Listener> open(std::string_view address);

    u16 port() const { return bound_port; }

    SocketResult<Socket> accept(Deadline deadline, const std::stop_token& stop = {}) const;

private:
    Listener(std::shared_ptr<SocketHandle> listening, u16 port)
        : handle(std::move(listening)), bound_port(port) {}

    std::shared_ptr<SocketHandle> handle;
    u16 bound_port;
};

} // namespace base
