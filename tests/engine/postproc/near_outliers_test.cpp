/*
 * Runs the passes that invalidate near disparities whose cross-shaped support region holds too
 * large a share of far ones, and the conversion of disparities to 8-bit levels with its far mask.
 * Maps store sixteenths of a pixel. The larger tests keep a copy of the input, run the driver in
 * place, and then judge each pixel from that copy, walking its region with forRegion. Full
 * rectangles and ovals described by spans go through the same checks, since the region decides
 * which driver some tests pick.
 */
#include "engine/postproc/near_outliers.h"

#include <algorithm>

#include "engine/filters/morphology.h"
#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;
using test::forRegion;
using test::GuardedPlane;

TEST(Percentiles, InvalidateNearPixelsBeforeAFarBackground) {
    constexpr int kMinDisp = -2, kDispCount = 64;
    const test::Oval oval(70, 50);
    test::Pool pool;
    for (const Region& region : {Region{70, 50}, oval.region}) {
        ArmPlanes arms(region, 9);
        GuardedPlane<int16_t> map(region.width, region.height, 6), alone(region.width, region.height, 6);
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                // A near block, far pixels around it with near ones among them, and a few codes.
                const int r = map.plane().at(x, y) & 15;
                // The low bits of the plane's first contents serve as the draw. In the block r ==
                // 0 leaves a far hole; outside it r == 1 plants a lone near pixel and r == 2 a
                // code below the range, at -5 pixels.
                const bool near = (x > 20 && x < 45 && y > 15 && y < 35) ? r != 0 : r == 1;
                const int disparity = near ? 50 + r % 3 : r == 2 ? kMinDisp - 3 : 4 + r % 3;
                map.plane().at(x, y) = alone.plane().at(x, y) = static_cast<int16_t>(disparity * 16);
            }
        }
        // The drivers overwrite the map, so the shares below have to be counted on this copy.
        const std::vector<int16_t> before = map.pixels();
        const auto driver = region.rowSpans ? disparityPercentileSpansDriver : disparityPercentileDriver;
        ASSERT_EQ(driver(pool, map, arms, region, kMinDisp, kDispCount, 0.3f), Status::ok);
        ASSERT_EQ(driver(nullptr, alone, arms, region, kMinDisp, kDispCount, 0.3f), Status::ok);
        // Work split over a pool must give the same map as a run without one.
        EXPECT_EQ(map.pixels(), alone.pixels());
        const auto value = [&](int x, int y) { return before[static_cast<size_t>(y * region.width + x)]; };
        int gone = 0;
        for (int y = 0; y < region.height; ++y) {
            for (int x = 0; x < region.width; ++x) {
                int far = 0, count = 0;
                // The limit of 30 pixels is the middle of the range, -2 + 64 / 2. Far pixels and
                // those outside the region keep count at 0, so that 0 > 0 leaves them alone.
                if (region.span(y).contains(x) && value(x, y) > 30 * 16) {
                    forRegion(arms, x, y, 0, [&](int u, int v) {
                        far += value(u, v) < 30 * 16;
                        ++count;
                    });
                }
                // This is the 0.3 share in whole numbers, and strict: of 10 pixels, 3 far ones
                // give 30 > 30 and the pixel stays, while 4 remove it. Codes below the range count
                // as far.
                const bool outlier = 10 * far > 3 * count;
                gone += outlier;
                ASSERT_EQ(map.plane().at(x, y), outlier ? (kMinDisp - 5) * 16 : value(x, y))
                    << x << ", " << y;
            }
        }
        // Without this the comparison would also hold for a map in which no pixel qualifies.
        EXPECT_GT(gone, 20);
    }
}

TEST(Levels, SpreadTheSearchedRangeAndTellFarFromNear) {
    const std::vector<int16_t> row = {-32, -64, -63, -57, 448, 959, 960, 32767};
    const RowSpan span{1, 7};
    for (const Region& region : {Region{8, 1}, Region{8, 1, &span}}) {
        std::vector<uint8_t> levels(8, 9), far(8, 9);
        const Plane<uint8_t> out{levels.data(), 8, 1, 0}, mask{far.data(), 8, 1, 0};
        const auto convert = region.rowSpans ? disparityToU8SpansMT : disparityToU8MT;
        convert(nullptr, {row.data(), 8, 1, 0}, out, region, -4, 64);
        // From -64 on, a level for every 4.016 units.
        std::vector<uint8_t> expected = {8, 0, 0, 2, 128, 255, 255, 254}, isFar = {1, 1, 1, 1, 1, 0, 0, 0};
        // The span covers columns 1 to 6, so both ends must keep the 9 they were filled with.
        if (region.rowSpans) expected[0] = expected[7] = isFar[0] = isFar[7] = 9;
        EXPECT_EQ(levels, expected);
        // The limit belongs to the far side: level 128, from 448, is marked 1, and 254 and 255 are
        // 0.
        levelMaskU8MT(nullptr, out, mask, region, 128);
        EXPECT_EQ(far, isFar);
    }
}

