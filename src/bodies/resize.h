// Resizing for maps and small images that come out of detection networks.
#pragma once

#include "tovalin/export.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/// One plane of floats, rows without gaps. The scale across also holds for the rows. A smaller result takes
/// bilinear samples, and is 0 where those would reach over the edge; a larger one, by up to 10 times, spreads
/// every value with a tent. TOV_INVALID for more.
TOV_API int32_t resize_img_float_hbd(const float* source, float* destination, int32_t sourceWidth,
                                     int32_t sourceHeight, int32_t width, int32_t height);

/// To exactly twice the size: pixels of odd rows and columns are copies, the others the mean of the four
/// around them. TOV_BGR888, TOV_RGB888 and TOV_GRAY8.
TOV_API int32_t resize_img_double_hbd(const __tag_PXFR_OFFSCREEN* source,
                                      const __tag_PXFR_OFFSCREEN* destination);

/// TOV_GRAY8 to any size, bilinear.
TOV_API int32_t resize_img_bilinear_hbd(const __tag_PXFR_OFFSCREEN* source,
                                        const __tag_PXFR_OFFSCREEN* destination);

TOV_C_END
