// From a rectified 1000 x 750 pair to the cleaned disparity map, with 128 disparities.
#include "engine/stereo/matcher.h"

#include <benchmark/benchmark.h>

#include <vector>

#include "support/pools.h"
#include "support/scene/scene.h"
#ifdef TOV_HAVE_OPENCV
#include <opencv2/calib3d.hpp>
#endif

namespace tov {
namespace {

/// Two equal cameras side by side: their frames are rectified as they are.
const scene::Shot& shot() {
    static const scene::Shot once = [] {
        scene::Rig rig = scene::phoneRig(1000, 750);
        rig.main.k1 = rig.main.k2 = rig.main.k3 = 0;
        rig.aux = rig.main;
        // No turn is left between the cameras and the shift is along x alone, so a point falls on
        // the same row in both frames.
        rig.angles = rig.drift = {};
        rig.translation = {-20, 0, 0};
        return photograph(scene::livingRoom(), rig);
    }();
    return once;
}

/// What a depth camera of a quarter of the size would see, in mm / 32.
const std::vector<uint8_t>& depth() {
    // Takes every fourth sample of every fourth row, without averaging: the last one, x = 249 and
    // y = 186, comes from column 996 of row 744. A depth of 3200 is stored as 100.
    static const std::vector<uint8_t> once = [] {
        std::vector<uint8_t> d;
        for (int y = 0; y < 187; ++y)
            for (int x = 0; x < 250; ++x)
                d.push_back(
                    static_cast<uint8_t>(shot().depth[static_cast<size_t>(4 * y) * 1000 + 4 * x] / 32));
        return d;
    }();
    return once;
}

void match(benchmark::State& state) {
    const __tag_PXFR_OFFSCREEN &main = shot().main.image, &aux = shot().aux.image;
    MatchingStageInput in;
    in.mainLuma = {main.planes[0], main.width, main.height, main.pitches[0]};
    in.mainChroma = {reinterpret_cast<const ChromaPair*>(main.planes[1]), main.width / 2, main.height / 2,
                     main.pitches[1]};
    in.auxLuma = {aux.planes[0], aux.width, aux.height, aux.pitches[0]};
    in.placement = {0, 0, main.width, main.height};
    MatcherPriorRecord prior;
    prior.depthPlane = {depth().data(), 250, 187, 250};
    // The shift between the frames is focal * 20 / depth, and the plane holds depth / 32, so this
    // scale divided by a stored value gives the shift: 100 stands for 3200, and focal * 20 / 32 /
    // 100 is focal * 20 / 3200.
    prior.depthScale = static_cast<float>(scene::phoneRig(1000, 750).main.focal * 20 / 32);
    in.prior = &prior;
    MatcherParams params;
    (void)stereoMatchParamsInit(params, static_cast<int>(state.range(0)));
    // Comes after stereoMatchParamsInit, so that each preset is timed over the same 128
    // disparities.
    setDisparityRange(params, 0, 128);
    test::Pool workers(static_cast<uint32_t>(state.range(1)));
    MatchingStageOutput result;
    for (auto _ : state) benchmark::DoNotOptimize(stereoMatcherRun(workers, in, params, result));
}
BENCHMARK(match)->ArgsProduct({{1, 2, 3, 4, 5}, {4, 8}})->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
void matchOpenCv(benchmark::State& state) {
    const __tag_PXFR_OFFSCREEN &main = shot().main.image, &aux = shot().aux.image;
    cv::setNumThreads(static_cast<int>(state.range(0)));
    const cv::Mat left(main.height, main.width, CV_8U, main.planes[0], main.pitches[0]);
    const cv::Mat right(aux.height, aux.width, CV_8U, aux.planes[0], aux.pitches[0]);
    // Searches 128 shifts from -15 to 112. The penalties are 72 for a change of one disparity and
    // 288 for a larger one; OpenCV needs the second to be the greater.
    const auto sgbm =
        cv::StereoSGBM::create(-15, 128, 3, 8 * 9, 32 * 9, 1, 63, 10, 100, 32, cv::StereoSGBM::MODE_HH4);
    cv::Mat disparity;
    for (auto _ : state) sgbm->compute(left, right, disparity);
}
BENCHMARK(matchOpenCv)->Arg(4)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace
}  // namespace tov
