/*
 * Compares the corner detector with a slow reference that works out the response of each pixel
 * from its gradients and then picks the local maxima. Painted squares with known corners check the
 * number, the place, the limit and the mask, and noise checks the distance between corners. The
 * remaining tests cover images without corners, refused parameters, failing allocations, the work
 * size and the sort by strength. detect() is the way into the detector for the corner tests, and
 * it always runs without a pool.
 */
#include "engine/filters/corners.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "engine/filters/strongest_first.h"
#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

struct Found {
    Status status;
    std::vector<FeaturePoint> corners;
};

Found detect(Plane<const uint8_t> image, const CornerDetectParams& params, Plane<const uint8_t> mask = {}) {
    // At least one element is kept, so that there is a real buffer to pass even when maxCorners is
    // 0 and the call is expected to be refused.
    std::vector<FeaturePoint> corners(static_cast<size_t>(std::max(params.maxCorners, 1)));
    // A count that the detector leaves untouched stays at -1 and ends up as an empty list below.
    int count = -1;
    const Status status = detectTrackingCorners(nullptr, image, mask, corners.data(), count, params);
    corners.resize(static_cast<size_t>(std::max(count, 0)));
    return {status, corners};
}

// The edge pixel itself is not repeated: with 37 columns, -1 becomes 1 and 37 becomes 35. One
// reflection is enough only while i is less than count outside the image.
int mirror(int i, int count) { return i < 0 ? -i : i >= count ? 2 * count - 2 - i : i; }

/// The response of one pixel, straight from its definition.
int plainResponse(Plane<const uint8_t> image, int x, int y, const CornerDetectParams& params) {
    // An even blockSize gets the window of the next odd one: 2 gives a radius of 1 and so 3 x 3
    // pixels, 12 gives 13 x 13.
    const int radius = params.blockSize / 2;
    int64_t a = 0, b = 0, c = 0;
    for (int j = y - radius; j <= y + radius; ++j) {
        for (int i = x - radius; i <= x + radius; ++i) {
            const bool small = params.blockSize == 3;
            // Windows that reach over the border take mirrored gradients at size 3 and repeat
            // those of the edge pixel at other sizes. This is why sizes 2 and 3 differ although
            // both cover 3 x 3 pixels.
            const int px = small ? mirror(i, image.width) : std::clamp(i, 0, image.width - 1);
            const int py = small ? mirror(j, image.height) : std::clamp(j, 0, image.height - 1);
            const auto at = [&](int dx, int dy) {
                return int{image.at(mirror(px + dx, image.width), mirror(py + dy, image.height))};
            };
            // These are the Sobel differences, at most 4 * 255 = 1020 each. Over 45 x 45 pixels a
            // sum of squares stays within 2025 * 1020 * 1020 = 2106810000, just below 2^31.
            const int dx = at(1, -1) + 2 * at(1, 0) + at(1, 1) - at(-1, -1) - 2 * at(-1, 0) - at(-1, 1);
            const int dy = at(-1, 1) + 2 * at(0, 1) + at(1, 1) - at(-1, -1) - 2 * at(0, -1) - at(1, -1);
            a += dx * dx;
            b += dx * dy;
            c += dy * dy;
        }
    }
    // The sums are exact up to here. From here on single precision is part of the result, because
    // the test compares responses for equality.
    const auto fa = static_cast<float>(a), fb = static_cast<float>(b), fc = static_cast<float>(c);
    if (!params.useHarris) {
        const float half = fa / 2 - fc / 2;
        // This is the smaller eigenvalue of the matrix (a b; b c), cut to a whole number.
        return static_cast<int>((fa / 2 + fc / 2) - std::sqrt(fb * fb + half * half));
    }
    // The scale makes up for the growth of the sums with the window. For size 3, 2 * log2(3) =
    // 3.17 is rounded up to 4, which gives 2^-18; size 45 gives 2^-32.
    const double exponent = 2 * std::ceil(2 * std::log2(params.blockSize)) + 10;
    const float k = static_cast<float>(params.harrisK), trace = fa + fc;
    return static_cast<int>(((fa * fc - fb * fb) - k * (trace * trace)) *
                            static_cast<float>(std::pow(2.0, -exponent)));
}

