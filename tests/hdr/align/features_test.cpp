#include "hdr/align/features.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "hdr/align/track_point.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(HdrPyramid, FollowsItsFormulasAtTheEdges) {
    GuardedPlane<uint8_t> src(13, 7, 3), half(6, 3, 4);
    GuardedPlane<int8_t> dx(13, 7, 5), dy(13, 7, 6);
    // The steepest steps in both directions reach both ends of a signed byte.
    for (int y = 0; y < 7; ++y)
        for (int x = 4; x < 10; ++x) src.plane().at(x, y) = x < 7 ? 255 : 0;
    KME_CalcDownSample(src, half);
    gradients(src, dx, dy);
    const auto at = [&](int x, int y) {
        return int{src.plane().at(std::clamp(x, 0, 12), std::clamp(y, 0, 6))};
    };
    constexpr int kWeights[] = {1, 2, 1};
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 13; ++x) {
            int sum = 0, right = 0, down = 0;
            for (int i = -1; i <= 1; ++i) {
                const int w = kWeights[i + 1];
                right += w * (at(x + 1, y + i) - at(x - 1, y + i));
                down += w * (at(x + i, y + 1) - at(x + i, y - 1));
                for (int j = -1; j <= 1; ++j) sum += w * kWeights[j + 1] * at(2 * x + i, 2 * y + j);
            }
            ASSERT_EQ(dx.plane().at(x, y), static_cast<int>(std::floor(right / 8.0))) << x << ", " << y;
            ASSERT_EQ(dy.plane().at(x, y), static_cast<int>(std::floor(down / 8.0))) << x << ", " << y;
            if (x < 6 && y < 3) {
                ASSERT_EQ(half.plane().at(x, y), sum / 16) << x << ", " << y;
            }
        }
    }
}

/// Random spots of several sizes, moved by (dx, dy).
void paint(Plane<uint8_t> plane, double dx, double dy) {
    static const std::vector<uint8_t> spots = GuardedPlane<uint8_t>(64, 64, 8).pixels();
    const auto spot = [&](double u, double v) {
        const int i = static_cast<int>(u), j = static_cast<int>(v);
        const double fx = (u - i) * (u - i) * (3 - 2 * (u - i)), fy = (v - j) * (v - j) * (3 - 2 * (v - j));
        const auto at = [&](int x, int y) {
            return static_cast<double>(spots[static_cast<size_t>(y % 64 * 64 + x % 64)]);
        };
        return (at(i, j) * (1 - fx) + at(i + 1, j) * fx) * (1 - fy) +
               (at(i, j + 1) * (1 - fx) + at(i + 1, j + 1) * fx) * fy;
    };
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; ++x) {
            const double u = x - dx + 50, v = y - dy + 50;
            plane.at(x, y) =
                static_cast<uint8_t>((spot(u / 7, v / 7) + spot(u / 19, v / 19) + spot(u / 60, v / 60)) / 3);
        }
    }
}

TEST(HdrFeatures, AreFoundWhereTheyWent) {
    test::Pool pool;
    GuardedPlane<uint8_t> reference(320, 240, 1), picture(320, 240, 2);
    paint(reference, 0, 0);
    KmeFeatureTrack track;
    ASSERT_EQ(track.create(reference), Status::ok);
    ASSERT_GT(track.count(), 40);
    const struct { double dx, dy; } moves[] = {{0, 0}, {3, 0}, {-2.5, 1.25}, {7, -9}, {-14, 3}};
    for (const auto& m : moves) {
        paint(picture, m.dx, m.dy);
        ASSERT_EQ(track.match(pool, picture), Status::ok);
        int good = 0;
        for (int i = 0; i < track.count(); ++i) {
            const Feature& f = track[i];
            good += f.foundWithin(44) && std::hypot(f.foundX - f.x - m.dx, f.foundY - f.y - m.dy) < 0.15;
        }
        EXPECT_GT(good, track.count() * 8 / 10) << m.dx << ", " << m.dy;
    }
}

TEST(HdrFeatures, KeepTheirDistanceAndShunTheEdges) {
    GuardedPlane<uint8_t> noise(320, 240, 9);
    KmeFeatureTrack track;
    ASSERT_EQ(track.create(noise), Status::ok);
    EXPECT_GT(track.count(), 60);
    int close = 0;
    std::array<int, 20> cells{};
    for (int i = 0; i < track.count(); ++i) {
        const Feature& f = track[i];
        EXPECT_TRUE(f.x >= 10 && f.x < 310 && f.y >= 10 && f.y < 230);
        ++cells[static_cast<size_t>((f.x - 10) / 60) + 5 * static_cast<size_t>((f.y - 10) / 55)];
        for (int j = 0; j < i; ++j) close += std::hypot(f.x - track[j].x, f.y - track[j].y) < 16;
    }
    EXPECT_EQ(close, 0);
    EXPECT_GE(*std::min_element(cells.begin(), cells.end()), 1);
    EXPECT_LE(*std::max_element(cells.begin(), cells.end()), 5);
}

TEST(HdrFeatures, AreLostWhereNothingHoldsThem) {
    GuardedPlane<uint8_t> picture(64, 64, 1);
    paint(picture, 0, 0);
    for (int y = 0; y < 64; ++y) std::fill_n(picture.plane().row(y) + 30, 34, 90);
    Pyramid pyramid;
    GradientPyramid slopes;
    ASSERT_EQ(pyramid.build(picture, 3), Status::ok);
    ASSERT_EQ(slopes.build(pyramid), Status::ok);
    const struct {
        float x, y;
        bool found;
    } cases[] = {{15, 30, true}, {1.4f, 30, false}, {15, 63, false}, {50, 30, false}};
    for (const auto& c : cases) {
        const TrackedPoint at = TrackGrayPoint(pyramid, slopes, pyramid, c.x, c.y);
        EXPECT_EQ(at.found, c.found) << c.x << ", " << c.y;
        EXPECT_EQ(at.x, c.x);
        EXPECT_EQ(at.y, c.y);
    }
}

TEST(HdrDescriptor, TellsPlacesApartAtAnyBrightness) {
    GuardedPlane<uint8_t> picture(64, 64, 3), darker(64, 64, 4);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) darker.plane().at(x, y) = picture.plane().at(x, y) / 2;
    for (const auto& [x, y] : {std::pair{30, 30}, {0, 0}, {63, 5}}) {
        const PatchDescriptor here = KME_ExtractBriefDescriptor(picture, x, y);
        EXPECT_EQ(KME_GetHammingDist(here, here), 0);
        EXPECT_LT(KME_GetHammingDist(here, KME_ExtractBriefDescriptor(darker, x, y)), 12);
        EXPECT_GT(KME_GetHammingDist(here, KME_ExtractBriefDescriptor(picture, 15, 48)), 60);
    }
    darker.fill(7);
    EXPECT_EQ(KME_ExtractBriefDescriptor(darker, 20, 20), PatchDescriptor{});
}

}  // namespace
}  // namespace tov
