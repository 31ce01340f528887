#include "images.h"

#include "hdr/fusion/fusion.h"
#include "support/hdr/random_maps.h"

namespace tov::bench {
namespace {

/// A 12-megapixel output on 4 threads, of which the dark frame gives nothing, a sixth, or a part everywhere.
void compose(benchmark::State& state) {
    test::RandomMaps maps(kFullWidth, kFullHeight, static_cast<test::DarkPart>(state.range(0)));
    maps.run.pool = pool();
    std::vector<uint8_t> pixels(maps.pixels.size());
    __tag_PXFR_OFFSCREEN out = maps.bright;
    out.planes[0] = pixels.data();
    out.planes[1] = pixels.data() + kFullWidth * kFullHeight;
    for (auto _ : state) {
        if (hdrCompose(maps.run, maps.run.warped, maps.run.fusion, out) != Status::ok)
            state.SkipWithError("");
    }
}
BENCHMARK(compose)->DenseRange(0, 2)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tov::bench
