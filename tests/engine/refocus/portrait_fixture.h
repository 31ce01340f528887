// A person before a wall, as a picture and as a depth map a quarter its size, ready for the stages.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/refocus/depth_mask.h"
#include "engine/refocus/init.h"
#include "mat/image_desc.h"
#include "support/pools.h"

namespace tov::test {

inline ImageMat filled(int rows, int cols, uint32_t type, int value) {
    ImageMat m;
    matCreate(m, rows, cols, type);
    matSetTo(m, {{double(value), double(value), double(value), double(value)}});
    return m;
}

inline void paint(ImageMat& m, __tag_rect r, uint8_t value) {
    for (int y = r.top; y < r.bottom; ++y) std::fill(m.row(y) + r.left, m.row(y) + r.right, value);
}

struct Portrait {
    static constexpr int kWidth = 320, kHeight = 240;  // of the depth map
    static constexpr uint8_t kPerson = 60, kWall = 200;
    static constexpr __tag_rect kHead{130, 60, 190, 140}, kBody{90, 140, 230, 240};

    /// The picture is `scale` times as large as the depth map.
    explicit Portrait(int scale = 4, uint32_t format = TOV_NV21)
        : depth(filled(kHeight, kWidth, kU8, kWall)),
          luma(filled(scale * kHeight, scale * kWidth, kU8, 90)),
          chroma(filled(scale * kHeight / 2, scale * kWidth / 2, kU8C2, 128)) {
        for (const __tag_rect& r : {kHead, kBody}) {
            paint(depth, r, kPerson);
            paint(luma, {scale * r.left, scale * r.top, scale * r.right, scale * r.bottom}, 180);
        }
        source = twoPlaneAsImageNv21(luma.plane(), chroma.plane<ChromaPair>());
        source.format = format;
    }

    /// The state in which the level-map stages find it; everything else as a new context has it.
    Status prepare(RefocusObject& r, int levels = 15) {
        r.srcImage = source;
        r.lumaKernelSize = r.tpLumaKernelSizeA = r.tpLumaKernelSizeB = 2 * levels + 1;
        r.lumaShapes.shapes = Buf<KernelShape>::alloc(1);
        r.lumaShapes.shapes[0] = {levels, 3 * levels * levels, 0, 0};
        TOV_TRY(runRefocusInit(r, depth));
        matSetTo(r.shineMap, {});
        if (!r.largeShineMap.empty()) matSetTo(r.largeShineMap, {});
        return normalizeDepthRange(r, depth, 64);
    }

    ImageMat depth, luma, chroma;
    __tag_PXFR_OFFSCREEN source{};
    Face face{kHead, Head::up};
};

}  // namespace tov::test
