/*
 * Times resizing between a full frame, the depth map's size and a screen's. Gray planes go through
 * the toolkit's general entry points, on one thread by a direct call and on several through a
 * record bound to the pool. Packed RGB and RGBA go through functions that work in a scratch buffer
 * from the caller. OpenCV's versions take the same argument rows: source size, destination size,
 * threads.
 */
#include "tovalin/toolkit/resize.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

/// From a 12-megapixel frame to the depth map's size, to a screen's, and back up from the depth map's.
static void sizes(benchmark::internal::Benchmark* b) {
    for (const int threads : {1, kThreads}) {
        b->Args({kFullWidth, kFullHeight, kWorkWidth, kWorkHeight, threads});
        b->Args({kFullWidth, kFullHeight, kFullWidth / 2, kFullHeight / 2, threads});
        b->Args({kFullWidth, kFullHeight, 1440, 1080, threads});
        b->Args({kWorkWidth, kWorkHeight, kFullWidth, kFullHeight, threads});
    }
    b->UseRealTime()->Unit(benchmark::kMicrosecond);
}

// Wraps the image without copying it, so the image has to outlive the result. Plane pointers and
// pitches that are not listed become zero.
static __tag_PXFR_OFFSCREEN gray(Image<uint8_t>& image) {
    const Plane<uint8_t> p = image.plane();
    return {TOV_GRAY8, p.width, p.height, {p.data}, {static_cast<int32_t>(p.pitch)}};
}

static void resizePlane(benchmark::State& state, int method) {
    Image<uint8_t> src(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    Image<uint8_t> dst(static_cast<int>(state.range(2)), static_cast<int>(state.range(3)));
    const __tag_PXFR_OFFSCREEN from = gray(src);
    __tag_PXFR_OFFSCREEN to = gray(dst);
    if (state.range(4) == 1) {
        // The last two arguments are the rows to fill, here all of the destination.
        for (auto _ : state) qcvResize(nullptr, 0, &from, &to, method, 0, to.height);
        return;
    }
    // Set up once before the loop and released after it with the same pool, so that only the
    // resizing is timed.
    QcvResizeThreadRecord* const record = qcvResizeMultiThreadsInit(pool());
    for (auto _ : state) qcvResizeMultiThreadsProcess(record, &from, &to, method);
    qcvResizeMultiThreadsUninit(pool(), record);
}
BENCHMARK_CAPTURE(resizePlane, bilinear, QCV_RESIZE_BILINEAR)->Apply(sizes);
BENCHMARK_CAPTURE(resizePlane, nearest, QCV_RESIZE_NEAREST)->Apply(sizes);

/// One thread, like every function that gets its scratch from the caller.
template <class Resize>
static void resizeAlone(benchmark::State& state, int channels, Resize resize) {
    const int srcWidth = static_cast<int>(state.range(0)), srcHeight = static_cast<int>(state.range(1));
    const int dstWidth = static_cast<int>(state.range(2)), dstHeight = static_cast<int>(state.range(3));
    Image<uint8_t> src(channels * srcWidth, srcHeight), dst(channels * dstWidth, dstHeight);
    // Six 32-bit values for each destination column. The call gets the size in bytes, 24 a column:
    // a width of 1000 means 6000 values and 24000 bytes. Change both together.
    std::vector<uint32_t> scratch(static_cast<size_t>(6 * dstWidth));
    for (auto _ : state) {
        resize(scratch.data(), 24 * dstWidth, src.plane().data, srcWidth, srcHeight, channels * srcWidth,
               dst.plane().data, dstWidth, dstHeight, channels * dstWidth);
    }
}
// The fifth value matters only to the OpenCV benchmark, which reads it as its thread count;
// resizeAlone does not look at it.
static void onOneThread(benchmark::internal::Benchmark* b) {
    b->Args({kFullWidth, kFullHeight, kWorkWidth, kWorkHeight, 1});
    b->Args({kWorkWidth, kWorkHeight, kFullWidth, kFullHeight, 1});
    b->UseRealTime()->Unit(benchmark::kMicrosecond);
}
BENCHMARK_CAPTURE(resizeAlone, rgb888, 3, qcvResizeRGB888Bilinear)->Apply(onOneThread);
BENCHMARK_CAPTURE(resizeAlone, rgba8888, 4, qcvResizeRGBA8888Bilinear)->Apply(onOneThread);

#ifdef TOV_HAVE_OPENCV
static void resizeOpenCV(benchmark::State& state, int channels, int method) {
    Image<uint8_t> src(channels * static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
    Image<uint8_t> dst(channels * static_cast<int>(state.range(2)), static_cast<int>(state.range(3)));
    const int type = CV_8UC(channels);
    // Reinterprets the bytes without copying: 12000 columns of one channel become 4000 of three.
    const cv::Mat from = src.mat(CV_8UC1).reshape(channels);
    cv::Mat to = dst.mat(CV_8UC1).reshape(channels);
    CV_Assert(from.type() == type);
    // Must follow mat(), which sets kThreads; otherwise the runs meant for one thread would use
    // four.
    cv::setNumThreads(static_cast<int>(state.range(4)));
    for (auto _ : state) cv::resize(from, to, to.size(), 0, 0, method);
}
BENCHMARK_CAPTURE(resizeOpenCV, bilinear, 1, cv::INTER_LINEAR)->Apply(sizes);
BENCHMARK_CAPTURE(resizeOpenCV, nearest, 1, cv::INTER_NEAREST)->Apply(sizes);
BENCHMARK_CAPTURE(resizeOpenCV, rgb888, 3, cv::INTER_LINEAR)->Apply(onOneThread);
BENCHMARK_CAPTURE(resizeOpenCV, rgba8888, 4, cv::INTER_LINEAR)->Apply(onOneThread);
#endif

}  // namespace tov::bench
