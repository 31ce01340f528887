/*
 * Finds corners in a grey image, strongest first and at a minimum distance from each other. Image
 * derivatives are multiplied pairwise and summed over a window, and a rule turns the three sums
 * into one response per pixel. Local maxima above a fraction of the strongest response become
 * 64-bit keys, which are sorted and then taken greedily. The grid variant runs this on four
 * quarters in parallel, each with its own threshold, and thins the joined result by grid cell.
 * Response and peak maps are addressed by one running index, so their rows must follow each other
 * without gaps.
 */
#include "engine/selfcalib/corners.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/selfcalib/grid_points.h"
#include "engine/selfcalib/strongest_first.h"
#include "imgproc/parallel/bands.h"
#include "mat/edges.h"

namespace tov {
namespace {

constexpr int kQuarter = 250;  ///< corners from each quarter of an image
// 6 * 6 * 20 = 720 corners. The assertion ties this to the constant in the header, so neither can
// change alone.
constexpr int kCells = 6, kPerCell = 20;
static_assert(kCells * kCells * kPerCell == kMostGridCorners);

/// What turns a window's sums into a response.
struct Harris {
    float k;
    float scale;  ///< brings the largest response into 32 bits

    // For a blockSize of 3, 2 * log2(3) rounds up to 4 and the scale is 2^-18. Sums just below
    // 2^24 then have a product below 2^48, which comes out below 2^30.
    explicit Harris(const CornerParams& p)
        : k(static_cast<float>(p.harrisK)),
          scale(static_cast<float>(std::exp2(-2 * std::ceil(2 * std::log2(p.blockSize)) - 10))) {}

    int32_t operator()(int32_t xx, int32_t xy, int32_t yy) const {
        const auto a = static_cast<float>(xx), b = static_cast<float>(xy), c = static_cast<float>(yy);
        // Even windows are larger than the scale takes them for.
        constexpr float kMost = 0x1p31f - 128;
        const float r = ((a * c - b * b) - k * ((a + c) * (a + c))) * scale;
        const float below = r < kMost ? r : kMost;
        return static_cast<int32_t>(below > -kMost ? below : -kMost);
    }
};
struct SmallestEigenvalue {
    int32_t operator()(int32_t xx, int32_t xy, int32_t yy) const {
        const auto a = static_cast<float>(xx), b = static_cast<float>(xy), c = static_cast<float>(yy);
        const float half = a / 2 - c / 2;
        // For the sums 10, 4 and 4, half is 3, the root is 5 and the response 7 - 5 = 2. It is
        // large only if the brightness changes in both directions; along a straight edge it stays
        // near 0.
        return static_cast<int32_t>((a / 2 + c / 2) - std::sqrt(b * b + half * half));
    }
};

/// The sums of dx dx, dx dy and dy dy over three rows, with room for a neighbour on either side.
class ColumnSums {
  public:
    static int64_t size(int width) { return 3 * (int64_t{width} + 2); }
    // The memory stays the caller's and must hold size(width) elements. Each row starts one
    // element in, which makes the indices -1 and width valid.
    ColumnSums(int32_t* data, int width) : width_(width) {
        for (int32_t*& row : sums_) row = data + 1, data += width + 2;
    }

    void add(const int16_t* const (&dx)[3], const int16_t* const (&dy)[3]) {
        int32_t* __restrict const xx = sums_[0];
        int32_t* __restrict const xy = sums_[1];
        int32_t* __restrict const yy = sums_[2];
        const int width = width_;
        for (int x = 0; x < width; ++x) {
            xx[x] = dx[0][x] * dx[0][x] + dx[1][x] * dx[1][x] + dx[2][x] * dx[2][x];
            xy[x] = dx[0][x] * dy[0][x] + dx[1][x] * dy[1][x] + dx[2][x] * dy[2][x];
            yy[x] = dy[0][x] * dy[0][x] + dy[1][x] * dy[1][x] + dy[2][x] * dy[2][x];
        }
        // Mirrors without repeating the outermost column, so the width must be at least 2.
        // respond() reads these two elements, so add() has to run first for each row.
        for (int32_t* const row : sums_) {
            row[-1] = row[1];
            row[width_] = row[width_ - 2];
        }
    }

