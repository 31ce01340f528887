/*
 * Checks two joint bilateral filters, which replace a pixel by the weighted median of its window,
 * against slow reference versions. Each reference collects the samples in a PlainHistogram,
 * weighted by likeness in the guide and by distance, and takes the median from there. Pixels that
 * a filter must not touch are compared with a second plane built like the destination. The last
 * test lets allocations fail and expects the destination to stay as it was.
 */
#include "engine/variants/joint_bilateral_variants.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Left without a normalising factor, since the median only compares sums with half of the total.
double gauss(double sigma, double distance) { return std::exp(-distance * distance / (2 * sigma * sigma)); }

/// The weighted median, or -1 where rounding may decide between two values.
struct PlainHistogram {
    double weights[256] = {}, total = 0;

    void add(int value, double weight) {
        weights[value] += weight;
        total += weight;
    }
    // Takes the first value at which the running sum exceeds half of the total. Weights of 3 at
    // value 10 and 1 at value 20 reach 0.75 at once and give 10, while equal weights reach exactly
    // 0.5 at 10 and give -1. Without any weight the quotient is not a number, both comparisons
    // fail and the result is 0.
    int median() const {
        double sum = 0;
        for (int v = 0; v < 256; ++v) {
            sum += weights[v];
            if (std::abs(sum / total - 0.5) < 1e-5) return -1;
            if (sum > total / 2) return v;
        }
        return 0;
    }
};

/// Little contrast, so that no window loses all of its weight.
void soften(Plane<uint8_t> plane) {
    // Values end up between 100 and 115, so two of them differ by at most 15. With a sigma of 9
    // that still leaves a weight of about 0.25.
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; ++x)
            plane.at(x, y) = static_cast<uint8_t>(100 + plane.at(x, y) % 16);
    }
}

TEST(JointBilateralHalfChroma, WeighsByTheChromaOfEachBlock) {
    test::Pool pool;
    constexpr JointBilateralSigmas kSigmas{5, 9, 11};
    // At 3 by 9 no window fits into the width, so the whole destination has to stay untouched.
    for (const test::Size s : {test::Size{3, 9}, {23, 17}, {40, 31}}) {
        // Samples start at the window's corner: window 7 with stride 3 takes the offsets -3, 0 and
        // 3. In all three pairs the stride divides half the window, so the centre is among them.
        for (const auto& [window, stride] : {std::pair{5, 1}, {9, 2}, {7, 3}}) {
            // The planes dst and before are built with the same arguments, so before shows what
            // dst held ahead of the call.
            GuardedPlane<uint8_t> src(s.width, s.height, 1), luma(s.width, s.height, 2),
                mask(s.width, s.height, 4), dst(s.width, s.height, 5), before(s.width, s.height, 5);
            GuardedPlane<ChromaPair> chroma(s.width / 2, s.height / 2, 3);
            soften(luma);
            // Seen as bytes, so that both halves of each pair are softened.
            soften(chroma.plane().as<uint8_t>());
            // Zeros in the middle row make sure that some pixels are masked out where windows do
            // fit.
            for (int i = 0; i < s.width; i += 3) mask.plane().at(i, s.height / 2) = 0;
            ASSERT_EQ(
                maskedJointBilateralHalfChroma(pool, src, luma, chroma, mask, dst, window, stride, kSigmas),
                Status::ok);
            const auto pair = [&](int x, int y) {
                // Chroma sizes round down here: 23 columns have 11 pairs, so column 22 would ask
                // for pair 11 and takes pair 10 instead.
                return chroma.plane().at(std::min(x / 2, s.width / 2 - 1), std::min(y / 2, s.height / 2 - 1));
            };
            const int r = window / 2;
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    int expected = before.plane().at(x, y);
                    // Pixels whose window would leave the picture keep their old value, whatever
                    // the mask says.
                    const bool inside = x >= r && y >= r && x < s.width - r && y < s.height - r;
                    if (inside && mask.plane().at(x, y) != 0) {
                        PlainHistogram all;
                        for (int j = y - r; j <= y + r; j += stride) {
                            for (int i = x - r; i <= x + r; i += stride) {
                                const int c = std::abs(pair(i, j).v - pair(x, y).v) +
                                              std::abs(pair(i, j).u - pair(x, y).u);
                                all.add(src.plane().at(i, j),
                                        gauss(9, luma.plane().at(i, j) - luma.plane().at(x, y)) *
                                            gauss(11, c) * gauss(5, std::hypot(i - x, j - y)));
                            }
                        }
                        expected = all.median();
                    }
                    // A median too close to call is skipped, as float and double sums may settle
                    // on different sides of the half.
                    if (expected >= 0) {
                        ASSERT_EQ(dst.plane().at(x, y), expected) << x << ", " << y;
                    }
                }
            }
        }
    }
}

