// Brings the brightness of one view to that of the other, so that the matcher compares like with like.
#pragma once

#include <array>

#include "mat/image_mat.h"
#include "mat/spans.h"

namespace tov {

using ToneTable = std::array<uint8_t, 256>;

/// Changes `target` so that its mean comes near the reference's. Means that differ by less than 5 % stay.
void toneMatchLut(QcvParallelPool* pool, const ImageMat& reference, ImageMat& target);
/// The same, with the target measured in `window` only. A window that isn't wholly inside changes nothing.
void toneMatchMatrices(QcvParallelPool* pool, const ImageMat& reference, ImageMat& target, MatRect window);
/// The same for images that are valid only in parts of their rows; one span for each row.
void toneMatchApply(const ImageMat& reference, ImageMat& target, const RowSpan* referenceSpans,
                    const RowSpan* targetSpans);

/// Gives `target` the distribution of the reference's values instead of its mean only.
void histogramMatch(const ImageMat& reference, ImageMat& target);

/// A power curve, 255 (i / 255)^g rounded: darkens for g above 1.
ToneTable gammaLut(float g);
/// A logarithmic curve that brightens, the more the larger `x` (above 1), and reaches 255 at `white`.
ToneTable toneGammaLut(double x, double white);

void applyTone(QcvParallelPool* pool, const ToneTable& table, Plane<uint8_t> plane);

}  // namespace tov
