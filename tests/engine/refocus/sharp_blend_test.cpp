/*
 * Checks that blendSharp, working part by part, gives the same pixels as its steps run over whole
 * planes: enlarging the weights, smoothing them at the jumps and blending by the result. Both runs
 * start from Images built with the same arguments, so a difference points to the division into
 * parts.
 */
#include "engine/refocus/sharp_blend.h"

#include <gtest/gtest.h>

#include "mat/scale.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

struct Images {
    Images(int width, int height)
        : sharp(width, height, 1),
          out(width, height, 2),
          sharpChroma(width / 2, height / 2, 3),
          outChroma(width / 2, height / 2, 4) {}
    LayerImages planes() { return {sharp.view(), sharpChroma.view(), out.plane(), outChroma.plane()}; }
    GuardedPlane<uint8_t> sharp, out;
    GuardedPlane<ChromaPair> sharpChroma, outChroma;
};

/// Sharp and blurred areas with ragged edges, a slope between them, and a large half-sharp one.
uint8_t weightAt(int x, int y) {
    // This case comes first, so the slope below sees x only up to 190 and its cast can't wrap. The
    // ragged edge moves with y: row 0 is sharp up to column 189, row 21 only up to 189 - 63 = 126.
    if (x > 190 && y > 60) return 90;
    if (y % 90 > 70) return static_cast<uint8_t>(x);
    return (x + y * y / 7) % 400 < 190 ? 255 : 0;
}

TEST(SharpBlend, GoesPartByPartAsItWouldAllAtOnce) {
    test::Pool pool;
    // Weights and chroma have half the size, so the sides are even. 258 x 130 goes one weight
    // pixel beyond 256 x 128 each way.
    for (const auto& [width, height] : {test::Size{700, 330}, {256, 128}, {258, 130}, {24, 14}, {6, 4}}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        GuardedPlane<uint8_t> weight(width / 2, height / 2), jumps(width / 2, height / 2);
        for (int y = 0; y < height / 2; ++y)
            for (int x = 0; x < width / 2; ++x) {
                weight.plane().at(x, y) = weightAt(x, y);
                jumps.plane().at(x, y) =
                    x > 0 && weightAt(x, y) != weightAt(x - 1, y) ? static_cast<uint8_t>(y * 9) : 0;
            }
        Images parts(width, height), whole(width, height);
        ASSERT_EQ(blendSharp(pool, weight.view(), jumps.view(), parts.planes()), Status::ok);

        GuardedPlane<uint8_t> large(width, height), scratch(width, height);
        upscale2xBilinear(nullptr, weight.view(), large.plane());
        ASSERT_EQ(smoothJumps(pool, jumps.view(), large.plane(), 3, scratch.plane()), Status::ok);
        ASSERT_EQ(blendSmoothed(nullptr, large.view(), scratch.plane(), whole.planes()), Status::ok);
        EXPECT_TRUE(parts.out.pixels() == whole.out.pixels());
        for (int y = 0; y < height / 2; ++y)
            for (int x = 0; x < width / 2; ++x) {
                const ChromaPair a = parts.outChroma.plane().at(x, y), b = whole.outChroma.plane().at(x, y);
                ASSERT_TRUE(a.v == b.v && a.u == b.u) << x << " " << y;
            }
    }
}

TEST(SharpBlend, ReportsMissingMemory) {
    GuardedPlane<uint8_t> weight(40, 30), jumps(40, 30);
    // The picture need not be twice as large as the weights; with a factor of 3 a failure has to
    // be reported as well.
    for (const int scale : {2, 3})
        test::failEachAllocation([&] {
            Images images(40 * scale, 30 * scale);
            return blendSharp(nullptr, weight.view(), jumps.view(), images.planes());
        });
}

}  // namespace
}  // namespace tov
