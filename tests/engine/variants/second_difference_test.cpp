/*
 * Checks an integer 3 by 3 convolution and a detector of dark lines. The convolution is compared
 * with a sum written out by hand, the detector with the exact answer on and beside a line.
 */
#include "engine/variants/second_difference.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(SecondDifference, ConvolvesTheInside) {
    GuardedPlane<uint8_t> src(17, 9), dst(17, 9, 2);
    // The first tap belongs to the pixel above left, so the kernel is applied unflipped. Its
    // stride is 12 bytes, three int32_t.
    int32_t taps[] = {1, 0, -2, 0, 3, 0, -1, 0, 0};
    const Plane<const int32_t> kernel{taps, 3, 3, 12};
    convolveU8Int(src, kernel, dst);
    for (int y = 0; y < 9; ++y) {
        for (int x = 0; x < 17; ++x) {
            const auto at = [&](int i, int j) { return int{src.plane().at(x + i, y + j)}; };
            const bool inside = x > 0 && y > 0 && x < 16 && y < 8;
            // Border pixels are copied from the source.
            const int sum = inside ? at(-1, -1) - 2 * at(1, -1) + 3 * at(0, 0) - at(-1, 1) : at(0, 0);
            ASSERT_EQ(dst.plane().at(x, y), std::clamp(sum, 0, 255));
        }
    }
}

TEST(SecondDifference, AnswersToDarkLinesInAllDirections) {
    const struct { int dx, dy; } lines[] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
    for (const auto& line : lines) {
        GuardedPlane<uint8_t> src(21, 21), dst(21, 21, 2);
        src.fill(100);
        for (int i = -10; i <= 10; ++i) src.plane().at(10 + i * line.dx, 10 + i * line.dy) = 60;
        ASSERT_EQ(secondDiffMaxResponse(src, 3, dst), Status::ok);
        // The second difference across the line is 100 - 2 * 60 + 100 = 80.
        EXPECT_EQ(dst.plane().at(10, 10), 80);
        EXPECT_EQ(dst.plane().at(10 + 5 * line.dy, 10 - 5 * line.dx), 0);
    }
    GuardedPlane<uint8_t> src(5, 5), dst(5, 5);
    EXPECT_EQ(secondDiffMaxResponse(src, 0, dst), Status::invalid);
}

}  // namespace
}  // namespace tov
