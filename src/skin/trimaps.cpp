// Opens a band along the edge of a mask: 255 stays inside, 0 outside, 128 is open.
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_matting.h"
#include "tovalin/toolkit/skin_regions.h"

namespace {

using namespace tov::skin;

// Draws a cross with arms of length d around each edge pixel of the inside. It reads the mask and
// writes a copy, as freshly opened pixels would otherwise look like new edges and the band would
// spread.
int32_t openCrosses(PlatMemHandle memory, const MskdMyImg& mask, int d) {
    const OwnImage opened(memory, mask);
    if (!opened) return MSKD_NO_MEMORY;
    const auto old = bytesOf(mask), out = bytesOf(*opened);
    const int right = old.width - 1, bottom = old.height - 1;
    const auto open = [&](int left, int top, int endX, int endY) {
        forPlaces(clipped({left, top, endX + 1, endY + 1}, old.width, old.height),
                  [&](int x, int y) { out.at(x, y) = 128; });
    };
    forPlacesOf(old, [&](int x, int y) {
        if (old.at(x, y) != 255) return;
        const bool edgeX = x == 0 || x == right, edgeY = y == 0 || y == bottom;
        const bool inside = !edgeX && !edgeY && old.at(x - 1, y) == 255 && old.at(x + 1, y) == 255 &&
                            old.at(x, y - 1) == 255 && old.at(x, y + 1) == 255;
        if (inside) return;
        // Along the image's border only the arms across that border are drawn: up and down at the
        // top or bottom, sideways at the left or right, both in a corner.
        const bool rim = !edgeX && !edgeY;
        if (edgeY || rim) open(x, y - d, x, y + d);
        if (edgeX || rim) open(x - d, y, x + d, y);
    });
    copyPixels(*opened, mask);
    return 0;
}

}  // namespace

int32_t kfvideomskd__BandWidth(PlatMemHandle memory, const MskdMyImg* mask, int32_t width) {
    if (!mask) return MSKD_NULL;
    const OwnImage distance(memory, mask->width, mask->height, 32);
    if (!distance) return MSKD_NO_MEMORY;
    MSKD_TRY(kfvideomskd_CalcSignedDistance(mask, distance.get(), 255));
    const auto d = wordsOf(*distance);
    const auto out = bytesOf(*mask);
    forPlacesOf(out, [&](int x, int y) {
        // Distances are negative inside. Width 3 keeps 255 up to -3, opens -2 to 3 and clears from
        // 4 on.
        out.at(x, y) = d.at(x, y) <= -width ? 255 : d.at(x, y) <= width ? 128 : 0;
    });
    return 0;
}

int32_t kfvideomskd__BandWidth2(PlatMemHandle memory, const MskdMyImg* mask, int32_t width) {
    if (!mask) return MSKD_NULL;
    // Arms must be shorter than both sides of the mask; a width of 0 opens just the edge pixels.
    if (width < 0 || width >= mask->width || width >= mask->height) return MSKD_INVALID;
    return openCrosses(memory, *mask, width);
}

int32_t kfvideomskd__BandWidth3(PlatMemHandle memory, const MskdMyImg* mask) {
    return mask ? kfvideomskd__BandWidth2(memory, mask, 4) : MSKD_NULL;
}
