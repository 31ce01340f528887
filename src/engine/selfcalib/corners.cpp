#include "engine/selfcalib/corners.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <span>
#include <tuple>

#include "base/buf.h"
#include "engine/mat/edges.h"
#include "engine/mat/image_mat.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr double qualityLevel = 0.004;
constexpr int minDistance = 15;
constexpr float harrisK = 0.04f;
constexpr float kResponseScale = 0x1p-18f;  ///< brings the largest response into 32 bits

constexpr int kQuarter = 250;  ///< corners from each quarter of an image
constexpr int kCells = 6, kPerCell = 20;
constexpr int kMargin = 10;
static_assert(kCells * kCells * kPerCell == kMostGridCorners);

/// The sums of dx dx, dx dy and dy dy over three rows, with room for a neighbour on either side.
class ColumnSums {
  public:
    static int64_t size(int width) { return 3 * (int64_t{width} + 2); }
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
        for (int32_t* const row : sums_) {
            row[-1] = row[1];
            row[width_] = row[width_ - 2];
        }
    }

    void respond(int32_t* __restrict response) const {
        const int32_t *const xx = sums_[0], *const xy = sums_[1], *const yy = sums_[2];
        for (int x = 0; x < width_; ++x) {
            const auto a = static_cast<float>(xx[x - 1] + xx[x] + xx[x + 1]);
            const auto b = static_cast<float>(xy[x - 1] + xy[x] + xy[x + 1]);
            const auto c = static_cast<float>(yy[x - 1] + yy[x] + yy[x + 1]);
            response[x] =
                static_cast<int32_t>(((a * c - b * b) - harrisK * ((a + c) * (a + c))) * kResponseScale);
        }
    }

  private:
    int width_;
    int32_t* sums_[3];
};

Status cornerResponseMap(Plane<const uint8_t> image, Plane<int32_t> response) {
    const int width = image.width, height = image.height;
    const int64_t size = int64_t{width} * height;
    const Buf<int16_t> derivatives = Buf<int16_t>::alloc(2 * size);
    const Buf<int32_t> scratch = Buf<int32_t>::alloc(ColumnSums::size(width));
    if (!derivatives || !scratch) return Status::noMemory;
    const Plane<int16_t> dx = derivatives.plane(width, height);
    const Plane<int16_t> dy{dx.data + size, width, height, dx.pitch};
    sobelDx(nullptr, image, dx);
    sobelDy(nullptr, image, dy);
    ColumnSums sums(scratch.data(), width);
    for (int y = 0; y < height; ++y) {
        const int above = y > 0 ? y - 1 : 1, below = y + 1 < height ? y + 1 : height - 2;
        sums.add({dx.row(above), dx.row(y), dx.row(below)}, {dy.row(above), dy.row(y), dy.row(below)});
        sums.respond(response.row(y));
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
            out[x] = (row[x] >= around) & (row[x] > threshold);
        }
        count += static_cast<int>(std::count(out + 1, out + last, 1));
    }
    return count;
}

/// The pixels that are too near to a corner that was taken.
class Surroundings {
  public:
    Surroundings(uint8_t* zeros, int width, int height) : near_{zeros, width, height, width} {
        for (int dy = 0; dy < minDistance; ++dy)
            reach_[dy] = static_cast<int>(std::ceil(std::sqrt(minDistance * minDistance - dy * dy))) - 1;
    }
    bool contain(int x, int y) const { return near_.at(x, y) != 0; }
    void add(int x, int y) {
        for (int dy = 1 - minDistance; dy < minDistance; ++dy) {
            if (y + dy < 0 || y + dy >= near_.height) continue;
            const int reach = reach_[std::abs(dy)];
            uint8_t* const row = near_.row(y + dy);
            std::fill(row + std::max(x - reach, 0), row + std::min(x + reach + 1, near_.width), uint8_t{1});
        }
    }

  private:
    Plane<uint8_t> near_;
    int reach_[minDistance];
};

/// One quarter of an image: its place in it, and what was found there.
struct Quarter {
    int x, y, width, height;
    FeaturePoint corners[kQuarter];
    int count;
    Status status;
};

}  // namespace

