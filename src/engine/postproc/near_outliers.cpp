#include "engine/postproc/near_outliers.h"

#include <algorithm>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/filters/morphology.h"
#include "engine/postproc/histogram.h"
#include "engine/postproc/region_totals.h"
#include "engine/postproc/spans.h"

namespace tov {
namespace {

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
    static constexpr int kSize = 16 * kMostDisparities;
    int lowest_;
    uint8_t table_[kSize];
};

/// Marks with 255 what is up to 8 pixels away from a step of more than one level.
Status markSteps(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> levels, Buf<uint8_t>& marks) {
    const int width = levels.width, height = levels.height;
    marks = Buf<uint8_t>::alloc(int64_t{width} * height, mem);
    const Buf<uint8_t> wider = Buf<uint8_t>::alloc(int64_t{width} * height, mem);
    if (!marks || !wider) return Status::noMemory;
    const Plane<uint8_t> steps = marks.plane(width, height), once = wider.plane(width, height);
    forEachRow(pool, height, [=](int y) {
        const uint8_t *const at = levels.row(y), *const below = levels.row(std::min(y + 1, height - 1));
        uint8_t* const out = steps.row(y);
        for (int x = 0; x < width; ++x) {
            const int right = at[std::min(x + 1, width - 1)] - at[x], down = below[x] - at[x];
            out[x] = right * right + down * down >= 3 ? 255 : 0;
        }
    });
    dilateDisc9x9(pool, steps, once);
    dilateDisc9x9(pool, once, steps);
    return Status::ok;
}

/// keepSteps: leaves alone what is close to a step.
Status removeNearOutliers(QcvParallelPool* pool, PlatMemHandle mem, Plane<int16_t> disparity,
                          const CrossArms& arms, const Region& region, int minDisp, int dispCount,
                          float fraction, bool keepSteps) {
    const int64_t pixels = int64_t{region.width} * region.height;
    // Steps are looked for in the whole frame, and there is nothing outside the region.
    const Buf<uint8_t> scratch =
        keepSteps ? Buf<uint8_t>::zeroed(pixels, mem) : Buf<uint8_t>::alloc(pixels, mem);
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
    Buf<uint8_t> steps;
    if (keepSteps) TOV_TRY(markSteps(pool, mem, levels, steps));

    // From here on a level is 1 for far and invalid pixels, and 0 for near ones.
    forPixels([&](int x, int y) { levels.at(x, y) = levels.at(x, y) <= middle; });
    RegionTotals far;
    TOV_TRY(far.prepare(pool, mem, levels, arms, region, 0));
    const int16_t outlier = invalidCode(minDisp, Invalid::nearOutlier);
    forPixels([&](int x, int y) {
        if (levels.at(x, y) != 0) return;
        if (keepSteps && steps[int64_t{y} * region.width + x] != 0) return;
        const Total total = far.at(x, y);
        if (static_cast<float>(total.sum) / static_cast<float>(total.pixels) > fraction) {
            disparity.at(x, y) = outlier;
        }
    });
    return Status::ok;
}

}  // namespace

Status disparityPercentileDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<int16_t> disparity,
                                 const CrossArms& arms, const Region& region, int minDisp, int dispCount,
                                 float fraction) {
    return removeNearOutliers(pool, mem, disparity, arms, region, minDisp, dispCount, fraction, false);
}

Status disparityPercentileMaskedDriver(QcvParallelPool* pool, PlatMemHandle mem, Plane<int16_t> disparity,
                                       const CrossArms& arms, const Region& region, int minDisp,
                                       int dispCount, float fraction) {
    return removeNearOutliers(pool, mem, disparity, arms, region, minDisp, dispCount, fraction, true);
}

}  // namespace tov
