/*
 * Checks the fit of two homographies that bring matches onto equal rows. The lower layers come
 * first: derivatives of the camera model and the normal equations are compared with numeric
 * differences, because a wrong sign there would only make the fit slow or inexact. Then the full,
 * scaled and bounded fits run on matches computed from known turns and zooms. Success is measured
 * on the corrected rows and not on the parameters.
 */
#include "engine/selfcalib/rectify_fit.h"

#include <gtest/gtest.h>

#include <numbers>

#include "engine/selfcalib/fit_problem.h"
#include "pictures.h"
#include "support/fail.h"

namespace tov {
namespace {

constexpr MatSize kFrame{1000, 750};

// Divides by the third component, so that the result is in pixels again.
Vec3 mapped(const Mat3& h, double x, double y) {
    const Vec3 v = h * Vec3{x, y, 1};
    return {v[0] / v[2], v[1] / v[2], 1};
}

/// How far apart the corrected rows of a match are, as a root mean square.
double rowsApart(const std::vector<PointMatch>& matches, const RectifyingPair& pair) {
    // Columns are left out, since they differ with the depth of a point even after a perfect
    // correction.
    double sum = 0;
    for (const PointMatch& m : matches)
        sum += std::pow(mapped(pair.main, m.x1, m.y1)[1] - mapped(pair.aux, m.x2, m.y2)[1], 2);
    return std::sqrt(sum / static_cast<double>(matches.size()));
}

TEST(RectifyFit, DerivativesAreThoseOfTheGeometry) {
    const StereoModel model(kFrame);
    // None of the values is 0, so no term of a derivative drops out unnoticed.
    const StereoModel::Parameters p = {0.03, -0.02, 0.04, 0.05, -0.01, -0.7, -0.72, 1.02, 0.97};
    for (int k = 0; k < StereoModel::parameterCount; ++k) {
        StereoModel::Parameters more = p, less = p;
        more[static_cast<size_t>(k)] += 1e-5;
        less[static_cast<size_t>(k)] -= 1e-5;
        const Mat3 high = model.fundamental(more), low = model.fundamental(less), d = model.derivative(p, k);
        double largest = 0;
        for (const double v : d.m) largest = std::max(largest, std::fabs(v));
        // Without this a derivative of zeros would make the tolerance below 0 and could pass.
        EXPECT_GT(largest, 0);
        for (size_t i = 0; i < 9; ++i)
            EXPECT_NEAR(d.m[i], (high.m[i] - low.m[i]) / 2e-5, 1e-6 * largest) << k << ", " << i;
    }
}

TEST(RectifyFit, StepsLeadDownTheError) {
    const std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(0.5, 0.3, -0.4), 1.01, 200);
    for (const bool shared : {false, true}) {
        FitProblem problem(matches.data(), 200, kFrame, 800, shared);
        // Moves the first five parameters away from where the fit starts, to -0.02, -0.01, 0, 0.01
        // and 0.02, so that the slopes are tested in a general place.
        for (size_t k = 0; k < 5; ++k) problem.now[k] = 0.01 * static_cast<double>(k) - 0.02;
        const NormalEquations equations = linearise(problem);
        ASSERT_EQ(equations.size, problem.size());
        for (size_t k = 0; k < static_cast<size_t>(equations.size); ++k) {
            StereoModel::Parameters more = problem.now, less = problem.now;
            more[k] += 1e-6;
            less[k] -= 1e-6;
            const double slope = (problem.error(more) - problem.error(less)) / 2e-6;
            // `down` holds minus half the gradient of the error, hence the factor -2. The fixed
            // part of the tolerance is for slopes close to 0.
            EXPECT_NEAR(-2 * equations.down[k], slope, 1e-4 * std::fabs(slope) + 1e-2) << shared << ", " << k;
        }
    }
}

TEST(RectifyFit, BringsMatchesOntoEqualRows) {
    // The matches are made with a focal length of 800. The last two cases guess 500 and 1000, and
    // the rows must still meet.
    const struct {
        double x, y, z, zoom, guess;
    } cases[] = {{0.5, 0, 0, 1, 800},  {0, -0.5, 0, 1, 800},       {0, 0, 0.5, 1, 800},
                 {0, 0, 0, 0.99, 800}, {0.5, 0.5, 0.5, 1.01, 800}, {-0.4, 0.5, -0.3, 0.98, 800},
                 {0, 0, 3, 1.1, 500},  {1, -1, 1, 0.95, 1000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.x << ", " << c.y << ", " << c.z << ", " << c.zoom);
        const std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(c.x, c.y, c.z), c.zoom, 300);
        RectifyingFit fit;
        // A reference, so it shows what the fit writes later.
        const RectifyingPair& pair = fit.homographies;
        ASSERT_EQ(fitRectificationFull(matches.data(), 300, kFrame, c.guess, fit), Status::ok);
        EXPECT_LT(rowsApart(matches, pair), 0.2);
        const Vec3 middle = mapped(pair.main, 500, 375);
        EXPECT_NEAR(middle[0], 500, 1e-6);
        EXPECT_NEAR(middle[1], 375, 1e-6);
        // For the second picture just the column of the centre is fixed; its row may move to meet
        // the first picture.
        EXPECT_NEAR(mapped(pair.aux, 500, 375)[0], 500, 1e-6);
    }
}

TEST(RectifyFit, LeavesAlignedCamerasAlone) {
    const std::vector<PointMatch> matches = test::pointsSeenBy({}, 1, 100);
    RectifyingFit fit;
    const RectifyingPair& pair = fit.homographies;
    ASSERT_EQ(fitRectificationFull(matches.data(), 100, kFrame, 800, fit), Status::ok);
    EXPECT_FALSE(pair.corrects());
}

