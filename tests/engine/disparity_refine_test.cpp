#include "engine/disparity_refine.h"

#include <gtest/gtest.h>

#include "support/pools.h"

namespace tov {
namespace {

ImageMat filled(int rows, int cols, uint8_t value) {
    ImageMat m;
    matCreate(m, rows, cols, kU8);
    std::fill_n(m.data, rows * cols, value);
    return m;
}

void paint(ImageMat& m, __tag_rect r, uint8_t value) {
    for (int y = r.top; y < r.bottom; ++y) std::fill(m.row(y) + r.left, m.row(y) + r.right, value);
}

TEST(DisparityRefine, RemovesSmallFarIslandsFromNearSurfaces) {
    test::Pool workers;
    for (QcvParallelPool* pool :
         {static_cast<QcvParallelPool*>(nullptr), static_cast<QcvParallelPool*>(workers)}) {
        ImageMat map = filled(160, 100, 200);
        paint(map, {0, 0, 100, 120}, 20);
        paint(map, {40, 45, 48, 53}, 150);  // 64 pixels
        paint(map, {70, 45, 78, 54}, 150);  // 72
        ASSERT_EQ(removeFarSpeckles(pool, map), Status::ok);
        EXPECT_EQ(map.row(50)[44], 20);
        EXPECT_EQ(map.row(50)[74], 150);
        EXPECT_EQ(map.row(140)[50], 200);
    }
}

TEST(DisparityRefine, KeepsTheHairOfTheOnlyFaceOnItsLevel) {
    // A head on level 60 before a wall on 200. The map came in right, but the median and the smoothing are
    // about to take a strand of hair away.
    ImageMat map = filled(200, 200, 200), subject = filled(200, 200, 0);
    paint(map, {60, 50, 140, 200}, 60);
    paint(map, {98, 20, 100, 50}, 60);
    paint(subject, {60, 50, 140, 200}, 255);
    paint(subject, {98, 20, 100, 50}, 255);
    ImageMat texture = filled(200, 200, 10);

    const Face face{{75, 60, 125, 120}, Head::up};
    DisparityRefineInput in;
    in.texture = texture.plane();
    in.rawSegMask = in.segMask = subject;
    in.faces = {&face, 1};
    ImageMat withFace, without;
    EXPECT_EQ(matCopyTo(map, withFace), Status::ok);
    EXPECT_EQ(matCopyTo(map, without), Status::ok);
    ASSERT_EQ(runDisparityBilateralRefine(nullptr, in, withFace), Status::ok);
    in.faces = {};
    ASSERT_EQ(runDisparityBilateralRefine(nullptr, in, without), Status::ok);
    EXPECT_GT(without.row(35)[99], 180);
    EXPECT_LT(withFace.row(35)[99], 80);
    EXPECT_EQ(withFace.row(100)[100], 60);
    EXPECT_EQ(withFace.row(100)[20], 200);
}

}  // namespace
}  // namespace tov
