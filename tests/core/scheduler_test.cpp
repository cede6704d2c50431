// Short scripts for a few threads, with the order in which they must run worked out by hand.
#include <doctest/doctest.h>

#include <random>

#include "base/text.h"
#include "support/bare_console.h"
#include "support/svc_numbers.h"

using namespace core;

namespace {

using namespace svc_number;

// Waits take a 64-bit time-out in two registers. With this value in both halves it is -1, which is
// a wait without a time limit.
constexpr u32 forever = 0xFFFFFFFF;
// Stands in the processor argument of create_thread, where it reads as -2; a thread made with it
// reports processor 0 further down.
constexpr u32 the_titles_own = 0xFFFFFFFE;

/// Threads a, b, c..., and one object of each kind. Whichever thread runs carries out the next step.
struct Stage : BareConsole {
    // The first thread already exists, so it only gets its priority, and slot n is later shown as
    // the n-th letter from 'a'. A smaller number is more urgent. No guest code runs: the test
    // makes each call in the name of the current thread, and the entry address merely has to be
    // there.
    explicit Stage(const std::vector<u32>& priorities) {
        kernel.threads[0].priority = priorities[0];
        for (size_t slot = 1; slot < priorities.size(); ++slot)
            svc(create_thread, {priorities[slot], scratch});
    }

    /// Who runs at the start and after each step; "." is nobody.
    std::string play(std::string_view script) {
        // The first letter is taken before any step, so the result is one letter longer than the
        // script has steps: "exit" gives "ab".
        std::string order{next_runner()};
        for (const std::string_view step : base::split(script, ';')) {
            act(base::split(base::trim(step), ' '));
            order += next_runner();
        }
        return order;
    }

    // This is a real scheduler pass and no mere query. Calling it once more can change who runs,
    // and time that a step added takes effect only here.
    char next_runner() {
        reschedule(system);
        return kernel.current ? static_cast<char>('a' + *kernel.current) : '.';
    }

    /// Times are in microseconds.
    void act(const std::vector<std::string_view>& words) {
        const std::string_view verb = words[0];
        // Looked up only by the verbs that need it; a misspelt or absent object name then throws
        // instead of being passed over.
        const auto object = [&](size_t index) { return objects.at(words.at(index)); };
        // The last word counts as the number if it is one, and otherwise gives 0: "signal once 2"
        // yields 2, "wait once" yields 0. Each verb below decides what 0 means.
        const u32 number = base::parse_integer<u32>(words.back()).value_or(0);
        // A bare "pass" adds no time and is just one more scheduler pass. The product is 64 bits
        // wide here, while sleep, wait and arm multiply in 32 bits and so can take at most 4294967
        // microseconds.
        if (verb == "pass") cpu.cycles += ns_to_ticks(number * u64{1000});
        if (verb == "sleep") svc(sleep_thread, {number * 1000});
        if (verb == "exit") svc(exit_thread);
        if (verb == "priority") svc(set_thread_priority, {current_thread_handle, number});
        if (verb == "wait")
            svc(wait_one, {object(1), 0, number ? number * 1000 : forever, number ? 0 : forever});
        // The calls follow each other without a pass in between, so no woken thread can run before
        // the last signal. Without a number there is one signal.
        if (verb == "signal") {
            for (u32 time = 0; time < std::max(number, 1u); ++time) svc(signal_event, {object(1)});
        }
        if (verb == "unlock") svc(release_mutex, {object(1)});
        if (verb == "post") svc(release_semaphore, {0, object(1), 1});
        if (verb == "arm") svc(set_timer, {object(1), 0, number * 1000});
        // Type 1 parks the caller while the word at the address is less than the value, here 1.
        // Type 0, used by "unpark", wakes up to the given count of threads parked there, so
        // "unpark arbiter 0" wakes nobody.
        if (verb == "park") svc(arbitrate_address, {object(1), scratch + 0x100, 1, 1});
        if (verb == "unpark") svc(arbitrate_address, {object(1), scratch + 0x100, 0, number});
        // The handles go to the start of scratch, clear of the arbiter's word at 0x100. The two
        // halves of the time-out are the first and the last argument, unlike in wait_one, where
        // they are neighbours.
        if (verb == "any" || verb == "all") {
            write_words(scratch, {object(1), object(2)});
            svc(wait_many, {forever, scratch, 2, verb == "all", forever});
        }
    }

