// Axpy, Clamp, Concat and TovChannelMaxSelect.
#include <cmath>
#include <limits>

#include "one_operator.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

constexpr uint32_t kConcat = 112, kMaxSelect = 620, kClamp = 622, kAxpy = 624;
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

/// Runs it and returns what it prints.
template <class Op>
std::string logOf(OneOperator<Op>& net, uint32_t id, NetStatus expected) {
    // Has to exist before run() so that the run's messages land in it. A wrong status doesn't stop
    // the text from being returned.
    const CapturedLog captured;
    EXPECT_EQ(net.run(id), expected);
    return captured.text();
}

// Computes a * x + y with one factor a for each channel; activation 1 then cuts off below 0. In
// the first channel 2 * 1 - 9 = -7 becomes 0 and 2 * 3 + 1 = 7 stays. In the second -1 * 4 + 0 =
// -4 becomes 0 and -1 * 6 + 9 = 3 stays.
TEST(VectorAxpy, ScalesChannelsAndAdds) {
    OneOperator<AxpyOp> net;
    net.op.activation = 1;
    net.input<float>({1, 2, 1, 1}, {2, -1});
    net.input<float>({1, 2, 1, 3}, {1, 2, 3, 4, 5, 6});
    net.input<float>({1, 2, 1, 3}, {-9, 0, 1, 0, 5, 9});
    net.output<float>({1, 2, 1, 3});
    ASSERT_EQ(net.run(kAxpy), NetStatus::ok);
    EXPECT_EQ(net.result<float>(), (std::vector<float>{0, 4, 7, 0, 0, 3}));
}

TEST(VectorAxpy, OfBytesRoundsToTheNearest) {
    OneOperator<AxpyOp> net;
    // The shift divides both multipliers: 1 / 4 scales the product, 8 / 4 = 2 the added input.
    // With a = 13 the product for 6 is 3 * 1 / 4 = 0.75, so 100.75 rounds to 101; for 250 it is
    // 183.75, and 283.75 is held at 255.
    net.op.multiplier = 1, net.op.multiplier2 = 8, net.op.shift = 2;
    net.input<uint8_t>({1, 2, 1, 1}, {10, 13}).zero_point = 10;
    net.input<uint8_t>({1, 2, 1, 2}, {7, 9, 6, 250}).zero_point = 5;
    net.input<uint8_t>({1, 2, 1, 2}, {1, 2, 1, 1}).zero_point = 1;
    net.output<uint8_t>({1, 2, 1, 2}).zero_point = 100;
    ASSERT_EQ(net.run(kAxpy), NetStatus::ok);
    // 100 + (a - 10) (x - 5) / 4 + 2 (y - 1)
    EXPECT_EQ(net.result<uint8_t>(), (std::vector<uint8_t>{100, 102, 101, 255}));
}

TEST(VectorAxpy, SaysWhatItRefuses) {
    OneOperator<AxpyOp> wide;
    wide.input<float>({1, 1, 1, 4}, {1, 2, 3, 4});
    wide.input<float>({1, 1, 1, 4}, {1, 2, 3, 4});
    wide.output<float>({1, 1, 1, 4});
    EXPECT_NE(
        logOf(wide, kAxpy, NetStatus::unsupported).find("The H&W of the first input should be 1 in Axpy."),
        std::string::npos);
    // These join the two inputs already there, so the operator sees four. The first is still four
    // wide, yet the status changes from unsupported to invalid: the count decides before the shape
    // does.
    wide.input<float>({1, 1, 1, 4}, {1, 2, 3, 4});
    wide.input<float>({1, 1, 1, 4}, {1, 2, 3, 4});
    EXPECT_NE(logOf(wide, kAxpy, NetStatus::invalid).find("[ERROR] The number of input (4) is wrong.\n"),
              std::string::npos);
}

TEST(VectorClamp, LimitsEachChannel) {
    OneOperator<ClampOp> net;
    // The first constant holds the upper limits, the second the lower. The fifth value of channel
    // 0 is left over after a group of four, and there NaN becomes the lower limit -1. In channel 2
    // the lower limit 3 is above the upper limit 1 and wins, so 1 to 5 all come out as 3.
    net.input<float>({1, 3, 1, 5}, {-5, 0, 5, kNan, kNan, -5, 0, 5, 9, 1, 1, 2, 3, 4, 5});
    net.constant<float>({1, 3}, {2, 6, 1}).layout = 2;
    net.constant<float>({1, 3}, {-1, 0.5f, 3});
    net.output<float>({1, 3, 1, 5});
    ASSERT_EQ(net.run(kClamp), NetStatus::ok);
    auto result = net.result<float>();
    // What isn't a number passes in groups of four.
    EXPECT_TRUE(std::isnan(result[3]));
    result[3] = 0;
    EXPECT_EQ(result, (std::vector<float>{-1, 0, 2, 0, -1, 0.5f, 0.5f, 5, 6, 1, 3, 3, 3, 3, 3}));
}

