// Heads of detectors: boxes laid in advance, what was found in them, proposals, pooled regions.
#include "qcnn/kernels/detection.h"

#include <cmath>

#include "support/fail.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

// Both bounds are inclusive, hence 0 and 6 for seven scores. Each box is filled with its own
// label, so the later loop finds any box that didn't move along with its label.
TEST(Detection, SortIsFallingAndSwapsEqualScores) {
    Floats boxes(28), scores{1, 5, 3, 5, 2, 9, 0};
    std::vector<int32_t> labels{0, 1, 2, 3, 4, 5, 6};
    for (size_t i = 0; i < 28; ++i) boxes[i] = static_cast<float>(i / 4);
    qcSortByScore(boxes.data(), labels.data(), scores.data(), 0, 6);
    EXPECT_EQ(scores, Floats({9, 5, 5, 3, 2, 1, 0}));
    EXPECT_EQ(labels[0], 5);
    for (size_t i = 0; i < 28; ++i) EXPECT_EQ(boxes[i], static_cast<float>(labels[i / 4]));

    // Pins the order of ties: three equal scores come out reversed, so a stable sort would fail
    // here.
    Floats equal{7, 7, 7}, three{0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2};
    qcSortAnchorsByScore(three.data(), equal.data(), 0, 2);
    EXPECT_EQ(three, Floats({2, 2, 2, 2, 1, 1, 1, 1, 0, 0, 0, 0}));
}

// With -123 for image size and step, both are taken from the maps: an image of 300 x 200 over 3 x
// 2 cells gives steps of 100. The offset 0.5 puts the boxes on the middle of a cell, so cell 1 is
// centred at 1.5 * 100 = 150.
QCNNPRIORBOXPARAM priors() {
    QCNNPRIORBOXPARAM p = {};
    for (int i = 0; i < 4; ++i) p.fVariance[i] = static_cast<float>(i + 1);
    p.iPriorImgWth = p.iPriorImgHgt = -123;
    p.fStepWth = p.fStepHgt = -123;
    p.fOffset = 0.5f;
    return p;
}

TEST(Detection, PriorsOfEachCellAndTheirVariances) {
    Map features(1, 2, 3), image(3, 200, 300), out(2, 1, 6 * 5 * 4);
    Vector minSizes{30}, maxSizes{120}, ratios{4};
    QCNNPRIORBOXPARAM p = priors();
    p.iFlip = 1;
    // Two planes, the first for boxes and the second for variances, each with 6 cells * 4 boxes *
    // 4 numbers. The four boxes are the small square, the one of side sqrt(30 * 120) = 60, the
    // ratio 4 and, because of the flip, its inverse.
    Map four(2, 1, 6 * 4 * 4);
    ASSERT_EQ(qcPriorBox_c_Sgl(features, image, &p, minSizes, maxSizes, ratios, four), 0u);
    // Cell (1, 1) has its middle at (150, 150); sides 30, 60, 60 x 15 and 15 x 60.
    const float* const box = four->pfImgData + 4 * 4 * 4;
    // Half widths and half heights. The pointer above skips four cells of 16 numbers, because cell
    // (1, 1) has index 1 * 3 + 1 = 4.
    const float halves[4][2] = {{15, 15}, {30, 30}, {30, 7.5f}, {7.5f, 30}};
    for (int i = 0; i < 4; ++i) {
        EXPECT_NEAR(box[4 * i], (150 - halves[i][0]) / 300, 1e-6f);
        EXPECT_NEAR(box[4 * i + 1], (150 - halves[i][1]) / 200, 1e-6f);
        EXPECT_NEAR(box[4 * i + 2], (150 + halves[i][0]) / 300, 1e-6f);
        EXPECT_NEAR(box[4 * i + 3], (150 + halves[i][1]) / 200, 1e-6f);
    }
    // The variance plane begins 96 floats in and repeats the four variances for each box.
    for (int i = 0; i < 6 * 4 * 4; ++i)
        EXPECT_EQ(four->pfImgData[6 * 4 * 4 + i], static_cast<float>(i % 4 + 1));

    // A side of 250 around the first cell's middle at 50 would start at (50 - 125) / 300 = -0.25,
    // which clipping raises to 0.
    Vector large{250};
    p.iClip = 1;
    ASSERT_EQ(qcPriorBox_c_Sgl(features, image, &p, large, large, ratios, four), 0u);
    EXPECT_EQ(four->pfImgData[0], 0);
    // Room for too few boxes, or for one row only.
    Map small(2, 1, 6 * 3 * 4), row(1, 1, 6 * 4 * 4);
    EXPECT_EQ(qcPriorBox_c_Sgl(features, image, &p, minSizes, maxSizes, ratios, small), 788u);
    EXPECT_EQ(qcPriorBox_c_Sgl(features, image, &p, minSizes, maxSizes, ratios, row), 788u);
    EXPECT_EQ(qcPriorBox_c_Sgl(features, image, &p, minSizes, Vector{1, 2}, ratios, out), 788u);
    EXPECT_EQ(qcPriorBox_c_Sgl(features, nullptr, &p, minSizes, maxSizes, ratios, out), 786u);
}

