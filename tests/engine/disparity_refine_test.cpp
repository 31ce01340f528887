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
        for (const bool wide : {true, false}) {
            ImageMat map = filled(160, 100, 200);
            paint(map, {0, 0, 100, 120}, 20);
            paint(map, {20, 45, 24, 49}, 150);
            paint(map, {40, 45, 48, 53}, 150);  // 64 pixels
            paint(map, {70, 45, 78, 54}, 150);  // 72
            ASSERT_EQ(removeFarSpeckles(pool, map, wide), Status::ok);
            EXPECT_EQ(map.row(47)[22], 20);
            EXPECT_EQ(map.row(50)[44], wide ? 20 : 150);  // in the middle, 7 x 7 pixels see nothing else
            EXPECT_EQ(map.row(50)[74], 150);
            EXPECT_EQ(map.row(140)[50], 200);
        }
    }
}

TEST(DisparityRefine, GoesThroughAllItsSteps) {
    // A near block with a thorn on top, whose tip is missing, and a speck; a near board with a slit, which
    // the caller names; and a wall with steps.
    ImageMat map = filled(600, 800, 200);
    for (int y = 0; y < 600; y += 40) paint(map, {0, y, 200, y + 20}, 203);
    paint(map, {260, 280, 540, 430}, 40);
    for (int y = 231; y < 280; ++y) {
        const int half = (30 - (280 - y) * 2 / 5) / 2;
        paint(map, {400 - half, y, 400 + half, y + 1}, 40);
    }
    paint(map, {300, 390, 308, 398}, 150);
    paint(map, {600, 200, 760, 500}, 60);
    paint(map, {680, 230, 682, 400}, 200);
    __tag_rect slit{660, 240, 700, 380};

    for (const bool flagged : {false, true}) {
        DisparityRefineInput in;
        in.faceRegionFlag = flagged;
        if (flagged) in.extras = {&slit, nullptr, 1};
        ImageMat refined;
        ASSERT_EQ(matCopyTo(map, refined), Status::ok);
        ASSERT_EQ(runDisparityBilateralRefine(nullptr, in, refined), Status::ok);
        EXPECT_EQ(refined.row(225)[400], flagged ? 40 : 200) << "tip";
        EXPECT_EQ(refined.row(394)[304], flagged ? 40 : 150) << "speck";
        EXPECT_EQ(refined.row(300)[680], flagged ? 200 : 60) << "slit";
        EXPECT_EQ(refined.row(50)[100] - refined.row(70)[100], 1) << "smoothed";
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
    in.largeRegionFlag = true;  // then there is more to the picture than a face
    ASSERT_EQ(runDisparityBilateralRefine(nullptr, in, without), Status::ok);
    EXPECT_GT(without.row(35)[99], 180);
    in.largeRegionFlag = false;
    in.faces = {};
    ASSERT_EQ(matCopyTo(map, without), Status::ok);
    ASSERT_EQ(runDisparityBilateralRefine(nullptr, in, without), Status::ok);
    EXPECT_GT(without.row(35)[99], 180);
    EXPECT_LT(withFace.row(35)[99], 80);
    EXPECT_EQ(withFace.row(100)[100], 60);
    EXPECT_EQ(withFace.row(100)[20], 200);
}

/// What the network found tells whether plain hair was matched at all, and the mask along the picture's edges
/// how much of it is the person's.
TEST(DisparityRefine, TakesEachMaskForItsOwnQuestion) {
    const struct {
        uint8_t network, refined;
        bool kept;
    } cases[] = {{100, 0, true}, {0, 100, false}, {0, 255, true}, {0, 0, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int{c.network} << ", " << int{c.refined});
        ImageMat map = filled(200, 200, 200), network = filled(200, 200, 0), refined = filled(200, 200, 0);
        for (ImageMat* const m : {&network, &refined}) paint(*m, {60, 50, 140, 200}, 255);
        paint(map, {60, 50, 140, 200}, 60);
        const __tag_rect strand{98, 20, 100, 50};
        paint(map, strand, 60);
        paint(network, strand, c.network);
        paint(refined, strand, c.refined);
        const ImageMat texture = filled(200, 200, 1);
        const Face face{{75, 60, 125, 120}, Head::up};
        DisparityRefineInput in;
        in.texture = texture.plane();
        in.rawSegMask = network;
        in.segMask = refined;
        in.faces = {&face, 1};
        ASSERT_EQ(runDisparityBilateralRefine(nullptr, in, map), Status::ok);
        EXPECT_EQ(map.row(35)[99] < 100, c.kept) << int{map.row(35)[99]};
    }
}

}  // namespace
}  // namespace tov
