/*
 * Times the alignment of a dark frame to a bright one, and the warp that applies it, beside
 * OpenCV's affine warp of the same size. The first two benchmarks share one TwoFrameRun, which
 * aligned() builds and aligns at its first call. warpDark needs the grid of that alignment;
 * alignFrames computes it again from the same frames, so either can run first.
 */
#include "hdr/align/align.h"
#include "images.h"
#include "support/hdr/two_frames.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

/// Two exposures of 12 megapixels, the darker one turned by half a degree.
static TwoFrameRun& aligned() {
    static test::TwoFrames two(kFullWidth, kFullHeight, {}, {.light = 0.25, .degrees = 0.5, .dx = 20});
    two.run.pool = pool();
    static const Status status = hdrAlign(two.run, two.run.alignment);
    if (status != Status::ok || two.run.alignment.rejected) std::abort();
    return two.run;
}

static void alignFrames(benchmark::State& state) {
    TwoFrameRun& run = aligned();
    for (auto _ : state) {
        if (hdrAlign(run, run.alignment) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(alignFrames)->UseRealTime()->Unit(benchmark::kMillisecond);

static void warpDark(benchmark::State& state) {
    TwoFrameRun& run = aligned();
    for (auto _ : state) {
        if (hdrWarpDark(run.pool, *run.darkFrame().input, run.alignment.grid, run.warped) != Status::ok)
            state.SkipWithError("");
    }
}
BENCHMARK(warpDark)->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
static void warpDarkOpenCV(benchmark::State& state) {
    Image<uint8_t> luma(kFullWidth, kFullHeight), chroma(kFullWidth, kFullHeight / 2), outLuma(luma),
        outChroma(chroma);
    const cv::Mat from = luma.mat(CV_8UC1),
                  fromPairs(kFullHeight / 2, kFullWidth / 2, CV_8UC2, chroma.plane().data);
    cv::Mat to = outLuma.mat(CV_8UC1),
            toPairs(kFullHeight / 2, kFullWidth / 2, CV_8UC2, outChroma.plane().data);
    // A turn by half a degree, with cosine 0.99996 and sine 0.00873, and a shift of 20 along x.
    // WARP_INVERSE_MAP makes OpenCV read it as the way from output to source, with no inversion.
    const cv::Matx23d turn(0.99996, -0.00873, 20, 0.00873, 0.99996, 0);
    for (auto _ : state) {
        cv::warpAffine(from, to, turn, to.size(), cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
        cv::warpAffine(fromPairs, toPairs, turn, toPairs.size(), cv::INTER_NEAREST | cv::WARP_INVERSE_MAP);
    }
}
BENCHMARK(warpDarkOpenCV)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace tov::bench
