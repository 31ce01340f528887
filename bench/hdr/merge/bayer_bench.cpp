/*
 * Times the merge of three raw mosaics on the calling thread. The static MergeScene gives the
 * context, which is then filled by hand: weights and changes for each cell of 8 x 8 pixels, a
 * table that maps each level to itself, and the samples of each frame. Only Fusion() is inside the
 * loop.
 */
#include <numeric>
#include <utility>

#include "images.h"
#include "support/hdr/merge_scene.h"

namespace tov::bench {

/// 12 megapixels of three mosaics on one thread: stripes under noise, each exposed twice as long as the next
/// darker one.
static void mergeMosaics12MP(benchmark::State& state) {
    static test::MergeScene scene(TOV_BAYER_RGGB, kFullWidth, kFullHeight);
    KmeExpContext& c = *scene.context;
    c.extent.cropBox = {0, 0, kFullWidth, kFullHeight};
    c.fusion.gridWidth = kFullWidth / 8;
    c.fusion.gridHeight = kFullHeight / 8;
    const struct {
        HdrRole role;
        int light;
        int16_t change, weight;  ///< of levels, 256 for none
    } frames[] = {{kReference, 100, 256, 100}, {kDarkest, 50, 290, 78}, {kBrightest, 200, 216, 78}};
    std::iota(c.fusion.darkGammaTable.begin(), c.fusion.darkGammaTable.end(), uint16_t{0});
    std::mt19937 random(1);
    for (const auto& f : frames) {
        std::fill(c.cells.weightGrids[f.role].begin(), c.cells.weightGrids[f.role].end(), f.weight);
        c.fusion.fusionGrids[f.role] = Buf<int16_t>::alloc(int64_t{c.fusion.gridWidth} * c.fusion.gridHeight);
        for (int16_t& change : c.fusion.fusionGrids[f.role])
            change = static_cast<int16_t>(f.change + random() % 8);
        auto* const samples = reinterpret_cast<uint16_t*>(
            scene.frames[static_cast<size_t>(c.exposures.frameOf(f.role))].pixels.data());
        // Four stripes of 100 columns over a base of 64. In column 250 the step is 1 + 2 = 3, so
        // the samples are 364 to 379 in the reference, 214 to 229 in the darkest and 664 to 679 in
        // the brightest.
        for (int i = 0; i < kFullWidth * kFullHeight; ++i)
            samples[i] = static_cast<uint16_t>(64 + f.light * (1 + i % kFullWidth / 100 % 4) + random() % 16);
    }
    // Taken out so that the merge runs on one thread, and put back after the loop, because the
    // static scene outlives this call.
    QcvParallelPool* const pool = std::exchange(c.pool, nullptr);
    for (auto _ : state)
        if (Fusion(nullptr, &c) != TOV_OK) state.SkipWithError("");
    c.pool = pool;
}
BENCHMARK(mergeMosaics12MP)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
