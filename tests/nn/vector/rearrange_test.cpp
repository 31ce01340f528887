// Operators that only move elements: every element is its own number, so each shows where it came from.
#include "judge.h"
#include "nn/vector/reshape.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using testing::ElementsAre;

// Values equal their index. Bytes repeat from 256 elements on and would no longer tell their
// origin; the largest input used with bytes here has 250.
template <class T>
std::vector<T> numbered(int64_t count) {
    std::vector<T> values(static_cast<size_t>(count));
    for (size_t i = 0; i < values.size(); ++i) values[i] = static_cast<T>(i);
    return values;
}

/// from(n, c, y, x) is the number of the input's element that an output element has.
template <class T, class Op, class F>
void expectMoved(OneOperator<Op>& net, uint32_t id, Dims in, Dims out, F from) {
    // The caller sets the operator's record beforehand. Input and output are added here, so a net
    // can go through this only once.
    net.input(in, numbered<T>(in.count()));
    net.template output<T>(out);
    ASSERT_EQ(net.run(id), NetStatus::ok);
    const auto result = net.template result<T>();
    size_t i = 0;
    for (int n = 0; n < out.n; ++n)
        for (int c = 0; c < out.c; ++c)
            for (int y = 0; y < out.h; ++y)
                for (int x = 0; x < out.w; ++x, ++i) {
                    // The index runs over the output without gaps, images outermost and columns
                    // innermost. A mismatch ends this helper at once, but not the test that called
                    // it.
                    ASSERT_EQ(result[i], static_cast<T>(from(n, c, y, x)))
                        << n << ", " << c << ", " << y << ", " << x;
                }
}

/// Calls f with a float and a byte.
template <class F>
void forTypes(F f) {
    // Only the argument's type is of use: the callers take it with decltype and ignore the value.
    f(float{});
    f(uint8_t{});
}

TEST(Rearrange, ReshapesAcrossGaps) {
    forTypes([](auto element) {
        using T = decltype(element);
        for (const auto& [in, out] :
             {std::pair(Dims{2, 3, 5, 5}, Dims{2, 5, 3, 5}), std::pair(Dims{1, 1, 3, 10}, Dims{1, 1, 10, 3}),
              std::pair(Dims{1, 3, 5, 5}, Dims{1, 75, 1, 1})}) {
            OneOperator<ReshapeOp> net;
            // Before C++20 a lambda can't capture a structured binding, so the output shape gets a
            // name of its own.
            const Dims& o = out;
            // The order of elements stays while rows change length: from 3 x 10 to 10 x 3, element
            // 10 moves from the start of row 1 to row 3, column 1.
            expectMoved<T>(net, 254, in, o,
                           [&](int n, int c, int y, int x) { return ((n * o.c + c) * o.h + y) * o.w + x; });
        }
        OneOperator<FlattenOp> flatten;
        expectMoved<T>(flatten, 252, {2, 2, 3, 3}, {2, 18},
                       [](int n, int c, int, int) { return n * 18 + c; });
    });
    // One image of four planes becomes four images of one, each plane staying whole.
    OneOperator<ReshapeOp> planes;
    expectMoved<float>(planes, 254, {1, 4, 3, 3}, {4, 1, 3, 3},
                       [](int n, int, int y, int x) { return n * 9 + y * 3 + x; });
}

TEST(Rearrange, ReshapesWithChannelsLast) {
    forTypes([](auto element) {
        OneOperator<ReshapeOp> net;
        net.op.reorder = 4;
        expectMoved<decltype(element)>(net, 254, {1, 2, 2, 3}, {1, 3, 2, 2}, [](int, int c, int y, int x) {
            const int i = (y * 2 + x) * 3 + c;  // its place with channels last: 2 rows, 3 columns, 2 channels
            // Takes that place apart again by the input's shape: i % 2 is the channel, i / 6 the
            // row and i / 2 % 3 the column. Output c = 1, y = 1, x = 0 has i = 7, so channel 1,
            // row 1, column 0, which is element 6 + 3 + 0 = 9.
            return i % 2 * 6 + i / 6 * 3 + i / 2 % 3;
        });
    });
}

