// A 12-megapixel frame on one thread.
#include <benchmark/benchmark.h>

#include <vector>

#include "tovalin/color.h"
#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace {

constexpr int kWidth = 4000, kHeight = 3000;

__tag_PXFR_OFFSCREEN frame(uint32_t format, std::vector<uint8_t>& pixels) {
    pixels.assign(size_t{4} * kWidth * kHeight, 100);
    const int size = format < TOV_BGRA8888 ? 3 : format < TOV_YUV ? 4 : format == TOV_YUYV ? 2 : 1;
    __tag_PXFR_OFFSCREEN image{format, kWidth, kHeight, {}, {}};
    for (int p = 0; p < 3; ++p) {
        image.planes[p] = pixels.data() + size_t(p) * kWidth * kHeight * (size == 1);
        image.pitches[p] = kWidth * size;
    }
    return image;
}

void convert(benchmark::State& state) {
    std::vector<uint8_t> a, b;
    const auto src = frame(static_cast<uint32_t>(state.range(0)), a);
    const auto dst = frame(static_cast<uint32_t>(state.range(1)), b);
    for (auto _ : state) benchmark::DoNotOptimize(qcvColorCvt(&src, &dst, 255));
}
BENCHMARK(convert)
    ->ArgNames({"from", "to"})
    ->Args({TOV_NV21, TOV_BGR888})
    ->Args({TOV_NV21, TOV_RGBA8888})
    ->Args({TOV_BGR888, TOV_I420})
    ->Args({TOV_BGR888, TOV_NV21})
    ->Args({TOV_NV21, TOV_I420})
    ->Args({TOV_YUYV, TOV_NV21})
    ->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
void convertOpenCv(benchmark::State& state) {
    cv::setNumThreads(1);
    const int code = static_cast<int>(state.range(0));
    const bool fromYuv = code == cv::COLOR_YUV2BGR_NV21 || code == cv::COLOR_YUV2RGBA_NV21;
    const cv::Mat src(fromYuv ? kHeight * 3 / 2 : kHeight, kWidth, fromYuv ? CV_8UC1 : CV_8UC3,
                      cv::Scalar::all(100));
    cv::Mat dst;
    for (auto _ : state) cv::cvtColor(src, dst, code);
}
BENCHMARK(convertOpenCv)
    ->Arg(cv::COLOR_YUV2BGR_NV21)
    ->Arg(cv::COLOR_YUV2RGBA_NV21)
    ->Arg(cv::COLOR_BGR2YUV_I420)
    ->Unit(benchmark::kMillisecond);
#endif

}  // namespace
