/*
 * Expands the maps of the working size to the frame's by looking up, for each frame pixel, the
 * nearest working row and column. Values are picked and not blended, so a marker for "no
 * disparity" never mixes with real ones. Disparities in sixteenths of a pixel go through a table
 * that is built once per call from the range already stored in the result, which therefore has to
 * be set beforehand.
 */
#include "engine/stereo/match_outputs.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/postproc/disparity.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// 8-bit values for disparities from `minD` on: 255 for the farthest down to 1 for the nearest.
class Levels {
  public:
    // Each step is i * 255 / (numD * 16), rounded by adding half the divisor, so numD must not be
    // 0. For numD 128, a disparity 64 pixels above minD has i = 1024, gives 262144 / 2048 = 128
    // steps and the value 127. Stopping at 254 steps keeps 0 free for pixels without a value.
    Levels(int minD, int numD) : base_(minD * 16) {
        for (int i = 0; i < kCount; ++i) {
            const int steps = (i * 255 + numD * 8) / (numD * 16);
            table_[i] = static_cast<uint8_t>(255 - std::min(steps, 254));
        }
    }
    // Disparities outside the table take its first or last entry instead of reading beyond it.
    uint8_t operator()(int disparity) const { return table_[clampTo(disparity - base_, 0, kCount - 1)]; }

  private:
    static constexpr int kCount = 16 * kMostDisparities;
    int base_;
    uint8_t table_[kCount];
};

}  // namespace

Status writeMatchOutputs(QcvParallelPool* pool, const FoundMaps& found, const IndexTables& tables,
                         const Region& frame, MatchingStageOutput& result) {
    if (!matTryCreate(result.disparity, frame.height, frame.width, kU8) ||
        !matTryCreate(result.second, frame.height, frame.width, kU8) ||
        !matTryCreate(result.texture, frame.height, frame.width, kU8) ||
        !matTryCreate(result.confidence, frame.height, frame.width, kS32))
        return Status::noMemory;
    const Levels levels(result.nextMinD, result.nextNumD);
    // In sixteenths, like the maps: with minD -4, -64 counts as none and -63 is the first that is
    // used.
    const int unusable = found.minD * 16;
    forBands(pool, frame.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const int from = tables.workRow[y];
            const int16_t *const best = found.disparity.row(from), *const other = found.second.row(from);
            const uint16_t* const certainty = found.confidence.row(from);
            const uint8_t* const structure = found.texture.row(from);
            uint8_t *const disparityOut = result.disparity.row(y), *const secondOut = result.second.row(y);
            uint8_t* const textureOut = result.texture.row(y);
            auto* const confidenceOut = result.confidence.row<uint32_t>(y);
            const Range span = frame.span(y);
            for (int x = 0; x < frame.width; ++x) {
                const int at = tables.workColumn[x];
                // The span is tested with the frame's column x, not with the working column.
                // Confidence is dropped together with the disparity, while the second map has its
                // own test and can keep a value where the first has none.
                const bool valid = span.contains(x), usable = valid && best[at] > unusable;
                disparityOut[x] = usable ? levels(best[at]) : uint8_t{0};
                confidenceOut[x] = usable ? certainty[at] : 0;
                secondOut[x] = valid && other[at] > unusable ? levels(other[at]) : uint8_t{0};
                textureOut[x] = valid ? structure[at] : uint8_t{0};
            }
        }
    });
    return Status::ok;
}

}  // namespace tov
