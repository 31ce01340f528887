/*
 * Checks the guided filter against a slow double-precision model of the same formulas and against
 * properties that need no model, such as constants staying constant. A Picture wraps guarded
 * memory in the image struct the filter takes, run() prepares a guide and filters one input, and
 * channel() turns pixels into the vectors that Reference works on. Mode 2, which works on a
 * reduced image, has its own expectation built from block middles, two box means and bilinear
 * enlargement. The remaining tests cover filtering in place, rows with pitch zero, refused
 * arguments and failing allocations, where the output has to stay as it was.
 */
#include "engine/filters/guided_filter.h"

#include <algorithm>
#include <cmath>

#include "support/fail.h"
#include "support/gapless_image.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
using test::Pool;

/// An image of 1 or 3 channels over guarded memory.
struct Picture {
    // The plane is width * channels bytes wide, so 20 pixels of three channels make rows of 60
    // bytes. The image holds a pointer into that memory and no pixels, so a copy of the struct
    // still addresses the same picture and must not outlive it.
    Picture(int width, int height, int channels, unsigned seed) : bytes(width * channels, height, seed) {
        image = {static_cast<uint32_t>(channels == 1 ? TOV_GRAY8 : TOV_BGR888), width, height, {}, {}};
        image.planes[0] = bytes.plane().data;
        image.pitches[0] = static_cast<int32_t>(bytes.plane().pitch);
    }
    int channels() const { return image.format == TOV_GRAY8 ? 1 : 3; }
    // x counts pixels, not bytes: for three channels, pixel 4 of channel 2 is byte 14 of its row.
    uint8_t& at(int x, int y, int c) { return bytes.plane().at(x * channels() + c, y); }

    GuardedPlane<uint8_t> bytes;
    __tag_PXFR_OFFSCREEN image{};
};

/// Areas of different colours with a little noise, so that neither the means nor the edges are trivial.
void paint(Picture& picture) {
    for (int y = 0; y < picture.image.height; ++y) {
        for (int x = 0; x < picture.image.width; ++x) {
            for (int c = 0; c < picture.channels(); ++c) {
                uint8_t& value = picture.at(x, y, c);
                // The seeded contents become noise of 0 to 23 on top of a level of 0, 70, 140 or
                // 210, so the sum is at most 233 and fits a byte. At x = 20, y = 8, c = 1 the
                // level is (2 * 2 + 1) % 4 * 70 = 70. The factor c + 1 places the steps
                // differently in each channel, which keeps the channels of a colour guide from
                // being copies of each other.
                value = static_cast<uint8_t>(value % 24 + (x / 9 * (c + 1) + y / 7) % 4 * 70);
            }
        }
    }
}

using Values = std::vector<double>;

// The guided filter written straight from its formulas, with full window sums for each pixel
// instead of anything incremental. Planes are row-major vectors of width * height values, and
// radius applies to each mean taken. It is slow, but has no accumulated error to speak of.
struct Reference {
    int width, height, radius;

