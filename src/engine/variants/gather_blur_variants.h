// Other forms of the gather blur, for hosts that have no tables of levels at hand. `blur` has its picture.
#pragma once

#include "engine/refocus/gather_blur.h"

namespace tov {

/// Levels up to `offset` are sharp; from there on each of `kernels` begins `step` levels after the one
/// before.
struct LevelSteps {
    int offset;
    int kernels;
    float step;

    LevelTable table() const { return resampleTableQ14(offset, kernels, step); }
};

// The luma with mixtures where `mixed` isn't 0, or everywhere, and the chroma.
inline void integralKernelBlurFloatMT(const GatherBlur& blur, Plane<const uint8_t> levels,
                                      const LevelSteps& steps, Plane<const uint8_t> mixed,
                                      Plane<const uint8_t> sharp, Plane<uint8_t> out) {
    blur.integralKernelBlurMT(levels, steps.table(), mixed, sharp, out);
}
inline void integralKernelBlurFloatMT2(const GatherBlur& blur, Plane<const uint8_t> levels,
                                       const LevelSteps& steps, Plane<const uint8_t> sharp,
                                       Plane<uint8_t> out) {
    blur.integralKernelBlurMT2(levels, steps.table(), sharp, out);
}
inline void integralKernelBlurChromaFloatMT(const GatherBlur& blur, Plane<const uint8_t> levels,
                                            const LevelSteps& steps, Plane<const ChromaPair> sharp,
                                            Plane<ChromaPair> out) {
    blur.integralKernelBlurMT4(levels, steps.table(), sharp, out);
}

/// The luma as a layer: 0 where the mask is, and else blurred by a kernel more than its level asks for, so
/// that nothing in it is sharp.
void integralKernelBlurMaskedMT(QcvParallelPool* pool, const GatherBlur& blur, Plane<const uint8_t> levels,
                                const LevelSteps& steps, Plane<const uint8_t> mask, Plane<uint8_t> out);

}  // namespace tov
