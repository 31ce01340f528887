// What the self-calibration takes of a request: all of it, and its two long steps beside a known library's.
#include "engine/selfcalib/self_calibration.h"

#include "engine/selfcalib/corners.h"
#include "engine/selfcalib/track.h"
#include "images.h"
#include "support/scene/scene.h"
#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#include <opencv2/video/tracking.hpp>
#endif

namespace tov::bench {
namespace {

/// The room by two equal cameras, of which one has turned a little.
const scene::Shot& shot() {
    // Made at the first call and kept, so the benchmarks here work on one pair of pictures, and
    // the views that luma() returns of it stay valid between calls.
    static const scene::Shot once = [] {
        scene::Rig rig = scene::phoneRig(kWorkWidth, kWorkHeight);
        rig.main.k1 = rig.main.k2 = rig.main.k3 = 0;
        // Copied after the zeros are set, so both cameras carry them and share one focal length.
        rig.aux = rig.main;
        rig.angles = {};
        rig.translation = {-20, 0, 0};
        // With angles cleared, this is the small turn between the cameras; besides it they differ
        // only by the shift of 20 along x.
        rig.drift = {0.3, 0.3, 0.3};
        return photograph(scene::livingRoom(), rig);
    }();
    return once;
}
Plane<const uint8_t> luma(const scene::Frame& f) {
    return {f.image.planes[0], f.image.width, f.image.height, f.image.pitches[0]};
}

void calibrate(benchmark::State& state) {
    // shot() takes its camera from the same phoneRig call and leaves the focal length alone, so
    // this is the focal length of both pictures.
    const double focal = scene::phoneRig(kWorkWidth, kWorkHeight).main.focal;
    SelfCalibration result;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            runSelfCalibration(pool(), luma(shot().main), luma(shot().aux), {focal}, result));
}
BENCHMARK(calibrate)->UseRealTime()->Unit(benchmark::kMillisecond);

void corners(benchmark::State& state) {
    FeaturePoint found[kMostGridCorners];
    int count;
    for (auto _ : state)
        benchmark::DoNotOptimize(detectGridCorners(pool(), luma(shot().main), {}, found, count));
    state.counters["found"] = count;
}
BENCHMARK(corners)->UseRealTime()->Unit(benchmark::kMillisecond);

void track(benchmark::State& state) {
    FeaturePoint from[kMostGridCorners];
    int count;
    (void)detectGridCorners(pool(), luma(shot().main), {}, from, count);
    Point start[kMostGridCorners], end[kMostGridCorners];
    uint8_t found[kMostGridCorners];
    for (int i = 0; i < count; ++i) start[i] = {from[i].x, from[i].y};
    for (auto _ : state) {
        // The tracker overwrites end, so each pass puts the corners' own positions back; otherwise
        // it would start from the result of the pass before.
        std::copy_n(start, count, end);
        // Both pyramids are built within the timed loop, as OpenCV's tracker also builds its own
        // when it is given plain images.
        TrackingPyramid main, aux;
        (void)main.buildPaddedPyramid(pool(), luma(shot().main), true);
        (void)aux.buildPaddedPyramid(pool(), luma(shot().aux), false);
        pyrLKTrack(pool(), main, aux, {}, start, count, end, found);
        benchmark::ClobberMemory();
    }
    state.counters["found"] = static_cast<double>(std::count(found, found + count, 1));
}
BENCHMARK(track)->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
cv::Mat mat(const scene::Frame& f) {
    // Gives OpenCV kThreads threads. The Mat below only wraps the frame's pixels and does not own
    // them.
    cv::setNumThreads(kThreads);
    return {f.image.height, f.image.width, CV_8U, f.image.planes[0], static_cast<size_t>(f.image.pitches[0])};
}

void cornersOpenCv(benchmark::State& state) {
    std::vector<cv::Point2f> found;
    // At most 1000 corners by the Harris measure, at least 15 pixels apart and no weaker than
    // 0.004 of the strongest.
    for (auto _ : state)
        cv::goodFeaturesToTrack(mat(shot().main), found, 1000, 0.004, 15, cv::noArray(), 3, true, 0.04);
    state.counters["found"] = static_cast<double>(found.size());
}
BENCHMARK(cornersOpenCv)->UseRealTime()->Unit(benchmark::kMillisecond);

void trackOpenCv(benchmark::State& state) {
    FeaturePoint from[kMostGridCorners];
    int count;
    (void)detectGridCorners(pool(), luma(shot().main), {}, from, count);
    std::vector<cv::Point2f> start, end;
    // Starts from the corners that track() uses, so both trackers follow the same points.
    for (int i = 0; i < count; ++i) start.emplace_back(from[i].x, from[i].y);
    std::vector<uint8_t> found;
    for (auto _ : state)
        cv::calcOpticalFlowPyrLK(mat(shot().main), mat(shot().aux), start, end, found, cv::noArray(),
                                 {21, 11});
    state.counters["found"] = static_cast<double>(std::count(found.begin(), found.end(), 1));
}
BENCHMARK(trackOpenCv)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace
}  // namespace tov::bench
