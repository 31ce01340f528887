// The passes that prepare images for matching.
#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/postproc/census.h"
#include "engine/postproc/gradient.h"
#include "engine/postproc/smooth.h"
#include "region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Reflects an index about the edge pixel without repeating it: -1 gives 1, and n gives n - 2. It
// holds for one step outside only, which is as far as the 3 x 3 windows reach. A single row or
// column has no neighbour to reflect to and stands in for itself.
int mirror(int i, int n) { return n == 1 ? 0 : i < 0 ? 1 : i >= n ? n - 2 : i; }

TEST(BoxMean, IsTheRoundedMeanOfNine) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> src(s.width, s.height), dst(s.width, s.height, 2);
        ASSERT_EQ(boxMean3x3MT(pool, src, dst), Status::ok);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                int sum = 0;
                for (int j = -1; j <= 1; ++j) {
                    for (int i = -1; i <= 1; ++i) {
                        sum += src.plane().at(mirror(x + i, s.width), mirror(y + j, s.height));
                    }
                }
                // Adding 4 before dividing by 9 rounds to the nearest: a sum of 13 gives 1 and 14
                // gives 2. Nine is odd, so there are no halves to decide.
                ASSERT_EQ(dst.plane().at(x, y), (sum + 4) / 9) << s.width << " x " << s.height;
            }
        }
    }
}

TEST(PyrDown, WeighsFiveByFivePixels) {
    constexpr int kWeights[] = {1, 4, 6, 4, 1};
    test::Pool pool;
    for (const int channels : {1, 3}) {
        for (const test::Size s : test::kTrickySizes) {
            // An odd size rounds up, so 5 columns give 3 and the last one is centred on the last
            // source column.
            const int width = (s.width + 1) / 2, height = (s.height + 1) / 2;
            GuardedPlane<uint8_t> src(s.width * channels, s.height), dst(width * channels, height, 2);
            // Three channels lie side by side in a plane three times as wide, which is viewed as
            // pixels for the call and as bytes for the check.
            const Status status = channels == 1
                                      ? pyrDownMT(pool, src, dst, 1)
                                      : pyrDownMT2(pool, src.view().as<const Bgr>(), dst.plane().as<Bgr>());
            ASSERT_EQ(status, Status::ok);
            for (int y = 0; y < height; ++y) {
                for (int i = 0; i < width * channels; ++i) {
                    const int x = i / channels, channel = i % channels;
                    // The last column of an even width repeats the pixel before the last.
                    const int last = x > 0 && 2 * x + 2 >= s.width ? 2 * x : s.width - 1;
                    // The weights add up to 16 each way and 256 in all, so the shift by 8 divides
                    // by their sum and the 128 rounds to the nearest.
                    int sum = 128;
                    for (int v = 0; v < 5; ++v) {
                        for (int u = 0; u < 5; ++u) {
                            // For width 8 and x = 3, last is 6 and the columns are 4, 5, 6, 6, 6,
                            // so column 7 is never read. Rows have no such rule: for height 8 and
                            // y = 3 they are 4, 5, 6, 7, 7. For x = 0 the limit stays the true
                            // last column, so that a width of 2 uses both.
                            const int column = std::clamp(2 * x + u - 2, 0, last);
                            sum += kWeights[u] * kWeights[v] *
                                   src.plane().at(column * channels + channel,
                                                  std::clamp(2 * y + v - 2, 0, s.height - 1));
                        }
                    }
                    ASSERT_EQ(dst.plane().at(i, y), sum >> 8) << s.width << " x " << s.height << " at " << x;
                }
            }
        }
    }
}

// The horizontal slope, with weights 1, 2, 1 over three rows. Only rows are mirrored, so x has to
// keep one column away from both sides; the tests handle the border columns themselves.
int sobel(const Plane<const uint8_t>& p, int x, int y) {
    const auto slope = [&](int row) { return p.at(x + 1, row) - p.at(x - 1, row); };
    return slope(mirror(y - 1, p.height)) + 2 * slope(y) + slope(mirror(y + 1, p.height));
}