    // Box mean with the border pixels repeated: coordinates are clamped, and the divisor stays the
    // full window size. With radius 1, column 0 sums columns 0, 0 and 1. Dividing by the count of
    // inside pixels only would give other values along the border.
    Values mean(const Values& v) const {
        Values out;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                double sum = 0;
                for (int j = y - radius; j <= y + radius; ++j) {
                    for (int i = x - radius; i <= x + radius; ++i) {
                        sum += v[static_cast<size_t>(std::clamp(j, 0, height - 1) * width +
                                                     std::clamp(i, 0, width - 1))];
                    }
                }
                out.push_back(sum / ((2 * radius + 1) * (2 * radius + 1)));
            }
        }
        return out;
    }

    static Values product(const Values& a, const Values& b) {
        Values out;
        for (size_t i = 0; i < a.size(); ++i) out.push_back(a[i] * b[i]);
        return out;
    }

    // Uses mean(a * b) - mean(a) * mean(b), all over the same window. With a and b the same plane
    // this is the variance.
    Values covariance(const Values& a, const Values& b) const {
        Values out = mean(product(a, b)), both = product(mean(a), mean(b));
        for (size_t i = 0; i < out.size(); ++i) out[i] -= both[i];
        return out;
    }

    /// Solves the small linear system of every pixel by elimination.
    Values filter(const std::vector<Values>& guide, const Values& input, double eps) const {
        // s holds, for each pixel i, an n by n + 1 system: the guide's covariance matrix, and in
        // column n the covariance of each guide channel with the input. n is 1 for a gray guide
        // and 3 for a colour one.
        const size_t n = guide.size(), pixels = input.size();
        std::vector<std::vector<Values>> s(n, std::vector<Values>(n + 1));
        std::vector<Values> guideMean;
        for (size_t r = 0; r < n; ++r) {
            for (size_t c = 0; c < n; ++c) s[r][c] = covariance(guide[r], guide[c]);
            s[r][n] = covariance(guide[r], input);
            guideMean.push_back(mean(guide[r]));
        }
        std::vector<Values> a(n, Values(pixels));
        Values b = mean(input);
        for (size_t i = 0; i < pixels; ++i) {
            // eps goes on the diagonal only, and before the elimination. A covariance matrix has
            // no negative eigenvalues, so a positive eps keeps the pivots above zero and no rows
            // need exchanging. Without it, a window in which the guide is constant would divide
            // zero by zero.
            for (size_t r = 0; r < n; ++r) s[r][r][i] += eps;
            for (size_t p = 0; p < n; ++p) {
                for (size_t r = 0; r < n; ++r) {
                    if (r == p) continue;
                    // The factor is taken before the inner loop, because its first step, c = p,
                    // overwrites s[r][p]. Columns before p are already zero in row p and can be
                    // left out. Rows above the pivot are cleared as well as those below, so no
                    // back substitution is needed afterwards.
                    const double by = s[r][p][i] / s[p][p][i];
                    for (size_t c = p; c <= n; ++c) s[r][c][i] -= by * s[p][c][i];
                }
            }
            for (size_t r = 0; r < n; ++r) {
                // Only the diagonal and the right side are left, so one division gives each
                // coefficient. b began as the input's mean and loses a * guideMean for each
                // channel, which makes the linear model meet the input's mean at the guide's mean.
                a[r][i] = s[r][n][i] / s[r][r][i];
                b[i] -= a[r][i] * guideMean[r][i];
            }
        }
        // A pixel lies in many windows, each with its own a and b. Their means are applied to the
        // guide at full detail: q = mean(b) + the sum of mean(a) * guide over the channels.
        Values q = mean(b);
        for (size_t r = 0; r < n; ++r) {
            const Values part = product(mean(a[r]), guide[r]);
            for (size_t i = 0; i < pixels; ++i) q[i] += part[i];
        }
        return q;
    }
};

// Row by row, the order that Reference indexes by, so index i means the same pixel in the expected
// and the actual values.
Values channel(Picture& picture, int c) {
    Values out;
    for (int y = 0; y < picture.image.height; ++y) {
        for (int x = 0; x < picture.image.width; ++x) out.push_back(picture.at(x, y, c));
    }
    return out;
}

// The handle lives for one call, so each run prepares its guide anew and no state passes from one
// test case to the next.
Status run(QcvParallelPool* pool, const Picture& guide, const Picture& input, Picture& output,
           const GuidedFilterParams& params) {
    GuidedFilterHandle filter;
    TOV_TRY(guidedFilterInit(filter, pool, guide.image, params));
    return guidedFilterProcess(filter, pool, input.image, output.image);
}

