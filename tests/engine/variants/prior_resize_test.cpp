/*
 * Resizes three small planes to three times their size and once to a smaller size, and checks
 * where each value ends up. The predicted plane holds 1 + 9 * y + x, from 1 to 63, so a value
 * found in an output names the source pixel it came from.
 */
#include "engine/variants/prior_resize.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(PriorResize, PutsEveryPlaneWhereItBelongs) {
    GuardedPlane<uint8_t> depth(9, 7), predicted(9, 7, 2), confidence(9, 7, 3);
    GuardedPlane<uint8_t> depth2(27, 21), predicted2(27, 21), confidence2(27, 21), scattered(27, 21),
        work(3, 2);
    scattered.fill(0);
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 9; ++x) predicted.plane().at(x, y) = static_cast<uint8_t>(1 + 9 * y + x);
    }
    const int16_t rows[] = {20, 4}, columns[] = {0, 13, 26};
    // Row 20 and column 13 of the large size fall on source row 6 and column 4, so work has 59 at
    // (1, 0).
    priorPlanesResize(nullptr, {depth, predicted, confidence}, {depth2, predicted2, confidence2}, scattered,
                      rows, columns, work);
    for (int y = 0; y < 21; ++y) {
        for (int x = 0; x < 27; ++x) {
            ASSERT_EQ(depth2.plane().at(x, y), depth.plane().at(x / 3, y / 3));
            ASSERT_EQ(confidence2.plane().at(x, y), confidence.plane().at(x / 3, y / 3));
            const int value = 1 + 9 * (y / 3) + x / 3;
            ASSERT_EQ(predicted2.plane().at(x, y), value);
            ASSERT_EQ(scattered.plane().at(x, y), x % 3 == 0 && y % 3 == 0 ? value : 0);
        }
    }
    EXPECT_EQ(work.plane().at(1, 0), 1 + 9 * 6 + 4);
    EXPECT_EQ(work.plane().at(2, 1), 1 + 9 * 1 + 8);

    // Smaller: the last of the pixels that meet counts.
    GuardedPlane<uint8_t> few(3, 2);
    priorPlanesResize(nullptr, {depth, predicted, confidence}, {depth2, predicted2, confidence2}, few, rows,
                      columns, work);
    EXPECT_EQ(few.plane().at(2, 1), 1 + 9 * 6 + 8);
    // Source pixel (1, 1), with value 11, is the last that lands here.
    EXPECT_EQ(few.plane().at(0, 0), 1 + 9 * 1 + 1);
}

}  // namespace
}  // namespace tov
