#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "hdr/align/fit_motion.h"
#include "hdr/align/warp.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 500, kHeight = 374;

/// Points all over the frame, moved by `model`; the first `wrong` of them go anywhere.
std::vector<FrameMatch> matchesOf(const Perspective& model, int count, int wrong) {
    std::mt19937 random(3);
    std::vector<FrameMatch> all;
    for (int i = 0; i < count; ++i) {
        const float x = static_cast<float>(random() % kWidth), y = static_cast<float>(random() % kHeight);
        const Perspective::Place at = model(x, y);
        all.push_back({x, y, static_cast<float>(at.x), static_cast<float>(at.y)});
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
        for (const FrameMatch& m : matchesOf(c.model, 50, 0)) {
            const Perspective::Place at = (*fitted)(m.x, m.y);
            EXPECT_NEAR(at.x, m.toX, 0.01) << c.what;
            EXPECT_NEAR(at.y, m.toY, 0.01) << c.what;
        }
    }
    std::vector<FrameMatch> line;
    for (int i = 0; i < 60; ++i) line.push_back({8.0f * i, 6.0f * i, 8.0f * i, 6.0f * i});
    EXPECT_FALSE(KME_RansacPerspective(line, kWidth, kHeight)) << "on a line";
}

struct Frames {
    Yuv444 src, dst;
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
        for (const Perspective& model : {Perspective{0.9998, -0.02, 0.02, 0.9998, 6, -3, 1e-5, 2e-5},
                                         Perspective{1.02, 0, 0, 1.02, -4, -2}}) {
            Frames f(width, height);
            const __tag_rect valid = KME_AlignImage_Perspective(pool, f.src, f.dst, model);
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
