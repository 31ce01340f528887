#include "engine/postproc/region_mean.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/sobel.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

/// Of an 8-bit map over some region: the sum, and the number of pixels.
struct Total {
    uint32_t sum;
    uint32_t pixels;
};

/// Totals over the support regions of all pixels, each the difference of two running totals of its column.
class RegionTotals {
  public:
    /// Arms count as `shorter` pixels shorter than they are. Only values inside `region` are read.
    Status prepare(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> values,
                   const CrossArms& arms, const Region& region, int shorter);

    Total at(int x, int y) const {
        const Total& high = row(y + arm(arms_.down, x, y))[x];
        const Total& low = row(y - arm(arms_.up, x, y) - 1)[x];
        return {high.sum - low.sum, high.pixels - low.pixels};
    }

  private:
    int arm(const Plane<uint8_t>& arms, int x, int y) const { return std::max(arms.at(x, y) - shorter_, 0); }
    /// The horizontal arms of rows 0 to y; row -1 is 0.
    Total* row(int y) const { return totals_.data() + (int64_t{y} + 1) * width_; }

    void sumRow(const uint8_t* values, int y, Range span, uint32_t* along) const;

    CrossArms arms_;
    int shorter_ = 0, width_ = 0;
    Buf<Total> totals_;
};

void addRow(const Total* __restrict from, Total* __restrict to, int width) {
    for (int x = 0; x < width; ++x) {
        to[x].sum += from[x].sum;
        to[x].pixels += from[x].pixels;
    }
}

/// `along` takes the sums of the values left of each column.
void RegionTotals::sumRow(const uint8_t* values, int y, Range span, uint32_t* along) const {
    Total* const out = row(y);
    std::fill(out, out + span.begin, Total{});
    std::fill(out + span.end, out + width_, Total{});
    along[span.begin] = 0;
    for (int x = span.begin; x < span.end; ++x) along[x + 1] = along[x] + values[x];
    for (int x = span.begin; x < span.end; ++x) {
        const int begin = x - arm(arms_.left, x, y), end = x + arm(arms_.right, x, y) + 1;
        out[x] = {along[end] - along[begin], static_cast<uint32_t>(end - begin)};
    }
}

Status RegionTotals::prepare(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> values,
                             const CrossArms& arms, const Region& region, int shorter) {
    arms_ = arms;
    shorter_ = shorter;
    width_ = region.width;
    const WorkBands rows = splitRowsByWork(region);
    const int64_t perBand = int64_t{width_} + 1;
    totals_ = Buf<Total>::alloc((int64_t{region.height} + 1) * width_, mem);
    const Buf<uint32_t> along = Buf<uint32_t>::alloc(rows.count * perBand, mem);
    if (!totals_ || !along) return Status::noMemory;

    std::fill_n(row(-1), width_, Total{});
    forBands(pool, region.height, rows, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            sumRow(values.row(y), y, region.span(y), along.data() + band * perBand);
            if (y > first) addRow(row(y - 1), row(y), width_);
        }
    });
    // Each band began at 0. Its last row goes first: that is all the next band waits for.
    for (int band = 1; band < rows.count; ++band) {
        const int first = rows.cuts[band], end = rows.cuts[band + 1];
        if (0 < first && first < end) addRow(row(first - 1), row(end - 1), width_);
    }
    forBands(pool, region.height, rows, [&](int first, int end, int) {
        if (first == 0) return;
        for (int y = first; y < end - 1; ++y) addRow(row(first - 1), row(y), width_);
    });
    return Status::ok;
}

/// The strength of the horizontal gradient, 0 below 3.
void gradientRow(Plane<const uint8_t> gray, int y, uint8_t* out) {
    constexpr int kMost = 31, kNoise = 3;
    const SobelRows rows(gray, y);
    for (int x = 1; x < gray.width - 1; ++x) {
        const int strength = std::min(std::abs(rows.at(x)), kMost);
        out[x] = static_cast<uint8_t>(strength < kNoise ? 0 : strength);
    }
    out[0] = out[gray.width - 1] = kMost;
}

/// Maps the searched disparities to levels from 0 to 255, and codes to 0.
class Levels {
  public:
    Levels(int minDisp, int dispCount) : lowest_(16 * minDisp) {
        for (int i = 0; i < kSize; ++i) {
            table_[i] = static_cast<uint8_t>(div0(255 * i + 8 * dispCount, 16 * dispCount));
        }
    }
    uint8_t operator()(int disparity) const {
        return disparity > lowest_ ? table_[std::min(disparity - lowest_, kSize - 1)] : uint8_t{0};
    }

  private:
    static constexpr int kSize = 2048;
    int lowest_;
    uint8_t table_[kSize];
};

}  // namespace

Status dispPrepassDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> gray,
                         const CrossArms& arms, Plane<uint8_t> texture, const Region& region) {
    const Buf<uint8_t> gradients = Buf<uint8_t>::alloc(int64_t{region.width} * region.height, mem);
    if (!gradients) return Status::noMemory;
    const Plane<uint8_t> gradient = gradients.plane(region.width, region.height);
    forBands(pool, region.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) gradientRow(gray, y, gradient.row(y));
    });

    // The outline of an object is no texture: keep off it.
    constexpr int kShorter = 2;
    RegionTotals totals;
    TOV_TRY(totals.prepare(pool, mem, gradient, arms, region, kShorter));
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* const out = texture.row(y);
            const Range span = region.span(y);
            std::fill(out, out + span.begin, uint8_t{0});
            for (int x = span.begin; x < span.end; ++x) {
                const Total total = totals.at(x, y);
                out[x] = static_cast<uint8_t>((total.sum + total.pixels / 2) / total.pixels);
            }
            std::fill(out + span.end, out + region.width, uint8_t{0});
        }
    });
    return Status::ok;
}

Status disparityPercentileDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<int16_t> disparity,
                                 const CrossArms& arms, const Region& region, int minDisp, int dispCount,
                                 float fraction) {
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{region.width} * region.height, mem);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> levels = scratch.plane(region.width, region.height);
    const WorkBands rows = splitRowsByWork(region);
    const auto forPixels = [&](auto&& body) {
        forBands(pool, region.height, rows, [&](int first, int end, int) {
            for (int y = first; y < end; ++y) {
                const Range span = region.span(y);
                for (int x = span.begin; x < span.end; ++x) body(x, y);
            }
        });
    };

    const Levels level(minDisp, dispCount);
    forPixels([&](int x, int y) { levels.at(x, y) = level(disparity.at(x, y)); });
    int low = 0, high = 0;
    nonzeroPercentilesU8(levels, region, 10, &low, &high);
    const int middle = low + (high - low) / 2;

    // From here on a level is 1 for far and invalid pixels, and 0 for near ones.
    forPixels([&](int x, int y) { levels.at(x, y) = levels.at(x, y) <= middle; });
    RegionTotals far;
    TOV_TRY(far.prepare(pool, mem, levels, arms, region, 0));
    const int16_t outlier = invalidCode(minDisp, Invalid::nearOutlier);
    forPixels([&](int x, int y) {
        if (levels.at(x, y) != 0) return;
        const Total total = far.at(x, y);
        if (static_cast<float>(total.sum) / static_cast<float>(total.pixels) > fraction) {
            disparity.at(x, y) = outlier;
        }
    });
    return Status::ok;
}

}  // namespace tov
