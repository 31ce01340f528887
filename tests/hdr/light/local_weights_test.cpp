/*
 * Runs the alignment steps on three shifted exposures of one scene and looks at the weights they
 * leave for each cell. The steps hand their results on through the context: stage 1 comes first,
 * then the two parts of stage 2, which may run side by side, and last the step that turns the
 * findings into weights. weigh() makes this whole run. The fixture supplies the frames, can paint
 * a foreign object into one of them and reads the weights at a point of the reference.
 */
#include "hdr/light/local_weights.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/fail.h"
#include "support/hdr/shifted_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

using test::ShiftedFrames;

/// All steps, as the merge would see them.
int32_t weigh(KmeExpContext* c, const ShiftedFrames& f) {
    const auto* const frames = f.frames.data();
    int32_t s = KME_AlignHighDynamicRangeImage_Stage1(nullptr, c, frames, 0, 3, 0, 0, 0, nullptr, nullptr);
    // A failed step ends the run with its status, since the later steps build on what the earlier
    // ones left in the context.
    for (const auto stage :
         {KME_AlignHighDynamicRangeImage_Stage2_1, KME_AlignHighDynamicRangeImage_Stage2_2})
        if (s == TOV_OK) s = stage(nullptr, c, frames, 0, 3, 0, 0, 0, nullptr, nullptr);
    return s != TOV_OK
               ? s
               : KME_AlignmentByRef_Local_Post(nullptr, c, frames, 3, &c->alignment.alignOffsets[kDarkest].dx,
                                               nullptr, nullptr);
}

/// A landscape with a part in the sun and one in the shade.
test::Texture landscape() {
    // The rectangles are left, top, right and bottom in pixels. kSun and kShade lie well inside
    // them and kMidtone outside both, so the three points must move along if these change.
    test::Texture texture;
    texture.sun = {700, 200, 1050, 600};
    texture.shade = {150, 250, 550, 700};
    return texture;
}

class LocalWeights : public ::testing::Test {
  protected:
    static constexpr int kWidth = 1200;
    static constexpr __tag_point kSun{880, 430}, kShade{350, 480}, kMidtone{620, 850};

    /// Something striped in a frame, around a point of the reference.
    void put(HdrRole role, __tag_point at) {
        // The same shifts as frames_ is built with, and they have to stay the same, or the object
        // would land beside its point.
        const std::array<int, 3> dx = {0, 14, -22}, dy = {0, -6, 8};
        // A pixel of the reference is found in another frame at its position minus the shift: kSun
        // lies at (866, 436) in the darkest frame. There is no check of the bounds, so a point
        // needs 64 pixels plus the shift to the edges.
        for (int y = at.y - 64; y < at.y + 64; ++y)
            for (int x = at.x - 64; x < at.x + 64; ++x)
                frames_.pixels[role][static_cast<size_t>((y - dy[role]) * kWidth + x - dx[role])] =
                    x / 8 % 2 ? 90 : 20;
    }
    /// Of the reference, the darkest and the brightest frame.
    std::array<int, 3> weightsAt(__tag_point at) const {
        std::array<int, 3> w;
        // Cells are 32 pixels wide and high, and the grid has a margin of one cell. kSun, at (880,
        // 430), is thus in column 27 + 1 and row 13 + 1.
        for (size_t role = 0; role < 3; ++role)
            w[role] =
                c_->cells
                    .weightGrids[role][int64_t{at.y / 32 + 1} * c_->blocks.frameGridCols + at.x / 32 + 1];
        return w;
    }

    ShiftedFrames frames_{kWidth, 900, {14, -6, -22, 8}, {1, 0.35, 3}, landscape()};
    test::Context c_ = test::makeContext();
};

