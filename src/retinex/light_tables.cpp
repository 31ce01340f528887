/*
 * Prepares the curves and weights that the enhancer looks up for its pixels. The logarithms and
 * the detail factors don't depend on the picture, so each table is built on its first use and then
 * shared. The gain curve is worked out anew for each strength into a buffer that belongs to the
 * caller. Border weights are made once for a picture's size and then read by row and column.
 */
#include "retinex/light_tables.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "tovalin/toolkit/light_tools.h"

namespace tov {

const std::array<int16_t, 256>& kdl_log_table() {
    static const auto table = [] {
        std::array<int16_t, 256> t;
        for (size_t i = 0; i < t.size(); ++i) {
            // Adding 1 keeps level 0 away from the logarithm of zero.
            t[i] = static_cast<int16_t>(1024 * std::log(static_cast<double>(i + 1)));
        }
        return t;
    }();
    return table;
}

const std::array<uint16_t, 3072>& KdlDivTable() {
    static const auto table = [] {
        std::array<uint16_t, 3072> t;
        // Index 0 has no quotient and takes the upper limit, which also holds for indices 1 to 10;
        // 11 gives 31279.
        t[0] = 32767;
        for (unsigned i = 1; i < t.size(); ++i) {
            t[i] = static_cast<uint16_t>(std::min(32767u, (344064 + i / 2) / i));
        }
        return t;
    }();
    return table;
}

Buf<int16_t> kdlGetRetinexGainLUT(double strength) {
    constexpr int kCentre = 32768;
    Buf<int16_t> table = Buf<int16_t>::alloc(2 * kCentre);
    if (!table) return table;
    const double a = 1.33 * strength;
    // The 0.0625 keeps the root above zero at strength 0. The gain is then 1 everywhere, and every
    // entry becomes 256.
    const double c = 8 / (std::pow(std::fabs(a) + 0.0625, 0.25) * 1024);
    const int limit = truncSat<int>(256 * std::exp(a));
    struct Pair {
        int more, less;
    };
    const auto sample = [&](int k) {
        const double gain = std::exp(a * std::tanh(k * c / 2));
        // Below the wanted light the factor only falls from 256 towards 230: a gain of 2 gives
        // 12.8 + 230.9, cut to 243.
        return Pair{truncSat<int>(256 * gain + 0.5), truncSat<int>(25.6 / gain + 230.9)};
    };
    const auto put = [&](int d, int more, int less) {
        table[kCentre + d] = static_cast<int16_t>(std::min(more, 32767));
        table[kCentre - d] = static_cast<int16_t>(less);
    };

    // The curve is smooth enough for every fourth entry to be worked out.
    put(0, 256, 256);
    Pair now = sample(1);
    int d = 1;
    // Sample k belongs to distance 4k - 3, and the three entries after it are interpolated. The
    // loop ends early once the curve has reached its limit; the bound on k ends it at distance
    // 32764, within the table.
    for (int k = 1; k < 8192 && now.more != limit; ++k, d += 4) {
        const Pair next = sample(k + 1);
        put(d, now.more, now.less);
        put(d + 1, (3 * now.more + next.more + 2) >> 2, (3 * now.less + next.less + 2) >> 2);
        put(d + 2, (now.more + next.more + 1) >> 1, (now.less + next.less + 1) >> 1);
        put(d + 3, (now.more + 3 * next.more + 2) >> 2, (now.less + 3 * next.less + 2) >> 2);
        now = next;
    }
    for (; d < kCentre; ++d) put(d, now.more, now.less);
    // Distance -32768 has no positive counterpart, so put never writes its entry.
    table[0] = table[1];
    return table;
}

BorderWeights::BorderWeights(int width, int height, float reduce) : width_(width), height_(height) {
    KNS_FOR_BOKEH::compute_the_position_reduce(nullptr, width, height, nullptr, weights_.data(), 0.7f, reduce,
                                               1);
}

const int* BorderWeights::compute_the_line_reduce(int y) const {
    const int step = height_ / 128, distance = y < height_ / 2 ? y : height_ - 1 - y;
    const int64_t reciprocal = div0(32768, step);
    // Distance to the nearer edge over the step, by a reciprocal in 32768ths. At a height of 1280,
    // rows 105 and 1174 both give 105 * 3276 >> 15 = 10; the middle is held at 63.
    const auto i = std::min<int64_t>(kSide - 1, distance * reciprocal >> 15);
    return &weights_[static_cast<size_t>(i * kSide)];
}

int BorderWeights::column(int x) const {
    const int step = width_ / 128;
    // A picture narrower than 128 pixels has a step of 0 and takes the innermost column
    // throughout, which also avoids the division.
    return step == 0 ? kSide - 1 : std::min(kSide - 1, std::min(x, width_ - 1 - x) / step);
}

std::array<int, 256> kdlDark_Region_Weight(int method) {
    std::array<int, 256> weights;
    weights.fill(1024);
    for (int i = 0; i < 32 && (method == 1 || method == 2); ++i) {
        const int root = truncSat<int>(std::sqrt(static_cast<float>(i) * 0.03125f) * 1024 + 0.5f);
        // Method 1 rises in a straight line from 256 to 1000 at level 31. Method 2 starts at 0,
        // gives 490 at level 16 and 1007 at 31. Any other method leaves all weights at 1024.
        weights[static_cast<size_t>(i)] =
            method == 1 ? 256 + 24 * i : (i * root + i * i * (32 - i) + 16) >> 5;
    }
    return weights;
}

}  // namespace tov
