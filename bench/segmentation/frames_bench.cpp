// Masks brought back to the size and side of a 12-megapixel frame.
#include <benchmark/benchmark.h>

#include <vector>

#include "segmentation/seg_engine.h"

namespace {

void postprocess(benchmark::State& state) {
    constexpr int kWidth = 4000, kHeight = 3000, kSide = 448;
    SegEngine engine(nullptr, 1);
    // No network runs here, so the output size is set by hand; it has to match the mask passed
    // below.
    engine.outputWidth = engine.outputHeight = kSide;
    const std::vector<uint8_t> mask(kSide * kSide, 9);
    // One byte per pixel; 4000 * 3000 = 12,000,000 still fits an int before the cast.
    std::vector<uint8_t> frame(static_cast<size_t>(kWidth * kHeight));
    for (auto _ : state) {
        const SegStatus status = engine.postprocess(
            mask.data(), nullptr, static_cast<int32_t>(state.range(0)), frame.data(), 0, kHeight, kWidth);
        benchmark::DoNotOptimize(status);
    }
}
BENCHMARK(postprocess)->Arg(0)->Arg(90)->Arg(180)->Unit(benchmark::kMillisecond);

}  // namespace
