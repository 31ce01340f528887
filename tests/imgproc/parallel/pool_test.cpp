/*
 * Runs tasks, banded loops and events on real threads, mostly by counting in an atomic what ran
 * and comparing the count once the waiting is over. The counters live on the stack of the test, so
 * tasks that use them must be collected, or their pool stopped, before the counters go out of
 * scope. forBands returns only after its bands have run, which is why sums are read straight after
 * it.
 */
#include "imgproc/parallel/pool.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "base/work_memory.h"
#include "imgproc/parallel/bands.h"
#include "imgproc/parallel/stage_task.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

void* count(void* p) {
    ++*static_cast<std::atomic<int>*>(p);
    return nullptr;
}

TEST(Pool, AnyOrderOfWaitsReturns) {
    test::Pool pool;
    std::atomic<int> done{0};
    // More tasks finish uncollected than the queue holds.
    std::vector<int32_t> ids;
    // A full queue answers with a negative number and the loop tries again. Refused attempts must
    // not use up an id, since the accepted ones are expected to run from 0 to 199 without gaps.
    while (ids.size() < 200) {
        const int32_t id = qcvAddTask(pool, count, &done);
        if (id >= 0) ids.push_back(id);
    }
    for (int32_t i = 0; i < 200; ++i) EXPECT_EQ(ids[static_cast<size_t>(i)], i);
    // Waits for the newest task first, so the results of older ones have to be kept until their
    // turn comes.
    for (size_t i = ids.size(); i-- > 0;) EXPECT_EQ(qcvWaitTask(pool, ids[i]), 0);
    EXPECT_EQ(done, 200);
}

TEST(Pool, EveryWaitingThreadWakes) {
    test::Pool pool(2);
    for (int round = 0; round < 200; ++round) {
        std::atomic<int> done{0};
        std::array<std::thread, 4> waiters;
        for (std::thread& t : waiters) {
            const int32_t id = qcvAddTask(pool, count, &done);
            // The id is captured by value because it ends with this iteration, while the thread
            // runs on. A wake-up that reaches only one of several waiters would leave a join below
            // hanging.
            t = std::thread([&pool, id] { qcvWaitTask(pool, id); });
        }
        for (std::thread& t : waiters) t.join();
        ASSERT_EQ(done, 4);
    }
}

