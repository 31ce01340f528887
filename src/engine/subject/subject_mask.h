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

    MatchedDepth window(const MatRect& r) const {
        const auto part = [&r](auto plane) { return plane.window(r.x, r.y, r.width, r.height); };
        return {part(map), part(second), part(weights)};
    }
};

/// How red a subject's clothes and skin are. Hue counts in steps of two degrees and passes red at 180.
struct RedLimits {
    int hueFrom, hueTo, saturation, value;
    bool holds(Bgr hsv) const {
        return (hsv.b < hueTo || (hsv.b >= hueFrom && hsv.b < 180)) && hsv.g >= saturation && hsv.g < 255 &&
               hsv.r >= value && hsv.r < 255;
    }
};
inline constexpr RedLimits subjectHsvLimits[] = {{170, 2, 110, 100},
                                                 {170, 6, 110, 110}};  ///< 1: in low light

/// A search for small or drawn-out red parts: levels below `middle` are near, and parts of what is near and
/// wide in `solid` don't count.
struct RedSearch {
    RedLimits limits;
    int middle;
    Plane<const uint8_t> solid;
    bool face;  ///< there is one in the picture
    uint8_t label;
};
/// Labels them, and takes the nearest level around them that the second estimate has. Planes of one size.
Status pullRedRegions(QcvParallelPool* pool, Plane<const Bgr> colour, const RedSearch& how,
                      const MatchedDepth& depth, Plane<uint8_t> labels);

/// Makes a pixel of a near thing sure of its near level, or of the second estimate's when it has none; a far
/// one hardly counts from then on.
void keepNearLevel(const MatchedDepth& depth, int x, int y, int middle);

/// Writes a label for each pixel and corrects levels and weights by it. For scenes in which
/// subjectMaskFromDisparity has found thin near things; in others it does harm.
Status subjectMaskWithSegmentation(QcvParallelPool* pool, const SubjectPictures& pictures,
                                   const SubjectScene& scene, const MatchedDepth& depth,
                                   Plane<uint8_t> labels);

}  // namespace tov
