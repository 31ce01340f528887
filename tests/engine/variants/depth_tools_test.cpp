/*
 * Checks the depth helpers on tiny planes with results worked out by hand: splitting sensor words,
 * turning disparities into depths, fitting the offset between both, rating confidence and
 * adjusting flat scenes. Disparities are in sixteenths, and a depth of 0 means none.
 */
#include "engine/variants/depth_tools.h"

#include <cmath>

#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(DepthTools, WordsComeApart) {
    // The low 13 bits are the depth, given in steps of 32: 3199 / 32 is 99, while 3200 reaches the
    // limit and gives 0. The top three bits stay in place as the confidence byte, 0xE0 = 224.
    // Infrared is the whole word, cut off at 255.
    const uint16_t words[] = {0, 0xE000 | 3199, 0x6000 | 3200, 0x1fff, 254, 256};
    const int depths[] = {0, 99, 0, 0, 7, 8}, confidences[] = {0, 224, 96, 0, 0, 0};
    const int infrared[] = {0, 255, 255, 255, 254, 255};
    uint8_t depth[6], confidence[6], light[6];
    unpackDepthBelow({words, 6, 1, 12}, 3200, {depth, 6, 1, 6}, {confidence, 6, 1, 6});
    unpackInfrared({words, 6, 1, 12}, {light, 6, 1, 6});
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(depth[i], depths[i]);
        EXPECT_EQ(confidence[i], confidences[i]);
        EXPECT_EQ(light[i], infrared[i]);
    }
}

TEST(DepthTools, DisparitiesBecomeDepths) {
    // The fraction is dropped: 12 9/16 counts as 12, and 500 / (12 - 2) = 50. A disparity equal to
    // the offset 2 gives 255, a smaller one 0.
    int16_t d[] = {16 * 12 + 9, 16 * 3, 16 * 2, 16 * 1, -16 * 5, -16 * 6};
    ImageMat depth;
    ASSERT_EQ(disparityToDepthByte({d, 6, 1, 12}, -5, {500, 2}, depth), Status::ok);
    const int expected[] = {50, 255, 255, 0, 0, 0};
    for (int x = 0; x < 6; ++x) EXPECT_EQ(depth.row(0)[x], expected[x]) << x;
    // Without its buffer, depth needs a new allocation, which then fails.
    matRelease(depth);
    const test::FailAllocation fail(1);
    EXPECT_EQ(disparityToDepthByte({d, 6, 1, 12}, -5, {500, 2}, depth), Status::noMemory);
}

TEST(DepthTools, OffsetFollowsSmallDifferencesOnly) {
    // Depth 50 and disparity 24 ask for an offset near 4. From 1.5 the whole steps are 2, which
    // are added to the offset and to the predicted depths. At 7.5 the gap exceeds 3, so nothing
    // changes and again becomes false.
    const struct {
        float offset;
        float after;
        bool again;
        int predicted;
    } cases[] = {
        {3.5f, 3.5f, true, 100}, {1.5f, 3.5f, true, 102}, {6.9f, 4.9f, true, 98}, {7.5f, 7.5f, false, 100}};
    for (const auto& c : cases) {
        GuardedPlane<int16_t> disparity(31, 17);
        GuardedPlane<uint8_t> depth(15, 9), excluded(15, 9), predicted(15, 9);
        disparity.fill(16 * 24 + 7);  // 1000 / 50 + 4
        depth.fill(50), excluded.fill(0), predicted.fill(100);
        depth.plane().at(3, 3) = 0;
        // Depth 1 would stand for a disparity of about 1000 and spoil the mean if the mask did not
        // exclude it.
        depth.plane().at(4, 3) = 1, excluded.plane().at(4, 3) = 255;
        predicted.plane().at(0, 0) = 0;
        DepthScale fit{1000, c.offset};
        bool again = true;
        disparityMaskMeanResampled(disparity, 0, depth, excluded, predicted, fit, again);
        EXPECT_FLOAT_EQ(fit.offset, c.after);
        EXPECT_EQ(again, c.again);
        EXPECT_EQ(predicted.plane().at(1, 0), c.predicted);
        EXPECT_EQ(predicted.plane().at(0, 0), 0);
    }
}

TEST(DepthTools, ConfidenceNeedsEvenDepthAndLittleNoise) {
    GuardedPlane<uint8_t> depth(9, 5), amplitude(9, 5), confidence(9, 5, 2);
    depth.fill(40), amplitude.fill(100);
    depth.plane().at(6, 2) = 41;  // a step of 1 costs 0.125 of 0.3
    depth.plane().at(0, 4) = 0;
    priorConfidenceMap(depth, amplitude, 100, confidence);
    EXPECT_EQ(confidence.plane().at(2, 1), 255);
    EXPECT_EQ(confidence.plane().at(5, 2), 149);  // (1 - 0.125 / 0.3) 255
    EXPECT_EQ(confidence.plane().at(6, 2), 0);
    EXPECT_EQ(confidence.plane().at(1, 3), 215);  // (1 - 0.046875 / 0.3) 255
    priorConfidenceMap(depth, amplitude, 500, confidence);
    // 1600 is the depth 40 squared. The error comes to about 1.79 and the confidence to 123.
    const double noise = std::sqrt(50) * 0.7952242, error = noise * 500 / (1600 - noise * noise);
    EXPECT_EQ(confidence.plane().at(2, 1), static_cast<int>((3 - error) / 2.5 * 255 + 0.5));
}

TEST(DepthTools, FlatScenesArePulledApartOrFlattened) {
    // Without depth, halves at 40 and 42 meet at 41, which is 656 in sixteenths. A half that comes
    // forward gains 5 disparities, or 80; one that goes back loses 4, or 64.
    const struct {
        const char* what;
        int left, right;            // disparities of both halves
        int leftDepth, rightDepth;  // 0: none
        int newLeft, newRight, newRightDepth;
    } cases[] = {
        {"not flat", 20, 40, 50, 48, 320, 640, 48},
        {"nearer half comes forward", 40, 42, 50, 46, 640, 672 + 80, 46 - 18},
        {"very near: the further half goes back", 40, 42, 16, 14, 640 - 64, 672, 14},
        {"no depth, flat", 40, 42, 0, 0, 656, 656, 0},
        {"no depth, nearly flat", 40, 48, 0, 0, 640, 768 + 80, 0},
    };
    for (const auto& c : cases) {
        GuardedPlane<int16_t> disparity(20, 16);
        GuardedPlane<uint8_t> depth(20, 16);
        for (int y = 0; y < 16; ++y) {
            for (int x = 0; x < 20; ++x) {
                disparity.plane().at(x, y) = static_cast<int16_t>(16 * (x < 10 ? c.left : c.right));
                depth.plane().at(x, y) = static_cast<uint8_t>(x < 10 ? c.leftDepth : c.rightDepth);
            }
        }
        // A pixel without disparity and depth must come through unchanged.
        disparity.plane().at(0, 0) = -32;
        depth.plane().at(0, 0) = 0;
        priorDepthShiftLegacy(disparity, depth, {16, 16}, {20, 20}, {1000, 0});
        EXPECT_EQ(disparity.plane().at(3, 3), c.newLeft) << c.what;
        EXPECT_EQ(disparity.plane().at(13, 3), c.newRight) << c.what;
        EXPECT_EQ(depth.plane().at(13, 3), c.newRightDepth) << c.what;
        EXPECT_EQ(disparity.plane().at(0, 0), -32) << c.what;
    }
}

}  // namespace
}  // namespace tov
