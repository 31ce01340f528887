/*
 * Times bicubic scaling of one 8-bit plane, twice up to a full frame and once down from one, each
 * on one thread and on kThreads. The same list of sizes drives the OpenCV benchmark, so the
 * results pair up line by line. An argument row holds source width and height, destination width
 * and height, then threads.
 */
#include "imgproc/resize/bicubic_2x.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

/// Arguments: source and destination size, threads. Doubling to a full frame, and a crop scaled up to one.
static void sizes(benchmark::internal::Benchmark* b) {
    for (const int threads : {1, kThreads}) {
        b->Args({kFullWidth / 2, kFullHeight / 2, kFullWidth, kFullHeight, threads});
        b->Args({3000, 2250, kFullWidth, kFullHeight, threads});
        b->Args({kFullWidth, kFullHeight, 1440, 1080, threads});
    }
    b->UseRealTime()->Unit(benchmark::kMicrosecond);
}

static void bicubic(benchmark::State& state) {
    Image<uint8_t> src(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    Image<uint8_t> dst(static_cast<int>(state.range(2)), static_cast<int>(state.range(3)));
    QcvParallelPool* const workers = state.range(4) > 1 ? pool() : nullptr;
    for (auto _ : state) {
        if (resizeBicubic(workers, src, dst) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(bicubic)->Apply(sizes);

#ifdef TOV_HAVE_OPENCV
static void bicubicOpenCV(benchmark::State& state) {
    Image<uint8_t> src(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    Image<uint8_t> dst(static_cast<int>(state.range(2)), static_cast<int>(state.range(3)));
    const cv::Mat from = src.mat(CV_8UC1);
    cv::Mat to = dst.mat(CV_8UC1);
    // After mat(), which sets the count to kThreads.
    cv::setNumThreads(static_cast<int>(state.range(4)));
    // The destination already has this size and type, so OpenCV writes into it and allocates no
    // other.
    for (auto _ : state) cv::resize(from, to, to.size(), 0, 0, cv::INTER_CUBIC);
}
BENCHMARK(bicubicOpenCV)->Apply(sizes);
#endif

}  // namespace tov::bench
