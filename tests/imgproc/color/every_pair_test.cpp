// Every pair of formats against a plain converter that goes pixel by pixel, at all small sizes, down to the
// last byte around the picture.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <random>
#include <string_view>
#include <vector>

#include "formats.h"
#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;
using test::isColor, test::kLayouts, test::Layout, test::layoutOf;

/// All that can be converted, apart from NV41.
const struct {
    uint32_t from;
    // Adding or dropping a conversion in the library means changing this list too, since
    // IsOneOfThese compares its length with the number of pairs that qcvColorCvt accepts.
    std::vector<uint32_t> to;
} kPairs[] = {
    {TOV_BGR888,
     {TOV_BGR565, TOV_RGB565, TOV_ARGB8888, TOV_YUYV, TOV_YVYU, TOV_UYVY, TOV_VYUY, TOV_I420, TOV_I422H,
      TOV_NV12, TOV_NV21}},
    {TOV_RGB888,
     {TOV_BGR565, TOV_RGB565, TOV_BGR888, TOV_ARGB8888, TOV_YUYV, TOV_YVYU, TOV_UYVY, TOV_VYUY, TOV_I420,
      TOV_I422H, TOV_YV24, TOV_NV12, TOV_NV21}},
    {TOV_BGRA8888, {TOV_I420, TOV_NV12, TOV_NV21, TOV_LPI422H}},
    {TOV_RGBA8888, {TOV_BGR888, TOV_YUYV, TOV_I420, TOV_NV12, TOV_NV21, TOV_LPI422H}},
    {TOV_YUV, {TOV_NV21}},
    {TOV_YUYV, {TOV_BGR888, TOV_RGB888, TOV_RGBA8888, TOV_I420, TOV_NV12, TOV_NV21}},
    {TOV_I420, {TOV_BGR888, TOV_RGB888, TOV_BGRA8888, TOV_RGBA8888, TOV_YUYV, TOV_NV21}},
    {TOV_I422V, {TOV_YUYV, TOV_I420, TOV_NV12, TOV_NV21, TOV_LPI422H}},
    {TOV_I422H, {TOV_YUYV, TOV_I420, TOV_NV12, TOV_NV21, TOV_LPI422H}},
    {TOV_I444, {TOV_YUYV, TOV_I420, TOV_NV12, TOV_NV21, TOV_LPI422H}},
    {TOV_YV12, {TOV_BGR888, TOV_RGB888, TOV_NV21}},
    {TOV_NV12, {TOV_BGR888, TOV_BGRA8888, TOV_RGBA8888, TOV_YUYV, TOV_I420, TOV_NV21}},
    {TOV_NV21, {TOV_BGR888, TOV_RGB888, TOV_BGRA8888, TOV_RGBA8888, TOV_YUV, TOV_YUYV, TOV_I420}},
    {TOV_LPI422H, {TOV_BGRA8888, TOV_RGBA8888}},
};

template <class Test>
void forEveryPair(Test test) {
    for (const auto& [from, all] : kPairs)
        for (const uint32_t to : all) {
            SCOPED_TRACE(testing::Message() << std::hex << from << " to " << to);
            test(from, to);
        }
}

// Relies on the codes of the packed formats lying side by side, with TOV_YUYV the lowest and
// TOV_VYUY the highest.
bool isPacked(uint32_t format) { return format >= TOV_YUYV && format <= TOV_VYUY; }

/// Random bytes in planes of their own, which end with the last row's last byte.
struct Picture {
    Image image{};
    std::array<std::vector<uint8_t>, 3> planes;
    // Writes to it are lost on purpose, so the plain converter can treat the last pixel like the
    // others.
    uint8_t outside = 0;  ///< for what an odd last pixel of a packed row has no room for

