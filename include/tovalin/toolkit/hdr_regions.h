/*
 * Connected regions of masks. The HDR engine finds them by itself: hosts need this only for masks of their
 * own.
 *
 *     KME_TRegionLabel_Init(memory, &rec, 0, 0, width, height, pitch, height, 256);
 *     KME_TRegionLabel_RegionLabel(memory, &rec, mask, 8, 255, 1);
 *     for (int i = 0; i < rec.count; ++i) use(&rec.regions[i]);
 *     KME_TRegionLabel_Clear(memory, &rec);
 *
 * `memory` is a handle of memory.h, the same one in all calls for a record. Functions return TOV_OK or one of
 * the codes in types.h, unless they say otherwise.
 */
#ifndef TOVALIN_HDR_REGIONS_H
#define TOVALIN_HDR_REGIONS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* Coordinates count from the labelled part's corner. `right` and `bottom` belong to the region. */
typedef struct KmeRegionItem {
    int32_t area;
    int32_t index; /* its position in the table; its label is one more. Negative: marked for removal */
    int32_t left, top, right, bottom;
    int32_t reserved[4];
    int32_t centroidX, centroidY;
    int64_t centroidValid; /* 1 once the centroid has been asked for */
    int32_t tag;           /* the caller's; for KME_GetMaxRegionGrowRadius */
    int32_t growRadius;
    int32_t reserved2[2];
} KmeRegionItem;

typedef struct KME_TRegionLabel {
    KmeRegionItem* regions; /* `maxRegions` entries */
    int16_t* labels;        /* width x height without gaps; 0 is no region */
    int32_t left, top;      /* where the labelled part begins in the image */
    int32_t width, height;  /* of that part */
    int32_t pitch;          /* bytes of the image's rows */
    int32_t imageHeight;
    int32_t count; /* of regions; below 0 after a labelling without memory */
    int32_t maxRegions;
} KME_TRegionLabel;

TOV_API int32_t KME_TRegionLabel_Init(PlatMemHandle memory, KME_TRegionLabel* rec, int32_t left, int32_t top,
                                      int32_t width, int32_t height, int32_t pitch, int32_t imageHeight,
                                      int32_t maxRegions);
TOV_API void KME_TRegionLabel_Clear(PlatMemHandle memory, KME_TRegionLabel* rec);

/* Finds the regions of pixels equal to `value`. Connectivity 4 keeps apart what touches only at corners.
 * Regions are numbered from the top, on one row from the right. At most maxRegions - 1 beginnings of regions
 * are followed; what comes later has no label. Without `relabel` the labels of one region may differ. */
TOV_API void KME_TRegionLabel_RegionLabel(PlatMemHandle memory, KME_TRegionLabel* rec, const uint8_t* image,
                                          int32_t connectivity, uint8_t value, int32_t relabel);
/* The same for what isn't 0 in the record's own labels, numbered from the left. Returns the count. */
TOV_API int32_t KME_TRegionLabel_RegionLabel_Self(PlatMemHandle memory, KME_TRegionLabel* rec,
                                                  int32_t connectivity);

/* Removes the regions with a negative index and numbers the others again. */
TOV_API void KME_ResetRegionLabel(PlatMemHandle memory, KME_TRegionLabel* rec);
/* Mark regions with another area, or with sides outside minSize + 1 to maxSize; and those that fill less than
 * a thirtieth of their box. `compact` removes them at once. Return the count. */
TOV_API int32_t KME_SD_Filter_Size(PlatMemHandle memory, KME_TRegionLabel* rec, int32_t maxArea,
                                   int32_t minArea, int32_t minSize, int32_t maxSize, int32_t compact);
TOV_API int32_t KME_SD_Filter_Shape(PlatMemHandle memory, KME_TRegionLabel* rec, int32_t, int32_t compact);

/* ---- single regions ----
 * A position is that in the table, below `count`. Records that are compared have maps of one size. */

TOV_API int32_t KME_GetMaxRegionArea(const KME_TRegionLabel* rec);
/* TOV_INVALID when no region has that index. */
TOV_API int32_t KME_GetRegionCentroid(KME_TRegionLabel* rec, uint8_t index, __tag_point* centroid);
/* `*similar` becomes 1 when areas differ by at most 39 pixels and centroids by 19 each way, else 0. */
TOV_API int32_t KME_IsRegionSimilar(KME_TRegionLabel* recA, int32_t positionA, KME_TRegionLabel* recB,
                                    int32_t positionB, int32_t* similar);
/* Adds the region, moved by `offset`, to another record. TOV_INVALID when nothing of it lies inside, or the
 * table is full. */
TOV_API int32_t KME_CopyRegion(KME_TRegionLabel* dst, const KME_TRegionLabel* src, int32_t position,
                               const __tag_point* offset);
