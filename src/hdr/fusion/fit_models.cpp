// Writes the finished luma down as functions of the frames' own pixels, so that the full-size frames needn't
// be looked at again: the bright frame's luma plus an offset, and 1.5 times the dark frame's plus a line of
// it.
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/fusion.h"
#include "imgproc/parallel/bands.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

constexpr GuidedWindow kWindow = {16, 4.0};

int lifted(int dark) { return dark + (dark >> 1); }
int16_t narrow(int v) { return static_cast<int16_t>(clampTo(v, -32768, 32767)); }

/// (exact (64 - share) + smooth share) / 64.
int mix64(int exact, int smooth, int share) { return ((64 - share) * exact + share * smooth + 32) >> 6; }

/// Takes `smooth` where `plane` has fine structure of its own, which full-size pixels already bring along.
Status hdrDetailWeightedBlend(QcvParallelPool* pool, ImageMat& plane, const ImageMat& smooth) {
    ImageMat detail;
    if (!matTryCreate(detail, plane.rows, plane.cols, kU8)) return Status::noMemory;
    const int last = plane.cols - 1;
    forEachRow(pool, plane.rows, [&](int y) {
        const uint8_t *const row = plane.row(y), *const above = plane.row(std::max(y - 1, 0)),
                             *const below = plane.row(std::min(y + 1, plane.rows - 1));
        for (int x = 0; x <= last; ++x) {
            const int c = row[x];
            detail.row(y)[x] =
                clampU8(std::abs(c - row[std::max(x - 1, 0)]) + std::abs(c - row[std::min(x + 1, last)]) +
                        std::abs(c - above[x]) + std::abs(above[x] - below[x]));
        }
    });
    TOV_TRY(KME_BoxBlur_Byte(pool, detail.plane(), 3, BoxGain::twice));
    mapPixels(pool, plane.plane(), plane.plane(), smooth.plane(), detail.plane(),
              [](int c, int s, int d) { return mix64(c, s, std::min(d, 64)); });
    return Status::ok;
}

/// Up to 64 well inside the part of the output that `weight` gives to a frame, 0 elsewhere.
Status findInside(QcvParallelPool* pool, const ImageMat& weight, ImageMat& inside) {
    if (!matTryCreate(inside, weight.rows, weight.cols, kU8)) return Status::noMemory;
    mapPixels(pool, inside.plane(), weight.plane(), [](int w) { return w >> 1; });
    TOV_TRY(KME_BoxBlur_Byte(pool, inside.plane(), 8));
    mapPixels(pool, inside.plane(), inside.plane(), [](int v) { return clampTo(v - 64, 0, 64); });
    return Status::ok;
}

Status fitBright(HdrFrames& run, const HdrFusion& fusion) {
    HdrFrame& frame = run.brightFrame();
    ImageMat &luma = frame.work.y, &offset = frame.offset.y;
    ImageMat smooth, inside;
    if (!matTryCreate(offset, luma.rows, luma.cols, kU8)) return Status::noMemory;
    mapPixels(run.pool, offset.plane(), fusion.fused.y.plane(), luma.plane(),
              [](int r, int l) { return clampU8(r - l + 128); });
    TOV_TRY(GuidedFilter1D_HH(run.pool, luma, offset, kWindow, smooth));
    TOV_TRY(hdrDetailWeightedBlend(run.pool, offset, smooth));
    TOV_TRY(findInside(run.pool, frame.selectionWeight, inside));
    mapPixels(run.pool, offset.plane(), offset.plane(), smooth.plane(), inside.plane(), mix64);
    return Status::ok;
}

/// A line at one pixel: slope in 1/1024, offset in 1/8 levels.
struct Line {
    int slope, offset;

    int at(int dark) const { return (dark * slope + 128 * offset + 512) >> 10; }
    /// The offset that gives `value` there.
    int offsetFor(int value, int dark, int rounding) const {
        return (1024 * value + rounding - dark * slope) >> 7;
    }
};

Status fitDark(const HdrFrames& run, HdrFusion& fusion) {
    const HdrFrame& frame = run.darkFrame();
    const ImageMat& luma = frame.work.y;
    ImageMat wanted, smooth, inside;
    if (!matTryCreate(wanted, luma.rows, luma.cols, kU8) ||
        !matTryCreate(smooth, luma.rows, luma.cols, kU8)) {
        return Status::noMemory;
    }
    mapPixels(run.pool, wanted.plane(), fusion.fused.y.plane(), luma.plane(),
              [](int r, int s) { return clampU8(r - lifted(s) + 128); });
    TOV_TRY(GuidedFilter1D_AB_HH(run.pool, luma, wanted, kWindow, fusion.slope, fusion.offset));
    mapPixels(run.pool, smooth.plane(), luma.plane(), fusion.slope.plane<int16_t>(),
              fusion.offset.plane<int16_t>(), [](int s, int slope, int offset) {
                  return clampU8(Line{slope, offset}.at(s));
              });
    TOV_TRY(hdrDetailWeightedBlend(run.pool, wanted, smooth));
    TOV_TRY(findInside(run.pool, frame.selectionWeight, inside));

    forEachRow(run.pool, luma.rows, [&](int y) {
        int16_t* const offsets = fusion.offset.row<int16_t>(y);
        for (int x = 0; x < luma.cols; ++x) {
            const int s = luma.row(y)[x];
            Line line = {fusion.slope.row<int16_t>(y)[x], offsets[x]};
            const int exact = line.offsetFor(wanted.row(y)[x], s, 64);
            line.offset = narrow(mix64(exact, line.offset, inside.row(y)[x]));
            if (s > 224) {  // what is nearly white in the dark frame, too, keeps its own level
                const int own = line.offsetFor(s - lifted(s) + 128, s, 0);
                line.offset = narrow(((256 - s) * line.offset + (s - 224) * own + 16) >> 5);
            }
            offsets[x] = static_cast<int16_t>(line.offset);
        }
    });
    return Status::ok;
}

}  // namespace

Status hdrFitModels(HdrFrames& run, HdrFusion& fusion) {
    TOV_TRY(fitBright(run, fusion));
    return fitDark(run, fusion);
}

}  // namespace tov
