/*
 * Derives images by Sobel and Scharr kernels, turns one derivative into a capped strength, and
 * finds edges. edgeDetect first computes both derivatives of the whole image, then hands each band
 * its own slices of the shared buffers. There an EdgeBand thins the gradient to peaks, seeds the
 * strong ones and follows connected weaker ones. Bands don't exchange seeds or magnitudes, so an
 * edge isn't followed from one into the next and the result can depend on how many there are.
 */
#include "engine/mat/edges.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/mat/image_mat.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// The rows above and below y, mirrored at the edges.
struct Rows {
    const uint8_t *above, *here, *below;

    // In an image of 5 rows, row -1 is read from row 1 and row 5 from row 3.
    Rows(Plane<const uint8_t> src, int y)
        : above(src.row(borderInterpolate(y - 1, src.height, kBorderReflect101))),
          here(src.row(y)),
          below(src.row(borderInterpolate(y + 1, src.height, kBorderReflect101))) {}
};

// Differences between the columns left and right, weighted over three rows. With the weights used
// here they reach at most 16 * 255 = 4080, which fits 16 bits.
template <int Side, int Middle>
void rowDx(const Rows& r, int width, int16_t* __restrict out) {
    for (int x = 1; x < width - 1; ++x) {
        const int a = r.above[x + 1] - r.above[x - 1], c = r.here[x + 1] - r.here[x - 1];
        const int b = r.below[x + 1] - r.below[x - 1];
        out[x] = static_cast<int16_t>(Side * (a + b) + Middle * c);
    }
    // Mirrored at the edge, both neighbours are the same pixel and their difference is zero.
    out[0] = out[width - 1] = 0;
}

template <int Side, int Middle>
void rowDy(const Rows& r, int width, int16_t* __restrict out) {
    const auto d = [&](int x) { return r.below[x] - r.above[x]; };
    for (int x = 1; x < width - 1; ++x)
        out[x] = static_cast<int16_t>(Side * (d(x - 1) + d(x + 1)) + Middle * d(x));
    // The mirrored neighbours of column 0 are both column 1, hence the doubled weight below. The
    // limits make an image one column wide use that column itself.
    const int last = width - 1, inner = std::max(last - 1, 0), second = std::min(1, last);
    out[0] = static_cast<int16_t>(2 * Side * d(second) + Middle * d(0));
    out[last] = static_cast<int16_t>(2 * Side * d(inner) + Middle * d(last));
}

using RowFunction = void (*)(const Rows&, int, int16_t*);

void derive(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<int16_t> dst, RowFunction row) {
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) row(Rows(src, y), src.width, dst.row(y));
    });
}

/// The gradient magnitude of 256 columns at a time, so that the derivatives stay in the cache.
void capGradient(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int threshold, int cap,
                 bool alongRows) {
    const auto t = static_cast<int16_t>(threshold), most = static_cast<int16_t>(cap);
    forBands(pool, src.height, bands(8), [&](int first, int end, int) {
        constexpr int kBlock = 256;
        int16_t gradient[kBlock + 2];
        for (int y = first; y < end; ++y) {
            const Rows rows(src, y);
            uint8_t* const out = dst.row(y);
            // Blocks overlap by a column on each side, whose own result is thrown away.
            for (int x = 0; x < src.width; x += kBlock) {
                // With 600 columns, the block at 256 reads columns 255 to 512, which are the 258
                // values that `gradient` holds, and its results start at gradient[1]. The block at
                // 0 has no column before it and starts at gradient[0].
                const int from = std::max(x - 1, 0), to = std::min(x + kBlock + 1, src.width);
                Rows part = rows;
                part.above += from, part.here += from, part.below += from;
                (alongRows ? rowDx<1, 2> : rowDy<1, 2>)(part, to - from, gradient);
                const int16_t* const g = gradient + (x - from);
                const int count = std::min(kBlock, src.width - x);
                for (int i = 0; i < count; ++i) {
                    const auto size = static_cast<int16_t>(g[i] < 0 ? -g[i] : g[i]);
                    const int16_t capped = std::min(size, most);
                    // The cap comes first, so a threshold above it leaves nothing. With threshold
                    // 50 and cap 200, 30 becomes 0, 50 stays and 900 becomes 200.
                    out[x + i] = static_cast<uint8_t>(capped >= t ? capped : 0);
                }
            }
            // The derivative is zero in these columns by construction; they get the full cap
            // instead, whatever the threshold.
            if (alongRows) out[0] = out[src.width - 1] = static_cast<uint8_t>(cap);
        }
    });
}

