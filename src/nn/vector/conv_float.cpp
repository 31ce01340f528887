/*
 * Convolves float maps with sums taken in an order that depends on the kernel, which matters
 * because float additions round. floatKernel() finds the table row. convolve() sends 1x1 windows
 * to convolvePoints(), and for others splits the output's columns into full groups and a
 * remainder, which may be summed by different functions named in the row's Sums. The exported
 * functions at the end come from the same table and reach convolve() through call().
 */
#include "nn/vector/conv_float.h"

#include <algorithm>

#include "base/numeric.h"
#include "nn/vector/ordered_columns.h"
#include "tensor/convolve.h"

namespace tov::nn::vector {
namespace {

using Columns = Status (*)(const FloatLayer&, Mapping, int first, int count);

/// How a kernel sums. Without functions products are added one after the other.
struct Sums {
    // Only used where `others` is null.
    Rounding rounding = Rounding::fused;
    Columns last = nullptr;     ///< columns that are left over by groups of
    int together = 4;           ///< so many
    Columns others = nullptr;   ///< all other columns
    Columns lastMap = nullptr;  ///< these of the last map if their number is odd
};

// Has no `last`, which convolve() would call for leftover columns; 1x1 windows branch off before
// that.
constexpr Sums kPoints{};
constexpr Sums kFused{.last = sumColumns<WindowFirst>};
constexpr Sums kSeparate{Rounding::separate, sumColumns<WindowFirst>};
constexpr Sums kSeparateBy8{Rounding::separate, sumColumns<WindowFirst>, 8};
constexpr Sums kSquareOf2{Rounding::separate, sumColumns<SquareOf2>};
constexpr Sums kRowsOf6{Rounding::separate, sumColumns<RowsOf6>};
constexpr Sums kColumnsOf3{.last = sumColumns<ColumnsOf3>};
constexpr Sums kColumnsOf5{.last = sumColumns<ColumnsOf5>};
constexpr Sums kLanesOf5{.last = sumColumns<LanesOf5>};
constexpr Sums kPairsOfMaps{.last = sumColumns<ColumnsOf3>, .lastMap = sumColumns<Alternating>};
constexpr Sums kDilated{.last = sumColumns<WindowFirst>, .others = sumColumns<FusedColumns>};
constexpr Sums kPatches{.last = sumColumns<Patches>, .others = sumColumns<Patches>};

}  // namespace

// Initialised by position from conv_kernels.def, so the order of the fields must match its
// arguments.
struct FloatKernel {
    Mapping maps;
    int height, width, stride, dilation;
    Sums sums;
};

namespace {

// Stays defined as nothing for the second include at the end; FLOAT_KERNEL is defined anew there.
#define BYTE_KERNEL(...)
#define FLOAT_KERNEL(function, ...) {__VA_ARGS__},
constexpr FloatKernel kKernels[] = {
#include "nn/vector/conv_kernels.def"
};
#undef FLOAT_KERNEL

bool isPoint(const FloatKernel& k) { return k.height == 1 && k.width == 1; }

// The same layer with only its last `count` output maps. The step counts in.count windows per
// output, so it fits layers that mix maps: with 7 outputs, 64 inputs and 9 taps, the last map's
// weights start at 6 * 64 * 9 = 3456.
FloatLayer lastMaps(const FloatLayer& l, int count) {
    FloatLayer last = l;
    const int first = l.out.count - count;
    last.out = l.out.part(first, count);
    last.weights += static_cast<ptrdiff_t>(first) * l.in.count * l.window.taps();
    if (l.bias) last.bias += first;
    return last;
}

/// The pixels from `first` on, which take four maps at a time.
Status sumPoints(const FloatLayer& l, int first) {
    // Each pixel is first gathered from all planes into one run of floats. With 10 maps, two
    // groups of four are summed and added, then two single products. Another grouping could change
    // the last bits of the result.
    const int depth = l.in.count;
    const auto pixel = Buf<float>::alloc(depth, l.memory);
    if (!pixel) return Status::noMemory;
    const float* const x = pixel.data();
    for (int i = first; i < l.out.width; ++i) {
        for (int c = 0; c < depth; ++c) pixel[c] = l.in.plane(c)[i];
        for (int o = 0; o < l.out.count; ++o) {
            const float* const w = l.weights + static_cast<ptrdiff_t>(o) * depth;
            float sum = l.bias ? l.bias[o] : 0;
            int c = 0;
            for (; c + 4 <= depth; c += 4) {
                sum += w[c] * x[c] + w[c + 1] * x[c + 1] + w[c + 2] * x[c + 2] + w[c + 3] * x[c + 3];
            }
            for (; c < depth; ++c) sum += w[c] * x[c];
            l.out.plane(o)[i] = sum;
        }
    }
    return Status::ok;
}

/// 1x1 windows see a map as one row. Large layers and small ones sum in different orders.
Status convolvePoints(const FloatLayer& l) {
    constexpr int kLargePlane = 2049, kManyMaps = 17, kTogether = 8;
    const bool large = l.in.planePitch >= kLargePlane && l.in.count >= kManyMaps && l.out.count >= kManyMaps;
    const auto convolveAll = [](const FloatLayer& part, Rounding rounding) {
        return tov::convolve(part.in, part.window, 1, part.weights, part.bias, part.out, rounding,
                             part.memory);
    };
    // Computes all maps, then overwrites the last count % 4 with separately rounded sums, so the
    // order of the two calls matters. 18 outputs have the last 2 done again.
    if (large) {
        TOV_TRY(convolveAll(l, Rounding::fused));
        const int left = l.out.count % 4;
        return left ? convolveAll(lastMaps(l, left), Rounding::separate) : Status::ok;
    }
    FloatLayer groups = l;
    // Full groups of 8 pixels go first and sumPoints() takes the rest: of 13 pixels, 8 and 5. Only
    // the widths shrink; the pitches stay.
    groups.in.width = groups.out.width = l.out.width / kTogether * kTogether;
    if (groups.out.width > 0) TOV_TRY(convolveAll(groups, Rounding::fused));
    return groups.out.width < l.out.width ? sumPoints(l, groups.out.width) : Status::ok;
}

// Lays the rows of a map end to end as one row of `n` pixels. The output's rows must therefore
// have no gaps, and nor may the input's when it is used as it is.
Status convolvePoints(const FloatLayer& l, int stride) {
    const int n = l.out.height * l.out.width, wide = roundUp(n, 4);
    FloatLayer flat = l;
    flat.window = {};
    flat.out = {l.out.data, l.out.count, 1, n, l.out.planePitch, n};
    flat.in = {l.in.data, l.in.count, 1, n, l.in.planePitch, n};
    const bool asItIs = stride == 1 && l.window.top == 0 && l.window.left == 0 && l.in.width == l.out.width &&
                        l.in.height == l.out.height;
    if (asItIs) return convolvePoints(flat);

    // Strides, pads or other sizes need a gathered copy. Planes are rounded up to a multiple of 4,
    // so 169 pixels lie 172 apart.
    const auto seen = Buf<float>::alloc(int64_t{wide} * l.in.count, l.memory);
    if (!seen) return Status::noMemory;
    for (int c = 0; c < l.in.count; ++c) {
        for (int y = 0; y < l.out.height; ++y) {
            gatherRow(l.in.part(c, 1), l.window, -l.window.left, y * stride - l.window.top, stride,
                      l.out.width, seen.data() + static_cast<ptrdiff_t>(c) * wide + y * l.out.width);
        }
    }
    flat.in.data = seen.data();
    // Also decides whether the layer counts as large, as that test reads the pitch.
    flat.in.planePitch = wide;
    return convolvePoints(flat);
}

}  // namespace

const FloatKernel* floatKernel(const ConvOp& op, Mapping maps) { return findKernel(kKernels, op, maps); }

Status convolve(const FloatKernel& k, const FloatLayer& l) {
    if (isPoint(k)) return convolvePoints(l, k.stride);
    // 13 columns in groups of 4 split into 12 and 1. With 3 columns `count` is 0 and only `last`
    // runs.
    const int left = l.out.width % k.sums.together, count = l.out.width - left;
    if (count > 0) {
        if (k.sums.others) {
            TOV_TRY(k.sums.others(l, k.maps, 0, count));
        } else {
            TOV_TRY(k.maps == kEach
                        ? tov::convolve(l.in, l.window, l.in.count, l.weights, l.bias, l.out, k.sums.rounding,
                                        l.memory)
                        : convolveGroup(l.in, l.window, l.weights, l.bias, l.out, k.sums.rounding, l.memory));
        }
        // Overwrites the last map, so it must come after the sums above. Only the full groups of
        // columns are done again; the rest is left to `last`.
        if (k.sums.lastMap && l.out.count % 2) {
            TOV_TRY(k.sums.lastMap(lastMaps(l, 1), k.maps, 0, count));
        }
    }
    return left ? k.sums.last(l, k.maps, count, left) : Status::ok;
}

// For windows that have no table row. Beyond 1x1 windows, convolve() takes stride and dilation
// from the layer, not from this kernel.
Status convolveWindows(const FloatLayer& l) {
    return convolve(FloatKernel{kMixed, l.window.height, l.window.width, l.window.strideX, 1, kFused}, l);
}

namespace {

// Builds a layer without pads from the flat record. Input height follows from the output, but for
// 1x1 windows the output's size follows from the input: 7 rows with stride 2 reach 4.
uint32_t call(const FloatKernel& k, const FloatConv& c) {
    const auto seen = [&](int out, int taps) { return (out - 1) * k.stride + (taps - 1) * k.dilation + 1; };
    const auto reached = [&](int in) { return (in - 1) / k.stride + 1; };
    FloatLayer l{};
    l.window = {k.height, k.width, k.stride, k.stride, k.dilation, k.dilation};
    l.weights = c.weights;
    // Only a flag of exactly 1 turns the bias on.
    l.bias = c.biasFlag == 1 ? c.bias : nullptr;
    l.out = {c.output, c.outputChannels, c.outputHeight, c.outputWidth, c.outputPlane, c.outputWidth};
    l.in = {c.input,
            k.maps == kEach ? c.outputChannels : c.inputChannels,
            seen(c.outputHeight, k.height),
            c.inputWidth,
            c.inputPlane,
            c.inputWidth};
    if (isPoint(k)) {
        l.in.height = c.inputHeight;
        l.out.height = reached(c.inputHeight);
        l.out.width = l.out.rowPitch = reached(c.inputWidth);
    }
    // An empty output is a success, with nothing written.
    if (l.out.count < 1 || l.out.height < 1 || l.out.width < 1) return 0;
    return convolve(k, l) == Status::ok ? 0 : static_cast<uint32_t>(NetStatus::noMemory);
}

}  // namespace
}  // namespace tov::nn::vector

using namespace tov::nn::vector;

// Makes one exported function per float kernel; its table row lives as a temporary during the
// call.
#define FLOAT_KERNEL(function, ...) \
    uint32_t function(const FloatConv* conv) { return call({__VA_ARGS__}, *conv); }
#include "nn/vector/conv_kernels.def"
