/*
 * Fills the distance, luma and chroma tables once, then lets bands of rows read them while each
 * selected pixel is replaced by the weighted median of its window.
 */
#include "engine/filters/joint_bilateral.h"

#include "engine/filters/joint_weights.h"
#include "engine/filters/selected.h"

namespace tov {

Status maskedJointBilateral(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<const uint8_t> luma,
                            Plane<const uint8_t> chroma, Plane<const uint8_t> mask, Plane<uint8_t> dst,
                            int window, int threshold, const JointBilateralSigmas& sigmas) {
    // With the stride of 2, an odd reach skips the centre: a window of 7 gives a reach of 3 and
    // the offsets -3, -1, 1 and 3.
    const int reach = window / 2;
    JointWeights weights;
    TOV_TRY(weights.fill(reach, 2, sigmas));

    const Plane<const ChromaPair> pairs = chroma.as<const ChromaPair>();
    const auto pairAt = [=](int x, int y) { return pairs.at(x, y); };
    forInnerRows(pool, src.height, reach, 64, [&](int first, int end) {
        forSelected(mask, 0, first, end, reach, src.width - reach, [&](int x, int y) {
            if (src.at(x, y) > threshold) dst.at(x, y) = weights.median(src, luma, pairAt, x, y);
        });
    });
    return Status::ok;
}

}  // namespace tov
