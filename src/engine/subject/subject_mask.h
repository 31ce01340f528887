// Tells subject from background where matching can't: at upright edges beside a face, in red clothes, and
// between fingers, bars and leaves.
#pragma once

#include "engine/subject/region_analysis.h"

namespace tov {

/// What a pixel was taken for; later passes read it.
enum SubjectLabel : uint8_t {
    kUndecided = 0,
    kUprightEdge = 63,  ///< less on its soft rim
    kRedRegion = 126,
    kThinPart = 252
};

/// The pictures that the decision is made from, all of the map's size.
struct SubjectPictures {
    Plane<const uint8_t> luma;
    Plane<const Bgr> colour;
    Plane<const uint8_t> texture;  ///< from 13 on, there was structure to match
};

/// A depth map in the making: smaller is nearer, 0 is no level; weights are 4096 for a sure pixel.
struct MatchedDepth {
    Plane<uint8_t> map;
    Plane<uint8_t> second;  ///< another estimate, before doubtful levels were taken out
    Plane<uint32_t> weights;
};

/// Writes a label for each pixel and corrects levels and weights by it. For scenes in which
/// subjectMaskFromDisparity has found thin near things; in others it does harm.
Status subjectMaskWithSegmentation(QcvParallelPool* pool, PlatMemHandle memory,
                                   const SubjectPictures& pictures, const SubjectScene& scene,
                                   const MatchedDepth& depth, Plane<uint8_t> labels);

}  // namespace tov
