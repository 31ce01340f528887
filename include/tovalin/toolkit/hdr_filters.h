/*
 * Guided filters: they smooth a plane, often a mask, and keep the edges of another one, the guide. The HDR
 * engine runs them by itself; hosts need them only for masks of their own.
 *
 * The output is a I + b, with I the guide. In every window of (2 radius + 1)^2 pixels
 *
 *     a = cov(I, input) / (var(I) + eps),  b = mean(input) - a mean(I)
 *
 * and both are then averaged over the same window. `eps` is in squared levels. A radius above 90 is refused.
 * A null rectangle is the whole image; nothing is written outside it. `memory` is a handle of memory.h.
 * Functions return TOV_OK or one of the codes in types.h.
 */
#ifndef TOVALIN_HDR_FILTERS_H
#define TOVALIN_HDR_FILTERS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- mirrored at the rectangle's edges, which is larger than the radius ----
 * Plane 0 of each image has a byte for each pixel. */

/* `output` has pixels of its own, else TOV_INVALID; it may be the guide. */
TOV_API int32_t GuidedFilter1D_HH(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                  const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                                  const __tag_PXFR_OFFSCREEN* output, double eps);
/* The averages: a in 1/1024, b in 1/8 levels, in planes as wide as the input. */
TOV_API int32_t GuidedFilter1D_AB_HH(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                     const __tag_PXFR_OFFSCREEN* input, int32_t radius,
                                     const __tag_rect* rect, int16_t* meanA, int16_t* meanB, double eps);

/* ---- with all of the picture around the rectangle, whose edge pixels repeat outside ----
 * The output may be the input. Guides are TOV_NV12, TOV_NV21, TOV_GRAY8, TOV_I444, TOV_BGR888 or TOV_YUV;
 * others give TOV_UNSUPPORTED. Input and output are at least as large and have their samples where the guide
 * has them; for plane 0 of a guide with planes that includes TOV_GRAY8. Rows are cut into eight bands that
 * are averaged apart. */

/* Plane 0, or the first byte of each pixel. Only whole levels of `eps` count. */
TOV_API int32_t KME_GuidedFilter1D(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                   const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                                   const __tag_PXFR_OFFSCREEN* output, double eps);
/* The same in one band, with signed bytes: what is above 127 becomes 127. */
TOV_API int32_t KME_GuidedFilter1DS(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                    const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                                    const __tag_PXFR_OFFSCREEN* output, double eps);
/* Every channel, in one band, with an `eps` of 4. Chroma of half the size has half the radius. */
TOV_API int32_t GuidedFilter1D_3C(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                  const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                                  const __tag_PXFR_OFFSCREEN* output);
/* Numbers from 0 to 510, as large as the guide, whose plane 0 counts. `pitch` is in elements, the radius at
 * most 63. With mode 0 it computes in whole numbers. */
TOV_API int32_t KME_GuidedFilter1DS16(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                      const int16_t* input, int32_t radius, const __tag_rect* rect,
                                      int16_t* output, int32_t mode, int32_t pitch, double eps);
/* The averages, both in 1/1024; in 1/256 with mode 0. */
TOV_API int32_t KME_GuidedFilter1DS16_AB(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                         const int16_t* input, int32_t radius, const __tag_rect* rect,
                                         int16_t* meanA, int32_t* meanB, int32_t mode, int32_t pitch,
                                         float eps);
/* Filters plane `plane` again and again and adds back what the guide loses when it is filtered by itself. For
 * planes with a byte for each pixel. */
TOV_API int32_t GuidedFilter_circle(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                    const __tag_PXFR_OFFSCREEN* input, const __tag_PXFR_OFFSCREEN* output,
                                    int32_t iterations, int32_t plane, double eps);

/* ---- in one band, on the same pictures ---- */

/* Guided by all three channels at once. Filters plane 0, a byte for each pixel; the radius is at most 50. */
TOV_API int32_t GuidedFilter3D(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                               const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                               const __tag_PXFR_OFFSCREEN* output);
/* The three channels of row `row`, from column left - radius on to left + width + radius - 1. */
TOV_API void GuidedFilter3D_SplitRow(const __tag_PXFR_OFFSCREEN* guide, int32_t radius, int32_t left,
                                     int32_t width, int32_t row, uint8_t* c0, uint8_t* c1, uint8_t* c2);
/* Guided by itself: smooths differences well below `range`. What isn't filtered is copied. */
TOV_API int32_t BilateralFilter1D(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, int32_t radius,
                                  int32_t range, const __tag_rect* rect, const __tag_PXFR_OFFSCREEN* output);

TOV_C_END

#endif
