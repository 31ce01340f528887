// Operators that change a tensor's height and width.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "nn/graph/move.h"
#include "nn/graph/resize_table.h"
#include "nn/graph/scratch.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// out(x, y) = blend(the four neighbours, column's fraction, row's fraction)
template <class T, class Fraction, class Blend>
NetStatus resizeBilinearAs(TovN_Net_Stru* net, const ResizeBilinearOp& op, Blend blend) {
    // An input of another type is skipped, whereas a matching input with an output of a different
    // type is an error.
    if (!holds<T>(bottom(net, op))) return kSkipped;
    const auto in = tensor<T>(bottom(net, op)), out = tensor<T>(top(net, op));
    if (in.n != out.n || in.c != out.c || !holds<T>(top(net, op))) return NetStatus::badShape;
    // With equal sizes nothing needs blending, so the tables are never built. This comes before
    // the check for empty input, which matters only when neighbours must be looked up.
    if (in.h == out.h && in.w == out.w) return copy(view(bottom(net, op)), view(top(net, op)));
    if (in.h < 1 || in.w < 1) return NetStatus::badShape;

    // Each table entry names the two source indices around an output index and the fraction
    // between them. Rows and columns are independent, so out.h + out.w entries are enough for all
    // pixels of all channels.
    ResizeTables<Fraction> tables;
    NN_TRY(tables.make(net, op, in.h, in.w, out.h, out.w));
    forChannels(out, [&](int n, int c) {
        for (int y = 0; y < out.h; ++y) {
            const ResizeEntry<Fraction> row = tables.rows[y];
            // Both source rows stay fixed for a whole output row; the inner loop varies only the
            // column.
            const T *const upper = &in.at(n, c, row.lo, 0), *const lower = &in.at(n, c, row.hi, 0);
            T* const to = &out.at(n, c, y, 0);
            for (int x = 0; x < out.w; ++x) {
                const ResizeEntry<Fraction> column = tables.columns[x];
                // The order is upper left, upper right, lower left, lower right, and the blend
                // functions rely on it.
                to[x] = blend(upper[column.lo], upper[column.hi], lower[column.lo], lower[column.hi],
                              column.fraction, row.fraction);
            }
        }
    });
    return NetStatus::ok;
}

/// Source index of each output index.
void nearestTable(int size, int count, float scale, bool round, int32_t* table) {
    for (int i = 0; i < count; ++i) {
        const float at = scale * static_cast<float>(i);
        // The clamp catches positions that land past the last element. With size 4 and scale 0.5,
        // index 5 lies at 2.5 and gives 2 by floor or 3 by rounding, while index 7 lies at 3.5 and
        // rounds to 4, which becomes 3. The size must be at least 1, or the clamp's bounds would
        // cross.
        table[i] = std::clamp(truncSat<int32_t>(round ? std::round(at) : std::floor(at)), 0, size - 1);
    }
}

// Works out the source row and column of each output index once, then copies elements for every
// image and channel. The values aren't changed, so quantized input and output need the same scale
// and zero point to mean the same numbers.
template <class T>
NetStatus resizeNearestAs(TovN_Net_Stru* net, const ResizeNearestOp& op) {
    const auto in = tensor<T>(bottom(net, op)), out = tensor<T>(top(net, op));
    if (in.n != out.n || in.c != out.c || in.h < 1 || in.w < 1) return NetStatus::badShape;
    // One allocation holds both tables, the columns first and the rows from out.w on. The sum is
    // taken in 64 bits so that it can't overflow an int.
    const auto table = Buf<int32_t>::alloc(int64_t{out.w} + out.h, scratch(net));
    if (!table) return NetStatus::noMemory;
    const bool round = op.align_corners != 0;
    const int32_t *const columns = table.data(), *const rows = columns + out.w;
    nearestTable(in.w, out.w, op.scale_w, round, table.data());
    nearestTable(in.h, out.h, op.scale_h, round, table.data() + out.w);
    forChannels(out, [&](int n, int c) {
        for (int y = 0; y < out.h; ++y) {
            const T* const from = &in.at(n, c, rows[y], 0);
            for (int x = 0; x < out.w; ++x) out.at(n, c, y, x) = from[columns[x]];
        }
    });
    return NetStatus::ok;
}

