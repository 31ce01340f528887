// Every kernel, called by its name, against the plain formula. Inputs and weights end where their last
// element does, so that the address sanitizer sees loads beyond them.
#include "nn/vector/conv_kernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "fused.h"
#include "support/fail.h"
#include "support/nn/operator_net.h"

namespace tov::nn {
namespace {

using test::noise;
using vector::ByteConv;
using vector::FloatConv, vector::kEach, vector::kMixed, vector::Mapping;

// One row of the kernel tables. Function is a function type, so float and byte kernels can share
// the template. The macros below fill the fields by position, so their order matters.
template <class Function>
struct Kernel {
    const char* name;
    Function* function;
    Mapping maps;
    int height, width, stride, dilation;

    // Input length that out positions need along one side: 4 outputs of 3 taps at stride 2 need 3
    // * 2 + 2 + 1 = 9, and 5 outputs at dilation 4 need 4 + 8 + 1 = 13.
    int seen(int out, int taps) const { return (out - 1) * stride + (taps - 1) * dilation + 1; }
};

// The .def is read twice. Here byte entries expand to nothing and float entries become table rows.
// Both macros are then undefined, because the second reading gives them the opposite roles.
#define BYTE_KERNEL(...)
#define FLOAT_KERNEL(function, maps, h, w, s, d, sums) {#function, function, maps, h, w, s, d},
const Kernel<decltype(mf_TovN_Conv1x1S1_Neon_FL)> kFloatKernels[] = {
#include "nn/vector/conv_kernels.def"
};
#undef BYTE_KERNEL
#undef FLOAT_KERNEL

// When a byte kernel adds its bias: scaled on its own and added to the scaled sum, or added to the
// integer sum before that is converted to float. ByteCall::expected() computes either, as the
// table entry says.
enum Form { kBiasAfter, kBiasInSum };
#define FLOAT_KERNEL(...)
#define BYTE_KERNEL(function, maps, h, w, s, d, form) {{#function, function, maps, h, w, s, d}, form},
const struct ByteKernel : Kernel<decltype(mf_TovN_Conv1x1S1_Neon_U8)> {
    Form form;
} kByteKernels[] = {
#include "nn/vector/conv_kernels.def"
};

// height and width are the output's; the input's come from Kernel::seen(). For kEach kernels in is
// ignored and there are as many input maps as outputs.
struct Size {
    int in, out, height, width;
};
// Pairs and single ones of maps, rows and columns; whole vectors and parts.
const Size kSizes[] = {{1, 1, 1, 1}, {3, 5, 3, 3}, {2, 2, 4, 4}, {4, 3, 5, 21}, {17, 18, 40, 53}};

constexpr int up(int x, int unit) { return (x + unit - 1) / unit * unit; }

struct Pixel {
    int o, y, x;
};

/// Calls add(weight's index, input map, row, column) for all that an output sees.
template <class K, class Add>
void forWindow(const K& k, int in, const Pixel& p, Add add) {
    // A kEach kernel has one window per output, on the map of the same number; others have one for
    // every input map. Weights lie by output, input map, row and column: with 5 maps of 3x3, o =
    // 1, c = 2, i = 0, j = 1 is ((1 * 5 + 2) * 3 + 0) * 3 + 1 = 64. The tests of exact sums rely
    // on this order of calls.
    const int maps = k.maps == kEach ? 1 : in;
    for (int c = 0; c < maps; ++c)
        for (int i = 0; i < k.height; ++i)
            for (int j = 0; j < k.width; ++j)
                add(((p.o * maps + c) * k.height + i) * k.width + j, k.maps == kEach ? p.o : c,
                    p.y * k.stride + i * k.dilation, p.x * k.stride + j * k.dilation);
}

// An ASSERT inside f leaves only f, so the walk goes on and later pixels are still checked.
template <class F>
void forPixels(const Size& s, F f) {
    for (int o = 0; o < s.out; ++o)
        for (int y = 0; y < s.height; ++y)
            for (int x = 0; x < s.width; ++x) f(Pixel{o, y, x});
}

// Owns the buffers that conv points into, so a copy's conv would still refer to the original's
// memory.
struct FloatCall {
    template <class K>
    FloatCall(const K& k, Size s, bool bias) {
        if (k.maps == kEach) s.in = s.out;
        // Planes start at multiples of 4 elements, but nothing is added after the last one. For
        // 3x3 outputs a 3x3 window at stride 1 sees 5x5: plane is 28, and three maps take 2 * 28 +
        // 25 = 81 elements.
        const int h = k.seen(s.height, k.height), w = k.seen(s.width, k.width), plane = up(h * w, 4);
        in = noise<float>((s.in - 1) * plane + h * w, -1, 1);
        weights = noise<float>(s.out * (k.maps == kEach ? 1 : s.in) * k.height * k.width, -1, 1, 2);
        biases = noise<float>(s.out, -1, 1, 3);
        out.assign(static_cast<size_t>(s.out * up(s.height * s.width, 4)), 9);
        conv = {in.data(),
                s.in,
                h,
                w,
                plane,
                out.data(),
                s.out,
                s.height,
                s.width,
                up(s.height * s.width, 4),
                weights.data(),
                bias ? biases.data() : nullptr,
                bias};
    }
    std::vector<float> in, weights, biases, out;
    FloatConv conv;

