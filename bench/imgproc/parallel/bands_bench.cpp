#include "imgproc/parallel/bands.h"

#include "images.h"

namespace tov::bench {

/// What a launch costs when its bands do nothing. Hundreds of launches run in one request.
static void emptyLaunch(benchmark::State& state) {
    for (auto _ : state) {
        forBands(pool(), kWorkHeight, bands(8), [](int first, int, int) { benchmark::DoNotOptimize(first); });
    }
}
BENCHMARK(emptyLaunch)->UseRealTime()->Unit(benchmark::kMicrosecond);

/// The same when the workers have gone to sleep in between.
static void emptyLaunchAfterPause(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        const timespec pause{0, 200000};
        nanosleep(&pause, nullptr);
        state.ResumeTiming();
        forBands(pool(), kWorkHeight, bands(8), [](int first, int, int) { benchmark::DoNotOptimize(first); });
    }
}
BENCHMARK(emptyLaunchAfterPause)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace tov::bench
