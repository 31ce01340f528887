/*
 * Times two stages of aligning and merging three exposures by themselves, and then the whole call.
 * The pictures are made once and shared, while each benchmark has a context of its own that lasts
 * for all its passes. time() runs the first stage before the loop, because a later stage works on
 * what that leaves in the context.
 */
#include "images.h"
#include "support/hdr/many_frames.h"
#include "tovalin/hdr_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov::bench {

/// Three exposures of 12 megapixels by a hand that moves.
static const test::ManyFrames& frames() {
    static const test::ManyFrames three(kFullWidth, kFullHeight, test::handHeldExposures());
    return three;
}

/// One of the stages that follow each other. The last one gives back what the others need.
template <class Stage>
static void time(benchmark::State& state, const Stage& stage) {
    const auto* const all = frames().frames.data();
    const test::Context context = test::makeContext();
    int32_t status =
        KME_AlignHighDynamicRangeImage_Stage1(nullptr, context.get(), all, 0, 3, 0, 0, 0, nullptr, nullptr);
    // A failure in any pass stays in status through the |=, so one test after the loop is enough.
    // This relies on TOV_OK being 0.
    for (auto _ : state) status |= stage(nullptr, context.get(), all, 0, 3, 0, 0, 0, nullptr, nullptr);
    if (status != TOV_OK) state.SkipWithError("");
}

static void measureAndAlign(benchmark::State& state) { time(state, KME_AlignHighDynamicRangeImage_Stage1); }
BENCHMARK(measureAndAlign)->UseRealTime()->Unit(benchmark::kMillisecond);

static void weighUpperHalf(benchmark::State& state) { time(state, KME_AlignHighDynamicRangeImage_Stage2_1); }
BENCHMARK(weighUpperHalf)->UseRealTime()->Unit(benchmark::kMillisecond);

// Does not go through time(), since this call takes one argument more than the stages and has no
// stage run before it.
static void mergeIntoLight(benchmark::State& state) {
    const auto* const all = frames().frames.data();
    const test::Context context = test::makeContext();
    for (auto _ : state)
        if (KME_AlignHighDynamicRangeImage(nullptr, context.get(), all, 0, 3, nullptr, 0, 0, 0, nullptr,
                                           nullptr) != TOV_OK)
            state.SkipWithError("");
}
BENCHMARK(mergeIntoLight)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
