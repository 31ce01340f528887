// Support regions: for every pixel a cross of arms that reach as far as the colour stays the same. Averaging
// over them smooths without crossing the edges of objects.
#pragma once

#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "tovalin/parallel.h"

namespace tov {

/// How far an arm grows. Differences are the largest of the three channels'; all tests are strict.
struct ArmRule {
    int tau1 =
        20;  ///< limit of every step between neighbours, and of the difference to the arm's own pixel...
    int tau2 = 8;  ///< ...which beyond len1 pixels is this
    int len1 = 17;
    int len2 = 34;  ///< arms have at most len2 - 1 pixels; 1 <= len1 < len2 <= 255
};

/// Grows the arms of every pixel of `region`, inside it; other pixels keep theirs. `bgr` has three elements
/// per pixel and covers the whole rectangle.
Status edgeAwarePassMT(QcvParallelPool* pool, Plane<const uint8_t> bgr, const CrossArms& arms,
                       const Region& region, const ArmRule& rule = {});
inline constexpr auto& edgeAwarePassMT2 = edgeAwarePassMT;  ///< of a region with spans

/// Shortens the arms of the pixels of `region`, down to 0; other pixels keep theirs in `out`.
void fourPlaneSubSatMT(QcvParallelPool* pool, const CrossArms& in, const CrossArms& out, const Region& region,
                       int by);
inline constexpr auto& fourPlaneSubSatSpansMT = fourPlaneSubSatMT;  ///< of a region with spans

/// Raises arms to at least minArm in the image's interior, minArm pixels away from every border; copies the
/// others.
void fourPlanePassMT(QcvParallelPool* pool, const CrossArms& in, const CrossArms& out, int minArm);

/// The same inside spans, with a rule of its own: the left and right arm of a pixel are raised when both have
/// room in the row's span, the up and the down arm each when it has room in the column's. Pixels outside the
/// spans aren't written.
void armFloorSpansMT(QcvParallelPool* pool, const CrossArms& in, const CrossArms& out, const Region& region,
                     int minArm);

}  // namespace tov
