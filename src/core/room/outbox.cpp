#include "core/room/outbox.h"

namespace core {
namespace {

constexpr base::Deadline at_once{};
/// A batch is small, since its frames are sent even if they grow too old while a slow line takes them.
constexpr size_t batch_size = 0x1000;

/// A frame's size with what the heap and the queue add. Without that, a flood of tiny frames would take ten
/// times the limit.
u64 cost_of(const RoomFrame& frame) {
    constexpr u64 overhead = 112;
    return frame->capacity() + overhead;
}

} // namespace

SendSome sending_through(const base::Socket& socket) {
    return [socket](auto bytes, auto deadline) { return socket.send_some(bytes, deadline); };
}

void Outbox::append(RoomFrame frame, bool momentary) {
    const base::Deadline useful_until = momentary ? base::deadline_in(limits.freshness) : base::no_deadline;
    const std::lock_guard lock(mutex);
    if (writer == Writer::closed) return;
    if (queue.empty() || queued_bytes < limits.queued_bytes) push({std::move(frame), useful_until});
}

void Outbox::append_latest(RoomFrame frame) {
    const std::lock_guard lock(mutex);
    if (writer == Writer::closed) return;
    if (latest_place && *latest_place >= popped) {
        RoomFrame& unsent = queue[*latest_place - popped].frame;
        queued_bytes += cost_of(frame) - cost_of(unsent);
        unsent = std::move(frame);
    } else {
        latest_place = popped + queue.size();
        push({std::move(frame), base::no_deadline});
    }
}

u64 Outbox::unsent() const {
    const std::lock_guard lock(mutex);
    return queued_bytes;
}

void Outbox::push(Waiting waiting) {
    queued_bytes += cost_of(waiting.frame);
    queue.push_back(std::move(waiting));
}

Outbox::Waiting Outbox::pop() {
    Waiting first = std::move(queue.front());
    queue.pop_front();
    ++popped;
    queued_bytes -= cost_of(first.frame);
    return first;
}

void Outbox::fill_batch() {
    const auto now = std::chrono::steady_clock::now();
    batch.clear();
    while (!queue.empty() && batch.size() < batch_size) {
        const auto [frame, useful_until] = pop();
        if (now < useful_until) batch.insert(batch.end(), frame->begin(), frame->end());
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
    // The system wakes a waiting writer only when there is much free room. On a slow line that may take
    // longer than `stall`, so the writer looks for itself, too.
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
