/*
 * Times KME_Deghost_HardMask alone, on three exposures with a walking figure.
 */
#include "images.h"
#include "support/hdr/sunlit_room.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov::bench {

/// Somebody walks through three frames of 12 megapixels.
static void findGhosts(benchmark::State& state) {
    const test::Walker walker = {1300, 1000, 300, 1500, 240};
    const test::ManyFrames three =
        test::sunlitRoom(kFullWidth, kFullHeight, test::handHeldExposures(), walker);
    const test::Context context = test::makeContext();
    for (auto _ : state) {
        // The frames are processed anew before each pass, outside the timing, so that
        // KME_Deghost_HardMask finds a freshly prepared context and not the one its last call
        // left.
        state.PauseTiming();
        if (KME_PostProcessFrames(nullptr, context.get(), three.frames.data(), 3, nullptr) != TOV_OK)
            state.SkipWithError("");
        state.ResumeTiming();
        if (KME_Deghost_HardMask(nullptr, context.get()) != TOV_OK) state.SkipWithError("");
    }
}
BENCHMARK(findGhosts)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