    // The gap is the number of spare bytes between rows. With 0 the rows follow each other
    // directly, as the tests for tight buffers need.
    Picture(uint32_t format, int width, int height, uint32_t seed, int gap) {
        image.format = format;
        image.width = width;
        image.height = height;
        std::mt19937 random(seed);
        const Layout& layout = layoutOf(format);
        for (size_t p = 0; p < 3 && !layout.planes[p].empty(); ++p) {
            // In plane 0 a group spans the pixels that are stored together, and rows aren't
            // shared. In the chroma planes a group spans the pixels that share one sample.
            const int sharedX = p ? layout.sharedX : layout.pixelsInGroup(), sharedY = p ? layout.sharedY : 1;
            const int groupSize = static_cast<int>(layout.planes[p].size());
            // Packed rows get 2 bytes per pixel even at odd widths, so 3 pixels have 6 bytes and
            // the second group is cut in half. Other rows are rounded up to whole groups: 5 pixels
            // of NV21 have 3 chroma pairs, 6 bytes.
            const int bytes = isPacked(format) ? 2 * width : (width + sharedX - 1) / sharedX * groupSize;
            const int rows = (height + sharedY - 1) / sharedY;
            // The gap grows from plane to plane, 5, 10 and 15 bytes for a gap of 5, so using the
            // pitch of the wrong plane shows up.
            image.pitches[p] = bytes + gap * (static_cast<int>(p) + 1);
            // The last row gets no gap after it, so a write past its end leaves the vector instead
            // of landing in spare bytes.
            planes[p].resize(static_cast<size_t>((rows - 1) * image.pitches[p] + bytes));
            for (uint8_t& b : planes[p]) b = static_cast<uint8_t>(random() >> 9);
            image.planes[p] = planes[p].data();
        }
    }
    // Points the planes of the copy at its own vectors, without which both pictures would share
    // the memory of the first. Planes that the format doesn't use stay null.
    Picture(const Picture& other) : image(other.image), planes(other.planes) {
        for (size_t p = 0; p < 3; ++p)
            if (image.planes[p]) image.planes[p] = planes[p].data();
    }

    uint8_t& at(char channel, int x, int y) {
        const test::Place place = test::placeOf(image.format, channel, x, y);
        // At width 3 a YUYV row has 6 bytes. The last pixel has its Y at byte 4 and U at byte 5,
        // but V would be at byte 7 and goes to the spare byte instead.
        if (isPacked(image.format) && place.byte >= static_cast<size_t>(2 * image.width)) return outside;
        return planes[place.plane][static_cast<size_t>(place.row * image.pitches[place.plane]) + place.byte];
    }
};

bool isOneOf(uint32_t format, std::initializer_list<uint32_t> all) {
    return std::find(all.begin(), all.end(), format) != all.end();
}
uint8_t clamped(int v) { return static_cast<uint8_t>(std::clamp(v, 0, 255)); }

/// Some conversions leave the last column of an odd width, or the last row of an odd height, as it was.
bool leavesColumn(uint32_t from, uint32_t to) {
    if (isOneOf(from, {TOV_I422H, TOV_I422V, TOV_I444, TOV_LPI422H, TOV_I420})) return true;
    // Of the targets of YUYV just I420 loses the odd column. NV12 and NV21 get their last pair
    // from it.
    if (from == TOV_YUYV) return to == TOV_I420;
    return isOneOf(from, {TOV_NV12, TOV_NV21}) && !isOneOf(to, {TOV_YUV, TOV_YUYV});
}
bool leavesRow(uint32_t from, uint32_t to) {
    // A row is left out just where a column is, and not for sources that share chroma across
    // columns alone. So I422V to I420 leaves both, while I422H to I420 leaves the column but
    // converts the last row.
    return leavesColumn(from, to) && !isOneOf(from, {TOV_I422H, TOV_LPI422H}) &&
           !(from == TOV_I444 && to == TOV_LPI422H);
}

// Holds R, G, B or Y, U, V in this order, depending on which side of a conversion it is.
struct Triple {
    uint8_t a, b, c;
};

