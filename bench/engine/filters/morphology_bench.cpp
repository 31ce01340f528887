/*
 * Times three morphological operations on one-channel pictures of the working size: dilation by
 * squares of 3 and 7 pixels, and erosion by a disc of 9. One function runs whichever operation it
 * is given, and a second does the same with OpenCV and a matching element.
 */
#include "engine/filters/morphology.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

using Operation = void (*)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>);

static void morphology(benchmark::State& state, Operation operation) {
    Image<uint8_t> src(kWorkWidth, kWorkHeight), dst(kWorkWidth, kWorkHeight);
    for (auto _ : state) operation(pool(), src, dst);
}
BENCHMARK_CAPTURE(morphology, dilate3x3, dilate3x3)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(morphology, dilate7x7, dilate7x7)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(morphology, erodeDisc9x9, erodeDisc9x9)->UseRealTime()->Unit(benchmark::kMicrosecond);

#ifdef TOV_HAVE_OPENCV
static cv::Mat disc9x9() {
    cv::Mat element(9, 9, CV_8U, cv::Scalar(0));
    // The width of each row, centred in nine columns: a 7 sets columns (9 - 7) / 2 = 1 up to, but
    // not including, (9 + 7) / 2 = 8. The rest stays 0 and takes no part.
    const int widths[] = {1, 7, 7, 9, 9, 9, 7, 7, 1};
    for (int y = 0; y < 9; ++y) element.row(y).colRange((9 - widths[y]) / 2, (9 + widths[y]) / 2) = 1;
    return element;
}

static void morphologyOpenCV(benchmark::State& state, int operation, const cv::Mat& element) {
    Image<uint8_t> src(kWorkWidth, kWorkHeight), dst(kWorkWidth, kWorkHeight);
    const cv::Mat from = src.mat(CV_8UC1);
    cv::Mat to = dst.mat(CV_8UC1);
    for (auto _ : state) cv::morphologyEx(from, to, operation, element);
}
BENCHMARK_CAPTURE(morphologyOpenCV, dilate3x3, cv::MORPH_DILATE, cv::Mat::ones(3, 3, CV_8U))
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(morphologyOpenCV, dilate7x7, cv::MORPH_DILATE, cv::Mat::ones(7, 7, CV_8U))
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);
// The disc is an argument, so it is built before the timed loop starts.
BENCHMARK_CAPTURE(morphologyOpenCV, erodeDisc9x9, cv::MORPH_ERODE, disc9x9())
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);
#endif

}  // namespace tov::bench
