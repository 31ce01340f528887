/*
 * Compares the fast derivative and edge routines with slow reference versions written straight
 * from the definitions. `plainDerivative` supplies single gradients, and `plainEdges` builds on it
 * to thin, threshold and connect edges within one band of rows. The tests run the real routines
 * over many sizes, band counts and thresholds and demand equal pixels, then check a simple step
 * and what happens to the output when there are no bands or the call fails.
 */
#include "mat/edges.h"

#include <algorithm>
#include <cstdlib>

#include "mat/image_mat.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// The derivative at one pixel, from its definition. `side` and `middle` smooth across.
int plainDerivative(Plane<const uint8_t> src, int x, int y, bool alongRows, int side, int middle) {
    const int last = alongRows ? src.width - 1 : src.height - 1, at = alongRows ? x : y;
    // The first and last position along the derivative's direction give 0, since one of the two
    // neighbours is missing. An image one pixel wide gives 0 in both directions.
    if (at == 0 || at == last || src.width == 1) return 0;
    int sum = 0;
    for (int i = -1; i <= 1; ++i) {
        const int weight = i == 0 ? middle : side;
        // The smoothing direction does reach past the border, where it mirrors without repeating
        // the edge pixel: column -1 reads column 1.
        const int column = borderInterpolate(x + i, src.width, kBorderReflect101);
        const int row = borderInterpolate(y + i, src.height, kBorderReflect101);
        sum += weight * (alongRows ? src.at(x + 1, row) - src.at(x - 1, row)
                                   : src.at(column, y + 1) - src.at(column, y - 1));
    }
    return sum;
}

TEST(Edges, DerivativesFollowTheirDefinition) {
    const struct {
        void (*derive)(QcvParallelPool*, Plane<const uint8_t>, Plane<int16_t>);
        bool alongRows;
        int side, middle;
    } cases[] = {
        {sobelDx, true, 1, 2}, {sobelDy, false, 1, 2}, {scharrDx, true, 3, 10}, {scharrDy, false, 3, 10}};
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> src(s.width, s.height);
        for (const auto& c : cases) {
            GuardedPlane<int16_t> dst(s.width, s.height, 2);
            c.derive(pool, src, dst);
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    ASSERT_EQ(dst.plane().at(x, y), plainDerivative(src, x, y, c.alongRows, c.side, c.middle))
                        << s.width << " x " << s.height << " at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(Edges, GradientsAreCappedAndCutOff) {
    test::Pool pool;
    for (const test::Size s : {test::Size{1, 1}, {2, 3}, {37, 23}, {513, 9}, {1100, 5}}) {  // several blocks
        GuardedPlane<uint8_t> src(s.width, s.height), dx(s.width, s.height, 2), dy(s.width, s.height, 3);
        for (int y = 0; y < s.height; ++y) {  // small and large slopes
            // Shifting by the column modulo 8 leaves column 0 at full range and column 7 with only
            // 0 or 1, so slopes fall on both sides of the thresholds and caps.
            for (int x = 0; x < s.width; ++x) src.plane().at(x, y) >>= x % 8;
        }
        for (const auto& [threshold, cap] : {std::pair{3, 31}, {8, 48}, {0, 127}, {0, 0}}) {
            edgeGradientThreshold(pool, src, dx, threshold, cap);
            edgeGradientThreshold2(pool, src, dy, threshold, cap);
            const auto expected = [&, t = threshold, c = cap](int x, int y, bool alongRows) {
                // The cap comes first and the threshold is applied to the capped size. With
                // threshold 3 and cap 31, a derivative of -2 gives 0, -3 gives 3 and 200 gives 31.
                const int size = std::min(std::abs(plainDerivative(src, x, y, alongRows, 1, 2)), c);
                return size >= t ? size : 0;
            };
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    // In `dx` the first and last columns hold the cap itself, not the 0 that the
                    // definition gives there. `dy` has no such exception.
                    const bool edge = x == 0 || x == s.width - 1;
                    ASSERT_EQ(dx.plane().at(x, y), edge ? cap : expected(x, y, true)) << x << ", " << y;
                    ASSERT_EQ(dy.plane().at(x, y), expected(x, y, false)) << x << ", " << y;
                }
            }
        }
    }
}

/// The edges of rows `first` to `end` from the definition, with a search that repeats until nothing changes.
void plainEdges(Plane<const uint8_t> src, Plane<uint8_t> dst, int first, int end, bool squared, int low,
                int high) {
    const auto derivative = [&](int x, int y, bool alongRows) {
        return plainDerivative(src, x, y, alongRows, 1, 2);
    };
    const auto size = [&](int x, int y) {
        // Outside the band the size counts as 0, even where the image goes on, so a band never
        // compares with its neighbour's gradients. The derivatives themselves still read source
        // rows across the band's limits.
        if (x < 0 || x >= src.width || y < first || y >= end) return 0;
        const int dx = derivative(x, y, true), dy = derivative(x, y, false);
        return squared ? dx * dx + dy * dy : std::abs(dx) + std::abs(dy);
    };
    std::vector<std::pair<int, int>> weak;
    for (int y = first; y < end; ++y) {
        for (int x = 0; x < src.width; ++x) {
            dst.at(x, y) = 0;
            const int m = size(x, y), dx = derivative(x, y, true), dy = derivative(x, y, false);
            // Scaling by 32768 allows a comparison of |dy| / |dx| without a division: below about
            // 0.414 the neighbours left and right decide, above about 2.414 those above and below,
            // and in between a diagonal pair.
            const double slope = std::abs(dy) * 32768.0;
            bool peak;
            if (slope < 13573.0 * std::abs(dx)) {
                // Strict on one side and not on the other, so of two equal neighbours just the
                // left one survives. The vertical case keeps the upper one in the same way, while
                // the diagonal case is strict on both sides.
                peak = m > size(x - 1, y) && m >= size(x + 1, y);
            } else if (slope > 79109.0 * std::abs(dx)) {
                peak = m > size(x, y - 1) && m >= size(x, y + 1);
            } else {
                // Equal signs compare the upper left with the lower right pixel, and different
                // signs the upper right with the lower left.
                const int side = (dx < 0) == (dy < 0) ? 1 : -1;
                peak = m > size(x - side, y - 1) && m > size(x + side, y + 1);
            }
            if (m > low && peak) {
                dst.at(x, y) = m > high ? 255 : 0;
                // A peak above `low` but not above `high` waits here until a neighbour proves to
                // be an edge.
                if (m <= high) weak.push_back({x, y});
            }
        }
    }
    // Pixels only ever go from 0 to 255, so the loop must end, and the order of the list doesn't
    // affect the result.
    for (bool changed = true; changed;) {
        changed = false;
        for (const auto& [x, y] : weak) {
            if (dst.at(x, y)) continue;
            // Index 4 is the pixel itself. It is still 0 at this point, so it can't confirm
            // itself.
            for (int i = 0; i < 9; ++i) {
                const int nx = x + i % 3 - 1, ny = y + i / 3 - 1;
                if (nx < 0 || nx >= src.width || ny < first || ny >= end || !dst.at(nx, ny)) continue;
                dst.at(x, y) = 255;
                changed = true;
                break;
            }
        }
    }
}

