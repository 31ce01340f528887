#include "engine/variants/disparity_refine_variants.h"

#include <gtest/gtest.h>

#include <memory>

#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

ImageMat filled(int rows, int cols, uint32_t type, double value) {
    ImageMat m;
    matCreate(m, rows, cols, type);
    matSetTo(m, {{value, value, value, value}});
    return m;
}

void paint(ImageMat& m, __tag_rect r, uint8_t value) {
    for (int y = r.top; y < r.bottom; ++y) std::fill(m.row(y) + r.left, m.row(y) + r.right, value);
}

TEST(DisparityRefineVariants, LayHolesAndEdgesOntoThePicture) {
    // A near surface up to column 100, whose edge the matcher saw 4 pixels too late, beside a hole.
    ImageMat luma = filled(160, 200, kU8, 60), chroma = filled(160, 200, kU8C2, 128);
    ImageMat map = filled(160, 200, kU8, 40), weights = filled(160, 200, kS32, 16384);
    paint(luma, {100, 0, 200, 160}, 200);
    paint(map, {104, 0, 200, 160}, 180);
    for (int y = 0; y < 160; ++y)
        for (int x = 96; x < 112; ++x) weights.row<uint32_t>(y)[x] = 1;
    paint(map, {104, 60, 130, 80}, 0);
    const std::unique_ptr<BilateralSolver, void (*)(BilateralSolver*)> solver(
        createBilateralSolver(nullptr, std::as_const(luma).plane(), std::as_const(chroma).plane<ChromaPair>(),
                              {24, 6, 4}, 0.01f),
        destroyBilateralSolver);
    ASSERT_TRUE(solver);
    ASSERT_EQ(runDisparityBilateralRefineLite(nullptr, solver.get(), weights.plane<uint32_t>(), map),
              Status::ok);
    for (const int y : {20, 70}) {
        EXPECT_LT(map.row(y)[97], 60) << y;
        EXPECT_GT(map.row(y)[103], 150) << y;
        EXPECT_GT(map.row(y)[115], 150) << y;
    }
    EXPECT_EQ(runDisparityBilateralRefineLite(nullptr, nullptr, weights.plane<uint32_t>(), map),
              Status::invalid);
    test::failEachAllocation([&] {
        ImageMat own = map;
        return runDisparityBilateralRefineLite(nullptr, solver.get(), weights.plane<uint32_t>(), own);
    });
}

TEST(DisparityRefineVariants, StraightenTheOutlineInTheMiddle) {
    // A near board with a frayed left edge, and another near thing at the picture's edge.
    ImageMat map = filled(240, 320, kU8, 200), texture = filled(240, 320, kU8, 10);
    paint(map, {120, 20, 200, 240}, 60);
    for (int y = 30; y < 240; y += 24) paint(map, {120, y, 123, y + 9}, 200);
    paint(map, {0, 100, 30, 140}, 60);
    paint(map, {30, 110, 33, 119}, 60);
    DisparityRefineInput in;
    in.texture = texture.plane();
    const auto refined = [&](bool subject) {
        ImageMat out;
        EXPECT_EQ(matCopyTo(map, out), Status::ok);
        in.largeRegionFlag = subject;
        test::Pool pool;
        EXPECT_EQ(runDisparityBilateralRefineInline(pool, in, out), Status::ok);
        return out;
    };
    const ImageMat plain = refined(false), straight = refined(true);
    EXPECT_GT(plain.row(82)[121], 150);
    EXPECT_LT(straight.row(82)[121], 100);
    EXPECT_EQ(straight.row(120)[150], 60);
    EXPECT_EQ(straight.row(120)[250], 200);
    EXPECT_EQ(straight.row(114)[31], plain.row(114)[31]) << "not the subject";
}

}  // namespace
}  // namespace tov
