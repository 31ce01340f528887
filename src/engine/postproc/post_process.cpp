/*
 * Decides which disparities are plausible for a scene and filters the map by them. The interval
 * starts from the rule's expected range. In the full mode, matched points are reduced to those
 * inside a window whose surroundings are unlike the rest of their row, and then compared with a
 * despeckled copy of the map; if they say enough, their extent replaces the interval. The final
 * pass works on the caller's map, which stays unchanged until then.
 */
#include "engine/postproc/post_process.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/postproc/block_cost.h"
#include "engine/postproc/census.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/smooth.h"
#include "engine/postproc/speckle.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

constexpr BlockSearch kSearch;

/// An interval of disparities in 1/16 pixel.
struct Interval {
    int low, high;
};

/// The part of the guide in which points count: away from the borders, and from the columns that only one
/// camera sees.
struct Window {
    int left, right, top, bottom;

    Window(const Region& map, const Plane<const uint8_t>& guide, int minDisp, int dispCount) {
        // The margins follow the map's size, while the far edges below are measured from the
        // guide's. For a map of 640 x 480 with minDisp 0 and dispCount 64, margin is 15 and most
        // is 60, so lead is min(15 + 63, 60) = 60 and tail is 15.
        const int margin = std::max(map.height >> 5, 15), most = 3 * map.width >> 5;
        const int lead = std::min(margin + std::max(minDisp + dispCount - 1, 0), most);
        const int tail = std::min(margin + std::max(-minDisp, 0), most);
        left = std::max(lead, kSearch.size / 2);
        right = guide.width - std::max(tail, kSearch.size / 2);
        top = margin;
        bottom = guide.height - margin;
    }
    bool contains(int x, int y) const { return left < x && x < right && top < y && y < bottom; }
};

/// Whether a point's neighbourhood differs from all others of its row.
class Distinctiveness {
  public:
    // The means are needed for both kinds of cost, the census codes only for kind 2. Whether code_
    // is set later tells isDistinctive() which cost to use, so this must succeed first.
    Status prepare(QcvParallelPool* pool, const Guide& guide, int costKind) {
        const Plane<const uint8_t> image = guide.image;
        means_ = Buf<uint8_t>::alloc(int64_t{image.width} * image.height);
        if (!means_) return Status::noMemory;
        mean_ = means_.plane(image.width, image.height);
        TOV_TRY(boxMean3x3MT(pool, image, mean_));
        if (costKind == 1) return Status::ok;
        if (costKind != 2) return Status::unsupported;

        ImageMat inner, bordered;
        // The mirrored border of two pixels puts real memory around the window at (2, 2), so that
        // neighbours just outside the image can be read.
        matWrapData(inner, mean_.data, image.width, image.height, 0, kU8);
        TOV_TRY(matCopyMakeBorder(inner, bordered, 2, 2, 2, 2, kBorderReflect101));
        codes_ = Buf<uint32_t>::zeroed(int64_t{image.width} * image.height);
        if (!codes_) return Status::noMemory;
        code_ = codes_.plane(image.width, image.height);
        censusTransformMT(pool, bordered.plane().window(2, 2, image.width, image.height), code_,
                          {image.width, image.height, guide.rowSpans});
        return Status::ok;
    }

    bool isDistinctive(int x, int y) const {
        // With 17 x 17 = 289 pixels these are 9 x 289 + 1 and 8 x 289 + 1: the mean cost per pixel
        // must exceed 9 or 8, not just reach it.
        constexpr int kLeastCensus = 2602, kLeastSad = 2313;  // 9 and 8 for each pixel of a block
        if (code_) return minCensusBlockCost(code_, mean_, x, y, kSearch, kLeastCensus) >= kLeastCensus;
        return minSadBlockCost(mean_, x, y, kSearch, kLeastSad) >= kLeastSad;
    }

  private:
    Buf<uint8_t> means_;
    Buf<uint32_t> codes_;
    Plane<uint8_t> mean_;
    Plane<uint32_t> code_;
};

/// Moves the distinctive points to the front and counts them.
Status keepDistinctive(QcvParallelPool* pool, const Guide& guide, const Window& window, int costKind,
                       PointMatch* points, int count, int* kept) {
    Distinctiveness test;
    TOV_TRY(test.prepare(pool, guide, costKind));
    const Buf<uint8_t> keep = Buf<uint8_t>::alloc(count);
    if (!keep) return Status::noMemory;
    // The bands only set flags, one byte for each point, so that no band moves a point that
    // another still reads. The window is tested first, which keeps the block search away from the
    // borders.
    forBands(pool, count, bands(8), [&](int first, int end, int) {
        for (int i = first; i < end; ++i) {
            const int x = truncSat<int>(points[i].x1), y = truncSat<int>(points[i].y1);
            keep[i] = window.contains(x, y) && test.isDistinctive(x, y);
        }
    });
    *kept = 0;
    // Compacting in place works because *kept never passes i. With flags 1, 0, 1 the points a, b,
    // c become a, c, c and *kept is 2; what lies behind the kept ones is left over.
    for (int i = 0; i < count; ++i) {
        if (keep[i]) points[(*kept)++] = points[i];
    }
    return Status::ok;
}

