/*
 * Times the widening of a 200 x 100 rectangle in a mask, with 1 and with 16 as the argument.
 */
#include "hdr/frames/plane_tools.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace tov {
namespace {

/// The working size of 12 megapixels.
constexpr int kWidth = 500, kHeight = 374;

void dilate(benchmark::State& state) {
    std::vector<uint8_t> mask(kWidth * kHeight), copy;
    for (int y = 100; y < 200; ++y)
        for (int x = 100; x < 300; ++x) mask[static_cast<size_t>(y * kWidth + x)] = 255;
    for (auto _ : state) {
        // KME_Dilate_N works in place, so each pass starts again from the unwidened mask; the copy
        // is timed too.
        copy = mask;
        KME_Dilate_N({copy.data(), kWidth, kHeight, kWidth}, static_cast<int>(state.range(0)));
        benchmark::DoNotOptimize(copy.data());
    }
}
BENCHMARK(dilate)->Arg(1)->Arg(16)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tov
