#include "engine/selfcalib/rectify_fit.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/stereo_model.h"
#include "pictures.h"

namespace tov {
namespace {

constexpr MatSize kFrame{1000, 750};

Vec3 mapped(const Mat3& h, double x, double y) {
    const Vec3 v = h * Vec3{x, y, 1};
    return {v[0] / v[2], v[1] / v[2], 1};
}

/// How far apart the corrected rows of a match are, as a root mean square.
double rowsApart(const std::vector<PointMatch>& matches, const RectifyingPair& pair) {
    double sum = 0;
    for (const PointMatch& m : matches)
        sum += std::pow(mapped(pair.main, m.x1, m.y1)[1] - mapped(pair.aux, m.x2, m.y2)[1], 2);
    return std::sqrt(sum / static_cast<double>(matches.size()));
}

TEST(RectifyFit, DerivativesAreThoseOfTheGeometry) {
    const StereoModel model(kFrame);
    const StereoModel::Parameters p = {0.03, -0.02, 0.04, 0.05, -0.01, -0.7, -0.72, 1.02, 0.97};
    for (int k = 0; k < StereoModel::parameterCount; ++k) {
        StereoModel::Parameters more = p, less = p;
        more[static_cast<size_t>(k)] += 1e-5;
        less[static_cast<size_t>(k)] -= 1e-5;
        const Mat3 high = model.fundamental(more), low = model.fundamental(less), d = model.derivative(p, k);
        double largest = 0;
        for (const double v : d.m) largest = std::max(largest, std::fabs(v));
        EXPECT_GT(largest, 0);
        for (size_t i = 0; i < 9; ++i)
            EXPECT_NEAR(d.m[i], (high.m[i] - low.m[i]) / 2e-5, 1e-6 * largest) << k << ", " << i;
    }
}

TEST(RectifyFit, BringsMatchesOntoEqualRows) {
    const struct {
        double x, y, z, zoom, guess;
    } cases[] = {{0.5, 0, 0, 1, 800},  {0, -0.5, 0, 1, 800},       {0, 0, 0.5, 1, 800},
                 {0, 0, 0, 0.99, 800}, {0.5, 0.5, 0.5, 1.01, 800}, {-0.4, 0.5, -0.3, 0.98, 800},
                 {0, 0, 3, 1.1, 500},  {1, -1, 1, 0.95, 1000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.x << ", " << c.y << ", " << c.z << ", " << c.zoom);
        const std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(c.x, c.y, c.z), c.zoom, 300);
        RectifyingPair pair;
        ASSERT_EQ(estimateRectifyingHomographies(matches.data(), 300, kFrame, c.guess, pair), Status::ok);
        EXPECT_LT(rowsApart(matches, pair), 0.2);
        const Vec3 middle = mapped(pair.main, 500, 375);
        EXPECT_NEAR(middle[0], 500, 1e-6);
        EXPECT_NEAR(middle[1], 375, 1e-6);
        EXPECT_NEAR(mapped(pair.aux, 500, 375)[0], 500, 1e-6);
    }
}

TEST(RectifyFit, LeavesAlignedCamerasAlone) {
    const std::vector<PointMatch> matches = test::pointsSeenBy({}, 1, 100);
    RectifyingPair pair;
    ASSERT_EQ(estimateRectifyingHomographies(matches.data(), 100, kFrame, 800, pair), Status::ok);
    EXPECT_FALSE(pair.corrects());
}

TEST(RectifyFit, RefusesWhatNoCamerasCouldSee) {
    std::vector<PointMatch> matches = test::pointsSeenBy({}, 1, 100);
    for (size_t i = 0; i < matches.size(); ++i) matches[i].y2 += i % 2 ? 20 : -20;
    RectifyingPair pair;
    EXPECT_EQ(estimateRectifyingHomographies(matches.data(), 100, kFrame, 800, pair), Status::outOfRange);
    EXPECT_EQ(estimateRectifyingHomographies(matches.data(), 0, kFrame, 800, pair), Status::invalid);
    EXPECT_EQ(estimateRectifyingHomographies(matches.data(), 100, kFrame, 0, pair), Status::invalid);
    EXPECT_FALSE(pair.corrects());
}

}  // namespace
}  // namespace tov