TEST(Sobel, CoversEveryRowAndClipsInsideTheRegion) {
    test::Pool pool;
    const test::Oval oval(67, 23);
    std::vector<int16_t> list(11);
    // The odd rows 1 to 21. A region with this list has 11 rows of its own, and its row y is made
    // from source row 2 * y + 1.
    for (size_t i = 0; i < list.size(); ++i) list[i] = static_cast<int16_t>(2 * i + 1);
    GuardedPlane<uint8_t> src(67, 23);
    // Levels from 100 to 115 keep slopes within 60 either way, so that the limit of 31 clips some
    // and lets others through. Random bytes of the full range would be clipped nearly everywhere.
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < 67; ++x)
            src.plane().at(x, y) = static_cast<uint8_t>(100 + src.plane().at(x, y) % 16);
    }
    GuardedPlane<int16_t> slopes(67, 23, 2);
    sobelXMT(pool, src, slopes);
    // The whole image, spans, a list of rows, and both together. In the last, the spans belong to
    // the rows of the region and not to the source rows that the list names.
    for (const Region& region : {Region{67, 23}, oval.region, Region{67, 11, nullptr, nullptr, list.data()},
                                 Region{67, 11, oval.rows.data(), nullptr, list.data()}}) {
        GuardedPlane<uint8_t> dst(67, region.height, 2);
        // The four entry points differ in what they take from the region, so the choice has to
        // follow its spans and list.
        const auto prefilter = region.rowSpans
                                   ? (region.rowList ? sobelClipPrefilterSpansMT : sobelClipPrefilterMT)
                                   : (region.rowList ? sobelClipPrefilterRowListMT : rowFilterMT);
        prefilter(pool, src, dst, region, 31);
        for (int y = 0; y < region.height; ++y) {
            const int source = region.sourceRow(y);
            for (int x = 0; x < 67; ++x) {
                // The first and last columns lack a neighbour on one side and count as flat.
                const int slope = x == 0 || x == 66 ? 0 : sobel(src, x, source);
                ASSERT_EQ(slopes.plane().at(x, source), slope) << x << ", " << source;
                const int inside = region.span(y).contains(x) ? std::clamp(slope, -31, 31) : 0;
                // The result is shifted by 31 to fit a byte, from 0 to 62. A pixel outside the
                // spans is therefore written as 31, the same as no slope, and isn't left as it
                // was.
                ASSERT_EQ(dst.plane().at(x, y), inside + 31) << x << ", " << y;
            }
        }
    }
}

TEST(Sobel, GivesItsStrengthAboveTheNoise) {
    test::Pool pool;
    for (const test::Size s : {test::Size{3, 1}, {9, 2}, {33, 16}}) {
        GuardedPlane<uint8_t> src(s.width, s.height), dst(s.width, s.height, 2);
        for (int y = 0; y < s.height; ++y) {
            // Levels below 12 limit the strength to 44, so that values under 5, between the limits
            // and over 20 can all turn up.
            for (int x = 0; x < s.width; ++x) src.plane().at(x, y) %= 12;
        }
        sobelAbsClipMT(pool, src, dst, 5, 20);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                // Unlike the prefilter above, this pass gives the border columns the full strength
                // of 20.
                const int strength = x == 0 || x == s.width - 1 ? 20 : std::abs(sobel(src, x, y));
                // With the limits 5 and 20, a strength of 4 becomes 0, 5 stays 5 and 30 becomes
                // 20. The lower limit isn't subtracted.
                ASSERT_EQ(dst.plane().at(x, y), strength < 5 ? 0 : std::min(strength, 20)) << x << ", " << y;
            }
        }
    }
}

TEST(BoxMeanS16, TruncatesTowardZero) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        // Radius 0 has to copy the image, and radius 9 needs windows of 19 x 19 that can reach
        // past both sides of a small one.
        for (const int radius : {0, 2, 9}) {
            GuardedPlane<int16_t> src(s.width, s.height), dst(s.width, s.height, 2);
            ASSERT_EQ(boxMeanS16MT(pool, src, dst, radius), Status::ok);
            const int side = 2 * radius + 1;
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    int sum = 0;
                    for (int j = -radius; j <= radius; ++j) {
                        for (int i = -radius; i <= radius; ++i) {
                            // Here the edge pixel repeats, where the 3 x 3 mean mirrors.
                            sum += src.plane().at(std::clamp(x + i, 0, s.width - 1),
                                                  std::clamp(y + j, 0, s.height - 1));
                        }
                    }
                    // Integer division drops the fraction, so with radius 2 a sum of -7 over 25
                    // gives 0 and not -1. A shift or a floor would fail on negative means.
                    ASSERT_EQ(dst.plane().at(x, y), sum / (side * side)) << s.width << " x " << s.height;
                }
            }
        }
    }
}

