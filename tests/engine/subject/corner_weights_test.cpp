/*
 * Runs the corner weighting on planes filled with 4096 and reads the result back from the same
 * plane. The tests cover exact weights in both orientations, the faces that switch the effect on
 * or off, and the wide form. Where nothing should happen, they ask Weights::untouched.
 */
#include "engine/subject/corner_weights.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace tov {
namespace {

struct Weights {
    Weights(int width, int height, uint32_t value)
        : pixels(static_cast<size_t>(width) * height, value),
          plane{pixels.data(), width, height, width * ptrdiff_t{4}} {}
    // Compares with the first pixel, not with the starting value. That pixel is a corner, which
    // the effect lowers to 1 while the middle keeps 4096, so a changed plane is no longer uniform.
    bool untouched() const { return std::count(pixels.begin(), pixels.end(), pixels[0]) == ssize(pixels); }

    // Must stay declared before plane, whose initializer takes the address of these pixels.
    std::vector<uint32_t> pixels;
    Plane<uint32_t> plane;
};

TEST(CornerWeights, FallTowardsTheCornersOfTheLongSide) {
    Weights wide(1000, 750, 4096), tall(750, 1000, 4096);
    cornerDistortionSuppress({}, false, wide.plane);
    cornerDistortionSuppress({}, false, tall.plane);
    // Along the edge at across 0, the weights drop within 125 pixels of either end, an eighth of
    // 1000: 124 and 875 are lowered, 125 and 874 are not. The two ends aren't exact mirror images,
    // as 367 and 455 show.
    const struct {
        int along, across;
        uint32_t weight;
    } cases[] = {{0, 0, 1},        {999, 749, 1}, {0, 375, 4096}, {0, 300, 3440},
                 {0, 450, 3440},   {124, 0, 367}, {125, 0, 4096}, {874, 0, 4096},
                 {500, 375, 4096}, {0, 187, 1},   {0, 188, 21},   {875, 0, 455}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.along << ", " << c.across);
        EXPECT_EQ(wide.plane.at(c.along, c.across), c.weight);
        EXPECT_EQ(tall.plane.at(c.across, c.along), c.weight);
    }
    // With no longer side, nothing changes.
    Weights square(200, 200, 4096);
    cornerDistortionSuppress({}, false, square.plane);
    EXPECT_TRUE(square.untouched());
}

TEST(CornerWeights, MayDependOnSmallFaces) {
    const auto changes = [](std::vector<Face> faces) {
        Weights w(1000, 750, 4096);
        cornerDistortionSuppress(faces, true, w.plane);
        return !w.untouched();
    };
    // With the flag set, an empty list of faces leaves the weights alone, whereas the test above
    // changes them without faces because its flag is false.
    EXPECT_FALSE(changes({}));
    EXPECT_TRUE(changes({{{100, 100, 200, 279}, Head::up}}));
    // One face past the limit is enough to keep the weights, even beside a small one. The limit
    // lies between the boxes ending in 279 and 281.
    EXPECT_FALSE(changes({{{100, 100, 200, 200}, Head::up}, {{300, 100, 400, 281}, Head::up}}));
}

TEST(CornerWeights, TheWideFormReachesAllAround) {
    const Face small{{100, 100, 200, 279}, Head::up};
    Weights w(1000, 750, 4096);
    cornerDistortionSuppressWide(Faces(&small, 1), w.plane);
    // Here the middle row is lowered too, to 2127 at column 50, and the top edge as far in as
    // column 300. The plain form keeps 4096 at column 0 of the middle row and from column 125 of
    // the top edge.
    const struct {
        int x, y;
        uint32_t weight;
    } cases[] = {{500, 375, 4096}, {500, 0, 4096},   {300, 0, 3329},
                 {50, 375, 2127},  {950, 375, 2127}, {0, 0, 1}};
    for (const auto& c : cases) EXPECT_EQ(w.plane.at(c.x, c.y), c.weight) << c.x << ", " << c.y;

    const Face large{{100, 100, 200, 281}, Head::up};
    // No face and a face just past the limit must both leave the plane as it was.
    for (const Faces faces : {Faces{}, Faces(&large, 1)}) {
        Weights kept(1000, 750, 4096);
        cornerDistortionSuppressWide(faces, kept.plane);
        EXPECT_TRUE(kept.untouched());
    }
}

}  // namespace
}  // namespace tov