TEST_F(LocalWeights, EachCellComesFromTheFrameThatShowsItBest) {
    ASSERT_EQ(weigh(c_.get(), frames_), TOV_OK);
    EXPECT_GT(weightsAt(kSun)[kDarkest], 200);
    EXPECT_LT(weightsAt(kSun)[kBrightest], 10);
    EXPECT_GT(weightsAt(kShade)[kBrightest], 200);
    EXPECT_LT(weightsAt(kShade)[kDarkest], 10);
    EXPECT_GT(weightsAt(kMidtone)[kReference], 200);
    // Holds for the margin too: whatever the frames show, the three weights of a cell share out
    // exactly 256.
    for (int64_t i = 0; i < c_->blocks.gridCells(); ++i)
        ASSERT_EQ(c_->cells.weightGrids[0][i] + c_->cells.weightGrids[1][i] + c_->cells.weightGrids[2][i],
                  256)
            << i;
    EXPECT_EQ(c_->outcome.fallbackCode, 0);
}

TEST_F(LocalWeights, AFrameWithSomethingElseInItIsLeftOut) {
    put(kDarkest, kSun);
    put(kBrightest, kShade);
    ASSERT_EQ(weigh(c_.get(), frames_), TOV_OK);
    // The sun would go to the darkest frame and the shade to the brightest, but these are the
    // frames with the stripes. The reference has to take both places although it shows them less
    // well.
    for (const __tag_point at : {kSun, kShade}) {
        const auto w = weightsAt(at);
        EXPECT_GT(w[kReference], 200);
        EXPECT_LT(w[kDarkest] + w[kBrightest], 30);
    }
    EXPECT_EQ(c_->outcome.fallbackCode, 0);
}

/// Of frames that can't be merged it is the reference, of a scene in the shade the brightest one.
TEST_F(LocalWeights, OneFrameMayBeShownAlone) {
    const auto* const frames = frames_.frames.data();
    for (const HdrRole shown : {kReference, kBrightest}) {
        // A full run in each round, because the fallback code set for the first one must be gone
        // before the second. Otherwise the reference would be shown again.
        ASSERT_EQ(weigh(c_.get(), frames_), TOV_OK);
        if (shown == kReference) c_->outcome.fallbackCode = kCantMerge;
        if (shown == kBrightest) c_->align.scene.shadowPoint = 16;
        // Repeats just the last step, so the changed field is the one difference from the run
        // before. It reads the decision from the context.
        ASSERT_EQ(KME_AlignmentByRef_Local_Post(nullptr, c_.get(), frames, 3,
                                                &c_->alignment.alignOffsets[kDarkest].dx, nullptr, nullptr),
                  TOV_OK);
        for (const __tag_point at : {kSun, kShade, kMidtone})
            for (const HdrRole role : {kReference, kDarkest, kBrightest})
                EXPECT_EQ(weightsAt(at)[role] > 0, role == shown) << at.x << ", " << role;
    }
}

TEST_F(LocalWeights, HalvesAreWeighedSideBySide) {
    ASSERT_EQ(weigh(c_.get(), frames_), TOV_OK);
    const test::Context other = test::makeContext();
    const auto* const frames = frames_.frames.data();
    ASSERT_EQ(
        KME_AlignHighDynamicRangeImage_Stage1(nullptr, other.get(), frames, 0, 3, 0, 0, 0, nullptr, nullptr),
        TOV_OK);
    // Both halves work on the same context at the same time. The result is compared with c_, where
    // they ran one after the other, so a cell that depended on their order would show.
    std::thread upper([&] {
        EXPECT_EQ(KME_AlignHighDynamicRangeImage_Stage2_1(nullptr, other.get(), frames, 0, 3, 0, 0, 0,
                                                          nullptr, nullptr),
                  TOV_OK);
    });
    EXPECT_EQ(KME_AlignHighDynamicRangeImage_Stage2_2(nullptr, other.get(), frames, 0, 3, 0, 0, 0, nullptr,
                                                      nullptr),
              TOV_OK);
    // The last step needs both halves finished, so it must not start before this.
    upper.join();
    ASSERT_EQ(KME_AlignmentByRef_Local_Post(nullptr, other.get(), frames, 3,
                                            &other->alignment.alignOffsets[kDarkest].dx, nullptr, nullptr),
              TOV_OK);
    for (size_t role = 0; role < 3; ++role) {
        const auto &a = c_->cells.weightGrids[role], &b = other->cells.weightGrids[role];
        EXPECT_TRUE(std::equal(a.begin(), a.end(), b.begin(), b.end())) << role;
    }
}

