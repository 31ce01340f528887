#include "engine/subject/region_analysis.h"

#include <benchmark/benchmark.h>

#include "support/pools.h"

namespace tov {
namespace {

/// A far wall with near bars from top to bottom.
void BM_RegionAnalysis(benchmark::State& state) {
    test::Pool workers;
    ImageMat map;
    matCreate(map, 750, 1000, kU8);
    for (int y = 0; y < map.rows; ++y)
        for (int x = 0; x < map.cols; ++x) map.row(y)[x] = x % 80 < 12 ? 40 : 200;
    for (auto _ : state) {
        RegionFlags flags;
        benchmark::DoNotOptimize(subjectMaskFromDisparity(workers, map.plane(), {}, flags));
    }
}
BENCHMARK(BM_RegionAnalysis)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
}  // namespace tov
