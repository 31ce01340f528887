/*
 * Checks the two ways of enlarging maps: by whole factors, where pixels are repeated and
 * multiplied by a weight for their channel, and bilinearly to a given size. The first runs each
 * kernel against a formula and then checks that refusals leave the output alone. The second uses
 * maps small enough for written-out results.
 */
#include "qcnn/kernels/kernels.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

TEST(UpSampling, EveryFactorRepeatsAndWeighs) {
    struct Case {
        int factor;
        decltype(&qcUpSampling_c_Sgl) kernel;
    };
    for (const Case& c : {Case{2, qcUpSampling2x2_neon_Sgl},
                          {4, qcUpSampling4x4_neon_Sgl},
                          {8, qcUpSampling8x8_neon_Sgl},
                          {16, qcUpSampling16x16_neon_Sgl},
                          {3, qcUpSampling_c_Sgl}}) {
        const int f = c.factor;
        Map in(2, 3, 5), out(2, 3 * f, 5 * f, 2);
        Vector weights{0.5f, 3}, three(3);
        ASSERT_EQ(c.kernel(in, f, f, weights, out), 0u);
        for (int i = 0; i < 2 * 15 * f * f; ++i) {
            // With factor 2 an output row has 10 pixels and a plane 60, so i = 75 is channel 1,
            // row 1, column 5, and comes from input row 0, column 2.
            const int channel = i / (15 * f * f), y = i / (5 * f) % (3 * f), x = i % (5 * f);
            ASSERT_EQ(out.at(channel, y, x),
                      in.at(channel, y / f, x / f) * weights.values()[static_cast<size_t>(channel)])
                << "factor " << f;
        }
        const Floats before = out.floats();
        const uint32_t failed = static_cast<uint32_t>(-1);
        // Three weights for two channels: the kernels for 2 and 3 answer 100, the larger factors
        // the word for -1.
        EXPECT_EQ(c.kernel(in, f, f, three, out), f < 4 ? 100u : failed);
        Map wrong(2, 3 * f, 5 * f + 1);
        EXPECT_EQ(c.kernel(in, f, f, weights, wrong), failed);
        EXPECT_EQ(out.floats(), before);
    }
}

TEST(ResizeBilinear, CornersOnCornersOrBySize) {
    Map in(1, 2, 2, {0, 1, 2, 3}), three(1, 3, 3), four(1, 4, 4), thin(1, 3, 1);
    for (const auto form : {qcResizeBilinear_c, qcResizeBilinear_neon}) {
        ASSERT_EQ(form(in, 1, three), 0u);
        // With 1, the corners coincide: two pixels spread over three give positions 0, 0.5 and 1.
        EXPECT_EQ(three.values(), Floats({0, 0.5f, 1, 1, 1.5f, 2, 2, 2.5f, 3}));
        ASSERT_EQ(form(in, 0, four), 0u);
        // With 0, the position is the index times 2 / 4, so 0, 0.5, 1 and 1.5, the last held at
        // the edge.
        EXPECT_EQ(four.values(), Floats({0, 0.5f, 1, 1, 1, 1.5f, 2, 2, 2, 2.5f, 3, 3, 2, 2.5f, 3, 3}));
        EXPECT_EQ(form(in, 0, thin), 900u);
    }
    Map wide(2, 3, 100), wider(2, 5, 199);
    ASSERT_EQ(qcResizeBilinear_neon(wide, 1, wider), 0u);
    // Corners on corners makes each step 99 / 198 = 0.5, so column 150 is exactly 75 and column
    // 151 lies midway between 75 and 76.
    EXPECT_FLOAT_EQ(wider.at(1, 4, 150), wide.at(1, 2, 75));
    EXPECT_FLOAT_EQ(wider.at(1, 0, 151), (wide.at(1, 0, 75) + wide.at(1, 0, 76)) / 2);
}

}  // namespace
}  // namespace tov
