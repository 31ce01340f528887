/*
 * Checks how hdrBrightOnly fills an output of any shape from the middle of a single frame, by a
 * plain cut or by enlarging. The tests compare output pixels with the source places they must come
 * from, or look only at the status. Chroma is addressed in bytes, two samples to a pair, so its x
 * runs over the full luma width while its row is y / 2.
 */
#include "hdr/align/align.h"
#include "support/guarded_nv21.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedNv21;

TEST(HdrBrightOnly, CutsTheMiddleOut) {
    for (const uint32_t format : {TOV_NV21, TOV_NV12}) {
        // The margins are (400 - 384) / 2 = 8 columns and (300 - 216) / 2 = 42 rows, which is 21
        // chroma rows. As 8 is even, the two samples of a chroma pair keep their order.
        GuardedNv21 frame(400, 300, 1), output(384, 216, 2);
        frame.image.format = output.image.format = format;
        ASSERT_EQ(hdrBrightOnly(nullptr, frame.image, output.image), Status::ok);
        for (int y = 0; y < 216; ++y) {
            for (int x = 0; x < 384; ++x) {
                ASSERT_EQ(output.y.plane().at(x, y), frame.y.plane().at(x + 8, y + 42));
                ASSERT_EQ(output.vu.plane().at(x, y / 2), frame.vu.plane().at(x + 8, y / 2 + 21));
            }
        }
    }
}

TEST(HdrBrightOnly, EnlargesThePartThatHasTheOutputsShape) {
    test::Pool pool;
    // 600 x 300 at 1.5 needs 400 x 200 of the source, which leaves (300 - 200) / 2 = 50 rows
    // above. 300 x 450 needs 200 x 300, which leaves 100 columns at the left.
    const struct {
        test::Size size;
        double scale, left, top;
    } cases[] = {{{600, 300}, 1.5, 0, 50}, {{300, 450}, 1.5, 100, 0}};
    for (const auto& c : cases) {
        // Smooth slopes, so that a pixel's value tells where it comes from.
        GuardedNv21 frame(400, 300, 1), output(c.size.width, c.size.height, 2);
        for (int y = 0; y < 300; ++y) {
            for (int x = 0; x < 400; ++x) {
                frame.y.plane().at(x, y) = static_cast<uint8_t>((x + y) / 3);
                // Even bytes hold the column and odd ones the row, so a mixed-up chroma pair shows
                // as well as a wrong place.
                frame.vu.plane().at(x, y / 2) = static_cast<uint8_t>(x % 2 ? y / 2 : x / 2);
            }
        }
        ASSERT_EQ(hdrBrightOnly(pool, frame.image, output.image), Status::ok);
        for (int y = 8; y < c.size.height - 8; ++y) {
            for (int x = 8; x < c.size.width - 8; ++x) {
                const double fromX = x / c.scale + c.left, fromY = y / c.scale + c.top;
                ASSERT_NEAR(output.y.plane().at(x, y), (fromX + fromY) / 3, 2) << x << ", " << y;
                ASSERT_NEAR(output.vu.plane().at(x, y / 2), (x % 2 ? fromY : fromX) / 2, 2) << x << ", " << y;
            }
        }
    }
}

// The part with the output's shape is about one pixel thick here: 32 * 30 / 866 is 1.1 rows, and
// 98 * 16 / 1700 is 0.9 columns.
TEST(HdrBrightOnly, FillsVeryLongOutputsToo) {
    GuardedNv21 frame(32, 98, 1);
    for (const test::Size size : {test::Size{866, 30}, {16, 1700}}) {
        GuardedNv21 output(size.width, size.height, 2);
        EXPECT_EQ(hdrBrightOnly(nullptr, frame.image, output.image), Status::ok);
    }
}

// Sizes agree, so only the format can be the reason: first the two differ, then they agree on one
// that is not supported.
TEST(HdrBrightOnly, RefusesAnotherFormat) {
    GuardedNv21 frame(64, 64, 1), output(64, 64, 2);
    output.image.format = TOV_NV12;
    EXPECT_EQ(hdrBrightOnly(nullptr, frame.image, output.image), Status::unsupported);
    frame.image.format = output.image.format = TOV_I420;
    EXPECT_EQ(hdrBrightOnly(nullptr, frame.image, output.image), Status::unsupported);
}

}  // namespace
}  // namespace tov
