/*
 * Runs three forms of the disparity refinement on painted scenes in which small map values are
 * near and 0 is a hole. The lite form gets a solver built from the picture, and the inline form is
 * tried with and without straightening the subject's outline. The last test runs all forms again
 * with one allocation after another failing. Refinement works in place, so each run gets its own
 * copy of the map.
 */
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

// Right and bottom are exclusive. Columns are used as byte offsets, so this suits images with one
// byte per pixel.
void paint(ImageMat& m, __tag_rect r, uint8_t value) {
    for (int y = r.top; y < r.bottom; ++y) std::fill(m.row(y) + r.left, m.row(y) + r.right, value);
}

TEST(DisparityRefineVariants, LayHolesAndEdgesOntoThePicture) {
    // A near surface up to column 100, whose edge the matcher saw 4 pixels too late, beside a hole.
    ImageMat luma = filled(160, 200, kU8, 60), chroma = filled(160, 200, kU8C2, 128);
    ImageMat map = filled(160, 200, kU8, 40), weights = filled(160, 200, kS32, 16384);
    paint(luma, {100, 0, 200, 160}, 200);
    paint(map, {104, 0, 200, 160}, 180);
    // Around the edge the map counts for almost nothing, 1 against 16384, so the picture's edge at
    // column 100 can decide there.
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
    // Row 20 crosses the edge only; row 70 also runs through the hole, which must be filled from
    // the far side.
    for (const int y : {20, 70}) {
        EXPECT_LT(map.row(y)[97], 60) << y;
        EXPECT_GT(map.row(y)[103], 150) << y;
        EXPECT_GT(map.row(y)[115], 150) << y;
    }
    EXPECT_EQ(runDisparityBilateralRefineLite(nullptr, nullptr, weights.plane<uint32_t>(), map),
              Status::invalid);
}

TEST(DisparityRefineVariants, StraightenTheOutlineInTheMiddle) {
    // A near board with a frayed left edge, and another near thing at the picture's edge.
    ImageMat map = filled(240, 320, kU8, 200), texture = filled(240, 320, kU8, 10);
    paint(map, {120, 20, 200, 240}, 60);
    // The notches are three columns deep and nine rows high. The one from row 78 to 86 contains
    // the pixel at row 82, column 121, that is checked below.
    for (int y = 30; y < 240; y += 24) paint(map, {120, y, 123, y + 9}, 200);
    paint(map, {0, 100, 30, 140}, 60);
    paint(map, {30, 110, 33, 119}, 60);
    DisparityRefineInput in;
    in.texture = texture.plane();
    // Changes the shared input, so the flag holds for this run only. Neither solver nor weights
    // are set here.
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
    // Row 114, column 31 lies in the bump on the other thing, which must look the same with and
    // without the flag.
    EXPECT_EQ(straight.row(114)[31], plain.row(114)[31]) << "not the subject";
}

/// A person whose depth was measured with specks. None of the forms needs all that it allocates.
TEST(DisparityRefineVariants, GoOnWithoutMemoryForCorrections) {
    constexpr int kWidth = 320, kHeight = 240;
    ImageMat luma = filled(kHeight, kWidth, kU8, 80), chroma = filled(kHeight / 2, kWidth / 2, kU8C2, 128);
    ImageMat map = filled(kHeight, kWidth, kU8, 200), weights = filled(kHeight, kWidth, kS32, 4000);
    ImageMat subject = filled(kHeight, kWidth, kU8, 3), texture = filled(kHeight, kWidth, kU8, 9);
    for (const __tag_rect& part : {__tag_rect{130, 50, 190, 120}, {100, 120, 220, kHeight}}) {
        paint(luma, part, 180);
        paint(map, part, 70);
        paint(subject, part, 240);
    }
    // 7919 has no factor in common with the 76800 pixels, so the 900 specks fall on different
    // ones.
    for (int i = 0; i < 900; ++i) map.data[i * 7919 % (kWidth * kHeight)] = static_cast<uint8_t>(i * 37);
    const std::unique_ptr<BilateralSolver, void (*)(BilateralSolver*)> solver(
        createBilateralSolver(nullptr, std::as_const(luma).plane(), std::as_const(chroma).plane<ChromaPair>(),
                              {24, 6, 4}, 16),
        destroyBilateralSolver);
    ASSERT_TRUE(solver);

    const Face face{{135, 60, 185, 115}, Head::up};
    __tag_rect extra{100, 130, 150, 180};
    DisparityRefineInput in;
    in.solver = solver.get();
    in.weights = weights.plane<uint32_t>();
    in.texture = texture.plane();
    in.faces = {&face, 1};
    in.extras = {&extra, nullptr, 1};
    in.rawSegMask = in.segMask = subject;
    // Brings the lite form to the signature of the others. The plus sign below turns it into a
    // plain function pointer, as the list needs elements of one type.
    const auto lite = [](QcvParallelPool* pool, const DisparityRefineInput& i, ImageMat& m) {
        return runDisparityBilateralRefineLite(pool, i.solver, i.weights, m);
    };
    using Refine = Status (*)(QcvParallelPool*, const DisparityRefineInput&, ImageMat&);
    for (const Refine refine : {runDisparityBilateralRefine, runDisparityBilateralRefineInline, +lite}) {
        ImageMat usual;
        ASSERT_EQ(matCopyTo(map, usual), Status::ok);
        ASSERT_EQ(refine(nullptr, in, usual), Status::ok);
        int finished = 0, ended = 0;
        // Fails the first allocation, then the second and so on, until a run ends before reaching
        // the n-th.
        for (int n = 1;; ++n) {
            ImageMat refined;
            ASSERT_EQ(matCopyTo(map, refined), Status::ok);
            // Created after the copy, so that the copy's own allocation is not counted.
            const test::FailAllocation fail(n);
            const Status status = refine(nullptr, in, refined);
            if (!fail.happened()) break;
            // A run may give up with noMemory or finish without some correction, and each kind has
            // to occur at least once.
            if (status != Status::ok) {
                EXPECT_EQ(status, Status::noMemory);
                ++ended;
                continue;
            }
            ++finished;
            int off = 0;
            // A finished run may differ by more than 8 from the usual result in fewer than 153
            // pixels.
            for (int i = 0; i < kWidth * kHeight; ++i) off += std::abs(refined.data[i] - usual.data[i]) > 8;
            EXPECT_LT(off, kWidth * kHeight / 500) << "allocation " << n;
        }
        EXPECT_GT(finished, 0);
        EXPECT_GT(ended, 0);
    }
}

}  // namespace
}  // namespace tov
