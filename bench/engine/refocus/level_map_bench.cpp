/*
 * Times three parts of the refocus engine: its init, the building of the blur map, and one
 * weight-gathering step on bare half-size planes. The first two share Scene, a made-up near figure
 * before a far wall with a depth map and a face to match. The init benchmark repeats the init on
 * one Scene. The blur map benchmark first calls ready(), which has to succeed, as it initialises
 * the object, sets up the kernels, clears the shine maps and normalises the depth.
 */
#include "engine/refocus/level_map.h"

#include <algorithm>

#include "engine/refocus/blur_levels.h"
#include "engine/refocus/depth_mask.h"
#include "engine/refocus/init.h"
#include "engine/refocus/kernel_setup.h"
#include "images.h"
#include "mat/image_desc.h"

namespace tov::bench {

/// A 12-megapixel picture of somebody before a wall.
struct Scene {
    Scene() {
        source = twoPlaneAsImageNv21(luma, chroma.plane().as<ChromaPair>());
        matCreate(depth, kWorkHeight, kWorkWidth, kU8);
        for (int y = 0; y < kWorkHeight; ++y) {
            std::fill_n(depth.row(y), kWorkWidth, uint8_t{200});
            // Half the width of the near shape in this row: nothing above row 200, a head 160 wide
            // down to row 399, a body 400 wide below.
            const int half = y < 200 ? 0 : y < 400 ? 80 : 200;
            std::fill_n(depth.row(y) + kWorkWidth / 2 - half, 2 * half, uint8_t{60});
        }
        refocus.pool = pool();
        refocus.srcImage = source;
        // Points at this Scene's own face, so a copy of the Scene would still refer to the
        // original.
        refocus.faces = {&face, 1};
    }
    bool ready() {
        if (runRefocusInit(refocus, depth) != Status::ok || setupKernels(refocus, 35) != Status::ok)
            return false;
        matSetTo(refocus.shineMap, {});
        matSetTo(refocus.largeShineMap, {});
        return normalizeDepthRange(refocus, depth, 64) == Status::ok;
    }

    Image<uint8_t> luma{kFullWidth, kFullHeight}, chroma{kFullWidth, kFullHeight / 2};
    __tag_PXFR_OFFSCREEN source;
    ImageMat depth;
    Face face{{420, 200, 580, 400}, Head::up};
    RefocusObject refocus;
};

static void refocusInit(benchmark::State& state) {
    Scene s;
    for (auto _ : state) {
        if (runRefocusInit(s.refocus, s.depth) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(refocusInit)->UseRealTime()->Unit(benchmark::kMillisecond);

static void levelMap(benchmark::State& state) {
    Scene s;
    if (!s.ready()) return state.SkipWithError("");
    for (auto _ : state) {
        if (buildBlurMapTP(s.refocus, 112) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(levelMap)->UseRealTime()->Unit(benchmark::kMillisecond);

static void gatherWeights(benchmark::State& state) {
    constexpr int kWidth = kFullWidth / 2, kHeight = kFullHeight / 2;
    Image<uint8_t> focus(kWidth, kHeight), bright(kWidth, kHeight, 2), sharp(kWidth, kHeight, 3),
        keep(kWidth, kHeight), gains(kWidth, kHeight), highlights(kWidth, kHeight);
    Image<int16_t> weights(kWidth, kHeight);
    for (auto _ : state)
        gatherWeightCappedMapMT(pool(), {focus, bright, sharp}, keep, weights, gains, highlights, 1000);
}
BENCHMARK(gatherWeights)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