/// The codes of a single pixel whose neighbour (dx, dy) alone is darker.
struct Codes {
    uint32_t one = 0, upper = 0, lower = 0, signUpper = 0, signLower = 0;

    // Runs the three transforms on the centre pixel of a 9 x 9 image. The offsets may go up to 4
    // each way, and one pixel differs from the rest, so a bit that changes can be traced to that
    // neighbour.
    Codes(int dx, int dy) {
        GuardedPlane<uint8_t> image(9, 9);
        GuardedPlane<int16_t> gradient(9, 9), mean(9, 9);
        image.fill(50);
        gradient.fill(10);
        mean.fill(5);
        image.plane().at(4 + dx, 4 + dy) = 49;
        // Everything lies above the mean gradient of 5 except the chosen neighbour, whose 4 puts
        // it across. For the offset (0, 0) the centre keeps its 10.
        gradient.plane().at(4 + dx, 4 + dy) = dx == 0 && dy == 0 ? 10 : 4;
        // The window is a single pixel, but the transforms read around it, which works because the
        // plane behind it goes on for 4 pixels on each side.
        const auto at = [](auto plane) { return plane.window(4, 4, 1, 1); };
        const auto out = [](uint32_t& code) { return Plane<uint32_t>{&code, 1, 1, 4}; };
        const Region pixel{1, 1};
        censusTransformMT2(nullptr, at(image.view()), out(one), pixel);
        censusTransformDualMT2(nullptr, at(image.view()), out(upper), out(lower), pixel);
        censusGradientSignMT2(nullptr, at(image.view()), at(gradient.view()), at(mean.view()), out(signUpper),
                              out(signLower), pixel);
    }
};

TEST(Census, GivesEveryNeighbourItsBit) {
    int bit = 24;
    for (int dy = -2; dy <= 2; ++dy) {
        for (int dx = -2; dx <= 2; ++dx) {
            if (dx == 0 && dy == 0) continue;
            // Bits are handed out row by row from 24 down: (-2, -2) has 24 and (2, 2) has 1. The
            // centre takes none, and bit 0 stays clear.
            EXPECT_EQ(Codes(dx, dy).one, 1u << bit--) << dx << ", " << dy;
        }
    }
    // A 0 says that the neighbour isn't in that code. The places fit rows of seven: the upper code
    // goes from 31 at (-3, -4) to 25 at (3, -4) and to 31 - 27 = 4 at (3, -1), then takes the left
    // half of the middle row. The lower code does the same from the bottom row up and ends with
    // the right half.
    const struct {
        int dx, dy, upper, lower;  // the neighbour's bit in the code that has it
    } cases[] = {{-3, -4, 31, 0}, {3, -4, 25, 0}, {3, -1, 4, 0}, {-3, 0, 3, 0}, {-1, 0, 1, 0},
                 {-3, 4, 0, 31},  {3, 4, 0, 25},  {3, 1, 0, 4},  {3, 0, 0, 3},  {1, 0, 0, 1}};
    for (const auto& c : cases) {
        const Codes codes(c.dx, c.dy);
        EXPECT_EQ(codes.upper, c.upper ? 1u << c.upper : 0) << c.dx << ", " << c.dy;
        EXPECT_EQ(codes.lower, c.lower ? 1u << c.lower : 0) << c.dx << ", " << c.dy;
    }
    // Alike neighbours set the higher of two bits, a darker one across the mean gradient the lower.
    constexpr uint32_t kAlike = 0x1555554;
    // Twelve neighbours have two bits each, so the alike code has the even bits from 2 to 24 set.
    // The places below are those higher bits, and 0 again means that the other code has the
    // neighbour.
    const struct {
        int dx, dy, upper, lower;
    } signs[] = {{-2, -2, 24, 0}, {2, -1, 6, 0}, {-1, 0, 2, 0}, {-2, 2, 0, 24},
                 {2, 1, 0, 6},    {2, 0, 0, 4},  {1, 0, 0, 2}};
    // Flipping both bits of a pair clears the higher and sets the lower. For place 2 the mask is
    // 6, which turns 0x1555554 into 0x1555552.
    const auto expected = [](int place) { return place ? kAlike ^ (3u << (place - 1)) : kAlike; };
    for (const auto& c : signs) {
        const Codes codes(c.dx, c.dy);
        EXPECT_EQ(codes.signUpper, expected(c.upper)) << c.dx << ", " << c.dy;
        EXPECT_EQ(codes.signLower, expected(c.lower)) << c.dx << ", " << c.dy;
    }
}