// Computes the expected Y, U, V with the same arithmetic as the library, down to the last bit.
// inBody tells whether the column belongs to the blocks of eight or to the rest of the row, which
// matters for the float weights alone.
Triple yuvOf(Triple rgb, uint32_t from, uint32_t to, bool inBody) {
    const int r = rgb.a, g = rgb.b, b = rgb.c;
    if (to == TOV_NV21 && isOneOf(from, {TOV_RGBA8888, TOV_BGRA8888})) {
        // Cuts toward zero, and chroma gets its 128 afterwards. The order counts for negative
        // values: -84.48 gives 44 this way, but cutting 43.52 would give 43.
        const auto cut = [](auto v) { return static_cast<int>(v); };
        const auto fr = static_cast<float>(r), fg = static_cast<float>(g), fb = static_cast<float>(b);
        if (inBody)
            return {clamped(cut(fr * 0.299f + fg * 0.587f + fb * 0.114f)),
                    clamped(cut(fr * -0.1687f + fg * -0.3313f + fb * 0.5f) + 128),
                    clamped(cut(fr * 0.5f + fg * -0.4187f + fb * -0.0813f) + 128)};
        // The rest of a row is summed in double, with the products of R and B fused into the sum.
        // Using the float sum above here would put some values off by one.
        const auto sum = [&](double wr, double wg, double wb) {
            return std::fma(double(b), wb, std::fma(double(r), wr, g * wg));
        };
        // Only Y is narrowed to float before the cut, which lifts a sum a hair below a whole
        // number back up to it. U and V are cut as doubles.
        return {clamped(cut(static_cast<float>(sum(0.299, 0.587, 0.114)))),
                clamped(cut(sum(-0.1687, -0.3313, 0.5)) + 128),
                clamped(cut(sum(0.5, -0.4187, -0.0813)) + 128)};
    }
    // The weights add up to 64, so grey keeps its value and has b - y = r - y = 0, which gives 128
    // for U and V.
    const int y = (19 * r + 38 * g + 7 * b) / 64;
    // The shifts round down, also below zero: red 255 gives Y = 75 and U = -675 >> 4 = -43, where
    // a division would give -42.
    int u = (b - y) * 9 >> 4, v = (r - y) * 91 >> 7;
    if (to == TOV_LPI422H) {
        // The two sources have different weights for this target. Pure blue has Y = 27, so BGRA
        // gives U = 228 >> 1 = 114 and V = -189 >> 3 = -24, while RGBA gives 128 and -20 before
        // the offset and the clamp.
        if (from == TOV_BGRA8888) u = (b - y) >> 1;
        v = from == TOV_BGRA8888 ? (r - y) * 7 >> 3 : (r - y) * 23 >> 5;
    }
    return {clamped(y), clamped(u + 128), clamped(v + 128)};
}

// The way back has three kinds of arithmetic: float weights for NV21 to BGRA, integers rounded
// once for a few pairs, and integers shifted product by product for the rest.
Triple rgbOf(Triple yuv, uint32_t from, uint32_t to, bool inBody) {
    const int y = yuv.a, u = yuv.b - 128, v = yuv.c - 128;
    if (from == TOV_NV21 && to == TOV_BGRA8888) {
        const auto fy = static_cast<float>(y), fu = static_cast<float>(u), fv = static_cast<float>(v);
        // Only G depends on the column. In the blocks of 16 each product is rounded before the
        // sum, while the rest of the row fuses them, which can end just below a whole number and
        // lose one in the cut.
        const float g =
            inBody ? (fv * -0.714f + fu * -0.344f) + fy : std::fma(fu, -0.344f, std::fma(fv, -0.714f, fy));
        return {clamped(static_cast<int>(std::fma(fv, 1.402f, fy))), clamped(static_cast<int>(g)),
                clamped(static_cast<int>(std::fma(fu, 1.772f, fy)))};
    }
    const bool rounds =
        (isOneOf(from, {TOV_NV12, TOV_NV21}) && to == TOV_BGR888) || (from == TOV_NV21 && to == TOV_RGBA8888);
    // Adds everything up in 32nds and then 16, half a unit, so the sum is rounded to the nearest
    // just once.
    if (rounds)
        return {clamped((32 * y + 45 * v + 16) >> 5), clamped((32 * y - 11 * u - 23 * v + 16) >> 5),
                clamped((32 * y + 57 * u + 16) >> 5)};
    // Shifts each product by itself, so each is rounded down. With U = 127 and V = 128, -11 >> 5
    // is -1 and G becomes Y + 1, where the sum above would give Y.
    return {clamped(y + (45 * v >> 5)), clamped(y - ((11 * u >> 5) + (23 * v >> 5))),
            clamped(y + (57 * u >> 5))};
}