    float result(const Pixel& p) const {
        return conv.output[p.o * conv.outputPlane + p.y * conv.outputWidth + p.x];
    }
};

TEST(FloatKernels, AddUpTheirWindows) {
    for (const auto& k : kFloatKernels) {
        for (const Size& s : kSizes) {
            SCOPED_TRACE(testing::Message() << k.name << " " << s.width << " x " << s.height);
            const bool bias = s.out != 2;
            FloatCall call(k, s, bias);
            ASSERT_EQ(k.function(&call.conv), 0u);
            forPixels(s, [&](const Pixel& p) {
                // size adds up the magnitudes, bias included. Products of both signs can cancel to
                // almost nothing, so the tolerance has to follow size and not sum.
                double sum = bias ? call.biases[static_cast<size_t>(p.o)] : 0, size = std::abs(sum);
                forWindow(k, s.in, p, [&](int weight, int c, int y, int x) {
                    const double product =
                        double{call.weights[static_cast<size_t>(weight)]} *
                        call.conv.input[c * call.conv.inputPlane + y * call.conv.inputWidth + x];
                    sum += product;
                    size += std::abs(product);
                });
                ASSERT_NEAR(call.result(p), sum, size * 1e-6) << p.o << ", " << p.y << ", " << p.x;
            });
        }
    }
}

// Networks give the same numbers everywhere only if kernels keep their order of additions. In groups of four
// columns each product is added to the output; in the last ones the window's sum is formed first.
TEST(FloatKernels, KeepTheOrderOfTheirSums) {
    const auto* const k = std::find_if(std::begin(kFloatKernels), std::end(kFloatKernels),
                                       [](const auto& e) { return e.height == 9; });
    const Size s{3, 2, 5, 6};
    FloatCall call(*k, s, true);
    ASSERT_EQ(k->function(&call.conv), 0u);
    forPixels(s, [&](const Pixel& p) {
        float sum = call.biases[static_cast<size_t>(p.o)], window = 0;
        // 81 products make one map's 9x9 window. Columns 4 and 5 of the 6 are left over after a
        // group of four, so their window joins sum only when a map is complete; in the first four
        // columns window stays 0.
        int left = 81;
        forWindow(*k, s.in, p, [&](int weight, int c, int y, int x) {
            const float product = call.weights[static_cast<size_t>(weight)] *
                                  call.conv.input[c * call.conv.inputPlane + y * call.conv.inputWidth + x];
            (p.x < 4 ? sum : window) += product;
            if (--left == 0) sum += window, window = 0, left = 81;
        });
        ASSERT_EQ(call.result(p), sum) << p.o << ", " << p.y << ", " << p.x;
    });
}

// The same for products that are added with one rounding. An only map is no group of its own.
TEST(FloatKernels, AddFusedProductsRowByRow) {
    struct Layer {
        uint32_t (*function)(const FloatConv*);
        int maps;
    };
    for (const Layer& layer : {Layer{mf_TovN_Conv7x7S1_Neon_FL, 1}, Layer{mf_TovN_Conv7x7S1_Neon_FL, 2},
                               Layer{mf_TovN_ConvDW3x3S1_Neon_FL, 3}, Layer{mf_TovN_ConvDW3x3S2_Neon_FL, 3},
                               Layer{mf_TovN_ConvDW7x7S2_Neon_FL, 3}}) {
        const auto* const k = std::find_if(std::begin(kFloatKernels), std::end(kFloatKernels),
                                           [&](const auto& e) { return e.function == layer.function; });
        SCOPED_TRACE(k->name);
        // Two whole groups of four columns and no rest, so a single running sum from the bias
        // through all maps, rows and columns describes each output.
        const Size s{layer.maps, 3, 5, 8};
        FloatCall call(*k, s, true);
        ASSERT_EQ(k->function(&call.conv), 0u);
        forPixels(s, [&](const Pixel& p) {
            float sum = call.biases[static_cast<size_t>(p.o)];
            forWindow(*k, s.in, p, [&](int weight, int c, int y, int x) {
                sum = test::fused(call.weights[static_cast<size_t>(weight)],
                                  call.conv.input[c * call.conv.inputPlane + y * call.conv.inputWidth + x],
                                  sum);
            });
            ASSERT_EQ(call.result(p), sum) << layer.maps << ": " << p.o << ", " << p.y << ", " << p.x;
        });
    }
}

// In the last columns 5x5 windows are summed in four lanes, in another way for the upper of two rows that are
// computed together.
TEST(FloatKernels, TellTheUpperOfTwoRowsFromTheLower) {
    const auto* const k = std::find_if(std::begin(kFloatKernels), std::end(kFloatKernels), [](const auto& e) {
        return e.function == mf_TovN_ConvDW5x5S1_Neon_FL;
    });
    const Size s{2, 2, 11, 6};
    FloatCall call(*k, s, true);
    ASSERT_EQ(k->function(&call.conv), 0u);
    forPixels(s, [&](const Pixel& at) {
        if (at.x < 4) return;
        float p[5][5], lane[4];
        forWindow(*k, s.in, at, [&](int weight, int c, int y, int x) {
            p[y - at.y][x - at.x] = call.weights[static_cast<size_t>(weight)] *
                                    call.conv.input[c * call.conv.inputPlane + y * call.conv.inputWidth + x];
        });
        // Rows 0 to 9 are computed in pairs, the even one above. Row 10 has no partner and is
        // summed like a lower one.
        const bool upper = at.y % 2 == 0 && at.y != 10;
        for (int j = 0; j < 4; ++j) {
            // Upper rows add the window's first row last, to the sum of the other four; lower ones
            // add from top to bottom. The parentheses matter, because float sums depend on their
            // order.
            const float column = upper ? p[0][j] + (((p[1][j] + p[2][j]) + p[3][j]) + p[4][j])
                                       : (((p[0][j] + p[1][j]) + p[2][j]) + p[3][j]) + p[4][j];
            // The fifth column's first four products go one to each lane, which leaves p[4][4] to
            // be added at the end.
            lane[j] = column + p[j][4];
        }
        ASSERT_EQ(call.result(at), call.biases[static_cast<size_t>(at.o)] +
                                       (p[4][4] + ((lane[0] + lane[2]) + (lane[1] + lane[3]))))
            << at.y << ", " << at.x;
    });
}

struct ByteCall {
    template <class K>
    ByteCall(const K& k, Size s, bool bias) {
        if (k.maps == kEach) s.in = s.out;
        // Here rows are padded, to multiples of 8, and planes follow one another without a gap:
        // width 5 gives a row of 8, and 5 such rows a plane of 40.
        const int h = k.seen(s.height, k.height), w = k.seen(s.width, k.width), row = up(w, 8);
        in = noise<uint8_t>(s.in * h * row, 0, 256);
        weights = noise<uint8_t>(s.out * (k.maps == kEach ? 1 : s.in) * k.height * k.width, 0, 256, 2);
        biases = noise<int32_t>(s.out, -30000, 30000, 3);
        out.assign(static_cast<size_t>(s.out * s.height * up(s.width, 8)), 9);
        conv.input = in.data(), conv.inputChannels = s.in, conv.inputHeight = h, conv.inputWidth = w;
        conv.inputRow = row, conv.inputPlane = h * row;
        conv.output = out.data(), conv.outputChannels = s.out, conv.outputHeight = s.height;
        conv.outputWidth = s.width, conv.outputRow = up(s.width, 8);
        conv.outputPlane = s.height * conv.outputRow;
        conv.weights = weights.data(), conv.weightZero = 120, conv.outputZero = 100;
        conv.bias = bias ? biases.data() : nullptr, conv.biasFlag = bias;
        // A scale of 37 / 32768, about 0.00113: a bias of 30000 moves an output by about 33.9 from
        // the zero of 100.
        conv.multiplier = 37, conv.shift = 15;
    }
    std::vector<uint8_t> in, weights, out;
    std::vector<int32_t> biases;
    ByteConv conv{};

