// Three exposures of a shifted texture: reference, dark, bright.
#pragma once

#include "support/hdr/many_frames.h"
#include "support/hdr/shifted_texture.h"

namespace tov::test {

/// `shifts`: how far the dark and the bright frame have to move, dx and dy each, to match the reference.
struct ShiftedFrames {
    ShiftedFrames(int width, int height, std::array<int, 4> shifts,
                  std::array<double, 3> light = {1, 0.25, 4}, const Texture& texture = Texture()) {
        for (size_t k = 0; k < 3; ++k) {
            const int dx = k ? shifts[2 * k - 2] : 0, dy = k ? shifts[2 * k - 1] : 0;
            pixels[k] = texture.plane(width, height, dx, dy, light[k]);
            pixels[k].resize(pixels[k].size() * 3 / 2, 128);
            frames[k] = {TOV_NV21,
                         width,
                         height,
                         {pixels[k].data(), pixels[k].data() + width * height},
                         {width, width}};
        }
    }
    std::array<std::vector<uint8_t>, 3> pixels;
    std::array<__tag_PXFR_OFFSCREEN, 3> frames{};
};

}  // namespace tov::test
