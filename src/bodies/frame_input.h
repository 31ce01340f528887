// Brings a frame, or a part of it, into the square image that a network looks at: upright, scaled as a whole,
// in the middle, gray around it.
#pragma once

#include "tovalin/export.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/// `destination` is TOV_RGB888 or TOV_BGR888. The pixel (x, y) of it shows the source at (a x + b y + c,
/// d x + e y + f), where `transform` = {a, b, c, d, e, f}. `orientation` is that of Tovalin_HBD_SetOrt.
/// TOV_UNSUPPORTED for other formats, TOV_INVALID for bad sides, pitches or missing planes; the destination
/// is all gray then.
TOV_API int32_t crop_img_raw_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                                 int32_t orientation, float* transform);
/// The same for a part of the source. An empty one stands for the whole.
TOV_API int32_t crop_img_raw_roi_hbd(const __tag_PXFR_OFFSCREEN* source,
                                     const __tag_PXFR_OFFSCREEN* destination, int32_t orientation,
                                     const __tag_rect* region, float* transform);

/// TOV_OK for the formats that a frame may have, else TOV_UNSUPPORTED.
TOV_API int32_t check_img_format_hbd(const __tag_PXFR_OFFSCREEN* image);

TOV_C_END
