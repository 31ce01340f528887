/*
 * Takes the mean brightness of the whole image first, then blends each pixel's channels with
 * lifted values, whose share grows as that mean falls.
 */
#include "mat/variants/brighten.h"

#include <algorithm>

#include "base/numeric.h"

namespace tov {
namespace {

int meanBrightness(Plane<const Bgr> src) {
    int64_t sum = 0;
    for (int y = 0; y < src.height; ++y) {
        const Bgr* const in = src.row(y);
        for (int x = 0; x < src.width; ++x) sum += (in[x].b + 2 * in[x].g + in[x].r) >> 2;
    }
    return static_cast<int>(div0(sum, int64_t{src.width} * src.height));
}

}  // namespace

void meanAdaptiveBrighten(Plane<const Bgr> src, Plane<Bgr> dst) {
    const int kept = std::max(meanBrightness(src), 2);
    for (int y = 0; y < src.height; ++y) {
        for (int x = 0; x < src.width; ++x) {
            const Bgr p = src.at(x, y);
            const int room = 255 - std::max({p.b, p.g, p.r});
            const auto lift = [=](int c) {
                // Values below 160 rise or stay, those above fall or stay. A gray pixel of 40 has
                // room 215: 215 * 40 >> 8 = 33, 127 * 120 / 160 = 95, lifted 65; with kept = 50
                // the result is 60.
                const int lifted = 160 - (160 - (room * c >> 8)) * (160 - c) / 160;
                return static_cast<uint8_t>((kept * c + (256 - kept) * lifted) >> 8);
            };
            dst.at(x, y) = {lift(p.b), lift(p.g), lift(p.r)};
        }
    }
}

}  // namespace tov