    // Initialised before the constructor's body, so the first thread creates all of these while
    // the others do not exist yet. The second argument of events and timers is the reset kind: 0
    // is used up by one waiter, 1 stays signalled, 2 wakes those waiting and is not kept.
    const std::map<std::string_view, Handle> objects = {
        {"once", svc_value(create_event, {0, 0})},
        {"sticky", svc_value(create_event, {0, 1})},
        {"pulse", svc_value(create_event, {0, 2})},
        {"timer", svc_value(create_timer, {0, 0})},
        {"beat", svc_value(create_timer, {0, 2})},
        {"mutex", svc_value(create_mutex)},
        {"arbiter", svc_value(create_address_arbiter)},
        {"semaphore", svc_value(create_semaphore, {0, 0, 9})},
        {"door", svc_value(create_mutex)},
    };
};

struct Script {
    const char* rule;
    std::vector<u32> priorities;
    const char* steps;
    // One letter for the start and one for each step. In the first script b, at 32, starts; its
    // sleep lets a run, a's sleep brings c, and c's brings d. After "pass 200" the sleepers are
    // due and b runs. When b ends, the interrupted d goes on before a, which follows when d ends.
    const char* order;
};

// clang-format off
const Script scripts[] = {
    {"the most urgent runs, and equals in the order in which they gave way", {48, 32, 48, 48},
     "sleep 100; pass 1; sleep 100; sleep 100; pass 200; exit; exit", "baacdbda"},
    {"an interrupted thread goes on before its equals", {48, 48, 32},
     "sleep 10; sleep 5; pass 20; sleep 100; sleep 1", "cabcba"},
    {"a yield sleeps only while another thread is ready", {48, 48, 48},
     "sleep 0; sleep 0; sleep 0; pass 100; sleep 0", "abccca"},
    {"a yield lets a due sleeper run", {48, 48},
     "sleep 10; pass 20; sleep 0", "abba"},
    {"after four frames a thread gives way on every second pass, until it blocks", {32, 48},
     "pass 66000; pass 1000; pass; pass; pass; sleep 1; pass 2; pass 1000; pass", "aabababaaa"},
    {"a thread that lowers its priority stays among equals", {48, 49},
     "priority 49; priority 50", "aab"},
    {"a one-shot event wakes the most urgent", {40, 32, 48},
     "wait once; wait once; signal once; exit; signal once", "bacbca"},
    {"two signals in a row are two: the first ends a wait, the second stays", {32, 48},
     "wait once; signal once 2; wait once; wait once", "abaab"},
    {"a sticky event wakes all and stays", {40, 32, 48},
     "wait sticky; wait sticky; signal sticky; wait sticky", "bacbb"},
    {"passes that change nothing hide no later signal, unlocking, count or time-out", {32, 48},
     "wait once; pass; signal sticky; signal once; sleep 10; wait mutex; pass; pass 20; wait mutex; pass; "
     "unlock mutex; wait semaphore; pass; post semaphore", "abbbabbbabbabba"},
    {"a pulse is lost without a waiter, and wakes all that there are", {32, 32, 48},
     "signal pulse; wait pulse; wait pulse; signal pulse; wait pulse; wait pulse", "aabcabc"},
    {"a wait for all takes nothing until it can take everything", {32, 48},
     "sleep 10; wait mutex; pass 20; all mutex once; signal once; wait once; unlock mutex; signal once",
     "abbabbbba"},
    {"a wait for any takes only the first", {32, 48},
     "signal once; post semaphore; any semaphore once; wait once; any semaphore once", "aaaaab"},
    {"a thread that ends gives up a mutex it locked twice", {32, 48},
     "wait mutex; wait mutex; sleep 10; wait mutex; pass 20; exit", "aaab.ab"},
    {"each count of a semaphore wakes one waiter, of equals the one that has waited longest", {32, 32, 48},
     "wait semaphore; wait semaphore; post semaphore; wait semaphore; post semaphore; exit; post semaphore",
     "abcacbca"},
    {"a thread counts as urgent as those that wait for its mutex, and for the mutexes of those", {32, 40, 48, 56},
     "sleep 10; sleep 10; sleep 5; wait mutex; pass 6; wait door; wait mutex; pass 10; wait door; unlock mutex; "
     "unlock door; exit", "abcddccdadcab"},
    {"a one-shot timer wakes one", {32, 32},
     "arm timer 100; wait timer; wait timer; pass 99; pass 2; exit", "aab..a."},
    {"a pulse timer wakes all, once", {32, 32},
     "arm beat 100; wait beat; wait beat; pass 99; pass 2; wait beat; wait beat", "aab..ab."},
    {"a wait that timed out takes no later signal", {32, 48},
     "wait once 50; pass 49; pass 2; signal once; wait once; wait once", "abbaaab"},
    {"an arbiter wakes the most urgent, and equals in order of arrival", {32, 40, 40, 48},
     "sleep 10; park arbiter; park arbiter; pass 20; park arbiter; unpark arbiter 0; unpark arbiter 1; exit; "
     "unpark arbiter 1; exit; unpark arbiter 1", "abcdaddadbdc"},
};
// clang-format on

} // namespace