/* TOV_INVALID when the table or the map of `dst` is too small. */
TOV_API int32_t KME_CopyRegionAllItems(KME_TRegionLabel* dst, const KME_TRegionLabel* src);
/* Pixels that two regions share, and that a region shares with any region of `recB`. */
TOV_API int32_t KME_AndRegion(const KME_TRegionLabel* recA, int32_t positionA, const KME_TRegionLabel* recB,
                              int32_t positionB);
TOV_API int32_t KME_CountRegionOverlap(const KME_TRegionLabel* recA, int32_t position,
                                       const KME_TRegionLabel* recB);
/* Sets the region's growRadius: one more than the steps, along rows, columns and diagonals, from the points
 * to another region with a tag below `threshold`; at most maxRadius + 1. */
TOV_API void KME_GetMaxRegionGrowRadius(KME_TRegionLabel* rec, int32_t position, const __tag_point* points,
                                        int32_t pointCount, int32_t maxRadius, int32_t threshold);
/* Walks along a region's edge from its first pixel. Returns the number of points. */
TOV_API int32_t KME_TRegionLabel_GetEdgePointList(const KME_TRegionLabel* rec, __tag_point* points,
                                                  int32_t maxPoints, uint16_t label);

/* ---- masks ---- */

/* Sets what lies between pixels of one region both in its row and in its column. The mask has no gaps. */
TOV_API int32_t KME_FillHoleInRegion(const KME_TRegionLabel* rec, uint8_t* mask);
/* Sets, in `mask`, clear regions of at most `maxArea` pixels that sides cut off, and clears them in `mask2`,
 * which may be null. Only the sides of `rec` count; the masks have no gaps. */
TOV_API int32_t KME_FillCloseHoleInRegion(PlatMemHandle memory, const KME_TRegionLabel* rec, uint8_t* mask,
                                          uint8_t* mask2, int32_t maxArea);
/* 255 where there is a region, else 0. TOV_INVALID unless the image has the map's size. */
TOV_API int32_t KME_cvtAllRegionToMask(const KME_TRegionLabel* rec, const __tag_PXFR_OFFSCREEN* image);
/* Sets every pixel of `mask` inside `part` (null: everywhere) that isn't 0 to 255, and returns their number.
 * Regions grow as long as `image` stays within `tolerance` of their mean; what remains begins regions of its
 * own, so neither has an effect. */
TOV_API int32_t RegionGrowInRect(PlatMemHandle memory, uint8_t* mask, const uint8_t* image, int32_t width,
                                 int32_t height, int32_t pitch, int32_t tolerance, const __tag_rect* part);

/* ---- distances ----
 * How far each pixel is from the nearest seed, when a step to one of the eight neighbours costs 1 and the
 * difference of colours more. The steps work on images with a border of one pixel; what they hand out goes
 * back with PlatMemFree, and is null without memory. */

/* Distances from the pixels that are 0 in maskA and maskB: `*outA` and `*outB` begin with width x height
 * numbers without gaps; 655360 is where no seed leads to. `image` has three planes of bytes, the masks no
 * gaps. Returns 1, and hands nothing out, without memory. */
TOV_API int32_t KME_HDT_main(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, const uint8_t* maskA,
                             const uint8_t* maskB, int32_t** outA, int32_t** outB);

/* The same from a rough mask: distances from its foreground, 220 and above, and from its background,
 * below 51. `image` and `mask` have one size. */
TOV_API int32_t lazy_snapping_init(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                   const __tag_PXFR_OFFSCREEN* mask, int32_t** foreground,
                                   int32_t** background);

/* With a border of `fill` bytes. The second one interleaves three planes with the pitch of plane 0. */
TOV_API uint8_t* MakeNewImg(PlatMemHandle memory, const uint8_t* src, int32_t width, int32_t height,
                            int32_t bytesPerPixel, uint8_t fill);
TOV_API uint8_t* MakeNewImgPlane(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, uint8_t fill);
/* What a step between two pixels of n bytes costs. Three bytes are Y, U and V. */
TOV_API int32_t EuclideanDistance_v(const uint8_t* a, const uint8_t* b, int32_t n);
/* Eight numbers for each pixel of a bordered image, row by row around it; 0 for the border's own. */
TOV_API int32_t* Make_distance(PlatMemHandle memory, const uint8_t* image, int32_t width, int32_t height,
                               int32_t channels);
/* The distances from the seeds that are 0. Sizes are those with borders; `out` has room for them and begins
 * with the distances inside, without gaps. */
TOV_API void hdt(int32_t* out, const uint8_t* seeds, const int32_t* weights, int32_t width, int32_t height);

TOV_C_END

#endif
