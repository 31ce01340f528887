/*
 * Recomputes by hand which samples two fixed-ratio shrinking routines use: a 16 to 1 mean for
 * NV21, and a YUYV to planar conversion that skips pixels. Each test first checks a good call
 * against those samples, then changes one argument at a time and expects -2.
 */
#include <numeric>

#include "support/guarded_nv21.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

using test::GuardedNv21;

TEST(MeanX16, AveragesTheMiddleOfEachBlock) {
    GuardedNv21 src(48, 64, 1), dst(3, 4, 3);
    ASSERT_EQ(qcvResizeMeanX16(&src.image, &dst.image, 1), 0);
    int sum = 0;
    // Output pixel (2, 1) stands for columns 32 to 47 and rows 16 to 31. The expected mean takes
    // columns 36 to 43 of four alternate rows, 32 samples in all.
    for (const int y : {20, 22, 24, 26}) {
        const uint8_t* const row = src.y.plane().row(y);
        sum = std::accumulate(row + 36, row + 44, sum);
    }
    EXPECT_EQ(dst.y.plane().at(2, 1), sum / 32);
    sum = 0;
    for (const int y : {18, 20}) {
        // Odd bytes belong to the second channel of each chroma pair, as does output byte 1, so
        // the channels must not mix.
        for (const int x : {5, 7, 9, 11}) sum += src.vu.plane().at(x, y);
    }
    EXPECT_EQ(dst.vu.plane().at(1, 1), sum / 8);

    EXPECT_EQ(qcvResizeMeanX16(&src.image, &dst.image, 0), -2);
    // Four output columns of 16 would need 64 source columns, but there are 48.
    dst.image.width = 4;
    EXPECT_EQ(qcvResizeMeanX16(&src.image, &dst.image, 1), -2);
}

TEST(DownSampleYuyv, PicksPixelsByGroup) {
    std::vector<uint8_t> src(16 * 2 * 2);
    // Every byte holds its own offset, so the results read as source positions: luma 4 is pixel 2,
    // and U 9 lies in the third group of four bytes.
    std::iota(src.begin(), src.end(), uint8_t{0});
    std::vector<uint8_t> y(8), u(4), v(4);
    ASSERT_EQ(qcvResizeYUYVtoI422HDownSampleby2(src.data(), 32, 16, 2, y.data(), 0, u.data(), 4, v.data()),
              0);
    EXPECT_EQ(y, (std::vector<uint8_t>{0, 4, 8, 12, 16, 20, 24, 28}));
    EXPECT_EQ(u, (std::vector<uint8_t>{1, 9, 17, 25}));
    EXPECT_EQ(v, (std::vector<uint8_t>{3, 11, 19, 27}));
    EXPECT_EQ(qcvResizeYUYVtoI422HDownSampleby2(src.data(), 32, 16, 2, y.data(), 0, u.data(), 5, v.data()),
              -2);

    const auto withRect = [&](const __tag_rect* rect) {
        // Clearing first shows which samples a call leaves unwritten.
        y.assign(4, 0);
        return qcvResizeYUYVtoI422HDownSampleby2WithRect(src.data(), 32, 16, 2, y.data(), 4, u.data(), 4,
                                                         v.data(), 4, rect);
    };
    EXPECT_EQ(withRect(nullptr), 0);
    EXPECT_EQ(y, (std::vector<uint8_t>{0, 8, 16, 24}));
    // Bounds are inclusive. Asking for pixel 3 alone also writes pixel 2, because the two share
    // chroma, while 4 lies past the last column.
    const __tag_rect right{3, 0, 3, 0}, outside{0, 0, 4, 0};
    EXPECT_EQ(withRect(&right), 0);
    EXPECT_EQ(y, (std::vector<uint8_t>{0, 0, 16, 24}));
    EXPECT_EQ(withRect(&outside), -2);
}

}  // namespace
}  // namespace tov
