/*
 * Tests named threads, channels, guarded values and the work pool. A thread returned by
 * start_thread is asked to stop and joined when its handle goes out of scope, and several tests
 * use a block or a single statement for just that. After it, results can be read without a lock.
 */
#include <doctest/doctest.h>

#include <algorithm>
#include <future>
#include <numeric>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/thread.h"
#include "base/work_pool.h"

TEST_CASE("a named thread sends in order, and a waiting receiver ends when asked to") {
    const base::Channel<std::string> requests, answers;
    {
        // The channels are copied into the thread, and the copies share one queue with the
        // originals.
        const auto thread = base::start_thread("echo", [=](const std::stop_token& stop) {
            while (const auto text = requests.receive(stop))
                answers.send(fmt::format("{} {}", base::thread_name(), *text));
        });
        REQUIRE(thread);
        requests.send("one");
        requests.send("two");
    }
    // The thread has been joined, so polling without waiting is enough. Both requests were
    // answered although the stop may have come first: receive hands out what is queued before it
    // gives up.
    CHECK(answers.poll() == "echo one");
    CHECK(answers.poll() == "echo two");
    CHECK_FALSE(answers.poll());
    CHECK(base::thread_name() == "main");
}

TEST_CASE("a thread that wakes while it is still being asked to stop does end") {
    for (u32 round = 0; round < 500; ++round) {
        std::promise<void> listens, woken;
        const auto thread = base::start_thread("sleeper", [&](std::stop_token stop) {
            // The callback runs on the thread that asks for the stop. It wakes the sleeper, whose
            // destructor of this object then has to wait until the callback returns, while the
            // other side is still busy asking.
            const std::stop_callback wake(stop, [&] {
                woken.set_value();
                // In one of the rounds this ends just when the thread, which waits for this function, gives
                // up spinning.
                const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(round);
                while (std::chrono::steady_clock::now() < end) {
                }
            });
            listens.set_value();
            woken.get_future().wait();
        });
        REQUIRE(thread);
        // Without this wait the stop could be asked for before the callback is in place.
        listens.get_future().wait();
    }
}

TEST_CASE("an exception ends only its thread, and marks the value it was writing") {
    // Static, so that the handler can reach it without a capture.
    static std::string heard;
    base::set_failure_handler(
        [](std::string_view what) { heard = fmt::format("{}: {}", base::thread_name(), what); });
    base::Guarded<int> value(1);
    CHECK_FALSE(value.poisoned());
    (void)base::start_thread("writer", [&](const std::stop_token&) {
        value.with([](int& number) {
            // The value is changed before the exception, and the 2 stays. Poisoning only marks it;
            // with still gives access afterwards.
            number = 2;
            throw std::runtime_error("half-way");
        });
    });
    CHECK(heard == "writer: half-way");
    CHECK(value.poisoned());
    CHECK(value.with([](int number) { return number; }) == 2);
}

TEST_CASE("nested loops inside jobs run every index once, however few workers there are") {
    // With 0 workers nobody is there to help, so a thread that waits for a loop has to run its
    // indices itself.
    for (const unsigned workers : {0, 1, 7}) {
        constexpr size_t jobs = 9, outer = 20, inner = 50;
        std::vector<std::atomic<int>> runs(jobs * outer * inner);
        {
            // The pool's end waits for the submitted jobs, so it must come before the counts are
            // checked, and the counts must outlive it.
            base::WorkPool pool(workers);
            for (size_t job = 0; job < jobs; ++job)
                pool.submit([&, job] {
                    pool.parallel_for(outer, [&](size_t i) {
                        // Each run has its own counter: job 1, i 2, k 3 gives (20 + 2) * 50 + 3 =
                        // 1103.
                        pool.parallel_for(inner, [&](size_t k) { ++runs[(job * outer + i) * inner + k]; });
                    });
                });
        }
        CHECK(std::ranges::all_of(runs, [](const auto& count) { return count == 1; }));
    }
}

TEST_CASE("a loop's exception reaches its caller and the pool goes on") {
    base::WorkPool pool(3);
    const auto fail_once = [](size_t i) {
        if (i == 77) throw std::out_of_range("77");
    };
    CHECK_THROWS_AS(pool.parallel_for(100, fail_once), std::out_of_range);
    std::atomic<size_t> sum = 0;
    // The same pool must still run every index: 0 to 99 add up to 4950.
    pool.parallel_for(100, [&](size_t i) { sum += i; });
    CHECK(sum == 4950);
}
