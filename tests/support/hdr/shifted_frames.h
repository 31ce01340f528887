// Three exposures of a shifted texture: reference, dark, bright.
#pragma once

#include "support/hdr/many_frames.h"
#include "support/hdr/shifted_texture.h"

namespace tov::test {

/// `shifts`: how far the dark and the bright frame have to move, dx and dy each, to match the reference.
struct ShiftedFrames {
    ShiftedFrames(int width, int height, std::array<int, 4> shifts,
                  std::array<double, 3> light = {1, 0.25, 4}, uint32_t format = TOV_NV21) {
        const Texture texture;
        for (size_t k = 0; k < 3; ++k) {
            pixels[k] =
                texture.plane(width, height, k ? shifts[2 * k - 2] : 0, k ? shifts[2 * k - 1] : 0, light[k]);
            pixels[k].resize(pixels[k].size() * 3, 128);
            uint8_t* const chroma = pixels[k].data() + width * height;
            frames[k] = {format,
                         width,
                         height,
                         {pixels[k].data(), chroma, chroma + width * height},
                         {width, format == TOV_I420 ? width / 2 : width, width / 2}};
        }
    }
    std::array<std::vector<uint8_t>, 3> pixels;
    std::array<__tag_PXFR_OFFSCREEN, 3> frames{};
};

}  // namespace tov::test
