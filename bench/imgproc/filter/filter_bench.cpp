/*
 * Times the toolkit's 8-bit filters on random 12-megapixel planes, with OpenCV's counterparts
 * beside them where it is available. The box filter with a free radius runs with and without the
 * pool. The other filters go through one template that hands each of them the same three buffers,
 * and the macros turn a bare call into a registered benchmark. Buffers are allocated and filled
 * before the timed loop.
 */
#include "tovalin/toolkit/filter.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

/// Arguments: radius, threads.
static void meanFilter(benchmark::State& state) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight);
    // One thread means a null pool.
    QcvParallelPool* const workers = state.range(1) > 1 ? pool() : nullptr;
    for (auto _ : state) {
        qcvBoxFilterU8(workers, src.plane().data, dst.plane().data, kFullWidth, kFullHeight, kFullWidth,
                       kFullWidth, static_cast<int>(state.range(0)));
    }
}
// Three radii times two thread counts make six runs; radius 15 is a window of 31 by 31.
BENCHMARK(meanFilter)->ArgsProduct({{1, 2, 15}, {1, kThreads}})->UseRealTime()->Unit(benchmark::kMicrosecond);

/// The filters of one thread: source, destination and a plane in between, sizes of a 12-megapixel frame.
template <class Filter>
static void filter(benchmark::State& state, Filter run) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight), tmp(kFullWidth, kFullHeight);
    for (auto _ : state) run(src.plane().data, dst.plane().data, tmp.plane().data);
}
// The call is pasted into a lambda, so it has to use the parameter names src, dst and tmp. Some
// filters need no plane in between, hence the attribute on tmp.
#define TOV_FILTER_BENCH(name, call)                                                                 \
    BENCHMARK_CAPTURE(filter, name,                                                                  \
                      [](const uint8_t* src, uint8_t* dst, [[maybe_unused]] uint8_t* tmp) { call; }) \
        ->UseRealTime()                                                                              \
        ->Unit(benchmark::kMicrosecond)
TOV_FILTER_BENCH(box3x3, qcvFilterBox3x3u8_2D(src, dst, kFullWidth, kFullHeight, kFullWidth, kFullWidth));
// Side 31 is radius 15 of meanFilter, so the two can be compared.
TOV_FILTER_BENCH(box31x31, qcvFilterBoxu8(src, dst, tmp, 31, kFullWidth, kFullHeight, kFullWidth));
TOV_FILTER_BENCH(median3x3, qcvFilterMedian3x3u8(src, dst, kFullWidth, kFullHeight));
TOV_FILTER_BENCH(sobel3x3, qcvFilterSobel3x3u8(src, dst, kFullWidth, kFullHeight));
TOV_FILTER_BENCH(dilate3x3, qcvFilterDilate3x3u8(src, dst, tmp, kFullWidth, kFullHeight));
TOV_FILTER_BENCH(gaussian5x5, qcvFilterGaussian5x5u8(src, dst, tmp, kFullWidth, kFullHeight));
// The plane in between comes first here and the destination near the end. The result has rows of
// 2000 bytes and fills only a part of dst.
TOV_FILTER_BENCH(pyramid,
                 qcvPyrDownGauss5x5u8c1(tmp, src, kFullWidth, kFullHeight, kFullWidth, dst, kFullWidth / 2));

#ifdef TOV_HAVE_OPENCV
static void meanFilterOpenCV(benchmark::State& state) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight);
    const cv::Mat from = src.mat(CV_8UC1);
    cv::Mat to = dst.mat(CV_8UC1);
    // Has to come after the calls of mat(), which set the thread count to kThreads each time.
    cv::setNumThreads(static_cast<int>(state.range(1)));
    // OpenCV takes the side of the window, not the radius: 2 becomes 5.
    const int side = 2 * static_cast<int>(state.range(0)) + 1;
    for (auto _ : state) cv::blur(from, to, {side, side}, {-1, -1}, cv::BORDER_REPLICATE);
}
BENCHMARK(meanFilterOpenCV)
    ->ArgsProduct({{1, 2, 15}, {1, kThreads}})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

template <class Filter>
static void filterOpenCV(benchmark::State& state, Filter run) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullWidth, kFullHeight);
    const cv::Mat from = src.mat(CV_8UC1);
    cv::Mat to = dst.mat(CV_8UC1);
    // Again after mat(), which would put the count back to kThreads.
    cv::setNumThreads(1);
    for (auto _ : state) run(from, to);
}
#define TOV_OPENCV_BENCH(name, call)                                                      \
    BENCHMARK_CAPTURE(filterOpenCV, name, [](const cv::Mat& src, cv::Mat& dst) { call; }) \
        ->UseRealTime()                                                                   \
        ->Unit(benchmark::kMicrosecond)
TOV_OPENCV_BENCH(median3x3, cv::medianBlur(src, dst, 3));
// An empty kernel stands for a 3 by 3 rectangle.
TOV_OPENCV_BENCH(dilate3x3, cv::dilate(src, dst, cv::Mat()));
// With a sigma of 0 OpenCV derives it from the kernel size.
TOV_OPENCV_BENCH(gaussian5x5, cv::GaussianBlur(src, dst, {5, 5}, 0));
// The result is 2000 by 1500, which does not fit the shape of dst. The first pass therefore gives
// dst new memory, and later passes reuse it.
TOV_OPENCV_BENCH(pyramid, cv::pyrDown(src, dst));
#endif

}  // namespace tov::bench
