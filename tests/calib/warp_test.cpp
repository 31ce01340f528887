/*
 * Runs small synthetic images through the rectification and warp calls and compares the output
 * with values worked out by hand. Whole-pipeline tests wrap guarded planes with gray(), take a
 * calibration record from straightPair(), and read either the drawn pixels or the rotation
 * returned in the found parameters. The WarpImage tests skip calibration and hand
 * findRectifyIMGMultiThread() ready-made maps from Shift. Image structs and map planes here borrow
 * their memory, so the plane, array or Shift behind them has to outlive the call.
 */
#include "calib/warp.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;
using Image = __tag_PXFR_OFFSCREEN;

// The returned image points into the plane's own memory and carries its pitch, so the plane has to
// stay alive for as long as the image is used.
Image gray(GuardedPlane<uint8_t>& plane) {
    const Plane<uint8_t> p = plane;
    return {TOV_GRAY8, p.width, p.height, {p.data}, {static_cast<int32_t>(p.pitch)}};
}

/// Two equal cameras side by side, without distortion.
_tagRecCalibParam straightPair(float cx, float cy) {
    // Zeroing the record first is what makes the pair straight: whatever is not set below, such as
    // the other two parts of the translation from v[27] on, stays 0.
    _tagRecCalibParam r{};
    // The second camera's values start ten places after the first one's, so the same four offsets
    // serve both.
    for (const int camera : {0, 10}) {
        r.v[camera] = r.v[camera + 1] = 50;
        r.v[camera + 2] = cx;
        r.v[camera + 3] = cy;
    }
    r.v[26] = -60;
    return r;
}

TEST(RectifyImages, StraightCamerasKeepTheirImages) {
    // The second destination is 10 columns and 6 rows larger than the source, which gives margins
    // of 10 / 2 = 5 and 6 / 2 = 3.
    GuardedPlane<uint8_t> src(40, 30), dst1(40, 30), dst2(50, 36);
    const Image from = gray(src);
    Image to1 = gray(dst1), to2 = gray(dst2);
    _tagRecParameters found;
    const _tagRecCalibParam record = straightPair(19.5f, 14.5f);
    ASSERT_EQ(KSSC_WTRectification_W(&from, &from, record.v, &to1, &to2, &found), 0);
    const Plane<const uint8_t> s = src, d1 = dst1, d2 = dst2;
    for (int y = 0; y < 36; ++y) {
        for (int x = 0; x < 50; ++x) {
            // A larger destination holds the image in its middle. Values are cut, not rounded.
            const int u = x - 5, v = y - 3;
            // The last source column and row are left out because sampling needs a neighbour to
            // the right and below. For a width of 40, u = 38 still has one and u = 39 does not.
            // Outside, the tolerance is 0, so the margin must be exactly black.
            const bool inside = u >= 0 && v >= 0 && u < 39 && v < 29;
            ASSERT_NEAR(d2.at(x, y), inside ? s.at(u, v) : 0, inside ? 1 : 0) << x << ' ' << y;
            // The loops run over the larger destination; the first one ends at 40 by 30 and must
            // not be read beyond that.
            if (x >= 40 || y >= 30) continue;
            ASSERT_NEAR(d1.at(x, y), x < 39 && y < 29 ? s.at(x, y) : 0, 1);
        }
    }
}