TEST(Edges, EqualAPlainSearchInEveryBand) {
    test::Pool pool;
    int64_t found = 0;
    for (const test::Size s : {test::Size{1, 1}, {1, 9}, {2, 2}, {9, 3}, {67, 41}, {90, 30}}) {
        GuardedPlane<uint8_t> src(s.width, s.height), dst(s.width, s.height, 2), plain(s.width, s.height, 3);
        for (int y = 0; y < s.height; ++y) {  // noisy patches
            for (int x = 0; x < s.width; ++x) {
                uint8_t& p = src.plane().at(x, y);
                // The patches stay below 160 and the noise below 24, so the sum is at most 182 and
                // fits a byte.
                p = static_cast<uint8_t>((x / 7 * 37 + (x + y) / 9 * 91) % 160 + p % 24);
            }
        }
        for (int bandCount = 1; bandCount <= 6; ++bandCount) {
            // In the last pair `low` exceeds `high`, so a peak that passes `low` is at once a
            // strong edge and nothing is left to connect.
            for (const auto& [low, high] : {std::pair{10, 30}, {60, 200}, {150, 90}}) {
                // At most four bands are used, and the last takes the rows left over: 41 rows in
                // four bands split at 10, 20 and 30, the last having 11. With fewer rows than
                // bands, `rows` is 0 and the last band does all the work.
                const int used = std::min(bandCount, 4), rows = s.height / used;
                for (const bool squared : {false, true}) {
                    ASSERT_EQ(edgeDetect(pool, bandCount, src, dst, squared, low, high), Status::ok);
                    for (int i = 0; i < used; ++i) {
                        // `edgeDetect` takes plain thresholds in both modes, whereas `plainEdges`
                        // compares squared sizes and needs them squared beforehand.
                        plainEdges(src, plain, i * rows, i == used - 1 ? s.height : (i + 1) * rows, squared,
                                   squared ? low * low : low, squared ? high * high : high);
                    }
                    ASSERT_EQ(dst.pixels(), plain.pixels()) << s.width << " x " << s.height << ", "
                                                            << bandCount << " bands, " << low << ", " << high;
                }
            }
        }
        for (const uint8_t p : dst.pixels()) found += p != 0;
    }
    // Guards against a comparison that passes merely because both images are blank.
    EXPECT_GT(found, 500);
}

TEST(Edges, AStepIsOneColumn) {
    // The smoothing weights sum to 4, so a step of 5 has size 20, above 10 but not above 30, and
    // stays unconnected. A step of 10 reaches 40 and is found.
    for (const auto& [height, found] : {std::pair{0, false}, {5, false}, {10, true}, {200, true}}) {
        GuardedPlane<uint8_t> src(40, 20), dst(40, 20, 2);
        for (int y = 0; y < 20; ++y) {
            for (int x = 0; x < 40; ++x) src.plane().at(x, y) = static_cast<uint8_t>(x < 17 ? 0 : height);
        }
        test::Pool pool;
        for (int bandCount = 1; bandCount <= 8; ++bandCount) {
            for (const bool squared : {false, true}) {
                ASSERT_EQ(edgeDetect(pool, bandCount, src, dst, squared, 10, 30), Status::ok);
                for (int y = 0; y < 20; ++y) {
                    // Columns 16 and 17 have the same size, and the tie goes to the left one.
                    for (int x = 0; x < 40; ++x)
                        ASSERT_EQ(dst.plane().at(x, y), found && x == 16 ? 255 : 0) << x;
                }
            }
        }
    }
}

TEST(Edges, LeaveTheOutputAloneWithoutBandsOrMemory) {
    GuardedPlane<uint8_t> src(20, 20), dst(20, 20, 2);
    const auto before = dst.pixels();
    EXPECT_EQ(edgeDetect(test::Pool(), 0, src, dst, false, 10, 30), Status::ok);
    EXPECT_EQ(dst.pixels(), before);
    test::failEachAllocation([&] {
        // When the call reports a failure, the output must still hold its old pixels, so memory
        // has to be obtained before the first write.
        const Status status = edgeDetect(nullptr, 4, src, dst, false, 10, 30);
        if (status != Status::ok) {
            EXPECT_EQ(dst.pixels(), before);
        }
        return status;
    });
}

}  // namespace
}  // namespace tov