void putPixel(Picture& dst, int x, int y, Triple p, uint8_t alpha) {
    const uint32_t to = dst.image.format;
    if (isOneOf(to, {TOV_BGR565, TOV_RGB565})) {
        // The channel in the five low bits is R for BGR565 and B for RGB565; the other one takes
        // the five high bits.
        const int low = to == TOV_BGR565 ? p.a : p.c, high = to == TOV_BGR565 ? p.c : p.a;
        // Green keeps six bits, split over both bytes. For 200 the low byte gets 0x40, the bits
        // 010, and the high byte gets 200 >> 5 = 6, the bits 110, together 50 = 200 >> 2.
        dst.at('5', x, y) = static_cast<uint8_t>(low >> 3 | (p.b << 3 & 0xE0));
        dst.at('6', x, y) = static_cast<uint8_t>((high & 0xF8) | p.b >> 5);
    } else if (isColor(to)) {
        dst.at('R', x, y) = p.a;
        dst.at('G', x, y) = p.b;
        dst.at('B', x, y) = p.c;
        if (isOneOf(to, {TOV_BGRA8888, TOV_RGBA8888})) dst.at('A', x, y) = alpha;
        if (to == TOV_ARGB8888) dst.at('A', x, y) = 255;
    } else {
        const Layout& l = layoutOf(to);
        dst.at('Y', x, y) = p.a;
        // Chroma comes from the first pixel of the block that shares it, without averaging. The
        // others write their Y and stop here.
        if (x % l.sharedX || y % l.sharedY) return;
        dst.at('U', x, y) = p.b;
        dst.at('V', x, y) = p.c;
    }
}

// Sets the expected result in dst, which must start with the same bytes as the picture under test,
// because columns and rows that the conversion leaves are not touched here either.
void convertPlainly(Picture& src, Picture& dst, uint8_t alpha) {
    const uint32_t from = src.image.format, to = dst.image.format;
    const int width = dst.image.width, height = dst.image.height;
    const int columns = leavesColumn(from, to) ? width & ~1 : width;
    const int rows = leavesRow(from, to) ? height & ~1 : height;
    // For colour sources the last 1 to 8 pixels count as the rest, even at a multiple of eight:
    // width 8 has no block and width 9 has one. For YUV sources width 16 is a whole block, and 18
    // leaves 2 pixels.
    const int body = isColor(from) ? (width - 1) / 8 * 8 : width / 16 * 16;
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            // In a packed row of odd width the last pixel lacks half of its chroma, so it uses
            // that of the pair before: at width 5, pixel 4 reads the chroma of pixel 2.
            const int chromaX = isPacked(from) && width % 2 && x == width - 1 ? x - 2 : x;
            // From I444 to YUYV both rows of a pair take the chroma of the even one, although the
            // source has its own for each row.
            const int chromaY = from == TOV_I444 && to == TOV_YUYV ? y & ~1 : y;
            Triple p = isColor(from) ? Triple{src.at('R', x, y), src.at('G', x, y), src.at('B', x, y)}
                                     : Triple{src.at('Y', x, y), src.at('U', chromaX, chromaY),
                                              src.at('V', chromaX, chromaY)};
            if (isColor(from) && !isColor(to)) p = yuvOf(p, from, to, x < body);
            if (!isColor(from) && isColor(to)) p = rgbOf(p, from, to, x < body);
            putPixel(dst, x, y, p, alpha);
        }
}

