// Reads back what a depth camera delivered, for code that checks or stores it.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Bytes of the whole image, its size in pixels, and bytes from row to row. 0 for an image that isn't there.
Status zvkGetDepthCamDepthSize(const TovZvkContext* context, int32_t* size, int32_t* width, int32_t* height,
                               int32_t* pitch);
Status zvkGetDepthCamIrSize(const TovZvkContext* context, int32_t* size, int32_t* width, int32_t* height,
                            int32_t* pitch);

/// Copies as many bytes as the size says.
Status zvkCopyDepthCamDepth(const TovZvkContext* context, void* destination);
Status zvkCopyDepthCamIr(const TovZvkContext* context, void* destination);

}  // namespace tov
