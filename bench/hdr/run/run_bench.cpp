/*
 * Times the HDR path on three 12-megapixel exposures: first both engine steps together, then
 * KME_PostProcessFrames alone, so that the difference between the two results is roughly the cost
 * of RunHDR. With OpenCV there is also its Mertens fusion of the same exposures. The frames are
 * made once and shared by all the benchmarks here, which only read them through a const reference.
 */
#include "images.h"
#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/photo.hpp>
#endif

namespace tov::bench {

/// Three exposures of 12 megapixels by a hand that moves.
static const test::ManyFrames& frames() {
    static const test::ManyFrames three(kFullWidth, kFullHeight, test::handHeldExposures());
    return three;
}

static void runHdr(benchmark::State& state) {
    const auto& three = frames().frames;
    // Made before the loop, so its creation is not timed and every iteration works on the same
    // context.
    const test::Context context = test::makeContext();
    for (auto _ : state) {
        // The order matters: RunHDR follows the step on the same frames and context, and is not
        // called when that step fails.
        if (KME_PostProcessFrames(nullptr, context.get(), three.data(), 3, nullptr) != TOV_OK ||
            RunHDR(nullptr, context.get(), three.data(), 0, 3, nullptr, 0, 0, 0, nullptr, nullptr) != TOV_OK)
            state.SkipWithError("");
    }
}
BENCHMARK(runHdr)->UseRealTime()->Unit(benchmark::kMillisecond);

static void registerFrames(benchmark::State& state) {
    const auto& three = frames().frames;
    const test::Context context = test::makeContext();
    for (auto _ : state) {
        if (KME_PostProcessFrames(nullptr, context.get(), three.data(), 3, nullptr) != TOV_OK)
            state.SkipWithError("");
    }
}
BENCHMARK(registerFrames)->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
/// Its exposure fusion alone, without alignment and ghosts.
static void fuseExposuresOpenCV(benchmark::State& state) {
    std::vector<cv::Mat> exposures;
    for (const auto& f : frames().frames) {
        // One matrix spans both planes: 3000 luma rows and 1500 chroma rows make 4500. This needs
        // the chroma to follow the luma directly in memory, with the same pitch.
        const cv::Mat nv21(f.height * 3 / 2, f.width, CV_8UC1, f.planes[0],
                           static_cast<size_t>(f.pitches[0]));
        exposures.emplace_back();
        cv::cvtColor(nv21, exposures.back(), cv::COLOR_YUV2BGR_NV21);
    }
    const auto merge = cv::createMergeMertens();
    cv::Mat fused;
    for (auto _ : state) merge->process(exposures, fused);
}
BENCHMARK(fuseExposuresOpenCV)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace tov::bench