/// Says where two pictures of one shape differ first.
testing::AssertionResult same(const Picture& got, const Picture& expected) {
    for (size_t p = 0; p < 3; ++p) {
        const auto& [a, b] = std::pair(got.planes[p], expected.planes[p]);
        // Compares the gaps between rows as well, so stray writes there count as differences. Both
        // planes must have the same length, since the end of b isn't checked.
        const auto at = std::mismatch(a.begin(), a.end(), b.begin());
        // Also skips planes that the format doesn't use. They are empty and have a pitch of 0, by
        // which the lines below would divide.
        if (at.first == a.end()) continue;
        const auto byte = static_cast<int>(at.first - a.begin());
        return testing::AssertionFailure()
               << got.image.width << " x " << got.image.height << ", plane " << p << ", row "
               << byte / got.image.pitches[p] << ", byte " << byte % got.image.pitches[p] << ": "
               << int{*at.first} << " instead of " << int{*at.second};
    }
    return testing::AssertionSuccess();
}

testing::AssertionResult asPlain(uint32_t from, uint32_t to, int width, int height, int gap) {
    // The plain copy starts with the bytes of dst, whose seed differs from that of src, so a byte
    // left alone or written by mistake can be told apart.
    Picture src(from, width, height, 1, gap), dst(to, width, height, 2, gap), plain = dst;
    if (qcvColorCvt(&src.image, &dst.image, 77) != 0) return testing::AssertionFailure() << "refused";
    convertPlainly(src, plain, 77);
    return same(dst, plain);
}

TEST(EveryPair, IsWhatThePlainConverterGives) {
    forEveryPair([](uint32_t from, uint32_t to) {
        // Stops at the first size that fails, so a broken pair gives one message and not hundreds.
        testing::AssertionResult good = testing::AssertionSuccess();
        for (int width = 2; good && width <= 40; ++width)
            for (const int height : {2, 3, 4, 5, 16, 17})
                if (good) good = asPlain(from, to, width, height, 5);
        // Wider than what is worked on at a time.
        for (const int width : {511, 512, 513, 1024, 1027, 1040})
            if (good) good = asPlain(from, to, width, 3, 0);
        EXPECT_TRUE(good);
    });
}

TEST(EveryPair, IsOneOfThese) {
    int supported = 0;
    for (const Layout& from : kLayouts)
        for (const Layout& to : kLayouts) {
            // 16 x 16 is large enough for the pairs in the list, so a refusal here is about the
            // formats and not about the size.
            Picture src(from.format, 16, 16, 1, 0), dst(to.format, 16, 16, 2, 0);
            const int32_t status = qcvColorCvt(&src.image, &dst.image, 0);
            EXPECT_TRUE(status == 0 || status == -2);
            supported += status == 0;
        }
    int listed = 2;  // to and from NV41
    forEveryPair([&](uint32_t, uint32_t) { ++listed; });
    // Compares counts alone. That the listed pairs are accepted follows from the test above, so
    // together they also catch a pair that is supported but not listed.
    EXPECT_EQ(supported, listed);
}