Status detectCorners(Plane<const uint8_t> image, int maxCorners, FeaturePoint* corners, int& count) {
    count = 0;
    const int width = image.width, height = image.height;
    if (width < 3 || height < 3) return Status::ok;
    const int64_t size = int64_t{width} * height;
    const Buf<int32_t> responses = Buf<int32_t>::alloc(size);
    const Buf<uint8_t> peaks = Buf<uint8_t>::zeroed(size), near = Buf<uint8_t>::zeroed(size);
    if (!responses || !peaks || !near) return Status::noMemory;
    const Plane<int32_t> response = responses.plane(width, height);
    TOV_TRY(cornerResponseMap(image, response));

    const int32_t strongest = *std::max_element(responses.begin(), responses.end());
    const auto threshold = static_cast<int32_t>(qualityLevel * std::max(strongest, 0));
    // Sorted as numbers, the stronger comes first, and of equals the one further up and left.
    const Buf<uint64_t> keys =
        Buf<uint64_t>::alloc(markPeaks(response, threshold, peaks.plane(width, height)));
    if (!keys) return Status::noMemory;
    const uint8_t* peak = peaks.data();
    for (uint64_t& key : keys) {
        peak = static_cast<const uint8_t*>(std::memchr(peak, 1, static_cast<size_t>(peaks.end() - peak)));
        const auto at = static_cast<uint32_t>(peak++ - peaks.data());
        key = static_cast<uint64_t>(responses[at]) << 32 | (UINT32_MAX - at);
    }
    std::sort(keys.begin(), keys.end(), std::greater<>());

    Surroundings taken(near.data(), width, height);
    for (const uint64_t key : keys) {
        if (count == maxCorners) break;
        const int at = static_cast<int>(UINT32_MAX - static_cast<uint32_t>(key));
        const int x = at % width, y = at / width;
        if (taken.contain(x, y)) continue;
        taken.add(x, y);
        corners[count++] = {static_cast<float>(x), static_cast<float>(y), static_cast<float>(key >> 32)};
    }
    return Status::ok;
}

Status detectGridCorners(QcvParallelPool* pool, Plane<const uint8_t> image, FeaturePoint* corners,
                         int& count) {
    count = 0;
    const Buf<Quarter> quarters = Buf<Quarter>::alloc(4);
    if (!quarters) return Status::noMemory;
    const int halfWidth = image.width / 2, halfHeight = image.height / 2;
    forBands(pool, 4, bands(4), [&](int i, int, int) {
        Quarter& q = quarters[i];
        q.x = i % 2 ? halfWidth : 0;
        q.y = i / 2 ? halfHeight : 0;
        q.width = i % 2 ? image.width - halfWidth : halfWidth;
        q.height = i / 2 ? image.height - halfHeight : halfHeight;
        q.status = detectCorners(image.window(q.x, q.y, q.width, q.height), kQuarter, q.corners, q.count);
        for (FeaturePoint& p : std::span(q.corners, static_cast<size_t>(q.count)))
            p.x += static_cast<float>(q.x), p.y += static_cast<float>(q.y);
    });

    const Buf<FeaturePoint> found = Buf<FeaturePoint>::alloc(4 * kQuarter);
    if (!found) return Status::noMemory;
    FeaturePoint* end = found.data();
    for (const Quarter& q : quarters) {
        TOV_TRY(q.status);
        end = std::copy_n(q.corners, q.count, end);
    }
    std::sort(found.data(), end, [](const FeaturePoint& a, const FeaturePoint& b) {
        return std::tie(b.response, a.y, a.x) < std::tie(a.response, b.y, b.x);
    });

    // Cells have even sides; the last of a row or column takes the rest.
    const int cellWidth = std::max(image.width / kCells & ~1, 1);
    const int cellHeight = std::max(image.height / kCells & ~1, 1);
    int taken[kCells * kCells] = {};
    for (const FeaturePoint* p = found.data(); p != end; ++p) {
        const int x = static_cast<int>(p->x), y = static_cast<int>(p->y);
        if (x < kMargin || x > image.width - kMargin || y < kMargin || y > image.height - kMargin) continue;
        const int column = std::min(x / cellWidth, kCells - 1), row = std::min(y / cellHeight, kCells - 1);
        if (taken[row * kCells + column]++ < kPerCell) corners[count++] = *p;
    }
    return Status::ok;
}

}  // namespace tov
