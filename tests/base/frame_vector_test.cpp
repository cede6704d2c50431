/*
 * Watches how FrameVector takes and returns memory through release_frame_memory, whose result is
 * the number of bytes let go.
 */
#include "base/frame_vector.h"

#include <doctest/doctest.h>

#include "base/work_pool.h"
#include "support/eventually.h"

using namespace base;

TEST_CASE("freed frame memory is kept for vectors of like size, up to a limit") {
    release_frame_memory();
    for (const size_t count : {25'000, 30'000, 20'000}) FrameVector<u8>{}.resize(count);
#ifndef __SANITIZE_ADDRESS__
    // All three sizes round up to 32,768 bytes, so one block served them in turn.
    CHECK(release_frame_memory() == 1 << 15);
#endif
    CHECK(release_frame_memory() == 0);

    std::vector<FrameVector<u8>> large(100);
    for (auto& vector : large) vector.reserve(2 << 20);
    large.clear();
    CHECK(release_frame_memory() <= 64 << 20);
}

#ifndef __SANITIZE_ADDRESS__
TEST_CASE("whoever needed fresh frame memory soon finds more of it ready") {
    release_frame_memory();
    const FrameVector<u8> vector(100'000);
    // 100,000 bytes round up to 131,072, and the vector still holds its own block, so the one
    // released here is another.
    CHECK(eventually([] { return release_frame_memory() == 1 << 17; }));
}
#endif

TEST_CASE("no two frame vectors share their memory, on any number of threads") {
    WorkPool::shared().parallel_for(2000, [](size_t k) {
        // k and ~k differ in every bit, so a write into the other vector's memory would change a
        // count.
        FrameVector<size_t> first(3000 + k % 7 * 1000, k), second(4000, ~k);
        CHECK(std::ranges::count(first, k) == std::ssize(first));
        CHECK(std::ranges::count(second, ~k) == std::ssize(second));
    });
}
