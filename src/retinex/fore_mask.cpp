/*
 * Turns a grey picture into a mask of its dark part and keeps that mask in a host's handle. A new
 * picture first passes a contrast test on its histogram, then gets a threshold that splits its
 * levels in two, and the resulting mask is kept only if it is dense enough somewhere in a grid of
 * three by three tiles. A picture that fails either test still counts as success and leaves the
 * handle without a mask. The handle is made by Init, owns its mask, and ends with Uninit.
 */
#include "retinex/fore_mask.h"

#include <algorithm>
#include <array>
#include <new>

#include "base/status.h"
#include "imgproc/image/layout.h"

namespace tov {
namespace {

using Histogram = std::array<uint32_t, 256>;

Histogram histogramOf(Plane<const uint8_t> image) {
    Histogram h{};
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) ++h[image.at(x, y)];
    return h;
}

/// The range of levels without a hundredth of the pixels at each end.
int contrast(const Histogram& h, int64_t pixels) {
    // Each end gives up levels while no more than this many pixels are passed: of 1000 pixels, 10
    // may lie outside. A picture of one level ends with low equal to high, so 0.
    const auto few = static_cast<int64_t>(static_cast<double>(pixels) * 0.01);
    int64_t below = 0, above = 0;
    int low = 0, high = 255;
    while (low < 255 && (below += h[low]) <= few) ++low;
    while (high > 0 && (above += h[high]) <= few) --high;
    return high - low;
}

/// Whether the foreground fills more than three tenths of a ninth of the image.
bool isCompact(Plane<const uint8_t> mask) {
    // Rounded up, so that three tiles always span the mask: a width of 10 gives tiles of 4, 4 and
    // 2. The limit is that of a full tile even for the cut ones.
    const int width = (mask.width + 2) / 3, height = (mask.height + 2) / 3;
    const double limit = 0.3 * width * height;
    for (int top = 0; top < mask.height; top += height)
        for (int left = 0; left < mask.width; left += width) {
            int count = 0;
            for (int y = top; y < std::min(top + height, mask.height); ++y)
                count += static_cast<int>(
                    std::count(mask.row(y) + left, mask.row(y) + std::min(left + width, mask.width), 255));
            if (count > limit) return true;
        }
    return false;
}

}  // namespace

// Tries every level as the split and keeps the one with the largest variance between the two
// groups, each weighted by its share of the pixels.
int otsuThreshold(Plane<const uint8_t> image) {
    const Histogram h = histogramOf(image);
    const float share = 1.0f / static_cast<float>(int64_t{image.width} * image.height);
    int threshold = 0;
    float best = 0;
    for (int t = 0; t < 256; ++t) {
        // Index 0 collects the levels up to t, index 1 those above it.
        float weight[2] = {}, sum[2] = {};
        for (int i = 0; i < 256; ++i) {
            const float p = static_cast<float>(h[i]) * share;
            weight[i > t] += p;
            sum[i > t] += static_cast<float>(i) * p;
        }
        const float mean = sum[0] + sum[1];
        double spread = 0;
        for (int side = 0; side < 2; ++side) {
            // The small addend avoids a division by zero for an empty side, whose weight of 0 then
            // removes it from the spread.
            const double d = sum[side] / (weight[side] + 1e-7f) - mean;
            spread += d * d * weight[side];
        }
        // Only a larger spread replaces the best, so the lowest of equal splits wins: with half
        // the pixels at 50 and half at 200, 50 is returned.
        if (static_cast<float>(spread) > best) {
            best = static_cast<float>(spread);
            threshold = t;
        }
    }
    return threshold;
}

}  // namespace tov

using Handle = _tag_KNS_BOKEHBASE_HANDLE;

int32_t BOKEHBASE_KNS_Init(PlatMemHandle memory, Handle** handle) {
    if (!handle) return TOV_INVALID;
    // The handle is built inside the host's memory, so it has to end through BOKEHBASE_KNS_Uninit
    // and not through delete. On failure *handle isn't written.
    void* const block = PlatMemAlloc(memory, sizeof(Handle));
    if (!block) return TOV_NO_MEMORY;
    *handle = new (block) Handle;
    (*handle)->memory = memory;
    return TOV_OK;
}

int32_t BOKEHBASE_KNS_Uninit(Handle** handle) {
    if (!handle || !*handle) return TOV_OK;
    if ((*handle)->tag != Handle::kTag) return TOV_INVALID;
    // Read before the destructor runs, since the handle's members are gone after it. The pointer
    // is cleared at the end, which makes a second call return TOV_OK at once.
    const PlatMemHandle memory = (*handle)->memory;
    (*handle)->~Handle();
    PlatMemFree(memory, *handle);
    *handle = nullptr;
    return TOV_OK;
}

int32_t BOKEHBASE_KNS_SetForeMaskImg(Handle* handle, const __tag_PXFR_OFFSCREEN* image) {
    if (!handle || !image) return TOV_INVALID;
    if (image->format != TOV_GRAY8) return TOV_UNSUPPORTED;
    tov::Plane<uint8_t> planes[4];
    if (planesOf(*image, planes) != tov::Status::ok) return TOV_INVALID;
    // The old mask goes before the tests below, so a flat or scattered picture can't leave the
    // mask of an earlier one behind. Arguments refused above leave it in place.
    handle->foreMask = {};
    const tov::Plane<const uint8_t> gray = planes[0];
    const int64_t pixels = int64_t{gray.width} * gray.height;
    if (tov::contrast(tov::histogramOf(gray), pixels) <= 9) return TOV_OK;

    auto mask = tov::Buf<uint8_t>::alloc(pixels, handle->memory);
    if (!mask) return TOV_NO_MEMORY;
    const int threshold = tov::otsuThreshold(gray);
    const auto out = mask.plane(gray.width, gray.height);
    for (int y = 0; y < gray.height; ++y)
        for (int x = 0; x < gray.width; ++x) out.at(x, y) = gray.at(x, y) < threshold ? 255 : 0;
    if (tov::isCompact(out)) handle->foreMask = std::move(mask);
    return TOV_OK;
}

int32_t otsuThreshold(const __tag_PXFR_OFFSCREEN* image) {
    if (!image || !image->planes[0]) return 0;
    return tov::otsuThreshold(tov::lumaPlane(*image));
}

// Drops only the mask; the handle stays usable for the next picture.
void KNS_FOR_BOKEH::ReleaseForeMaskMemory(PlatMemHandle, Handle** handle) {
    if (handle && *handle) (*handle)->foreMask = {};
}
