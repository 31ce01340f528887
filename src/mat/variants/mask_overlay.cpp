/*
 * Draws a mask into a picture in place, by a formula for each pixel that takes the old luma and
 * the mask value. The variants differ in how far they dim the picture and whether colour fades
 * too.
 */
#include "mat/variants/mask_overlay.h"

#include <algorithm>

namespace tov {
namespace {

/// luma = change(luma, mask)
template <class Change>
void forPixels(Plane<uint8_t> luma, Plane<const uint8_t> mask, Change change) {
    for (int y = 0; y < luma.height; ++y) {
        uint8_t* const p = luma.row(y);
        const uint8_t* const m = mask.row(y);
        for (int x = 0; x < luma.width; ++x) p[x] = static_cast<uint8_t>(change(int{p[x]}, int{m[x]}));
    }
}

// A mask of 255 still leaves 1/256 of p: white 255 over 100 gives 254. A mask of 0 returns p.
int toward(int white, int p, int m) { return (white * m + (256 - m) * p) >> 8; }

}  // namespace

void overlayMaskLuma(Plane<uint8_t> luma, Plane<const uint8_t> mask) {
    forPixels(luma, mask, [](int p, int m) { return (std::max(3 * m >> 4, p) >> 1) + (m >> 1); });
}

void overlayMaskDim(Plane<uint8_t> luma, Plane<const uint8_t> mask) {
    forPixels(luma, mask, [](int p, int m) { return toward(255, 7 * (p >> 3), m); });
}

void overlayMaskLumaChroma(Plane<uint8_t> luma, Plane<ChromaPair> chroma, Plane<const uint8_t> mask) {
    forPixels(luma, mask, [](int p, int m) { return toward(255, p >> 1, m); });
    // Every pixel pulls at its pair, so that four full ones leave no colour.
    for (int y = 0; y < 2 * chroma.height; ++y) {
        // The mask is read at twice the chroma's size and must cover it. Pulls add up, as each
        // starts from the last result: four masks of 128 take 200 to 164, 146, 137 and 132.
        for (int x = 0; x < 2 * chroma.width; ++x) {
            ChromaPair& pair = chroma.at(x / 2, y / 2);
            const int m = mask.at(x, y);
            pair = {static_cast<uint8_t>(toward(128, pair.v, m)),
                    static_cast<uint8_t>(toward(128, pair.u, m))};
        }
    }
}

}  // namespace tov
