/*
 * Computes the mean over a blur kernel at one pixel from summed-area tables. The kernel is a set
 * of rectangles, each of which costs four table reads whatever its size. One table holds weighted
 * values and another the weights; the quotient of their kernel sums is the mean.
 */
#include "engine/variants/kernel_means.h"

#include <algorithm>
#include <cmath>

#include "base/numeric.h"

namespace tov {
namespace {

// Negative pixels wrap around when cast, which does no harm: differences modulo 2^32 come out
// right as long as the true sum fits.
template <class T>
void integralImage(Plane<const T> image, int channels, Plane<uint32_t> table) {
    // The width counts single values, not pixels, when channels are interleaved. The zeroed first
    // row and columns spare the loop a special case at the edges.
    std::fill_n(table.row(0), image.width + channels, 0u);
    for (int y = 0; y < image.height; ++y) {
        const T* const from = image.row(y);
        const uint32_t* const above = table.row(y);
        uint32_t* const sums = table.row(y + 1);
        std::fill_n(sums, channels, 0u);
        // What the row adds runs along with the entry on its left.
        for (int x = 0; x < image.width; ++x)
            sums[x + channels] = static_cast<uint32_t>(from[x]) + above[x + channels] + sums[x] - above[x];
    }
}

/// The sum over the kernel of the channel that `channel` picks.
template <class Site, class Sum, class Channel>
uint32_t kernelSum(const Site& site, Plane<const Sum> table, Channel channel) {
    const KernelShape& shape = site.shapes.shapes[site.kernel];
    uint32_t total = 0;
    for (const KernelRect* r = site.shapes.begin(shape); r != site.shapes.end(shape); ++r) {
        // Entries exclude their own row and column, so left -1, top -1, right 2 and bottom 2 cover
        // the 3 x 3 pixels around the centre.
        const auto at = [&](int dx, int dy) { return channel(table.at(site.x + dx, site.y + dy)); };
        total +=
            at(r->right, r->bottom) - at(r->left, r->bottom) - at(r->right, r->top) + at(r->left, r->top);
    }
    return total;
}

template <class Site>
uint32_t kernelWeight(const Site& site) {
    return kernelSum(site, site.weights, [](uint32_t sum) { return sum; });
}

}  // namespace

void integralImageS16(Plane<const int16_t> image, int channels, Plane<uint32_t> table) {
    integralImage(image, channels, table);
}
void integralImageS32(Plane<const int32_t> image, int channels, Plane<uint32_t> table) {
    integralImage(image, channels, table);
}

uint8_t kernelShapeMean(const KernelSite<uint32_t>& site) {
    return static_cast<uint8_t>(
        div0(kernelSum(site, site.values, [](uint32_t sum) { return sum; }), kernelWeight(site)));
}

uint8_t kernelShapeMeanBlend(const KernelSite<uint32_t>& site, float level, uint8_t before) {
    // The fraction in 16 bits: level 2.25 gives 16384, and a `before` of 100 with a mean of 200
    // becomes 125.
    const auto t = static_cast<uint32_t>((level - std::floor(level)) * 65536);
    return static_cast<uint8_t>(((65536 - t) * before + kernelShapeMean(site) * t + 32768) >> 16);
}

ChromaPair kernelShapeMeanChroma(const KernelSite<ChromaSums>& site) {
    const uint32_t weight = kernelWeight(site);
    const auto mean = [&](auto channel) {
        // Half the weight is added for rounding: a sum of 7 over a weight of 2 gives (7 + 1) / 2 =
        // 4.
        return static_cast<uint8_t>(div0(kernelSum(site, site.values, channel) + weight / 2, weight));
    };
    return {mean([](const ChromaSums& s) { return s.v; }), mean([](const ChromaSums& s) { return s.u; })};
}

}  // namespace tov