    template <class Rule>
    void respond(Rule rule, int32_t* __restrict response) const {
        const int32_t *const xx = sums_[0], *const xy = sums_[1], *const yy = sums_[2];
        for (int x = 0; x < width_; ++x)
            response[x] = rule(xx[x - 1] + xx[x] + xx[x + 1], xy[x - 1] + xy[x] + xy[x + 1],
                               yy[x - 1] + yy[x] + yy[x + 1]);
    }

  private:
    int width_;
    int32_t* sums_[3];
};

/// The usual window; the derivatives go on mirrored outside.
template <class Rule>
Status respondFrom3x3(Plane<const int16_t> dx, Plane<const int16_t> dy, Rule rule, Plane<int32_t> response) {
    const Buf<int32_t> scratch = Buf<int32_t>::alloc(ColumnSums::size(dx.width));
    if (!scratch) return Status::noMemory;
    ColumnSums sums(scratch.data(), dx.width);
    for (int y = 0; y < dx.height; ++y) {
        // The first row uses row 1 as its upper neighbour, and the last row of a height of 5 takes
        // rows 3, 4 and 3. That needs at least two rows.
        const int above = y > 0 ? y - 1 : 1, below = y + 1 < dx.height ? y + 1 : dx.height - 2;
        sums.add({dx.row(above), dx.row(y), dx.row(below)}, {dy.row(above), dy.row(y), dy.row(below)});
        sums.respond(rule, response.row(y));
    }
    return Status::ok;
}

/// A window of any radius; the outermost derivatives go on outside. Sums are modulo 2^32: their differences
/// are right again.
template <class Rule>
Status respondFromWindow(Plane<const int16_t> dx, Plane<const int16_t> dy, int radius, Rule rule,
                         Plane<int32_t> response) {
    const int width = dx.width, side = 2 * radius + 1;
    const Buf<uint32_t> columns = Buf<uint32_t>::zeroed(3 * int64_t{width});
    // Must start zeroed: sums[0] of each product is never written and serves as the 0 that the
    // running sums begin with.
    const Buf<uint32_t> running = Buf<uint32_t>::zeroed(3 * (int64_t{width} + side));
    if (!columns || !running) return Status::noMemory;
    // Adds a row's products to the column sums, or takes them out with sign -1. Rows outside are
    // clamped to the nearest one, which is added and removed equally often, so the sums stay
    // balanced.
    const auto add = [&](int y, int sign) {
        y = clampTo(y, 0, dx.height - 1);
        const int16_t *const u = dx.row(y), *const v = dy.row(y);
        uint32_t *const xx = columns.data(), *const xy = xx + width, *const yy = xy + width;
        for (int x = 0; x < width; ++x) {
            xx[x] += static_cast<uint32_t>(sign * u[x] * u[x]);
            xy[x] += static_cast<uint32_t>(sign * u[x] * v[x]);
            yy[x] += static_cast<uint32_t>(sign * v[x] * v[x]);
        }
    };
    const auto within = [&](int product, int x) {
        const uint32_t* const sums = running.data() + int64_t{product} * (width + side);
        // With radius 2 this is sums[x + 5] - sums[x], the columns x - 2 to x + 2. It is right
        // despite wrapping as long as the window's true sum fits into 32 bits.
        return static_cast<int32_t>(sums[x + side] - sums[x]);
    };
    // Loads all but the last row of the first window. With radius 2, row 0 then sees rows 0, 0, 0,
    // 1 and 2.
    for (int y = -radius; y < radius; ++y) add(y, 1);
    for (int y = 0; y < dx.height; ++y) {
        add(y + radius, 1);
        for (int product = 0; product < 3; ++product) {
            const uint32_t* const column = columns.data() + int64_t{product} * width;
            uint32_t* const sums = running.data() + int64_t{product} * (width + side);
            for (int x = 0; x < width + side - 1; ++x)
                sums[x + 1] = sums[x] + column[clampTo(x - radius, 0, width - 1)];
        }
        for (int x = 0; x < width; ++x) response.at(x, y) = rule(within(0, x), within(1, x), within(2, x));
        add(y - radius, -1);
    }
    return Status::ok;
}

/// Marks the pixels above `threshold` that none of their eight neighbours exceeds, and counts them.
int markPeaks(Plane<const int32_t> r, int32_t threshold, Plane<uint8_t> peaks) {
    // By value: the compiler doesn't vectorise std::max here.
    const auto larger = [](int32_t a, int32_t b) { return a > b ? a : b; };
    const int last = r.width - 1;
    int count = 0;
    for (int y = 1; y + 1 < r.height; ++y) {
        const int32_t *const above = r.row(y - 1), *const row = r.row(y), *const below = r.row(y + 1);
        uint8_t* __restrict const out = peaks.row(y);
        for (int x = 1; x < last; ++x) {
            const int32_t left = larger(larger(above[x - 1], row[x - 1]), below[x - 1]);
            const int32_t right = larger(larger(above[x + 1], row[x + 1]), below[x + 1]);
            const int32_t around = larger(larger(above[x], below[x]), larger(left, right));
            // Equal neighbours don't rule each other out, so every pixel of a plateau is marked.
            // The outermost rows and columns are never written, so peaks must come in zeroed, and
            // no corner lies on the rim.
            out[x] = (row[x] >= around) & (row[x] > threshold);
        }
        count += static_cast<int>(std::count(out + 1, out + last, 1));
    }
    return count;
}

/// The pixels that are too near to a corner that was taken.
class Surroundings {
  public:
    // Call it before contain() and add(), with a minDistance of at least 1. reach_ holds, for each
    // row offset, how far to the side a pixel is still nearer than minDistance. For 10, the radius
    // is 9 and row offset 6 reaches ceil(8) - 1 = 7, so a corner at (8, 6), exactly 10 away, is
    // allowed.
    Status alloc(double minDistance, int width, int height) {
        // Distances beyond the picture's own size are all the same.
        radius_ = static_cast<int>(std::min(std::ceil(minDistance), static_cast<double>(width) + height)) - 1;
        marks_ = Buf<uint8_t>::zeroed(int64_t{width} * height);
        reach_ = Buf<int>::alloc(radius_ + 1);
        if (!marks_ || !reach_) return Status::noMemory;
        near_ = marks_.plane(width, height);
        for (int dy = 0; dy <= radius_; ++dy) {
            const double reach =
                std::ceil(std::sqrt(minDistance * minDistance - static_cast<double>(dy) * dy)) - 1;
            reach_[dy] = static_cast<int>(std::min(reach, static_cast<double>(width)));
        }
        return Status::ok;
    }
    bool contain(int x, int y) const { return near_.at(x, y) != 0; }
    // Paints the disc into the map, clipped to the picture, so that contain() is a single lookup
    // however many corners were taken.
    void add(int x, int y) {
        for (int row = std::max(y - radius_, 0); row <= std::min(y + radius_, near_.height - 1); ++row) {
            const int reach = reach_[std::abs(row - y)];
            uint8_t* const first = near_.row(row);
            std::fill(first + std::max(x - reach, 0), first + std::min(x + reach + 1, near_.width),
                      uint8_t{1});
        }
    }