TEST(Detection, BestBoxOfEachClassStays) {
    // Priors 0 and 1 overlap by 0.8, prior 2 lies apart. Class 0 is the background.
    Floats boxes{0.1f, 0.1f, 0.5f, 0.5f, 0.1f, 0.1f, 0.5f, 0.42f, 0.6f, 0.6f, 0.9f, 0.9f,
                 1,    1,    1,    1,    1,    1,    1,    1,     1,    1,    1,    1};
    // Three scores for each prior, one per class. Class 1 keeps prior 1 with 0.8, which removes
    // prior 0 with 0.6 because they overlap by more than 0.5; prior 2 with 0.2 is below the
    // confidence threshold. Class 2 keeps only prior 2.
    Floats deltas(12, 0), confidences{0.9f, 0.6f, 0.1f, 0.9f, 0.8f, 0.1f, 0.9f, 0.2f, 0.7f}, rows(18, -1);
    deltas[8] = 0.5f;  // half a width to the right
    QCNNDETECTIONOUTPUTPARAM p = {};
    p.iNumClasses = 3;
    p.iNmsTopK = 10;
    p.iKeepTopK = 10;
    p.fNmsThreshold = p.fConfidenceThreshold = 0.5f;
    // The last matrix has the same buffer as the full output but declares a single row, so that a
    // write past its end can be seen in the next row.
    const QCNNMAT confidence{1, 9, confidences.data()}, places{1, 12, deltas.data()},
        prior{2, 12, boxes.data()}, out{3, 6, rows.data()}, one{1, 6, rows.data()};
    // Rows are class, score and corners. Prior 2 is 0.3 wide and moves by 0.5 * 0.3 = 0.15, to
    // 0.75 and 1.05; the corner beyond 1 is kept. The unused third row stays as it was.
    ASSERT_EQ(qcDetectionOutput_c_Sgl(&confidence, &places, &prior, &p, &out), 0u);
    test::expectNear(
        rows, {1, 0.8f, 0.1f, 0.1f, 0.5f, 0.42f, 2, 0.7f, 0.75f, 0.6f, 1.05f, 0.9f, -1, -1, -1, -1, -1, -1},
        1e-6f);
    std::fill(rows.begin(), rows.end(), -1.0f);
    ASSERT_EQ(qcDetectionOutput_c_Sgl(&confidence, &places, &prior, &p, &one), 0u);
    EXPECT_EQ(rows[6], -1) << "behind the output's end";

    const Floats before = rows;
    // Fails each allocation in turn, and rows must not change until a run succeeds and writes
    // them.
    for (int n = 1;; ++n) {
        const test::FailAllocation fail(n);
        const uint32_t word = qcDetectionOutput_c_Sgl(&confidence, &places, &prior, &p, &out);
        if (!fail.happened()) break;
        EXPECT_EQ(word, 835u);
        EXPECT_EQ(rows, before);
    }
    // Without boxes there is nothing to do for any number of classes.
    const QCNNMAT none{2, 3, boxes.data()};
    const Floats found = rows;
    p.iNumClasses = INT32_MAX;
    EXPECT_EQ(qcDetectionOutput_c_Sgl(&confidence, &places, &none, &p, &out), 0u);
    EXPECT_EQ(rows, found);
    p.fNmsThreshold = 1;
    EXPECT_EQ(qcDetectionOutput_c_Sgl(&confidence, &places, &prior, &p, &out), 835u);
    EXPECT_EQ(qcDetectionOutput_c_Sgl(&confidence, &places, nullptr, &p, &out), 834u);
}

TEST(Proposal, AnchorsHaveRoundedSides) {
    const float ratios[] = {1, 2}, scale = 1;
    Floats anchors(8);
    // Ratio 2 keeps the area of 256 roughly: the width is sqrt(256 / 2) = 11.3, rounded to 11, and
    // the height is twice the rounded width, 22. Around the middle at 8 this gives 2.5 to 13.5 and
    // -3 to 19.
    ASSERT_EQ(qcGenerateAnchors(16, 2, ratios, 1, &scale, anchors.data()), 0u);
    EXPECT_EQ(anchors, Floats({0, 0, 16, 16, 2.5f, -3, 13.5f, 19}));
}

