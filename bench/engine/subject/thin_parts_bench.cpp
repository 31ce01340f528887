/*
 * Times subjectMaskDbf on a made-up disparity map whose thorns shrink to nothing towards their
 * tips.
 */
#include "engine/subject/thin_parts.h"

#include <benchmark/benchmark.h>

#include <algorithm>

#include "support/pools.h"

namespace tov {
namespace {

/// A near block before a far wall, with seven thorns on top.
void BM_ThinParts(benchmark::State& state) {
    test::Pool workers;
    ImageMat map;
    matCreate(map, 750, 1000, kU8);
    matSetTo(map, {{200}});
    for (int y = 270; y < 500; ++y) {
        // Half a thorn's width, growing from 0 in rows 270 to 274 to 15 in row 349, so a thorn is
        // 30 pixels wide where it meets the block.
        const int half = y < 350 ? (y - 270) / 5 : 0;
        // The row test is needed because half is 0 at the tips as well, where no block belongs.
        if (half == 0 && y >= 350) std::fill(map.row(y) + 300, map.row(y) + 700, 40);
        for (int i = 0; i < 7; ++i) std::fill_n(map.row(y) + 340 + 50 * i - half, 2 * half, 40);
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(subjectMaskDbf(workers, SubjectScene{}, {true, false}, {}, map.plane()));
}
BENCHMARK(BM_ThinParts)->Unit(benchmark::kMillisecond)->UseRealTime()->MeasureProcessCPUTime();

}  // namespace
}  // namespace tov
