/*
 * Tests how frames of different exposure are registered to a reference, from the fitted motion
 * through the grids of local shifts to raw mosaics that are moved in place. Several tests let
 * registered() run the whole of KME_PostProcessFrames and then read what it left in the context,
 * such as shift nodes or the fallback code. Others change that state, for example the coarse flow
 * or the reduced luma, and call one later stage by itself. The stages share the context, so their
 * order matters: once the flow memory is freed, CalculateDifferenceImage reports TOV_NO_MEMORY.
 */
#include "hdr/motion/align_frame.h"

#include <gtest/gtest.h>

#include "hdr/motion/registration.h"
#include "support/fail.h"
#include "support/hdr/mosaic.h"
#include "support/hdr/shifted_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

using test::ShiftedFrames;

test::Context registered(const ShiftedFrames& f, int64_t mode = 0) {
    test::Context c = test::makeContext(mode);
    EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    return c;
}

int32_t nodeOf(const KmeExpContext& c, HdrRole role, int col, int row) {
    return c.shifts.localDxGrids[role][int64_t{row} * c.shifts.localGridCols + col];
}

TEST(RefineOffsets, CorrectsOnlyWhereTheFeaturesMoveOn) {
    // With lights of 1.6, 0.5 and 3, frame 1 is the darkest, so its shift of 16 is the one found
    // in the kDarkest grids.
    const ShiftedFrames f(1600, 1200, {16, 0, -8, 0}, {1.6, 0.5, 3});
    const test::Context c = registered(f);
    const auto refine = [&](const std::vector<MotionRest>& rests) {
        // Each run starts two pixels short of the true 16, as refineOffsets changes the grid in
        // place.
        for (int32_t& dx : c->shifts.localDxGrids[kDarkest]) dx = 14;
        return refineOffsets(registeredLuma(c->frames, c->exposures), kDarkest, rests, c->align, c->shifts);
    };
    // In the upper half of the reduced frame corners are a quarter of a pixel off.
    std::vector<MotionRest> rests;
    // The reduced frame is 200 x 150, an eighth of each side. A rest of 0.25 there is 0.25 * 8 = 2
    // full pixels, which takes 14 to 16 in the upper half, while the zero rests below leave 14.
    for (int y = 10; y < 150; y += 10)
        for (int x = 10; x < 200; x += 20)
            rests.push_back({static_cast<float>(x), static_cast<float>(y), y < 75 ? 0.25F : 0, 0});
    ASSERT_EQ(refine(rests), Status::ok);
    EXPECT_EQ(nodeOf(*c, kDarkest, 2, 1), 16);
    EXPECT_EQ(nodeOf(*c, kDarkest, 4, 1), 16);
    EXPECT_EQ(nodeOf(*c, kDarkest, 2, 4), 14);
    // Three corners at one spot with a large rest: the call succeeds, yet the nodes stay as they
    // were.
    ASSERT_EQ(refine(std::vector<MotionRest>(3, {60, 20, 2, 2})), Status::ok);
    EXPECT_EQ(nodeOf(*c, kDarkest, 1, 1), 14) << "three corners prove nothing";
}

TEST(AlignFrame, FollowsWhatMovesByItselfExceptAtNight) {
    ShiftedFrames f(1600, 1200, {16, 0, -8, 0}, {1.6, 0.5, 3});
    const ShiftedFrames farther(1600, 1200, {22, 0, -8, 0}, {1.6, 0.5, 3});
    // No perspective explains two opposite quarters.
    for (int64_t y = 0; y < 1200; ++y) {
        // Rows above 600 take their left half from the farther frame, the others their right half.
        // So the upper left and lower right quarters move by 22 and the other two by 16.
        const int64_t from = y * 1600 + (y < 600 ? 0 : 800);
        std::copy_n(farther.pixels[1].data() + from, 800, f.pixels[1].data() + from);
    }
    // Between both, the fitted motion is wrong by two pixels. Noise would mislead a closer look.
    EXPECT_EQ(nodeOf(*registered(f), kDarkest, 3, 4), 16);
    // Mode 1024 keeps the fitted motion of 18, while the default mode gets to the 16 of the lower
    // left quarter.
    EXPECT_EQ(nodeOf(*registered(f, 1024), kDarkest, 3, 4), 18);
}

