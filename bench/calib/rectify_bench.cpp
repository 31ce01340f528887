/*
 * Times the building of rectification maps for both views of a pair, with the lenses described in
 * three ways, and OpenCV's initUndistortRectifyMap for comparison. Calibration, options and output
 * images are made once; the loop only fills the same maps again.
 */
#include "calib/api.h"

#include "images.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#endif

namespace tov::bench {

// The benchmark's argument. With `polynomial` neither condition below holds, and the options stay
// as they were built.
enum Lens { polynomial, tables, both };

/// Both maps of a 12-megapixel pair at the working size.
static void rectifyMaps(benchmark::State& state) {
    Image<float> x1(kWorkWidth, kWorkHeight), y1(kWorkWidth, kWorkHeight), x2(kWorkWidth, kWorkHeight),
        y2(kWorkWidth, kWorkHeight);
    const _tagRecCalibParam record{{3000, 3000, 2010,  1490,   0,     0.03f, -0.02f, 0.01f, 0,
                                    0,    2900, 2900,  1990,   1505,  0,     -0.02f, 0.01f, 0,
                                    0,    0,    0.01f, -0.01f, 0.02f, 0,     0,      0,     -20}};
    const float table[11] = {0, 0, 0.1f, 0.2f, 0.3f, 0.5f, 0.7f, 0.9f, 1.1f, 1.3f, 1.5f};
    RectifyOptions o{RectifyOptions::Mode::mainStays,
                     {{kFullWidth, kFullHeight}, {kFullWidth, kFullHeight}},
                     {{kWorkWidth, kWorkHeight}, {kWorkWidth, kWorkHeight}}};
    if (state.range(0) == tables) o.useTables(true, table, table);
    if (state.range(0) == both) o.correctByTables(table, table);
    _tagRecParameters found;
    for (auto _ : state) {
        buildMaps(o, x1.plane().data, y1.plane().data, x2.plane().data, y2.plane().data, record.v, &found);
    }
}
BENCHMARK(rectifyMaps)->Arg(polynomial)->Arg(tables)->Arg(both)->UseRealTime()->Unit(benchmark::kMillisecond);

#ifdef TOV_HAVE_OPENCV
static void rectifyMapsOpenCV(benchmark::State& state) {
    cv::setNumThreads(kThreads);
    // `small` is `camera` at a quarter of its scale: 3000 / 4 = 750, and 2010 / 4 = 502.5, cut to
    // 502.
    const cv::Matx33d camera(3000, 0, 2010, 0, 3000, 1490, 0, 0, 1), small(750, 0, 502, 0, 750, 372, 0, 0, 1);
    // OpenCV puts the two tangential terms before the third radial one, so 0.01 comes after the
    // zeros.
    const cv::Vec<double, 5> distortion(0.03, -0.02, 0, 0, 0.01);
    const cv::Matx33d turn(1, -0.02, 0.01, 0.02, 1, 0.01, -0.01, -0.01, 1);
    cv::Mat x, y;
    for (auto _ : state) {
        // A call makes the maps of one view; buildMaps fills those of two.
        for (int i = 0; i < 2; ++i) {
            cv::initUndistortRectifyMap(camera, distortion, turn, small, {kWorkWidth, kWorkHeight}, CV_32FC1,
                                        x, y);
        }
    }
}
BENCHMARK(rectifyMapsOpenCV)->UseRealTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace tov::bench