TEST(Rearrange, RefusesReshapesThatDoNotFit) {
    // In the first pair 18 elements can't fill 24. In the second the counts agree, but two images
    // would have to become four, and that has a status of its own.
    for (const auto& [in, out, status] :
         {std::tuple(Dims{1, 2, 3, 3}, Dims{1, 2, 3, 4}, NetStatus::invalid),
          std::tuple(Dims{2, 4, 3, 3}, Dims{4, 2, 3, 3}, NetStatus::unsupported)}) {
        OneOperator<ReshapeOp> net;
        net.input(in, numbered<float>(in.count()));
        net.output<float>(out);
        EXPECT_EQ(net.run(254), status);
    }
    float x = 0;
    EXPECT_EQ(mf_TovN_Reshape_C_FL(&x, 1, 1, 1, 1, &x, 1, 1, 1, 1, 0, nullptr), NetStatus::invalid);
}

TEST(Rearrange, FlattensAlongThreePairsOfAxes) {
    const float in[] = {1, 2, 0, 0, 3, 4, 0, 0};  // two planes of 1 x 2
    float out[16] = {};
    EXPECT_EQ(mf_TovN_Flatten_C_FL(in, 2, 1, 2, 4, 0, 2, out), NetStatus::ok);
    // Axes 0 to 2 merge into four channels of one element. Each channel takes up 4 floats, so the
    // values land at 0, 4, 8 and 12.
    EXPECT_THAT(out, ElementsAre(1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0));
    // The first axis may not come after the last.
    EXPECT_EQ(mf_TovN_Flatten_C_FL(in, 2, 1, 2, 4, 2, 1, out), NetStatus::invalid);
}

TEST(Rearrange, TakesGapsOutAndPutsThemIn) {
    const float padded[] = {1, 2, 3, 0, 4, 5, 6, 0};
    // The gaps in back start as 0, just like those in padded, so the comparison holds whether or
    // not the routine writes to them.
    float dense[6], back[8] = {};
    qcDePitch(padded, 2, 3, 4, dense);
    EXPECT_THAT(dense, ElementsAre(1, 2, 3, 4, 5, 6));
    qcEnPitch(dense, 2, 3, 4, back);
    EXPECT_THAT(back, testing::ElementsAreArray(padded));
    // Has to exist before the call whose message it is to catch.
    const CapturedLog captured;
    qcDePitch(padded, -1, 3, 4, dense);
    EXPECT_EQ(captured.text(), "qcDePitch() parameters error!\n");
}

TEST(Rearrange, PermutesWhatIsGiven) {
    // A stored order with the order it must amount to. The means count from the channels, so axis
    // 2 of the stored order is 1 here.
    struct Order {
        uint32_t given;
        std::array<uint32_t, 4> stored;
        std::array<int, 3> means;  ///< the input's axes, of channels, rows and columns
    };
    // Entries beyond the number given are ignored, and the axes still missing follow in rising
    // order: 0, 3 becomes 0, 3, 1, 2. A repeated axis gives way to the missing one, so 0, 1, 1, 3
    // changes nothing, and neither does an empty order.
    const Order kOrders[] = {
        {4, {0, 2, 3, 1}, {1, 2, 0}}, {4, {0, 1, 3, 2}, {0, 2, 1}}, {3, {0, 2, 1, 9}, {1, 0, 2}},
        {2, {0, 3, 9, 9}, {2, 0, 1}}, {4, {0, 3, 2, 1}, {2, 1, 0}}, {4, {0, 1, 1, 3}, {0, 1, 2}},
        {0, {5, 5, 5, 5}, {0, 1, 2}},
    };
    forTypes([&](auto element) {
        for (const Order& o : kOrders) {
            OneOperator<PermuteOp> net;
            std::copy(o.stored.begin(), o.stored.end(), net.op.order);
            net.op.num_axes = o.given;
            // Lengths and steps of the input's channels, rows and columns. For the first order,
            // output c = 1, y = 0, x = 2 is element 1 * 5 + 0 + 2 * 20 = 45: channel 2, row 1,
            // column 0.
            const int size[] = {3, 4, 5}, step[] = {20, 5, 1};
            expectMoved<decltype(element)>(
                net, 253, {2, 3, 4, 5}, {2, size[o.means[0]], size[o.means[1]], size[o.means[2]]},
                [&](int n, int c, int y, int x) {
                    return n * 60 + c * step[o.means[0]] + y * step[o.means[1]] + x * step[o.means[2]];
                });
        }
    });
    // The images must stay in front; an order that begins with another axis isn't supported.
    OneOperator<PermuteOp> images;
    images.op.order[0] = 1;
    images.op.num_axes = 4;
    images.input<float>({}, {1});
    images.output<float>({});
    EXPECT_EQ(images.run(253), NetStatus::unsupported);
}

