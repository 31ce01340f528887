/*
 * Scores every pixel by how much the brightness around it changes in two directions, then keeps
 * the strongest local maxima that lie far enough apart. responseMap slides a window down the
 * image: GradientSums holds one sum per column, which gains a row at the bottom and loses one at
 * the top, and sumWindows adds these up sideways for respond. detectTrackingCorners derives a
 * threshold from the strongest response, collects the peaks, sorts them and passes them through
 * Neighbourhood. The sorting has to come first, as an accepted corner shuts out the weaker ones
 * near it.
 */
#include "engine/filters/corners.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/filters/strongest_first.h"
#include "engine/filters/window_means.h"

namespace tov {
namespace {

/// What lies at `i` of a row or column that is mirrored about its first and last pixel.
int mirrored(int i, int count) { return i < 0 ? -i : i >= count ? 2 * count - 2 - i : i; }

/// Sums of the squares and the product of both gradients, for each column of a window's rows.
struct GradientSums {
    // Unsigned, so that negative products and rows taken away wrap around modulo 2^32 and still
    // cancel exactly; respond reads the sums as signed again.
    uint32_t *xx, *xy, *yy;

    /// Adds row y of the image, or takes it away with a sign of -1.
    void change(Plane<const uint8_t> image, int y, int sign) const {
        // For row 0 both neighbours are row 1, which makes dy 0 there; the first and last columns
        // get a dx of 0 in the same way. This needs at least two rows and two columns.
        const uint8_t* const up = image.row(mirrored(y - 1, image.height));
        const uint8_t* const at = image.row(y);
        const uint8_t* const down = image.row(mirrored(y + 1, image.height));
        const auto add = [=, this](int left, int x, int right) {
            const int dx = up[right] - up[left] + 2 * (at[right] - at[left]) + down[right] - down[left];
            const int dy = down[left] - up[left] + 2 * (down[x] - up[x]) + down[right] - up[right];
            xx[x] += static_cast<uint32_t>(sign * dx * dx);
            xy[x] += static_cast<uint32_t>(sign * dx * dy);
            yy[x] += static_cast<uint32_t>(sign * dy * dy);
        };
        const int last = image.width - 1;
        add(1, 0, 1);
#pragma GCC ivdep
        for (int x = 1; x < last; ++x) add(x - 1, x, x + 1);
        add(last - 1, last, last - 1);
    }
};

struct Harris {
    float k, scale;
    float operator()(float a, float b, float c) const {
        const float trace = a + c;
        return ((a * c - b * b) - k * (trace * trace)) * scale;
    }
};
struct SmallerEigenvalue {
    float operator()(float a, float b, float c) const {
        // For a = 10, b = 4, c = 4, half is 3 and the result 7 - sqrt(16 + 9) = 2.
        const float half = a / 2 - c / 2;
        return (a / 2 + c / 2) - std::sqrt(b * b + half * half);
    }
};

template <class Measure>
void respond(const uint32_t* xx, const uint32_t* xy, const uint32_t* yy, int width, Measure measure,
             int32_t* __restrict out) {
    const auto real = [](uint32_t sum) { return static_cast<float>(static_cast<int32_t>(sum)); };
    for (int x = 0; x < width; ++x) {
        out[x] = static_cast<int32_t>(measure(real(xx[x]), real(xy[x]), real(yy[x])));
    }
}

/// The response of every pixel. Windows of 3 x 3 see the gradients mirrored at the image's edges, others see
/// the edge repeated.
Status responseMap(PlatMemHandle mem, Plane<const uint8_t> image, const CornerDetectParams& params,
                   Plane<int32_t> out) {
    const int width = image.width, height = image.height, radius = params.blockSize / 2,
              side = 2 * radius + 1;
    const int64_t padded = int64_t{width} + side;
    // Parts 0 to 2 are the column sums with a margin of `radius` on both sides, 3 to 5 the window
    // sums, and the rest is room for sumWindows. The column sums must start at zero because
    // change() only adds to them.
    const auto scratch = Buf<uint32_t>::zeroed(8 * padded, mem);
    if (!scratch) return Status::noMemory;
    const auto part = [&](int i) { return scratch.data() + i * padded; };
    const GradientSums columns{part(0) + radius, part(1) + radius, part(2) + radius};
    const auto border = [&](int i, int count) {
        return params.blockSize == 3 ? mirrored(i, count) : std::clamp(i, 0, count - 1);
    };
    // Scales the response down so that it fits into 32 bits. For a blockSize of 3 the exponent is
    // 2 * 4 + 10 = 18: a and c are at most 9 * 1020^2 = 9363600, and their product divided by 2^18
    // is about 3.3e8.
    const int exponent = 2 * static_cast<int>(std::ceil(2 * std::log2(params.blockSize))) + 10;
    const Harris harris{static_cast<float>(params.harrisK), std::ldexp(1.0f, -exponent)};

    // Puts in all but the lowest row of the first window, since the main loop begins by adding row
    // y + radius. For a blockSize of 5 these are rows -2 to 1, of which the first two are row 0
    // repeated.
    for (int y = -radius; y < radius; ++y) columns.change(image, border(y, height), 1);
    for (int y = 0; y < height; ++y) {
        columns.change(image, border(y + radius, height), 1);
        uint32_t* const column[] = {columns.xx, columns.xy, columns.yy};
        for (int k = 0; k < 3; ++k) {
            for (int i = 1; i <= radius; ++i) {
                // The margins are renewed for every row, as change() updates only the columns
                // inside the image.
                column[k][-i] = column[k][border(-i, width)];
                column[k][width - 1 + i] = column[k][border(width - 1 + i, width)];
            }
            sumWindows(column[k] - radius, width, side, part(6), part(3 + k));
        }
        if (params.useHarris) {
            respond(part(3), part(4), part(5), width, harris, out.row(y));
        } else {
            respond(part(3), part(4), part(5), width, SmallerEigenvalue{}, out.row(y));
        }
        // Has to go through the same border rule as the adding did, or the sums would be off for
        // all rows below.
        columns.change(image, border(y - radius, height), -1);
    }
    return Status::ok;
}

struct Candidate {
    int32_t x, y, response;
};

/// Calls use(x, y) for every local maximum above `threshold`.
template <class Use>
void forPeaks(Plane<const int32_t> response, Plane<const uint8_t> mask, int threshold, Use use) {
    // Without the outermost rows and columns, the 3 x 3 neighbourhood needs no bounds checks.
    // Equal neighbours don't rule each other out, so a plateau yields several peaks.
    for (int y = 1; y < response.height - 1; ++y) {
        const int32_t* const at = response.row(y);
        for (int x = 1; x < response.width - 1; ++x) {
            if (at[x] <= threshold || (mask && mask.at(x, y) == 0)) continue;
            int32_t highest = at[x];
            for (int j = y - 1; j <= y + 1; ++j) {
                for (int i = x - 1; i <= x + 1; ++i) highest = std::max(highest, response.at(i, j));
            }
            if (highest == at[x]) use(x, y);
        }
    }
}

/// Knows the accepted corners around a position. Cells are so small that no more than four corners, a minimum
/// distance apart, fit into one.
class Neighbourhood {
  public:
    // A cell's side is the distance rounded to whole pixels. Corners whose cells don't touch
    // differ by at least cell_ + 1 pixels, which is more than the distance, so accept() need only
    // search 3 x 3 cells: with 15, x = 14 and x = 30 are two cells and 16 pixels apart.
    Neighbourhood(double distance, int width, int height)
        : limit_(distance * distance),
          cell_(truncSat<int>(distance + 0.5)),
          columns_((int64_t{width} + cell_ - 1) / cell_),
          rows_((int64_t{height} + cell_ - 1) / cell_) {}