TEST_F(LocalWeights, NothingIsKeptFromASetOfAnotherSize) {
    const ShiftedFrames small(640, 500, {2, 4, 0, -6}, {1.6, 0.5, 3});
    // The used context has done a larger set before, the fresh one hasn't. Equal grids mean that
    // neither sizes nor values were left over. The comparison takes both ends, so a difference in
    // length fails too.
    const test::Context used = test::makeContext(), fresh = test::makeContext();
    ASSERT_EQ(weigh(used.get(), frames_), TOV_OK);
    ASSERT_EQ(weigh(used.get(), small), TOV_OK);
    ASSERT_EQ(weigh(fresh.get(), small), TOV_OK);
    for (size_t role = 0; role < 3; ++role) {
        const auto &a = used->cells.weightGrids[role], &b = fresh->cells.weightGrids[role];
        EXPECT_TRUE(std::equal(a.begin(), a.end(), b.begin(), b.end())) << role;
    }
    // The reference is what the others are shifted against, so the local shifts of the darkest and
    // the brightest frame are compared.
    for (size_t role : {1u, 2u}) {
        const auto &a = used->shifts.localDxGrids[role], &b = fresh->shifts.localDxGrids[role];
        EXPECT_TRUE(std::equal(a.begin(), a.end(), b.begin(), b.end())) << role;
    }
}

TEST(LocalSteps, NeedWhatComesBeforeThem) {
    const ShiftedFrames f(320, 256, {2, 0, 0, 2}, {1.6, 0.5, 3});
    const test::Context c = test::makeContext();
    const std::array<int32_t, 4> shifts{};
    const auto local = [&](auto step, int count = 3) {
        return step(nullptr, c.get(), f.frames.data(), count, shifts.data(), nullptr, nullptr);
    };
    // Nothing has made room for the search yet, which is reported as missing memory. With two
    // frames the same call succeeds without that room.
    EXPECT_EQ(local(KME_AlignmentByRef_Local1), TOV_NO_MEMORY);
    EXPECT_EQ(local(KME_AlignmentByRef_Local1, 2), TOV_OK);
    ASSERT_EQ(weigh(c.get(), f), TOV_OK);
    EXPECT_EQ(local(KME_AlignmentByRef_Local2), TOV_NO_MEMORY) << "their room is given back at the end";
    test::failEachAllocation([&](auto fromHere) {
        // A new context for each attempt, so what a failed run leaves behind can't help or harm
        // the next one.
        const test::Context fresh = test::makeContext();
        fromHere();
        return weigh(fresh.get(), f);
    });
}

TEST(AdjustImages, OpensTheGridsWithoutTheSearch) {
    const ShiftedFrames f(320, 256, {2, 0, 0, 2});
    const test::Context c = test::makeContext();
    // This step has to come first. The grids are then opened without stage 1 or 2, so their sizes
    // are known but the weights are still 0.
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    ASSERT_EQ(KME_AdjustImages(nullptr, c.get()), TOV_OK);
    EXPECT_EQ(c->shifts.localGridCols, 4);
    EXPECT_EQ(c->shifts.localGridRows, 3);
    ASSERT_TRUE(c->cells.weightGrids[2]);
    EXPECT_EQ(c->cells.weightGrids[0][20], 0);
    EXPECT_GT(c->corrections.lumaDeltaRefGrid[20], c->corrections.lumaDeltaGrid[20])
        << "the darkest frame is darker";
}

}  // namespace
}  // namespace tov