TEST(Percentiles, LeaveMapsWithoutDisparitiesAndStrayValuesAlone) {
    const Region region{10, 10};
    ArmPlanes arms(region, 3);
    // With a range of 0 to 64 pixels, -32 lies below it, 0 at its start and 32767 far above its
    // end at 1024.
    for (const int16_t value : {int16_t{-32}, int16_t{0}, int16_t{32767}}) {
        GuardedPlane<int16_t> map(10, 10);
        map.fill(value);
        ASSERT_EQ(disparityPercentileDriver(nullptr, map, arms, region, 0, 64, 0.3f), Status::ok);
        EXPECT_EQ(map.pixels(), std::vector<int16_t>(100, value));
    }
}

// A block of near pixels whose arms reach far beyond it.
TEST(Percentiles, KeepWhatIsCloseToAStepWhenAskedTo) {
    constexpr int kWidth = 101, kHeight = 77;
    const test::Oval oval(kWidth, kHeight);
    test::Pool pool;
    for (const Region& region : {Region{kWidth, kHeight}, oval.region}) {
        // Arms run to their full length here. In the full rectangle the region of (50, 40) is the
        // whole image, 7777 pixels with only 900 near ones, so the plain filter removes the block.
        ArmPlanes arms(region, 60, false);
        GuardedPlane<int16_t> map(kWidth, kHeight), all(kWidth, kHeight);
        GuardedPlane<uint8_t> steps(kWidth, kHeight), wider(kWidth, kHeight);
        steps.fill(0);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const bool near = x >= 35 && x < 65 && y >= 25 && y < 55;
                // A slope of one level for every 4 units is no step.
                map.plane().at(x, y) = all.plane().at(x, y) =
                    static_cast<int16_t>(near ? 800 + 4 * (x / 8) : 160);
                // A step is marked on the pixel left of it or above it, for instance at columns 34
                // and 64 for the sides of the block.
                const bool edge = near != (x + 1 >= 35 && x + 1 < 65 && y >= 25 && y < 55) ||
                                  near != (x >= 35 && x < 65 && y + 1 >= 25 && y + 1 < 55);
                // The region's own outline is a step, too.
                const auto inside = [&](int u, int v) {
                    // Places past the right and bottom border count as inside, which keeps the
                    // border of the image from being an outline by itself.
                    return u >= kWidth || v >= kHeight || region.span(v).contains(u);
                };
                const bool outline = inside(x, y) != inside(x + 1, y) || inside(x, y) != inside(x, y + 1);
                if (edge || (region.rowSpans && outline && x < kWidth - 1)) steps.plane().at(x, y) = 255;
            }
        }
        const auto before = map.pixels();
        // Two dilations widen the marks, and the second writes back into steps, which is the mask
        // read below.
        dilateDisc9x9(nullptr, steps, wider);
        dilateDisc9x9(nullptr, wider, steps);
        ASSERT_EQ(disparityPercentileDriver(pool, all, arms, region, 0, 64, 0.3f), Status::ok);
        ASSERT_EQ(disparityPercentileMaskedDriver(pool, map, arms, region, 0, 64, 0.3f), Status::ok);
        int kept = 0, gone = 0;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const int old = before[static_cast<size_t>(y * kWidth + x)], plain = all.plane().at(x, y);
                // Near a step the masked driver must keep the old value; elsewhere it must agree
                // with the plain one.
                const bool keep = steps.plane().at(x, y) != 0;
                ASSERT_EQ(map.plane().at(x, y), keep ? old : plain) << x << ", " << y;
                (keep ? kept : gone) += plain != old;
            }
        }
        // Both counters take only pixels that the plain filter changed, so each proves that its
        // side of the mask was put to the test.
        EXPECT_GT(kept, 50);
        EXPECT_GT(gone, 50);
    }
}

TEST(Percentiles, LeaveTheMapWithoutMemory) {
    const Region region{10, 10};
    ArmPlanes arms(region, 3);
    GuardedPlane<int16_t> map(10, 10);
    const auto before = map.pixels();
    for (const auto driver : {disparityPercentileDriver, disparityPercentileMaskedDriver}) {
        test::failEachAllocation([&] {
            // A share of far pixels cannot exceed 2.0, so even a run that gets all its memory
            // changes nothing, and the map can be compared whatever the status is.
            const Status status = driver(nullptr, map, arms, region, 0, 64, 2.0f);
            EXPECT_EQ(map.pixels(), before);
            return status;
        });
    }
}

}  // namespace
}  // namespace tov