TEST(Rearrange, TransposesTwoAxes) {
    const auto run = [](std::array<int32_t, 5> perm, Dims out) {
        OneOperator<TransposeOp> net;
        std::copy(perm.begin(), perm.end(), net.op.perm);
        // The digits tell the axes apart: hundreds for C, tens for D, ones for W.
        net.input<float>({1, 2, 1, 2, 2}, {0, 1, 10, 11, 100, 101, 110, 111});  // C, D, W
        net.output<float>(out);
        const NetStatus status = net.run(449);
        return std::pair(status, net.result<float>());
    };
    // Exchanging C and D brings 100 and 101 before 10 and 11.
    EXPECT_THAT(run({0, 2, 1, 3, 4}, {1, 2, 1, 2, 2}).second, ElementsAre(0, 1, 100, 101, 10, 11, 110, 111));
    // The exchanged axes have lengths 1 and 2, so the shape changes but the order of the elements
    // doesn't.
    EXPECT_THAT(run({0, 1, 2, 4, 3}, {1, 2, 2, 1, 2}).second, ElementsAre(0, 1, 10, 11, 100, 101, 110, 111));
    // This moves more than two axes and is refused.
    EXPECT_EQ(run({0, 2, 4, 1, 3}, {1, 2, 1, 2, 2}).first, NetStatus::invalid);
}

TEST(Rearrange, SlicesAlongEachAxis) {
    forTypes([](auto element) {
        using T = decltype(element);
        for (int axis = 1; axis <= 3; ++axis) {
            OneOperator<SliceOp> net;
            net.op.axis = static_cast<uint32_t>(axis);
            net.input<T>({2, 5, 5, 5}, numbered<T>(250));
            // The input's shape with the sliced axis cut to the given length. The outputs take 2
            // and 3 of its 5.
            const auto size = [&](int part) {
                int s[] = {2, 5, 5, 5};
                s[axis] = part;
                return Dims{s[0], s[1], s[2], s[3]};
            };
            net.template output<T>(size(2));
            net.template output<T>(size(3));
            ASSERT_EQ(net.run(255), NetStatus::ok);
            const int step[] = {125, 25, 5, 1};
            for (const int part : {2, 3}) {
                // The part's length also gives its output: 2 is output 0 and 3 is output 1.
                const auto result = net.template result<T>(part - 2);
                const Dims d = size(part);
                size_t i = 0;
                for (int n = 0; n < d.n; ++n)
                    for (int c = 0; c < d.c; ++c)
                        for (int y = 0; y < d.h; ++y)
                            for (int x = 0; x < d.w; ++x, ++i) {
                                // The second output starts where the first ends, two steps along
                                // the axis. For rows that is 2 * 5, so its first element is 10.
                                const int from =
                                    n * 125 + c * 25 + y * 5 + x + (part == 3 ? 2 * step[axis] : 0);
                                ASSERT_EQ(result[i], static_cast<T>(from));
                            }
            }
        }
    });
}

