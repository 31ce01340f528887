/*
 * Operations on masks that know the region which matters in them (MskdMask); part of the skin toolkit.
 *
 * "In the region" means rows top to bottom - 1 and columns left to right - 1, as far as they lie inside the
 * mask.
 */
#ifndef TOVALIN_SKIN_MASKS_H
#define TOVALIN_SKIN_MASKS_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

/* Whether a pixel belongs; a null pointer in its place means that it equals `value`. */
typedef int32_t (*MskdMember)(uint8_t pixel, int32_t value);
/* What to write in place of a pixel; a null pointer means `fill`. */
typedef int32_t (*MskdValue)(uint8_t pixel, int32_t fill);

/* ---- rectangles ---- */

TOV_API void kfvideomskd_RectTrim(__tag_rect* rect, int32_t minLeft, int32_t minTop, int32_t maxRight,
                                  int32_t maxBottom);
TOV_API __tag_rect kfvideomskd_RectUnion(const __tag_rect* a, const __tag_rect* b);
/* May come out empty. */
TOV_API __tag_rect kfvideomskd_RectIntersect(const __tag_rect* a, const __tag_rect* b);

/* ---- memory ---- */

TOV_API void* kfvideomskd_JMemAlloc(PlatMemHandle memory, int64_t size);
TOV_API void kfvideomskd_JMemFree(PlatMemHandle memory, void* block);
TOV_API void kfvideomskd_JMemCpy(void* destination, const void* source, int64_t size);
TOV_API void kfvideomskd_JMemSet(void* destination, int32_t value, int64_t size);
/* The next multiple of 4. */
TOV_API int64_t kfvideomskd_JMemLength(int64_t size);
TOV_API void kfvideomskd_JImgMemCpy(uint8_t* destination, int32_t destinationPitch, const uint8_t* source,
                                    int32_t sourcePitch, int32_t rowBytes, int32_t rows);

/* ---- masks ---- */

/* Pixels aren't cleared; the region is empty. */
TOV_API int32_t kfvideomskd_MaskCreate(PlatMemHandle memory, MskdMask* mask, int32_t width, int32_t height);
TOV_API void kfvideomskd_MaskRelease(PlatMemHandle memory, MskdMask* mask);
/* Pixels and region, between masks of one size. */
TOV_API int32_t kfvideomskd_MaskCpy(const MskdMask* source, MskdMask* destination);
TOV_API void kfvideomskd_MaskSet(const MskdMask* mask, uint8_t value);
/* Moves the pixels; what comes from outside is 0. Empties the region. */
TOV_API int32_t kfvideomskd_MaskOffset(PlatMemHandle memory, MskdMask* mask, int32_t dx, int32_t dy);
/* Takes the nearest pixel, to the size of the destination. */
TOV_API int32_t kfvideomskd_MaskZoomOut(const MskdMask* source, const MskdMask* destination);

/* ---- measures ---- */

/* Makes the region the bounds of what isn't 0. Bounds up to the last column or row end there instead of
 * behind it. */
TOV_API void kfvideomskd_MaskRange(MskdMask* mask);
/* The bounds of what isn't `background`, moved by the region's corner. */
TOV_API __tag_rect kfvideomskd_MaskValidRect(const MskdMask* mask, uint8_t background);
/* Lower half: the first index from `threshold` on; upper half: the index behind the last one. */
TOV_API uint32_t kfvideomskd_MaskLineRange(const uint8_t* row, int32_t length, uint8_t threshold);
/* Lower half: the mean row of what isn't below the threshold; upper half: the mean column. */
TOV_API int64_t kfvideomskd_MaskCenter(const MskdMask* mask, uint8_t threshold);

/* ---- algebra, in the regions; `out` may be one of the operands ---- */

/* a - b, not below 0. */
TOV_API void kfvideomskd_MaskSub(const MskdMask* a, const MskdMask* b, MskdMask* out);
/* The larger value, and the rectangle around both regions. */
TOV_API void kfvideomskd_MaskUnion(const MskdMask* a, const MskdMask* b, MskdMask* out);
/* The smaller value, in what both regions share. */
TOV_API void kfvideomskd_MaskIntersect(const MskdMask* a, const MskdMask* b, MskdMask* out);

/* ---- growing and shrinking; edges that no window reaches stay ---- */

/* Squares of side k or, when k is even, k + 1. */
TOV_API int32_t kfvideomskd_MaskDilate(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                                       int32_t k);
TOV_API int32_t kfvideomskd_MaskErode(PlatMemHandle memory, const MskdMask* source, MskdMask* destination,
                                      int32_t k);
/* Crosses with arms of length `radius`. Erosion clears the edges. */
TOV_API int32_t kfvideomskd_MaskErod_Cross(PlatMemHandle memory, const MskdMask* source,
                                           MskdMask* destination, int32_t radius);
TOV_API int32_t kfvideomskd_MaskClose_Cross(PlatMemHandle memory, const MskdMask* mask, int32_t radius);

/* ---- fills, in the region; return how many pixels they wrote ---- */

TOV_API int64_t kfvideomskd_MaskFill(const MskdMask* mask, MskdMember member, int32_t value, MskdValue fillBy,
                                     int32_t fill);
/* Returns 0. */
TOV_API int64_t kfvideomskd_MaskFill_Spec(const MskdMask* mask, uint8_t value, uint8_t fill);
/* What hangs together with the seed across edges, up to pixels that already have their new value. The region
 * becomes the bounds of what was filled. */
TOV_API int64_t kfvideomskd_MaskFillBySeed(PlatMemHandle memory, MskdMask* mask, int32_t seedX, int32_t seedY,
                                           MskdMember member, int32_t value, MskdValue fillBy, int32_t fill);
/* On a stack of the caller's; when that is full, parts are left out. */
TOV_API int64_t kfvideomskd_MaskFillBySeed_ScanLine_Spec(MskdMask* mask, int32_t seedX, int32_t seedY,
                                                         uint8_t value, uint8_t fill, int64_t* stack,
                                                         int64_t stackWords);

/* ---- regions ---- */

typedef struct MskdConnRgn {
    int32_t left; /* the bounds are inclusive */
    int32_t top;
    int32_t right;
    int32_t bottom;
    int64_t count;
} MskdConnRgn;

/* Pixels and root of a label. `link` from 0 on: the root's index, plus 0x4000 when the region touches the
 * image's edge. */
typedef struct MskdLabelLink {
    uint16_t size;
    int16_t link;
} MskdLabelLink;

/* Labels what hangs together across edges; label l stands for table entry l - 1. */
TOV_API void kfvideomskd_MaskColor(const uint8_t* image, int32_t width, int32_t height, int32_t pitch,
                                   MskdMember member, int32_t value, int16_t* labels, MskdLabelLink* table,
                                   int32_t maxLabels);
/* Labels what differs from the background and touches, corners included, in the region without its first row
 * and column; `labels` covers the region and holds 0. Returns the number of regions; the caller frees their
 * array. */
TOV_API int64_t kfvideomskd_GetAllConnectRgn(PlatMemHandle memory, const MskdMask* mask, uint8_t background,
                                             uint32_t* labels, MskdConnRgn** regions);
/* Draws an outline around all members in the region. */
TOV_API void kfvideomskd_MaskConvex(const MskdMask* mask, MskdMember member, int32_t value, MskdValue draw,
                                    int32_t fill);

TOV_C_END

#endif