/// In earlier versions, the margins of a larger second image shrank with the scale.
TEST(RectifyImages, EarlierVersionsScaledTheMargins) {
    // The source is halved on its way to 40 by 30. The second destination has 16 columns and 8
    // rows more than the first, so a margin at full size is 8 and 4.
    GuardedPlane<uint8_t> src(80, 60), dst1(40, 30), dst2(56, 38);
    for (int y = 0; y < 60; ++y) {
        // The largest value is 2 * 79 + 59 = 217, so the ramp does not wrap. One destination pixel
        // is two source pixels, a step of 4 along x and 2 along y, so a margin that is off by one
        // pixel exceeds the tolerance of 1.
        for (int x = 0; x < 80; ++x) src.plane().at(x, y) = static_cast<uint8_t>(2 * x + y);
    }
    const Image from = gray(src);
    Image to1 = gray(dst1), to2 = gray(dst2);
    const _tagRecCalibParam record = straightPair(39, 29);
    _tagRecParameters found;
    // The margin is a factor here: 2 gives column 8 and row 4, the full margins, while 1 gives
    // column 4 and row 2, the same margins times the scale of one half.
    for (const auto& [draw, margin] :
         {std::pair{&KSSC_WTRectification_W, 2}, {&KSSC_WTRectification_W_ori, 1}}) {
        ASSERT_EQ(draw(&from, &from, record.v, &to1, &to2, &found), 0);
        for (int x = 0; x < 39; ++x)
            ASSERT_NEAR(dst2.plane().at(x + 4 * margin, 2 * margin), dst1.plane().at(x, 0), 1) << x;
    }
}

/// They took small parts of a translation for noise only together with the depth.
TEST(RectifyImages, EarlierVersionsKeptSingleSmallParts) {
    GuardedPlane<uint8_t> src(40, 30), dst(40, 30);
    const Image from = gray(src);
    Image to = gray(dst);
    const struct {
        decltype(&KSSC_WTRectification) draw;
        // counts is the translation that should remain once small parts are dropped. With a depth
        // of 0.2, the _ori function keeps 0.04; with a depth of 0.03 it drops both.
        Vec3 translation, counts;
    } cases[] = {{KSSC_WTRectification, {0.04, -0.5, 0.2}, {0, -0.5, 0.2}},
                 {KSSC_WTRectification_ori, {0.04, -0.5, 0.2}, {0.04, -0.5, 0.2}},
                 {KSSC_WTRectification_ori, {0.04, -0.5, 0.03}, {0, -0.5, 0}},
                 {KSSC_WTRectification_ori, {0.5, 0.04, 0.03}, {0.5, 0, 0}}};
    for (const auto& c : cases) {
        _tagRecCalibParam record = straightPair(19.5f, 14.5f);
        for (size_t i = 0; i < 3; ++i) record.v[26 + i] = static_cast<float>(c.translation[i]);
        _tagRecParameters found;
        // Both results may land in the same image, as the test looks at the rotation alone.
        ASSERT_EQ(c.draw(&from, &from, record.v, &to, &to, &found), 0);
        Mat3 turn;
        std::copy_n(found.rotation, 9, turn.m.begin());
        // The rotation lays the baseline that was really used along x or y. Turning the expected
        // one gives a vector on that axis only if the two have the same direction.
        const Vec3 baseline = turn * c.counts;  // lies along an axis
        // On an axis, the larger of the two components equals the whole length. Had 0.04 been kept
        // where it should be dropped, the vector would lie askew and its largest component would
        // fall short by about 0.001, far more than 1e-6.
        EXPECT_NEAR(std::max(std::fabs(baseline[0]), std::fabs(baseline[1])), length(c.counts), 1e-6)
            << &c - cases;
    }
}

TEST(RectifyImages, TablesComeWithMeansOfFour) {
    GuardedPlane<uint8_t> src(40, 30), dst(40, 30);
    const Image from = gray(src);
    Image to = gray(dst);
    _tagRecParameters found;
    _tagRecCalibParam record = straightPair(19.5f, 14.5f);
    // Half a pixel keeps the reading point away from pixel borders, so small float errors in the
    // map can't change which four pixels are averaged, and the means can be compared exactly.
    record.v[12] += 0.5f;  // the second image lies half a pixel off, in the middle of the four
    record.v[13] += 0.5f;
    const float zero[11] = {};
    ASSERT_EQ(KSSC_WTRectificationUsingTable(&from, &from, record.v, &to, &to, &found, true, zero, zero), 0);
    const Plane<const uint8_t> s = src, d = dst;
    // Stopping one short of 30 rows and 40 columns keeps y + 1 and x + 1 inside the source.
    for (int y = 0; y < 29; ++y) {
        for (int x = 0; x < 39; ++x)
            ASSERT_EQ(d.at(x, y), (s.at(x, y) + s.at(x + 1, y) + s.at(x, y + 1) + s.at(x + 1, y + 1)) / 4);
    }
}

