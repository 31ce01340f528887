/*
 * Times a guided filter whose guide has three channels and whose mask has one, for several pairs
 * of radius and reduction, and OpenCV's guidedFilter for comparison. The images are wrapped in
 * descriptions that borrow their pixels.
 */
#include "engine/filters/guided_filter.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/ximgproc/edge_filter.hpp>
#endif

namespace tov::bench {

// The plane's width counts bytes, so a guide 3 * kWorkWidth wide is described as kWorkWidth pixels
// of three channels.
static __tag_PXFR_OFFSCREEN describe(Plane<uint8_t> pixels, int channels) {
    __tag_PXFR_OFFSCREEN image{};
    image.format = channels == 1 ? TOV_GRAY8 : TOV_BGR888;
    image.width = pixels.width / channels;
    image.height = pixels.height;
    image.planes[0] = pixels.data;
    image.pitches[0] = static_cast<int32_t>(pixels.pitch);
    return image;
}

/// A mask that follows a colour photograph: the first argument is the radius, the second the reduction.
static void guidedFilter(benchmark::State& state) {
    Image<uint8_t> guide(3 * kWorkWidth, kWorkHeight), mask(kWorkWidth, kWorkHeight),
        out(kWorkWidth, kWorkHeight);
    const GuidedFilterParams params{.radius = static_cast<int32_t>(state.range(0)),
                                    .eps = 6.5025f,
                                    .mode = 2,
                                    .subsample = static_cast<int32_t>(state.range(1))};
    for (auto _ : state) {
        // Made anew in each iteration, so that the work on the guide is timed too, as it is in
        // OpenCV's single call.
        GuidedFilterHandle filter;
        if (guidedFilterInit(filter, pool(), describe(guide, 3), params) != Status::ok ||
            guidedFilterProcess(filter, pool(), describe(mask, 1), describe(out, 1)) != Status::ok)
            state.SkipWithError("");
    }
}
BENCHMARK(guidedFilter)
    ->Args({5, 1})
    ->Args({2, 2})
    ->Args({12, 3})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

#ifdef TOV_HAVE_OPENCV
static void guidedFilterOpenCV(benchmark::State& state) {
    Image<uint8_t> guide(3 * kWorkWidth, kWorkHeight), mask(kWorkWidth, kWorkHeight),
        out(kWorkWidth, kWorkHeight);
    // Built by hand to get kWorkWidth columns of three channels. Without a step, OpenCV takes the
    // rows to follow each other without padding.
    const cv::Mat g(kWorkHeight, kWorkWidth, CV_8UC3, guide.plane().data), from = mask.mat(CV_8UC1);
    cv::Mat to = out.mat(CV_8UC1);
    for (auto _ : state) cv::ximgproc::guidedFilter(g, from, to, static_cast<int>(state.range(0)), 6.5025);
}
BENCHMARK(guidedFilterOpenCV)->Arg(5)->UseRealTime()->Unit(benchmark::kMicrosecond);
#endif

}  // namespace tov::bench
