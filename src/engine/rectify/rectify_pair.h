// Brings the two frames of a request onto equal rows, at the working size.
#pragma once

#include "base/mat3.h"
#include "engine/context/context.h"

namespace tov {

/// What the matcher compares. Chroma has one V, U pair for every pixel, or, on request, for every 2 x 2.
struct RectifiedPair {
    ImageMat mainLuma;
    ImageMat mainChroma;
    ImageMat auxLuma;  ///< as large as the auxiliary canvas, its brightness matched to the main luma

    /// Of maps for any angle: 255 from the first to the last valid pixel of each row. The images are 0
    /// outside.
    ImageMat mainMask;
    ImageMat auxMask;
};

/// From the request's frames, in their own orientation. Invalid without maps for upright pictures; outOfRange
/// when the maps belong to other frames.
Status rectifyImagePair(const TovZvkContext& context, RectifiedPair& pair, bool fullChroma = true);
/// The same with maps for any angle.
Status rectifyImagePairDiagonal(const TovZvkContext& context, RectifiedPair& pair, bool fullChroma = true);

/// Once more from the request's frames, with a correction for each camera folded into the maps: `main` and
/// `aux` lead a point of the rectified frame, turned by `degree`, to its corrected place. The outputs keep
/// the sizes that they come with. Without a calibration, the frames are only scaled and corrected.
Status applyEpipolarCorrection(const TovZvkContext& context, QcvParallelPool* pool, const Mat3& main,
                               const Mat3& aux, int degree, RectifiedPair& pair);
/// The same with maps for any angle: the masks move along, and chroma has to be of full size.
Status applyEpipolarCorrectionDiagonal(const TovZvkContext& context, QcvParallelPool* pool, const Mat3& main,
                                       const Mat3& aux, int degree, RectifiedPair& pair);

}  // namespace tov
