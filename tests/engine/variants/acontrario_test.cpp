/*
 * Fundamental matrices are fitted to point matches of which a known third is wrong. Both fitters
 * have to find the threshold themselves, keep nearly all of the good matches, and give the same
 * answer when run again. A separate test checks the solver for seven matches: its matrices must be
 * singular and fit their sample. Matches are scaled to a frame of area one, which the distances in
 * the rules refer to.
 */
#include "engine/variants/acontrario.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/selfcalib/pictures.h"
#include "support/fail.h"

namespace tov {
namespace {

/// Of 200 matches between turned cameras, every third is wrong. Lengths are parts of the frame's.
std::vector<PointMatch> partlyWrong() {
    std::vector<PointMatch> matches = test::pointsSeenBy(test::turned(0.5, 2, 1), 1, 200);
    // The fixed seed gives the same matches on each run, which the limits in the tests rely on.
    std::mt19937 random(11);
    for (size_t i = 0; i < matches.size(); ++i) {
        PointMatch& m = matches[i];
        // The second point moves up or down by 20 to 219 pixels, at least 20 / 866 = 0.023 in the
        // scaled frame. The change must come before the scaling, as it is in pixels.
        if (i % 3 == 0) m.y2 += static_cast<float>(20 + random() % 200) * (i % 2 ? 1.f : -1.f);
        // The middle (500, 375) goes to the origin, and 866 is the root of 1000 * 750, so a frame
        // of that size gets an area of about 1.
        m = {(m.x1 - 500) / 866, (m.y1 - 375) / 866, (m.x2 - 500) / 866, (m.y2 - 375) / 866};
    }
    return matches;
}

// A line crosses a band of twice the distance on a frame of about 1 x 1.
constexpr ContrarioRule kRule{
    .samples = 300, .logAlpha0 = 0.35f, .mostDistance = 0.05f, .leastDistance = 1e-5f};

TEST(Contrario, FindsTheThresholdByItself) {
    const std::vector<PointMatch> matches = partlyWrong();
    // The first one looks for as many matches as possible within the largest distance.
    const ContrarioRule narrow{.logAlpha0 = 0.35f, .mostDistance = 0.01f, .leastDistance = 1e-5f};
    const struct {
        decltype(&acRansacFit) fitter;
        ContrarioRule rule;
    } cases[] = {{acRansacFit, narrow}, {acRansacFitSevenPoint, kRule}};
    for (const auto& [fitter, rule] : cases) {
        // Room for all matches, since the number of inliers is not known before; the first
        // inlierCount entries are the valid ones.
        std::vector<int> inliers(200);
        ContrarioFit fit;
        ASSERT_EQ(fitter(matches.data(), 200, rule, inliers.data(), fit), Status::ok);
        // Indices 0, 3, 6 up to 198 are wrong, 67 in all, which leaves 133 good ones to find.
        EXPECT_GE(fit.inlierCount, 120);
        EXPECT_LT(fit.threshold, 0.01f);
        const auto wrong = std::count_if(inliers.begin(), inliers.begin() + fit.inlierCount,
                                         [](int i) { return i % 3 == 0; });
        EXPECT_LE(wrong, 0.05 * fit.inlierCount);
        std::vector<int> again(200);
        ContrarioFit same;
        ASSERT_EQ(fitter(matches.data(), 200, rule, again.data(), same), Status::ok);
        EXPECT_EQ(same.fundamental, fit.fundamental);
        EXPECT_EQ(again, inliers);
        // Inside the lambda, fit is the fitter and not the result of that name outside; the
        // results go to again and same, which were compared before.
        test::failEachAllocation(
            [&, fit = fitter, &rule = rule] { return fit(matches.data(), 200, rule, again.data(), same); });
    }
    std::vector<int> inliers(9);
    ContrarioFit fit;
    // As many matches as one sample needs are refused, 8 here and 7 below: none would be left to
    // judge the geometry by.
    EXPECT_EQ(acRansacFit(matches.data(), 8, kRule, inliers.data(), fit), Status::outOfRange);
    EXPECT_EQ(acRansacFitSevenPoint(matches.data(), 7, kRule, inliers.data(), fit), Status::outOfRange);
}

TEST(Contrario, SevenMatchesLeaveFewGeometries) {
    const std::vector<PointMatch> matches = partlyWrong();
    int odd = 0;
    for (int first = 0; first < 100; ++first) {
        // The largest index is 99 + 99 = 198, so all samples stay within the 200 matches. Wrong
        // matches may be among them, as seven always have an exact solution.
        const int sample[7] = {first, first + 5, first + 20, first + 33, first + 48, first + 71, first + 99};
        Mat3 models[3];
        const int count = sevenPointFundamental(matches.data(), sample, models);
        // Seven matches leave a family of matrices with one free parameter, and a determinant of
        // zero is a cubic equation in it. That has one or three real roots, hence room for three
        // models.
        ASSERT_TRUE(count == 1 || count == 3);
        odd += count == 3;
        for (int k = 0; k < count; ++k) {
            const Mat3& f = models[k];
            const double determinant =
                dot({f.m[0], f.m[1], f.m[2]}, cross({f.m[3], f.m[4], f.m[5]}, {f.m[6], f.m[7], f.m[8]}));
            double size = 0;
            for (const double v : f.m) size += v * v;
            // A matrix is known up to a factor. The determinant grows with its cube and size with
            // its square, so dividing by size to the power of 1.5 makes the limit independent of
            // scale.
            EXPECT_NEAR(determinant / std::pow(size, 1.5), 0, 1e-9);
            for (const int i : sample) {
                const PointMatch& m = matches[static_cast<size_t>(i)];
                // The second point must lie on the line that the matrix gives for the first one.
                // The value grows linearly with the matrix, so the root of size is the divisor
                // here.
                EXPECT_NEAR(dot(f * Vec3{m.x1, m.y1, 1}, {m.x2, m.y2, 1}) / std::sqrt(size), 0, 1e-6);
            }
        }
    }
    // Both numbers of roots must turn up among the 100 samples, or one branch of the solver would
    // go untested.
    EXPECT_TRUE(odd > 5 && odd < 95) << odd;
}

}  // namespace
}  // namespace tov
