/*
 * Runs the three hole fills on a synthetic map whose left and right halves differ in luma and
 * value. Each test cuts a hole by writing 0, calls a fill with the solver, the weights and the
 * map, and reads the result from the same map, which is changed in place. Each run needs a new
 * Scene for that reason.
 */
#include "engine/variants/refine_fills.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "support/fail.h"

namespace tov {
namespace {

// Lets the unique_ptr release the solver through destroyBilateralSolver instead of delete.
struct Destroy {
    void operator()(BilateralSolver* s) const { destroyBilateralSolver(s); }
};

/// A near surface on the left and a far one on the right, told apart by luma. With lambda 0 and cells of two
/// pixels, the solver hardly touches what the fill has written.
struct Scene {
    static constexpr int width = 120, height = 80;

    explicit Scene(int cell = 2)
        : luma(width * height, 60), map(width * height, 50), weights(width * height, 1) {
        for (int y = 0; y < height; ++y)
            for (int x = 60; x < width; ++x) {
                luma[y * width + x] = 200;
                at(x, y) = 90;
            }
        solver.reset(createBilateralSolver(nullptr, {luma.data(), width, height, width},
                                           {chroma.data(), width, height, 2 * width}, {cell, 6, 4}, 0));
    }
    uint8_t& at(int x, int y) { return map[y * width + x]; }
    // Marks pixels as having no value by writing 0; right and bottom are exclusive.
    void hole(int left, int top, int right, int bottom) {
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x) at(x, y) = 0;
    }
    Plane<uint8_t> mapPlane() { return {map.data(), width, height, width}; }
    // The last number is the stride in bytes, hence 4 per weight.
    Plane<const uint32_t> weightPlane() const { return {weights.data(), width, height, 4 * width}; }

    std::vector<uint8_t> luma, map;
    std::vector<uint32_t> weights;
    std::vector<ChromaPair> chroma = std::vector<ChromaPair>(width * height, ChromaPair{128, 128});
    // Declared last, so it is destroyed before the vectors whose memory it was created from.
    std::unique_ptr<BilateralSolver, Destroy> solver;
};

TEST(RefineFills, TakeTheNearestValuesOfFourSides) {
    Scene s;
    s.hole(50, 30, 70, 40);  // across the edge: 50 above, below and left, 90 right, or the other way round
    ASSERT_EQ(bilateralRefineImageSearchFill(nullptr, s.solver.get(), s.weightPlane(), s.mapPlane()),
              Status::ok);
    // Three sides give 50 and one 90: (3 * 50 + 90) / 4 = 60. At x = 65 it is (3 * 90 + 50) / 4 =
    // 80.
    EXPECT_EQ(s.at(55, 35), 60);
    EXPECT_EQ(s.at(65, 35), 80);
    EXPECT_EQ(s.at(40, 35), 50);

    Scene far;
    far.hole(0, 0, 60, 80);  // more than 48 pixels to go
    ASSERT_EQ(bilateralRefineImageSearchFill(nullptr, far.solver.get(), far.weightPlane(), far.mapPlane()),
              Status::ok);
    // Column 60, the nearest with values, is 56 pixels away.
    EXPECT_EQ(far.at(4, 35), 90) << "the middle of what the map has, which is 90 alone";
}

TEST(RefineFills, TrustOnlyCertainValues) {
    Scene s;
    s.hole(50, 30, 70, 40);
    // Row 45 gets weight 16384 against 1 elsewhere, so its 120 must win over the nearer 50 and 90
    // around the hole.
    for (int x = 0; x < Scene::width; ++x) s.weights[45 * Scene::width + x] = 16384;
    for (int x = 0; x < Scene::width; ++x) s.at(x, 45) = 120;
    ASSERT_EQ(bilateralRefineImageGridFill(nullptr, s.solver.get(), s.weightPlane(), s.mapPlane()),
              Status::ok);
    EXPECT_EQ(s.at(55, 35), 120);
    EXPECT_EQ(s.at(65, 35), 120);
}

TEST(RefineFills, TakeWhatTheirOwnSurfaceHas) {
    for (const auto refine : {bilateralRefineImageGridFill, bilateralRefineImageGridFill2}) {
        // Cells of 24 pixels are wider than the hole's part on either side of the edge, so luma
        // has to keep 50 and 90 apart at columns 59 and 60.
        Scene s(24);
        s.hole(50, 30, 70, 40);
        ASSERT_EQ(refine(nullptr, s.solver.get(), s.weightPlane(), s.mapPlane()), Status::ok);
        EXPECT_NEAR(s.at(59, 35), 50, 1) << "next to the far side";
        EXPECT_NEAR(s.at(60, 35), 90, 1);
    }
}

TEST(RefineFills, ReportWhatIsMissing) {
    for (const auto refine :
         {bilateralRefineImageSearchFill, bilateralRefineImageGridFill, bilateralRefineImageGridFill2}) {
        Scene s;
        EXPECT_EQ(refine(nullptr, nullptr, s.weightPlane(), s.mapPlane()), Status::invalid);
        // The map has 70 rows where the solver was made for 80.
        EXPECT_EQ(refine(nullptr, s.solver.get(), s.weightPlane(), s.mapPlane().rows(0, 70)),
                  Status::invalid);
    }
    test::failEachAllocation([](auto fromHere) {
        Scene s;
        // The scene is built first, so that the failures hit the fill and not the setup.
        fromHere();
        return bilateralRefineImageGridFill2(nullptr, s.solver.get(), s.weightPlane(), s.mapPlane());
    });
}

}  // namespace
}  // namespace tov