TEST(Corners, AreTheLocalMaximaOfTheResponse) {
    for (const int blockSize : {1, 2, 3, 5, 12, 45}) {
        for (const bool useHarris : {true, false}) {
            GuardedPlane<uint8_t> image(37, 29, 1);
            // The limit of 2000 is more than the 37 * 29 = 1073 pixels, and a distance of 0 drops
            // no neighbours, so every peak has to come back.
            const CornerDetectParams params{.maxCorners = 2000,
                                            .qualityLevel = 0.05,
                                            .minDistance = 0,
                                            .blockSize = blockSize,
                                            .useHarris = useHarris};
            std::vector<std::vector<int>> r(29, std::vector<int>(37));
            int highest = 0;
            for (int y = 0; y < 29; ++y) {
                for (int x = 0; x < 37; ++x) {
                    auto& value = r[static_cast<size_t>(y)][static_cast<size_t>(x)];
                    value = plainResponse(image, x, y, params);
                    // Border pixels count for the highest response, and so for the threshold,
                    // though they cannot be peaks themselves.
                    highest = std::max(highest, value);
                }
            }
            std::vector<std::tuple<float, float, float>> expected, actual;
            for (size_t y = 1; y + 1 < 29; ++y) {
                for (size_t x = 1; x + 1 < 37; ++x) {
                    bool peak = r[y][x] > static_cast<int>(0.05 * highest);
                    for (size_t j = y - 1; j <= y + 1; ++j) {
                        // Equal neighbours do not rule each other out, so each pixel of a plateau
                        // is a peak.
                        for (size_t i = x - 1; i <= x + 1; ++i) peak = peak && r[j][i] <= r[y][x];
                    }
                    if (peak) expected.emplace_back(-static_cast<float>(r[y][x]), x, y);
                }
            }
            const Found found = detect(image, params);
            ASSERT_EQ(found.status, Status::ok);
            for (const FeaturePoint& p : found.corners) actual.emplace_back(-p.response, p.x, p.y);
            // Only the order of the responses is checked here. Corners of equal strength may come
            // in any order, so both lists are sorted fully before they are compared.
            EXPECT_TRUE(std::is_sorted(actual.begin(), actual.end(), [](const auto& p, const auto& q) {
                return std::get<0>(p) < std::get<0>(q);
            }));
            std::sort(expected.begin(), expected.end());
            std::sort(actual.begin(), actual.end());
            // With one gradient a * c equals b * b, so neither measure rises above the threshold
            // of 0.
            EXPECT_EQ(expected.empty(), blockSize == 1);  // a single gradient is an edge, never a corner
            EXPECT_EQ(actual, expected) << "window " << blockSize << ", Harris " << useHarris;
        }
    }
}

/// Bright squares of 20 pixels on a dark ground, 40 pixels apart.
void paintSquares(Plane<uint8_t> image) {
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) {
            image.at(x, y) = x % 40 >= 10 && x % 40 < 30 && y % 40 >= 10 && y % 40 < 30 ? 200 : 30;
        }
    }
}

bool nearCornerOfSquare(const FeaturePoint& p) {
    const auto isNear = [](float at) {
        const float in = std::fmod(at, 40.0f);
        // The edges lie between pixels 9 and 10 and between 29 and 30.
        return std::abs(in - 9.5f) < 2 || std::abs(in - 29.5f) < 2;
    };
    return isNear(p.x) && isNear(p.y);
}

