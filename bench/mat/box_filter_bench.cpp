/*
 * Times the box filter on a 12-megapixel plane with radii 2 and 15, on the shared pool, beside
 * OpenCV's blur with the same windows.
 */
#include "mat/box_filter.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

static void boxFilter(benchmark::State& state) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight);
    for (auto _ : state) {
        // The qualified name is needed, since the benchmark itself hides the filter's name here.
        if (tov::boxFilter(pool(), src, dst, static_cast<int>(state.range(0))) != Status::ok)
            state.SkipWithError("");
    }
}
BENCHMARK(boxFilter)->Arg(2)->Arg(15)->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
static void boxFilterOpenCV(benchmark::State& state) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight);
    // mat() also gives OpenCV kThreads threads, as many as take part on the pool.
    const cv::Mat from = src.mat(CV_8UC1);
    cv::Mat to = dst.mat(CV_8UC1);
    // Radius 2 is a side of 5, radius 15 one of 31.
    const int side = 2 * static_cast<int>(state.range(0)) + 1;
    for (auto _ : state) cv::blur(from, to, {side, side}, {-1, -1}, cv::BORDER_REPLICATE);
}
BENCHMARK(boxFilterOpenCV)->Arg(2)->Arg(15)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace tov::bench