TEST(JointBilateralHalfChroma, RefusesToStandStill) {
    GuardedPlane<uint8_t> plane(8, 8);
    GuardedPlane<ChromaPair> chroma(4, 4);
    // Neither stride would ever get from one end of the window to the other.
    for (const int stride : {0, -1}) {
        EXPECT_EQ(maskedJointBilateralHalfChroma(nullptr, plane, plane, chroma, plane, plane, 5, stride, {}),
                  Status::invalid);
    }
}

TEST(JointBilateralRgb, WorksUpToTheEdges) {
    constexpr int kLabel = 2, kWindow = 9, kReach = 4;
    constexpr float kSigma = 14;
    // Reflects as often as needed, because the reach of 4 can exceed the picture: with 3 columns,
    // -4 becomes 4 and then 0. A single column is left out of the loop, which would never end for
    // it.
    const auto mirror = [](int i, int count) {
        while (count > 1 && (i < 0 || i >= count)) i = i < 0 ? -i : 2 * count - 2 - i;
        return count == 1 ? 0 : i;
    };
    for (const test::Size s : {test::Size{1, 1}, {3, 2}, {23, 17}}) {
        GuardedPlane<uint8_t> src(s.width, s.height, 1), labels(s.width, s.height, 2),
            dst(s.width, s.height, 3), before(s.width, s.height, 3);
        GuardedPlane<Bgr> guide(s.width, s.height, 4);
        soften(guide.plane().as<uint8_t>());
        for (int y = 0; y < s.height; ++y) {
            // Diagonal stripes of the labels 1 to 3. The only pixel of the 1 by 1 picture gets
            // label 1, so there nothing may be written.
            for (int x = 0; x < s.width; ++x) labels.plane().at(x, y) = static_cast<uint8_t>((x + y) % 3 + 1);
        }
        ASSERT_EQ(maskedJointBilateralRgb(src, guide, labels, kLabel, dst, kWindow, kSigma), Status::ok);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                int expected = before.plane().at(x, y);
                // The label decides which pixels are written, but not which ones are sampled:
                // neighbours with other labels count as well.
                if (labels.plane().at(x, y) == kLabel) {
                    PlainHistogram all;
                    for (int dy = -kReach; dy <= kReach; dy += 2) {
                        for (int dx = -kReach; dx <= kReach; dx += 2) {
                            const int i = mirror(x + dx, s.width), j = mirror(y + dy, s.height);
                            const Bgr a = guide.plane().at(i, j), b = guide.plane().at(x, y);
                            const int c = std::abs(a.b - b.b) + std::abs(a.g - b.g) + std::abs(a.r - b.r);
                            // One sigma serves both the colour difference and the distance.
                            all.add(src.plane().at(i, j),
                                    gauss(kSigma, c) * gauss(kSigma, std::hypot(dx, dy)));
                        }
                    }
                    expected = all.median();
                }
                if (expected >= 0) {
                    ASSERT_EQ(dst.plane().at(x, y), expected) << x << ", " << y;
                }
            }
        }
    }
}

TEST(JointBilateral, LeavesTheMapWithoutMemory) {
    GuardedPlane<uint8_t> src(12, 12, 1);
    GuardedPlane<ChromaPair> chroma(6, 6);
    GuardedPlane<Bgr> guide(12, 12);
    const auto rehearse = [](auto&& filter) {
        GuardedPlane<uint8_t> dst(12, 12, 2);
        const auto before = dst.pixels();
        test::failEachAllocation([&] {
            const Status status = filter(dst.plane());
            // A filter that fails must do so before its first write, or the caller would be left
            // with a half-filtered map.
            if (status != Status::ok) {
                EXPECT_EQ(dst.pixels(), before);
            }
            return status;
        });
    };
    rehearse([&](Plane<uint8_t> dst) {
        return maskedJointBilateralHalfChroma(nullptr, src, src, chroma, src, dst, 5, 2, {});
    });
    rehearse([&](Plane<uint8_t> dst) {
        // Using the label of the first pixel guarantees that at least one pixel is selected.
        return maskedJointBilateralRgb(src, guide, src, src.plane().at(0, 0), dst, 5, 9);
    });
}

}  // namespace
}  // namespace tov
