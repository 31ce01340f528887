/*
 * Times the plain median at three sizes and a masked median whose mask has half the picture's
 * width and height; OpenCV's medianBlur gives the comparison for the plain one. Images are made
 * once, and each iteration filters the same source again.
 */
#include "engine/filters/median.h"

#include "engine/filters/masked_median.h"
#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

static void medianFilter(benchmark::State& state) {
    Image<uint8_t> src(kWorkWidth, kWorkHeight), dst(kWorkWidth, kWorkHeight);
    for (auto _ : state) {
        // The qualifier is needed: inside this namespace the bare name would find the benchmark
        // itself.
        if (tov::medianFilter(pool(), src, dst, static_cast<int>(state.range(0))) != Status::ok)
            state.SkipWithError("");
    }
}
BENCHMARK(medianFilter)->Arg(3)->Arg(5)->Arg(7)->UseRealTime()->Unit(benchmark::kMicrosecond);

/// The luma of a full frame, of which one pixel in ten is selected.
static void maskedMedianHalfRes(benchmark::State& state) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight);
    Image<uint8_t> mask(kFullWidth / 2, kFullHeight / 2);
    for (int y = 0; y < kFullHeight / 2; ++y) {
        // Diagonal stripes, 20 of every 200 diagonals: x + y = 219 leaves 19 and is selected, 220
        // leaves 20 and is not.
        for (int x = 0; x < kFullWidth / 2; ++x) mask.plane().at(x, y) = (x + y) % 200 < 20 ? 255 : 0;
    }
    for (auto _ : state) tov::maskedMedianHalfRes(pool(), src, dst, mask, 3);
}
BENCHMARK(maskedMedianHalfRes)->UseRealTime()->Unit(benchmark::kMicrosecond);

#ifdef TOV_HAVE_OPENCV
static void medianFilterOpenCV(benchmark::State& state) {
    Image<uint8_t> src(kWorkWidth, kWorkHeight), dst(kWorkWidth, kWorkHeight);
    const cv::Mat from = src.mat(CV_8UC1);
    cv::Mat to = dst.mat(CV_8UC1);
    for (auto _ : state) cv::medianBlur(from, to, static_cast<int>(state.range(0)));
}
BENCHMARK(medianFilterOpenCV)->Arg(3)->Arg(5)->Arg(7)->UseRealTime()->Unit(benchmark::kMicrosecond);
#endif

}  // namespace tov::bench