/// Maps that read (x + dx, y + dy).
struct Shift {
    // The planes point into these two vectors. A copied Shift would still point into the vectors
    // of the one it was copied from.
    std::vector<float> x, y;
    MapPlanes planes;

    Shift(int w, int h, float dx, float dy) {
        for (int j = 0; j < h; ++j) {
            for (int i = 0; i < w; ++i) {
                x.push_back(static_cast<float>(i) + dx);
                y.push_back(static_cast<float>(j) + dy);
            }
        }
        const ptrdiff_t pitch = w * ptrdiff_t{sizeof(float)};
        // Set after the loops, because push_back may move the data while the vectors grow.
        planes = {{x.data(), w, h, pitch}, {y.data(), w, h, pitch}, {}};
    }
};

TEST(WarpImage, SamplesBetweenPixels) {
    uint8_t pixels[] = {0, 100, 200, 40, 80, 120, 255, 255, 255}, out[9];
    const Image src{TOV_GRAY8, 3, 3, {pixels}, {3}};
    Image dst{TOV_GRAY8, 3, 3, {out}, {3}};
    const struct {
        float dx, dy;
        Sampling sampling;
        uint8_t first;
    } cases[] = {{0.25f, 0.5f, Sampling::bilinear, 37},  // (25 + 50) / 2, cut
                 {0.25f, 0.5f, Sampling::box, 55},       // (0 + 100 + 40 + 80) / 4
                 {-0.5f, 0, Sampling::bilinear, 0},      // counts as the first column
                 {-0.5f, 1, Sampling::bilinear, 40},    {-1, 0, Sampling::box, 0},
                 {0, 1.5f, Sampling::bilinear, 147}};  // (40 + 255) / 2
    for (const auto& c : cases) {
        // The temporary Shift lives until the end of the full expression, so its planes stay valid
        // throughout the call.
        ASSERT_EQ(findRectifyIMGMultiThread(nullptr, src, Shift(3, 3, c.dx, c.dy).planes, dst, c.sampling),
                  Status::ok);
        EXPECT_EQ(out[0], c.first) << &c - cases;
        // In each case the last pixel reads from the last row or beyond it, where the row below is
        // missing, so it has to come out black.
        EXPECT_EQ(out[8], 0);
    }
    // A single pixel has no neighbours to mix it with.
    const Image one{TOV_GRAY8, 1, 1, {pixels + 8}, {1}};
    // The source pixel is 255 and out[0] still holds 147 from the last case, so a 0 can only come
    // from this call writing it. The map is also smaller than the destination.
    ASSERT_EQ(findRectifyIMGMultiThread(nullptr, one, Shift(1, 1, -0.5f, -0.5f).planes, dst, Sampling::box),
              Status::ok);
    EXPECT_EQ(out[0], 0);
}

/// Smaller maps, odd sizes and full-range colours; the guards see every byte written beside the image.
TEST(WarpImage, StaysInsideEveryFormat) {
    for (const auto& [w, h] : test::kTrickySizes) {
        for (const Sampling sampling : {Sampling::box, Sampling::bilinear}) {
            // The map is two columns wider than the image and, unless the height is 1, one row
            // shorter, so neither size may be taken for the other.
            const Shift map(w + 2, std::max(h - 1, 1), 0.3f, -0.7f);
            // Three bytes per pixel suit BGR, the widest of the formats; gray and luma use the
            // first w bytes of a row.
            GuardedPlane<uint8_t> from(3 * w, h), to(3 * w, h, 2);
            // Chroma comes in pairs for 2 by 2 pixels, and an odd last column or row has none: a
            // width of 5 leaves 4 bytes, a height of 5 leaves 2 rows.
            GuardedPlane<uint8_t> chromaFrom(w / 2 * 2, h / 2, 3), chromaTo(w / 2 * 2, h / 2, 4);
            const auto image = [&](uint32_t format, GuardedPlane<uint8_t>& a, GuardedPlane<uint8_t>& b) {
                const Plane<uint8_t> p = a, q = b;
                return Image{format,
                             w,
                             h,
                             {p.data, q.data},
                             {static_cast<int32_t>(p.pitch), static_cast<int32_t>(q.pitch)}};
            };
            for (const uint32_t format : {TOV_BGR888, TOV_GRAY8, TOV_NV21}) {
                Image dst = image(format, to, chromaTo);
                EXPECT_EQ(findRectifyIMGMultiThread(nullptr, image(format, from, chromaFrom), map.planes, dst,
                                                    sampling),
                          Status::ok);
            }
        }
    }
}

