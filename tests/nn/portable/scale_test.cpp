/*
 * Runs ScaleOp in nets of one operator and compares whole results with values worked out by hand.
 * Constants are added as factors, then offsets, then slopes where there is an activation, and this
 * order is what tells them apart. The number given to run picks the class under test, 231 for
 * floats and 383 for integers. Refusals show up as the status that run returns.
 */
#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using Floats = std::vector<float>;

TEST(Scale, ByChannelOrElement) {
    const Dims dims{2, 2, 1, 2};
    // Layout 2 takes a factor per channel and layout 0 one per element of an item; layout 1 is
    // refused.
    for (const uint32_t layout : {2u, 0u, 1u}) {
        OneOperator<ScaleOp> net;
        net.op.activation = 3;
        net.input<float>(dims, {1, 2, 3, 4, 5, 6, 7, 8});
        const Dims constants = layout == 0 ? Dims{1, 2, 1, 2} : Dims{1, 2};
        net.constant(constants, layout == 0 ? Floats{1, 2, 3, 4} : Floats{1, 2}).layout = layout;
        net.constant(constants, layout == 0 ? Floats{0, -5, 0, 1} : Floats{0, -7});
        net.constant<float>({1, 2}, {10, 10});
        net.output<float>(dims);
        ASSERT_EQ(net.run(231), layout == 1 ? NetStatus::invalid : NetStatus::ok);
        if (layout == 2) {
            // The first item's second channel starts with 3 * 2 - 7 = -1, which activation 3
            // multiplies by the slope 10. Results above zero stay: 4 * 2 - 7 = 1.
            EXPECT_EQ(net.result<float>(), (Floats{1, 2, -10, 1, 5, 6, 7, 9}));
        } else if (layout == 0) {
            // Both items share the four factors: 2 * 2 - 5 = -1 becomes -10 in the first, 8 * 4 +
            // 1 = 33 ends the second.
            EXPECT_EQ(net.result<float>(), (Floats{1, -10, 9, 17, 5, 7, 21, 33}));
        }
    }
}

TEST(Scale, OfIntegersByIntegersOrBytes) {
    const Dims dims{1, 2, 1, 2};
    OneOperator<ScaleOp> words, bytes, refused;
    words.op.shift = bytes.op.shift = 3;
    bytes.op.multiplier = 4;
    words.input<uint16_t>(dims, {1, 3, 1000, 60000});
    words.constant<int32_t>({1, 2}, {4, 16});
    words.constant<int32_t>({1, 2}, {10, -5});
    words.output<uint16_t>(dims);
    ASSERT_EQ(words.run(383), NetStatus::ok);
    // The shift rounds halves up before the offset is added: 3 * 4 / 8 = 1.5 gives 2, and 2 + 10 =
    // 12. The last, 120000 - 5, stops at 65535.
    EXPECT_EQ(words.result<uint16_t>(), (std::vector<uint16_t>{11, 12, 1995, 65535}));
    bytes.input<uint8_t>(dims, {1, 3, 100, 2});
    bytes.constant<uint8_t>({1, 2}, {7, 3}).zero_point = 5;
    bytes.constant<int32_t>({1, 2}, {10, 150});
    bytes.output<uint8_t>(dims);
    ASSERT_EQ(bytes.run(383), NetStatus::ok);
    // The zero point is taken off the factor first: 3 - 5 = -2, so 100 * -2 * 4 / 8 + 150 = 50.
    EXPECT_EQ(bytes.result<uint8_t>(), (std::vector<uint8_t>{11, 13, 50, 148}));
    refused.input<uint16_t>(dims, {1, 2, 3, 4});
    // Byte factors go with byte input; 16-bit input needs 32-bit ones.
    refused.constant<uint8_t>({1, 2}, {7, 3});
    refused.constant<int32_t>({1, 2}, {10, 150});
    refused.output<uint16_t>(dims);
    EXPECT_EQ(refused.run(383), NetStatus::invalid);
}

TEST(Scale, NeedsAFactorForEachChannel) {
    const Dims dims{1, 2, 1, 2};
    OneOperator<ScaleOp> words, bytes;
    // One factor is not spread over two channels, whichever type it has.
    words.constant<int32_t>({1, 1}, {4});
    bytes.constant<uint8_t>({1, 1}, {4});
    for (OneOperator<ScaleOp>* net : {&words, &bytes}) {
        net->input<uint8_t>(dims, {1, 3, 100, 2});
        net->constant<int32_t>({1, 2}, {10, -5});
        net->output<uint8_t>(dims);
        EXPECT_EQ(net->run(383), NetStatus::invalid);
    }
}

}  // namespace
}  // namespace tov::nn
