/*
 * Runs guided filters over a small drawn picture and compares them with a slow filter in double
 * precision. PlainFilter works out each expected pixel from windows of samples and then of fits,
 * and expectFiltered checks the rectangle against it and the surroundings against a plane that was
 * left alone. The border functions and the offset that a test puts into PlainFilter state how the
 * filter under test treats edges and parameters. The last tests run the filters with scarce
 * memory.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "tovalin/toolkit/hdr_filters.h"

namespace tov {
namespace {

using test::GuardedPlane;

constexpr int kWidth = 61, kHeight = 43;

/// A mask whose edges lie near those of a guide with a little texture.
void paint(GuardedPlane<uint8_t>& guide, GuardedPlane<uint8_t>& mask) {
    // The old contents of guide supply the texture, 0 to 8 on top of 60 or 170, so painting twice
    // changes it: 64 becomes 60 + 64 % 9 = 61. The mask's disc is smaller and a little off centre,
    // so the edges do not coincide.
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            uint8_t& g = guide.plane().at(x, y);
            g = static_cast<uint8_t>((std::hypot(x - 35, y - 20) < 14 ? 170 : 60) + g % 9);
            mask.plane().at(x, y) = std::hypot(x - 33, y - 21) < 13 ? 200 : 0;
        }
    }
}
// The result points into the plane's pixels, so it must not outlive p, and a filter that writes
// through it changes the plane.
__tag_PXFR_OFFSCREEN gray(GuardedPlane<uint8_t>& p) {
    const Plane<uint8_t> plane = p.plane();
    return {TOV_GRAY8, plane.width, plane.height, {plane.data}, {static_cast<int32_t>(plane.pitch)}};
}

using Sample = std::function<double(int x, int y)>;

struct Fit {
    double a = 0, b = 0;
};

/// What the filter is meant to compute, pixel by pixel in double precision. `clampX` and `clampY` say what
/// stands for places outside: in windows of samples, then in windows of fits.
struct PlainFilter {
    Sample guide, input;
    int radius;
    double eps;
    // Each maps a place in a window, perhaps outside, to the one that is read instead.
    std::function<int(int)> sampleX, sampleY, fitX;
    // It also gets the row being filtered, since that row's band limits which fits it may use.
    std::function<int(int y, int row)> fitY;

    template <class Visit>
    void window(int x, int y, const Visit& visit) const {
        for (int j = -radius; j <= radius; ++j)
            for (int i = -radius; i <= radius; ++i) visit(x + i, y + j);
    }
    // Least squares over the window: a is the covariance of guide and input over the variance of
    // the guide, and b makes the line pass through both means. eps draws a toward 0 where the
    // guide is flat, which leaves b as the mean of the input. It must be above 0 if a window can
    // be entirely flat, or 0 is divided by 0. Places mapped to the same sample count as often as
    // they occur.
    Fit fit(int x, int y) const {
        double p = 0, g = 0, gp = 0, gg = 0, n = 0;
        window(x, y, [&](int i, int j) {
            const double in = input(sampleX(i), sampleY(j)), by = guide(sampleX(i), sampleY(j));
            p += in;
            g += by;
            gp += in * by;
            gg += by * by;
            ++n;
        });
        const double a = (gp / n - g / n * p / n) / (gg / n - g / n * g / n + eps);
        return {a, p / n - a * g / n};
    }
    // The fits are worked out anew for each pixel, which costs (2 * radius + 1)^4 samples, 6561 at
    // radius 4, so only a small picture is practical.
    Fit mean(int x, int y) const {
        Fit sum;
        double n = 0;
        window(x, y, [&](int i, int j) {
            const Fit f = fit(fitX(i), fitY(j, y));
            sum.a += f.a;
            sum.b += f.b;
            ++n;
        });
        return {sum.a / n, sum.b / n};
    }
    double operator()(int x, int y) const {
        const Fit f = mean(x, y);
        return f.a * guide(x, y) + f.b;
    }
};

std::function<int(int)> within(int first, int end) {
    return [=](int v) { return std::clamp(v, first, end - 1); };
}
// The edge itself is not repeated: with first 7, 5 becomes 9, and with end 50, 50 becomes 48. It
// folds once, so a reach as long as the range falls outside again.
std::function<int(int)> mirrored(int first, int end) {
    return [=](int v) { return v < first ? 2 * first - v : v >= end ? 2 * (end - 1) - v : v; };
}

constexpr __tag_rect kPart{7, 5, 50, 39};

/// Rows of the part come in eight bands, the later ones longer.
int inBand(int y, int row, int bands) {
    // The 34 rows make six bands of 4 and then two of 5, as each takes its share of what is left.
    // Row 20 is in the band 17 to 20, so a fit asked for at row 23 is taken from row 20. row must
    // lie in the part, for no later band would hold it.
    int first = kPart.top;
    for (int k = 0;; ++k) {
        const int end = first + (kPart.bottom - first) / (bands - k);
        if (row < end) return std::clamp(y, first, end - 1);
        first = end;
    }
}

PlainFilter plainFilter(GuardedPlane<uint8_t>& guide, GuardedPlane<uint8_t>& mask, int radius, double eps,
                        int bands) {
    // The lambdas read the pixels when called, so a plane that a filter has written into no longer
    // serves as its reference.
    const auto at = [](GuardedPlane<uint8_t>& p) {
        return [plane = p.plane()](int x, int y) { return double{plane.at(x, y) * 1.0}; };
    };
    return {at(guide),
            at(mask),
            radius,
            eps,
            within(0, kWidth),
            within(0, kHeight),
            within(kPart.left, kPart.right),
            [=](int y, int row) { return inBand(y, row, bands); }};
}

/// The filters round toward 0 twice in 1/1024 of each guide and in 1/16, and down in the end.
void expectNear(double value, double plain, int guides = 1) {
    // Twice 255 / 1024 is just under 0.5 for each guide, twice 1/16 is 0.125, and rounding down
    // takes up to 1.
    EXPECT_GT(value, plain - 1.125 - 0.5 * guides);
    EXPECT_LT(value, plain + 0.3);
}

/// Compares the part with the plain filter, and the rest with what was there before.
template <class T = uint8_t>
void expectFiltered(GuardedPlane<uint8_t>& out, GuardedPlane<uint8_t>& before, const PlainFilter& plain) {
    using Range = std::numeric_limits<T>;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const bool inside = x >= kPart.left && x < kPart.right && y >= kPart.top && y < kPart.bottom;
            if (inside) {
                // T is how the bytes are to be read: with int8_t, the reference is limited to -128
                // to 127 as well.
                expectNear(static_cast<T>(out.plane().at(x, y)),
                           std::clamp<double>(plain(x, y), Range::min(), Range::max()));
                // Leaves at the first bad pixel and names it. HasFailure looks at the whole test,
                // so an earlier failure ends this at once too.
                ASSERT_FALSE(testing::Test::HasFailure()) << x << ", " << y;
            } else {
                ASSERT_EQ(out.plane().at(x, y), before.plane().at(x, y)) << x << ", " << y;
            }
        }
    }
}

TEST(GuidedFilters, MirrorAtTheRectangle) {
    GuardedPlane<uint8_t> guide(kWidth, kHeight, 1), mask(kWidth, kHeight, 2), out(kWidth, kHeight, 3),
        before(kWidth, kHeight, 3);
    paint(guide, mask);
    const auto g = gray(guide), m = gray(mask), o = gray(out);
    PlainFilter plain = plainFilter(guide, mask, 3, 2, 1);
    // This filter sees nothing beyond the rectangle: samples and fits are both mirrored at its
    // edges.
    plain.sampleX = plain.fitX = mirrored(kPart.left, kPart.right);
    plain.sampleY = mirrored(kPart.top, kPart.bottom);
    plain.fitY = [&](int y, int) { return plain.sampleY(y); };
    ASSERT_EQ(GuidedFilter1D_HH(nullptr, &g, &m, 3, &kPart, &o, 2), 0);
    expectFiltered(out, before, plain);

    std::vector<int16_t> a(kWidth * kHeight, -7), b = a;
    ASSERT_EQ(GuidedFilter1D_AB_HH(nullptr, &g, &m, 3, &kPart, a.data(), b.data(), 2), 0);
    // a comes in 1/1024 and b in 1/8, which keeps b within 16 bits: 200 * 1024 would not fit.
    EXPECT_NEAR(a[20 * kWidth + 22], plain.mean(22, 20).a * 1024, 1.5);
    EXPECT_NEAR(b[20 * kWidth + 22], plain.mean(22, 20).b * 8, 1.5);
    EXPECT_EQ(a[20 * kWidth + 6], -7);

    EXPECT_EQ(GuidedFilter1D_HH(nullptr, &g, &m, 3, nullptr, &m, 2), TOV_INVALID) << "in place";
    // Three columns are too few for a radius of 3: column 1 would mirror to 7, which is outside
    // again.
    const __tag_rect narrow{4, 4, 7, 40};
    EXPECT_EQ(GuidedFilter1D_HH(nullptr, &g, &m, 3, &narrow, &o, 2), TOV_INVALID);
    EXPECT_EQ(GuidedFilter1D_HH(nullptr, &g, &m, 91, nullptr, &o, 2), TOV_INVALID);
}

TEST(GuidedFilters, SeeThePictureAroundTheRectangle) {
    GuardedPlane<uint8_t> guide(kWidth, kHeight, 1), mask(kWidth, kHeight, 2), out(kWidth, kHeight, 3),
        before(kWidth, kHeight, 3), original(kWidth, kHeight, 2);
    paint(guide, mask);
    // This changes the texture of guide once more, so both planes must be painted before the first
    // filter runs.
    paint(guide, original);
    const auto g = gray(guide), m = gray(mask), o = gray(out);
    // The reference takes 3 for the 3.9 passed here, as this filter drops the fraction. Its fits
    // stop at the edges of eight bands, while samples come from the picture around the part.
    ASSERT_EQ(KME_GuidedFilter1D(nullptr, &g, &m, 4, &kPart, &o, 3.9), 0);
    expectFiltered(out, before, plainFilter(guide, original, 4, 3, 8));
    // In place the mask is overwritten, so the reference reads original.
    ASSERT_EQ(KME_GuidedFilter1D(nullptr, &g, &m, 4, &kPart, &m, 3.9), 0);
    expectFiltered(mask, original, plainFilter(guide, original, 4, 3, 8));
    for (int y = kPart.top; y < kPart.bottom; ++y) {
        for (int x = kPart.left; x < kPart.right; ++x)
            ASSERT_EQ(mask.plane().at(x, y), out.plane().at(x, y)) << "in place";
    }

    // The luma of a picture guides a mask as well.
    GuardedPlane<uint8_t> chroma(kWidth, kHeight, 5), again(kWidth, kHeight, 3);
    __tag_PXFR_OFFSCREEN yuv = g;
    yuv.format = TOV_I444;
    yuv.planes[1] = yuv.planes[2] = chroma.plane().data;
    yuv.pitches[1] = yuv.pitches[2] = yuv.pitches[0];
    const auto unfiltered = gray(original), a = gray(again);
    ASSERT_EQ(KME_GuidedFilter1D(nullptr, &yuv, &unfiltered, 4, &kPart, &a, 3.9), 0);
    EXPECT_EQ(again.pixels(), out.pixels());

    GuardedPlane<uint8_t> bytes(kWidth, kHeight, 3);
    const auto s = gray(bytes), p = gray(original);
    // Here the offset keeps its fraction, the part is one band, and the results are signed bytes,
    // so those near 200 stop at 127.
    ASSERT_EQ(KME_GuidedFilter1DS(nullptr, &g, &p, 4, &kPart, &s, 2.5), 0);
    expectFiltered<int8_t>(bytes, before, plainFilter(guide, original, 4, 2.5, 1));
    const __tag_PXFR_OFFSCREEN packed{TOV_YUYV, 8, 8, {guide.plane().data}, {16}};
    EXPECT_EQ(KME_GuidedFilter1D(nullptr, &packed, &packed, 1, nullptr, &packed, 1), TOV_UNSUPPORTED);
}

TEST(GuidedFilters, TakeNumbersOfSixteenBits) {
    GuardedPlane<uint8_t> guide(kWidth, kHeight, 1), mask(kWidth, kHeight, 2);
    paint(guide, mask);
    const auto g = gray(guide);
    // The pitch counts values, not bytes, and differs from the width so that mixing up the two
    // shows.
    constexpr int kPitch = kWidth + 3;
    std::vector<int16_t> input(kPitch * kHeight), out(input.size(), -9), a(input.size());
    std::vector<int32_t> b(input.size());
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            input[static_cast<size_t>(y * kPitch + x)] = static_cast<int16_t>(2 * mask.plane().at(x, y) + 9);
    PlainFilter plain = plainFilter(guide, mask, 4, 4, 8);
    plain.input = [&](int x, int y) { return double{input[static_cast<size_t>(y * kPitch + x)] * 1.0}; };
    ASSERT_EQ(KME_GuidedFilter1DS16(nullptr, &g, input.data(), 4, &kPart, out.data(), 1, kPitch, 4), 0);
    // Here both a and b are in 1/1024, and b needs 32 bits: 409 * 1024 is 418816.
    ASSERT_EQ(
        KME_GuidedFilter1DS16_AB(nullptr, &g, input.data(), 4, &kPart, a.data(), b.data(), 1, kPitch, 4), 0);
    for (int y = kPart.top; y < kPart.bottom; ++y) {
        for (int x = kPart.left; x < kPart.right; ++x) {
            const auto i = static_cast<size_t>(y * kPitch + x);
            expectNear(out[i], plain(x, y));
            expectNear((a[i] * guide.plane().at(x, y) + b[i]) / 1024.0, plain(x, y));
        }
    }
    EXPECT_EQ(out[0], -9);
    // In whole numbers, lines come out coarse, but a window without edges keeps its level.
    ASSERT_EQ(KME_GuidedFilter1DS16(nullptr, &g, input.data(), 4, nullptr, out.data(), 0, kPitch, 4), 0);
    EXPECT_NEAR(out[20 * kPitch + 35], 409, 3);
    // Two windows of radius 4 reach from 3 to 11 at most, well clear of the disc, so only the
    // level 9 is seen.
    EXPECT_NEAR(out[3 * kPitch + 3], 9, 1);
    EXPECT_EQ(KME_GuidedFilter1DS16(nullptr, &g, input.data(), 4, nullptr, out.data(), 2, kPitch, 4),
              TOV_UNSUPPORTED);
}

TEST(GuidedFilters, TakeEachChannelByItself) {
    GuardedPlane<uint8_t> guide(kWidth, kHeight, 1), mask(kWidth, kHeight, 2), alone(kWidth, kHeight, 3);
    paint(guide, mask);
    const auto g = gray(guide), m = gray(mask), a = gray(alone);
    ASSERT_EQ(KME_GuidedFilter1DS(nullptr, &g, &m, 4, nullptr, &a, 4), 0);
    // One filter writes signed bytes and the other unsigned ones, so they agree only from 0 to
    // 127: a result of 200 is stored as 127 by the first.
    const auto inBytes = [](int value) { return std::clamp(value, 0, 127); };

    // The same picture in all three bytes of a pixel.
    GuardedPlane<uint8_t> g3(3 * kWidth, kHeight, 1), m3(3 * kWidth, kHeight, 2), out(3 * kWidth, kHeight, 3);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < 3 * kWidth; ++x) {
            g3.plane().at(x, y) = guide.plane().at(x / 3, y);
            m3.plane().at(x, y) = mask.plane().at(x / 3, y);
        }
    }
    const auto coloured = [](GuardedPlane<uint8_t>& p) {
        return __tag_PXFR_OFFSCREEN{
            TOV_BGR888, kWidth, kHeight, {p.plane().data}, {static_cast<int32_t>(p.plane().pitch)}};
    };
    const auto cg = coloured(g3), cm = coloured(m3), co = coloured(out);
    ASSERT_EQ(GuidedFilter1D_3C(nullptr, &cg, &cm, 4, nullptr, &co), 0);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < 3 * kWidth; ++x)
            ASSERT_EQ(inBytes(out.plane().at(x, y)), inBytes(static_cast<int8_t>(alone.plane().at(x / 3, y))))
                << x << ", " << y;
    }
    // Three equal channels guide like one with a third of the offset.
    ASSERT_EQ(GuidedFilter3D(nullptr, &cg, &m, 4, nullptr, &a), 0);
    // With equal channels the three a add up to 3c / (3v + 16) = c / (v + 16 / 3), c being the
    // covariance and v the variance.
    PlainFilter plain = plainFilter(guide, mask, 4, 16 / 3.0, 1);
    plain.fitX = plain.sampleX;
    plain.fitY = [&](int y, int) { return plain.sampleY(y); };
    for (int y = 0; y < kHeight; y += 3)
        for (int x = 0; x < kWidth; ++x)
            expectNear(alone.plane().at(x, y), std::clamp(plain(x, y), 0.0, 255.0), 3);
}

TEST(GuidedFilters, SplitChromaPairs) {
    uint8_t luma[] = {1, 2, 3, 4, 5, 6, 7, 8, 9}, chroma[] = {10, 20};
    __tag_PXFR_OFFSCREEN image{TOV_NV21, 3, 3, {luma, chroma}, {3, 2}};
    std::vector<uint8_t> y(5), u(5), v(5);
    // Row 2 comes with its end pixels repeated once on each side. One chroma pair serves all five
    // columns, and NV21 stores V before U, so u gets 20.
    GuidedFilter3D_SplitRow(&image, 1, 0, 3, 2, y.data(), u.data(), v.data());
    EXPECT_EQ(y, (std::vector<uint8_t>{7, 7, 8, 9, 9}));
    EXPECT_EQ(u, std::vector<uint8_t>(5, 20));
    EXPECT_EQ(v, std::vector<uint8_t>(5, 10));
}

TEST(GuidedFilters, SmoothAPictureByItself) {
    GuardedPlane<uint8_t> picture(kWidth, kHeight, 1), mask(kWidth, kHeight, 2), out(kWidth, kHeight, 3),
        original(kWidth, kHeight, 1);
    paint(picture, mask);
    paint(original, mask);
    const auto p = gray(picture), o = gray(out);
    ASSERT_EQ(BilateralFilter1D(nullptr, &p, 3, 10, &kPart, &o), 0);
    // The picture is its own guide, and the 10 passed in answers to an offset of 25. The pixels
    // around the part are compared with the picture and not with what out held, so the filter has
    // to copy them.
    expectFiltered(out, original, plainFilter(original, original, 3, 25, 1));
    ASSERT_EQ(BilateralFilter1D(nullptr, &p, 3, 10, &kPart, &p), 0);
    EXPECT_EQ(picture.pixels(), out.pixels()) << "in place";
    mask.fill(90);
    const auto flat = gray(mask);
    // A flat picture has no variance to divide by, and with 0 passed in, its level must still come
    // out.
    ASSERT_EQ(BilateralFilter1D(nullptr, &flat, 3, 0, nullptr, &o), 0);
    expectNear(out.plane().at(30, 20), 90);
}

TEST(GuidedFilters, GoRoundInCircles) {
    GuardedPlane<uint8_t> guide(kWidth, kHeight, 1), mask(kWidth, kHeight, 2), out(kWidth, kHeight, 3);
    paint(guide, mask);
    const auto g = gray(guide), m = gray(mask), o = gray(out);
    for (const uint8_t level : {60, 200}) {
        mask.fill(level);
        for (int y = 0; y < kHeight; ++y) std::fill_n(guide.plane().row(y), kWidth, level);
        ASSERT_EQ(GuidedFilter_circle(nullptr, &g, &m, &o, 3, 0, 4), 0);
        EXPECT_EQ(out.pixels(), mask.pixels()) << "nothing to change";
    }
    ASSERT_EQ(GuidedFilter_circle(nullptr, &g, &m, &o, 0, 0, 4), 0);
    EXPECT_EQ(GuidedFilter_circle(nullptr, &g, &m, &o, 3, 1, 4), TOV_UNSUPPORTED);
}

TEST(GuidedFilters, WorkInTheirCallersMemory) {
    GuardedPlane<uint8_t> guide(20, 20, 1), mask(20, 20, 2), out(20, 20, 3);
    const auto g = gray(guide), m = gray(mask), o = gray(out);
    std::vector<uint8_t> colours(1200);
    const __tag_PXFR_OFFSCREEN colour{TOV_BGR888, 20, 20, {colours.data()}, {60}};
    std::vector<int16_t> a(400), b(400);
    std::vector<int32_t> wide(400);
    // Each entry takes just the memory handle, so one loop can run them all. Only the status is
    // looked at, not the pictures.
    const std::function<int32_t(PlatMemHandle)> filters[] = {
        [&](PlatMemHandle h) { return GuidedFilter1D_HH(h, &g, &m, 2, nullptr, &o, 1); },
        [&](PlatMemHandle h) { return GuidedFilter1D_AB_HH(h, &g, &m, 2, nullptr, a.data(), b.data(), 1); },
        [&](PlatMemHandle h) { return KME_GuidedFilter1D(h, &g, &m, 2, nullptr, &o, 1); },
        [&](PlatMemHandle h) { return KME_GuidedFilter1DS(h, &g, &m, 2, nullptr, &o, 1); },
        [&](PlatMemHandle h) {
            return KME_GuidedFilter1DS16(h, &g, a.data(), 2, nullptr, b.data(), 0, 20, 1);
        },
        [&](PlatMemHandle h) {
            return KME_GuidedFilter1DS16_AB(h, &g, a.data(), 2, nullptr, b.data(), wide.data(), 0, 20, 1);
        },
        [&](PlatMemHandle h) { return GuidedFilter1D_3C(h, &colour, &colour, 2, nullptr, &colour); },
        [&](PlatMemHandle h) { return GuidedFilter3D(h, &colour, &m, 2, nullptr, &o); },
        [&](PlatMemHandle h) { return GuidedFilter_circle(h, &g, &m, &o, 1, 0, 1); },
    };
    std::vector<char> block(1 << 20);
    for (size_t i = 0; i < std::size(filters); ++i) {
        // 1000 bytes are too few for any of these filters even at 20 x 20, and 1 MiB is enough for
        // each. The same block serves all runs, one manager after the other.
        for (const int64_t size : {1000, 1 << 20}) {
            const PlatMemHandle memory = PlatMemMgrCreate(block.data(), size);
            EXPECT_EQ(filters[i](memory), size == 1000 ? TOV_NO_MEMORY : TOV_OK) << i;
            PlatMemMgrDestroy(memory);
        }
    }
}

TEST(GuidedFilters, SayWhenMemoryIsMissing) {
    GuardedPlane<uint8_t> guide(20, 20, 1), mask(20, 20, 2), out(20, 20, 3);
    const auto g = gray(guide), m = gray(mask), o = gray(out);
    std::vector<int16_t> a(400), b(400);
    // Stops at the first failure and passes it on, so that a later success cannot hide it.
    const auto all = [&] {
        int32_t status = GuidedFilter1D_HH(nullptr, &g, &m, 2, nullptr, &o, 1);
        if (!status) status = GuidedFilter1D_AB_HH(nullptr, &g, &m, 2, nullptr, a.data(), b.data(), 1);
        if (!status) status = KME_GuidedFilter1D(nullptr, &g, &m, 2, nullptr, &o, 1);
        if (!status) status = GuidedFilter_circle(nullptr, &g, &m, &o, 1, 0, 1);
        return status;
    };
    EXPECT_GT(test::failEachAllocation(all), 10);
}

}  // namespace
}  // namespace tov