TEST(EveryPair, HasALeastSize) {
    const struct {
        uint32_t from, to;
        int width, height;
    } cases[] = {
        {TOV_RGB888, TOV_BGR888, 1, 1},    {TOV_RGBA8888, TOV_BGR888, 1, 1},  {TOV_RGB888, TOV_YV24, 1, 1},
        {TOV_RGB888, TOV_BGR565, 2, 2},    {TOV_BGR888, TOV_YUYV, 2, 1},      {TOV_BGR888, TOV_I422H, 2, 1},
        {TOV_BGR888, TOV_NV21, 2, 2},      {TOV_RGBA8888, TOV_LPI422H, 2, 2}, {TOV_YUYV, TOV_RGB888, 2, 1},
        {TOV_LPI422H, TOV_RGBA8888, 2, 2}, {TOV_YV12, TOV_BGR888, 2, 2},      {TOV_I420, TOV_NV21, 2, 2}};
    for (const auto& c : cases) {
        const auto convert = [&](int width, int height) {
            // The gap has to be 0, as one of the heights tried is 0: the size of plane 0 is then
            // -1 * pitch + bytes, which is 0 just when the pitch equals the bytes of a row.
            Picture src(c.from, width, height, 1, 0), dst(c.to, width, height, 2, 0), before = dst;
            const int32_t status = qcvColorCvt(&src.image, &dst.image, 0);
            // A refusal must come before the first write, so the destination has to be as it was.
            EXPECT_TRUE(status == 0 || same(dst, before));
            return status;
        };
        SCOPED_TRACE(testing::Message() << std::hex << c.from << " to " << c.to);
        EXPECT_EQ(convert(c.width, c.height), 0);
        EXPECT_EQ(convert(c.width - 1, 2), -2);
        EXPECT_EQ(convert(2, c.height - 1), -2);
    }
}

TEST(EveryPair, RoundsTheExactWeightsByColumn) {
    Picture nv21(TOV_NV21, 18, 2, 1, 0), bgra(TOV_BGRA8888, 18, 2, 1, 0);
    std::fill(nv21.planes[0].begin(), nv21.planes[0].end(), uint8_t{2});
    // Even bytes are V, 108 - 128 = -20, and odd ones U, 123 - 128 = -5. With Y = 2 the exact G is
    // 2 + 14.28 + 1.72 = 18, right where rounding decides.
    for (size_t i = 0; i < 18; ++i) nv21.planes[1][i] = i % 2 ? 123 : 108;
    ASSERT_EQ(qcvColorCvt(&nv21.image, &bgra.image, 0), 0);
    // Of 18 columns the first 16 form a block. Column 15 is its last one and gets 18, while the
    // fused sum in column 16 falls just short and is cut to 17.
    EXPECT_EQ(bgra.at('G', 15, 0), 18);
    EXPECT_EQ(bgra.at('G', 16, 0), 17);

    Picture rgba(TOV_RGBA8888, 9, 2, 1, 0), luma(TOV_NV21, 9, 2, 1, 0);
    // Grey 37 should keep its value, as the weights add up to 1. The float sum in the first eight
    // columns falls just short and gives 36, and the ninth, narrowed from double, gives 37.
    std::fill(rgba.planes[0].begin(), rgba.planes[0].end(), uint8_t{37});
    ASSERT_EQ(qcvColorCvt(&rgba.image, &luma.image, 0), 0);
    EXPECT_EQ(luma.at('Y', 7, 0), 36);
    EXPECT_EQ(luma.at('Y', 8, 0), 37);
}

// Pitches are often the width alone. Then an odd row has no room for half of its last pair, and writing it
// anyway would spoil the first pair of the next row, which another thread may have finished.
TEST(EveryPair, KeepsToItsRowsWhenTheyEndWithinAPair) {
    QcvColorCvtThreadRecord* const threads = qcvColorCvtInit_MultiThreads(nullptr);
    ASSERT_TRUE(threads);
    const int width = 35, height = 64;
    Picture src(TOV_BGR888, width, height, 1, 0), roomy(TOV_NV21, width, height, 2, 0), tight = roomy;
    // Rows of 35 bytes hold 17 pairs and the V of the last one, 32 rows in 1120 bytes. The picture
    // in roomy has 36 bytes a row, with room for that U.
    tight.planes[1].resize(size_t{width} * height / 2);
    tight.planes[1].shrink_to_fit();
    // Has to be taken after the vector was resized and shrunk, since both may move its bytes.
    tight.image.planes[1] = tight.planes[1].data();
    tight.image.pitches[1] = width;
    ASSERT_EQ(qcvColorBGR888toNV21u8(&src.image, &roomy.image), 0);
    ASSERT_EQ(qcvColorCvtProcess_MultiThreads(threads, &src.image, &tight.image, nullptr), 0);
    for (int y = 0; y < height / 2; ++y)
        EXPECT_TRUE(std::equal(&tight.planes[1][size_t(y * width)],
                               &tight.planes[1][size_t(y * width)] + width,
                               &roomy.planes[1][size_t(y * (width + 1))]))
            << "row " << y;
    EXPECT_EQ(qcvColorCvtUnInit_MultiThreads(nullptr, threads), 0);
}

