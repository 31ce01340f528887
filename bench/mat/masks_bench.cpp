/*
 * Times the operations on masks and weights, such as thresholds, maximum, subtraction and
 * blending, on the pool at two sizes. Each entry is a small lambda over one set of four random
 * planes, which run() builds before the loop and every iteration uses again. OpenCV's nearest
 * functions follow, on the same planes.
 */
#include "mat/masks.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {
namespace {

struct Maps {
    // Scale 1 gives 1000 by 750 and scale 4 gives 4000 by 3000. Different seeds keep the planes
    // from being equal.
    explicit Maps(int64_t scale)
        : width(scale * kWorkWidth),
          height(scale * kWorkHeight),
          a(width, height),
          b(width, height, 2),
          c(width, height, 3),
          w(width, height, 4) {}
    // Has to stay above the images: members are initialised in the order of their declaration, and
    // the images read these sizes.
    int width, height;
    Image<uint8_t> a, b, c, w;
};

using Operation = void (*)(Maps&);

void run(benchmark::State& state, Operation op) {
    Maps maps(state.range(0));
    for (auto _ : state) op(maps);
}

}  // namespace

// Both sizes that masks have: the depth map's and the full frame's.
#define MAPS(name, op) \
    BENCHMARK_CAPTURE(run, name, op)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMicrosecond)

MAPS(below, [](Maps& m) { maskBelowThreshold(pool(), m.a, m.c, 100); });
MAPS(difference, [](Maps& m) { absThreshold(pool(), m.a, m.b, m.c, 10); });
MAPS(and, [](Maps& m) { maskAnd(pool(), m.a, m.b, m.c); });
MAPS(maximum, [](Maps& m) { maxInPlace8(pool(), m.c, m.b); });
MAPS(subtract, [](Maps& m) { subtractClampU8(pool(), m.a, m.b, m.c); });
MAPS(blend, [](Maps& m) { alphaBlendByMask(pool(), m.a, m.b, m.c, m.w); });
MAPS(blend7Bit, [](Maps& m) { alphaBlend7Bit(pool(), m.a, m.b, m.c, m.w); });
MAPS(blendChroma, [](Maps& m) {
    // Planes of a quarter as many pairs, as the weight has a value for every luma pixel.
    const auto half = [](Image<uint8_t>& i) {
        // At scale 1 the upper 375 rows of 1000 bytes serve as 500 pairs each, against a weight of
        // 1000 by 750.
        return i.plane().rows(0, i.plane().height / 2).as<ChromaPair>();
    };
    alphaBlendChroma(pool(), half(m.a), half(m.b), half(m.c), m.w);
});

#ifdef TOV_HAVE_OPENCV
MAPS(belowOpenCV, [](Maps& m) {
    cv::Mat c = m.c.mat(CV_8UC1);
    // OpenCV keeps what is above the limit apart from the rest, so 99 with the inverted mode marks
    // values below 100, as in the benchmark above.
    cv::threshold(m.a.mat(CV_8UC1), c, 99, 255, cv::THRESH_BINARY_INV);
});
MAPS(andOpenCV, [](Maps& m) {
    cv::Mat c = m.c.mat(CV_8UC1);
    cv::bitwise_and(m.a.mat(CV_8UC1), m.b.mat(CV_8UC1), c);
});
MAPS(maximumOpenCV, [](Maps& m) {
    cv::Mat c = m.c.mat(CV_8UC1);
    // Works in place: after the first pass c already holds the maximum, and later passes write the
    // same values again.
    cv::max(c, m.b.mat(CV_8UC1), c);
});
MAPS(subtractOpenCV, [](Maps& m) {
    cv::Mat c = m.c.mat(CV_8UC1);
    cv::subtract(m.a.mat(CV_8UC1), m.b.mat(CV_8UC1), c);
});
/// The nearest thing there is: one weight for all pixels.
MAPS(blendOpenCV, [](Maps& m) {
    // The header shares the plane's memory and already has the result's size and type, so nothing
    // is allocated in the loop.
    cv::Mat c = m.c.mat(CV_8UC1);
    cv::addWeighted(m.a.mat(CV_8UC1), 0.3, m.b.mat(CV_8UC1), 0.7, 0, c);
});
#endif

}  // namespace tov::bench