// Combines gray and colour guides with gray and colour inputs. The channels of an input are
// filtered independently of each other but share the guide, so the model is run once per input
// channel.
TEST(GuidedFilter, StaysWithinOneLevelOfDoublePrecision) {
    Pool pool;
    for (const int guideChannels : {1, 3}) {
        for (const int channels : {1, 3}) {
            for (const test::Size s : test::kTrickySizes) {
                // The second set leaves eps at its default. The model reads params.eps as well, so
                // it follows that default if it changes.
                for (const GuidedFilterParams params : {GuidedFilterParams{.radius = 2, .eps = 6.5025f},
                                                        {.radius = 5},
                                                        {.radius = 12, .eps = 65}}) {
                    Picture guide(s.width, s.height, guideChannels, 1), input(s.width, s.height, channels, 2);
                    // The two outputs start from different seeds, so a pixel that one of the runs
                    // left unwritten would show up as a difference in the comparison below.
                    Picture output(s.width, s.height, channels, 3), alone(s.width, s.height, channels, 4);
                    paint(guide);
                    ASSERT_EQ(run(pool, guide, input, output, params), Status::ok);
                    ASSERT_EQ(run(nullptr, guide, input, alone, params), Status::ok);
                    // The split of work over a pool must not change a single bit, so this is an
                    // exact comparison, unlike the one with the model.
                    EXPECT_EQ(output.bytes.pixels(), alone.bytes.pixels());

                    std::vector<Values> guides;
                    for (int c = 0; c < guideChannels; ++c) guides.push_back(channel(guide, c));
                    const Reference reference{s.width, s.height, params.radius};
                    for (int c = 0; c < channels; ++c) {
                        const Values expected = reference.filter(guides, channel(input, c), params.eps);
                        const Values actual = channel(output, c);
                        for (size_t i = 0; i < expected.size(); ++i) {
                            // The model may overshoot the range of a byte near edges, so it is
                            // clamped first. The tolerance of one level covers rounding to whole
                            // levels and the filter's lower precision.
                            ASSERT_NEAR(actual[i], std::clamp(expected[i], 0.0, 255.0), 1)
                                << s.width << " x " << s.height << ", radius " << params.radius << ", pixel "
                                << i;
                        }
                    }
                }
            }
        }
    }
}

// With radius 0 a window is a single pixel: the covariances are zero, so a is 0 and b is the input
// itself, whatever the guide holds. The result has to be exact here, not just close.
TEST(GuidedFilter, ReturnsTheInputAtRadiusZeroAndKeepsConstants) {
    Picture guide(67, 23, 3, 1), input(67, 23, 3, 2), output(67, 23, 3, 3);
    ASSERT_EQ(run(nullptr, guide, input, output, {.radius = 0, .eps = 6.5025f}), Status::ok);
    EXPECT_EQ(output.bytes.pixels(), input.bytes.pixels());
    // A constant input has no covariance with the guide, so b is 255 in each window. At the top of
    // the range even a small loss followed by truncation would give 254.
    input.bytes.fill(255);
    for (const uint32_t mode : {1, 2}) {
        ASSERT_EQ(run(nullptr, guide, input, output, {.radius = 7, .eps = 6.5025f, .mode = mode}),
                  Status::ok);
        EXPECT_EQ(output.bytes.pixels(), input.bytes.pixels());
    }
}

