/*
 * Takes a picture through its states: a request turns idle into reading and submits a job, and the
 * job ends in ready, in failed or back in idle. Every change of state is made under the entry's
 * guard, while the file is read outside it. A byte count shared by all entries rises when a
 * finished picture is stored and falls when its last owner lets go, and jobs consult it before
 * they read.
 */
#include "gpu/pack/entry.h"

#include <algorithm>
#include <atomic>

#include "base/machine.h"
#include "base/text.h"
#include "base/work_pool.h"
#include "gpu/pack/log.h"

namespace gpu {

namespace {

/// Packs have threads of their own: in the process's common pool, a frame might have to wait for a worker
/// that is still reading a large picture.
base::WorkPool& pack_reader_pool() {
    // Half the cores, but 1 to 4 threads: 1 core gives 1, 6 give 3 and 16 give 4.
    static base::WorkPool pool(std::clamp(base::usable_cores() / 2, 1u, 4u), false, "texture pack {}");
    return pool;
}

/// Counts all pictures that wait for a renderer. While they take more than this, no other is read.
constexpr u64 max_held_bytes = 128 << 20;
std::atomic<u64> held_bytes;

std::shared_ptr<const PackPicture> hold(PackPicture picture) {
    held_bytes += picture.pixels.size();
    // The deleter runs on whichever thread drops the last reference, hence the atomic count.
    return {new PackPicture(std::move(picture)), [](const PackPicture* held) {
                held_bytes -= held->pixels.size();
                delete held;
            }};
}

} // namespace

std::shared_ptr<const PackPicture> PackEntry::request_pack_picture(u32 max_side) {
    bool was_idle = false;
    auto picture = progress.with([&](Progress& now) {
        was_idle = now.state == State::idle;
        if (was_idle) now.state = State::reading;
        now.wanted = true;
        return now.picture;
    });
    // Must stay outside the guard: without workers, this calls `complete` at once, which takes the
    // guard itself.
    if (was_idle) start_reading(max_side);
    return picture;
}

void PackEntry::release_pack_picture() {
    progress.with([](Progress& now) {
        now.wanted = false;
        if (now.state == State::ready) now = {};
    });
}

void PackEntry::give_up_pack_picture() {
    progress.with([](Progress& now) { now = {.state = State::failed}; });
}

void PackEntry::start_reading(u32 max_side) {
    base::WorkPool& pool = pack_reader_pool();
    if (pool.workers() == 0) return complete(base::fail("there are no threads to read texture packs on"));
    // The weak pointer lets an entry go away while its job is still queued; the job then does
    // nothing.
    pool.submit([weak = weak_from_this(), max_side] {
        const auto entry = weak.lock();
        if (!entry) return;
        if (held_bytes > max_held_bytes) return entry->put_off();
        entry->complete(read_pack_png(entry->path, entry->flip_on_read, max_side));
    });
}

void PackEntry::put_off() {
    progress.with([](Progress& now) {
        if (now.state == State::reading) now = {};
    });
}

void PackEntry::complete(base::Result<PackPicture> result) {
    progress.with([&](Progress& now) {
        // Given up during the read: failed is final, so the late result is dropped.
        if (now.state == State::failed) return;
        if (!result) {
            pack_log.warn("could not read the texture pack's {}, {}", base::path_to_text(path),
                          result.error());
            now = {.state = State::failed};
        } else if (now.wanted) {
            now = {.state = State::ready, .picture = hold(std::move(*result))};
        } else {
            now = {};
        }
    });
}

} // namespace gpu
