// Luma at ever smaller sizes, and its gradients: what features are found and tracked on.
#pragma once

#include "base/work_memory.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {

/// Makes images for a picture of width x height pixels, with one of the KME_CreateImage functions. False
/// without memory; then some are null or have no pixels.
template <class Image>
bool makeLevels(Image* (*create)(PlatMemHandle, int32_t, int32_t), int width, int height, int count,
                Image** levels) {
    for (int l = 0; l < count; ++l) {
        levels[l] = create(WorkMemory::current(), width >> l, height >> l);
        if (!levels[l] || !levels[l]->data) return false;
    }
    return true;
}

/// Fills the levels above level 0, each at most half as large as the one below.
void halveLevels(KmeImageU8* const* levels, int count);

/// The gradients of each level, of its size.
void findGradients(KmeImageU8* const* levels, KmeImageS8* const* dx, KmeImageS8* const* dy, int count);

}  // namespace tov
