#include "mat/edges.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

/// The rows above and below y, mirrored at the edges.
struct Rows {
    const uint8_t *above, *here, *below;

    Rows(const uint8_t* a, const uint8_t* h, const uint8_t* b) : above(a), here(h), below(b) {}
    Rows(Plane<const uint8_t> src, int y)
        : above(src.row(borderInterpolate(y - 1, src.height, kBorderReflect101))),
          here(src.row(y)),
          below(src.row(borderInterpolate(y + 1, src.height, kBorderReflect101))) {}
};

template <int Side, int Middle>
void rowDx(const Rows& r, int width, int16_t* __restrict out) {
    for (int x = 1; x < width - 1; ++x) {
        const int a = r.above[x + 1] - r.above[x - 1], c = r.here[x + 1] - r.here[x - 1];
        const int b = r.below[x + 1] - r.below[x - 1];
        out[x] = static_cast<int16_t>(Side * (a + b) + Middle * c);
    }
    out[0] = out[width - 1] = 0;
}

template <int Side, int Middle>
void rowDy(const Rows& r, int width, int16_t* __restrict out) {
    const auto d = [&](int x) { return r.below[x] - r.above[x]; };
    for (int x = 1; x < width - 1; ++x)
        out[x] = static_cast<int16_t>(Side * (d(x - 1) + d(x + 1)) + Middle * d(x));
    const int last = width - 1, inner = std::max(last - 1, 0), second = std::min(1, last);
    out[0] = static_cast<int16_t>(2 * Side * d(second) + Middle * d(0));
    out[last] = static_cast<int16_t>(2 * Side * d(inner) + Middle * d(last));
}

using RowFunction = void (*)(const Rows&, int, int16_t*);

/// A single column has no derivative in any direction.
void deriveRow(Plane<const uint8_t> src, int y, int16_t* out, RowFunction row) {
    if (src.width < 2) {
        out[0] = 0;
        return;
    }
    row(Rows(src, y), src.width, out);
}

void derive(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst, RowFunction row) {
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) deriveRow(src, y, dst.row(y), row);
    });
}

void capRow(const int16_t* __restrict gradient, int width, int16_t threshold, int16_t cap,
            uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        const int16_t g = gradient[x];
        const int16_t size = std::min(std::max(g, static_cast<int16_t>(-g)), cap);
        out[x] = static_cast<uint8_t>(size >= threshold ? size : 0);
    }
}

/// Works on a few hundred columns at a time, so that no memory is needed for the derivatives.
void capGradient(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int threshold, int cap,
                 RowFunction derivative) {
    constexpr int kBlock = 512;
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        int16_t gradient[kBlock + 2];
        for (int y = first; y < end; ++y) {
            const Rows rows(src, y);
            for (int x = 0; x < src.width; x += kBlock) {
                // A column more on either side: what comes out for these counts at the image's edges only.
                const int from = std::max(x - 1, 0), to = std::min(x + kBlock + 1, src.width);
                derivative({rows.above + from, rows.here + from, rows.below + from}, to - from, gradient);
                capRow(gradient + (x - from), std::min(kBlock, src.width - x),
                       static_cast<int16_t>(threshold), static_cast<int16_t>(cap), dst.row(y) + x);
            }
        }
    });
}

/// A pixel of the edge map: above the low threshold and perhaps connected to an edge, no edge, edge.
enum : uint8_t { kMaybe = 0, kNone = 1, kEdge = 2 };

/// A row of the search. The magnitudes have a 0 before and behind them.
struct GradientRow {
    int32_t* magnitude;
    int16_t *dx, *dy;
};

void magnitudes(const GradientRow& r, int width, bool squared) {
    const int16_t* __restrict const dx = r.dx;
    const int16_t* __restrict const dy = r.dy;
    int32_t* __restrict const out = r.magnitude;
    if (squared) {
        for (int x = 0; x < width; ++x) out[x] = dx[x] * dx[x] + dy[x] * dy[x];
    } else {
        for (int x = 0; x < width; ++x) out[x] = std::abs(int{dx[x]}) + std::abs(int{dy[x]});
    }
}

/// Keeps the pixels whose gradient is a local maximum along its own direction, in steps of 45 degrees. All
/// directions are looked at, which lets whole vectors go through without a branch.
void suppress(const int32_t* __restrict above, const GradientRow& row, const int32_t* __restrict below,
              int width, int low, int high, uint8_t* __restrict map) {
    const int32_t* __restrict const here = row.magnitude;
    const int16_t* __restrict const dx = row.dx;
    const int16_t* __restrict const dy = row.dy;
    for (int x = 0; x < width; ++x) {
        const int32_t m = here[x];
        const int ax = std::abs(int{dx[x]}), ay = std::abs(int{dy[x]}) << 15;
        const int across = (m > here[x - 1]) & (m >= here[x + 1]);
        const int down = (m > above[x]) & (m >= below[x]);
        const int falling = (m > above[x - 1]) & (m > below[x + 1]);
        const int rising = (m > above[x + 1]) & (m > below[x - 1]);
        const int diagonal = (dx[x] ^ dy[x]) < 0 ? rising : falling;
        const int steep = ay > 79109 * ax ? down : diagonal;  // tan 67.5 degrees
        const int peak = ay < 13573 * ax ? across : steep;    // tan 22.5 degrees
        map[x] = !(peak & (m > low)) ? kNone : m > high ? kEdge : kMaybe;
    }
}