TEST(Proposal, BestBoxesInsideTheImage) {
    // One anchor of 16 x 16 on a row of four cells, 8 pixels apart: neighbours overlap by a third.
    Map scores(2, 1, 4, {0, 0, 0, 0, 0.5f, 0.9f, 0.8f, 0.7f}), deltas(4, 1, 4), about(1, 1, 3, {100, 30, 1}),
        out(1, 5, 4);
    // Without deltas the proposals are the anchors themselves, moved by 8 pixels per cell and cut
    // to the image.
    std::fill_n(deltas->pfImgData, deltas.floats().size(), 0.0f);
    float one = 1;
    QCNNPROPOSALPARAM p = {};
    p.iFeatStride = 8;
    p.iBaseSize = 16;
    p.iPostNmsTopN = 5;
    p.iMinSize = 10;
    p.fProposalParam = 0.3f;
    p.iRatioNum = p.iScaleNum = 1;
    p.pfRatios = p.pfScales = &one;
    ASSERT_EQ(qcProposal_c(scores, deltas, about, &p, out), 0u);
    // The last cell's box is cut to 24..29, too narrow. The third one covers the second too much.
    EXPECT_EQ(out->iImgHgt, 1);
    EXPECT_EQ(Floats(out->pfImgData, out->pfImgData + 8), Floats({8, 0, 24, 16, 0, 0, 0, 0}));

    // With a limit of 0.9 the overlap removes nothing, and only the two best scores, 0.9 and 0.8,
    // enter. The previous call left the output's height at 1, yet this one sets it to 2: the
    // height on entry does not limit the count.
    p.fProposalParam = 0.9f;
    p.iPreNmsTopN = 2;
    ASSERT_EQ(qcProposal_c(scores, deltas, about, &p, out), 0u);
    EXPECT_EQ(out->iImgHgt, 2);
    EXPECT_EQ(Floats(out->pfImgData, out->pfImgData + 8), Floats({8, 0, 24, 16, 16, 0, 29, 16}));
    // The scores need two channels for the one anchor, and the deltas have four.
    EXPECT_EQ(qcProposal_c(deltas, deltas, about, &p, out), 884u);
    EXPECT_EQ(qcProposal_c(scores, nullptr, about, &p, out), 882u);
    const test::FailAllocation fail(3);
    EXPECT_EQ(qcProposal_c(scores, deltas, about, &p, out), 883u);
}

TEST(RegionPooling, PartsOfTheLastRegion) {
    Map in(1, 4, 4, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}), out(1, 2, 2);
    // The output has room for one region, and it is the last row that gets pooled. Scaled by 0.5,
    // its corners 0, 2, 6, 6 become 0, 1, 3, 3 on the map.
    Map regions(1, 3, 4, {9, 9, 9, 9, 1, 1, 1, 1, 0, 2, 6, 6});
    const QCNNROIPOOLHEAD most{0, 0.5f}, average{1, 0.5f};
    ASSERT_EQ(qcRoiPooling_c_Sgl(in, regions, most, out), 0u);
    // Columns 0..3 and rows 1..3 of the map, in halves that share the middle row.
    EXPECT_EQ(out.values(), Floats({9, 11, 13, 15}));
    // The first part covers rows 1 and 2 and columns 0 and 1, so its mean is (4 + 5 + 8 + 9) / 4 =
    // 6.5, where the maximum was 9.
    ASSERT_EQ(qcRoiPooling_c_Sgl(in, regions, average, out), 0u);
    EXPECT_EQ(out.values(), Floats({6.5f, 8.5f, 10.5f, 12.5f}));
    // Now the first region is also the last. Its corners at 9 scale to 4.5, beyond a map of 4 x 4,
    // and the output becomes zero instead of keeping old values.
    regions->iImgHgt = 1;
    ASSERT_EQ(qcRoiPooling_c_Sgl(in, regions, most, out), 0u);
    EXPECT_EQ(out.values(), Floats(4, 0)) << "outside";
    for (const int none : {0, -1}) {
        regions->iImgHgt = none;
        EXPECT_EQ(qcRoiPooling_c_Sgl(in, regions, most, out), 884u) << none;
    }
}

}  // namespace
}  // namespace tov
