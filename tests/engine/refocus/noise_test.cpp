/*
 * Checks the grain that addNoiseMT puts into a blurred picture: by its statistics, by its likeness
 * to itself and against a second reckoning, number by number. Each test builds a Rendered, whose
 * source and out start as the same gray, so what differs from kGray in out afterwards is the
 * noise. The source still matters: mode 1 carries its small details over and mode 2 draws seeds
 * from it. The last tests ask that refused settings and failed allocations leave the output
 * unchanged.
 */
#include "engine/refocus/noise.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/filters/resample.h"
#include "engine/refocus/noise_tables.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

/// A rendered picture of one gray, blurred everywhere.
struct Rendered {
    // The maps are half the picture's size each way. Level 200 everywhere and no depth edges let
    // noise into the whole picture; a test that wants sharp parts lowers the levels afterwards.
    explicit Rendered(int width = 600, int height = 400) : source(width, height), out(width, height) {
        for (ImageMat* m : {&r.blurLevelMap, &r.depthEdgeMap}) {
            matCreate(*m, height / 2, width / 2, kU8);
            matSetTo(*m, {});
        }
        matSetTo(r.blurLevelMap, {{200}});
        source.fill(kGray);
        out.fill(kGray);
        r.settings.addNoiseMode = 2;
    }
    /// Of the pixels from their gray.
    struct Spread {
        double mean = 0, deviation = 0;
    };
    Spread spread() {
        Spread s;
        const auto pixels = out.pixels();
        for (const uint8_t p : pixels) s.mean += p - kGray;
        s.mean /= static_cast<double>(pixels.size());
        for (const uint8_t p : pixels) s.deviation += std::pow(p - kGray - s.mean, 2);
        s.deviation = std::sqrt(s.deviation / static_cast<double>(pixels.size()));
        return s;
    }

    static constexpr uint8_t kGray = 100;
    RefocusObject r;
    test::GuardedPlane<uint8_t> source, out;
};

/// The deviations are those of the median of 3 and 5 normal values, of the binomial kernel, and of the two
/// steep taps that sharpen a fine field in each direction.
TEST(Noise, GrainHasItsStrengthAndKeepsTheBrightness) {
    test::Pool pool;
    // Rejecting a share r of the values scales the deviation by sqrt(1 - r), so 3 * sqrt(1 - 0.75)
    // = 1.5. The binomial kernel leaves (1 + 4 + 1) / 16 = 0.375 of the variance in each
    // direction, which makes 0.375 of the deviation in both together. The last picture is wider
    // than the 8192 entries of the index table even at half size.
    const struct {
        int width, height;
        float intensity, rejected;
        int shape, shineMode;
        double deviation;
    } cases[] = {
        {600, 400, 3, 0, 0, 0, 3},        {600, 400, 12, 0, 0, 0, 12},      {600, 400, 3, 0.75f, 0, 0, 1.5},
        {600, 400, 6, 0, 1, 0, 6 * 0.67}, {600, 400, 6, 0, 2, 0, 6 * 0.54}, {600, 400, 6, 0, 3, 0, 6 * 0.375},
        {600, 400, 6, 0, 0, 1, 6 * 1.43}, {40000, 6, 3, 0, 0, 0, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << ", intensity " << c.intensity << ", shape " << c.shape);
        Rendered p(c.width, c.height);
        p.r.pool = pool;
        p.r.settings.randomNoiseIntensity = c.intensity;
        p.r.settings.randomNoiseThreshold = c.rejected;
        p.r.settings.randomNoiseSelector = c.shape;
        p.r.settings.shineMode = c.shineMode;
        addNoiseMT(p.r, p.source, p.out);
        const auto spread = p.spread();
        EXPECT_NEAR(spread.deviation, c.deviation, 0.04 * c.deviation);
        EXPECT_NEAR(spread.mean, -0.5, 0.25);  // resampling rounds down
    }
}

