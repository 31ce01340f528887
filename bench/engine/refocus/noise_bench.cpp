/*
 * Times how long it takes to lay grain over a full-size plane, for five settings of mode, filter
 * and coverage.
 */
#include "engine/refocus/noise.h"

#include "images.h"

namespace tov::bench {

/// Arguments: addNoiseMode, the filter that shapes the grain, whether it covers the sharp parts too.
static void noise(benchmark::State& state) {
    RefocusObject r;
    r.pool = pool();
    r.settings.addNoiseMode = static_cast<uint32_t>(state.range(0));
    r.settings.randomNoiseSelector = static_cast<uint32_t>(state.range(1));
    r.settings.noiseFullImageFlag = state.range(2) != 0;
    for (ImageMat* m : {&r.blurLevelMap, &r.depthEdgeMap}) {
        matCreate(*m, kFullHeight / 2, kFullWidth / 2, kU8);
        // The address test tells the two half-size maps apart: blurLevelMap becomes 200 everywhere
        // and depthEdgeMap 0.
        matSetTo(*m, {{m == &r.blurLevelMap ? 200.0 : 0.0}});
    }
    Image<uint8_t> source(kFullWidth, kFullHeight), out(kFullWidth, kFullHeight, 2);
    for (auto _ : state) addNoiseMT(r, source, out);
}
// For example {2, 3, 1} is mode 2 with filter 3, over the sharp parts too.
BENCHMARK(noise)
    ->Args({1, 0, 0})
    ->Args({2, 0, 0})
    ->Args({2, 0, 1})
    ->Args({2, 1, 1})
    ->Args({2, 3, 1})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
