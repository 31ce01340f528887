/*
 * Times the smoothing and edge routines on one made-up full-size picture, and OpenCV's on the same
 * picture where it is built in. `run` makes the source and target planes once and then calls the
 * given operation on them in the timed loop, so neither the allocation nor the drawing of the
 * picture is measured.
 */
#include "mat/smooth.h"

#include "images.h"
#include "mat/edges.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {
namespace {

/// Something with edges, as a depth map or a photo has; Canny's time depends on them.
void scene(Plane<uint8_t> p) {
    std::mt19937 random(7);
    for (int y = 0; y < p.height; ++y) {
        for (int x = 0; x < p.width; ++x) {
            // Flat patches of 40 x 55 pixels, a diagonal ramp from 0 to 39 that drops back, and
            // noise of 0 to 7 from the top three bits of a generator with a fixed seed. The
            // greatest sum is 189 + 39 + 7 = 235, so the cast to a byte never wraps.
            const int patch = (x / 40 * 73 + y / 55 * 131) % 190;
            p.at(x, y) = static_cast<uint8_t>(patch + (x + y) % 40 + static_cast<int>(random() >> 29));
        }
    }
}

struct Planes {
    Image<uint8_t> src{kFullWidth, kFullHeight}, dst{kFullWidth, kFullHeight};
    Planes() { scene(src); }
};

template <class Operation>
void run(benchmark::State& state, Operation op) {
    Planes planes;
    for (auto _ : state) op(planes);
}

// The routine is a template argument, so each one gets a function of its own that BENCHMARK can
// register and name.
template <Status (*blur)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>)>
void smooth(benchmark::State& state) {
    run(state, [&](Planes& p) {
        if (blur(pool(), p.src, p.dst) != Status::ok) state.SkipWithError("no memory");
    });
}

void canny(benchmark::State& state) {
    run(state, [&](Planes& p) {
        // 10 and 30 are also the thresholds that cannyOpenCV passes; the two rows compare as long
        // as they agree.
        if (edgeDetect(pool(), 4, p.src, p.dst, false, 10, 30) != Status::ok)
            state.SkipWithError("no memory");
    });
}
void gradient(benchmark::State& state) {
    run(state, [](Planes& p) { edgeGradientThreshold(pool(), p.src, p.dst, 8, 48); });
}

}  // namespace

#define SMOOTH(...) BENCHMARK(__VA_ARGS__)->UseRealTime()->Unit(benchmark::kMillisecond)
SMOOTH(smooth<mean3x3Band>);
SMOOTH(smooth<blur3Tap>);
SMOOTH(smooth<blur5Tap>);
SMOOTH(smooth<blur7Tap>);
SMOOTH(canny);
SMOOTH(gradient);

#ifdef TOV_HAVE_OPENCV
static void meanOpenCV(benchmark::State& state) {
    run(state, [](Planes& p) {
        cv::Mat to = p.dst.mat(CV_8UC1);
        cv::blur(p.src.mat(CV_8UC1), to, {3, 3});
    });
}
static void gaussOpenCV(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    run(state, [=](Planes& p) {
        cv::Mat to = p.dst.mat(CV_8UC1);
        // A sigma of 0 lets OpenCV derive it from the side, which has to be odd.
        cv::GaussianBlur(p.src.mat(CV_8UC1), to, {side, side}, 0, 0, cv::BORDER_REPLICATE);
    });
}
static void cannyOpenCV(benchmark::State& state) {
    run(state, [](Planes& p) {
        cv::Mat to = p.dst.mat(CV_8UC1);
        cv::Canny(p.src.mat(CV_8UC1), to, 10, 30);
    });
}
SMOOTH(meanOpenCV);
SMOOTH(gaussOpenCV)->Arg(3)->Arg(5)->Arg(7);
SMOOTH(cannyOpenCV);
#endif

}  // namespace tov::bench
