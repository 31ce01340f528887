// Exposures of two images compared by the deciles of their levels.
#include <algorithm>
#include <array>

#include "base/numeric.h"
#include "hdr/align/deciles.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_merge.h"

using namespace tov;

namespace {

// Builds a table that gives one image the brightness of another, from the deciles of their luma
// histograms. KME_GetMatchTable takes the deciles of both, lets matchDeciles fill the table and
// then redraws part of the highlights, so that order matters. KME_AdjustImageByTable applies such
// a table to the luma in place and leaves the chroma as it is.
Deciles decilesOf(const Image& image) {
    std::array<uint32_t, 256> levels{};
    const Plane<uint8_t> luma = lumaPlane(image);
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x) ++levels[luma.row(y)[x]];
    return quantiles<10>(levels.data(), int64_t{image.width} * image.height);
}

/// Where the target is darker there, the mean of the slopes around the last decile but one leads on.
void straightenHighlights(const Deciles& from, const Deciles& to, uint8_t* table) {
    // Equal neighbouring deciles would make run zero below, so the table then stays as
    // matchDeciles left it.
    if (to[9] >= from[9] || from[9] <= from[8] || from[10] <= from[9]) return;
    const int below = from[9] - from[8], above = from[10] - from[9];
    // Both slopes are put over one denominator to stay in integers. From 180, 200, 240 to 150,
    // 160, 200 the slopes are 0.5 and 1, rise / run is 1200 / 1600, and level 220 maps to 160 + 15
    // = 175.
    const int rise = (to[10] - to[9]) * below + (to[9] - to[8]) * above, run = 2 * below * above;
    for (int v = from[9]; v < from[10]; ++v) table[v] = clampU8(to[9] + (v - from[9]) * rise / run);
}

}  // namespace

int32_t KME_AdjustImageByTable(const __tag_PXFR_OFFSCREEN* image, const uint8_t* table) {
    const Plane<uint8_t> luma = lumaPlane(*image);
    for (int y = 0; y < luma.height; ++y)
        std::transform(luma.row(y), luma.row(y) + luma.width, luma.row(y),
                       [&](uint8_t v) { return table[v]; });
    return 1;
}

int32_t KME_GetMatchTable(PlatMemHandle, const __tag_PXFR_OFFSCREEN* target,
                          const __tag_PXFR_OFFSCREEN* source, uint8_t* table) {
    const Deciles from = decilesOf(*source), to = decilesOf(*target);
    matchDeciles(from, to, table);
    straightenHighlights(from, to, table);
    return TOV_OK;
}

int32_t KME_LinearAdjustImage(PlatMemHandle, const __tag_PXFR_OFFSCREEN*) { return TOV_OK; }

// Adds to the counts already in histogram, so the caller clears it first. The rect holds left,
// top, right and bottom, is not clipped to the image, and excludes its right and bottom edges. The
// step must be positive; 2 counts about a quarter of the pixels.
int32_t CalHistogram(const uint8_t* data, int32_t height, int32_t width, int32_t pitch, uint32_t* histogram,
                     const int32_t* rect, int32_t step) {
    const __tag_rect area =
        rect ? __tag_rect{rect[0], rect[1], rect[2], rect[3]} : __tag_rect{0, 0, width, height};
    for (int y = area.top; y < area.bottom; y += step)
        for (int x = area.left; x < area.right; x += step) ++histogram[data[int64_t{y} * pitch + x]];
    return TOV_OK;
}
