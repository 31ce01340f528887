/*
 * Turns planes of several pixel sizes by 90 degrees and back by 270, and compares the bytes.
 */
#include "mat/rotate.h"

#include <cstring>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

template <class T, class Rotate>
void expectToComeBack(Rotate rotate) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        test::GuardedPlane<T> src(s.width, s.height, 1), turned(s.height, s.width, 2),
            back(s.width, s.height, 3);
        ASSERT_EQ(rotate(pool, 90, src, turned), Status::ok);
        // The round trip alone would also pass with both directions swapped. The lower left pixel
        // has to arrive at the top left, which makes 90 a clockwise turn.
        EXPECT_EQ(std::memcmp(turned.plane().row(0), src.plane().row(s.height - 1), sizeof(T)), 0);
        // Without a pool this time, so one pass covers both ways of calling.
        ASSERT_EQ(rotate(nullptr, 270, turned, back), Status::ok);
        EXPECT_EQ(std::memcmp(back.pixels().data(), src.pixels().data(), sizeof(T) * back.pixels().size()),
                  0);
        EXPECT_EQ(rotate(pool, 45, src, back), Status::unsupported);
    }
}

TEST(Rotate, EveryPixelSizeComesBackWhole) {
    expectToComeBack<uint8_t>(rotatePlane8);
    expectToComeBack<ChromaPair>(rotatePlane16);
    expectToComeBack<Bgr>(rotatePlane24);
    expectToComeBack<uint32_t>(rotatePlane32);

    test::GuardedPlane<Bgr> src(5, 3, 1), dst(5, 3, 2);
    EXPECT_EQ(rotatePlane24(nullptr, 0, src, dst), Status::ok);
    // 5 * 3 pixels of 3 bytes each.
    EXPECT_EQ(std::memcmp(dst.pixels().data(), src.pixels().data(), 45), 0);
}

}  // namespace
}  // namespace tov
