// An NV21 image of random pixels over guarded planes. An odd last row or column has no chroma.
// The two planes' pitches differ.
#pragma once

#include "support/guarded_plane.h"
#include "tovalin/types.h"

namespace tov::test {

struct GuardedNv21 {
    GuardedNv21(int width, int height, unsigned seed)
        : y(width, height, seed), vu(width / 2 * 2, height / 2, seed + 1, 21) {
        image = {TOV_NV21, width, height, {y.plane().data, vu.plane().data}, {}};
        image.pitches[0] = static_cast<int32_t>(y.plane().pitch);
        image.pitches[1] = static_cast<int32_t>(vu.plane().pitch);
    }
    std::vector<uint8_t> pixels() {
        std::vector<uint8_t> all = y.pixels();
        const std::vector<uint8_t> chroma = vu.pixels();
        all.insert(all.end(), chroma.begin(), chroma.end());
        return all;
    }

    GuardedPlane<uint8_t> y, vu;
    __tag_PXFR_OFFSCREEN image{};
};

}  // namespace tov::test