/// Repeats each element of the first image along D, H and W.
NetStatus repeat(const TovN_Blob_Stru* inBlob, const TovN_Blob_Stru* outBlob, int timesD, int timesH,
                 int timesW) {
    // Later images of a batch are neither read nor written.
    const View in = view(inBlob).part(kAxisN, 0, 1), out = view(outBlob).part(kAxisN, 0, 1);
    for (int k = 0; k < timesD; ++k) {
        for (int j = 0; j < timesH; ++j) {
            for (int i = 0; i < timesW; ++i) {
                // Each pass spreads the whole input over a grid of output places that starts at
                // (k, j, i) and steps by the repeat counts. With a row "a b" and timesW = 2, pass
                // 0 fills places 0 and 2 and pass 1 fills 1 and 3, which gives "a a b b".
                NN_TRY(copy(in, out.every(kAxisD, k, timesD, in.size[kAxisD])
                                    .every(kAxisH, j, timesH, in.size[kAxisH])
                                    .every(kAxisW, i, timesW, in.size[kAxisW])));
            }
        }
    }
    return NetStatus::ok;
}

}  // namespace

NetStatus resizeBilinear(TovN_Net_Stru* net, ResizeBilinearOp& op) {
    return resizeBilinearAs<float, float>(net, op, [](float a, float b, float c, float d, float x, float y) {
        // Blends along the width in the upper and the lower row, then between the two results
        // along the height.
        return interpolate(interpolate(a, b, x), interpolate(c, d, x), y);
    });
}

NetStatus resizeBilinearQuant(TovN_Net_Stru* net, ResizeBilinearOp& op) {
    // The remainder keeps the shift count below 32.
    const int bits = op.frac_bits % 32;
    // The fractions are integers here, and all three blends use the same number of fraction bits.
    // The result is brought into the 8-bit range only at the end.
    return resizeBilinearAs<uint8_t, int32_t>(net, op, [bits](int a, int b, int c, int d, int x, int y) {
        return clampU8(interpolate(interpolate(a, b, x, bits), interpolate(c, d, x, bits), y, bits));
    });
}

NetStatus resizeNearest(TovN_Net_Stru* net, ResizeNearestOp& op) {
    return holds<float>(bottom(net, op)) ? resizeNearestAs<float>(net, op) : kSkipped;
}

NetStatus resizeNearestQuant(TovN_Net_Stru* net, ResizeNearestOp& op) {
    return forIntegers(bottom(net, op), top(net, op), NetStatus::invalid,
                       [&](auto element) { return resizeNearestAs<decltype(element)>(net, op); });
}

NetStatus upsample(TovN_Net_Stru* net, UpsampleOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const int stride = static_cast<int>(op.stride);
    NN_TRY(repeat(bottom(net, op), top(net, op), 1, stride, stride));
    const auto out = tensor<float>(top(net, op));
    // The factor is applied in place after the copying, and just to the first image, since that is
    // all repeat() has filled. An output without images is left alone.
    std::for_each_n(out.data, out.n > 0 ? out.item : 0, [&](float& v) { v *= op.scale; });
    return NetStatus::ok;
}

// The stored integers are repeated as they are, so the output has to share the input's scale and
// zero point.
NetStatus upsampleQuant(TovN_Net_Stru* net, UpsampleOp& op) {
    if (!holdsIntegers(bottom(net, op))) return kSkipped;
    const int stride = static_cast<int>(op.stride);
    return repeat(bottom(net, op), top(net, op), 1, stride, stride);
}

// Depth, height and width each have their own repeat count, and the values stay unchanged.
NetStatus upsample3d(TovN_Net_Stru* net, Upsample3dOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    return repeat(bottom(net, op), top(net, op), static_cast<int>(op.factor_d), static_cast<int>(op.factor_h),
                  static_cast<int>(op.factor_w));
}

}  // namespace tov::nn::portable
