// Refining a 1000 x 750 disparity map, with the solver made anew for each picture.
#include "engine/solver/bilateral_solver.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "support/pools.h"
#include "support/scene/scene.h"
#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#include <opencv2/ximgproc.hpp>
#endif

namespace tov {
namespace {

constexpr int kWidth = 1000, kHeight = 750;

struct Input {
    scene::Shot shot = scene::photograph(scene::livingRoom(), scene::phoneRig(kWidth, kHeight));
    std::vector<uint8_t> map = std::vector<uint8_t>(kWidth * kHeight);
    std::vector<uint32_t> weights = std::vector<uint32_t>(kWidth * kHeight);
    std::vector<ChromaPair> chroma = std::vector<ChromaPair>(kWidth * kHeight);
    // Points into shot, which is declared earlier and so is ready when this is set. A copied Input
    // would still look at the first one's pixels.
    Plane<const uint8_t> luma{shot.main.image.planes[0], kWidth, kHeight, shot.main.image.pitches[0]};

    Input() {
        // The fixed seed gives the same noise and the same holes in each run.
        std::mt19937 random(1);
        const Plane<const ChromaPair> half{reinterpret_cast<const ChromaPair*>(shot.main.image.planes[1]),
                                           kWidth / 2, kHeight / 2, shot.main.image.pitches[1]};
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const int i = y * kWidth + x;
                // A coarse map with noise of 0 to 7 levels: a depth of 2000 becomes 100 to 107.
                map[i] = static_cast<uint8_t>(shot.depth[i] / 20 + static_cast<float>(random() % 8));
                if (random() % 10 == 0) map[i] = 0;
                // About a tenth of the pixels were set to 0 as holes; they get a weight of 1
                // against 4000, so they hardly count in the result.
                weights[i] = map[i] ? 4000 : 1;
                // The solver is given one chroma pair for each pixel, so a pair of the half-size
                // plane is repeated over a 2 x 2 block.
                chroma[i] = half.at(x / 2, y / 2);
            }
    }
};
const Input& input() {
    static const Input once;
    return once;
}

void refine(benchmark::State& state) {
    const Input& in = input();
    test::Pool workers(4);
    // Arg 0 runs without a pool, Arg 4 with the four workers.
    QcvParallelPool* const pool = state.range(0) ? static_cast<QcvParallelPool*>(workers) : nullptr;
    for (auto _ : state) {
        // The refinement works in place, so each pass needs the noisy map afresh. This copy is
        // timed with it.
        std::vector<uint8_t> map = in.map;
        BilateralSolver* const solver = createBilateralSolver(
            pool, in.luma, {in.chroma.data(), kWidth, kHeight, 2 * kWidth}, {24, 6, 4}, 16);
        // Read before the solver is destroyed below, as grid belongs to it.
        state.counters["vertices"] = solver->grid.vertexCount;
        benchmark::DoNotOptimize(bilateralRefineImage(pool, solver,
                                                      {in.weights.data(), kWidth, kHeight, 4 * kWidth},
                                                      {map.data(), kWidth, kHeight, kWidth}));
        destroyBilateralSolver(solver);
    }
}
BENCHMARK(refine)->Arg(0)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
void refineOpenCv(benchmark::State& state) {
    const Input& in = input();
    cv::setNumThreads(static_cast<int>(state.range(0)));
    cv::Mat yuv(kHeight, kWidth, CV_8UC3), guide, confidence(kHeight, kWidth, CV_32F), out;
    for (int i = 0; i < kWidth * kHeight; ++i) {
        const int y = i / kWidth, x = i % kWidth;
        yuv.at<cv::Vec3b>(y, x) = {in.luma.at(x, y), in.chroma[i].u, in.chroma[i].v};
        confidence.at<float>(y, x) = in.map[i] ? 1.0f : 0.0f;
    }
    cv::cvtColor(yuv, guide, cv::COLOR_YUV2BGR);
    const cv::Mat map(kHeight, kWidth, CV_8U, const_cast<uint8_t*>(in.map.data()));
    // The 24, 6 and 4 match those given to createBilateralSolver above; the last two are the
    // smoothness weight and the number of iterations.
    for (auto _ : state)
        cv::ximgproc::fastBilateralSolverFilter(guide, map, confidence, out, 24, 6, 4, 128, 25);
}
BENCHMARK(refineOpenCv)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace
}  // namespace tov