TEST_CASE("threads run in the order that the rules give") {
    for (const Script& script : scripts) {
        INFO(std::string{script.rule});
        // Each script gets a stage of its own, so no thread, signal or clock time carries over to
        // the next.
        CHECK(Stage(script.priorities).play(script.steps) == script.order);
    }
}

TEST_CASE("every fourth turn belongs to the other processors, however urgent their threads are") {
    // 56 is less urgent than the title's running thread and 20 is more urgent. Both must give the
    // same order, since priorities are compared only within a processor.
    for (const u32 priority : {56, 20}) {
        Stage stage({48});
        // Thread b shares a's processor and is less urgent, so its letter must never turn up, not
        // even in the turns that go to c and d.
        stage.svc(create_thread, {56, stage.scratch, 0, 0, the_titles_own});
        for (const u32 processor : {1, 2})
            stage.svc(create_thread, {priority, stage.scratch, 0, 0, processor});
        const auto turns = [&](u32 count) {
            std::string order;
            for (u32 turn = 0; turn < count; ++turn) {
                order += stage.next_runner();
                // The clock moves on after the pass, and the stage keeps its state between calls,
                // so a later call continues where the last one stopped.
                stage.cpu.cycles += 8192;
            }
            return order;
        };
        CHECK(turns(16) == "aaacaaacaaadaaac");
        // The title may ask for up to half of the second processor, or for more.
        for (const auto& [percent, order] : {std::pair{50u, "aaacaaac"}, {51u, "acacadac"}}) {
            // At 50 percent the share stays at one turn in four; at 51 it rises to one in two.
            stage.request("APT:U", {0x004F0080, 1, percent});
            CHECK(turns(8) == order);
        }
    }
}

TEST_CASE("the title's own processor stays the main thread's after that has ended") {
    Stage stage({48});
    stage.svc(create_thread, {48, stage.scratch, 0, 0, 1});
    CHECK(stage.play("exit") == "ab");
    stage.svc(create_thread, {48, stage.scratch, 0, 0, the_titles_own});
    // This pass makes c the current thread. Without it the next call would be answered for b,
    // which was created on processor 1.
    CHECK(stage.next_runner() == 'c');
    CHECK(stage.svc(get_processor_number) == 0);
}