/// One band of the edge search, with its own memory.
class EdgeBand {
  public:
    /// A map pixel: not yet decided, no edge, edge. The frame around the band holds kNone.
    enum : uint8_t { kMaybe = 0, kNone = 1, kEdge = 2 };

    // The caller owns the memory: three rows of magnitudes and dx.height + 2 rows of map, each two
    // wider than the image, and one stack entry per pixel.
    EdgeBand(Plane<const int16_t> dx, Plane<const int16_t> dy, bool squared, int low, int high,
             int32_t* magnitudes, uint8_t* map, int32_t* stack)
        : dx_(dx),
          dy_(dy),
          squared_(squared),
          low_(low),
          high_(high),
          pitch_(dx.width + 2),
          map_(map),
          stack_(stack) {
        // Starting one entry in leaves a zero at either end, so isPeak can read columns -1 and
        // width.
        for (int i = 0; i < 3; ++i) rows_[i] = magnitudes + i * pitch_ + 1;
        std::fill_n(magnitudes, 3 * pitch_, 0);
        // The frame's top and bottom rows; suppress sets its sides row by row.
        std::memset(map, kNone, static_cast<size_t>(pitch_));
        std::memset(map + static_cast<ptrdiff_t>(dx.height + 1) * pitch_, kNone, static_cast<size_t>(pitch_));
    }

    // While row y is judged, rows_ holds the magnitudes of y - 1, y and y + 1. Rows outside the
    // band count as zero.
    void run(Plane<uint8_t> dst) {
        magnitudes(0, rows_[1]);
        for (int y = 0; y < dx_.height; ++y) {
            if (y + 1 < dx_.height) {
                magnitudes(y + 1, rows_[2]);
            } else {
                std::fill_n(rows_[2], dx_.width, 0);
            }
            suppress(y);
            // Moves the rows up by exchanging pointers. The oldest becomes rows_[2] and is
            // overwritten in the next round.
            std::rotate(rows_, rows_ + 1, rows_ + 3);
        }
        connect();
        for (int y = 0; y < dst.height; ++y) {
            const uint8_t* const from = mapRow(y);
            uint8_t* const to = dst.row(y);
            // Peaks that no seed has reached are still kMaybe and turn into 0 here.
            for (int x = 0; x < dst.width; ++x) to[x] = from[x] == kEdge ? 255 : 0;
        }
    }

  private:
    uint8_t* mapRow(int y) const { return map_ + static_cast<ptrdiff_t>(y + 1) * pitch_ + 1; }

    // Either measure works as long as the thresholds are in the same one, which wholeThreshold
    // sees to.
    void magnitudes(int y, int32_t* out) const {
        const int16_t* const dx = dx_.row(y);
        const int16_t* const dy = dy_.row(y);
        if (squared_) {
            for (int x = 0; x < dx_.width; ++x) out[x] = dx[x] * dx[x] + dy[x] * dy[x];
        } else {
            for (int x = 0; x < dx_.width; ++x) out[x] = std::abs(int{dx[x]}) + std::abs(int{dy[x]});
        }
    }

    /// Whether the gradient at x is a local maximum along its direction.
    bool isPeak(int x, int dx, int dy) const {
        const int32_t* const above = rows_[0];
        const int32_t* const here = rows_[1];
        const int32_t* const below = rows_[2];
        const int32_t m = here[x];
        // Scaled by 2^15 to compare slopes in whole numbers. For dx = 100 and dy = 30, 983040 is
        // below 1357300, so the neighbours left and right decide.
        const int ax = std::abs(dx), ay = std::abs(dy) << 15;
        // Strict on one side only, so that of two equal neighbours the left one remains, rather
        // than both or none.
        if (ay < 13573 * ax) return m > here[x - 1] && m >= here[x + 1];  // tan 22.5 degrees
        if (ay > 79109 * ax) return m > above[x] && m >= below[x];        // tan 67.5 degrees
        // Derivatives of the same sign point along the diagonal from top left to bottom right,
        // those of opposite signs along the other one.
        const int side = (dx ^ dy) < 0 ? -1 : 1;
        return m > above[x - side] && m > below[x + side];
    }

