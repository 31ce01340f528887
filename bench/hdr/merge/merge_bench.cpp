/*
 * Times the tone merge of three NV21 frames into one picture, as a single call over one band of
 * the full height. The scene is built once, at first use, and both blend modes run on it, so they
 * differ only in the mode written to the shared context. Its ghost weights are set by hand after
 * the preparation, at the reduced size and again on the coarser block grid.
 */
#include "images.h"
#include "imgproc/parallel/bands.h"
#include "support/hdr/merge_scene.h"

namespace tov::bench {

/// 12 megapixels of three frames that have moved a little. The darkest has a part in the left quarter, the
/// brightest in the right one.
static test::MergeScene& frames() {
    static test::MergeScene scene = [] {
        test::MergeScene s(TOV_NV21, kFullWidth, kFullHeight);
        s.prepare(false);
        s.prepareTone(true);
        KmeExpContext& c = *s.context;
        const int width = c.reducedWidth();
        // The three weights of a pixel add up to 256. In the left quarter the reference keeps 56
        // and the darkest gets 200, in the middle half the reference has all 256, and in the right
        // quarter the brightest gets the 200.
        for (int64_t i = 0; i < c.ghosts.deghostWeights[0].size(); ++i) {
            const int64_t x = i % width;
            const int dark = x < width / 4 ? 200 : 0, bright = x >= 3 * width / 4 ? 200 : 0;
            c.ghosts.deghostWeights[kReference][i] = static_cast<int16_t>(256 - dark - bright);
            c.ghosts.deghostWeights[kDarkest][i] = static_cast<int16_t>(dark);
            c.ghosts.deghostWeights[kBrightest][i] = static_cast<int16_t>(bright);
        }
        // The grid repeats the same split by columns, but a cell's weights add up to 255, so the
        // reference keeps 55 beside a 200.
        for (int i = 0; i < c.blocks.gridCells(); ++i) {
            const int x = i % c.blocks.frameGridCols;
            const int dark = x < c.blocks.frameGridCols / 4 ? 200 : 0,
                      bright = x >= 3 * c.blocks.frameGridCols / 4 ? 200 : 0;
            c.cells.weightGrids[kReference][i] = static_cast<int16_t>(255 - dark - bright);
            c.cells.weightGrids[kDarkest][i] = static_cast<int16_t>(dark);
            c.cells.weightGrids[kBrightest][i] = static_cast<int16_t>(bright);
        }
        return s;
    }();
    return scene;
}

/// The finished picture on one thread.
static void mergeTone12MP(benchmark::State& state) {
    test::MergeScene& s = frames();
    KmeExpContext& c = *s.context;
    const test::OwnedFrame out = s.openPicture();
    const KmeBandRange band = {0, 0, kFullHeight, 0};
    const auto& a = s.arguments;
    // Written for each run, because the context outlives the run and would still hold the previous
    // mode.
    c.fusion.blendMode = static_cast<int32_t>(state.range(0));
    for (auto _ : state)
        if (KME_CombineNV21NV12ToneThread(&band, &c, a.planes[0].data(), a.width, a.height, a.pitches[0],
                                          a.planes[1].data(), a.pitches[1], &c.extent.mergeRect.left, nullptr,
                                          nullptr, nullptr, nullptr, 21, 0) != TOV_OK)
            state.SkipWithError("");
}
BENCHMARK(mergeTone12MP)->ArgName("corrected")->Arg(1)->Arg(0)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