TEST(WarpImage, MovesChromaWithLuma) {
    // Chroma right behind the luma, as images without a second plane have it.
    std::vector<uint8_t> src(16 * 12 * 3 / 2), dst(src.size(), 7);
    // The 288 bytes hold 192 of luma and 96 of chroma. Values wrap after 255, but those compared
    // below lie before that.
    std::iota(src.begin(), src.end(), uint8_t{0});
    const Image from{TOV_NV21, 16, 12, {src.data()}, {16}};
    Image to{TOV_NV21, 16, 12, {dst.data()}, {16}};
    ASSERT_EQ(findRectifyIMGMultiThread(nullptr, from, Shift(16, 12, 4, 2).planes, to, Sampling::bilinear),
              Status::ok);
    EXPECT_EQ(to.planes[1], dst.data() + 12 * 16);  // for whoever reads it next
    EXPECT_EQ(to.pitches[1], 16);
    EXPECT_EQ(dst[0], src[2 * 16 + 4]);
    // A luma shift of 4 columns and 2 rows is 2 pairs and 1 row in chroma. Two pairs are 4 bytes,
    // so the first chroma byte comes from row 12 + 1 and byte 4.
    EXPECT_EQ(dst[12 * 16], src[13 * 16 + 4]);
    EXPECT_EQ(dst[12 * 16 + 1], src[13 * 16 + 5]);
    EXPECT_EQ(dst[15], 7);  // outside the source it stays
    ASSERT_EQ(findRectifyIMGMultiThread(nullptr, from, Shift(16, 12, 4, 2).planes, to, Sampling::box),
              Status::ok);
    // Box sampling paints what lies outside instead of leaving it: luma becomes 0 and chroma 128,
    // which together are black.
    EXPECT_EQ(dst[15], 0);
    EXPECT_EQ(dst[12 * 16 + 15], 128);
}