TEST_CASE("a baton goes from thread to thread through every kind of object, and never gets lost") {
    enum Kind : u32 { event, semaphore, timer, arbiter, kinds };
    // The thread's own objects, indexed by Kind, and the kind by which it waits next. The giver
    // must read the same waits_by as the waiter, or the signal would go to an object that nobody
    // waits for. The arbiter is shared, and there each thread has its own word instead.
    struct Runner {
        std::array<Handle, kinds> objects;
        u32 waits_by = event;
    };
    Stage stage({48, 32, 40, 40, 48, 56});
    // A fixed seed, and remainders instead of a library distribution, give the same sequence on
    // every platform.
    std::mt19937 random(1);
    std::vector<Runner> runners(stage.kernel.threads.size());
    for (Runner& runner : runners) {
        runner.objects = {stage.svc_value(create_event), stage.svc_value(create_semaphore, {0, 0, 1}),
                          stage.svc_value(create_timer), stage.objects.at("arbiter")};
    }
    const auto word_of = [&](u32 slot) { return stage.scratch + 0x200 + 4 * slot; };
    const auto hand_to = [&](u32 slot) {
        const Runner& runner = runners[slot];
        const Handle object = runner.objects[runner.waits_by];
        switch (runner.waits_by) {
        case event: return stage.svc(signal_event, {object});
        case semaphore: return stage.svc(release_semaphore, {0, object, 1});
        case timer: return stage.svc(set_timer, {object, 0, static_cast<u32>(random() % 2000)});
        default:
            // An arbiter's wake-up is not kept for a thread that parks later. The word is
            // therefore set to 1 first: whoever comes late finds it no longer less than 1 and goes
            // on without parking.
            stage.write_words(word_of(slot), {1});
            return stage.svc(arbitrate_address, {object, word_of(slot), 0, 1});
        }
    };
    const auto wait = [&](u32 slot) {
        Runner& runner = runners[slot];
        const Handle object = runner.objects[runner.waits_by];
        if (runner.waits_by != arbiter) return stage.svc(wait_one, {object, 0, forever, forever});
        return stage.svc(arbitrate_address, {object, word_of(slot), 1, 1});
    };

    u32 holder = 0, hand_overs = 0;
    for (u32 step = 0; step < 200'000; ++step) {
        stage.cpu.cycles += 1000;
        reschedule(stage.system);
        const auto slot = stage.kernel.current;
        // Nobody is ready while the baton is on its way through a timer of up to 1999 nanoseconds;
        // the clock then just moves on.
        if (!slot) continue;
        if (slot == holder) {
            Runner& runner = runners[holder];
            // The word is cleared and the new kind chosen while this thread still holds the baton,
            // when nobody can be handing it over. A word left at 1 would let the next wait at the
            // arbiter pass at once.
            stage.write_words(word_of(holder), {0});
            runner.waits_by = random() % kinds;
            // Adds 1 to 5 modulo the six threads, so the holder never picks itself: from 4 with a
            // remainder of 3 it goes to (4 + 1 + 3) % 6 = 2.
            holder = (holder + 1 + random() % (runners.size() - 1)) % runners.size();
            hand_to(holder);
            ++hand_overs;
        }
        // A thread that runs without being the holder simply waits again, so a left-over signal
        // does no harm. A lost one would leave all of them waiting and hand_overs would stop
        // growing.
        wait(*slot);
    }
    CHECK(hand_overs > 100'000);
}

TEST_CASE("a thread finds the outcome of its wait when it runs again, however late") {
    Stage stage({48, 32});
    stage.play("sleep 10; any once semaphore; pass 20; post semaphore; exit");
    // The semaphore ended a's wait while b was running, so the result had to go into a's saved
    // registers and not the live ones. The 1 in the next register is the semaphore's place in the
    // list.
    CHECK(stage.cpu.r[0] == 0);
    CHECK(stage.cpu.r[1] == 1);

    stage.play("wait once 5; pass 6");
    // The result of a wait that timed out: the limit was 5 microseconds and 6 have passed.
    CHECK(stage.cpu.r[0] == 0x09401BFE);
}

TEST_CASE("a switch clears the exclusive monitor, and a pass without one does not") {
    Stage stage({48, 48});
    // The reservation belongs to thread a. If it outlived the switch, an exclusive store by b
    // could succeed on the strength of a load that b never made.
    stage.cpu.exclusive = stage.scratch;
    stage.play("pass");
    CHECK(stage.cpu.exclusive.has_value());
    stage.play("sleep 1");
    CHECK(!stage.cpu.exclusive.has_value());
}

TEST_CASE("each thread has its own float registers and FPSCR") {
    Stage stage({48, 48});
    const auto floats = [&] { return std::pair(stage.cpu.vfp[31], stage.cpu.fpscr); };
    // Makes a current before its registers are written, so that the values are saved as its own at
    // the switch.
    stage.play("pass");
    stage.cpu.vfp[31] = 7;
    stage.cpu.fpscr = 0;
    stage.play("sleep 1");
    CHECK(floats() == std::pair(0u, 0x03C00010u));
    // After 2 microseconds a is due, but b keeps running until it ends, as they are equals. Only
    // then are a's values loaded again.
    REQUIRE(stage.play("pass 2; exit") == "bba");
    CHECK(floats() == std::pair(7u, 0u));
}

TEST_CASE("a periodic timer keeps its phase, and only one that is waited for is a deadline") {
    Stage stage({48});
    Timer& timer = *stage.kernel.resolve<Timer>(stage.objects.at("timer"));
    timer.deadline = 1000;
    timer.interval = 100;
    stage.kernel.tick_timers(1250);
    // The periods at 1000, 1100 and 1200 are over, so the next is 1300. Counting from the time of
    // the tick would give 1350 and shift the phase.
    CHECK(timer.deadline == 1300);
    CHECK(stage.kernel.next_deadline() == std::nullopt);
    // The first wait takes the signal left by the tick; the second one blocks and so turns the
    // timer into a deadline.
    stage.play("wait timer; wait timer");
    CHECK(stage.kernel.next_deadline() == 1300);

    // 1300 plus this interval lies beyond end_of_time, so the deadline must stop there and not
    // wrap round to an early time.
    timer.interval = end_of_time - 5;
    stage.kernel.tick_timers(1300);
    CHECK(timer.deadline == end_of_time);
}

TEST_CASE("translated code may stay in place only while a pass would change nothing") {
    Stage stage({48, 49});
    Kernel& kernel = stage.kernel;
    const ObjectId mutex = *kernel.resolve_handle(stage.objects.at("mutex"));
    CHECK(!kernel.can_stay_in_place(0));
    CHECK(!kernel.pick_ready_thread(mutex));

    // Leaves a running with the mutex while b waits for it. The timer is armed, but nobody waits
    // for it.
    REQUIRE(stage.play("wait mutex; sleep 1; wait mutex; pass 1; arm timer 100000") == "aab.aa");
    const u64 now = stage.cpu.cycles;
    CHECK(kernel.pick_ready_thread(mutex));
    // At roughly 268 ticks to a microsecond this is about 66.9 milliseconds, between the 66000 and
    // 67000 microseconds where the script about four frames sees the thread change. The timer is
    // due only after some 26.8 million ticks and does not set this limit.
    CHECK(kernel.can_stay_in_place(now + 17'924'544));
    CHECK(!kernel.can_stay_in_place(now + 17'924'545));
    stage.play("arm timer 1");
    // Now the timer comes first. Though it has no waiter, its expiry changes its state, so the
    // stay ends when the microsecond is over, at 268 ticks.
    CHECK(kernel.can_stay_in_place(now + 267));
    CHECK(!kernel.can_stay_in_place(now + 268));
}
