#include "hdr/align/features.h"

#include "hdr/align/track_point.h"
#include "imgproc/parallel/bands.h"

namespace tov {

Status KmeFeatureTrack::create(Plane<const uint8_t> reference) {
    count_ = 0;
    if (std::min(reference.width, reference.height) < 8) return Status::ok;  // no pixel for the top level
    const bool large = int64_t{reference.width} * reference.height > 1280 * 720;
    TOV_TRY(reference_.build(reference, large ? 4 : 3));
    TOV_TRY(gradients_.build(reference_));
    CornerList corners;
    TOV_TRY(
        KME_CalcHarrisPoints(gradients_.dx[0].plane<int8_t>(), gradients_.dy[0].plane<int8_t>(), corners));
    count_ = corners.count;
    for (size_t i = 0; i < static_cast<size_t>(count_); ++i) {
        const auto& c = corners.at[i];
        const float x = static_cast<float>(c.x), y = static_cast<float>(c.y);
        features_[i] = {x, y, x, y, -1};
        looks_[i] = KME_ExtractBriefDescriptor(reference_[0], c.x, c.y);
    }
    return Status::ok;
}

Status KmeFeatureTrack::match(QcvParallelPool* pool, Plane<const uint8_t> picture) {
    if (count_ == 0) return Status::ok;
    Pyramid other;
    TOV_TRY(other.build(picture, reference_.count));
    forBands(pool, count_, bands(8), [&](int first, int end, int) {
        for (size_t i = static_cast<size_t>(first); i < static_cast<size_t>(end); ++i) {
            Feature& f = features_[i];
            const TrackedPoint at = TrackGrayPoint(reference_, gradients_, other, f.x, f.y);
            f.foundX = at.x;
            f.foundY = at.y;
            f.distance = -1;
            if (at.found) {
                const PatchDescriptor look = KME_ExtractBriefDescriptor(other[0], at.column, at.row);
                f.distance = KME_GetHammingDist(looks_[i], look);
            }
        }
    });
    return Status::ok;
}

}  // namespace tov
