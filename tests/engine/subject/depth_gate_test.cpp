/*
 * Checks how depth measured by a camera corrects a map of levels, where a smaller level is nearer.
 * Fence draws the planes and each test repaints parts of them. Its open() then runs the gate,
 * which changes map and weights in place, and the results are read at row 35, which crosses the
 * gap. A separate test turns raw camera depth into such levels.
 */
#include "engine/subject/depth_gate.h"

#include <gtest/gtest.h>

#include "support/fail.h"

namespace tov {
namespace {

constexpr int kFar = 200, kNear = 40;

ImageMat flat(uint32_t type, int value) {
    ImageMat m;
    matCreate(m, 300, 400, type);
    matSetTo(m, {{static_cast<double>(value)}});
    return m;
}

void paint(ImageMat& m, MatRect r, int value) {
    ImageMat part;
    matWrapRoi(part, m, r);
    matSetTo(part, {{static_cast<double>(value)}});
}

/// A near fence that fills the left of the picture. The depth camera measures nothing in a gap at its top
/// left, where the map shows fence.
struct Fence {
    Fence() {
        paint(map, {0, 0, 250, 300}, kNear);
        paint(measured, {0, 0, 250, 300}, kNear);
        // Has to come after the line above, which covers the same pixels.
        paint(measured, kGap, 0);
    }
    Status open(Faces faces = {}) {
        return subjectMaskDepthGate(nullptr, faces, measured.plane(), luma.plane(), texture.plane(),
                                    map.plane(), weights.plane<uint32_t>());
    }
    int gap() const { return map.row(35)[50]; }

    static constexpr MatRect kGap = {30, 20, 40, 30};
    ImageMat map = flat(kU8, kFar), measured = flat(kU8, kFar), luma = flat(kU8, 100), texture = flat(kU8, 5),
             weights = flat(kS32, 4096);
};

TEST(DepthGate, OpensGapsInNearThings) {
    Fence fence;
    paint(fence.texture, {50, 0, 10, 300}, 20);
    paint(fence.texture, {60, 0, 10, 300}, 30);
    ASSERT_EQ(fence.open(), Status::ok);
    EXPECT_EQ(fence.gap(), kFar);
    EXPECT_EQ(fence.map.row(35)[20], kNear);
    // All weights start at 4096. In the opened gap, texture 5 gets four times that, 20 gets twice
    // and 30 leaves it as it was.
    EXPECT_EQ(fence.weights.row<uint32_t>(35)[40], 16384u);
    EXPECT_EQ(fence.weights.row<uint32_t>(35)[55], 8192u);
    EXPECT_EQ(fence.weights.row<uint32_t>(35)[62], 4096u);
}

TEST(DepthGate, LeavesWhatMayBeNear) {
    Fence dark, farRim, atEdge, behindFace;
    paint(dark.luma, Fence::kGap, 30);
    paint(farRim.measured, {70, 30, 5, 5}, 100);  // in the middle is far enough
    // The unmeasured area now reaches row 0, so it has no measured rim above it.
    paint(atEdge.measured, {30, 0, 40, 30}, 0);
    // Left, top, right, bottom: the face covers the whole gap, columns 30 to 69 and rows 20 to 49.
    const Face face{{30, 20, 70, 60}, Head::up};
    ASSERT_EQ(dark.open(), Status::ok);
    ASSERT_EQ(farRim.open(), Status::ok);
    ASSERT_EQ(atEdge.open(), Status::ok);
    ASSERT_EQ(behindFace.open({&face, 1}), Status::ok);
    for (const Fence* f : {&dark, &farRim, &atEdge, &behindFace}) EXPECT_EQ(f->gap(), kNear);
}

TEST(DepthGate, ReadsTheCameraAsMapLevels) {
    // 50 / (depth / 32) + 2 pixels; the left half is 800 mm away, the right half out of reach.
    DepthCamera camera;
    camera.depthDisparityScale = 50;
    camera.depthDisparityOffset = 2;
    camera.depth = flat(kU16, 0);
    // The low 13 bits hold 800, which gives 50 / 25 + 2 = 4 pixels, 8 past a start of -4. The
    // three bits above them are set and must not change that.
    paint(camera.depth, {0, 0, 200, 300}, 7 << 13 | 800);
    ImageMat levels;
    ASSERT_EQ(depthCameraLevels(nullptr, camera, 90, {600, 800}, -4, 64, levels), Status::ok);
    // The quarter turn brings the left half of the depth picture to the top, so row 100 is
    // measured and row 700 is not.
    EXPECT_EQ(levels.row(100)[300], 223);  // 255 - 8 / 64 of 255
    EXPECT_EQ(levels.row(700)[300], 0);
    ASSERT_EQ(depthCameraLevels(nullptr, camera, 90, {600, 800}, 4, 64, levels), Status::ok);
    EXPECT_EQ(levels.row(100)[300], 0) << "behind the range";
}

TEST(DepthGate, ReportsMissingMemory) {
    test::failEachAllocation([&](auto fromHere) {
        Fence fence;
        fromHere();
        return fence.open();
    });
}

}  // namespace
}  // namespace tov
