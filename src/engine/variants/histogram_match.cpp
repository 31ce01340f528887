/*
 * Maps the grey levels of an image so that its cumulative distribution approaches that of a
 * reference. Both distributions are measured before a pixel changes, then a table of 256 levels is
 * built and applied in place.
 */
#include "engine/variants/histogram_match.h"

#include <array>
#include <cmath>

namespace tov {
namespace {

using Shares = std::array<float, 256>;

/// How much of the image is as dark as a level or darker.
Shares sharesOf(Plane<const uint8_t> image) {
    std::array<int64_t, 256> counts{};
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) ++counts[image.at(x, y)];
    }
    Shares shares;
    int64_t sum = 0;
    const double all = static_cast<double>(image.width) * image.height;
    for (size_t i = 0; i < 256; ++i)
        shares[i] = static_cast<float>(static_cast<double>(sum += counts[i]) / all);
    return shares;
}

}  // namespace

void histogramMatchU8(Plane<uint8_t> image, Plane<const uint8_t> reference) {
    // Without pixels the shares would be divided by 0; the image stays as it is.
    if (image.width < 1 || image.height < 1 || reference.width < 1 || reference.height < 1) return;
    const Shares mine = sharesOf(image), theirs = sharesOf(reference);
    std::array<uint8_t, 256> become;
    for (size_t i = 0; i < 256; ++i) {
        // Shares differ by at most 1, so level 0 is accepted at first and every entry gets set.
        float nearest = 2;
        for (size_t j = 0; j < 256; ++j) {
            const float distance = std::fabs(mine[i] - theirs[j]);
            // Ties keep the darker level. If half the image is 10 and half the reference is 100,
            // the share 0.5 is first met at 100.
            if (distance >= nearest) continue;
            nearest = distance;
            become[i] = static_cast<uint8_t>(j);
        }
    }
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) image.at(x, y) = become[image.at(x, y)];
    }
}

}  // namespace tov
