// The frames on their way to one peer, in order. Nobody who sends ever waits: `flush` writes what the
// connection takes at once, and leaves the rest to a thread of the owner's. So a slow peer holds up nobody
// else, and for a quick one no second thread has to wake up.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>

#include "core/room/protocol.h"

namespace core {

struct OutboxLimits {
    /// Holds the largest Download Play child, which a host may send faster than its guest can take it.
    u64 queued_bytes = 96 << 20;
    /// A peer that takes no byte for so long has stopped reading. That is as long as `watch_connection` waits
    /// for a silent one, since a wireless line may be dead for 15 s and come back.
    std::chrono::milliseconds stall{30'000};
    /// How long a momentary frame may wait.
    std::chrono::milliseconds freshness{350};
};

/// Does what `base::Socket::send_some` does.
using SendSome = std::function<base::SocketResult<size_t>(std::span<const u8>, base::Deadline)>;

SendSome sending_through(const base::Socket& socket);

class Outbox {
public:
    explicit Outbox(SendSome connection, OutboxLimits bounds = {})
        : send_some(std::move(connection)), limits(bounds) {}

    /// A full queue loses the frame, as a crowded channel would. Dropping its peer instead would let one
    /// member with a fast line flood the others out of the room.
    /// A momentary frame is also lost once it has waited for long: on a line that is too slow for a game, all
    /// of its data would come later and later.
    void append(RoomFrame frame, bool momentary = false);

    /// For frames of which only the latest counts, such as lists of members. The new one takes the place of
    /// the one before it if that is unsent. It is never lost.
    void append_latest(RoomFrame frame);

    /// Gets what was appended under way, without waiting.
    void flush();

    /// About the memory that the queue takes.
    u64 unsent() const;

    /// The writing thread's whole work. Returns when asked to stop with nothing left to write, when the
    /// connection fails, or when the peer has stalled; whatever is appended after that is dropped.
    void write_out(const std::stop_token& stop);

private:
    enum class Writer : u8 { nobody, flusher, thread, closed };

    struct Waiting {
        RoomFrame frame;
        base::Deadline useful_until;
    };

    void push(Waiting waiting);
    Waiting pop();
    void fill_batch();
    bool write_batch();

    const SendSome send_some;
    const OutboxLimits limits;

    mutable std::mutex mutex;
    std::condition_variable_any handed_over;
    std::deque<Waiting> queue;
    u64 queued_bytes = 0;
    /// How many frames have left the queue.
    u64 popped = 0;
    /// Where the last frame of `append_latest` stands, counted from the first frame that ever came.
    std::optional<u64> latest_place;
    Writer writer = Writer::nobody;

    /// Frames from the head of the queue, joined to go out in one call. The writer uses them without the
    /// lock.
    std::vector<u8> batch;
    std::span<const u8> rest_of_batch;
};

} // namespace core
