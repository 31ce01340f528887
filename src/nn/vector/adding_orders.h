// Orders in which float convolutions add up what a window sees. Most add one product after the other to the
// sum. The others are here: networks give the same numbers on every device, to the last bit, only if each
// kernel keeps to its own, which may be another one for the last columns of a row.
#pragma once

#include "tensor/lanes.h"

namespace tov::nn::vector {

using LaneMask = Vec<int32_t, kLanes>;

/// A window over one map, for some neighbouring outputs.
struct Taps {
    const float* weights;
    const float* pixels;
    const ptrdiff_t* offsets;
    int count;
    LaneMask upper;  ///< outputs in the upper one of two rows that are computed together

    /// Weight times pixel, rounded.
    Lanes operator[](int t) const { return lanesOf(weights[t]) * pixel(t); }
    /// Adds tap t with one rounding.
    Lanes addTo(Lanes sum, int t) const {
        return multiplyAdd<Rounding::fused>(lanesOf(weights[t]), pixel(t), sum);
    }
    /// Taps first, first + step, ..., n of them.
    Lanes total(int first, int step, int n) const {
        Lanes sum = (*this)[first];
        TOV_UNROLL for (int i = 1; i < n; ++i) sum += (*this)[first + i * step];
        return sum;
    }

  private:
    Lanes pixel(int t) const { return load<Lanes>(pixels + offsets[t]); }
};

struct WindowFirst {
    static Lanes add(Lanes sum, const Taps& p) { return sum + p.total(0, 1, p.count); }
};

struct SquareOf2 {
    static Lanes add(Lanes sum, const Taps& p) { return sum + ((p[0] + p[2]) + (p[1] + p[3])); }
};

struct ColumnsOf3 {
    static Lanes add(Lanes sum, const Taps& p) {
        return (p.total(0, 3, 3) + p.total(1, 3, 3)) + (p.total(2, 3, 3) + sum);
    }
};

struct ColumnsOf5 {
    static Lanes add(Lanes sum, const Taps& p) {
        const auto column = [&](int j) { return p.total(j, 5, 5); };
        return sum + (column(4) + ((column(0) + column(2)) + (column(1) + column(3))));
    }
};

/// Column j together with what row j has in the last column.
struct LanesOf5 {
    static Lanes add(Lanes sum, const Taps& p) {
        const auto lane = [&](int j) {
            return select(p.upper, p[j] + p.total(j + 5, 5, 4), p.total(j, 5, 5)) + p[j * 5 + 4];
        };
        return sum + (p[24] + ((lane(0) + lane(2)) + (lane(1) + lane(3))));
    }
};

struct RowsOf6 {
    static Lanes add(Lanes sum, const Taps& p) {
        for (int t = 0; t < p.count; t += 6) {
            sum = (sum + (p[t + 3] + (p[t + 2] + (p[t] + p[t + 1])))) + (p[t + 4] + p[t + 5]);
        }
        return sum;
    }
};

/// Of 3x3 windows: every other tap goes to the sum, the rest to one of its own.
struct Alternating {
    static Lanes add(Lanes sum, const Taps& p) {
        Lanes other = p[1];
        TOV_UNROLL for (int t = 0; t < 9; t += 2) sum = p.addTo(sum, t);
        TOV_UNROLL for (int t = 3; t < 9; t += 2) other = p.addTo(other, t);
        return sum + other;
    }
};

/// Of 3x3 windows: a sum for each column.
struct FusedColumns {
    static Lanes add(Lanes sum, const Taps& p) {
        Lanes second{}, third{};
        TOV_UNROLL for (int t = 0; t < 9; t += 3) {
            sum = p.addTo(sum, t);
            second = p.addTo(second, t + 1);
            third = p.addTo(third, t + 2);
        }
        return third + (sum + second);
    }
};

/// Of 4x4 windows: a sum for each column, from the first row's product on.
struct Patches {
    static Lanes add(Lanes sum, const Taps& p) {
        const auto column = [&](int j) { return p.addTo(p.addTo(p.addTo(p[j], j + 4), j + 8), j + 12); };
        return sum + ((column(0) + column(1)) + (column(2) + column(3)));
    }
};

}  // namespace tov::nn::vector
