// The correction of a drifted calibration: taken back from the results, and folded into a map.
#include "engine/rectify/warp.h"

#include "engine/rectify/warp_map.h"
#include "images.h"

namespace tov::bench {

/// A turn that moves the corners by some pixels, as a drifted calibration needs it.
constexpr Mat3 kCorrection{{1, -0.008, 4, 0.008, 1, -3, 1e-6, -2e-6, 1}};

static void warpResultsToView(benchmark::State& state) {
    Image<uint8_t> bytes(kWorkWidth, kWorkHeight), out(kWorkWidth, kWorkHeight);
    Image<uint32_t> words(kWorkWidth, kWorkHeight), wordsOut(kWorkWidth, kWorkHeight);
    const Warped<uint8_t> one{bytes, out};
    for (auto _ : state) tov::warpResultsToView(pool(), kCorrection, {one, one, one}, {words, wordsOut});
}
BENCHMARK(warpResultsToView)->UseRealTime()->Unit(benchmark::kMicrosecond);

static void warpMapByHomography(benchmark::State& state) {
    Image<float> x(kWorkWidth, kWorkHeight), y(kWorkWidth, kWorkHeight);
    Image<float> outX(kWorkWidth, kWorkHeight), outY(kWorkWidth, kWorkHeight);
    for (auto _ : state)
        warpMapByHomographyMT(pool(), kCorrection, {x, y}, {kWorkWidth, kWorkHeight}, outX, outY);
}
BENCHMARK(warpMapByHomography)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace tov::bench
