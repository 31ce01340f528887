/*
 * Measures how long KDL_ImageDynamiclight takes on one rendered NV21 frame. The room is rendered
 * and darkened before the timed loop starts, so only the enhancement counts. Source and
 * destination are separate buffers, so a repeated call does not take its own result as input.
 */
#include "images.h"
#include "support/scene/exposure.h"
#include "tovalin/light.h"

namespace tov::bench {

/// The room of 12 megapixels with an eighth of its light, from a fresh copy each time.
static void brightenPicture(benchmark::State& state) {
    const auto room = scene::photograph(scene::livingRoom(), scene::phoneRig(kFullWidth, kFullHeight)).main;
    const scene::Frame dark = scene::expose(room, kFullWidth, kFullHeight, {.light = 0.12});
    std::vector<uint8_t> pixels(dark.pixels.size());
    _tag_KDL_OFFSCREEN src{kFullWidth, kFullHeight, KDL_NV21, {}}, dst = src;
    for (int i = 0; i < 2; ++i) {
        src.data.planar.pitches[i] = dst.data.planar.pitches[i] = dark.image.pitches[i];
        src.data.planar.planes[i] = dark.image.planes[i];
        // The second plane keeps the offset it has in the source, so one buffer of equal size
        // holds both.
        dst.data.planar.planes[i] = pixels.data() + (dark.image.planes[i] - dark.pixels.data());
    }
    _tag_KDL_PARAM param;
    if (KDL_GetDefaultParam(&param) != TOV_OK) return state.SkipWithError("");
    param.lightIntensity = 20;
    for (auto _ : state) {
        if (KDL_ImageDynamiclight(nullptr, pool(), &src, &param, &dst, nullptr, nullptr) != TOV_OK) {
            return state.SkipWithError("not enhanced");
        }
    }
}
BENCHMARK(brightenPicture)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
