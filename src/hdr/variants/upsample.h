// Maps that were made at 1 / 2^shift of a frame's size, back at full size, row by row.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/plane.h"

namespace tov {

inline constexpr uint32_t kMostShift = 15;

/// The row between two source rows, `below` / 2^shift of the way down.
template <class T>
struct UpsampledRow {
    const T *upper, *lower;
    int width;  ///< of the source
    int below;
    uint32_t shift;

    UpsampledRow(Plane<const T> source, int row, int fraction, uint32_t by)
        : upper(source.row(std::clamp(row >= source.height - 1 ? row : row - 1, 0, source.height - 1))),
          lower(source.row(std::clamp(row, 0, source.height - 1))),
          width(source.width),
          below(fraction),
          shift(by) {}

    /// Columns x0 to x1 - 1.
    void write(T* out, int x0, int x1) const {
        if (shift == 0) {
            for (int x = x0; x < x1; ++x) out[x] = lower[std::min(x, width - 1)];
            return;
        }
        // Products of 32 bits are enough for the shifts that are used.
        constexpr uint32_t kNarrow = sizeof(T) == 1 ? 11 : sizeof(T) == 2 ? 7 : 0;
        shift <= kNarrow ? interpolate<int32_t>(out, x0, x1) : interpolate<int64_t>(out, x0, x1);
    }

  private:
    template <class Sum>
    void interpolate(T* out, int x0, int x1) const {
        const int64_t last = (int64_t{width} - 1) << shift;
        int x = x0;
        while (x < x1 && x < last) {
            const int i = x >> shift, first = i << shift,
                      end = static_cast<int>(std::min({int64_t{i + 1} << shift, last, int64_t{x1}}));
            const Sum left = between<Sum>(i), step = between<Sum>(i + 1) - left;
            for (; x < end; ++x)
                out[x] = static_cast<T>(((left << shift) + step * (x - first)) >> (2 * shift));
        }
        if (x >= x1) return;
        const int i = std::max(width - 2, 0), next = std::min(i + 1, width - 1);
        const Sum left = between<Sum>(i), step = between<Sum>(next) - left, most = (Sum{1} << shift) - 1;
        std::fill(out + x, out + x1, static_cast<T>(((left << shift) + step * most) >> (2 * shift)));
    }

    /// Times 2^shift.
    template <class Sum>
    Sum between(int i) const {
        const Sum a = upper[i], b = lower[i];
        return (a << shift) + (b - a) * below;
    }
};

}  // namespace tov
