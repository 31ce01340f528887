/*
 * Checks the two ends of a box detector: laying out prior boxes over a feature map, and turning
 * offsets and scores into a short list of detections. The prior tests compare corner coordinates
 * as fractions of the image, with a second plane holding the variances. The detection tests share
 * a fixture that builds three priors and their offsets, leaving the scores and the number of
 * output rows to the test.
 */
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using Floats = std::vector<float>;

TEST(Priorbox, SurroundsEachCell) {
    OneOperator<PriorboxOp> net;
    net.op.offset = 0.5f;
    net.op.min_sizes[0] = 30, net.op.min_size_count = 1;
    net.op.max_sizes[0] = 120, net.op.max_size_count = 1;
    // Ratio 1 adds no box of its own here, so the three priors are the minimum size, the mixed
    // size and ratio 4.
    net.op.aspect_ratios[0] = 1, net.op.aspect_ratios[1] = 4, net.op.aspect_ratio_count = 2;
    net.op.num_priors = 3;
    net.op.clip = 1;
    const float variance[] = {0.1f, 0.2f, 0.3f, 0.4f};
    std::copy(std::begin(variance), std::end(variance), net.op.variance);
    net.op.variance_count = 4;
    net.input<float>({1, 1, 1, 2}, {0, 0});
    net.input<float>({1, 1, 100, 200}, Floats(20000));
    // Two cells with three boxes of four corners make 24 values in each of the two planes.
    net.output<float>({1, 2, 24, 1});
    ASSERT_EQ(net.run(64), NetStatus::ok);
    const Floats result = net.result<float>();
    // Cells of 100 x 100 in 200 x 100: 30 and sqrt(30 * 120) = 60 square, then 60 x 15.
    const Floats boxes{0.175f, 0.35f, 0.325f, 0.65f, 0.1f, 0.2f, 0.4f, 0.8f, 0.1f, 0.425f, 0.4f, 0.575f,
                       0.675f, 0.35f, 0.825f, 0.65f, 0.6f, 0.2f, 0.9f, 0.8f, 0.6f, 0.425f, 0.9f, 0.575f};
    // The first centre is (50, 50), so the 30-wide box starts at 35 / 200 = 0.175 across and 35 /
    // 100 = 0.35 down.
    for (size_t i = 0; i < 24; ++i) {
        EXPECT_NEAR(result[i], boxes[i], 1e-6) << i;
        EXPECT_EQ(result[24 + i], variance[i % 4]);
    }
}

TEST(Priorbox, CutsAtTheImageAndCountsItsBoxes) {
    // One minimum size makes one box. Claiming two must fail even though the output is sized for
    // two.
    for (const uint32_t priors : {1u, 2u}) {
        OneOperator<PriorboxOp> net;
        net.op.img_w = net.op.img_h = 10;
        net.op.min_sizes[0] = 20, net.op.min_size_count = 1;
        net.op.num_priors = static_cast<int32_t>(priors);
        net.op.clip = 1;
        net.op.variance[0] = 7, net.op.variance_count = 1;
        net.input<float>({}, {0});
        net.output<float>({1, 2, 4 * static_cast<int>(priors), 1});
        ASSERT_EQ(net.run(64), priors == 1 ? NetStatus::ok : NetStatus::badShape);
        if (priors == 1) {
            // The box of 20 overshoots the image of 10 and is cut to 0..1; the single variance
            // fills four places.
            EXPECT_EQ(net.result<float>(), (Floats{0, 0, 1, 1, 7, 7, 7, 7}));
        }
    }
}

/// Three boxes: two that share most of their area, and one apart.
struct Detector {
    OneOperator<DetectionOutputOp> net;

    Detector(int images, int rows, const Floats& scores) {
        net.op.num_classes = 2;
        net.op.nms_threshold = 0.5f;
        net.op.nms_top_k = 10;
        net.op.keep_top_k = 2;
        net.op.confidence_threshold = 0.25f;
        // The first two boxes overlap by 16 / 20 = 0.8 of their union, above the threshold of 0.5,
        // so one suppresses the other.
        const Floats boxes{0, 0, 4, 4, 0, 0, 4, 5, 8, 8, 9, 9}, variances(12, 0.5f);
        Floats priors = boxes;
        priors.insert(priors.end(), variances.begin(), variances.end());
        Floats offsets(static_cast<size_t>(12 * images), 0);
        // Offsets are scaled by the variance 0.5: the centre moves from 8.5 to 9, and the height
        // grows by exp(0.5 * 2 ln 2) = 2. This touches the first image only.
        offsets[8] = 1;                    // the box apart moves by half its width
        offsets[11] = 2 * std::log(2.0f);  // and becomes twice as high
        net.input({images, 12}, offsets);
        net.input({images, 6}, scores);
        net.input({1, 2, 12, 1}, priors);
        net.output<float>({1, 1, rows, 7});
    }
};

TEST(DetectionOutput, KeepsTheBestOfEachPlace) {
    // Background, then the class, for each box. The threshold itself isn't enough.
    Detector d(1, 3, {0.9f, 0.5f, 0.9f, 0.75f, 0.9f, 0.6f});
    ASSERT_EQ(d.net.run(342), NetStatus::ok);
    // A row is image, class, score and four corners. The box scoring 0.75 suppresses the one
    // scoring 0.5, and the row left over is zero.
    EXPECT_EQ(d.net.result<float>(), (Floats{0, 1, 0.75f, 0,    0,    4,    5,     //
                                             0, 1, 0.6f,  8.5f, 7.5f, 9.5f, 9.5f,  //
                                             0, 0, 0,     0,    0,    0,    0}));
    Detector none(1, 1, {0.9f, 0.25f, 0.9f, 0.1f, 0.9f, 0.25f});
    ASSERT_EQ(none.net.run(342), NetStatus::ok);
    EXPECT_EQ(none.net.result<float>(), Floats(7));
}

TEST(DetectionOutput, WritesImagesOneAfterAnotherWhileThereIsRoom) {
    const Floats scores{0, 0.5f, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0.5f};
    Detector two(2, 2, scores), tight(2, 1, scores);
    ASSERT_EQ(two.net.run(342), NetStatus::ok);
    const Floats rows = two.net.result<float>();
    // Picks the image number and right edge of each row. The second image's box has no offsets, so
    // its edge stays at 9.
    EXPECT_EQ((Floats{rows[0], rows[5], rows[7], rows[12]}), (Floats{0, 4, 1, 9}));
    EXPECT_EQ(tight.net.run(342), NetStatus::badShape);
}

}  // namespace
}  // namespace tov::nn
