/*
 * Checks a box filter whose window is measured in positions along the row instead of in pixels.
 * Each pass writes its result transposed, so two passes smooth both directions and restore the
 * layout. Expected means come from a plain search over the whole row, and a last test builds the
 * complete domain transform from its single steps.
 */
#include "engine/variants/domain_box.h"

#include <cmath>

#include "engine/filters/domain_transform.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Steps of 1 to 8 and a few jumps, so that long rows wrap 16-bit positions around several times.
template <class Position>
std::vector<int64_t> place(Position* positions, int count, unsigned seed) {
    std::mt19937 next(seed);
    std::vector<int64_t> exact;
    int64_t at = 1;
    for (int i = 0; i < count; ++i) {
        const auto r = next() >> 7;
        at += i == 0 ? 0 : r % 40 == 0 ? 3000 : 1 + r % 8;
        exact.push_back(at);
        positions[i] = static_cast<Position>(at);
    }
    return exact;
}

template <class Sample, class Position, MeanRounding rounding>
void expectPlainMeans(int radius) {
    test::Pool pool;
    std::vector<test::Size> sizes(std::begin(test::kTrickySizes), std::end(test::kTrickySizes));
    sizes.push_back({2100, 2});
    for (const test::Size s : sizes) {
        // Width and height are exchanged because the pass transposes.
        GuardedPlane<Sample> in(s.width, s.height, 1), out(s.height, s.width, 2);
        GuardedPlane<Position> positions(s.width, s.height, 3);
        std::vector<std::vector<int64_t>> exact;
        for (int y = 0; y < s.height; ++y) {
            exact.push_back(place(positions.plane().row(y), s.width, static_cast<unsigned>(y)));
            if constexpr (std::is_floating_point_v<Sample>) {
                // Whole numbers up to 100 add up to at most 210000 in a row, which a float still
                // holds exactly.
                for (int x = 0; x < s.width; ++x) in.plane().at(x, y) = static_cast<Sample>(x * 37 % 101);
            }
        }
        domainBoxPass<Sample, Position, rounding>(pool, in, out, positions, static_cast<Position>(radius));
        for (int y = 0; y < s.height; ++y) {
            const auto& p = exact[static_cast<size_t>(y)];
            for (int x = 0; x < s.width; ++x) {
                const int64_t at = p[static_cast<size_t>(x)];
                double sum = 0;
                int64_t count = 0;
                for (int i = 0; i < s.width; ++i) {
                    const int64_t other = p[static_cast<size_t>(i)];
                    // The window includes its lower end but not its upper one. With radius 1, a
                    // neighbour one step before counts and one step after does not.
                    if (other < at - radius || other >= at + radius) continue;
                    sum += static_cast<double>(in.plane().at(i, y));
                    ++count;
                }
                const Sample actual = out.plane().at(y, x);
                if constexpr (std::is_floating_point_v<Sample>) {
                    ASSERT_NEAR(actual, sum / static_cast<double>(count), 1e-3) << x << ", " << y;
                } else {
                    const auto whole = static_cast<int64_t>(sum);
                    const int64_t half = rounding == MeanRounding::nearest ? 16384 : 0;
                    // Up to 100 samples are averaged with a truncated reciprocal in 15 bits. Three
                    // samples with sum 30 give 10922 * 30 = 327660, just below 10 * 32768, so
                    // rounding down yields 9 and rounding to nearest 10. Above 100 samples the
                    // division rounds to nearest in both modes.
                    ASSERT_EQ(actual, count > 100 ? (whole + count / 2) / count
                                                  : (32768 / count * whole + half) >> 15)
                        << s.width << ": " << x << ", " << y;
                }
            }
        }
    }
}

TEST(DomainBoxPass, AveragesWhatIsNearByPosition) {
    for (const int radius : {1, 21, 700}) {  // 700: more than 100 samples
        expectPlainMeans<uint8_t, uint16_t, MeanRounding::nearest>(radius);
        expectPlainMeans<uint8_t, uint16_t, MeanRounding::down>(radius);
        expectPlainMeans<uint16_t, uint16_t, MeanRounding::nearest>(radius);
        expectPlainMeans<int16_t, int16_t, MeanRounding::down>(radius);
        expectPlainMeans<float, float, MeanRounding::nearest>(radius);
    }
}

TEST(DomainBoxPass, KeepsSamplesWithoutAWindow) {
    GuardedPlane<uint8_t> in(9, 1, 1), out(1, 9, 2);
    GuardedPlane<uint16_t> positions(9, 1);
    place(positions.plane().row(0), 9, 4);
    // The window is empty at radius 0, even without the sample itself, so there is nothing to
    // average and the input is passed on.
    for (const int radius : {0, -5}) {
        domainBoxPassU8(nullptr, in, out, positions, radius);
        EXPECT_EQ(out.pixels(), in.pixels());
    }
}

TEST(DomainBox, TakesTheStepsOfTheTransformOneByOne) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> image(s.width, s.height, 1), whole(s.width, s.height, 1),
            turned(s.height, s.width);
        // Both images get the same blocks, 11 columns by 6 rows, with a little noise of 0 to 4.
        for (GuardedPlane<uint8_t>* p : {&image, &whole}) {
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    uint8_t& value = p->plane().at(x, y);
                    value = static_cast<uint8_t>(value % 5 + x / 11 % 2 * 90 + y / 6 % 2 * 70);
                }
            }
        }
        GuardedPlane<uint16_t> across(s.width, s.height, 2), down(s.width, s.height, 3),
            rows(s.height, s.width);
        // All distances are taken from the unsmoothed image, before the second pass overwrites it.
        domainDistanceMT(pool, image, across, down, 2);
        domainRowAccumulateMT(pool, across);
        domainColumnAccumulateMT(pool, down);
        for (int y = 0; y < s.height; ++y) {
            // The second pass runs along the rows of the turned image, so the column positions
            // have to be turned as well.
            for (int x = 0; x < s.width; ++x) rows.plane().at(y, x) = down.plane().at(x, y);
        }
        domainBoxPassU8MT(pool, image, turned, across, 21);
        domainBoxPassU8MT(pool, turned, image, rows, 21);
        // The arguments 1, 12, 6 belong to the 2 and 21 used in the steps above; changing one side
        // alone breaks the equality.
        ASSERT_EQ(domainTransformSmooth(pool, whole, 1, 12, 6), Status::ok);
        EXPECT_EQ(image.pixels(), whole.pixels()) << s.width << " x " << s.height;
    }
}

}  // namespace
}  // namespace tov
