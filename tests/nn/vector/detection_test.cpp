/*
 * Tests two operators of box detectors: one that proposes prior boxes for each place of a feature
 * map, and one that turns offsets, scores and priors into a short list of detections. priorNet()
 * and detectionNet() prepare valid nets, which the tests then run as they are or spoil in one
 * respect. The sorting and the suppression of overlapping boxes are also called directly.
 */
#include "nn/vector/detection.h"

#include <cmath>

#include "judge.h"

namespace tov::nn {
namespace {

using test::OneOperator;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatNear;
using testing::Pointwise;
using Floats = std::vector<float>;

constexpr uint32_t kPriors = 378, kDetect = 379;

// A map of one place on an image of 300 x 300. The output is left out, so each test must add its
// own before running.
OneOperator<PriorboxOp> priorNet() {
    OneOperator<PriorboxOp> net;
    PriorboxOp& op = net.op;
    op.min_sizes[0] = 60, op.min_size_count = 1;
    op.max_sizes[0] = 120, op.max_size_count = 1;
    op.aspect_ratios[0] = 4, op.aspect_ratios[1] = 1, op.aspect_ratio_count = 2;
    op.variance[0] = 0.1f, op.variance_count = 1;
    op.num_priors = 3;
    net.input<float>({1, 8, 1, 1}, Floats(8));
    net.input<float>({1, 3, 300, 300}, Floats(270000));
    return net;
}

TEST(VectorPriors, ProposeSquaresAndStretchedBoxes) {
    auto net = priorNet();
    net.output<float>({2, 2, 12, 1});
    ASSERT_EQ(net.run(kPriors), NetStatus::ok);
    // These are half sides as parts of the image. The second square has side sqrt(60 * 120), and
    // halving and dividing by 300 gives the 600. A ratio of 4 doubles the width of 60 and halves
    // the height: 120 / 600 = 0.2 and 30 / 600 = 0.05. The ratio of 1 adds no box, as the first
    // square has it already.
    const float square = std::sqrt(7200.0f) / 600, wide = 0.2f, high = 0.05f;
    Floats expected;
    for (const auto& [w, h] : {std::pair(0.1f, 0.1f), std::pair(square, square), std::pair(wide, high)}) {
        for (const float v : {0.5f - w, 0.5f - h, 0.5f + w, 0.5f + h}) expected.push_back(v);
    }
    expected.insert(expected.end(), 12, 0.1f);
    expected.insert(expected.end(), expected.begin(), expected.begin() + 24);
    EXPECT_THAT(net.result<float>(), Pointwise(FloatNear(1e-6f), expected));
}

TEST(VectorPriors, RefuseOutputsOfAnotherSize) {
    auto small = priorNet(), bytes = priorNet();
    // Three boxes need 12 coordinates, so 8 are too few.
    small.output<float>({1, 2, 8, 1});
    EXPECT_EQ(small.run(kPriors), NetStatus::invalid);
    bytes.output<uint8_t>({1, 2, 12, 1});
    EXPECT_EQ(bytes.run(kPriors), NetStatus::unsupported);
}

/// Two overlapping boxes and one far off, classes 0 (background) to 2.
OneOperator<DetectionOutputOp> detectionNet(int keep) {
    OneOperator<DetectionOutputOp> net;
    DetectionOutputOp& op = net.op;
    op.num_classes = 3;
    op.nms_threshold = 0.5f;
    op.confidence_threshold = 0.3f;
    op.nms_top_k = 10;
    op.keep_top_k = keep;
    // Offsets of zero leave the boxes at their priors. The scores that follow are three classes
    // for each of the three boxes.
    net.input<float>({1, 12}, Floats(12));
    net.input<float>({1, 9}, {0.9f, 0.6f, 0.3f, 0.9f, 0.7f, 0.1f, 0.9f, 0.4f, 0.8f});
    Floats priors{0, 0, 0.4f, 0.4f, 0, 0, 0.4f, 0.5f, 0.6f, 0.6f, 0.9f, 0.9f};
    priors.insert(priors.end(), 12, 0.1f);
    net.input<float>({1, 2, 12, 1}, priors);
    net.output<float>({1, 1, 4, 7});
    return net;
}

TEST(VectorDetection, KeepsTheBestOfEachPlace) {
    auto net = detectionNet(10);
    ASSERT_EQ(net.run(kDetect), NetStatus::ok);
    // Rows hold image, class, score and box, best score first. In class 1 the box with 0.6 shares
    // 0.16 / 0.2 = 0.8 with the one of 0.7 and is dropped. The 0.3 in class 2 only equals the
    // confidence threshold and is left out, as is the background, and the unused fourth row is
    // zero.
    const Floats expected{0, 2, 0.8f, 0.6f, 0.6f, 0.9f, 0.9f, 0, 1, 0.7f, 0, 0, 0.4f, 0.5f,
                          0, 1, 0.4f, 0.6f, 0.6f, 0.9f, 0.9f, 0, 0, 0,    0, 0, 0,    0};
    EXPECT_THAT(net.result<float>(), Pointwise(FloatNear(1e-6f), expected));
}

TEST(VectorDetection, KeepsNothingUnlessAsked) {
    auto none = detectionNet(-1);
    ASSERT_EQ(none.run(kDetect), NetStatus::ok);
    EXPECT_THAT(none.result<float>(), Each(0));
    // Sizes are inferred from the same number.
    float out = 5;
    EXPECT_EQ(mf_TovN_DetectionOutput_C_FL(&out, 1, &out, 1, &out, 0, 1, &out, -1, 7, 1, 1, -1, 0, 0, 0,
                                           nullptr, nullptr, 0.5f, 0.5f),
              NetStatus::ok);
    EXPECT_EQ(out, 5);
}

TEST(VectorDetection, RefusesWhatDoesNotFit) {
    auto threshold = detectionNet(1), classes = detectionNet(1);
    threshold.op.nms_threshold = 1;
    EXPECT_EQ(threshold.run(kDetect), NetStatus::invalid);
    // Three boxes with 4 classes would need 12 scores, but there are 9.
    classes.op.num_classes = 4;
    EXPECT_EQ(classes.run(kDetect), NetStatus::invalid);
}

TEST(VectorDetection, SortsWithEqualScoresInAKnownOrder) {
    Floats boxes, scores{1, 3, 2, 3, 1, 3};
    std::vector<int32_t> labels{0, 1, 2, 3, 4, 5};
    for (const int32_t i : labels) boxes.insert(boxes.end(), 4, static_cast<float>(i));
    // The last argument is the last index, not a count. The sort isn't stable: labels 1, 3 and 5
    // share the score 3 and come out as 3, 1, 5.
    mf_TovN_DetectionSortByScore(boxes.data(), labels.data(), scores.data(), 0, 5);
    EXPECT_THAT(scores, ElementsAre(3, 3, 3, 2, 1, 1));
    EXPECT_THAT(labels, ElementsAre(3, 1, 5, 2, 0, 4));
    // Each box was filled with its label, so this proves that all four coordinates moved along.
    for (size_t i = 0; i < boxes.size(); ++i) EXPECT_EQ(boxes[i], labels[i / 4]);
}

TEST(VectorDetection, SuppressesOnlyBeyondTheThreshold) {
    // The second covers half of the first, the third touches it.
    const float boxes[] = {0, 0, 2, 2, 0, 0, 2, 1, 2, 0, 4, 2};
    int32_t kept[3];
    // The shared area of 2 over a union of 4 is exactly 0.5, which a threshold of 0.5 still lets
    // pass.
    EXPECT_EQ(mfNmsSortedBBoxes(boxes, 3, 0.5f, kept), 3);
    EXPECT_EQ(mfNmsSortedBBoxes(boxes, 3, 0.49f, kept), 2);
    EXPECT_EQ(kept[1], 2);
}

}  // namespace
}  // namespace tov::nn