TEST(RectifyImages, GrayImagesGoBackWhereTheyCameFrom) {
    uint8_t pixels[] = {10, 20, 30, 41}, out[12];
    const float tx[] = {0.3f, 0.3f, 0.3f, 0.3f}, ty[] = {0.7f, 0.7f, 0.7f, 0.7f};
    const Image src{TOV_GRAY8, 2, 2, {pixels}, {2}};
    Image dst{TOV_GRAY8, 4, 3, {out}, {4}}, narrow{TOV_GRAY8, 1, 3, {out}, {1}};
    // The four source pixels all go to (0.3, 0.7), and each adds to the four pixels around that
    // point without weights. The mean is (10 + 20 + 30 + 41) / 4 = 25, cut; pixels that receive
    // nothing become 0.
    ASSERT_EQ(tovRemapBack_Gray(&src, &dst, tx, ty), 0);
    const uint8_t expected[] = {25, 25, 0, 0, 25, 25, 0, 0, 0, 0, 0, 0};
    EXPECT_TRUE(std::equal(out, out + 12, expected));
    // With a single column, the right half of those neighbours falls outside and has to be dropped
    // rather than wrap into the next row.
    ASSERT_EQ(tovRemapBack_Gray(&src, &narrow, tx, ty), 0);
    EXPECT_EQ(out[0], 25);
    EXPECT_EQ(out[2], 0);

    // A ramp comes back in its place; each pixel is the mean of up to four.
    GuardedPlane<uint8_t> ramp(64, 48), back(64, 48);
    const Plane<uint8_t> r = ramp, b = back;
    for (int y = 0; y < 48; ++y) {
        for (int x = 0; x < 64; ++x) r.at(x, y) = static_cast<uint8_t>(3 * x + y);
    }
    const Image rectified = gray(ramp);
    Image original = gray(back);
    // Equal cameras and a rotation that turns nothing make the way back an identity, so the ramp
    // should return unmoved.
    _tagRecParameters found{
        {60, 60, 31.5f, 23.5f}, 0, {60, 60, 31.5f, 23.5f}, 0, {}, {1, 0, 0, 0, 1, 0, 0, 0, 1}, 64, 48, 0, 0};
    ASSERT_EQ(KSSC_WTiRectTele(&rectified, &original, &found), 0);
    // Neighbours differ by 3 along x and 1 along y, so a mean over adjacent pixels stays within 3
    // + 1 = 4.
    for (int x = 1; x < 64; ++x) EXPECT_NEAR(b.at(x, 20), r.at(x, 20), 4);
}

TEST(RectifyImages, ReportMissingMemory) {
    GuardedPlane<uint8_t> src(40, 30), dst(40, 30);
    const Image from = gray(src);
    Image to = gray(dst);
    const _tagRecCalibParam record = straightPair(19.5f, 14.5f);
    int refused = 0;
    // Each round lets a later allocation fail. Once n exceeds the number that the call makes, none
    // has failed and the loop ends.
    for (int n = 1;; ++n) {
        const test::FailAllocation fail(n);
        _tagRecParameters found;
        const int32_t result = KSSC_WTRectification_W(&from, &from, record.v, &to, &to, &found);
        if (!fail.happened()) break;
        // Without memory for the workers, the calling thread does it all.
        EXPECT_TRUE(result == 0 || result == 4);
        refused += result == 4;
    }
    EXPECT_EQ(refused, 2);  // the two maps
}

TEST(RectifyImages, RefusesWhatItCannotDraw) {
    uint8_t pixels[64] = {};
    const _tagRecCalibParam record = straightPair(2, 2);
    _tagRecParameters found;
    const Image src{TOV_I420, 4, 4, {pixels}, {4}}, nothing{TOV_GRAY8, 4, 4, {}, {4}};
    Image dst{TOV_I420, 4, 4, {pixels}, {4}};
    EXPECT_EQ(KSSC_WTRectification(&src, &src, record.v, &dst, &dst, &found), 3);
    // The other images have a format that is refused as well, so the 2 shows that missing pixels
    // are reported ahead of the format.
    EXPECT_EQ(KSSC_WTRectification(&nothing, &src, record.v, &dst, &dst, &found), 2);
    EXPECT_EQ(createK3DImg(4, 2, TOV_NV12), nullptr);
    Image* const image = createK3DImg(4, 2, TOV_GRAY8);
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(image->pitches[0], 4);
    EXPECT_EQ(std::accumulate(image->planes[0], image->planes[0] + 8, 0), 0);
    FreeK3DImage(image);
    for (const auto& [format, pitch] : {std::pair{TOV_BGR888, 12}, {TOV_YUV, 12}, {TOV_NV21, 4}}) {
        Image* const colour = createK3DImg(4, 2, format);
        ASSERT_NE(colour, nullptr);
        // The second plane starts width * height = 4 * 2 = 8 bytes after the first, also for the
        // formats whose rows take 12 bytes.
        EXPECT_EQ(colour->planes[1], colour->planes[0] + 8);
        EXPECT_EQ(colour->pitches[0], pitch);
        EXPECT_EQ(colour->pitches[1], pitch);
        FreeK3DImage(colour);
    }
}

}  // namespace
}  // namespace tov
