/*
 * Times matrix transposition, conversion between bytes and floats, and rotation of an 8-bit plane.
 * The matrices have the depth map's size and a constant content, while the rotation works on a
 * full frame with the pool. Sources and destinations are created before the loop, and a failing
 * operation marks the run as an error through check(). The OpenCV benchmarks mirror the same
 * shapes and types.
 */
#include "mat/convert.h"

#include "images.h"
#include "mat/rotate.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/core.hpp>
#endif

namespace tov::bench {
namespace {

// Rows come before columns here, the other way round from Image. Filling also touches the memory
// before it is timed.
ImageMat matrix(int rows, int cols, uint32_t type) {
    ImageMat m;
    matCreate(m, rows, cols, type);
    matSetTo(m, {{7, 7, 7}});
    return m;
}

void check(benchmark::State& state, Status status) {
    if (status != Status::ok) state.SkipWithError("no memory");
}

/// Argument: the type.
void transpose(benchmark::State& state) {
    const auto type = static_cast<uint32_t>(state.range(0));
    const ImageMat src = matrix(kWorkHeight, kWorkWidth, type);
    ImageMat dst = matrix(kWorkWidth, kWorkHeight, type);
    for (auto _ : state) check(state, matTranspose(src, dst));
}
void toFloat(benchmark::State& state) {
    const ImageMat src = matrix(kWorkHeight, kWorkWidth, kU8C3);
    // The bits from the third up hold the number of channels less one, so 2 << 3 means three
    // channels. The shift binds tighter than the bar.
    ImageMat dst = matrix(kWorkHeight, kWorkWidth, kF32 | 2 << 3);
    for (auto _ : state) check(state, matConvertTo(src, dst, dst.type));
}
void fromFloat(benchmark::State& state) {
    const ImageMat src = matrix(kWorkHeight, kWorkWidth, kF32 | 2 << 3);
    ImageMat dst = matrix(kWorkHeight, kWorkWidth, kU8C3);
    for (auto _ : state) check(state, matConvertTo(src, dst, dst.type));
}
/// Argument: the angle.
void rotate(benchmark::State& state) {
    Image<uint8_t> src(kFullWidth, kFullHeight), dst(kFullHeight, kFullWidth);
    Plane<uint8_t> to = dst;
    // A half turn keeps the shape, so the same 12,000,000 bytes are viewed as 4000 by 3000 with a
    // pitch of 4000. For the quarter turns the image's own 3000 by 4000 fits.
    if (state.range(0) == 180) to = {to.data, kFullWidth, kFullHeight, kFullWidth};
    for (auto _ : state) check(state, rotatePlane8(pool(), static_cast<int>(state.range(0)), src, to));
}

}  // namespace

#define MICRO(...) BENCHMARK(__VA_ARGS__)->UseRealTime()->Unit(benchmark::kMicrosecond)
MICRO(transpose)->Arg(kU8)->Arg(kF32)->Arg(kF32 | 2 << 3);
MICRO(toFloat);
MICRO(fromFloat);
MICRO(rotate)->Arg(90)->Arg(180)->Arg(270);

#ifdef TOV_HAVE_OPENCV
namespace {

// Also sets OpenCV's thread count, so each benchmark here gets it by making its source.
cv::Mat image(int rows, int cols, int type) {
    cv::setNumThreads(kThreads);
    return {rows, cols, type, cv::Scalar::all(7)};
}

void transposeOpenCV(benchmark::State& state) {
    const auto type = static_cast<int>(state.range(0));  // both count types alike
    const cv::Mat src = image(kWorkHeight, kWorkWidth, type);
    cv::Mat dst = image(kWorkWidth, kWorkHeight, type);
    for (auto _ : state) cv::transpose(src, dst);
}
void toFloatOpenCV(benchmark::State& state) {
    const cv::Mat src = image(kWorkHeight, kWorkWidth, CV_8UC3);
    cv::Mat dst;
    // Only the depth is taken from the type, so the three channels remain. The first pass
    // allocates dst and later ones reuse it.
    for (auto _ : state) src.convertTo(dst, CV_32F);
}
void fromFloatOpenCV(benchmark::State& state) {
    const cv::Mat src = image(kWorkHeight, kWorkWidth, CV_32FC3);
    cv::Mat dst;
    for (auto _ : state) src.convertTo(dst, CV_8U);
}
void rotateOpenCV(benchmark::State& state) {
    const cv::Mat src = image(kFullHeight, kFullWidth, CV_8UC1);
    cv::Mat dst;
    // Turns the angle into OpenCV's code: 90 gives 0, clockwise; 180 gives 1; 270 gives 2,
    // counterclockwise.
    for (auto _ : state) cv::rotate(src, dst, static_cast<int>(state.range(0) / 90 - 1));
}

}  // namespace
MICRO(transposeOpenCV)->Arg(CV_8UC1)->Arg(CV_32FC1)->Arg(CV_32FC3);
MICRO(toFloatOpenCV);
MICRO(fromFloatOpenCV);
MICRO(rotateOpenCV)->Arg(90)->Arg(180)->Arg(270);
#endif

}  // namespace tov::bench