/// What mode 2 computes: the same filter on a reduced image, whose coefficients are enlarged. For a constant
/// guide a vanishes, and the output is the enlarged double mean of the reduced input.
TEST(GuidedFilter, ReducesAndEnlargesBilinearly) {
    // 24 is a multiple of 2, 3 and 4, so the blocks cover the image without a remainder.
    constexpr int kSize = 24;
    for (const int by : {2, 3, 4}) {
        Picture guide(kSize, kSize, 1, 1), input(kSize, kSize, 1, 2), output(kSize, kSize, 1, 3);
        guide.bytes.fill(90);
        // The radius is given at full size. Taking it equal to the reduction makes it 1 on the
        // small image, which is what the model below uses.
        ASSERT_EQ(run(nullptr, guide, input, output, {.radius = by, .mode = 2, .subsample = by}), Status::ok);

        const int small = kSize / by;
        Values reduced;
        for (int y = 0; y < small; ++y) {
            for (int x = 0; x < small; ++x) {
                // The two middle pixels of each block, or its only middle one.
                const int first = (by - 1) / 2, last = by / 2;
                // For by = 4 the middle pixels are 1 and 2, giving four different samples. For by
                // = 3 both are 1, so one pixel is added four times and the division by 4 gives it
                // back.
                double sum = 0;
                for (const int j : {first, last}) {
                    for (const int i : {first, last}) sum += input.at(by * x + i, by * y + j, 0);
                }
                // Rounds halves up to a whole level, as the reduced image holds bytes: a sum of 10
                // gives 3, a sum of 9 gives 2.
                reduced.push_back(std::floor((sum + 2) / 4));
            }
        }
        const Reference reference{small, small, 1};
        // The first mean yields b, since a is zero, and the second is the averaging of b over the
        // windows.
        const Values smooth = reference.mean(reference.mean(reduced));
        const auto at = [&](double x, double y) {
            x = std::clamp(x, 0.0, small - 1.0);
            y = std::clamp(y, 0.0, small - 1.0);
            // The cell's corner stops at small - 2 so that p[1] and the row below exist. At the
            // last column, x - i is then 1 and the interpolation gives exactly the last value.
            const int i = std::min(static_cast<int>(x), small - 2),
                      j = std::min(static_cast<int>(y), small - 2);
            const double* const p = &smooth[static_cast<size_t>(j * small + i)];
            const double top = p[0] + (x - i) * (p[1] - p[0]),
                         bottom = p[small] + (x - i) * (p[small + 1] - p[small]);
            return top + (y - j) * (bottom - top);
        };
        for (int y = 0; y < kSize; ++y) {
            for (int x = 0; x < kSize; ++x) {
                // Pixel centres are mapped onto each other. With by = 2, x = 0 falls on -0.25,
                // which is clamped to 0, and x = 1 falls on 0.25. The tolerance is half a level
                // for rounding plus a little for float arithmetic.
                ASSERT_NEAR(output.at(x, y, 0), at((x + 0.5) / by - 0.5, (y + 0.5) / by - 0.5), 0.51)
                    << "reduced by " << by << ", at " << x << ", " << y;
            }
        }
    }
}

// The guide has a straight edge at column 50, while the mask's edge wanders from column 48 to 52
// with y % 5. The filter has to pull the mask's edge onto the guide's.
TEST(GuidedFilter, FollowsTheGuideAtReducedSizeInPlace) {
    Pool pool;
    for (const int by : {1, 2, 3}) {
        Picture guide(101, 75, 3, 1), mask(101, 75, 1, 2), separate(101, 75, 1, 3);
        for (int y = 0; y < 75; ++y) {
            for (int x = 0; x < 101; ++x) {
                for (int c = 0; c < 3; ++c)
                    guide.at(x, y, c) = static_cast<uint8_t>(x < 50 ? 40 + c : 200 - c);
                mask.at(x, y, 0) = x < 48 + y % 5 ? 0 : 255;  // a ragged edge
            }
        }
        const GuidedFilterParams params{.radius = 8, .eps = 6.5025f, .mode = 2, .subsample = by};
        // The separate run has to come first, since the second one overwrites its own input. The
        // two also differ in the use of a pool, so their equality covers both.
        ASSERT_EQ(run(nullptr, guide, mask, separate, params), Status::ok);
        ASSERT_EQ(run(pool, guide, mask, mask, params), Status::ok);
        EXPECT_EQ(mask.bytes.pixels(), separate.bytes.pixels());
        for (int y = 0; y < 75; ++y) {
            // More than half of the full step must lie between columns 49 and 50, even in rows
            // where the mask changed two columns earlier or later.
            EXPECT_GT(mask.at(50, y, 0) - mask.at(49, y, 0), 128) << "reduced by " << by;
        }
    }
}

