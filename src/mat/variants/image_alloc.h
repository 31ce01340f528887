// Pixels for image descriptions of even size, for hosts of the toolbox that have none of their own. For a
// copy as large as another image, whose sides may be odd: imageRecordAlloc in mat/image_desc.h.
#pragma once

#include "mat/image_desc.h"

namespace tov {

/// Gives `image` one block for all planes, both sides rounded down to even numbers and rows up to 4 bytes.
/// Unsupported: formats other than packed colour of 3 bytes, gray, and luma with chroma of half width. The
/// caller ends it with freeNvImage on the same memory.
Status allocNvImage(PlatMemHandle memory, int width, int height, uint32_t format,
                    __tag_PXFR_OFFSCREEN& image);
void freeNvImage(PlatMemHandle memory, __tag_PXFR_OFFSCREEN& image);

}  // namespace tov
