// The corners of one picture, found again in others. Outside the library it is KME_CreateTrack and what
// belongs to it; inside, a FeatureTrack holds the record and matches on a pool.
#pragma once

#include <utility>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {

struct Feature {
    float x = 0, y = 0;            ///< in the reference
    float foundX = 0, foundY = 0;  ///< in the other picture; the same as x and y when lost
    int distance = -1;             ///< of the descriptors, 0 to 256; -1 for a lost point

    bool foundWithin(int limit) const { return distance >= 0 && distance <= limit; }
};

class FeatureTrack {
  public:
    FeatureTrack() = default;
    ~FeatureTrack() { KME__FreeTrack(memory_, track_); }
    FeatureTrack(FeatureTrack&& other) noexcept { *this = std::move(other); }
    FeatureTrack& operator=(FeatureTrack&& other) noexcept {
        std::swap(track_, other.track_);
        std::swap(memory_, other.memory_);
        return *this;
    }

    /// At most five corners in each of 5 x 4 cells, 5 along the longer side.
    Status create(Plane<const uint8_t> reference);

    /// `picture` has about the reference's brightness. Invalid: another size.
    Status match(QcvParallelPool* pool, Plane<const uint8_t> picture);

    int count() const { return track_ ? track_->pointCount : 0; }
    Feature operator[](int i) const {
        const KmeFeatureTrack& t = *track_;
        return {t.refX[i], t.refY[i], t.trackedX0[i], t.trackedY0[i], t.results0[i]};
    }

  private:
    KmeFeatureTrack* track_ = nullptr;
    PlatMemHandle memory_ = nullptr;
};

}  // namespace tov