/// The edge map of one band, with a frame of kNone around it.
class EdgeMap {
  public:
    /// `map` has room for the frame, `stack` for every pixel and one more.
    EdgeMap(uint8_t* map, int32_t* stack, int width, int height)
        : map_(map), stack_(stack), width_(width), height_(height), pitch_(width + 2) {
        std::memset(row(-1) - 1, kNone, static_cast<size_t>(pitch_));
        std::memset(row(height) - 1, kNone, static_cast<size_t>(pitch_));
        for (int y = 0; y < height; ++y) row(y)[-1] = row(y)[width] = kNone;
    }

    uint8_t* row(int y) const { return map_ + static_cast<ptrdiff_t>(y + 1) * pitch_ + 1; }

    /// Makes an edge of every pixel that can be reached from one over pixels that may be.
    void connect() {
        int64_t depth = 0;
        for (int y = 0; y < height_; ++y) {
            const uint8_t* const p = row(y);
            const auto at = static_cast<int32_t>(p - map_);
            for (int x = 0; x < width_; ++x) {
                stack_[depth] = at + x;
                depth += p[x] == kEdge;
            }
        }
        const int32_t around[] = {-1, 1, -pitch_ - 1, -pitch_, -pitch_ + 1, pitch_ - 1, pitch_, pitch_ + 1};
        while (depth > 0) {
            const int32_t at = stack_[--depth];
            for (const int32_t step : around) {
                if (map_[at + step] != kMaybe) continue;
                map_[at + step] = kEdge;
                stack_[depth++] = at + step;
            }
        }
    }

  private:
    uint8_t* map_;
    int32_t* stack_;
    int width_, height_, pitch_;
};

struct Thresholds {
    bool squared;
    int low, high;
};

/// Rows `first` to `end`, as if the image had no others: only the derivatives see the rows around.
void detectBand(Plane<const uint8_t> src, Plane<uint8_t> dst, int first, int end, Thresholds t,
                GradientRow (&ring)[3], EdgeMap map) {
    const int width = src.width;
    const auto fill = [&](int y, const GradientRow& row) {
        if (y == end) {
            std::fill_n(row.magnitude, width, 0);
            return;
        }
        deriveRow(src, y, row.dx, rowDx<1, 2>);
        deriveRow(src, y, row.dy, rowDy<1, 2>);
        magnitudes(row, width, t.squared);
    };
    fill(first, ring[1]);
    for (int y = first; y < end; ++y) {
        fill(y + 1, ring[2]);
        suppress(ring[0].magnitude, ring[1], ring[2].magnitude, width, t.low, t.high, map.row(y - first));
        std::rotate(ring, ring + 1, ring + 3);
    }
    map.connect();
    for (int y = first; y < end; ++y) {
        const uint8_t* const from = map.row(y - first);
        uint8_t* __restrict const to = dst.row(y);
        for (int x = 0; x < width; ++x) to[x] = from[x] == kEdge ? 255 : 0;
    }
}

int wholeThreshold(double t, bool squared) {
    if (squared) {
        t = std::min(t, 32767.0);
        if (t > 0) t *= t;
    }
    return truncSat<int32_t>(t + 0.5);
}

}  // namespace

void sobelDx(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst) {
    derive(pool, src, dst, rowDx<1, 2>);
}
void scharrDx(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst) {
    derive(pool, src, dst, rowDx<3, 10>);
}
void sobelDy(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst) {
    derive(pool, src, dst, rowDy<1, 2>);
}
void scharrDy(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst) {
    derive(pool, src, dst, rowDy<3, 10>);
}

void edgeGradientThreshold(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int threshold,
                           int cap) {
    capGradient(pool, src, dst, threshold, cap, rowDx<1, 2>);
    for (int y = 0; y < dst.height; ++y) dst.at(0, y) = dst.at(dst.width - 1, y) = static_cast<uint8_t>(cap);
}

void edgeGradientThreshold2(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            int threshold, int cap) {
    capGradient(pool, src, dst, threshold, cap, rowDy<1, 2>);
}

Status edgeDetect(QcvParallelPool* pool, int bandCount, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  bool squared, double low, double high, PlatMemHandle memory) {
    const int width = src.width, height = src.height;
    // Edges are followed within a band, so the same bands run without a pool, too.
    const BandRule rule = bands(bandCount, 4);
    const int areas = std::max(rule.count, 1);
    const int64_t pitch = int64_t{width} + 2;
    const Buf<int32_t> magnitudes = Buf<int32_t>::zeroed(3 * pitch * areas, memory);
    const Buf<int16_t> derivatives = Buf<int16_t>::alloc(6 * pitch * areas, memory);
    const Buf<uint8_t> maps = Buf<uint8_t>::alloc(pitch * (height + 2 * areas), memory);
    const Buf<int32_t> stacks = Buf<int32_t>::alloc(int64_t{width} * height + areas, memory);
    if (!magnitudes || !derivatives || !maps || !stacks) return Status::noMemory;

    const Thresholds thresholds{squared, wholeThreshold(low, squared), wholeThreshold(high, squared)};
    forBands(pool, height, rule, [&](int first, int end, int band) {
        GradientRow ring[3];
        for (int i = 0; i < 3; ++i) {
            const int64_t at = pitch * (3 * band + i);
            ring[i] = {magnitudes.data() + at + 1, derivatives.data() + 2 * at,
                       derivatives.data() + 2 * at + width};
        }
        const EdgeMap map(maps.data() + pitch * (first + 2 * band),
                          stacks.data() + int64_t{width} * first + band, width, end - first);
        detectBand(src, dst, first, end, thresholds, ring, map);
    });
    return Status::ok;
}

}  // namespace tov
