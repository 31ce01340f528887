/*
 * Times turning a 12-megapixel image by a right angle or a half turn, for pixels of one, two and
 * three bytes, with OpenCV's rotation for comparison. Images are allocated as rows of bytes, so a
 * pixel's size multiplies the width, and the quarter turns exchange the sides of the destination.
 */
#include "imgproc/geometry/rotate_pixels.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/core.hpp>
#endif

namespace tov::bench {

/// Arguments: bytes in a pixel, angle. One thread, like the function it is compared with.
template <int N>
static void rotate(benchmark::State& state) {
    // The first argument is the angle, cast straight to the enumeration; the second is 1 for the
    // pool and 0 for none.
    const Turn turn = static_cast<Turn>(state.range(0));
    const bool exchanged = turn != Turn::half;
    Image<uint8_t> src(N * kFullWidth, kFullHeight);
    // For three bytes a pixel the source is 12000 bytes by 3000 rows, and a quarter turn needs
    // 9000 by 4000.
    Image<uint8_t> dst(N * (exchanged ? kFullHeight : kFullWidth), exchanged ? kFullWidth : kFullHeight);
    for (auto _ : state) rotatePixels<N>(state.range(1) ? pool() : nullptr, src, dst, turn);
}
BENCHMARK(rotate<1>)->ArgsProduct({{90, 180, 270}, {0, 1}})->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(rotate<2>)->ArgsProduct({{90, 180}, {0, 1}})->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(rotate<3>)->ArgsProduct({{90, 180}, {0, 1}})->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
static void rotateOpenCV(benchmark::State& state) {
    const int bytes = static_cast<int>(state.range(0)), angle = static_cast<int>(state.range(1));
    Image<uint8_t> src(bytes * kFullWidth, kFullHeight), dst(bytes * kFullWidth, kFullHeight);
    // Called only for its side effect of setting OpenCV's thread count to kThreads.
    src.mat(CV_8UC1);
    const int type = CV_8UC(bytes);
    const cv::Mat from(kFullHeight, kFullWidth, type, src.plane().data);
    cv::Mat to(angle == 180 ? kFullHeight : kFullWidth, angle == 180 ? kFullWidth : kFullHeight, type,
               dst.plane().data);
    const int how = angle == 90    ? cv::ROTATE_90_CLOCKWISE
                    : angle == 180 ? cv::ROTATE_180
                                   : cv::ROTATE_90_COUNTERCLOCKWISE;
    for (auto _ : state) cv::rotate(from, to, how);
}
BENCHMARK(rotateOpenCV)->ArgsProduct({{1, 2, 3}, {90, 180}})->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace tov::bench
