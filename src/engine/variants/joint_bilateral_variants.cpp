/*
 * Re-estimates selected pixels by a weighted median over a window, where nearness and likeness in
 * a guide set the weights. The first function leaves weights and median to JointWeights and stays
 * inside the image; the second gathers its own histogram for each pixel and mirrors places beyond
 * the edges.
 */
#include "engine/variants/joint_bilateral_variants.h"

#include <algorithm>

#include "engine/filters/joint_weights.h"
#include "engine/filters/selected.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

/// The places from `reach` before the first to `reach` behind the last one, mirrored into the image.
Buf<int32_t> mirroredPlaces(int count, int reach) {
    // Entry i stands for place i - reach: a count of 4 and a reach of 2 give 2 1 0 1 2 3 2 1.
    Buf<int32_t> places = Buf<int32_t>::alloc(int64_t{count} + 2 * int64_t{reach});
    for (int i = 0; i < places.size(); ++i)
        places[i] = borderInterpolate(i - reach, count, kBorderReflect101);
    return places;
}

// From 0 to 765, which is exactly the range of the table in maskedJointBilateralRgb.
int difference(Bgr a, Bgr b) { return std::abs(a.b - b.b) + std::abs(a.g - b.g) + std::abs(a.r - b.r); }

}  // namespace

// Leaves out the `reach` columns at either side, where the window would leave the image; `dst`
// keeps its values there.
Status maskedJointBilateralHalfChroma(QcvParallelPool* pool, Plane<const uint8_t> src,
                                      Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                                      Plane<const uint8_t> mask, Plane<uint8_t> dst, int window, int stride,
                                      const JointBilateralSigmas& sigmas) {
    if (stride < 1) return Status::invalid;
    const int reach = window / 2;
    JointWeights weights;
    TOV_TRY(weights.fill(reach, stride, sigmas));
    // Halves the place for chroma and limits it: with a luma width of 5 and 2 chroma columns, x =
    // 4 gives 2 and then 1.
    const auto pairAt = [=](int x, int y) {
        return chroma.at(std::min(x / 2, chroma.width - 1), std::min(y / 2, chroma.height - 1));
    };
    forInnerRows(pool, src.height, reach, 16, [&](int first, int end) {
        forSelected(mask, 0, first, end, reach, src.width - reach,
                    [&](int x, int y) { dst.at(x, y) = weights.median(src, luma, pairAt, x, y); });
    });
    return Status::ok;
}

Status maskedJointBilateralRgb(Plane<const uint8_t> src, Plane<const Bgr> guide, Plane<const uint8_t> labels,
                               int label, Plane<uint8_t> dst, int window, float sigma) {
    const int reach = window / 2;
    const Buf<JointSample> samples = sampleWindow(reach, 2, sigma);
    const Buf<int32_t> columns = mirroredPlaces(src.width, reach);
    const Buf<int32_t> rows = mirroredPlaces(src.height, reach);
    if (!samples || !columns || !rows) return Status::noMemory;
    // One entry for each possible difference saves an exponential per sample.
    float range[3 * 255 + 1];
    for (int i = 0; i <= 3 * 255; ++i) range[i] = gauss(sigma, i * i);

    for (int y = 0; y < src.height; ++y) {
        for (int x = 0; x < src.width; ++x) {
            // Other pixels of `dst` aren't written. Samples are taken from `src` whatever their
            // label, so `dst` must be another plane, or later windows would read new values.
            if (labels.at(x, y) != label) continue;
            WeightHistogram histogram;
            for (const JointSample& s : samples) {
                // Adding `reach` makes up for the table's start at -reach, so offsets down to
                // -reach stay inside it.
                const int sx = columns[x + reach + s.dx], sy = rows[y + reach + s.dy];
                histogram.add(src.at(sx, sy), range[difference(guide.at(sx, sy), guide.at(x, y))] * s.weight);
            }
            dst.at(x, y) = histogram.median();
        }
    }
    return Status::ok;
}

}  // namespace tov