TEST(Noise, GrainOfAFlatPictureShowsNoPattern) {
    const struct { int width, shineMode; } pictures[] = {{600, 0}, {8190, 1}};  // the second fills the table
    for (const auto& c : pictures) {
        Rendered p(c.width);
        p.r.settings.shineMode = c.shineMode;
        addNoiseMT(p.r, p.source, p.out);
        // Correlation of the noise with itself shifted by (dx, dy), around a mean that rounding
        // down has lowered by 0.5. Dividing by 9, the square of a deviation of 3, gives about 1
        // without a shift. The window and the largest shift of 38 end at column 437 and row 237,
        // inside the picture.
        const auto likeness = [&](int dx, int dy) {
            double sum = 0;
            for (int y = 0; y < 200; ++y)
                for (int x = 0; x < 400; ++x)
                    sum += (p.out.plane().at(x, y) - 99.5) * (p.out.plane().at(x + dx, y + dy) - 99.5);
            return sum / (9 * 200 * 400);
        };
        EXPECT_GT(likeness(0, 0), 0.9);
        for (int dy = 4; dy < 40; dy += 2)
            for (int dx = 0; dx < 40; dx += 2)
                ASSERT_LT(std::abs(likeness(dx, dy)), 0.2) << c.width << ": " << dx << " " << dy;
    }
}

/// The same, number by number, in fields of the picture's size and of half of it.
TEST(Noise, RowsOfGrainAreCutFromTheTables) {
    // Factor of a multiply-with-carry generator: the low 32 bits of z are the number, the high 32
    // bits the carry into the next step. Product and carry together fit into 64 bits.
    constexpr uint64_t kFactor = 4164903690, kLow = 0xFFFFFFFF;
    std::vector<uint8_t> values;  // with a deviation of 0.5
    // The counts add up to 2250, so a table entry of 4095 picks (2250 * 4095 + 2048) / 4096 =
    // 2249, the last value.
    for (const auto& [value, count] : {std::pair{126, 3}, {127, 354}, {128, 1536}, {129, 354}, {130, 3}})
        values.insert(values.end(), static_cast<size_t>(count), static_cast<uint8_t>(value));
    test::Pool pool;
    for (const int scale : {1, 2}) {
        Rendered p;
        const Plane<uint8_t> source = p.source.plane();
        // Column 0 gives the seeds and shifts the index start, column 1 shifts the accept start.
        // The squares wrap at 256: row 0 gives the seed 0, which has to be replaced, and row 50
        // gives 2500 % 256 = 196.
        for (int y = 0; y < 400; ++y) source.at(0, y) = static_cast<uint8_t>(y * y), source.at(1, y) = 9;
        const int width = 600 / scale, height = 400 / scale;
        test::GuardedPlane<uint8_t> field(width, height), grain(600, 400);
        // Each of the 8 bands has its own generator, which runs on through the rows of the band,
        // while y carries over to the next one. Band 1 begins at row 50 of 400, or at row 25 of
        // 200, which reads the same source row.
        for (int y = 0, band = 0; band < 8; ++band) {
            const uint8_t seed = source.at(0, scale * y);
            for (uint64_t z = seed ? seed : kLow; y < (band + 1) * height / 8; ++y) {
                const auto place = [&](int column, uint32_t places) {
                    z = (z & kLow) * kFactor + (z >> 32);
                    // A start of 0 would stay 0 when multiplied, so the largest 32-bit number
                    // takes its place.
                    const uint64_t start = (z + source.at(column, scale * y)) & kLow;
                    return ((start ? start : kLow) * kFactor & kLow) % places;
                };
                // Each call advances z, so the index start has to be drawn before the accept
                // start.
                const size_t index = place(0, static_cast<uint32_t>(8192 - width));
                const size_t accept = place(1, static_cast<uint32_t>(32768 - width));
                for (size_t x = 0; x < static_cast<size_t>(width); ++x)
                    field.plane().at(static_cast<int>(x), y) =
                        noiseAcceptTable()[accept + x] > 8192
                            ? values[(2250 * noiseIndexTable()[index + x] + 2048) / 4096]
                            : 128;
            }
        }
        (scale == 1 ? resample1xU8 : resample2xU8)(nullptr, field.view(), grain.plane(), 128);

        p.r.pool = pool;
        p.r.settings.randomNoiseIntensity = 0.5f;
        p.r.settings.randomNoiseThreshold = 0.25f;
        p.r.settings.shineMode = scale == 1;
        addNoiseMT(p.r, p.source, p.out);
        for (int y = 0; y < 400; ++y)
            for (int x = 0; x < 600; ++x)
                ASSERT_EQ(p.out.plane().at(x, y) - Rendered::kGray, grain.plane().at(x, y) - 128)
                    << x << " " << y;
    }
}

