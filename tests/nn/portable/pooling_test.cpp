/*
 * Compares pooling in two and three dimensions with a plain reference that visits each window
 * pixel by pixel. A table gives the shapes, setUp turns a case into operator settings, and window
 * tells which positions count and what lies there; the float and integer tests build their maxima
 * and averages from that. Further tests cover ties, the way back through unpooling, refused
 * methods and volumes.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Floats = std::vector<float>;

constexpr uint32_t kMax = 0, kAverage = 1;

// Shapes of input, window and output, the output sizes written out by hand. With rule 2, 5 rows
// under a kernel and stride of 2 give 3 rows: the last window starts on row 4 and reaches past the
// end.
struct Case {
    int h, w, kernel, stride, pad, outH, outW;
    uint32_t sizeRule;
};

const Case kCases[] = {
    {4, 6, 2, 2, 0, 2, 3, 0}, {5, 5, 3, 1, 1, 5, 5, 0},
    {5, 5, 3, 1, 1, 5, 5, 1}, {5, 7, 2, 2, 0, 3, 4, 2},  // the last windows hang over
    {7, 7, 3, 2, 1, 4, 4, 2}, {3, 3, 3, 3, 0, 1, 1, 0},
};

void setUp(const Case& c, uint32_t method, PoolingOp& op) {
    op.pool_method = method;
    op.size_rule = c.sizeRule;
    op.kernel_h = op.kernel_w = static_cast<uint32_t>(c.kernel);
    op.stride_h = op.stride_w = static_cast<uint32_t>(c.stride);
    op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = c.pad;
    // Float averages take pads as 0 all the same; integer averages add this 10 for each pad
    // position that counts.
    op.pad_value = 10;
}

/// f(pixel or -1 outside, its index) for the positions of a window that count.
template <class T, class F>
int window(const Case& c, const T* in, int y, int x, F f) {
    // Pads count, unless sizes are those of the first rule; what hangs over doesn't.
    const int pad = c.sizeRule == 1 ? 0 : c.pad;
    int counted = 0;
    // With kernel 3, pad 1 and 5 x 5 pixels the first window spans rows and columns -1 to 1: 9
    // positions count, but just 4 under rule 1.
    for (int r = y * c.stride - c.pad; r < y * c.stride - c.pad + c.kernel; ++r) {
        for (int s = x * c.stride - c.pad; s < x * c.stride - c.pad + c.kernel; ++s) {
            if (r < -pad || r >= c.h + pad || s < -pad || s >= c.w + pad) continue;
            ++counted;
            const bool inside = r >= 0 && r < c.h && s >= 0 && s < c.w;
            // Inputs hold nothing below 0, so -1 can't be mistaken for a pixel. Outside, the index
            // has no meaning and callers must ignore it.
            f(inside ? static_cast<float>(in[r * c.w + s]) : -1.0f, r * c.w + s);
        }
    }
    return counted;
}

TEST(Pooling, OfFloats) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.h << " x " << c.w << ", rule " << c.sizeRule);
        const Dims dims{2, 2, c.h, c.w}, out{2, 2, c.outH, c.outW};
        const auto in = noise<float>(dims.count(), 0, 1);
        OneOperator<PoolingOp> most, mean;
        setUp(c, kMax, most.op);
        setUp(c, kAverage, mean.op);
        most.input(dims, in);
        mean.input(dims, in);
        most.output<float>(out);
        // The second output receives the index of each maximum within its plane.
        most.output<float>(out);
        mean.output<float>(out);
        ASSERT_EQ(most.run(16), NetStatus::ok);
        ASSERT_EQ(mean.run(16), NetStatus::ok);
        const auto maxima = most.result<float>(), places = most.result<float>(1),
                   means = mean.result<float>();
        size_t i = 0;
        for (int plane = 0; plane < 4; ++plane)
            for (int y = 0; y < c.outH; ++y)
                for (int x = 0; x < c.outW; ++x, ++i) {
                    float best = -std::numeric_limits<float>::max(), sum = 0;
                    int place = 0;
                    const int counted = window(c, in.data() + plane * c.h * c.w, y, x, [&](float v, int at) {
                        if (v < 0) return;
                        sum += v;
                        // Strictly greater, so the first of equal maxima keeps its place.
                        if (v > best) best = v, place = at;
                    });
                    ASSERT_EQ(maxima[i], best);
                    ASSERT_EQ(places[i], static_cast<float>(place));
                    // The comparison is exact, so sum has to be a float added up in the window's
                    // order, row by row.
                    ASSERT_EQ(means[i], sum / static_cast<float>(counted)) << y << ", " << x;
                }
    }
}

template <class T>
void expectIntegers(const Case& c) {
    const Dims dims{1, 1, c.h, c.w}, out{1, 1, c.outH, c.outW};
    const auto in = noise<T>(dims.count(), 0, std::numeric_limits<T>::max());
    OneOperator<PoolingOp> most, mean;
    setUp(c, kMax, most.op);
    setUp(c, kAverage, mean.op);
    most.input(dims, in);
    mean.input(dims, in);
    most.output<T>(out);
    mean.output<T>(out);
    ASSERT_EQ(most.run(17), NetStatus::ok);
    ASSERT_EQ(mean.run(17), NetStatus::ok);
    const auto maxima = most.result<T>(), means = mean.result<T>();
    size_t i = 0;
    for (int y = 0; y < c.outH; ++y)
        for (int x = 0; x < c.outW; ++x, ++i) {
            float best = 0;
            int sum = 0;
            const int counted = window(c, in.data(), y, x, [&](float v, int) {
                best = std::max(best, v);
                sum += v < 0 ? 10 : static_cast<int>(v);
            });
            ASSERT_EQ(maxima[i], best);
            // to the nearest, halves up
            ASSERT_EQ(means[i], std::floor(static_cast<double>(sum) / counted + 0.5)) << y << ", " << x;
        }
}

TEST(Pooling, OfIntegers) {
    for (const Case& c : kCases) {
        expectIntegers<uint8_t>(c);
        expectIntegers<uint16_t>(c);
    }
}

TEST(Pooling, TheFirstMaximumWinsAndFindsItsWayBack) {
    OneOperator<PoolingOp> net;
    setUp({2, 2, 2, 2, 0, 1, 1, 0}, kMax, net.op);
    net.input<float>({1, 1, 2, 2}, {1, 3, 3, 2});
    net.output<float>({});
    net.output<float>({});
    ASSERT_EQ(net.run(16), NetStatus::ok);
    EXPECT_EQ(net.result<float>(1), Floats{1});

    // A 2 x 2 output has places 0 to 3: place 1 receives the 3 among zeros, while 4 and -1 fall
    // outside and are refused.
    for (const float place : {1.0f, 4.0f, -1.0f}) {
        OneOperator<UnpoolingOp> back;
        back.input<float>({}, {3});
        back.input<float>({}, {place});
        back.output<float>({1, 1, 2, 2});
        ASSERT_EQ(back.run(300), place == 1 ? NetStatus::ok : NetStatus::invalid);
        if (place == 1) {
            EXPECT_EQ(back.result<float>(), (Floats{0, 3, 0, 0}));
        }
    }
}

TEST(Pooling, RefusesOtherMethods) {
    OneOperator<PoolingOp> net;
    setUp(kCases[0], 2, net.op);
    net.input<float>({}, {3});
    net.output<float>({});
    EXPECT_EQ(net.run(16), NetStatus::unsupported);
}

TEST(Pooling3D, CoversVolumes) {
    // Depth is the last of the five sizes but comes before rows and columns in memory, so these
    // are three planes of 2 x 2: 1 to 4, 5 to 8 and 9 to 12.
    const Dims in{1, 1, 2, 2, 3};
    const Floats values{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    for (const uint32_t method : {kMax, kAverage}) {
        OneOperator<Pooling3DOp> net;
        net.op.pool_method = method;
        net.op.kernel_d = net.op.kernel_h = net.op.kernel_w = 2;
        net.op.stride_d = net.op.stride_h = net.op.stride_w = 2;
        // The first window holds one padded plane, which adds 0 but counts in the divisor: its
        // mean is (1 + 2 + 3 + 4) / 8.
        net.op.pad_front = net.op.pad_back = 1;
        net.input(in, values);
        net.output<float>({1, 1, 1, 1, 2});
        if (method == kMax) net.output<float>({1, 1, 1, 1, 2});
        ASSERT_EQ(net.run(595), NetStatus::ok);
        // Windows hold planes -1 and 0, then 1 and 2.
        EXPECT_EQ(net.result<float>(), method == kMax ? (Floats{4, 12}) : (Floats{10.0f / 8, 68.0f / 8}));
        if (method == kMax) {
            // Places count through the whole volume: 4 is element 3 and 12 is element 11.
            EXPECT_EQ(net.result<float>(1), (Floats{3, 11}));
        }
    }
}

}  // namespace
}  // namespace tov::nn
