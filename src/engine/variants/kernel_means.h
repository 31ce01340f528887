// The mean over a blur kernel at a single pixel, from summed-area tables: the plain form of what the gather
// blur does for whole rows, for hosts that blur a few pixels only.
#pragma once

#include "engine/refocus/kernels.h"

namespace tov {

/// A table whose entry (x, y) sums everything above and to the left of pixel (x, y), modulo 2^32. It has a
/// row and a column more than the image; with interleaved channels, a column more for each.
void integralImageS16(Plane<const int16_t> image, int channels, Plane<uint32_t> table);
void integralImageS32(Plane<const int32_t> image, int channels, Plane<uint32_t> table);
inline constexpr auto& integralImageS16Vec = integralImageS16;
inline constexpr auto& integralImageS32Vec = integralImageS32;
inline constexpr auto& integralImageS32x2Vec = integralImageS32;

struct ChromaSums {
    uint32_t v, u;
};

/// What a kernel is laid over. Entries (x, y) of both tables belong to the kernel's centre, and the whole
/// kernel lies inside them.
template <class Sum>
struct KernelSite {
    const KernelShapes& shapes;
    int kernel;               ///< index of its shape
    Plane<const Sum> values;  ///< of weight times pixel
    Plane<const uint32_t> weights;
    int x, y;
};

/// The weighted mean, rounded down; 0 without any weight.
uint8_t kernelShapeMean(const KernelSite<uint32_t>& site);
/// Mixes `before`, the mean of the next smaller kernel, with this one's by the fraction of `level`.
uint8_t kernelShapeMeanBlend(const KernelSite<uint32_t>& site, float level, uint8_t before);
/// For both channels, rounded.
ChromaPair kernelShapeMeanChroma(const KernelSite<ChromaSums>& site);

}  // namespace tov
