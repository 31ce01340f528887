// Frames of 12 megapixels beside OpenCV's, on one thread and on five: those of a record's pool and the
// caller.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "tovalin/toolkit/color.h"
#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace {

constexpr int kWidth = 4000, kHeight = 3000;

// Describes a random 4000 by 3000 image in the given format. The pixels stay in the caller's
// vector, which has to outlive the result and must not be resized while it is in use. Four bytes a
// pixel are enough for the widest format here, and the fixed seed gives every run the same bytes.
__tag_PXFR_OFFSCREEN frame(uint32_t format, std::vector<uint8_t>& pixels) {
    pixels.resize(size_t{4} * kWidth * kHeight);
    std::mt19937 random(1);
    for (uint8_t& b : pixels) b = static_cast<uint8_t>(random());
    // Bytes from one pixel to the next in the first plane. The comparisons rely on the numeric
    // order of the format constants, so a new format has to fall into the right range. TOV_BGR888
    // fails the first test, passes the second and gets 3, hence a pitch of 12000.
    const int size = format < TOV_BGR888     ? 2
                     : format < TOV_BGRA8888 ? 3
                     : format < TOV_YUV      ? 4
                     : format == TOV_YUYV    ? 2
                                             : 1;
    __tag_PXFR_OFFSCREEN image{format, kWidth, kHeight, {}, {}};
    for (int p = 0; p < 3; ++p) {
        // Formats with one byte a pixel get planes 12,000,000 bytes apart, so NV21's chroma starts
        // right after its luma. For packed formats the last factor is 0 and all three pointers are
        // the start of the buffer.
        image.planes[p] = pixels.data() + size_t(p) * kWidth * kHeight * (size == 1);
        image.pitches[p] = kWidth * size;
    }
    return image;
}

void convert(benchmark::State& state, uint32_t from, uint32_t to, bool threads) {
    std::vector<uint8_t> a, b;
    const auto src = frame(from, a), dst = frame(to, b);
    // The record is made and released outside the loop, so starting its threads is not timed. A
    // null record selects the plain call below.
    QcvColorCvtThreadRecord* const record = threads ? qcvColorCvtInit_MultiThreads(nullptr) : nullptr;
    for (auto _ : state)
        benchmark::DoNotOptimize(record ? qcvColorCvtProcess_MultiThreads(record, &src, &dst, nullptr)
                                        : qcvColorCvt(&src, &dst, 255));
    if (record) qcvColorCvtUnInit_MultiThreads(nullptr, record);
}

void toHsl(benchmark::State& state) {
    std::vector<uint8_t> a, b;
    const auto src = frame(TOV_BGR888, a), dst = frame(TOV_BGR888, b);
    for (auto _ : state)
        qcvColorBGR888toHSL888u8(src.planes[0], dst.planes[0], kHeight, kWidth, 3 * kWidth, 3 * kWidth);
}

#ifdef TOV_HAVE_OPENCV
void convertOpenCv(benchmark::State& state, int code, int channels, int threads) {
    cv::setNumThreads(threads);
    // A source with one channel is planar YUV, whose chroma adds half the height: 4500 rows
    // instead of 3000.
    cv::Mat src(channels == 1 ? kHeight * 3 / 2 : kHeight, kWidth, CV_8UC(channels)), dst;
    cv::randu(src, 0, 256);
    cv::cvtColor(src, dst, code);  // takes the destination's memory, which ours already has
    for (auto _ : state) cv::cvtColor(src, dst, code);
}
#define TOV_BENCH_CODE(X) cv::X
#else
// Lets the table below compile without OpenCV, when nothing reads its codes.
#define TOV_BENCH_CODE(X) 0
#endif

const struct {
    const char* name;
    uint32_t from, to;
    int code, channels;  ///< OpenCV's name for the same, or the nearest that it has
} kPairs[] = {
    {"NV21_BGR888", TOV_NV21, TOV_BGR888, TOV_BENCH_CODE(COLOR_YUV2BGR_NV21), 1},
    {"NV21_RGB888", TOV_NV21, TOV_RGB888, TOV_BENCH_CODE(COLOR_YUV2RGB_NV21), 1},
    {"NV21_BGRA8888", TOV_NV21, TOV_BGRA8888, TOV_BENCH_CODE(COLOR_YUV2BGRA_NV21), 1},
    {"NV21_RGBA8888", TOV_NV21, TOV_RGBA8888, TOV_BENCH_CODE(COLOR_YUV2RGBA_NV21), 1},
    {"I420_BGR888", TOV_I420, TOV_BGR888, TOV_BENCH_CODE(COLOR_YUV2BGR_I420), 1},
    {"YUYV_BGR888", TOV_YUYV, TOV_BGR888, TOV_BENCH_CODE(COLOR_YUV2BGR_YUY2), 2},
    {"BGR888_I420", TOV_BGR888, TOV_I420, TOV_BENCH_CODE(COLOR_BGR2YUV_I420), 3},
    {"BGR888_NV21", TOV_BGR888, TOV_NV21, TOV_BENCH_CODE(COLOR_BGR2YUV_I420), 3},
    {"RGBA8888_I420", TOV_RGBA8888, TOV_I420, TOV_BENCH_CODE(COLOR_RGBA2YUV_I420), 4},
    {"RGBA8888_NV21", TOV_RGBA8888, TOV_NV21, TOV_BENCH_CODE(COLOR_RGBA2YUV_I420), 4},
    {"RGB888_BGR888", TOV_RGB888, TOV_BGR888, TOV_BENCH_CODE(COLOR_RGB2BGR), 3},
    {"RGBA8888_BGR888", TOV_RGBA8888, TOV_BGR888, TOV_BENCH_CODE(COLOR_RGBA2BGR), 4},
    {"BGR888_RGB565", TOV_BGR888, TOV_RGB565, TOV_BENCH_CODE(COLOR_BGR2BGR565), 3},
};

// Initialising this constant registers the benchmarks, so it has to stay below kPairs, which it
// walks through.
const int kRegistered = [] {
    const auto add = [](const std::string& name, auto run) {
        benchmark::RegisterBenchmark(name.c_str(), run)->Unit(benchmark::kMillisecond)->UseRealTime();
    };
    for (const auto& p : kPairs)
        for (const int threads : {1, 5}) {
            const __tag_PXFR_OFFSCREEN from{p.from, 0, 0, {}, {}}, to{p.to, 0, 0, {}, {}};
            // The query needs only the formats, so the images have no size or pixels. A negative
            // answer drops the run on five threads together with its OpenCV counterpart.
            if (threads > 1 && qcvColorCvtFunc(&from, &to) < 0) continue;
            const std::string name = std::string(p.name) + "/threads:" + std::to_string(threads);
            // The closure runs long after this loop has ended, so it takes copies of the pair and
            // of the thread count.
            add(name, [=](benchmark::State& s) { convert(s, p.from, p.to, threads > 1); });
#ifdef TOV_HAVE_OPENCV
            add(name + "/OpenCV",
                [=](benchmark::State& s) { convertOpenCv(s, p.code, p.channels, threads); });
#endif
        }
    add("BGR888_HSL888", toHsl);
#ifdef TOV_HAVE_OPENCV
    // The FULL variant spreads hue over the whole byte, where the plain one stops below 180.
    add("BGR888_HSL888/OpenCV", [](benchmark::State& s) { convertOpenCv(s, cv::COLOR_BGR2HLS_FULL, 3, 1); });
#endif
    return 0;
}();

}  // namespace
