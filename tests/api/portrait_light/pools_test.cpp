/*
 * Queues eight tasks on a pool, waits for each id and only then counts the slots they marked. The
 * tasks need no lock, because every one writes an int of its own.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

TEST(Pools, WorkUnderTheirSecondNames) {
    QcvParallelPool* const pool = kplParallelInit(nullptr, static_cast<uint32_t>(getThreadsCnt()));
    ASSERT_TRUE(pool);
    int done[8] = {};
    int32_t ids[8];
    const auto mark = [](void* place) -> void* {
        *static_cast<int*>(place) = 1;
        return nullptr;
    };
    for (int i = 0; i < 8; ++i) ids[i] = kplParallelAddTask(pool, mark, &done[i]);
    for (const int32_t id : ids) EXPECT_EQ(kplParallelWaitTask(pool, id), 0);
    EXPECT_EQ(std::count(done, done + 8, 1), 8);
    EXPECT_EQ(kplParallelUninit(pool), 0);
}

}  // namespace
}  // namespace tov