int toSixteenths(float pixels) { return truncSat<int>(pixels * 16.0f + (pixels < 0.0f ? -0.5f : 0.5f)); }

/// Narrows `interval` to the disparities of the points that agree with `map`. Too few points, or too many on
/// pixels without a disparity, say nothing.
void rangeOfPoints(Plane<const int16_t> map, const Guide& guide, const PointMatch* points, int count,
                   int minDisp, const PostProcessRule& rule, Interval* interval) {
    int invalid = 0;
    float least = 65536.0f, most = -65536.0f;
    for (int i = 0; i < count; ++i) {
        const PointMatch& p = points[i];
        const int x = truncSat<int>(p.x1), y = truncSat<int>(p.y1);
        if (x < 0 || x >= guide.image.width || y < 0 || y >= guide.image.height) continue;
        // The map holds sixteenths; the shift leaves whole pixels, rounded down. A disparity whose
        // whole part equals minDisp counts as invalid below.
        const int disparity = map.at(guide.columns[x], guide.rows[y]) >> 4;
        if (disparity <= minDisp) {
            ++invalid;
        } else if (std::abs(static_cast<float>(x - disparity) - p.x2) < 5.0f &&
                   std::abs(p.y2 - p.y1) < 3.0f) {
            least = std::min(least, p.x1 - p.x2);
            most = std::max(most, p.x1 - p.x2);
        }
    }
    // Both tests go by all points passed in, also those that were skipped or disagree. Of 40
    // points, 20 invalid ones are accepted and 21 are not. Testing the count first also avoids a
    // division by zero.
    if (count < 32 || static_cast<float>(invalid) / static_cast<float>(count) > 0.5f) return;
    *interval = {toSixteenths(least - static_cast<float>(rule.marginLow)),
                 toSixteenths(most + static_cast<float>(rule.marginHigh))};
}

// One pixel is added below, and 7.5% of the range but at least 10 pixels above. Priors 0 and 64
// give -16 to 16 * 74 = 1184; 0 and 256 add 19 pixels.
Interval expectedInterval(const PostProcessRule& rule) {
    const float slack = std::max(0.075f * static_cast<float>(rule.priorMax - rule.priorMin), 10.0f);
    return {16 * rule.priorMin - 16, 16 * (rule.priorMax + truncSat<int>(slack))};
}

}  // namespace

Status disparityPostProcess(QcvParallelPool* pool, DisparityMap16 disparity, const Region& region,
                            const Guide& guide, PointMatch* points, int pointCount, int minDisp,
                            int dispCount, const PostProcessRule& rule) {
    Interval range = expectedInterval(rule);
    if (!rule.full) {
        disparityHistogramFilter(pool, disparity, region, minDisp, range.low, range.high, rule.fraction);
        disparityClusterFilter(disparity, region, minDisp, dispCount, 0.01f);
        return Status::ok;
    }
    {
        // Points are held against a map without speckles; the caller's keeps them for now.
        const Buf<int16_t> copy = Buf<int16_t>::alloc(int64_t{region.width} * region.height);
        if (!copy) return Status::noMemory;
        const Plane<int16_t> clean = copy.plane(region.width, region.height);
        for (int y = 0; y < region.height; ++y) std::copy_n(disparity.row(y), region.width, clean.row(y));
        TOV_TRY(speckleFilterMT(pool, clean, region, {minDisp}));

        const Window window(region, guide.image, minDisp, dispCount);
        int kept = 0;
        TOV_TRY(keepDistinctive(pool, guide, window, region.rowSpans ? 2 : rule.pointCostKind, points,
                                pointCount, &kept));
        // If the points say too little, range keeps the expected interval from above.
        rangeOfPoints(clean, guide, points, kept, minDisp, rule, &range);
    }
    // An unknown finalPass is noticed only here: the map is still untouched, but the points have
    // already been reordered.
    switch (rule.finalPass) {
        case 1:
            invalidateOutOfRangeMT(pool, disparity, region, minDisp, range.low, range.high);
            return Status::ok;
        case 2:
            disparityHistogramFilter(pool, disparity, region, minDisp, range.low, range.high, rule.fraction);
            return Status::ok;
        default:
            return Status::unsupported;
    }
}

}  // namespace tov