TEST(Noise, TransfersOnlySmallDetail) {
    Rendered p;
    p.r.settings.addNoiseMode = 1;
    p.r.settings.addNoiseRadius = 1;
    // Details up to 3 are carried over and larger ones dropped, not clipped. The pixels are 10
    // apart, so with a radius of 1 they don't affect each other.
    const struct { int detail, expected; } cases[] = {{3, 103}, {-3, 97}, {4, 100}, {-5, 100}, {90, 100}};
    int x = 50;
    for (const auto& c : cases) p.source.plane().at(x += 10, 50) = static_cast<uint8_t>(100 + c.detail);
    addNoiseMT(p.r, p.source, p.out);
    x = 50;
    for (const auto& c : cases) EXPECT_EQ(p.out.plane().at(x += 10, 50), c.expected) << c.detail;
}

TEST(Noise, SparesWhatIsSharp) {
    for (const int mode : {1, 2}) {
        Rendered p;
        p.r.settings.addNoiseMode = mode;
        p.r.settings.noiseFullImageFlag = false;
        p.r.blurLevelMin = 5;
        // Level 1 is below blurLevelMin, so map columns 0 to 149, picture columns 0 to 299, are
        // sharp. The edge in map column 20 still lets noise into picture columns 40 and 41.
        for (int y = 0; y < 200; ++y) {
            std::fill_n(p.r.blurLevelMap.row(y), 150, uint8_t{1});
            p.r.depthEdgeMap.row(y)[20] = 1;
        }
        for (int y = 0; y < 400; ++y)
            for (int x = 0; x < 600; ++x) p.source.plane().at(x, y) = static_cast<uint8_t>(100 + (x + y) % 3);
        addNoiseMT(p.r, p.source, p.out);
        std::vector<int> changed(600);
        for (int y = 0; y < 400; ++y)
            for (int x = 0; x < 600; ++x) changed[x] += p.out.plane().at(x, y) != Rendered::kGray;
        for (int x = 0; x < 600; ++x)
            ASSERT_EQ(changed[x] > 0, x >= 300 || x / 2 == 20) << "mode " << mode << ", column " << x;
    }
}

TEST(Noise, LeavesThePictureAloneWithoutValidSettingsOrMemory) {
    const struct {
        int mode;
        float intensity, rejected;
        int threshold, radius;
    } refused[] = {{0, 3, 0, 3, 2},     {3, 3, 0, 3, 2},     {2, 0, 0, 3, 2},
                   {2, 20.5f, 0, 3, 2}, {2, 3, -0.1f, 3, 2}, {2, 3, 1, 3, 2},
                   {2, NAN, 0, 3, 2},   {1, 3, 0, 0, 2},     {1, 3, 0, 3, 0}};
    for (const auto& c : refused) {
        Rendered p;
        p.source.plane().at(30, 30) = 102;
        p.r.settings.addNoiseMode = c.mode;
        p.r.settings.randomNoiseIntensity = c.intensity;
        p.r.settings.randomNoiseThreshold = c.rejected;
        p.r.settings.addNoiseThreshold = c.threshold;
        p.r.settings.addNoiseRadius = c.radius;
        addNoiseMT(p.r, p.source, p.out);
        EXPECT_EQ(p.spread().deviation, 0) << c.mode << " " << c.intensity << " " << c.rejected;
    }
    for (const int mode : {1, 2})
        for (int n = 1;; ++n) {
            Rendered p;
            p.source.plane().at(30, 30) = 102;
            p.r.settings.addNoiseMode = mode;
            p.r.settings.randomNoiseSelector = 3;
            // Made after the picture, so that its allocations aren't counted. The loop ends at the
            // first n that addNoiseMT doesn't reach.
            test::FailAllocation fail(n);
            addNoiseMT(p.r, p.source, p.out);
            if (!fail.happened()) break;
            ASSERT_EQ(p.spread().deviation, 0) << "mode " << mode << ", allocation " << n;
        }
}

}  // namespace
}  // namespace tov
