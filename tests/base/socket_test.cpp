/*
 * Runs both ends of TCP connections on the loopback address within one process. Most tests start
 * from a Connection, which listens, connects and accepts in one go, and then drop, shut down or
 * starve one end. What follows is judged by the kind of error: closed, timed out or broken. Work
 * that would block the test's own thread goes to std::async.
 */
#include <future>

#include <doctest/doctest.h>

#include "base/bytes.h"
#include "base/socket.h"

using namespace base;
using namespace std::chrono_literals;
using Kind = SocketError::Kind;

namespace {

/// For what must happen; only a failing test waits this long.
Deadline surely() {
    return deadline_in(60s);
}

std::string address_of(const Listener& listener) {
    return fmt::format("127.0.0.1:{}", listener.port());
}

// The members are initialised in this order, and each needs those before it. Port 0 lets the
// system choose a free port, which is then read back from the listener. Connecting succeeds before
// accept is called, because the system completes it for a listening socket, so one thread is
// enough. The optional members can be destroyed early by a test.
struct Connection {
    std::optional<Listener> listener = *Listener::open("127.0.0.1:0");
    std::string address = address_of(*listener);
    Socket caller = *Socket::connect(*resolve_address(address), surely());
    std::optional<Socket> called = *listener->accept(surely());
};

} // namespace

TEST_CASE("more bytes than the system buffers arrive whole, and then the end") {
    Connection connection;
    connection.caller.keep_alive(10s, 5s, 3);
    CHECK(connection.caller.peer_text() == connection.address);

    std::vector<u8> sent(12 << 20), received(sent.size());
    // Marks every 251st byte with the low byte of its position, 251 at 251 and 246 at 502, so
    // bytes that arrive displaced are noticed.
    for (size_t i = 0; i < sent.size(); i += 251) sent[i] = static_cast<u8>(i);
    // Sending needs its own thread: 12 MiB do not fit into the buffers, so it waits until the
    // other end reads.
    auto sender = std::async(std::launch::async, [&] {
        const bool whole = connection.caller.send_all(sent, surely()).ok();
        // Tells the receiver that nothing more will come, which is the end that the second
        // receive_all meets.
        connection.caller.shut_down();
        return whole;
    });
    CHECK(connection.called->receive_all(received, surely()).ok());
    CHECK(sender.get());
    CHECK((received == sent));

    const SocketError end = connection.called->receive_all(received, surely()).error();
    CHECK(end.kind == Kind::closed);
    CHECK(end.message == "failed to fill whole buffer");
}

TEST_CASE("deadlines end the waits for a caller, for bytes and for room") {
    Connection connection;
    std::vector<u8> bytes(1 << 20);
    CHECK(connection.listener->accept(deadline_in(5ms)).error().kind == Kind::timed_out);

    REQUIRE(connection.caller.send_all(bytes_of("a"), surely()).ok());
    // One byte has arrived, but a part does not count: the whole MiB has to come before the
    // deadline.
    CHECK(connection.called->receive_all(bytes, deadline_in(5ms)).error().kind == Kind::timed_out);

    SocketResult<void> sent;
    // Nobody reads, so at some point the buffers are full and a send times out. 256 MiB is ample
    // for that, and the loop stops at the first error.
    for (int i = 0; i < 256 && sent; ++i) sent = connection.caller.send_all(bytes, deadline_in(5ms));
    CHECK(sent.error().kind == Kind::timed_out);
}

TEST_CASE("another thread ends a wait that has no deadline") {
    Connection connection;
    std::stop_source stop;
    std::array<u8, 1> byte;
    auto receiver =
        std::async(std::launch::async, [&] { return connection.caller.receive_some(byte, no_deadline); });
    auto accepter = std::async(std::launch::async,
                               [&] { return connection.listener->accept(no_deadline, stop.get_token()); });
    // Both must still be waiting when they are ended. The receiver is woken by shutting down its
    // own socket, the accepter by its stop token.
    CHECK(receiver.wait_for(20ms) == std::future_status::timeout);

    connection.caller.shut_down();
    stop.request_stop();
    CHECK(receiver.get().error().kind == Kind::closed);
    CHECK(accepter.get().error().kind == Kind::closed);
}

TEST_CASE("sending to a peer that is gone is an error and no signal") {
    Connection connection;
    connection.called.reset();
    const std::vector<u8> bytes(1 << 20);
    // The second round sends on a connection that is already known to be broken. On POSIX systems
    // that is where SIGPIPE would end the process if it were not held back.
    for (int attempt = 0; attempt < 2; ++attempt) {
        SocketResult<void> sent;
        for (int i = 0; i < 256 && sent; ++i) sent = connection.caller.send_all(bytes, surely());
        CHECK(sent.error().kind == Kind::broken);
    }
}

TEST_CASE("a port is taken while it is listened on, and free again at once") {
    Connection connection;
    CHECK_FALSE(Listener::open(connection.address).ok());
    // The accepted end closes first while the caller stays open, so the system still remembers a
    // connection on this port when it is opened again.
    connection.called.reset();
    connection.listener.reset();
    CHECK(Listener::open(connection.address).ok());
}

TEST_CASE("connecting goes on to the next address when one refuses") {
    const Listener open = *Listener::open("127.0.0.1:0");
    // This listener is gone at the end of the statement, which leaves an address where nobody
    // listens.
    auto addresses = *resolve_address(address_of(*Listener::open("127.0.0.1:0")));
    const SocketError refused = Socket::connect(addresses, surely()).error();
    CHECK(refused.kind == Kind::broken);
    CHECK_FALSE(refused.message.empty());

    // The live address goes behind the dead one, and peer_text tells which of them answered.
    addresses.push_back(resolve_address(address_of(open))->front());
    CHECK(Socket::connect(addresses, no_deadline)->peer_text() == address_of(open));
}

TEST_CASE("an address needs a host and a port") {
    // 65536 is one more than the highest port, and names of services are not looked up.
    for (const char* text :
         {"127.0.0.1", "127.0.0.1:", "127.0.0.1:65536", "127.0.0.1:http", ":80", "[::1]", ""})
        CHECK_FALSE(resolve_address(text).ok());
    CHECK(resolve_address("[::1]:80")->size() == 1);
}