TEST(RectifyFit, RefusesWhatNoCamerasCouldSee) {
    std::vector<PointMatch> matches = test::pointsSeenBy({}, 1, 100);
    // Neighbours in the list are moved 20 rows in opposite directions, which no turn or zoom
    // explains. That is outOfRange, while an empty list or a focal length of 0 is invalid. After
    // all three refusals the pair must still correct nothing.
    for (size_t i = 0; i < matches.size(); ++i) matches[i].y2 += i % 2 ? 20 : -20;
    RectifyingFit fit;
    const RectifyingPair& pair = fit.homographies;
    EXPECT_EQ(fitRectificationFull(matches.data(), 100, kFrame, 800, fit), Status::outOfRange);
    EXPECT_EQ(fitRectificationFull(matches.data(), 0, kFrame, 800, fit), Status::invalid);
    EXPECT_EQ(fitRectificationFull(matches.data(), 100, kFrame, 0, fit), Status::invalid);
    EXPECT_FALSE(pair.corrects());
}

TEST(RectifyFit, UncalibratedPicturesMayDifferInSize) {
    const struct {
        double x, y, z, zoom, lower, guess;
    } cases[] = {{0, 0, 0, 1, 0, 800},
                 {0.5, 0.3, 0.5, 1.03, 0, 800},
                 {0, 0, 0.3, 0.96, 12, 800},
                 {-0.4, 0.5, 0, 1.06, -9, 650},
                 {0.2, 0, -1, 0.93, 5, 1000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(c.x, c.y, c.z), c.zoom, 300);
        // Moves the whole second picture down or up, as if its centre were not where the frame's
        // is.
        for (PointMatch& m : matches) m.y2 += static_cast<float>(c.lower);
        RectifyingFit fit;
        ASSERT_EQ(fitRectificationScaled(matches.data(), 300, kFrame, c.guess, fit), Status::ok);
        EXPECT_LT(rowsApart(matches, fit.homographies), 0.5);
        EXPECT_LT(fit.rmsAfter, 0.4);
    }
    // Without matches 15 to 31 rows apart nothing tells the sizes apart.
    std::vector<PointMatch> row = test::pointsSeenBy({}, 1, 300);
    std::erase_if(row, [](const PointMatch& m) { return m.y1 > 100 && m.y1 < 700; });
    RectifyingFit fit;
    // All matches now lie on row 50 or 720, so two of them are either 0 or 670 rows apart. The
    // scale must then stay near 1 instead of drifting off.
    for (PointMatch& m : row) m.y1 = m.y2 = m.y1 < 400 ? 50.f : 720.f;
    ASSERT_EQ(fitRectificationScaled(row.data(), static_cast<int>(row.size()), kFrame, 800, fit), Status::ok);
    EXPECT_LT(rowsApart(row, fit.homographies), 0.2);
    EXPECT_NEAR(fit.homographies.aux(0, 0), 1, 0.01);
    test::failEachAllocation([&] { return fitRectificationScaled(row.data(), 9, kFrame, 800, fit); });
}

TEST(RectifyFit, AnglesStayInTheirBox) {
    const std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(1.5, 0, 1), 1, 300);
    const auto radians = [](double degrees) { return degrees * std::numbers::pi / 180; };
    FitProblem free(matches.data(), 300, kFrame, 800);
    const FitResidual best = lmFitFull(free);
    // Makes sure that the free fit goes beyond 1 degree, so that the boxes of 0.2 and 0.6 degrees
    // really hold it back.
    EXPECT_GT(std::fabs(free.now[StereoModel::auxAboutX]), radians(1));
    double before = best.before;
    for (const double bound : {0.2, 0.6, 5.0}) {
        // Every box starts from a new problem, so no result helps the next one.
        FitProblem boxed(matches.data(), 300, kFrame, 800);
        const FitResidual residual = lmFitFullBounded(boxed, radians(bound));
        for (size_t i = 0; i < 5; ++i) EXPECT_LE(std::fabs(boxed.now[i]), radians(bound) + 1e-12) << bound;
        EXPECT_LT(residual.after, 0.9 * before) << "a larger box allows more";
        before = residual.after;
    }
    // 5 degrees are wide enough for the free solution, so both fits must end with nearly the same
    // error.
    EXPECT_NEAR(before, best.after, 0.05);
}

TEST(RectifyFit, WeakParametersAreLeftOut) {
    NormalEquations e{};
    e.size = 4;
    for (size_t i = 0; i < 4; ++i) {
        e.kept[i] = static_cast<int>(i);
        e.down[i] = static_cast<double>(i);
        // Each entry names its own row and column, which shows where it goes when others are
        // removed.
        for (size_t j = 0; j < 4; ++j) e.matrix[i][j] = static_cast<double>(10 * i + j);
    }
    e.matrix[0][0] = 2e10;  // 11 is too little beside that
    pruneWeakParameters(e);
    // 11 / 2e10 is 5.5e-10 and goes, 22 / 2e10 is 1.1e-9 and stays. Row and column 1 close up
    // together with `kept` and `down`, so the old entry 23 moves to [1][2].
    ASSERT_EQ(e.size, 3);
    EXPECT_EQ(e.kept[1], 2);
    EXPECT_EQ(e.matrix[1][2], 23);
    EXPECT_EQ(e.down[2], 3);
}

}  // namespace
}  // namespace tov
