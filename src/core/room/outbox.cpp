#include "core/room/outbox.h"

namespace core {
namespace {

constexpr base::Deadline at_once{};
constexpr size_t batch_size = 0x10000;

/// With what the heap and the queue add, or a flood of tiny frames would take ten times the limit.
u64 cost_of(const RoomFrame& frame) {
    constexpr u64 overhead = 112;
    return frame->capacity() + overhead;
}

} // namespace

SendSome sending_through(const base::Socket& socket) {
    return [socket](auto bytes, auto deadline) { return socket.send_some(bytes, deadline); };
}

void Outbox::append(RoomFrame frame) {
    enqueue(std::move(frame), false);
}

void Outbox::append_latest(RoomFrame frame) {
    enqueue(std::move(frame), true);
}

u64 Outbox::unsent() const {
    const std::lock_guard lock(mutex);
    return queued_bytes;
}

void Outbox::enqueue(RoomFrame frame, bool supersedes) {
    const std::lock_guard lock(mutex);
    if (writer == Writer::closed) return;
    if (!queue.empty() && queued_bytes >= limits.queued_bytes) {
        if (!supersedes) return;
        if (last_supersedes) {
            queued_bytes -= cost_of(queue.back());
            queue.pop_back();
        }
    }
    queued_bytes += cost_of(frame);
    queue.push_back(std::move(frame));
    last_supersedes = supersedes;
}

void Outbox::fill_batch() {
    batch.clear();
    for (; !queue.empty() && batch.size() < batch_size; queue.pop_front()) {
        batch.insert(batch.end(), queue.front()->begin(), queue.front()->end());
        queued_bytes -= cost_of(queue.front());
    }
    rest_of_batch = batch;
}

void Outbox::flush() {
    std::unique_lock lock(mutex);
    if (writer != Writer::nobody || queue.empty()) return;
    writer = Writer::flusher;
    fill_batch();
    lock.unlock();
    // A failure is left for the writing thread to meet again.
    rest_of_batch = rest_of_batch.subspan(send_some(rest_of_batch, at_once).value_or(0));
    lock.lock();

    if (writer == Writer::closed) return;
    writer = rest_of_batch.empty() && queue.empty() ? Writer::nobody : Writer::thread;
    if (writer == Writer::thread) handed_over.notify_one();
}

bool Outbox::write_batch() {
    // The system wakes a writer only for much free room, which a slow line may take longer than a stall to
    // make.
    constexpr u32 tries_per_stall = 10;
    for (u32 failed_tries = 0; !rest_of_batch.empty();) {
        const auto sent = send_some(rest_of_batch, base::deadline_in(limits.stall / tries_per_stall));
        if (!sent && sent.error().kind != base::SocketError::Kind::timed_out) return false;
        failed_tries = sent ? 0 : failed_tries + 1;
        if (failed_tries == tries_per_stall) return false;
        rest_of_batch = rest_of_batch.subspan(sent.value_or(0));
    }
    return true;
}

void Outbox::write_out(const std::stop_token& stop) {
    std::unique_lock lock(mutex);
    while (handed_over.wait(lock, stop, [&] { return writer == Writer::thread; })) {
        lock.unlock();
        const bool written = write_batch();
        lock.lock();
        if (!written) break;
        fill_batch();
        if (batch.empty()) writer = Writer::nobody;
    }
    writer = Writer::closed;
    queue.clear();
    queued_bytes = 0;
}

} // namespace core