TEST(CheckMiddle, MarksAFrameThatIsStillFarOff) {
    const ShiftedFrames f(2400, 2400, {0, 0, 0, 0}, {1.6, 0.5, 3});
    const test::Context c = registered(f);
    const __tag_rect face{100, 100, 160, 180};
    const auto check = [&](const __tag_rect* r) {
        // Cleared before each call, so that a mark left by an earlier one can't pass for this
        // answer.
        c->alignment.misaligned = {};
        EXPECT_EQ(KME_LocalAlignThumb(nullptr, c.get(), 1, r, nullptr, nullptr), TOV_OK);
        return c->alignment.misaligned[1];
    };
    EXPECT_EQ(check(nullptr), 0);
    EXPECT_EQ(check(&face), 0);
    // Writes through the view into the context's own reduced luma. Source and target overlap with
    // the target further right, so the copy must run from the end; from the front it would read
    // pixels it had already overwritten.
    const auto moveRight = [luma = c->reduced(kDarkest)](int by) {
        for (int y = 0; y < luma.height; ++y)
            std::copy_backward(luma.row(y), luma.row(y) + luma.width - by, luma.row(y) + luma.width);
    };
    // Seven reduced pixels are too many within the face but still pass without one. The later call
    // adds four to these, and at eleven the check without a face fails as well.
    moveRight(7);
    EXPECT_EQ(check(&face), 1);
    EXPECT_EQ(check(nullptr), 0);
    moveRight(4);
    EXPECT_EQ(check(nullptr), 1);
    EXPECT_EQ(KME_LocalAlignThumb(nullptr, c.get(), 0, nullptr, nullptr, nullptr), TOV_INVALID)
        << "the reference";
}

// A gate without corners, which moves before a wall that doesn't.
TEST(AlignFrame, GivesUpWhenMostOfThePictureMovesAnotherWay) {
    // The run with 0 has the same stripes standing still and must merge, which shows that the
    // movement causes the fallback and not the pattern.
    for (const int moved : {0, 100}) {
        const std::array<double, 3> light = {1.6, 0.5, 3};
        ShiftedFrames f(2400, 2400, {0, 0, 0, 0}, light);
        for (size_t k = 0; k < 3; ++k)
            for (int y = 200; y < 2200; ++y)
                for (int x = 200; x < 2200; ++x) {
                    // The level depends on the column alone, so the stripes have edges but no
                    // corners. They get narrower to the right, down to about 290 pixels, and so
                    // don't repeat; a shift of 100 can't look like none. The square covers 2000 of
                    // 2400 pixels each way, about 69 percent of the picture, and the unchanged rim
                    // still shows a frame at rest.
                    const double at = x + (k == 1 ? moved : 0), level = 70 + 50 * std::sin(at * at / 200000);
                    f.pixels[k][static_cast<size_t>(y * 2400 + x)] =
                        static_cast<uint8_t>(std::min(std::pow(light[k], 0.45) * level, 255.0));
                }
        EXPECT_EQ(registered(f)->outcome.fallbackCode, moved ? kCantMerge : 0);
    }
}

TEST(AlignFrame, SaysWhenTheReferenceHasNoCorners) {
    ShiftedFrames f(640, 480, {0, 0, 0, 0});
    // Flattens the luma only. Each frame keeps a level of its own, its first pixel.
    for (auto& pixels : f.pixels) std::fill_n(pixels.begin(), 640 * 480, pixels[0]);
    EXPECT_EQ(registered(f)->outcome.fallbackCode, 23);
}

TEST(AlignFrame, TellsOfItsProgressAndForgetsTheCorners) {
    const ShiftedFrames f(640, 480, {4, 0, 0, -4});
    const test::Context c = registered(f);
    int calls = 0;
    const auto count = [](int32_t, int32_t, void* n) { return ++*static_cast<int*>(n); };
    // Runs the flow for frame 1 a second time on a context that already holds a result; the shift
    // must come out the same and not be added to the first.
    EXPECT_EQ(KME_Align2ImagesByOpticalFlow(nullptr, c.get(), 1, count, &calls), TOV_OK);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(nodeOf(*c, kDarkest, 1, 1), 4) << "as at the first time";
    EXPECT_EQ(KME_FreeOpticalFlowMemory(nullptr, c.get()), TOV_OK);
    EXPECT_EQ(c->alignment.track.count(), 0);
    EXPECT_EQ(CalculateDifferenceImage(nullptr, c.get(), 1, nullptr, nullptr), TOV_NO_MEMORY);
}

/// How far two mosaics are apart in the samples of one colour, on average.
double difference(const test::Mosaic& a, const test::Mosaic& b, const __tag_rect& part, int column, int row) {
    double sum = 0;
    int count = 0;
    for (int y = part.top + row; y < part.bottom; y += 2)
        for (int x = part.left + column; x < part.right; x += 2, ++count)
            sum += std::abs(a.at(x, y) - b.at(x, y));
    return sum / count;
}