TEST(VectorClamp, RefusesOtherSizesAndLayouts) {
    OneOperator<ClampOp> net;
    net.input<float>({1, 1, 1, 2}, {1, 2});
    TovN_Blob_Stru& most = net.constant<float>({1, 1}, {2});
    net.constant<float>({1, 1}, {0});
    net.output<float>({1, 1, 1, 3});
    EXPECT_NE(logOf(net, kClamp, NetStatus::invalid).find("[ERROR] The data layerout of max_coee is wrong."),
              std::string::npos);
    most.layout = 2;
    EXPECT_NE(
        logOf(net, kClamp, NetStatus::invalid)
            .find("iInW: 2, iOutW: 3, iInH: 1, iOutH: 1, iInCh: 1, iOutCh: 1, iInPitch: 4, iOutPitch: 4\n"),
        std::string::npos);
}

TEST(VectorChannelMax, MarksAllThatHoldIt) {
    OneOperator<TovChannelMaxSelectOp> net;
    // Channels are compared place by place. 1, 5, 5 gives 0, 1, 1, so ties are all marked, while
    // 3, NaN, 4 marks nothing. The second picture is negative throughout, which a search starting
    // from 0 would get wrong.
    net.input<float>({2, 3, 1, 3}, {1, 2, 3, 5, 1, kNan, 5, 0, 4, -1, -2, -3, -4, -1, -3, -9, -9, -2});
    net.output<float>({2, 3, 1, 3});
    ASSERT_EQ(net.run(kMaxSelect), NetStatus::ok);
    EXPECT_EQ(net.result<float>(),
              (std::vector<float>{0, 1, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1}));
}

/// Parts of a picture along an axis, joined again.
template <class T>
void joinParts(uint32_t axis, int first, uint32_t activation, T low) {
    SCOPED_TRACE(axis);
    const Dims whole{2, 8, 7, 18};
    const auto values = noise<T>(whole.count(), low, 100);
    OneOperator<ConcatOp> net;
    net.op.axis = axis;
    net.op.activation = activation;
    Dims a = whole, b = whole;
    int& sizeOfA = axis == 1 ? a.c : axis == 2 ? a.h : a.w;
    int& sizeOfB = axis == 1 ? b.c : axis == 2 ? b.h : b.w;
    sizeOfA = first;
    sizeOfB -= first;
    std::vector<T> inA, inB;
    for (int i = 0; i < whole.count(); ++i) {
        // The channel, row or column of element i: 130 is channel 1, row 0, column 4. Walking the
        // whole in order leaves each part's elements in the order of its own layout.
        const int place = axis == 1 ? i / (7 * 18) % 8 : axis == 2 ? i / 18 % 7 : i % 18;
        (place < first ? inA : inB).push_back(values[static_cast<size_t>(i)]);
    }
    net.input(a, inA).zero_point = 3;
    net.input(b, inB);
    // The first part at half its scale, from another zero.
    net.op.multipliers[0] = 1, net.op.multipliers[1] = 2, net.op.shift = 1;
    net.output<T>(whole).zero_point = 10;
    ASSERT_EQ(net.run(kConcat), NetStatus::ok);
    const auto result = net.template result<T>();
    for (int i = 0; i < whole.count(); ++i) {
        const int place = axis == 1 ? i / (7 * 18) % 8 : axis == 2 ? i / 18 % 7 : i % 18;
        const T v = values[static_cast<size_t>(i)];
        T expected = v;
        if constexpr (std::is_same_v<T, uint8_t>) {
            // Halves are rounded up: v = 4 gives 10.5 and so 11, v = 0 gives 8.5 and so 9. The
            // second part has the scale 2 / 2 = 1 and is only moved to the output's zero.
            expected = static_cast<T>(place < first ? std::floor((v - 3) / 2.0 + 10.5) : v + 10);
        } else if (activation) {
            expected = std::max(v, T(0));
        }
        ASSERT_EQ(result[static_cast<size_t>(i)], expected) << i;
    }
}

TEST(VectorConcat, JoinsAlongEachAxis) {
    for (const uint32_t axis : {1u, 2u, 3u}) {
        joinParts<float>(axis, 3, axis == 1, -100);
        joinParts<uint8_t>(axis, 3, 0, 0);
    }
    joinParts<uint8_t>(3, 10, 0, 0);
}

TEST(VectorConcat, SaysWhatItRefuses) {
    OneOperator<ConcatOp> net;
    net.op.axis = 2;
    net.input<float>({1, 1, 1, 2}, {1, 2});
    net.input<float>({1, 1, 1, 3}, {1, 2, 3});
    net.output<float>({1, 1, 2, 2});
    EXPECT_NE(logOf(net, kConcat, NetStatus::invalid).find("[ERROR]: mf_TovN_Concat_Neon_FL for Channel.\n"),
              std::string::npos);
    // The inputs' widths still differ, but the axis is refused first, with a status of its own.
    net.op.axis = 4;
    EXPECT_NE(
        logOf(net, kConcat, NetStatus::unsupported).find("[ERROR] The unsupported axis of concat (4).\n"),
        std::string::npos);
}

}  // namespace
}  // namespace tov::nn
