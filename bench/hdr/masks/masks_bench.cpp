/*
 * Times the search for skin together with the building of the masks, for a bright and a dark frame
 * aligned once beforehand.
 */
#include "hdr/masks/masks.h"

#include "hdr/align/align.h"
#include "images.h"
#include "support/hdr/two_frames.h"

namespace tov::bench {

/// The room of 12 megapixels with white places, by a hand that moved.
static void buildMasks(benchmark::State& state) {
    test::TwoFrames two(kFullWidth, kFullHeight, {.light = 2}, {.light = 0.5, .degrees = 0.5, .dx = 20});
    two.run.pool = pool();
    two.run.param.lGhostThreshold = 6;
    two.run.masks.highlightLevel = 130;
    // The masks are built from the alignment, so a failed or rejected one ends the benchmark
    // before the loop.
    if (hdrAlign(two.run, two.run.alignment) != Status::ok || two.run.alignment.rejected)
        return state.SkipWithError("not aligned");
    for (auto _ : state) {
        // Skin goes first: people is an input of the masks, and || skips them if the search fails.
        if (hdrFindSkin(two.run, two.run.people) != Status::ok ||
            hdr2FrameBuildMasks(two.run, two.run.alignment, two.run.people, two.run.masks) != Status::ok) {
            state.SkipWithError("");
        }
    }
}
BENCHMARK(buildMasks)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
