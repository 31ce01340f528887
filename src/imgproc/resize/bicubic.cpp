/*
 * Resizes a part of an 8-bit plane with a four-by-four cubic filter in integers. Each destination
 * position becomes a source index and a fraction in 1/1024, which picks four weights from a table
 * built at compile time. Column positions come from cubicColumns and must match the widths that
 * the core is then given. The core takes four horizontally filtered rows from a RowCache for each
 * output row and blends them; only that last step scales the sums back to bytes.
 */
#include "imgproc/resize/bicubic.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "imgproc/resize/arguments.h"
#include "imgproc/resize/row_cache.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

/// The weights of the samples at -1, 0, 1 and 2 for a fraction of 1/1024.
using Taps = std::array<int16_t, 4>;

constexpr double cubicKernel(double t) {
    return t <= 1 ? (1.5 * t - 2.5) * t * t + 1 : ((-0.5 * t + 2.5) * t - 4) * t + 2;
}

// Weights needn't add up to 1024: a fraction of 512 gives -63, 576, 576, -63, which is 1026.
constexpr std::array<Taps, 1025> qcvCubicWeights = [] {
    // Truncation after adding a half: negative weights lose up to one unit.
    const auto weight = [](double t) { return static_cast<int16_t>(1024 * cubicKernel(t) + 0.5); };
    std::array<Taps, 1025> taps{};
    for (int f = 0; f <= 1024; ++f) {
        const double t = f / 1024.0;
        taps[static_cast<size_t>(f)] = {weight(1 + t), weight(t), weight(1 - t), weight(2 - t)};
    }
    return taps;
}();

CubicPosition cubicPosition(int i, float scale, int origin) {
    const float at = std::fma(static_cast<float>(i), scale, static_cast<float>(origin));
    const int index = static_cast<int>(at);
    // Rounding can reach 1024: 2.9998 gives index 2 and fraction 1024, hence the table's 1025th
    // entry, which takes the next sample whole.
    return {index, static_cast<int>((at - static_cast<float>(index)) * 1024 + 0.5f)};
}

/// Filters a row at every destination column.
struct HorizontalPass {
    int srcWidth, width;
    CubicColumns columns;

    void operator()(const uint8_t* src, int32_t* out) const {
        const auto clamped = [&](int x) {
            const Taps& w = qcvCubicWeights[static_cast<size_t>(columns.at[x].fraction)];
            int sum = 0;
            for (int k = 0; k < 4; ++k) {
                sum +=
                    w[static_cast<size_t>(k)] * src[std::clamp(columns.at[x].index + k - 1, 0, srcWidth - 1)];
            }
            out[x] = sum;
        };
        // In sources under three columns `last` can lie before `first`; the maximum empties the
        // middle loop and keeps the final one from repeating columns.
        const int last = std::max(columns.first, columns.last);
        for (int x = 0; x < columns.first; ++x) clamped(x);
        for (int x = columns.first; x < last; ++x) {
            const Taps& w = qcvCubicWeights[static_cast<size_t>(columns.at[x].fraction)];
            const uint8_t* const s = src + columns.at[x].index - 1;
            out[x] = w[0] * s[0] + w[1] * s[1] + w[2] * s[2] + w[3] * s[3];
        }
        for (int x = last; x < width; ++x) clamped(x);
    }
};

void blendRows(const int32_t* a, const int32_t* b, const int32_t* c, const int32_t* d, const Taps& taps,
               int width, uint8_t* __restrict out) {
    const int wa = taps[0], wb = taps[1], wc = taps[2], wd = taps[3];
    for (int x = 0; x < width; ++x) {
        // Both passes scale by 1024, so 20 bits go, after adding half. Flat 255 with both
        // fractions at 512 gives 256, hence the clamp.
        const int sum = (wa * a[x] + wb * b[x] + wc * c[x] + wd * d[x] + (1 << 19)) >> 20;
        out[x] = static_cast<uint8_t>(sum < 0 ? 0 : sum > 255 ? 255 : sum);
    }
}

}  // namespace

CubicColumns cubicColumns(int srcWidth, CubicSpan part, int width, CubicPosition* room) {
    const float scale = static_cast<float>(part.size) / static_cast<float>(width);
    for (int x = 0; x < width; ++x) room[x] = cubicPosition(x, scale, part.first);
    // Counts the columns below an index; positions ascend, so a binary search works. Resizing 4
    // columns to 8 gives indices 0, 0, 1, 1, 2, 2, 3, 3: only columns 2 and 3 have all four
    // samples inside.
    const auto before = [&](int index) {
        const auto end =
            std::partition_point(room, room + width, [&](CubicPosition p) { return p.index < index; });
        return static_cast<int>(end - room);
    };
    return {room, before(1), before(srcWidth - 2)};
}

void qcvResizeBicubicCore(Plane<const uint8_t> src, CubicSpan part, Plane<uint8_t> dst,
                          const CubicColumns& columns, int32_t* rows, int first, int end) {
    // Taken from the full height, not from `first` and `end`, so a row's position is the same in
    // every band.
    const float scale = static_cast<float>(part.size) / static_cast<float>(dst.height);
    const HorizontalPass pass{src.width, dst.width, columns};
    RowCache cache(src, dst.width, rows, pass);
    for (int y = first; y < end; ++y) {
        const CubicPosition at = cubicPosition(y, scale, part.first);
        const int32_t* const around[] = {cache[at.index - 1], cache[at.index], cache[at.index + 1],
                                         cache[at.index + 2]};
        blendRows(around[0], around[1], around[2], around[3],
                  qcvCubicWeights[static_cast<size_t>(at.fraction)], dst.width, dst.row(y));
    }
}

}  // namespace tov
