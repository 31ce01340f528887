// Layers that set values in relation to others: softmax, local response, length.
#include <cmath>

#include "qcnn/kernels/exp4.h"
#include "qcnn/kernels/softmax.h"
#include "support/fail.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using test::Vector;
using Floats = std::vector<float>;

// The range stays just inside what float can hold as a normal result of exp. The error bound is
// relative for exp, whose results span many magnitudes, and absolute for log. Single lanes are
// read, with other values beside them, so a mix-up of lanes would show.
TEST(Exp4, AgreesWithTheLibrary) {
    for (float x = -87; x < 88; x += 0.37f) {
        const double expected = std::exp(double{x});
        ASSERT_NEAR(exp4(f32x4{x, 0, x, 0})[2], expected, 3e-7 * expected) << x;
        const float y = std::exp(x / 3);
        ASSERT_NEAR(log4(f32x4{y, 1, 1, y})[3], std::log(double{y}), 3e-6) << y;
    }
    EXPECT_EQ(exp4(f32x4{})[0], 1);
    // Differs from std::log, which gives minus infinity for 0.
    EXPECT_TRUE(std::isnan(log4(f32x4{0, 1, 1, 1})[0]));
}

// The axis is 0 for channels, 1 for height and 2 for width. In this table the code's upper digit
// repeats the dimension count, and 0x301 and 0x302 both run along the height.
TEST(SoftMax, EachSetSumsToOneAlongItsAxis) {
    struct Case {
        int dim, code, channels, height, width, axis;
    };
    for (const Case& c : {Case{1, 0x100, 1, 1, 13, 2},
                          {2, 0x200, 1, 3, 13, 1},
                          {2, 0x201, 1, 3, 13, 2},
                          {3, 0x300, 5, 3, 7, 0},
                          {3, 0x301, 2, 3, 7, 1},
                          {3, 0x302, 2, 3, 7, 1}}) {
        Map in(c.channels, c.height, c.width), out(c.channels, c.height, c.width, 2);
        ASSERT_EQ(
            qcSoftMaxInterImg_neon_Sgl(in, out, static_cast<uint32_t>(c.dim), static_cast<uint32_t>(c.code)),
            0u);
        const int size[3] = {c.channels, c.height, c.width};
        for (int i = 0; i < c.channels * c.height * c.width; ++i) {
            int at[3] = {i / (c.height * c.width), i / c.width % c.height, i % c.width};
            // Read before the loop below, which uses the axis entry of the position as its counter
            // and so leaves the position changed.
            const float x = in.at(at[0], at[1], at[2]), y = out.at(at[0], at[1], at[2]);
            double sum = 0;
            for (at[c.axis] = 0; at[c.axis] < size[c.axis]; ++at[c.axis]) {
                // exp(x) / sum(exp(xi)) equals 1 / sum(exp(xi - x)), which needs only differences
                // and so doesn't depend on how large the values are.
                sum += std::exp(double{in.at(at[0], at[1], at[2])} - double{x});
            }
            ASSERT_NEAR(y, 1 / sum, 1e-6) << std::hex << c.code;
        }
        const Floats expected = out.values();
        // The portable form gets its input as output, and must still match the vector form
        // exactly.
        ASSERT_EQ(
            qcSoftMaxInterImg_c_Sgl(in, in, static_cast<uint32_t>(c.dim), static_cast<uint32_t>(c.code)), 0u);
        EXPECT_EQ(in.values(), expected) << "in place";
    }
}

TEST(SoftMax, FarFromZeroAndUnknownAxes) {
    // exp(-1000) is 0 in float, so a plain quotient would be 0 / 0. Five equal values have to give
    // 0.2 each, however far they are from zero.
    Map in(1, 1, 5, {-1000, -1000, -1000, -1000, -1000}), out(1, 1, 5), tall(1, 2, 5);
    ASSERT_EQ(qcSoftMaxInterImg_neon_Sgl(in, out, 1, 0x100), 0u);
    EXPECT_EQ(out.values(), Floats(5, 0.2f));
    // Three dimensions with a code from the 0x200 row return 0, and the output holds the same
    // values afterwards.
    EXPECT_EQ(qcSoftMaxInterImg_neon_Sgl(in, out, 3, 0x201), 0u);
    EXPECT_EQ(out.values(), Floats(5, 0.2f));
    EXPECT_EQ(qcSoftMaxInterImg_c_Sgl(tall, out, 1, 0x100), 356u);
    EXPECT_EQ(qcSoftMaxInterImg_c_Sgl(nullptr, out, 1, 0x100), 354u);
}

