/*
 * Times the edge-aware domain transform at the working size, guided by noise of three degrees of
 * smoothness, and OpenCV's dtFilter with the same guides. The guide is made before the loop, so
 * its smoothing is not measured.
 */
#include "engine/filters/domain_transform.h"

#include "images.h"
#include "mat/box_filter.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/ximgproc/edge_filter.hpp>
#endif

namespace tov::bench {

/// Noise, smoothed `radius` pixels wide: what windows look like, and so the time, depends on the picture.
static Image<uint8_t> texture(int radius) {
    Image<uint8_t> noise(kWorkWidth, kWorkHeight), smooth(kWorkWidth, kWorkHeight);
    if (tov::boxFilter(nullptr, noise, smooth, radius) != Status::ok) std::abort();
    return smooth;
}

static void domainTransform(benchmark::State& state) {
    Image<uint8_t> guide = texture(static_cast<int>(state.range(0)));
    Image<uint8_t> image(kWorkWidth, kWorkHeight);
    ImageMat g, target;
    matWrapData(g, guide.plane().data, kWorkWidth, kWorkHeight, 0, kU8);
    matWrapData(target, image.plane().data, kWorkWidth, kWorkHeight, 0, kU8);
    for (auto _ : state) {
        // The target is the only image besides the guide, so it is filtered in place and each
        // iteration starts from the result of the one before. The OpenCV run writes to an image of
        // its own.
        if (domainTransformSmoothEx(pool(), g, target, 1, 12, 6) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(domainTransform)->Arg(0)->Arg(2)->Arg(15)->UseRealTime()->Unit(benchmark::kMicrosecond);

#ifdef TOV_HAVE_OPENCV
static void domainTransformOpenCV(benchmark::State& state) {
    Image<uint8_t> guide = texture(static_cast<int>(state.range(0)));
    Image<uint8_t> image(kWorkWidth, kWorkHeight), out(kWorkWidth, kWorkHeight);
    const cv::Mat g = guide.mat(CV_8UC1), from = image.mat(CV_8UC1);
    cv::Mat to = out.mat(CV_8UC1);
    // Spatial sigma 12, colour sigma 6, normalized convolution and one iteration: the same three
    // numbers as above.
    for (auto _ : state) cv::ximgproc::dtFilter(g, from, to, 12, 6, cv::ximgproc::DTF_NC, 1);
}
BENCHMARK(domainTransformOpenCV)->Arg(0)->Arg(2)->Arg(15)->UseRealTime()->Unit(benchmark::kMicrosecond);
#endif

}  // namespace tov::bench
