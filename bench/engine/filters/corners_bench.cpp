/*
 * Times the search for corners to track in a smoothed noise picture, and OpenCV's
 * goodFeaturesToTrack on a picture made in the same way. The null pool and setNumThreads(1) keep
 * both sides to one thread.
 */
#include "engine/filters/corners.h"

#include "engine/mat/box_filter.h"
#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

/// Smoothed noise, which has corners everywhere. One thread each.
static Image<uint8_t> texture() {
    Image<uint8_t> noise(kWorkWidth, kWorkHeight), smooth(kWorkWidth, kWorkHeight);
    if (tov::boxFilter(nullptr, noise, smooth, 3) != Status::ok) std::abort();
    return smooth;
}

static void corners(benchmark::State& state) {
    Image<uint8_t> image = texture();
    std::vector<FeaturePoint> found(1000);
    int count = 0;
    for (auto _ : state) {
        if (detectTrackingCorners(nullptr, image, {}, found.data(), count, {}) != Status::ok)
            state.SkipWithError("");
    }
}
BENCHMARK(corners)->Unit(benchmark::kMicrosecond);

#ifdef TOV_HAVE_OPENCV
static void cornersOpenCV(benchmark::State& state) {
    Image<uint8_t> image = texture();
    const cv::Mat from = image.mat(CV_8UC1);
    cv::setNumThreads(1);
    std::vector<cv::Point2f> found;
    // At most 1000 corners, at least 15 pixels apart, by the Harris measure with k = 0.04; those
    // below 0.004 of the best response are dropped.
    for (auto _ : state) cv::goodFeaturesToTrack(from, found, 1000, 0.004, 15, {}, 3, true, 0.04);
}
BENCHMARK(cornersOpenCV)->Unit(benchmark::kMicrosecond);
#endif

}  // namespace tov::bench
