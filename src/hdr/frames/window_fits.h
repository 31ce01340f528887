// What all guided filters with repeated edges share: sums over windows, a fit in each, and the mean of the
// fits.
#pragma once

#include <algorithm>
#include <limits>

#include "mat/box_sums.h"
#include "tovalin/types.h"

namespace tov {

/// What is filtered of a picture of width x height pixels.
struct FilteredPart {
    int width, height;
    __tag_rect rect;
    /// Rows are cut into so many bands, and the mean of the fits goes no farther than its band: beyond, the
    /// nearest row and column repeat. Windows of samples end at the picture's edges alone.
    int bands = 1;
};

/// Calls fill(y, first, end, out) for rows of the picture, which writes S samples for each pixel; fit(sum,
/// out) for each window, where sum(s) is that of sample s, which writes C numbers; and use(y, mean) for each
/// row of the part, where mean(x, c) is that of number c around x, rounded towards 0.
template <int S, int C, class Fill, class Fit, class Use>
Status forMeanFits(QcvParallelPool* pool, const FilteredPart& part, int radius, const Fill& fill,
                   const Fit& fit, const Use& use) {
    const __tag_rect& r = part.rect;
    const int width = r.right - r.left, height = r.bottom - r.top;
    if (width < 1 || height < 1) return Status::ok;
    const int firstCol = std::max(r.left - radius, 0), firstRow = std::max(r.top - radius, 0);
    const int cols = std::min(r.right + radius, part.width) - firstCol;
    const int rows = std::min(r.bottom + radius, part.height) - firstRow;
    const auto samples = Buf<int32_t>::alloc(S * int64_t{cols} * rows);
    const auto fits = Buf<int32_t>::alloc(C * int64_t{width} * height);
    if (!samples || !fits) return Status::noMemory;
    const Plane<int32_t> in = samples.plane(S * cols, rows), numbers = fits.plane(C * width, height);

    forEachRow(pool, rows, [&](int y) { fill(firstRow + y, firstCol, firstCol + cols, in.row(y)); });
    TOV_TRY(forBoxSums<S>(pool, Plane<const int32_t>(in), radius,
                          [&](int y, const uint32_t* low, const uint32_t* high) {
                              const int row = firstRow + y - r.top;
                              if (row < 0 || row >= height) return;
                              int32_t* out = numbers.row(row);
                              for (int i = S * (r.left - firstCol), x = 0; x < width; ++x, i += S, out += C) {
                                  fit([=](int s) { return static_cast<int>(high[i + s] - low[i + s]); }, out);
                              }
                          }));
    const int count = (2 * radius + 1) * (2 * radius + 1);
    for (int band = 0, first = 0; band < part.bands; ++band) {
        const int end = first + (height - first) / (part.bands - band);
        if (end == first) continue;
        TOV_TRY(forBoxSums<C>(pool, Plane<const int32_t>(numbers.rows(first, end)), radius,
                              [&](int y, const uint32_t* low, const uint32_t* high) {
                                  use(r.top + first + y, [=](int x, int c) {
                                      const int i = C * (x - r.left) + c;
                                      return static_cast<int>(high[i] - low[i]) / count;
                                  });
                              }));
        first = end;
    }
    return Status::ok;
}

/// a in 1/1024, b in 1/16 levels.
struct FittedLine {
    int a, b;
};

/// The line through a window of `count` pixels with these sums of p, I, I p and I I. `top` is the value of p
/// that fills a window.
inline FittedLine fitLine(int p, int i, int ip, int ii, int count, double eps, int top = 255) {
    if (p <= 0 || p >= top * count) return {0, 16 * p / count};  // flat windows keep their value exactly
    const double share = 1.0 / count;
    const double meanI = i * share, meanP = p * share;
    const double a = (ip * share - meanI * meanP) / (eps + (ii * share - meanI * meanI));
    const double b = meanP - a * meanI;
    return {static_cast<int>(std::clamp(a, -32.0, 32.0) * 1024),
            static_cast<int>(std::clamp(b, -4096.0, 4096.0) * 16)};
}

}  // namespace tov