TEST(MoveMosaic, BringsEveryColourToWhereTheReferenceHasIt) {
    auto exposures = test::handHeldExposures();
    const test::ManyFrames moved(1200, 900, exposures);
    // Everything but the light falls back to its default, which gives the same exposures without
    // movement: the picture that the moved frames should come to.
    for (scene::Exposure& e : exposures) e = {.light = e.light};
    const test::ManyFrames still(1200, 900, exposures);
    const std::array<test::Mosaic, 3> frames = {test::Mosaic(moved.frames[0]), test::Mosaic(moved.frames[1]),
                                                test::Mosaic(moved.frames[2])};
    const test::Context c = test::makeContext();
    ASSERT_EQ(KME_SetRawBlack(c.get(), 64), TOV_OK);
    const __tag_PXFR_OFFSCREEN images[] = {frames[0].image, frames[1].image, frames[2].image};
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), images, 3, nullptr), TOV_OK);
    ASSERT_EQ(c->outcome.fallbackCode, 0);
    EXPECT_GT(c->extent.cropBox.left, 0);
    EXPECT_LT(c->extent.cropBox.right, 1200);
    EXPECT_EQ(frames[0].pixels, test::Mosaic(moved.frames[0]).pixels);
    for (size_t k : {1u, 2u}) {
        // The images point at the pixels of the mosaics, which have been moved by now, so the
        // state before has to be built anew.
        const test::Mosaic before(moved.frames[k]), wanted(still.frames[k]);
        for (const auto& [column, row] : {std::pair{0, 0}, {1, 0}, {0, 1}, {1, 1}})
            EXPECT_LT(difference(frames[k], wanted, c->extent.cropBox, column, row),
                      0.5 * difference(before, wanted, c->extent.cropBox, column, row))
                << k << ' ' << column << ' ' << row;
    }
}

TEST(MoveMosaic, LeavesFramesThatCantBeMerged) {
    const test::ManyFrames f(640, 480, {{}, {.light = 0.25, .dx = 7}, {.light = 4, .dx = 40}});
    const std::array<test::Mosaic, 3> frames = {test::Mosaic(f.frames[0]), test::Mosaic(f.frames[1]),
                                                test::Mosaic(f.frames[2])};
    const test::Context c = test::makeContext();
    const __tag_PXFR_OFFSCREEN images[] = {frames[0].image, frames[1].image, frames[2].image};
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), images, 3, nullptr), TOV_OK);
    // The call itself returned TOV_OK; that the frames can't be merged shows only in the fallback
    // code. Frame 1 stays untouched although it is seven pixels off.
    EXPECT_EQ(c->outcome.fallbackCode, 5);
    EXPECT_EQ(frames[1].pixels, test::Mosaic(f.frames[1]).pixels);
}

TEST(MoveMosaic, SaysWhenMemoryRunsOut) {
    const test::ManyFrames f(640, 480, {{}, {.light = 0.5}});
    const std::array<test::Mosaic, 2> frames = {test::Mosaic(f.frames[0]), test::Mosaic(f.frames[1])};
    const test::Context c = test::makeContext();
    const __tag_PXFR_OFFSCREEN images[] = {frames[0].image, frames[1].image};
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), images, 2, nullptr), TOV_OK);
    EXPECT_EQ(test::failEachAllocation([&] {
                  // Input frames and flow ranges are indexed by frame, motions by role, so the
                  // role has to be translated first.
                  const auto frame = static_cast<size_t>(c->frameOf(kDarkest));
                  return moveMosaic(c->pool, c->frames.inputFrames[frame], c->alignment.motions[kDarkest],
                                    c->alignment.flowRanges[frame], c->extent.cropBox);
              }),
              1);
}

TEST(FlowOffsets, FollowASmoothField) {
    const ShiftedFrames f(2560, 1920, {0, 0, 0, 0});
    const test::Context c = registered(f);
    constexpr int kCols = 4, kRows = 3;  // samples of the reduced frame, 320 x 240, every 128 pixels
    const auto set = [&](double base, double perColumn) {
        for (int i = 0; i < kCols * kRows; ++i) {
            // Flow is in reduced pixels and shifts in full ones, eight times as many: 1.25 becomes
            // 10 and -0.5 becomes -4.
            c->align.coarseFlow[0][i] = static_cast<float>(base + perColumn * (i % kCols));
            c->align.coarseFlow[1][i] = -0.5F;
        }
    };
    set(1.25, 0);
    ASSERT_EQ(CalculateDifferenceImage(nullptr, c.get(), 1, nullptr, nullptr), TOV_OK);
    ASSERT_EQ(c->shifts.localGridCols, 12);
    for (int32_t dx : c->shifts.localDxGrids[kDarkest]) ASSERT_EQ(dx, 10);
    for (int32_t dy : c->shifts.localDyGrids[kDarkest]) ASSERT_EQ(dy, -4);
    set(0, 4);  // 32 pixels for 1024
    // Stops at progress 20 and expects the callback's 6 back unchanged. The offsets checked below
    // must have been written by then.
    const auto stop = [](int32_t value, int32_t, void*) { return value == 20 ? 6 : 0; };
    EXPECT_EQ(CalculateDifferenceImage(nullptr, c.get(), 2, stop, nullptr), 6);
    // Nodes are 256 pixels apart with the first at -128, so the 2560 columns need 10 + 2 = 12. At
    // 32 pixels for 1024 the shift grows by 8 a node: column 2 lies at 384 and gets 12, column 9
    // at 2176 and gets 68.
    for (int row : {0, 4, 8})
        for (int col = 2; col < 10; ++col)
            EXPECT_NEAR(nodeOf(*c, kBrightest, col, row), 8 * (col - 0.5), 2.5);
    test::failEachAllocation([&] { return CalculateDifferenceImage(nullptr, c.get(), 1, nullptr, nullptr); });
}

}  // namespace
}  // namespace tov