TEST(Corners, OfSquaresAreFoundOnceEach) {
    GuardedPlane<uint8_t> image(160, 120, 1);
    paintSquares(image);
    const Found found = detect(image, {});
    EXPECT_EQ(found.corners.size(), 4u * 4 * 3);
    for (const FeaturePoint& p : found.corners) EXPECT_TRUE(nearCornerOfSquare(p)) << p.x << ", " << p.y;

    EXPECT_EQ(detect(image, {.maxCorners = 5}).corners.size(), 5u);
    GuardedPlane<uint8_t> mask(160, 120, 2);
    mask.fill(0);
    for (int y = 0; y < 60; ++y) std::fill_n(mask.plane().row(y), 80, uint8_t{1});
    // The mask covers the upper two squares on the left whole, which makes 8 corners, and of the
    // two below them only the top edges at 49.5, which makes 4 more.
    EXPECT_EQ(detect(image, {}, mask).corners.size(), 12u);
}

TEST(Corners, KeepTheirDistance) {
    GuardedPlane<uint8_t> image(200, 150, 1);  // noise is full of corners
    for (const double distance : {1.0, 2.5, 15.0, 1000.0}) {
        const Found found = detect(image, {.maxCorners = 100000, .minDistance = distance});
        ASSERT_FALSE(found.corners.empty());
        for (size_t i = 0; i < found.corners.size(); ++i) {
            for (size_t j = 0; j < i; ++j) {
                const FeaturePoint p = found.corners[i], q = found.corners[j];
                // No two pixels are 1000 apart in a picture with a diagonal of 250, so the last
                // distance leaves a single corner.
                ASSERT_GE(std::hypot(p.x - q.x, p.y - q.y), distance);
            }
        }
    }
}

TEST(Corners, NeedAnImageWithTextureAndValidParameters) {
    GuardedPlane<uint8_t> flat(50, 40, 1), tiny(2, 9, 1);
    flat.fill(77);
    for (const Plane<const uint8_t> image : {flat.view(), tiny.view()}) {
        const Found found = detect(image, {});
        EXPECT_EQ(found.status, Status::ok);
        EXPECT_TRUE(found.corners.empty());
    }
    for (const CornerDetectParams params : {CornerDetectParams{.maxCorners = 0},
                                            {.qualityLevel = 0},
                                            {.minDistance = -1},
                                            {.blockSize = 0},
                                            {.blockSize = 46}}) {
        // The image has no corners anyway, so this also shows that parameters are checked before
        // an empty result is returned. Size 46 is one more than the largest used above.
        EXPECT_EQ(detect(flat, params).status, Status::invalid);
    }
}

TEST(Corners, FitIntoTheMemoryThatIsAskedFor) {
    GuardedPlane<uint8_t> image(320, 240, 1);
    for (int n = 1;; ++n) {
        test::FailAllocation fail(n);
        const Status status = detect(image, {}).status;
        // Once a run needs fewer than n allocations nothing fails, and every one has had its turn.
        if (!fail.happened()) break;
        EXPECT_EQ(status, Status::noMemory);
    }
    // 24 bytes a pixel, which is more than the lists need, and what the map and the slack take.
    EXPECT_EQ(cornerDetectWorkSize(240, 320, {}), 28 * 320 * 240 + (1 << 20));
    // Size 4 has windows of 2 * 2 + 1 = 5 pixels and asks for 12 * (5 + 320) = 3900 bytes more.
    EXPECT_EQ(cornerDetectWorkSize(240, 320, {.blockSize = 4}), 28 * 320 * 240 + 12 * (5 + 320) + (1 << 20));
}

TEST(SortStrongestFirst, SortsManyEqualElements) {
    std::mt19937 random(5);
    for (const int count : {0, 1, 2, 7, 8, 40, 41, 1000, 5000}) {
        // One level makes all elements equal, while 2^30 levels make repeats rare.
        for (const unsigned levels : {1u, 2u, 10u, 1u << 30}) {
            std::vector<int> values(static_cast<size_t>(count));
            for (int& v : values) v = static_cast<int>(random() % levels);
            auto expected = values;
            std::sort(expected.begin(), expected.end(), std::greater<>());
            sortStrongestFirst(values.data(), count, [](int v) { return v; });
            ASSERT_EQ(values, expected) << count << " elements, " << levels << " levels";
        }
    }
}

}  // namespace
}  // namespace tov
