/*
 * Colour looks for finished portraits. A filter grades a picture in place, everywhere alike or, when there
 * are faces, as strongly as a mask says.
 *
 *     PortraitFilter_Init(0, look, 0, 0, 0, 0, 0, &filter);
 *     PortraitFilter_SetIntensity(filter, 1);
 *     PortraitFilter_SetMask(filter, &mask);
 *     PortraitFilter_SetFaceFocus(filter, 1, focus);
 *     PortraitFilter_Process(filter, &picture);
 *     PortraitFilter_Uninit(filter);
 *
 * A filter belongs to one calling thread at a time. Setters ignore a null filter. Why another call was
 * refused stands in the system's log.
 */
#ifndef TOVALIN_PORTRAIT_LIGHT_H
#define TOVALIN_PORTRAIT_LIGHT_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

typedef struct PortraitFilter PortraitFilter;

/*
 * Makes a filter with eight worker threads. Looks are 1 to 12; any other number is look 1. `video` 1 trades
 * accuracy for time: it grades every second row and lets the next one follow. The sizes are not used.
 * `memory` stays in use until PortraitFilter_Uninit. TOV_NO_MEMORY, with nothing left allocated.
 */
TOV_API int32_t PortraitFilter_Init(PlatMemHandle memory, int32_t look, int32_t video, int32_t maskWidth,
                                    int32_t maskHeight, int32_t imageWidth, int32_t imageHeight,
                                    PortraitFilter** filter);
TOV_API void PortraitFilter_Uninit(PortraitFilter* filter);

/* 0 (nothing) to 1 (the whole look); what lies outside is cut. A new filter has 0. */
TOV_API void PortraitFilter_SetIntensity(PortraitFilter* filter, float intensity);

/* TOV_GRAY8 of any size, laid over the whole picture: 255 is the whole look. The record is copied; its pixels
 * stay the caller's, are needed by PortraitFilter_Process, and are blurred by it unless `video` is 1. */
TOV_API void PortraitFilter_SetMask(PortraitFilter* filter, const __tag_PXFR_OFFSCREEN* mask);

/* The mask counts only when there are faces. The focus point is kept, but changes nothing yet. */
TOV_API void PortraitFilter_SetFaceFocus(PortraitFilter* filter, int64_t hasFaces, __tag_point focus);

/*
 * Grades a TOV_NV21 or TOV_NV12 image in place; the last row or column of an odd size stays. Luma that isn't
 * graded loses one level. TOV_INVALID without filter, pixels or, with faces, a mask; TOV_UNSUPPORTED for
 * other formats; TOV_NO_MEMORY. Then the image is unchanged.
 */
TOV_API int32_t PortraitFilter_Process(PortraitFilter* filter, const __tag_PXFR_OFFSCREEN* image);

/*
 * Grades the rows [firstRow, endRow), both even, with a look of the caller's own and on the calling thread;
 * `_video` as a filter with `video` 1 does. `mask` is TOV_GRAY8 with a weight for each 2 x 2 pixels. `look`
 * holds Y, U and V for every colour, at 17 levels of blue (0, 16, ... 256) and all 256 of green and red:
 * those of a colour begin at 3 (256 (256 blue + green) + red). The context and the three bytes aren't used.
 */
TOV_API int32_t PortraitLightFilterOperating(int64_t context, int32_t firstRow, int32_t endRow,
                                             uint8_t reserved1, uint8_t reserved2, uint8_t reserved3,
                                             float intensity, const __tag_PXFR_OFFSCREEN* mask,
                                             const __tag_PXFR_OFFSCREEN* image, const uint8_t* look);
TOV_API int32_t PortraitLightFilterOperating_video(int64_t context, int32_t firstRow, int32_t endRow,
                                                   uint8_t reserved1, uint8_t reserved2, uint8_t reserved3,
                                                   float intensity, const __tag_PXFR_OFFSCREEN* mask,
                                                   const __tag_PXFR_OFFSCREEN* image, const uint8_t* look);

/*
 * Mode 0 widens [minimum, maximum] to the values of `source`; start from 255 and 0. Any other mode stretches
 * that range to 0 ... 255 in `destination`; an empty range gives 0 everywhere. Both images are TOV_GRAY8 of
 * one size and may be the same; mode 0 doesn't need the destination.
 */
TOV_API int32_t PortraitLight_SetMTMinMax(PortraitFilter* filter, const __tag_PXFR_OFFSCREEN* source,
                                          const __tag_PXFR_OFFSCREEN* destination, int32_t mode,
                                          int32_t* minimum, int32_t* maximum);

TOV_C_END

#endif
