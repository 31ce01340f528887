/*
 * Measures the colour of a face's skin and then copies depth levels where the picture doesn't look
 * like it. The medians of faceSkinMedians become the bounds of SkinTest in skinGuidedCopy. A pixel
 * outside these bounds counts as likelihood 0, and one inside takes its likelihood from the same
 * table that chose the samples for the medians.
 */
#include "engine/variants/skin_copy.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "imgproc/parallel/bands.h"
#include "skin/toolkit/likelihood.h"

namespace tov {
namespace {

// Takes the first level at which the running sum exceeds half the count, rounded up: 10, 20, 30,
// 40 give 30. With count 0 the sum never exceeds 0 and the level runs to 255.
int medianOf(const int (&histogram)[256], int count) {
    int level = 0;
    for (int sum = 0; level < 255 && (sum += histogram[level]) <= (count * 500 + 500) / 1000;) ++level;
    return level;
}

/// How far a pixel may be from the face's own colour: half as bright, a little more than half as colourful.
struct SkinTest {
    explicit SkinTest(const SkinMedians& m) : luma(m.luma / 2), u(colourful(m.u)), v(colourful(m.v)) {}

    bool holds(int y, ChromaPair c) const {
        return std::abs(c.v - 128) >= v && std::abs(c.u - 128) >= u && y >= luma;
    }

  private:
    // Only the distance from 128 counts: medians 110 and 146 both give 10, and 90 gives 22, capped
    // to 12.
    static int colourful(int median) {
        return std::min(static_cast<int>(std::abs(0.6f * static_cast<float>(128 - median))), 12);
    }
    int luma, u, v;
};

}  // namespace

SkinMedians faceSkinMedians(const SkinPicture& picture, const __tag_rect& face) {
    constexpr int kMaybeSkin = 65;
    const uint8_t* const table = kseSkinLikelihoodTable();
    int luma[256] = {}, u[256] = {}, v[256] = {}, count = 0;
    for (int y = std::max(face.top, 0); y < std::min(face.bottom, picture.luma.height); y += 2) {
        for (int x = std::max(face.left, 0); x < std::min(face.right, picture.luma.width); x += 2) {
            const uint8_t l = picture.lumaAt(x, y);
            const ChromaPair c = picture.chromaAt(x, y);
            if (skinAt(table, l, c.u, c.v) < kMaybeSkin) continue;
            ++luma[l], ++u[c.u], ++v[c.v], ++count;
        }
    }
    return {medianOf(luma, count), medianOf(u, count), medianOf(v, count)};
}

void skinGuidedCopy(QcvParallelPool* pool, const SkinPicture& picture, const SkinMedians& medians,
                    const SkinCopy& copy) {
    constexpr int kSkinSurely = 196, kSkinMaybe = 48;
    const uint8_t* const table = kseSkinLikelihoodTable();
    const SkinTest test(medians);
    forEachRow(pool, copy.to.height, [&](int y) {
        for (int x = 0; x < copy.to.width; ++x) {
            const int kind = copy.classes.at(x, y);
            const bool small = kind == kSmallPart;
            if (kind == kInsideMask || (copy.keep.at(x, y) != 0 && !small)) continue;
            const uint8_t l = picture.lumaAt(x, y);
            const ChromaPair c = picture.chromaAt(x, y);
            const int skin = test.holds(l, c) ? skinAt(table, l, c.u, c.v) : 0;
            // A pixel of likelihood 100 is copied where keep is 0, but stays in a small part where
            // keep is set.
            const bool copied =
                (copy.keep.at(x, y) == 0 && skin < kSkinSurely) || (small && skin < kSkinMaybe);
            if (copied) copy.to.at(x, y) = copy.from.at(x, y);
        }
    });
}

}  // namespace tov
