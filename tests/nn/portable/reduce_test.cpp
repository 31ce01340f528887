/*
 * Checks operators that work along axes: softmax of floats and of integers, reductions over
 * channels or planes, and the mean over two axes. The float softmax is compared with a reference
 * in doubles, position by position; the other tests spell out small results. Refused settings and
 * shapes are covered as well.
 */
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Floats = std::vector<float>;

// An axis with the number of positions before and after it. For axis 1 of 2 x 3 x 9 x 10 these are
// 2 and 90, which leaves 540 / 2 / 90 = 3 classes.
struct Axis {
    uint32_t axis;
    int outer, inner;
};

TEST(Softmax, SharesOutOneAlongEveryAxis) {
    // More positions than are worked on at a time.
    const Dims dims{2, 3, 9, 10};
    for (const Axis a : {Axis{1, 2, 90}, Axis{2, 6, 10}, Axis{3, 54, 1}, Axis{0, 1, 270}}) {
        const auto in = noise<float>(dims.count(), -90, 90);
        OneOperator<SoftmaxOp> net;
        net.op.axis = a.axis, net.op.outer = a.outer, net.op.inner = a.inner;
        net.input(dims, in);
        net.output<float>(dims);
        ASSERT_EQ(net.run(20), NetStatus::ok);
        const auto out = net.result<float>();
        const int classes = static_cast<int>(dims.count()) / a.outer / a.inner;
        for (int o = 0; o < a.outer; ++o)
            for (int j = 0; j < a.inner; ++j) {
                double sum = 0, most = -1e9;
                const auto at = [&](int k) { return static_cast<size_t>((o * classes + k) * a.inner + j); };
                // The largest element is taken off first, so exp stays at 1 or below; e to the
                // 90th is more than a float can hold.
                for (int k = 0; k < classes; ++k) most = std::max(most, double{in[at(k)]});
                for (int k = 0; k < classes; ++k) sum += std::exp(in[at(k)] - most);
                for (int k = 0; k < classes; ++k) {
                    ASSERT_NEAR(out[at(k)], std::exp(in[at(k)] - most) / sum, 1e-6) << a.axis;
                }
            }
    }
}

template <class T>
void expectShares(const std::vector<T>& out) {
    OneOperator<SoftmaxOp> net;
    net.op.axis = 1, net.op.outer = 1, net.op.inner = 2;
    std::vector<uint16_t> table(65536);
    // Entry i is the weight of an element i below the largest; entries from 16 on stay 0.
    for (size_t i = 0; i < 16; ++i) table[i] = static_cast<uint16_t>(32768 >> i);  // halves with each step
    std::copy_n(table.begin(), 256, net.op.exp_table);
    // Channels lie one after another, so the two positions hold 7, 7, 5 and 5, 6, 0. The first has
    // weights 1 : 1 : 1/4, which are 40, 40 and 10 of 90, and the zero point of 3 makes them 43,
    // 43 and 13.
    net.input<T>({1, 3, 1, 2}, {7, 5, 7, 6, 5, 0});
    net.constant<uint16_t>({1, 1, 1, 65536}, table);
    auto& blob = net.output<T>({1, 3, 1, 2});
    blob.scale = 1.0f / 90, blob.zero_point = 3;
    ASSERT_EQ(net.run(21), NetStatus::ok);
    EXPECT_EQ(net.result<T>(), out);
}

TEST(Softmax, OfIntegersReadsItsTable) {
    // 4 : 4 : 1 of 90, and 32 : 64 : 1
    expectShares<uint8_t>({43, 33, 43, 62, 13, 4});
    expectShares<uint16_t>({43, 33, 43, 62, 13, 4});
}

TEST(Softmax, RefusesAShapeThatIsNotTheTensors) {
    OneOperator<SoftmaxOp> net;
    // Two channels of two positions need an inner of 2, and 3 doesn't even divide the four
    // elements.
    net.op.axis = 1, net.op.outer = 1, net.op.inner = 3;
    net.input<float>({1, 2, 1, 2}, {1, 2, 3, 4});
    net.output<float>({1, 2, 1, 2});
    EXPECT_EQ(net.run(20), NetStatus::badShape);
}

struct Case {
    uint32_t how, n, c, h, w;
    Dims out;
    NetStatus status;
    Floats result;
};

TEST(Reduction, OfChannelsAndPlanes) {
    constexpr uint32_t kMean = 0, kSum = 1, kMax = 5;
    const Dims row{1, 1, 1, 2}, column{1, 3, 1, 1};
    // Channels alone, or height and width together, can be reduced. A maximum over planes, method
    // 2, images, or height alone are refused, and the result is then expected to be zeros.
    for (const Case& c : {
             Case{kSum, 0, 1, 0, 0, row, NetStatus::ok, {-9, 6}},
             Case{kMean, 0, 1, 0, 0, row, NetStatus::ok, {-3, 2}},
             Case{kMax, 0, 1, 0, 0, row, NetStatus::ok, {-1, 6}},
             Case{kSum, 0, 0, 1, 1, column, NetStatus::ok, {1, -7, 3}},
             Case{kMean, 0, 0, 1, 1, column, NetStatus::ok, {0.5f, -3.5f, 1.5f}},
             Case{kMax, 0, 0, 1, 1, column, NetStatus::invalid, {0, 0, 0}},
             Case{2, 0, 1, 0, 0, row, NetStatus::invalid, {0, 0}},
             Case{kSum, 1, 1, 0, 0, row, NetStatus::invalid, {0, 0}},
             Case{kSum, 0, 0, 1, 0, column, NetStatus::invalid, {0, 0, 0}},
         }) {
        OneOperator<ReductionOp> net;
        net.op.reduce_op = c.how;
        net.op.reduce_n = c.n, net.op.reduce_c = c.c, net.op.reduce_h = c.h, net.op.reduce_w = c.w;
        net.input<float>({1, 3, 1, 2}, {-1, 2, -5, -2, -3, 6});
        net.output<float>(c.out);
        EXPECT_EQ(net.run(233), c.status);
        EXPECT_EQ(net.result<float>(), c.result) << c.how << ", " << c.c;
    }
}

TEST(Mean, OfPlanes) {
    OneOperator<MeanOp> net;
    net.op.axis_a = 2, net.op.axis_b = 3;
    net.input<float>({1, 2, 2, 2}, {1, 2, 3, 4, 5, 5, 5, 9});
    net.output<float>({1, 2, 1, 1});
    ASSERT_EQ(net.run(186), NetStatus::ok);
    EXPECT_EQ(net.result<float>(), (Floats{2.5f, 6}));
}

}  // namespace
}  // namespace tov::nn
