/*
 * Checks the general resize entry points for what must hold whatever the arithmetic: cutting the
 * rows into bands or threads changes nothing, refused calls leave the output alone, and a pitch of
 * zero means rows without gaps. The threaded path goes through a record that is created, used and
 * released in that order. The results of one path serve as the reference for another, so exact
 * pixel values are not tested here.
 */
#include "support/fail.h"
#include "support/gapless_image.h"
#include "support/guarded_nv21.h"
#include "support/pools.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

using test::GuardedNv21;
using test::Size;

TEST(Resize, GivesTheSameHoweverRowsAreCut) {
    test::Pool pool;
    for (const uint32_t format : {TOV_GRAY8, TOV_NV21}) {
        for (const int32_t method : {QCV_RESIZE_BILINEAR, QCV_RESIZE_NEAREST}) {
            for (const Size to : {Size{41, 60}, {19, 5}, {20, 17}}) {
                GuardedNv21 src(40, 34, 1), whole(to.width, to.height, 3), pieces(to.width, to.height, 3),
                    threads(to.width, to.height, 3);
                // GRAY8 reuses the NV21 buffers under another format. The three destinations start
                // from the same seed, so bytes that no call writes still compare equal.
                src.image.format = whole.image.format = pieces.image.format = threads.image.format = format;
                ASSERT_EQ(qcvResize(nullptr, 0, &src.image, &whole.image, method, 0, to.height), 0);

                std::vector<uint32_t> scratch(static_cast<size_t>(3 * to.width));
                // Bands of three rows start at odd rows too. Luma rows 2 and 3 share chroma row 1
                // but fall into different bands, so a band must not depend on starting at an even
                // row.
                for (int y = 0; y < to.height; y += 3) {
                    ASSERT_EQ(qcvResize(scratch.data(), 12 * to.width, &src.image, &pieces.image, method, y,
                                        std::min(y + 3, to.height)),
                              0);
                }
                EXPECT_EQ(pieces.pixels(), whole.pixels());

                QcvResizeThreadRecord* const record = qcvResizeMultiThreadsInit(pool);
                ASSERT_EQ(qcvResizeMultiThreadsProcess(record, &src.image, &threads.image, method), 0);
                EXPECT_EQ(threads.pixels(), whole.pixels());
                EXPECT_EQ(qcvResizeMultiThreadsUninit(pool, record), 0);
            }
        }
    }
}

TEST(Resize, RefusesWhatDoesNotFitAndWritesNothing) {
    GuardedNv21 src(16, 16, 1), dst(8, 8, 3);
    const auto before = dst.pixels();
    // 24 words are 96 bytes, or 12 for each of the 8 output columns. That is exactly enough, so 95
    // is refused.
    std::vector<uint32_t> scratch(24);
    const auto resize = [&](int32_t scratchBytes, int startRow, int endRow) {
        return qcvResize(scratch.data(), scratchBytes, &src.image, &dst.image, 1, startRow, endRow);
    };
    EXPECT_EQ(resize(95, 0, 8), -2);
    EXPECT_EQ(resize(96, 0, 9), -2);
    EXPECT_EQ(resize(96, -1, 8), -2);
    // An empty range of rows is a success that writes nothing, which the comparison at the end
    // relies on.
    EXPECT_EQ(resize(96, 4, 4), 0);
    EXPECT_EQ(qcvResize(nullptr, 0, nullptr, &dst.image, 1, 0, 8), -1);
    {
        // With no scratch from the caller the resize has to allocate its own. The block ends the
        // forced failure before the record below needs memory.
        const test::FailAllocation fail(1);
        EXPECT_EQ(qcvResize(nullptr, 0, &src.image, &dst.image, 1, 0, 8), -1);
    }
    src.image.format = TOV_NV12;
    EXPECT_EQ(resize(96, 0, 8), -2);

    // A format that no band can resize isn't reported as done.
    dst.image.format = TOV_NV12;
    QcvResizeThreadRecord* const record = qcvResizeMultiThreadsInit(nullptr);
    EXPECT_EQ(qcvResizeMultiThreadsProcess(record, &src.image, &dst.image, 1), -2);
    EXPECT_EQ(qcvResizeMultiThreadsUninit(nullptr, record), 0);
    EXPECT_EQ(dst.pixels(), before);
}

TEST(Resize, TakesPitchZeroForRowsWithoutGaps) {
    std::vector<uint32_t> scratch(200);
    const auto scaled = [&](auto resize) {
        // The resize function is captured by value because the parameter is gone once scaled
        // returns. The scratch outlives the lambda and is captured by reference.
        return [=, &scratch](const Image* src, Image* dst) { return resize(scratch.data(), 800, src, dst); };
    };
    const auto takes = [](uint32_t from, uint32_t to, const auto& resize) {
        return test::takesPitchZero(from, 10, 8, to, 6, 4, resize);
    };
    EXPECT_TRUE(takes(TOV_NV21, TOV_NV21, scaled(qcvResizeNV21Bilinear)));
    EXPECT_TRUE(takes(TOV_I420, TOV_I420, scaled(qcvResizeI420Bilinear)));
    EXPECT_TRUE(takes(TOV_NV21, TOV_LPI422H, scaled(qcvResizeNV21ToLPI422HBilinear)));
    EXPECT_TRUE(takes(TOV_YUYV, TOV_LPI422H, scaled(qcvResizeYUYVToLPI422HBilinear)));
    EXPECT_TRUE(takes(TOV_NV21, TOV_YUYV, [&](const Image* src, Image* dst) {
        return qcvResizeNV21toYUYVBilinear(src, dst, scratch.data(), 800);
    }));
    // The mean needs a ratio of 16 both ways, hence 64 to 4 in place of the sizes above.
    EXPECT_TRUE(test::takesPitchZero(TOV_NV21, 64, 64, TOV_NV21, 4, 4, [](const Image* src, Image* dst) {
        return qcvResizeMeanX16(src, dst, 1);
    }));
}

TEST(Resize, LeavesNoPoolBehindWithoutMemory) {
    // Fails the first allocation, then the second, and so on, expecting null each time. The loop
    // ends when n exceeds the number of allocations that creation makes, so no count is written
    // down here. The record is declared outside the block so that it is released after the forced
    // failure has ended.
    for (int n = 1;; ++n) {
        QcvResizeThreadRecord* record;
        {
            const test::FailAllocation fail(n);
            record = qcvResizeMultiThreadsInit(nullptr);
            if (fail.happened()) {
                EXPECT_EQ(record, nullptr) << "allocation " << n;
                continue;
            }
        }
        ASSERT_EQ(qcvResizeMultiThreadsUninit(nullptr, record), 0);
        break;
    }
}

}  // namespace
}  // namespace tov
