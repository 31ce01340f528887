/*
 * Runs the conversion from luma and chroma to three colour planes, once for chroma in pairs and
 * once for chroma in planes. Most cases go through converted, which builds a picture of a single
 * colour and returns one value per plane. Larger pictures then show which pixels share a chroma
 * value and in which order the sums are made.
 */
#include "nn/vector/color.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::noise;
using test::OneOperator;
using testing::Each;
using testing::ElementsAre;

constexpr uint32_t kPairs = 645, kPlanes = 648;

/// A picture of 2 x 2 pixels with one luma value and one chroma.
template <class T>
std::vector<T> converted(uint32_t layout, uint8_t y, uint8_t u, uint8_t v, uint32_t order = 0,
                         NetStatus status = NetStatus::ok) {
    // Returns the first value of each output plane after checking that all four pixels agree. When
    // a refusal is expected, only the status is checked.
    OneOperator<ColorOp> net;
    net.op.channel_order = order;
    std::vector<uint8_t> in{y, y, y, y, 0, 0, 0, 0};
    if (layout == TOVN_LAYOUT_YV12) {
        // Each chroma plane is one value here but starts a new row of the tensor, 2 wide, so the
        // second is at 6 and not at 5.
        in[4] = v, in[6] = u;
    } else {
        in[4] = layout == TOVN_LAYOUT_NV21 ? v : u, in[5] = layout == TOVN_LAYOUT_NV21 ? u : v;
    }
    net.input<uint8_t>({1, 2, 2, 2}, in).layout = layout;
    net.output<T>({1, 3, 2, 2});
    EXPECT_EQ(net.run(layout == TOVN_LAYOUT_YV12 ? kPlanes : kPairs), status);
    const auto out = net.template result<T>();
    if (status == NetStatus::ok) {
        // i / 4 * 4 is the first pixel of the plane that i belongs to.
        for (size_t i = 0; i < 12; ++i) EXPECT_EQ(out[i], out[i / 4 * 4]) << i;
    }
    return {out[0], out[4], out[8]};
}

TEST(VectorColor, ConvertsEveryLayoutToTheSameColours) {
    for (const uint32_t layout : {TOVN_LAYOUT_NV21, TOVN_LAYOUT_NV12, TOVN_LAYOUT_YV12}) {
        EXPECT_THAT(converted<uint8_t>(layout, 90, 128, 128), ElementsAre(90, 90, 90));
        // Green would be -0.71 and is limited to 0; red is 1.402 and rounds to 1.
        EXPECT_THAT(converted<uint8_t>(layout, 0, 128, 129), ElementsAre(1, 0, 0));
        // Red is 100 + 72 * 1.402 = 200.9, and blue 100 - 38 * 1.772 = 32.7.
        EXPECT_THAT(converted<uint8_t>(layout, 100, 90, 200), ElementsAre(201, 62, 33));
        // Order 1 swaps the first and the last plane.
        EXPECT_THAT(converted<uint8_t>(layout, 100, 90, 200, 1), ElementsAre(33, 62, 201));
    }
}

TEST(VectorColor, LeavesFloatsUnlimited) {
    // Green comes to about 303 and blue to 480, which bytes could not hold.
    const auto out = converted<float>(TOVN_LAYOUT_NV21, 255, 255, 0);
    test::expectNear(out, {255 - 128 * 1.402f, 255 - 127 * 0.34414f + 128 * 0.71414f, 255 + 127 * 1.772f},
                     1e-4);
}

TEST(VectorColor, TakesChromaFromItsPixels) {
    // 4 x 6 pixels of luma 0 whose red shows each pair's V.
    std::vector<uint8_t> in(48, 128);
    std::fill_n(in.begin(), 24, 0);
    // V comes first in each pair. U stays at 128 and adds nothing.
    for (int i = 0; i < 6; ++i) in[static_cast<size_t>(24 + 2 * i)] = static_cast<uint8_t>(138 + 10 * i);
    OneOperator<ColorOp> net;
    net.input<uint8_t>({1, 2, 4, 6}, in).layout = TOVN_LAYOUT_NV21;
    net.output<float>({1, 3, 4, 6});
    ASSERT_EQ(net.run(kPairs), NetStatus::ok);
    const auto out = net.result<float>();
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 6; ++x) {
            // Two rows and two columns share a pair, with three pairs to a row: pixel (3, 5) has
            // pair 3 + 2 = 5, whose red is 60 * 1.402.
            const int pair = y / 2 * 3 + x / 2;
            EXPECT_NEAR(out[static_cast<size_t>(y * 6 + x)], 1.402f * static_cast<float>(10 + 10 * pair),
                        1e-4);
        }
}

/// What is left of a row by groups of eight has both parts of green's chroma added up first.
TEST(VectorColor, KeepsTheOrderOfItsSums) {
    // 14 pixels are one group of eight and six left over, so both ways of adding occur in a row.
    const std::vector<uint8_t> in = noise<uint8_t>(56, 0, 255);
    OneOperator<ColorOp> net;
    net.input<uint8_t>({1, 2, 2, 14}, in).layout = TOVN_LAYOUT_NV12;
    net.output<float>({1, 3, 2, 14});
    ASSERT_EQ(net.run(kPairs), NetStatus::ok);
    const auto out = net.result<float>();
    for (size_t x = 0; x < 14; ++x) {
        const float y = in[x], u = static_cast<float>(in[28 + x / 2 * 2] - 128) * 0.34414f,
                    v = static_cast<float>(in[29 + x / 2 * 2] - 128) * 0.71414f;
        // Compared exactly, since the two orders differ only in rounding. Green's plane starts at
        // 2 * 14 = 28.
        EXPECT_EQ(out[28 + x], x < 8 ? (y - u) - v : y - (v + u)) << x;
    }
}

TEST(VectorColor, RefusesOtherLayoutsAndOrders) {
    converted<uint8_t>(TOVN_LAYOUT_I420, 1, 1, 1, 0, NetStatus::unsupported);
    converted<uint8_t>(TOVN_LAYOUT_NV21, 1, 1, 1, 2, NetStatus::unsupported);
    // Separate planes are converted to bytes only, while pairs can also give floats.
    converted<float>(TOVN_LAYOUT_YV12, 1, 1, 1, 0, NetStatus::unsupported);
}

}  // namespace
}  // namespace tov::nn
