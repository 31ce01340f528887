/*
 * Turns the blur and gain of each gather pixel into a kernel weight and a highlight mark, and in
 * the second function into a gain as well. The rows and pixels come from forGatherPixels, and the
 * lambdas share only the cap that weightCap derives from the area.
 */
#include "engine/variants/gather_weights.h"

#include <algorithm>

#include "engine/refocus/gather_pixels.h"

namespace tov {

void gatherWeightMapQ4MT(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights,
                         Plane<uint8_t> highlights, int area) {
    const int cap = weightCap(area);
    forGatherPixels(pool, in, weights, [&](int y, int width, auto pixel) {
        for (int x = 0; x < width; ++x) {
            const GatherPixel p = pixel(x);
            // Blur 100 with gain 1 gives 100 >> 4 = 6; blur 3 would give 0 and is raised to 1, so
            // that the pixel keeps some weight.
            const int weight = std::min(std::max(p.blur * p.gain >> 4, 1), cap);
            weights.at(x, y) = static_cast<int16_t>(weight);
            // Tests the capped weight: the product must reach 4096, and under a cap of 255 or less
            // nothing is marked.
            highlights.at(x, y) = weight > 255 ? 255 : 0;
        }
    });
}

void gatherWeightScaledGain(const GatherInput& in, Plane<const uint8_t> factors, Plane<int16_t> weights,
                            Plane<uint8_t> gains, Plane<uint8_t> highlights, int area) {
    const int cap = weightCap(area);
    forGatherPixels(nullptr, in, weights, [&](int y, int width, auto pixel) {
        for (int x = 0; x < width; ++x) {
            const GatherPixel p = pixel(x);
            // Here the product is tested before the cap, so a small area doesn't hide highlights.
            const bool highlight = p.blur * p.gain > 255;
            const int weight = std::min(highlight ? dimmed(p.gain) : p.blur, cap);
            weights.at(x, y) = static_cast<int16_t>(weight);
            gains.at(x, y) = clampU8(highlight ? std::max(p.gain * factors.at(x, y), 1) : 1);
            highlights.at(x, y) = highlight ? 255 : 0;
        }
    });
}

}  // namespace tov