    Status allocate(PlatMemHandle mem) {
        cells_ = Buf<Cell>::zeroed(columns_ * rows_, mem);
        return cells_ ? Status::ok : Status::noMemory;
    }

    /// Remembers a corner, unless another one is closer than the distance.
    bool accept(const Candidate& c) {
        const int64_t cx = c.x / cell_, cy = c.y / cell_;
        for (int64_t j = std::max<int64_t>(cy - 1, 0); j <= std::min(cy + 1, rows_ - 1); ++j) {
            for (int64_t i = std::max<int64_t>(cx - 1, 0); i <= std::min(cx + 1, columns_ - 1); ++i) {
                const Cell& cell = cells_[j * columns_ + i];
                for (int k = 0; k < cell.count; ++k) {
                    const auto dx = static_cast<float>(c.x - cell.x[k]);
                    const auto dy = static_cast<float>(c.y - cell.y[k]);
                    // Corners exactly at the distance are kept: for 15, an offset of (9, 12) gives
                    // 225, which isn't below 225.
                    if (dx * dx + dy * dy < limit_) return false;
                }
            }
        }
        Cell& own = cells_[cy * columns_ + cx];
        own.x[own.count] = c.x;
        own.y[own.count++] = c.y;
        return true;
    }

  private:
    struct Cell {
        int32_t count, x[4], y[4];
    };
    double limit_;
    // Has to stay declared before columns_ and rows_, whose initializers divide by it.
    int cell_;
    int64_t columns_, rows_;
    Buf<Cell> cells_;
};

// A gradient is at most 1020, so that a window of 45 x 45 sums to at most 2025 * 1020^2 =
// 2106810000, just below 2^31. The next larger window, 47 x 47, could exceed what respond reads as
// signed.
bool valid(const CornerDetectParams& p) {
    return p.maxCorners >= 1 && p.qualityLevel > 0 && p.minDistance >= 0 && p.blockSize >= 1 &&
           p.blockSize <= 45;
}

// Includes the outermost pixels, although forPeaks never returns them, so a strong response there
// still raises the threshold.
int32_t strongest(Plane<const int32_t> response, Plane<const uint8_t> mask) {
    int32_t highest = std::numeric_limits<int32_t>::min();
    for (int y = 0; y < response.height; ++y) {
        for (int x = 0; x < response.width; ++x) {
            if (!mask || mask.at(x, y) != 0) highest = std::max(highest, response.at(x, y));
        }
    }
    return highest;
}

}  // namespace

Status detectTrackingCorners(PlatMemHandle mem, Plane<const uint8_t> image, Plane<const uint8_t> mask,
                             FeaturePoint* corners, int& count, const CornerDetectParams& params) {
    if (!valid(params)) return Status::invalid;
    if (image.width < 3 || image.height < 3) {
        count = 0;
        return Status::ok;
    }
    const auto map = Buf<int32_t>::alloc(int64_t{image.width} * image.height, mem);
    if (!map) return Status::noMemory;
    const Plane<int32_t> response = map.plane(image.width, image.height);
    TOV_TRY(responseMap(mem, image, params, response));

    // Only positive responses are corners: a negative maximum has its threshold above it.
    const int threshold = truncSat<int32_t>(params.qualityLevel * strongest(response, mask));
    int found = 0;
    // Both runs need the same response, mask and threshold: this count sizes the buffer that the
    // second run fills without checking.
    forPeaks(response, mask, threshold, [&](int, int) { ++found; });
    const auto candidates = Buf<Candidate>::alloc(found, mem);
    if (!candidates) return Status::noMemory;
    Candidate* next = candidates.data();
    forPeaks(response, mask, threshold, [&](int x, int y) { *next++ = {x, y, response.at(x, y)}; });
    sortStrongestFirst(candidates.data(), found, [](const Candidate& c) { return c.response; });

    // Different pixels are at least 1 apart, so a smaller distance could reject nothing.
    const bool spread = params.minDistance >= 1;
    // The 1 stands in for distances that would round to a cell size of 0, by which the constructor
    // would divide.
    Neighbourhood accepted(spread ? params.minDistance : 1, image.width, image.height);
    if (spread) TOV_TRY(accepted.allocate(mem));
    count = 0;
    for (const Candidate& c : candidates) {
        if (count == params.maxCorners) break;
        if (spread && !accepted.accept(c)) continue;
        corners[count++] = {static_cast<float>(c.x), static_cast<float>(c.y), static_cast<float>(c.response)};
    }
    return Status::ok;
}

// The response map lives throughout, but responseMap's scratch is gone before the candidates are
// allocated, so the larger of the two phases is enough. The selection allows 12 bytes, one
// Candidate, for each inner pixel, in case all of them are peaks.
int64_t cornerDetectWorkSize(int height, int width, const CornerDetectParams& params) {
    const int64_t pixels = int64_t{height} * width;
    int64_t gradients = 24 * pixels;
    if (params.blockSize != 3) gradients += 12 * (int64_t{params.blockSize | 1} + width);
    int64_t selection = 4 * pixels + 4 * int64_t{width} + 8 * (int64_t{height} - 2) * (int64_t{width} - 2);
    if (params.minDistance >= 1) {
        const int64_t cell = truncSat<int>(params.minDistance + 0.5);
        // Repeats the grid of Neighbourhood and must follow changes to it; the 41 bytes per cell
        // cover the 36 of a Cell.
        selection = selection / 4 * 4 + 41 * ((width + cell - 1) / cell) * ((height + cell - 1) / cell);
    }
    return 4 * pixels + std::max(gradients, selection) + (1 << 20);
}

}  // namespace tov
