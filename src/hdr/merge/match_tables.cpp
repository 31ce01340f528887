// Exposures of two images compared by the deciles of their levels.
#include <algorithm>
#include <array>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_merge.h"

using namespace tov;

namespace {

using Histogram = std::array<uint32_t, 256>;
using Deciles = std::array<int, 11>;

// Counts the luma samples of each level. The counts add up to the plane's width times height,
// which decilesOf needs to be the pixel count it is given, or the upper deciles shift.
Histogram levelsOf(const Image& image) {
    Histogram all{};
    const Plane<uint8_t> luma = lumaPlane(image);
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x) ++all[luma.row(y)[x]];
    return all;
}

/// Each one above the last until both are white.
Deciles decilesOf(const Histogram& levels, int64_t pixels) {
    // d[0] stays 0, so the first interval of the table begins at black.
    Deciles d{};
    int64_t sum = 0;
    size_t next = 0;
    // The sum and the next level carry over from one decile to the next, and each decile takes in
    // at least one more level. That keeps them apart even in a flat image: with all pixels at 100,
    // d[1] is 100, d[2] 101 and d[10] 109. Once the levels run out, the rest stay at 255.
    for (size_t k = 1; k <= 10; ++k) {
        d[k] = 255;
        while (next < levels.size()) {
            sum += levels[next++];
            if (sum < static_cast<int64_t>(k) * pixels / 10) continue;
            d[k] = static_cast<int>(next) - 1;
            break;
        }
    }
    return d;
}

// A fraction, so that callers multiply before they divide and lose little in whole numbers.
struct Slope {
    int rise, run;
};
/// The mean of the slopes that meet at decile k.
Slope around(const Deciles& from, const Deciles& to, size_t k) {
    // Each rise is multiplied by the other side's run to share a denominator. With runs 2 and 4
    // and rises 6 and 4, the slopes are 3 and 1, and (4 * 2 + 6 * 4) / (2 * 2 * 4) gives 2. An
    // empty interval on either side makes the run 0, which callers must rule out before dividing.
    const int below = from[k] - from[k - 1], above = from[k + 1] - from[k];
    return {(to[k + 1] - to[k]) * below + (to[k] - to[k - 1]) * above, 2 * below * above};
}

void straightenShadows(const Deciles& from, const Deciles& to, uint8_t* table) {
    // Only for a target whose first decile is brighter than the source's; otherwise the entries
    // from the deciles stay.
    if (to[1] <= from[1] || from[2] <= from[1]) return;
    size_t k = 1;
    Slope slope = {to[2] - to[1], from[2] - from[1]};
    // Deciles crowded into levels 0 to 3 give no usable slope, so the line starts from the first
    // later one above 3. Stopping at 9 keeps k + 1 inside the array for around().
    if (from[2] <= 3) {
        k = 3;
        while (k < 9 && from[k] <= 3) ++k;
        slope = around(from, to, k);
    }
    if (slope.run == 0) return;  // from black straight to white
    // Runs the line backwards from decile k. If 10 maps to 20 with slope 20 / 10, level 4 becomes
    // 20 - 6 * 20 / 10 = 8.
    for (int v = 0; v < from[k]; ++v) table[v] = clampU8(to[k] - (from[k] - v) * slope.rise / slope.run);
}

void straightenHighlights(const Deciles& from, const Deciles& to, uint8_t* table) {
    // The two checks on the source's intervals also keep the run that around() returns from being
    // 0.
    if (to[9] >= from[9] || from[9] <= from[8] || from[10] <= from[9]) return;
    const Slope slope = around(from, to, 9);
    for (int v = from[9]; v < from[10]; ++v)
        table[v] = clampU8(to[9] + (v - from[9]) * slope.rise / slope.run);
}

}  // namespace

// Works in place and needs a table of 256 entries. Success is 1 here, not TOV_OK.
int32_t KME_AdjustImageByTable(const __tag_PXFR_OFFSCREEN* image, const uint8_t* table) {
    const Plane<uint8_t> luma = lumaPlane(*image);
    for (int y = 0; y < luma.height; ++y)
        std::transform(luma.row(y), luma.row(y) + luma.width, luma.row(y),
                       [&](uint8_t v) { return table[v]; });
    return 1;
}

int32_t KME_GetMatchTable(PlatMemHandle, const __tag_PXFR_OFFSCREEN* target,
                          const __tag_PXFR_OFFSCREEN* source, uint8_t* table) {
    const auto pixels = [](const Image& i) { return int64_t{i.width} * i.height; };
    const Deciles from = decilesOf(levelsOf(*source), pixels(*source)),
                  to = decilesOf(levelsOf(*target), pixels(*target));
    // Levels from the source's last decile upwards are reached by none of the loops below and keep
    // this value.
    std::fill_n(table, 256, static_cast<uint8_t>(to[10]));
    // Straight lines between deciles: if 10 to 20 maps to 30 to 50, level 15 becomes 30 + 5 * 20 /
    // 10 = 40. An empty interval skips the inner loop, so its width of 0 never divides.
    for (size_t k = 0; k < 10; ++k)
        for (int v = from[k]; v < from[k + 1]; ++v)
            table[v] =
                static_cast<uint8_t>(to[k] + (v - from[k]) * (to[k + 1] - to[k]) / (from[k + 1] - from[k]));
    // Both overwrite ends of the finished table, so they have to follow the loop.
    straightenShadows(from, to, table);
    straightenHighlights(from, to, table);
    return TOV_OK;
}

int32_t KME_LinearAdjustImage(PlatMemHandle, const __tag_PXFR_OFFSCREEN*) { return TOV_OK; }

int32_t CalHistogram(const uint8_t* data, int32_t height, int32_t width, int32_t pitch, uint32_t* histogram,
                     const int32_t* rect, int32_t step) {
    const __tag_rect area =
        rect ? __tag_rect{rect[0], rect[1], rect[2], rect[3]} : __tag_rect{0, 0, width, height};
    // Adds to the caller's histogram without clearing it. A step of 2 counts about a quarter of
    // the area; the step must be above 0 for the loops to advance.
    for (int y = area.top; y < area.bottom; y += step)
        for (int x = area.left; x < area.right; x += step) ++histogram[data[int64_t{y} * pitch + x]];
    return TOV_OK;
}