// Region 0 sums squares over neighbouring channels, region 1 over a square window within the
// plane. The result is the input times (1 + alpha / n * sum) to the power of -beta, with n the
// number of places in the window.
TEST(LocalResponse, AcrossChannelsAndWithin) {
    for (const int region : {0, 1}) {
        for (const int size : {1, 2, 3, 5}) {
            QCNNLRNPARAM p = {};
            p.iLocalSize = size;
            p.fAlpha = 0.7f;
            p.fBeta = 0.75f;
            p.enNormRegion = region;
            Map in(4, 3, 5), out(4, 3, 5, 2);
            ASSERT_EQ(qcLrn_neon_Sgl(in, &p, out), 0u);
            for (int i = 0; i < 60; ++i) {
                const int c = i / 15, y = i / 5 % 3, x = i % 5;
                double sum = 0;
                for (int k = 0; k < (region ? size * size : size); ++k) {
                    // An even size reaches further back than forward: size 2 covers channels c - 1
                    // and c.
                    const int channel = region ? c : c - size / 2 + k;
                    const int row = region ? y - size / 2 + k / size : y,
                              column = region ? x - size / 2 + k % size : x;
                    // Places outside the map add nothing, but the divisor below still counts the
                    // full window.
                    if (channel < 0 || channel > 3 || row < 0 || row > 2 || column < 0 || column > 4)
                        continue;
                    sum += std::pow(double{in.at(channel, row, column)}, 2);
                }
                const double scale = 0.7 / (region ? size * size : size);
                ASSERT_NEAR(out.at(c, y, x), in.at(c, y, x) * std::pow(1 + scale * sum, -0.75), 2e-6)
                    << "region " << region << ", size " << size;
            }
            const Floats expected = out.values();
            ASSERT_EQ(qcLrn_c_Sgl(in, &p, in), 0u);
            EXPECT_EQ(in.values(), expected) << "in place";
        }
    }
    Map in(1, 2, 2);
    QCNNLRNPARAM p = {};
    // The parameters are zeroed, so the window size is 0, which is refused. The later calls have a
    // valid size and fail for a missing parameter block and for the second allocation.
    EXPECT_EQ(qcLrn_neon_Sgl(in, &p, in), 324u);
    p.iLocalSize = 3;
    EXPECT_EQ(qcLrn_neon_Sgl(in, nullptr, in), 322u);
    const test::FailAllocation fail(2);
    EXPECT_EQ(qcLrn_neon_Sgl(in, &p, in), 323u);
}

TEST(Normalize, ByPixelPlaneAndWhole) {
    struct Case {
        int acrossPixels, acrossChannels, shared;
        Floats factors, expected;
    };
    // The planes are 3, 0 and 4, 3. Across channels the first pixel has length 5, so factor 10
    // turns 3 and 4 into 6 and 8. Across pixels the second plane has length 5, so factor 2 gives
    // 1.6 and 1.2. Across both, the length is sqrt(9 + 16 + 9) = sqrt(34), which the factor
    // cancels.
    for (const Case& c : {Case{0, 1, 1, {10}, {6, 0, 8, 10}},
                          {0, 1, 0, {10, 100}, {6, 0, 80, 100}},
                          {1, 0, 0, {1, 2}, {1, 0, 1.6f, 1.2f}},
                          {1, 1, 1, {std::sqrt(34.0f)}, {3, 0, 4, 3}}}) {
        for (const auto form : {qcNormalize_c, qcNormalize_neon}) {
            Map in(2, 1, 2, {3, 0, 4, 3}), out(2, 1, 2);
            Vector factors(c.factors);
            QCNNNORMALIZEPARAM p = {};
            p.iNormParam0 = c.acrossPixels;
            p.iNormParam1 = c.acrossChannels;
            p.iIsChannelShared = c.shared;
            // Copies the header only, so the factors must live as long as the calls that use them.
            p.stScaleData = *factors;
            ASSERT_EQ(form(in, &p, out), 0u);
            test::expectNear(out.values(), c.expected, 1e-5f);
            // Planes are padded behind their two pixels, and the input's padding must still be
            // zero after the call.
            EXPECT_EQ(in.floats()[2], 0) << "gap";
            // With neither direction chosen there is nothing to take a length over.
            p.iNormParam0 = p.iNormParam1 = 0;
            EXPECT_EQ(form(in, &p, out), 820u);
            p.stScaleData.iVectLenth = 3;
            EXPECT_EQ(form(in, &p, out), 820u);
        }
    }
}

}  // namespace
}  // namespace tov