TEST(Pool, LaunchersSleepUntilASlowHelperIsDone) {
    test::Pool pool(1);
    const auto launcher = std::this_thread::get_id();
    for (int round = 0; round < 10; ++round) {
        std::atomic<bool> helped{false};
        std::atomic<int> done{0};
        // Two rows make two bands, one for the launcher and one for the helper. The launcher holds
        // its band until the helper has begun the other, and the helper then sleeps 2 ms, so the
        // launcher usually finishes first and has to wait. If one thread took both bands, the
        // launcher would spin forever.
        forBands(pool, 2, bands(2), [&](int, int, int) {
            if (std::this_thread::get_id() == launcher) {
                while (!helped) std::this_thread::yield();
            } else {
                helped = true;
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
            ++done;
        });
        ASSERT_EQ(done, 2);
    }
}

TEST(Pool, RefusesTheThirtyThirdQueuedTask) {
    const test::BusyPool pool;  // filled until it refused
    std::atomic<int> done{0};
    EXPECT_EQ(qcvAddTask(pool, count, &done), -4);
    // A banded operation doesn't depend on room in the queue.
    std::atomic<int> rows{0};
    forBands(pool, 100, bands(8), [&](int first, int end, int) { rows += end - first; });
    EXPECT_EQ(rows, 100);
}

TEST(Pool, TasksTakeTheirMemoryWhereTheirLauncherDoes) {
    test::Pool pool;
    std::vector<char> block(1 << 20);
    const PlatMemHandle manager = PlatMemMgrCreate(block.data(), std::ssize(block));
    std::atomic<int> others{0};
    const auto look = [&] { others += WorkMemory::current() != manager; };
    {
        // Declared before the task, so it is destroyed after it and stays current on this thread
        // for the task's whole life.
        const WorkMemory ours(manager);
        StageTask task(pool, [&] {
            look();
            return Status::ok;
        });
        forBands(pool, 1000, bands(8), [&](int, int, int) { look(); });
    }
    EXPECT_EQ(others, 0);
    forBands(pool, 1000, bands(8), [&](int, int, int) { look(); });
    // With the scope gone, each of the 8 bands sees another memory than the manager and adds one,
    // which shows that look does notice a difference.
    EXPECT_EQ(others, 8);
    PlatMemMgrDestroy(manager);
}

TEST(Pool, StopsWithTasksStillQueued) {
    QcvParallelPool* pool = qcvParallelInit(nullptr, 1);
    ASSERT_EQ(qcvParallelEngineCores(pool), 1u);
    std::atomic<int> done{0};
    for (int i = 0; i < 20; ++i) qcvAddTask(pool, count, &done);
    EXPECT_EQ(qcvParallelUninit(pool), 0);
    // Tasks still queued may be dropped, so only an upper limit holds. After the pool has stopped,
    // nothing touches the counter any more.
    EXPECT_LE(done, 20);
    EXPECT_EQ(qcvParallelUninit(nullptr), -1);
    EXPECT_EQ(qcvAddTask(nullptr, count, &done), -1);
    EXPECT_EQ(qcvWaitTask(nullptr, 0), -1);
}

TEST(Pool, GivesUpCleanlyWithoutMemoryOrThreads) {
    {
        const test::FailAllocation fail(1);
        EXPECT_EQ(qcvParallelInit(nullptr, 4), nullptr);
    }
    for (int n = 1; n <= 2; ++n) {
        const test::FailThread fail(n);
        EXPECT_EQ(qcvParallelInit(nullptr, 2), nullptr);
    }
    test::Pool pool;
    std::atomic<int> done{0};
    // Set up after the pool, so that the pool's own allocations succeed and the failure hits
    // qcvAddTask, which reports it with the same -4 as a full queue.
    const test::FailAllocation fail(1);
    EXPECT_EQ(qcvAddTask(pool, count, &done), -4);
}

TEST(Bands, CutRowsAsTheRuleSays) {
    using Cuts = std::vector<std::pair<int, int>>;
    const int given[] = {0, 3, 3, 10};
    // Rows are divided with the remainder going to the last band: 10 rows in 8 bands give seven of
    // 1 and a last one of 3. Fewer rows than bands give a single band. evenBands cuts 11 rows at
    // 4, since 11 / 2 = 5 is lowered to an even number, and the empty stretch from 3 to 3 in
    // bandsAt causes no call.
    const struct {
        int rows;
        BandRule rule;
        Cuts expected;
    } cases[] = {
        {10, bands(8), {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 5}, {5, 6}, {6, 7}, {7, 10}}},
        {5, bands(8), {{0, 5}}},
        {20, bands(20, 4), {{0, 5}, {5, 10}, {10, 15}, {15, 20}}},
        {11, evenBands(2), {{0, 4}, {4, 11}}},
        {50, fineBands(50), {{0, 25}, {25, 50}}},
        {40, bandsForRadius(40, 10), {{0, 13}, {13, 26}, {26, 40}}},
        {10, bandsAt(given, 3), {{0, 3}, {3, 10}}},
        {10, bands(0), {{0, 10}}},
    };
    test::Pool pool;
    for (const auto& c : cases) {
        Cuts cuts;
        // Without a pool the bands run one after another in row order, so a plain vector can
        // record them.
        forBands(nullptr, c.rows, c.rule, [&](int first, int end, int) { cuts.push_back({first, end}); });
        EXPECT_EQ(cuts, c.expected) << c.rows << " rows";

        std::atomic<int> rows{0};
        forBands(pool, c.rows, c.rule, [&](int first, int end, int) { rows += end - first; });
        // A rule with no bands covers all rows without a pool but runs nothing with one.
        EXPECT_EQ(rows, c.rule.count > 0 ? c.rows : 0);
    }
}

TEST(Bands, LaunchesMayNestAndRunSideBySide) {
    test::Pool pool(3);
    std::atomic<int> rows{0};
    const auto launchMany = [&] {
        for (int i = 0; i < 300; ++i) {
            forBands(pool, 8, bands(8), [&](int, int, int) {
                // This launch comes from inside a band, so pool threads wait for bands themselves
                // while a second launcher competes for the same three threads. A wait that needed
                // a free thread to make progress could deadlock here. Each outer launch adds 8 x 4
                // = 32 rows.
                forBands(pool, 4, bands(4), [&](int first, int end, int) { rows += end - first; });
            });
        }
    };
    std::thread other(launchMany);
    launchMany();
    other.join();
    EXPECT_EQ(rows, 2 * 300 * 8 * 4);
}

TEST(Event, OneSignalReleasesOneWait) {
    QcvEvent* event = qcvEventCreate();
    EXPECT_EQ(qcvEventSignal(event), 0);
    // A second signal before any wait does not add up: both are used up by the one wait that
    // follows.
    EXPECT_EQ(qcvEventSignal(event), 0);
    EXPECT_EQ(qcvEventWait(event, -1), 0);
    EXPECT_EQ(qcvEventWait(event, 0), 0);  // nothing pending, and no wait for it

    std::atomic<bool> released{false};
    std::thread waiter([&] {
        qcvEventWait(event, -1);
        released = true;
    });
    // Nothing is pending here, so the waiter cannot pass before the signal below. That signal also
    // works if it comes before the thread has begun to wait, because it stays pending.
    EXPECT_FALSE(released);
    EXPECT_EQ(qcvEventSignal(event), 0);
    waiter.join();
    EXPECT_EQ(qcvEventDestroy(event), 0);
    EXPECT_EQ(qcvEventSignal(nullptr), 2);
    EXPECT_EQ(qcvEventWait(nullptr, 0), 2);
    EXPECT_EQ(qcvEventDestroy(nullptr), 2);
    EXPECT_EQ(qcvThreadCreate(nullptr, nullptr), 0u);
    EXPECT_EQ(qcvThreadExit(0), 0);
}

}  // namespace
}  // namespace tov