TEST(Rearrange, RefusesSlicesThatAreNotThere) {
    struct Refused {
        uint32_t axis;
        Dims in, out;
    };
    // The first two slice an axis of length 1, which is refused even though the output equals the
    // input. Then come an axis beyond the columns and an output with more channels than the input
    // has.
    for (const Refused& r :
         {Refused{2, {1, 1, 1, 12}, {1, 1, 1, 12}}, Refused{1, {1, 1, 4, 4}, {1, 1, 4, 4}},
          Refused{4, {1, 2, 4, 4}, {1, 2, 4, 4}}, Refused{1, {1, 2, 4, 4}, {1, 3, 4, 4}}}) {
        OneOperator<SliceOp> net;
        net.op.axis = r.axis;
        net.input(r.in, numbered<float>(r.in.count()));
        net.output<float>(r.out);
        EXPECT_EQ(net.run(255), NetStatus::invalid);
    }
}

TEST(Rearrange, DealsChannelsOut) {
    forTypes([](auto element) {
        OneOperator<ShuffChannelOp> net;
        net.op.group = 2;
        // Two groups of three channels are dealt out in turn, so the output has channels 0, 3, 1,
        // 4, 2, 5 of the input.
        expectMoved<decltype(element)>(net, 259, {2, 6, 1, 3}, {2, 6, 1, 3}, [](int n, int c, int, int x) {
            return n * 18 + (c % 2 * 3 + c / 2) * 3 + x;
        });
        // Six channels can't be split into four equal groups.
        OneOperator<ShuffChannelOp> uneven;
        uneven.op.group = 4;
        uneven.input({1, 6}, numbered<decltype(element)>(6));
        uneven.template output<decltype(element)>({1, 6});
        EXPECT_EQ(uneven.run(259), NetStatus::invalid);
    });
}

TEST(Rearrange, JoinsChannelsInTurn) {
    OneOperator<ShuffChannelConcatOp> net;
    net.op.concat_axis = 1;
    net.input<float>({2, 2}, {1, 2, 3, 4});
    net.input<float>({2, 2}, {10, 20, 30, 40});
    net.output<float>({2, 4});
    ASSERT_EQ(net.run(615), NetStatus::ok);
    // The inputs take turns channel by channel within each image: 1 and 2 with 10 and 20 give 1,
    // 10, 2, 20.
    EXPECT_THAT(net.result<float>(), ElementsAre(1, 10, 2, 20, 3, 30, 4, 40));

    // The channels add up to the output's four, but 3 and 1 can't take turns.
    OneOperator<ShuffChannelConcatOp> unequal;
    unequal.op.concat_axis = 1;
    unequal.input<float>({1, 3}, {1, 2, 3});
    unequal.input<float>({1, 1}, {1});
    unequal.output<float>({1, 4});
    EXPECT_EQ(unequal.run(615), NetStatus::invalid);
}

TEST(Rearrange, TurnsChannelsIntoSquares) {
    for (const uint32_t mode : {0u, 1u}) {
        OneOperator<DepthToSpaceOp> net;
        net.op.block_size = 2;
        net.op.mode = mode;
        expectMoved<float>(net, 459, {2, 8, 2, 3}, {2, 2, 4, 6}, [&](int n, int c, int y, int x) {
            // The part is the place within the 2 x 2 square. For c = 1, y = 1, x = 0 it is 2: mode
            // 0 keeps the channels of a part together and reads channel 2 * 2 + 1 = 5, mode 1
            // keeps the parts of a channel together and reads 1 * 4 + 2 = 6.
            const int part = y % 2 * 2 + x % 2, channel = mode == 0 ? part * 2 + c : c * 4 + part;
            return (n * 8 + channel) * 6 + y / 2 * 3 + x / 2;
        });
    }
    // The shapes would fit, nine channels making one square of 3 x 3, but this block size isn't
    // supported.
    OneOperator<DepthToSpaceOp> three;
    three.op.block_size = 3;
    three.input<float>({1, 9}, numbered<float>(9));
    three.output<float>({1, 1, 3, 3});
    EXPECT_EQ(three.run(459), NetStatus::unsupported);
}

}  // namespace
}  // namespace tov::nn
