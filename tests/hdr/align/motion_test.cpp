/*
 * Checks the fits that find one motion among partly wrong matches, and the warp that applies such
 * a motion to a picture. Matches are made from a known model and some are then spoiled; a fit is
 * judged by how far its model strays from the true one over the frame, and by its status where it
 * must refuse. The exported fits take separate coordinate arrays, so Lists and Fitted carry
 * matches in and models out. The warp tests use pictures whose values tell their own coordinates.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "hdr/align/fit_motion.h"
#include "hdr/align/warp.h"
#include "support/pools.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {
namespace {

constexpr int kWidth = 500, kHeight = 374;

/// Points all over the frame, moved by `model`; the first `wrong` of them go anywhere.
std::vector<FrameMatch> matchesOf(const Perspective& model, int count, int wrong) {
    // The fixed seed gives the same points in each call, as long as no wrong ones are asked for:
    // each of those draws one number more and shifts the rest.
    std::mt19937 random(3);
    std::vector<FrameMatch> all;
    for (int i = 0; i < count; ++i) {
        const float x = static_cast<float>(random() % kWidth), y = static_cast<float>(random() % kHeight);
        const Perspective::Place at = model(x, y);
        all.push_back({x, y, static_cast<float>(at.x), static_cast<float>(at.y)});
        // Wrong matches are off by 5 to 94 pixels, in x only.
        if (i < wrong) all.back().toX += static_cast<float>(5 + random() % 90);
    }
    return all;
}

TEST(HdrMotion, IsFoundAmongWrongMatches) {
    const Perspective hand{1.01, -0.02, 0.021, 0.99, 5, -3, 1e-5, -2e-5};
    const struct {
        const char* what;
        Perspective model;
        int count, wrong;
        // The limits lie between neighbouring cases: seven matches are enough and six are not,
        // half may be wrong, but 18 right ones of 60 are too few. The last two models fit their
        // matches perfectly and are refused because the camera would have zoomed by a tenth or
        // turned by five degrees.
        bool found;
    } cases[] = {{"all right", hand, 60, 0, true},
                 {"half wrong", hand, 100, 50, true},
                 {"too few agree", hand, 60, 42, false},
                 {"seven", hand, 7, 0, true},
                 {"six", hand, 6, 0, false},
                 {"four", hand, 4, 0, false},
                 {"another distance", {1.1, 0, 0, 1.1}, 60, 0, false},
                 {"five degrees", {0.996, -0.087, 0.087, 0.996}, 60, 0, false}};
    for (const auto& c : cases) {
        const auto fitted = KME_RansacPerspective(matchesOf(c.model, c.count, c.wrong), kWidth, kHeight);
        ASSERT_EQ(fitted.has_value(), c.found) << c.what;
        if (!fitted) continue;
        // These are fresh matches without wrong ones, so the model is held against the truth and
        // not against what it was fitted to.
        for (const FrameMatch& m : matchesOf(c.model, 50, 0)) {
            const Perspective::Place at = (*fitted)(m.x, m.y);
            EXPECT_NEAR(at.x, m.toX, 0.01) << c.what;
            EXPECT_NEAR(at.y, m.toY, 0.01) << c.what;
        }
    }
    std::vector<FrameMatch> line;
    // Points on one line leave a perspective open across that line, however well they agree.
    for (int i = 0; i < 60; ++i) line.push_back({8.0f * i, 6.0f * i, 8.0f * i, 6.0f * i});
    EXPECT_FALSE(KME_RansacPerspective(line, kWidth, kHeight)) << "on a line";
}

/// Matches as the exported fits take them.
struct Lists {
    std::vector<float> x1, y1, x2, y2;

    explicit Lists(const std::vector<FrameMatch>& matches) {
        for (const FrameMatch& m : matches) {
            x1.push_back(m.x);
            y1.push_back(m.y);
            x2.push_back(m.toX);
            y2.push_back(m.toY);
        }
    }
    int count() const { return static_cast<int>(x1.size()); }
};

// Runs the fit once while it is constructed and keeps only the results, so a temporary Lists is
// enough.
struct Fitted {
    int status;
    double linear[4], shift[2], projective[2];

    Perspective model() const { return Perspective::from(linear, shift, projective); }
    explicit Fitted(const Lists& l) {
        status = KME_RansacPerspectiveH(nullptr, kWidth, kHeight, l.x1.data(), l.y1.data(), l.x2.data(),
                                        l.y2.data(), l.count(), linear, shift, projective);
    }
};

/// The farthest that two models are apart anywhere in the frame.
template <class A, class B>
double apart(const A& a, const B& b) {
    double most = 0;
    // The steps are 93 rows and 100 columns, which gives 5 x 6 places including the frame's left,
    // right and upper edges. The result is the largest difference along one axis.
    for (int y = 0; y <= kHeight; y += kHeight / 4) {
        for (int x = 0; x <= kWidth; x += kWidth / 5) {
            const auto p = a(x, y), q = b(x, y);
            most = std::max({most, std::fabs(p.x - q.x), std::fabs(p.y - q.y)});
        }
    }
    return most;
}

TEST(HdrMotion, ExportedFitLeavesAModelInAnyCase) {
    const Perspective hand{1.01, -0.02, 0.021, 0.99, 5, -3, 1e-5, -2e-5};
    const Fitted fitted(Lists(matchesOf(hand, 300, 120))), again(Lists(matchesOf(hand, 300, 120)));
    EXPECT_EQ(fitted.status, 0);
    EXPECT_LT(apart(fitted.model(), hand), 0.1);
    // The search must be repeatable: equal input gives exactly the same model.
    EXPECT_EQ(apart(fitted.model(), again.model()), 0);

    // Three matches are too few for a perspective, but their moves (1, 2), (3, 2) and (2, 2) still
    // leave a shift of (2, 2).
    const Fitted three(Lists({{0, 0, 1, 2}, {9, 5, 12, 7}, {40, 3, 42, 5}}));
    EXPECT_EQ(three.status, -2);
    EXPECT_EQ(apart(three.model(), Perspective{.tx = 2, .ty = 2}), 0);
    const Fitted zoomed(Lists(matchesOf({1.1, 0, 0, 1.1}, 60, 0)));
    // Matches that agree on a motion beyond the limits give -1, and those that do not agree give
    // -2. Either way the model left behind moves nothing.
    EXPECT_EQ(zoomed.status, -1);
    EXPECT_EQ(apart(zoomed.model(), Perspective{}), 0);
    const Fitted torn(Lists(matchesOf(hand, 60, 40)));
    EXPECT_EQ(torn.status, -2);
    EXPECT_EQ(apart(torn.model(), Perspective{}), 0);
}

TEST(HdrMotion, FitsAffineMaps) {
    const Perspective zoom{1.2, -0.1, 0.15, 1.1, 20, -9};
    const struct {
        const char* what;
        // Status 2 means too few matches to begin with, and 3 that fewer than needed agree: seven
        // perfect ones do not suffice, eight do. A zoom of 1.2 is accepted, as this fit has no
        // limits for a hand.
        int count, wrong, status;
    } cases[] = {{"none", 0, 0, 2},  {"two", 2, 0, 2},           {"four", 4, 0, 3},       {"seven", 7, 0, 3},
                 {"eight", 8, 0, 0}, {"40 % wrong", 100, 40, 0}, {"all wrong", 30, 30, 3}};
    for (const auto& c : cases) {
        const Lists l(matchesOf(zoom, c.count, c.wrong));
        double linear[4], shift[2];
        // Zeros for the projective part let an affine result be compared as a Perspective.
        const double none[2]{};
        EXPECT_EQ(KME_RansacAffineH(nullptr, kWidth, kHeight, l.x1.data(), l.y1.data(), l.x2.data(),
                                    l.y2.data(), l.count(), linear, shift),
                  c.status)
            << c.what;
        if (c.status == 0) {
            EXPECT_LT(apart(Perspective::from(linear, shift, none), zoom), 0.1) << c.what;
        }
    }
}

TEST(HdrMotion, FitsTurnsWithTiltAndScale) {
    const double g = 1e-4, h = -2e-4, k = 0.9, s = 0.3, tx = 7, ty = -12;
    const auto truth = [&](double x, double y) {
        // The scale sits in the divisor, so k = 0.9 enlarges by 1 / 0.9. Over the frame w stays
        // between about 0.82 and 0.95 and never nears zero.
        const double w = g * x + h * y + k;
        return Perspective::Place{(x - s * y + tx) / w, (s * x + y + ty) / w};
    };
    std::vector<FrameMatch> matches = matchesOf({}, 100, 0);
    for (size_t i = 0; i < matches.size(); ++i) {
        const Perspective::Place at = truth(matches[i].x, matches[i].y);
        // Two in five are wrong, by 9 to 105 pixels. Only the starting points of the list made
        // above are kept.
        matches[i].toX = static_cast<float>(at.x) + (i % 5 < 2 ? static_cast<float>(9 + i) : 0);
        matches[i].toY = static_cast<float>(at.y);
    }
    double model[4], shift[2], projective[2];
    const auto fit = [&](const Lists& l) {
        return KME_RansacSimilarPerspectiveH(nullptr, kWidth, kHeight, l.x1.data(), l.y1.data(), l.x2.data(),
                                             l.y2.data(), l.count(), model, shift, projective);
    };
    ASSERT_EQ(fit(Lists(matches)), 0);
    const auto fitted = [&](double x, double y) {
        // The four numbers are no 2 x 2 matrix: index 2 holds the divisor's constant and index 3
        // the turn.
        const double w = projective[0] * x + projective[1] * y + model[2];
        return Perspective::Place{(x - model[3] * y + shift[0]) / w, (model[3] * x + y + shift[1]) / w};
    };
    EXPECT_LT(apart(fitted, truth), 0.1);
    EXPECT_EQ(fit(Lists(matchesOf({}, 3, 0))), -2);
    EXPECT_EQ(fit(Lists(std::vector<FrameMatch>{})), -2);
}

TEST(HdrMotion, FindsWhatThreeViewsAgreeOn) {
    std::mt19937 random(5);
    const auto any = [&](int most) { return static_cast<float>(random() % static_cast<unsigned>(most)); };
    std::vector<float> at[6];
    for (int i = 0; i < 128; ++i) {
        const float x = any(600), y = any(400), z = any(300);
        // Three pairs of coordinates show one point in space from three sides. All six are linear
        // in x, y and z, so they depend on each other, and a point that breaks this is wrong.
        const float views[] = {
            x, y, x + 0.2f * z, y - 0.1f * z, 0.9f * x - 0.3f * z, y + 0.1f * x + 0.2f * z};
        for (size_t k = 0; k < 6; ++k) at[k].push_back(views[k]);
    }
    // Every fourth point is spoiled in the last coordinate alone, which no two of the views
    // without the third could show.
    for (size_t i = 0; i < 128; i += 4) at[5][i] += 30;
    std::vector<uint8_t> mask(129, 9);
    const auto fit = [&](int n) {
        return KME_RansacAffine3D(at[0].data(), at[1].data(), at[2].data(), at[3].data(), at[4].data(),
                                  at[5].data(), n, mask.data());
    };
    EXPECT_EQ(fit(128), 0);
    for (size_t i = 0; i < 128; ++i) EXPECT_EQ(mask[i], i % 4 ? 1 : 0) << i;
    EXPECT_EQ(fit(3), TOV_INVALID);
    // The refused call clears the three entries it was given and leaves the fourth, which still
    // holds the 1 of the fit before.
    EXPECT_EQ(std::vector<uint8_t>(mask.begin(), mask.begin() + 4), (std::vector<uint8_t>{0, 0, 0, 1}));
    // The lists grow to 129 so that the next call has that many values to read.
    for (std::vector<float>& v : at) v.assign(129, 5);
    EXPECT_EQ(fit(129), TOV_INVALID);
    EXPECT_EQ(fit(20), TOV_INVALID) << "all in one place";
}

struct Frames {
    Yuv444 src, dst;
    // Values stay below 255 for sides up to 500, as 499 / 2 = 249, so a 255 in the output marks a
    // pixel that the warp did not write.
    Frames(int width, int height) {
        EXPECT_TRUE(src.create(width, height) && dst.create(width, height));
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                src.y.row(y)[x] = static_cast<uint8_t>((x * 2 + y) / 8);
                src.u.row(y)[x] = static_cast<uint8_t>(x / 2);
                src.v.row(y)[x] = static_cast<uint8_t>(y / 2);
            }
        }
        for (ImageMat* plane : {&dst.y, &dst.u, &dst.v}) matSetTo(*plane, {{255}});
    }
};

TEST(HdrWarp, MovesByWholePixelsWithoutBlur) {
    Frames f(100, 80);
    // The model leads from the output to the source. The shift rounds to 3 and -2, so output (x,
    // y) takes source (x + 3, y - 2), which exists for x < 97 and y >= 2. The right and bottom of
    // the rectangle are exclusive.
    const __tag_rect valid = KME_AlignImage_Perspective(nullptr, f.src, f.dst, {.tx = 2.6, .ty = -2.2});
    EXPECT_EQ(valid.left, 0);
    EXPECT_EQ(valid.top, 2);
    EXPECT_EQ(valid.right, 97);
    EXPECT_EQ(valid.bottom, 80);
    for (int y = 0; y < 80; ++y) {
        for (int x = 0; x < 100; ++x) {
            ASSERT_EQ(f.dst.u.row(y)[x], y >= 2 && x < 97 ? f.src.u.row(y - 2)[x + 3] : 255)
                << x << ", " << y;
        }
    }
}

TEST(HdrWarp, FollowsTheModelWhereverThereIsAPicture) {
    test::Pool pool;
    for (const auto& [width, height] : {std::pair{kWidth, kHeight}, {374, 500}, {90, 61}}) {
        // One model turns by about 0.02 with a slight tilt, the other only zooms and shifts, and
        // the sizes include an upright frame and one with an odd height.
        for (const Perspective& model : {Perspective{0.9998, -0.02, 0.02, 0.9998, 6, -3, 1e-5, 2e-5},
                                         Perspective{1.02, 0, 0, 1.02, -4, -2}}) {
            Frames f(width, height);
            const __tag_rect valid = KME_AlignImage_Perspective(pool, f.src, f.dst, model);
            // A large valid part is demanded first, since an empty rectangle would let the loops
            // below pass without comparing anything.
            EXPECT_GT(valid.right - valid.left, width * 8 / 10);
            EXPECT_GT(valid.bottom - valid.top, height * 8 / 10);
            for (int y = valid.top; y < valid.bottom; ++y) {
                for (int x = valid.left; x < valid.right; ++x) {
                    const Perspective::Place at = model(x, y);
                    // The slopes are rounded down before the warp and after it.
                    ASSERT_NEAR(f.dst.u.row(y)[x], at.x / 2, 1.5) << x << ", " << y;
                    ASSERT_NEAR(f.dst.v.row(y)[x], at.y / 2, 1.5) << x << ", " << y;
                    ASSERT_NEAR(f.dst.y.row(y)[x], (2 * at.x + at.y) / 8, 1.5) << x << ", " << y;
                }
            }
        }
    }
}

}  // namespace
}  // namespace tov
