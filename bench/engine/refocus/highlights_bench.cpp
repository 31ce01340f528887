/*
 * Times two steps of rendering lights in a blurred night picture: the preparation of shine spots,
 * with and without the removal of large areas, and the drawing of highlights at two settings for
 * coloured spots. Both work on a NightScene, which fills by hand the images that the refocus
 * object would hold at that point. Each benchmark changes one setting after the scene is built and
 * before its loop.
 */
#include "engine/refocus/highlights.h"

#include <algorithm>

#include "engine/refocus/kernel_setup.h"
#include "engine/refocus/shine.h"
#include "images.h"

namespace tov::bench {

/// A city at night, blurred with the largest kernels: every 100 pixels a light of 16 x 16.
struct NightScene {
    static constexpr int kWidth = kFullWidth / 2, kHeight = kFullHeight / 2;

    NightScene() {
        refocus.pool = pool();
        refocus.settings.refocusMethod = 1;
        refocus.settings.enhanceColorSpotLevel = 1;
        refocus.largeShineAreaRatio = 0.001f;
        refocus.blurLevelMax = 255;
        // Comes after the pool and the settings, which it can reach only through the refocus
        // object.
        ready = setupKernels(refocus, 70) == Status::ok;
        for (ImageMat* m : {&refocus.workLuma, &refocus.blurLuma, &refocus.blurLevelMap, &refocus.shineMap,
                            &refocus.lightGains, &refocus.largeShineMap})
            matCreate(*m, kHeight, kWidth, kU8);
        for (ImageMat* m : {&refocus.workChroma, &refocus.blurChroma}) {
            matCreate(*m, kHeight / 2, kWidth / 2, kU8C2);
            // 128 is the neutral value of chroma, so the scene is grey.
            matSetTo(*m, {{128, 128}});
        }
        matSetTo(refocus.workLuma, {{20}});
        matSetTo(refocus.blurLuma, {{20}});
        // One high level for the whole picture, just below the maximum of 255 set above.
        matSetTo(refocus.blurLevelMap, {{250}});
        matSetTo(refocus.lightGains, {{1}});
        // A light is white on a background of 20 and has a gain of 60 where the rest has 1. Only
        // the sharp luma gets it; the blurred luma stays dark.
        const auto light = [&](int left, int top, int width, int height) {
            for (int y = top; y < top + height; ++y) {
                std::fill_n(refocus.workLuma.row(y) + left, width, uint8_t{255});
                std::fill_n(refocus.lightGains.row(y) + left, width, uint8_t{60});
            }
        };
        // Only a light's top left corner is checked against the frame. With a height of 1500 the
        // last row of lights covers 1450 to 1465; a width or height ending in 51 to 65 would let
        // lights run over the edge.
        for (int y = 50; y < kHeight; y += 100)
            for (int x = 50; x < kWidth; x += 100) light(x, y, 16, 16);
    }

    RefocusObject refocus;
    bool ready;
};

static void shineSpots(benchmark::State& state) {
    NightScene s;
    s.refocus.settings.removeLargeShineArea = static_cast<int32_t>(state.range(0));
    for (auto _ : state)
        if (!s.ready || preprocessShineSpots(s.refocus) != Status::ok) state.SkipWithError("");
}
BENCHMARK(shineSpots)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);

static void highlightDiscs(benchmark::State& state) {
    NightScene s;
    // Replaces the 1 that the scene sets, so that both values are timed.
    s.refocus.settings.enhanceColorSpotLevel = static_cast<int32_t>(state.range(0));
    for (auto _ : state)
        if (!s.ready || renderHighlights(s.refocus) != Status::ok) state.SkipWithError("");
}
BENCHMARK(highlightDiscs)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