    uint8_t expected(Form form, int32_t sum, int32_t bias) const {
        const float scale = static_cast<float>(conv.multiplier) / static_cast<float>(1 << conv.shift);
        float v;
        if (form == kBiasInSum) {
            v = static_cast<float>(sum + bias) * scale + (conv.outputZero + 0.5f);
        } else {
            const float scaled = static_cast<float>(bias) * scale;
            v = static_cast<float>(sum) * scale + static_cast<float>(conv.outputZero + 0.5 + double{scaled});
        }
        // The cast cuts off the fraction, and the 0.5 added above turns that into rounding to the
        // nearest. Limiting has to come first, because converting a float that doesn't fit a byte
        // is undefined.
        return static_cast<uint8_t>(std::min(std::max(v, 0.0f), 255.0f));
    }
};

TEST(ByteKernels, EqualTheirFormula) {
    for (const ByteKernel& k : kByteKernels) {
        for (const Size& s : kSizes) {
            SCOPED_TRACE(testing::Message() << k.name << " " << s.width << " x " << s.height);
            const bool bias = s.out != 2;
            ByteCall call(k, s, bias);
            ASSERT_EQ(k.function(&call.conv), 0u);
            forPixels(s, [&](const Pixel& p) {
                int32_t sum = 0;
                forWindow(k, s.in, p, [&](int weight, int c, int y, int x) {
                    sum +=
                        (call.weights[static_cast<size_t>(weight)] - 120) *
                        call.in[static_cast<size_t>(c * call.conv.inputPlane + y * call.conv.inputRow + x)];
                });
                const int32_t added = bias ? call.biases[static_cast<size_t>(p.o)] : 0;
                ASSERT_EQ(call.out[static_cast<size_t>(p.o * call.conv.outputPlane +
                                                       p.y * call.conv.outputRow + p.x)],
                          call.expected(k.form, sum, added))
                    << p.o << ", " << p.y << ", " << p.x;
            });
        }
    }
}

// More products than a float holds exactly: 128.5 * 2^18 - 6 in all. A bias of 5 then decides by when it
// comes.
TEST(ByteKernels, AddTheBiasBeforeOrAfterRounding) {
    constexpr int kMaps = 520, kRow = 16;
    const auto result = [](auto* kernel, int taps) {
        std::vector<uint8_t> in(kMaps * kRow, 255), weights(static_cast<size_t>(kMaps * taps)), out(kRow);
        // Only each map's first tap has a weight other than 0, so kernels of 1 and 3 taps form the
        // same sum.
        for (size_t c = 0; c < kMaps; ++c)
            weights[c * static_cast<size_t>(taps)] = c == kMaps - 1 ? 253 : 255;
        // 518 * 255 * 255 + 9 * 255 + 1 * 253 = 33685498, where floats lie 4 apart. With the bias
        // in the sum, 33685503 becomes 33685504, exactly 128.5 * 2^18, and the added half gives
        // 129. Converted alone, the sum becomes 33685496; the scaled bias then doesn't make up for
        // what is missing, and the result is 128.
        std::fill_n(in.end() - 2 * kRow, kRow, uint8_t{9});
        std::fill_n(in.end() - kRow, kRow, uint8_t{1});
        const int32_t bias = 5;
        ByteConv c{};
        c.input = in.data(), c.inputChannels = kMaps;
        c.inputHeight = 1, c.inputWidth = c.inputRow = c.inputPlane = kRow;
        c.output = out.data(), c.outputChannels = c.outputHeight = 1;
        c.outputWidth = c.outputRow = c.outputPlane = kRow;
        c.weights = weights.data(), c.bias = &bias, c.biasFlag = 1, c.multiplier = 1, c.shift = 18;
        EXPECT_EQ(kernel(&c), 0u);
        return out[0];
    };
    EXPECT_EQ(result(mf_TovN_Conv1x1S1_Neon_U8, 1), 129);
    EXPECT_EQ(result(mf_TovN_Conv1x3S1_Neon_U8, 3), 128);
}

TEST(ConvKernels, ReportMissingMemory) {
    // The table entries only lend their geometry to the buffers; the functions called below are
    // fixed. Another order in the .def would change the shapes used here.
    FloatCall floats(kFloatKernels[1], {3, 3, 8, 9}, true);
    ByteCall bytes(kByteKernels[0], {3, 3, 8, 9}, true);
    for (int n = 1;; ++n) {
        // Made after the buffers, so that only allocations in the kernels count. n grows until
        // both kernels finish without reaching the failing allocation.
        tov::test::FailAllocation fail(n);
        // A single | runs both kernels whatever the first returns, and the 1 of either one shows
        // in status.
        const uint32_t status =
            mf_TovN_ConvDW3x3S1_Neon_FL(&floats.conv) | mf_TovN_ConvDW3x3S1_Neon_U8(&bytes.conv);
        if (!fail.happened()) break;
        EXPECT_EQ(status, 1u) << n;
    }
}

}  // namespace
}  // namespace tov::nn
