/*
 * Blurs the luma with every level moved up by one kernel, then clears the pixels whose mask is 0.
 */
#include "engine/variants/gather_blur_variants.h"

#include <algorithm>

#include "mat/map_pixels.h"

namespace tov {

void integralKernelBlurMaskedMT(QcvParallelPool* pool, const GatherBlur& blur, Plane<const uint8_t> levels,
                                const LevelSteps& steps, Plane<const uint8_t> mask, Plane<uint8_t> out) {
    LevelTable table = steps.table();
    // With 8 kernels, -1 becomes 0, 3 becomes 4, and 7 stays as the last one.
    for (int16_t& kernel : table.kernel)
        kernel = static_cast<int16_t>(std::clamp(kernel + 1, 0, steps.kernels - 1));
    blur.integralKernelBlurMT3(levels, table, out, out);  // nothing is copied as sharp
    mapPixels(pool, out, Plane<const uint8_t>(out), mask, [](uint8_t p, uint8_t m) { return m ? p : 0; });
}

}  // namespace tov