    // Goes from top to bottom, because the choice of seeds looks at the finished map row above.
    void suppress(int y) {
        const int16_t* const dx = dx_.row(y);
        const int16_t* const dy = dy_.row(y);
        uint8_t* const map = mapRow(y);
        map[-1] = map[dx_.width] = kNone;
        bool seeded = false;  // a run of strong peaks needs one seed only
        for (int x = 0; x < dx_.width; ++x) {
            const int32_t m = rows_[1][x];
            if (m <= low_ || !isPeak(x, dx[x], dy[x])) {
                map[x] = kNone;
                seeded = false;
            } else if (!seeded && m > high_ && map[x - pitch_] != kEdge) {
                map[x] = kEdge;
                // Stored as an offset into the map, to which connect adds its steps.
                stack_[depth_++] = static_cast<int32_t>(map + x - map_);
                seeded = true;
            } else {
                // Either a weak peak or a strong one that touches a seed or an edge above; connect
                // reaches the latter through its neighbour.
                map[x] = kMaybe;
            }
        }
    }

    // Spreads from the seeds to all eight neighbours. Marking a pixel before it is pushed keeps it
    // from entering twice, and the frame of kNone stops the search at the border without checks of
    // coordinates.
    void connect() {
        const int32_t around[] = {-1, 1, -pitch_ - 1, -pitch_, -pitch_ + 1, pitch_ - 1, pitch_, pitch_ + 1};
        while (depth_ > 0) {
            const int32_t at = stack_[--depth_];
            for (const int32_t step : around) {
                uint8_t& p = map_[at + step];
                if (p != kMaybe) continue;
                p = kEdge;
                stack_[depth_++] = at + step;
            }
        }
    }

    Plane<const int16_t> dx_, dy_;
    bool squared_;
    int32_t low_, high_;
    int pitch_;
    int32_t* rows_[3];
    uint8_t* map_;
    int32_t* stack_;  // room for every pixel: none enters twice
    int64_t depth_ = 0;
};

int wholeThreshold(double t, bool squared) {
    if (squared) {
        // The square of 32767 still fits 32 bits. A negative threshold isn't squared, as it would
        // turn into a positive one: -3 would act like 9.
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

// Uses the derivative along the rows, and sets the first and last column to `cap`.
void edgeGradientThreshold(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int threshold,
                           int cap) {
    capGradient(pool, src, dst, threshold, cap, true);
}

// Uses the derivative from row to row and leaves the outer columns as computed.
void edgeGradientThreshold2(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            int threshold, int cap) {
    capGradient(pool, src, dst, threshold, cap, false);
}

Status edgeDetect(QcvParallelPool* pool, int bandCount, Plane<const uint8_t> src, Plane<uint8_t> dst,
                  bool squared, double low, double high, PlatMemHandle memory) {
    const int width = src.width, height = src.height;
    const BandRule rule = bands(std::max(bandCount, 1), 4);
    const int64_t pixels = int64_t{width} * height, pitch = width + 2;
    const Buf<int16_t> derivatives = Buf<int16_t>::alloc(2 * pixels, memory);
    const Buf<int32_t> magnitudes = Buf<int32_t>::alloc(3 * pitch * rule.count, memory);
    // Two rows more per band for its frame. If the first band has 100 rows, the second starts at
    // map row 102.
    const Buf<uint8_t> maps = Buf<uint8_t>::alloc(pitch * (height + 2 * rule.count), memory);
    const Buf<int32_t> stack = Buf<int32_t>::alloc(pixels, memory);
    if (!derivatives || !magnitudes || !maps || !stack) return Status::noMemory;

    // Both derivatives share one buffer: dy begins where the rows of dx end.
    const Plane<int16_t> dx = derivatives.plane(width, height), dy{dx.row(height), width, height, dx.pitch};
    sobelDx(pool, src, dx);
    sobelDy(pool, src, dy);
    forBands(pool, height, rule, [&](int first, int end, int band) {
        EdgeBand(dx.rows(first, end), dy.rows(first, end), squared, wholeThreshold(low, squared),
                 wholeThreshold(high, squared), magnitudes.data() + 3 * pitch * band,
                 maps.data() + pitch * (first + 2 * band), stack.data() + int64_t{first} * width)
            .run(dst.rows(first, end));
    });
    return Status::ok;
}

}  // namespace tov