TEST(Census, IgnoresBrightnessAndWritesOnlyTheRegion) {
    constexpr int kWidth = 70, kHeight = 30;
    GuardedPlane<uint8_t> image(kWidth + 6, kHeight + 8), brighter(kWidth + 6, kHeight + 8);
    for (int y = 0; y < kHeight + 8; ++y) {
        for (int x = 0; x < kWidth + 6; ++x) {
            // At most 199, so that adding 55 gives 254 at the most. A sum that wrapped around
            // would change the order of the levels, which is all that the codes depend on.
            image.plane().at(x, y) %= 200;
            brighter.plane().at(x, y) = static_cast<uint8_t>(image.plane().at(x, y) + 55);
        }
    }
    // The margin of 3 columns and 4 rows is the reach of the largest window, so every pixel of the
    // inner part has real neighbours.
    const auto inner = [](GuardedPlane<uint8_t>& p) { return p.view().window(3, 4, kWidth, kHeight); };
    GuardedPlane<int16_t> gradient(kWidth + 6, kHeight + 8), mean(kWidth + 6, kHeight + 8);
    const auto gradients = [&](GuardedPlane<int16_t>& p) { return p.view().window(3, 4, kWidth, kHeight); };
    const test::Oval oval(kWidth, kHeight);
    test::Pool pool;
    using Source = Plane<const uint8_t>;
    using Map = Plane<uint32_t>;
    // Each case pairs a pass over the whole rectangle with its counterpart for spans. The wrappers
    // give them one signature; the single census has no use for the second map.
    const struct {
        std::function<void(Source, Map, Map, const Region&)> whole, inSpans;
    } cases[] = {
        {[&](Source p, Map a, Map, const Region& r) { censusTransformFullMT(pool, p, a, r); },
         [&](Source p, Map a, Map, const Region& r) { censusTransformRowSpansMT(pool, p, a, r); }},
        {[&](Source p, Map a, Map b, const Region& r) { censusTransformDualMT2(pool, p, a, b, r); },
         [&](Source p, Map a, Map b, const Region& r) { censusTransformDualMT(pool, p, a, b, r); }},
        {[&](Source p, Map a, Map b, const Region& r) {
             censusGradientSignMT2(pool, p, gradients(gradient), gradients(mean), a, b, r);
         },
         [&](Source p, Map a, Map b, const Region& r) {
             censusTransformDualSpansMT(pool, p, gradients(gradient), gradients(mean), a, b, r);
         }},
    };
    for (const auto& c : cases) {
        GuardedPlane<uint32_t> a(kWidth, kHeight, 1), b(kWidth, kHeight, 2), inSpans(kWidth, kHeight, 3),
            other(kWidth, kHeight, 4);
        c.whole(inner(image), a, b, {kWidth, kHeight});
        // Taken before the pass for spans runs, as the pixels outside the oval have to keep these
        // values.
        const auto before = inSpans.pixels();
        c.inSpans(inner(brighter), inSpans, other, oval.region);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const bool inside = oval.region.span(y).contains(x);
                // The two codes come from images of different brightness, so one comparison covers
                // both the brightness and the agreement of the two passes.
                ASSERT_EQ(inSpans.plane().at(x, y),
                          inside ? a.plane().at(x, y) : before[static_cast<size_t>(y * kWidth + x)])
                    << &c - cases << ": " << x << ", " << y;
            }
        }
    }
}

}  // namespace
}  // namespace tov
