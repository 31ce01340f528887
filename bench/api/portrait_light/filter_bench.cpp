/*
 * Times the portrait filter on one synthetic full-size NV21 frame, for both values of the "video"
 * argument. The pixels, their description and the filter are made before the timed loop, and a
 * failed start ends the run early, so the time is that of PortraitFilter_Process alone.
 */
#include "tovalin/portrait_light.h"

#include "images.h"

namespace tov::bench {

/// Chroma and luma change slowly, as in pictures: random colours would miss the look's table with every
/// pixel.
static void portraitFilter(benchmark::State& state) {
    std::vector<uint8_t> pixels(size_t{kFullWidth} * kFullHeight * 3 / 2);
    for (int y = 0; y < kFullHeight * 3 / 2; ++y) {
        for (int x = 0; x < kFullWidth; ++x)
            pixels[size_t{kFullWidth} * static_cast<size_t>(y) + static_cast<size_t>(x)] =
                static_cast<uint8_t>(y < kFullHeight ? (x + y) / 28 + (x * y) % 7 : 80 + (x + 3 * y) / 100);
    }
    // Both planes point into `pixels`, which has to outlive the loop. They share a pitch, as a
    // chroma row holds half as many samples of two bytes each.
    const __tag_PXFR_OFFSCREEN image{TOV_NV21,
                                     kFullWidth,
                                     kFullHeight,
                                     {pixels.data(), pixels.data() + size_t{kFullWidth} * kFullHeight},
                                     {kFullWidth, kFullWidth}};
    PortraitFilter* filter = nullptr;
    if (PortraitFilter_Init(nullptr, 2, static_cast<int32_t>(state.range(0)), 0, 0, 0, 0, &filter) !=
        TOV_OK) {
        state.SkipWithError("");
        return;
    }
    PortraitFilter_SetIntensity(filter, 0.5f);
    for (auto _ : state) PortraitFilter_Process(filter, &image);
    PortraitFilter_Uninit(filter);
}
BENCHMARK(portraitFilter)->ArgName("video")->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
