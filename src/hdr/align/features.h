// The corners of one picture, found again in another one.
#pragma once

#include "hdr/align/corners.h"
#include "hdr/align/descriptor.h"
#include "hdr/align/pyramid.h"
#include "tovalin/parallel.h"

namespace tov {

struct Feature {
    float x = 0, y = 0;            ///< in the reference
    float foundX = 0, foundY = 0;  ///< in the other picture; the same as x and y when lost
    int distance = -1;             ///< of the descriptors, 0 to 256; -1 for a lost point

    bool foundWithin(int limit) const { return distance >= 0 && distance <= limit; }
};

class KmeFeatureTrack {
  public:
    Status create(Plane<const uint8_t> reference);

    /// `picture` has the reference's size and about its brightness.
    Status match(QcvParallelPool* pool, Plane<const uint8_t> picture);

    int count() const { return count_; }
    const Feature& operator[](int i) const { return features_[static_cast<size_t>(i)]; }

  private:
    Pyramid reference_;
    GradientPyramid gradients_;
    std::array<Feature, std::tuple_size_v<decltype(CornerList::at)>> features_;
    std::array<PatchDescriptor, std::tuple_size_v<decltype(CornerList::at)>> looks_;
    int count_ = 0;
};

}  // namespace tov
