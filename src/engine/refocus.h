// The refocused picture, and what is kept from one rendering to the next.
#pragma once

#include "engine/context/context.h"

namespace tov {

/// Frees what was made for one picture; a null pointer is fine.
void releaseRefocusObject(TovZvkContext& context);

/// Replaces the depth result, and with it what was rendered from the last one.
void keepDepth(TovZvkContext& context, Depth&& depth);

/// What stands behind TOVZVK_DoRefocus and TOVZVK_ImageResizeCubic2X.
Status refocusPicture(TovZvkContext& context, const void* blob, int32_t blobSize,
                      const __tag_PXFR_OFFSCREEN& source, const _tag_REFOCUS_PARAM& param,
                      const __tag_PXFR_OFFSCREEN& destination);
Status resizePicture(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& source,
                     const __tag_PXFR_OFFSCREEN& destination);

}  // namespace tov
