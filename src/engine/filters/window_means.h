// Means over square windows of several values per pixel, row by row: the next step of a computation takes
// them while they are in the cache, and no plane of means is stored.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "base/buf.h"
#include "base/status.h"
#include "engine/filters/unroll.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// out[i] = the sum of row[i] to row[i + side - 1]. Sums of 1, 2, 4... values are built from each other, and
/// `side` is put together from them: few additions, and none of the rounding that long running sums collect.
/// `spare` has room for 2 (count + side) values.
template <class T>
void sumWindows(const T* row, int count, int side, T* spare, T* __restrict out) {
    std::fill_n(out, count, T(0));
    for (int length = 1, offset = 0;; length *= 2) {
        if (side & length) {
            for (int i = 0; i < count; ++i) out[i] += row[offset + i];
            offset += length;
        }
        if (2 * length > side) return;
        T* __restrict const next = row == spare ? spare + count + side : spare;
        const T* const further = row + length;
        for (int i = 0; i < count + side - 2 * length; ++i) next[i] = row[i] + further[i];
        row = next;
    }
}

/// Moves the sums down the window on by one row.
template <class T, class Value>
void addRow(Value entering, int width, T* __restrict column) {
    for (int x = 0; x < width; ++x) column[x] += entering(x);
}
template <class T, class Value>
void exchangeRow(Value entering, Value leaving, int width, T* __restrict column) {
    for (int x = 0; x < width; ++x) column[x] += entering(x) - leaving(x);
}

/// Means from the sums of windows of side x side pixels. The sums of whole numbers fit into 31 bits, and
/// signed numbers convert faster.
template <class T>
void scaleRow(const T* sums, int width, int side, float* __restrict means) {
    using Signed = std::conditional_t<std::is_integral_v<T>, int32_t, T>;
    const float scale = 1.0f / static_cast<float>(side * side);
    for (int x = 0; x < width; ++x) means[x] = static_cast<float>(static_cast<Signed>(sums[x])) * scale;
}

struct WindowShape {
    int width, height;  ///< of the image
    int radius;
};

/// Calls use(y, means) for every row, where means[k] holds the means of value k over the (2 radius + 1)^2
/// pixels around each pixel of the row, edge pixels repeated outside. values(k, y) returns the function that
/// gives value k, a constant, at the column x of row y. T is float, or uint32_t, in which sums of whole
/// numbers up to 65025 are exact up to a radius of 90.
template <int count, class T, class Values, class Use>
Status forWindowMeans(QcvParallelPool* pool, WindowShape shape, Values values, Use use) {
    const auto [width, height, radius] = shape;
    const int side = 2 * radius + 1;
    const int64_t padded = int64_t{width} + side;
    const BandRule rule = bands(8);
    const int64_t perBand = (count + 2) * padded + width;
    const auto scratch = Buf<T>::alloc(rule.count * perBand);
    const auto results = Buf<float>::alloc(int64_t{rule.count} * count * width);
    if (!scratch || !results) return Status::noMemory;

    forBands(pool, height, rule, [&, w = width, h = height, r = radius](int first, int end, int band) {
        T* const columns = scratch.data() + band * perBand;  // of each value, the sums down the window
        T* const spare = columns + count * padded;
        T* const sums = spare + 2 * padded;
        const float* means[count];
        const auto inside = [h](int y) { return std::clamp(y, 0, h - 1); };

        std::fill_n(columns, count * padded, T(0));
        for (int y = first - r; y <= first + r; ++y) {
            unroll<count>([&](auto k) { addRow(values(k, inside(y)), w, columns + k * padded + r); });
        }
        for (int y = first; y < end; ++y) {
            unroll<count>([&](auto k) {
                T* const column = columns + k * padded + r;
                if (y > first) exchangeRow(values(k, inside(y + r)), values(k, inside(y - r - 1)), w, column);
                std::fill_n(column - r, r, column[0]);
                std::fill_n(column + w, r, column[w - 1]);
                sumWindows(column - r, w, side, spare, sums);
                float* const mean = results.data() + (int64_t{band} * count + k) * w;
                scaleRow(sums, w, side, mean);
                means[k] = mean;
            });
            use(y, means);
        }
    });
    return Status::ok;
}

}  // namespace tov
