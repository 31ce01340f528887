/*
 * Times KME_ScaleCropImage as it brings a frame of 4000 x 3000 down to 500 x 375, an eighth each
 * way, from four pixel formats.
 */
#include "hdr/images/reduce.h"

#include <benchmark/benchmark.h>

#include <vector>

#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

/// 12 megapixels on one thread.
void reduce(benchmark::State& state) {
    Image frame{static_cast<uint32_t>(state.range(0)), 4000, 3000, {}, {}}, out{TOV_I444, 500, 375, {}, {}};
    // layOut gives the number of bytes a picture needs, so it comes before the buffers, and
    // placePlanes after them, as it needs their addresses.
    std::vector<uint8_t> pixels(static_cast<size_t>(layOut(frame, 16))),
        reduced(static_cast<size_t>(layOut(out, 16)));
    placePlanes(frame, pixels.data());
    placePlanes(out, reduced.data());
    for (auto _ : state) {
        benchmark::DoNotOptimize(KME_ScaleCropImage(&frame, &out, nullptr, kReduction, nullptr));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(reduce)
    ->Arg(TOV_NV21)
    ->Arg(TOV_I420)
    ->Arg(TOV_LPI422H)
    ->Arg(TOV_YUYV)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tov