TEST(EveryPair, BlocksWithoutGapsAreTheSame) {
    const int width = 18, height = 7;
    const auto picture = [&](uint32_t format) { return Picture(format, width, height, 1, 0); };
    // Puts the planes one after another, as the functions that take bare pointers expect them,
    // with at most chroma bytes from each plane after the first. 1000 is more than these planes
    // have, so it means the whole of them.
    const auto joined = [](const Picture& p, size_t chroma) {
        std::vector<uint8_t> all = p.planes[0];
        for (size_t i = 1; i < 3; ++i)
            all.insert(all.end(), p.planes[i].begin(),
                       p.planes[i].begin() + static_cast<ptrdiff_t>(std::min(chroma, p.planes[i].size())));
        return all;
    };
    Picture yuyv = picture(TOV_YUYV), nv21 = picture(TOV_NV21), nv12 = picture(TOV_NV12);
    // Copied before the plain converter changes nv21, so both start with the same bytes.
    std::vector<uint8_t> out = joined(nv21, 1000);
    convertPlainly(yuyv, nv21, 0);
    ASSERT_EQ(qcvColorYUYVtoNV21u8(yuyv.planes[0].data(), out.data(), width, height), 0);
    EXPECT_EQ(out, joined(nv21, 1000));
    convertPlainly(yuyv, nv12, 0);
    ASSERT_EQ(qcvColorYUYVtoNV12u8(yuyv.planes[0].data(), out.data(), width, height), 0);
    EXPECT_EQ(out, joined(nv12, 1000));

    Picture rgb = picture(TOV_RGB888), bgr = picture(TOV_BGR888);
    convertPlainly(rgb, bgr, 0);
    std::vector<uint8_t> swapped(bgr.planes[0].size());
    ASSERT_EQ(qcvColorRGB888toBGR888u8(rgb.planes[0].data(), swapped.data(), width, height), 0);
    EXPECT_EQ(swapped, bgr.planes[0]);

    // Three whole rows of chroma for seven of luma; the last one is used twice.
    Picture yv12(TOV_YV12, width, height - 1, 1, 0);
    Picture even(TOV_NV21, width, height - 1, 2, 0);
    convertPlainly(yv12, even, 0);
    std::vector<uint8_t> in = yv12.planes[0];
    // Adds a seventh row of luma that yv12, made with six rows, doesn't have. Its value 99 is
    // looked for at the end of the luma in the result.
    in.insert(in.end(), size_t{width}, 99);
    const size_t v = in.size();
    in.resize(v + size_t{width} * height / 2);
    std::copy(yv12.planes[1].begin(), yv12.planes[1].end(), &in[v]);
    // The second chroma plane starts after 18 * 7 / 4 = 31 bytes, although the three rows of 9 in
    // the first one fill just 27. The 4 bytes between them belong to no whole row.
    std::copy(yv12.planes[2].begin(), yv12.planes[2].end(), &in[v + size_t{width} * height / 4]);
    ASSERT_EQ(qcvColorYV12toNV21u8(in.data(), out.data(), width, height), 0);
    EXPECT_TRUE(std::equal(even.planes[0].begin(), even.planes[0].end(), out.begin()));
    EXPECT_EQ(out[v - 1], 99);
    EXPECT_TRUE(std::equal(even.planes[1].begin(), even.planes[1].end(), &out[v]));
    // Seven rows of luma need four of chroma in NV21, so the fourth has to repeat the third.
    EXPECT_TRUE(std::equal(&out[v + 2 * width], &out[v + 3 * width], &out[v + 3 * width]));
}

}  // namespace
}  // namespace tov