TEST(GuidedFilter, TakesPitchZeroForRowsWithoutGaps) {
    EXPECT_TRUE(test::takesPitchZero(
        TOV_BGR888, 20, 10, TOV_BGR888, 20, 10,
        [](const __tag_PXFR_OFFSCREEN* in, __tag_PXFR_OFFSCREEN* out) {
            GuidedFilterHandle filter;
            const Status made = guidedFilterInit(filter, nullptr, *in, {});
            // A failed init passes on its own status and the filter isn't run.
            return code(made != Status::ok ? made : guidedFilterProcess(filter, nullptr, *in, *out));
        }));
}

// Each refusal changes one thing in an otherwise usable call, so the status can be put down to
// that one thing.
TEST(GuidedFilter, RefusesWhatItCannotFilter) {
    Picture guide(20, 10, 1, 1), output(20, 10, 1, 3);
    GuidedFilterHandle filter;
    // The handle has not been through a successful init yet.
    EXPECT_EQ(guidedFilterProcess(filter, nullptr, guide.image, output.image), Status::invalid);
    // NaN compares false with everything, so a plain test for eps <= 0 would let it through. A
    // subsample of 11 is more than the picture's height of 10.
    for (const GuidedFilterParams params : {GuidedFilterParams{.mode = 0},
                                            {.mode = 3},
                                            {.eps = 0},
                                            {.eps = -1},
                                            {.eps = NAN},
                                            {.radius = -1},
                                            {.mode = 2, .subsample = 0},
                                            {.mode = 2, .subsample = 11},
                                            {.radius = 91}}) {
        EXPECT_EQ(guidedFilterInit(filter, nullptr, guide.image, params), Status::invalid);
    }
    __tag_PXFR_OFFSCREEN other = guide.image;
    other.format = TOV_NV21;
    EXPECT_EQ(guidedFilterInit(filter, nullptr, other, {}), Status::unsupported);
    other = guide.image;
    other.planes[0] = nullptr;
    EXPECT_EQ(guidedFilterInit(filter, nullptr, other, {}), Status::invalid);

    // The same handle becomes usable after all the refused attempts. From here on the guide is
    // fine, and only the images given to the filter are wrong.
    ASSERT_EQ(guidedFilterInit(filter, nullptr, guide.image, {}), Status::ok);
    const auto before = output.bytes.pixels();
    other = guide.image;
    other.format = TOV_NV21;
    EXPECT_EQ(guidedFilterProcess(filter, nullptr, other, other), Status::unsupported);
    EXPECT_EQ(guidedFilterProcess(filter, nullptr, guide.image, other), Status::invalid);
    other = guide.image;
    // One column less than the guide: input and guide have to agree in size.
    other.width = 19;
    EXPECT_EQ(guidedFilterProcess(filter, nullptr, other, output.image), Status::invalid);
    EXPECT_EQ(output.bytes.pixels(), before);
}

// The callback's check runs after each failed attempt, so memory running out halfway must not
// leave a partly written output. The final comparison shows that a run did succeed and write;
// without it, a filter that failed each time would pass.
TEST(GuidedFilter, WritesNothingWithoutMemory) {
    for (const uint32_t mode : {1, 2}) {
        Picture guide(20, 10, 3, 1), input(20, 10, 3, 2), output(20, 10, 3, 3);
        const auto before = output.bytes.pixels();
        test::failEachAllocation([&] {
            const Status status = run(nullptr, guide, input, output, {.mode = mode, .subsample = 2});
            if (status != Status::ok) {
                EXPECT_EQ(output.bytes.pixels(), before);
            }
            return status;
        });
        EXPECT_NE(output.bytes.pixels(), before);
    }
}

}  // namespace
}  // namespace tov