  private:
    Buf<uint8_t> marks_;
    Buf<int> reach_;
    Plane<uint8_t> near_;
    int radius_ = 0;
};

// Starts at 0, so negative responses never count and a flat image yields 0. With a mask, only
// pixels where it isn't 0 have a say in the threshold.
int32_t strongestOf(Plane<const int32_t> response, Plane<const uint8_t> mask) {
    int32_t strongest = 0;
    for (int y = 0; y < response.height; ++y) {
        const int32_t* const row = response.row(y);
        if (!mask)
            strongest = std::max(strongest, *std::max_element(row, row + response.width));
        else
            for (int x = 0; x < response.width; ++x)
                if (mask.at(x, y) != 0) strongest = std::max(strongest, row[x]);
    }
    return strongest;
}

/// Drops the peaks where the mask is 0, and counts the others.
int maskPeaks(Plane<const uint8_t> mask, Plane<uint8_t> peaks) {
    int count = 0;
    // Peaks are 0 or 1, so the masked value is stored and counted in one go.
    for (int y = 0; y < peaks.height; ++y)
        for (int x = 0; x < peaks.width; ++x) count += peaks.at(x, y) &= mask.at(x, y) != 0;
    return count;
}

/// The strongest response first; it stands in a key's upper half.
void sortCornerCandidates(const Buf<uint64_t>& keys) {
    sortStrongestFirst(keys.data(), static_cast<int>(keys.size()), [](uint64_t key) { return key >> 32; });
}

/// One quarter of an image: its place in it, and what was found there.
struct Quarter {
    int x, y, width, height;
    FeaturePoint corners[kQuarter];
    int count;
    Status status;
};

/// Searches each quarter of the image by itself. `corners` has room for 4 kQuarter.
Status detectCornersQuadrants(QcvParallelPool* pool, Plane<const uint8_t> image, const CornerParams& params,
                              FeaturePoint* corners, int& count) {
    const Buf<Quarter> quarters = Buf<Quarter>::alloc(4);
    if (!quarters) return Status::noMemory;
    CornerParams each = params;
    // Never more than the array in Quarter holds. A maxCorners below 4 becomes 0 here, which
    // detectCorners refuses as invalid.
    each.maxCorners = std::min(params.maxCorners / 4, kQuarter);
    const int halfWidth = image.width / 2, halfHeight = image.height / 2;
    forBands(pool, 4, bands(4), [&](int i, int, int) {
        Quarter& q = quarters[i];
        q.x = i % 2 ? halfWidth : 0;
        q.y = i / 2 ? halfHeight : 0;
        // The second half takes the odd pixel: a width of 101 splits into 50 and 51.
        q.width = i % 2 ? image.width - halfWidth : halfWidth;
        q.height = i / 2 ? image.height - halfHeight : halfHeight;
        // The threshold follows the strongest response of this quarter, so a dim quarter still
        // gets corners. The minimum distance isn't kept across the seams. A quarter that fails has
        // count 0, so the loop below then moves nothing.
        q.status = detectCorners(image.window(q.x, q.y, q.width, q.height), each, {}, q.corners, q.count);
        for (FeaturePoint& p : std::span(q.corners, static_cast<size_t>(q.count)))
            p.x += static_cast<float>(q.x), p.y += static_cast<float>(q.y);
    });
    count = 0;
    // Joined in a fixed order, so the result doesn't depend on which band finishes first.
    for (const Quarter& q : quarters) {
        TOV_TRY(q.status);
        std::copy_n(q.corners, q.count, corners + count);
        count += q.count;
    }
    return Status::ok;
}

}  // namespace

Status cornerResponseMap(Plane<const uint8_t> image, const CornerParams& params, Plane<int32_t> response) {
    const int64_t size = int64_t{image.width} * image.height;
    const Buf<int16_t> derivatives = Buf<int16_t>::alloc(2 * size);
    if (!derivatives) return Status::noMemory;
    const Plane<int16_t> dx = derivatives.plane(image.width, image.height);
    // dy takes the second half of the same buffer, right behind the last row of dx.
    const Plane<int16_t> dy{dx.data + size, dx.width, dx.height, dx.pitch};
    sobelDx(nullptr, image, dx);
    sobelDy(nullptr, image, dy);
    const auto respond = [&](auto rule) {
        // Only a blockSize of 3 mirrors at the border; the others repeat the outermost
        // derivatives. An even blockSize acts like the next odd one: 4 gives radius 2 and a 5 x 5
        // window.
        return params.blockSize == 3 ? respondFrom3x3(dx, dy, rule, response)
                                     : respondFromWindow(dx, dy, params.blockSize / 2, rule, response);
    };
    return params.useHarris ? respond(Harris(params)) : respond(SmallestEigenvalue());
}

Status detectCorners(Plane<const uint8_t> image, const CornerParams& params, Plane<const uint8_t> mask,
                     FeaturePoint* corners, int& count) {
    count = 0;
    // The negated comparisons also reject NaN. 45 is the largest window whose sums fit: with
    // derivatives up to 1020, the most a 3 x 3 Sobel kernel gives on 8-bit pixels, 45 * 45 * 1020
    // * 1020 is about 2.107e9, just below 2^31.
    if (params.maxCorners < 1 || !(params.qualityLevel > 0) || !(params.minDistance >= 0) ||
        params.blockSize < 1 || params.blockSize > 45)
        return Status::invalid;
    const int width = image.width, height = image.height;
    // Too small to have a pixel with eight neighbours, which is no error: the result is ok with no
    // corners.
    if (width < 3 || height < 3) return Status::ok;
    const int64_t size = int64_t{width} * height;
    const Buf<int32_t> responses = Buf<int32_t>::alloc(size);
    const Buf<uint8_t> peaks = Buf<uint8_t>::zeroed(size);
    if (!responses || !peaks) return Status::noMemory;
    const Plane<int32_t> response = responses.plane(width, height);
    TOV_TRY(cornerResponseMap(image, params, response));

    // A qualityLevel of 0.01 and a strongest response of 50000 give 500, and a peak must exceed
    // it. The threshold is never negative, so every candidate's response is above 0.
    const auto threshold = truncSat<int32_t>(params.qualityLevel * strongestOf(response, mask));
    int candidates = markPeaks(response, threshold, peaks.plane(width, height));
    if (mask) candidates = maskPeaks(mask, peaks.plane(width, height));
    // Responses above, places below.
    const Buf<uint64_t> keys = Buf<uint64_t>::alloc(candidates);
    if (!keys) return Status::noMemory;
    const uint8_t* peak = peaks.data();
    for (uint64_t& key : keys) {
        // There are exactly as many ones left as keys, so memchr always finds the next. This
        // relies on the candidate count matching the map after masking.
        peak = static_cast<const uint8_t*>(std::memchr(peak, 1, static_cast<size_t>(peaks.end() - peak)));
        const auto at = static_cast<uint32_t>(peak++ - peaks.data());
        // The response is positive, so widening it brings in no sign bits. The place is stored
        // inverted, which makes the key of an earlier pixel the larger one among equal responses;
        // the loop below undoes it.
        key = static_cast<uint64_t>(responses[at]) << 32 | (UINT32_MAX - at);
    }
    sortCornerCandidates(keys);

    const bool apart = params.minDistance >= 1;
    Surroundings taken;
    if (apart) TOV_TRY(taken.alloc(params.minDistance, width, height));
    // Strongest first, so a weaker corner gives way to a stronger one nearby. corners needs room
    // for maxCorners. Without a distance, taken was never allocated and must not be asked.
    for (const uint64_t key : keys) {
        if (count == params.maxCorners) break;
        const int at = static_cast<int>(UINT32_MAX - static_cast<uint32_t>(key));
        // With a width of 100, place 250 is x 50 and y 2.
        const int x = at % width, y = at / width;
        if (apart && taken.contain(x, y)) continue;
        if (apart) taken.add(x, y);
        corners[count++] = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(key >> 32)};
    }
    return Status::ok;
}

Status detectGridCorners(QcvParallelPool* pool, Plane<const uint8_t> image, const CornerParams& params,
                         FeaturePoint* corners, int& count) {
    count = 0;
    const Buf<FeaturePoint> found = Buf<FeaturePoint>::alloc(4 * kQuarter);
    if (!found) return Status::noMemory;
    int all;
    TOV_TRY(detectCornersQuadrants(pool, image, params, found.data(), all));
    TOV_TRY(selectGridHessianPoints({image.width, image.height}, kCells, kPerCell, found.data(), all));
    std::copy_n(found.data(), all, corners);
    count = all;
    // Finding nothing is an error here, while detectCorners returns ok with a count of 0.
    return count > 0 ? Status::ok : Status::outOfRange;
}

}  // namespace tov
