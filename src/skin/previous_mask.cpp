// What the mask of the image before tells about this one.
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_colour.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_priors.h"
#include "tovalin/toolkit/skin_regions.h"
#include "tovalin/toolkit/skin_shapes.h"

using namespace tov::skin;

// Returns a new image that the caller must release, or null if an argument is missing or memory or
// the erosion fails. The old mask is moved sideways only, never up or down.
MskdMyImg* kfvideomskd__GetProbalMask_byPre(PlatMemHandle memory, const __tag_rect* rect,
                                            const MskdMyImg* before, const MskdMyImg* now) {
    if (!rect || !before || !now) return nullptr;
    OwnImage probable(memory, now->width, now->height);
    if (!probable) return nullptr;
    const auto old = bytesOf(*before), current = bytesOf(*now), out = bytesOf(*probable);
    int64_t count = 0, sum = 0;
    forPlacesOf(old, [&](int x, int y) {
        count += old.at(x, y) != 0;
        sum += old.at(x, y) != 0 ? x : 0;
    });
    if (count == 0) return probable.release();

    __tag_rect r;
    kfvideomskd_Get_BoundRect(now, &r);
    // An old mean column of 120 and a present box from 80 to 120 give a shift of 20, so column 90
    // looks up old column 110.
    const int shift = static_cast<int>(sum / count) - (r.left + r.right) / 2;
    const auto moved = [&](tov::Plane<uint8_t> mask, int x, int y) {
        return mask.at(within(int64_t{x} + shift, mask.width), within(y, mask.height));
    };
    forPlaces({r.left, std::max(r.top, rect->top), r.right, std::min(r.bottom, rect->bottom)},
              [&](int x, int y) {
                  if (current.at(x, y) != 255) out.at(x, y) = moved(old, x, y);
              });
    const OwnImage inner(memory, *before);
    if (!inner) return nullptr;
    if (kfvideomskd_Erosion_cross(memory, inner.get(), 5) != 0) return nullptr;
    // Places empty so far but deep inside the old mask get the middle value 128. This matters
    // outside the box above, since inside it they already have their old value.
    forPlacesOf(out, [&](int x, int y) {
        if (current.at(x, y) == 0 && out.at(x, y) == 0 && moved(bytesOf(*inner), x, y) == 255)
            out.at(x, y) = 128;
    });
    return probable.release();
}

// Gives small lost pieces back to the present mask, in place. If either centre is negative,
// nothing changes and the result is still success.
int32_t kfvideomskd_ModifyMaskByPreMask(PlatMemHandle memory, const MskdMyImg* before, const MskdMyImg* now) {
    if (!before || !now) return MSKD_NULL;
    int64_t oldX, oldY, newX, newY;
    kfvideomskd_GetMaskCenter(before, 255, &oldX, &oldY);
    kfvideomskd_GetMaskCenter(now, 255, &newX, &newY);
    if (oldX < 0 || newX < 0) return 0;

    const OwnImage lost(memory, now->width, now->height), wide(memory, now->width, now->height, 32),
        labels(memory, now->width, now->height, 32);
    if (!lost || !wide || !labels) return MSKD_NO_MEMORY;
    const auto old = bytesOf(*before), current = bytesOf(*now), difference = bytesOf(*lost);
    forPlacesOf(current, [&](int x, int y) {
        // The masks are compared with their centres aligned: old centre 110 and new centre 100
        // make column 50 look at old column 60. Only losses remain; gains become 0.
        const int was = old.at(within(x + oldX - newX, old.width), within(y + oldY - newY, old.height));
        difference.at(x, y) = static_cast<uint8_t>(std::max(was - current.at(x, y), 0));
    });
    MSKD_TRY(kfvideomskd_Line_Erase2(lost.get(), 5));
    kfvideomskd_U1to_I32(lost.get(), wide.get());
    MskdLabelRgn* regions = nullptr;
    const int64_t count = kfvideomskd_Connectivity_labeling2(memory, wide.get(), 0, labels.get(), &regions);
    // No regions is success with nothing to do; a negative count is passed on as the status.
    if (count < 1) return static_cast<int32_t>(count);
    __tag_rect b;
    kfvideomskd_Get_BoundRect(now, &b);
    const int64_t small = int64_t{b.right - b.left} * (b.bottom - b.top) / 5;
    const auto label = wordsOf(*labels);
    for (int64_t i = 0; i < count; ++i) {
        const MskdLabelRgn& r = regions[i];
        // A piece may stick out 4 columns at the sides, but must lie strictly between top and
        // bottom and have less than a fifth of the box's area, under 2000 pixels for 100 by 100.
        if (r.left < b.left - 4 || r.right > b.right + 4 || r.top <= b.top || r.bottom >= b.bottom ||
            r.count >= small) {
            continue;
        }
        // A region's right and bottom belong to it, hence the 1. The label test spares other
        // pieces in the same box.
        forPlaces({r.left, r.top, r.right + 1, r.bottom + 1}, [&](int x, int y) {
            if (label.at(x, y) == r.label) current.at(x, y) = 255;
        });
    }
    PlatMemFree(memory, regions);
    return 0;
}

int32_t kfvideomskd_GetInitRegionByPre(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* before,
                                       const MskdMyImg* region) {
    if (!image || !before || !region) return MSKD_NULL;
    const OwnImage yuv(memory, image->width, image->height, 8, 3);
    if (!yuv) return MSKD_NO_MEMORY;
    kfvideomskd_BGRIMG2YUV(image->data, static_cast<int32_t>(image->pitch), yuv->data,
                           static_cast<int32_t>(yuv->pitch), static_cast<int32_t>(image->width),
                           static_cast<int32_t>(image->height));
    copyPixels(*before, *region);
    // Eroding first takes the rim off the old mask before colours decide which pixels stay.
    MSKD_TRY(kfvideomskd_Erosion_cross(memory, region, 2));
    kfvideomskd_RemoveReg_byGauss_YUV(yuv.get(), region, 2);
    return 0;
}
