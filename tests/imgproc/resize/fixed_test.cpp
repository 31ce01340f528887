/*
 * Compares the fixed-point resizers with a slow model that computes every output sample
 * separately. Steps gives the source position and weight along one axis, and the packed and YUV
 * tests combine one for columns with one for rows. YuvImage describes where luma and chroma lie,
 * which lets one check, expectResized, serve all the layout conversions: luma is interpolated,
 * chroma is copied from the nearest earlier position. The remaining tests cover regions, coarser
 * steps and sources of a single pixel.
 */
#include <functional>

#include "support/guarded_plane.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Five words, or 20 bytes, for each output column. This covers the largest request below, RGBA
// with 4 + 4 * 4 bytes per column; the calls pass the smaller size they need.
std::vector<uint32_t> scratchFor(int width) { return std::vector<uint32_t>(static_cast<size_t>(5 * width)); }

/// Fixed-point steps of one axis: the pixel before each position and its weight in 256ths.
struct Steps {
    std::vector<int> first, weight;

    Steps(int source, int destination) {
        int64_t p = 0;
        // Positions have 16 fraction bits and the step is rounded down. From 4 to 8 samples the
        // step is 32768, giving 0, 0.5, 1, 1.5 and so on. The step is added to p even after p was
        // moved back below, so later positions continue from the new place.
        for (int i = 0; i < destination; ++i, p += (int64_t{source} << 16) / destination) {
            // Interpolation reads first and first + 1, so first may be at most source - 2. A
            // position on or past the last sample goes back to the one before it with full weight.
            // The source needs at least two samples, since one would give first = -1.
            if (p >= int64_t{source - 1} << 16) p = int64_t{source - 2} << 16;
            first.push_back(static_cast<int>(p >> 16));
            // The weight belongs to the left sample and the right one gets 256 minus it. A
            // position of 1.5 gives (2 * 65536 - 98304) >> 8 = 128, and a whole position gives
            // 256.
            weight.push_back(static_cast<int>((((p >> 16) + 1) * 65536 - p) >> 8));
        }
    }
};

TEST(ResizePacked, EqualsTheFormulaInEveryChannel) {
    // The pairs cover enlarging, shrinking, both at once and equal sizes. Even 31 to 31 is no
    // plain copy: the last position, 30, falls back to column 29.
    const struct {
        int srcWidth, srcHeight, dstWidth, dstHeight;
    } sizes[] = {{4, 4, 8, 8},    {31, 9, 31, 9},  {64, 33, 32, 11},
                 {7, 50, 90, 13}, {100, 3, 3, 90}, {131, 42, 37, 10}};
    for (const auto& s : sizes) {
        for (const int channels : {3, 4}) {
            GuardedPlane<uint8_t> src(channels * s.srcWidth, s.srcHeight, 1);
            GuardedPlane<uint8_t> dst(channels * s.dstWidth, s.dstHeight, 2);
            auto scratch = scratchFor(s.dstWidth);
            const auto resize = channels == 3 ? qcvResizeRGB888Bilinear : qcvResizeRGBA8888Bilinear;
            // The scratch size is in bytes and exactly what is needed: 16 per output column for
            // three channels and 20 for four.
            ASSERT_EQ(resize(scratch.data(), (4 + 4 * channels) * s.dstWidth, src.plane().data, s.srcWidth,
                             s.srcHeight, static_cast<int32_t>(src.plane().pitch), dst.plane().data,
                             s.dstWidth, s.dstHeight, static_cast<int32_t>(dst.plane().pitch)),
                      0);
            const Steps across(s.srcWidth, s.dstWidth), down(s.srcHeight, s.dstHeight);
            for (size_t y = 0; y < static_cast<size_t>(s.dstHeight); ++y) {
                for (size_t i = 0; i < static_cast<size_t>(channels * s.dstWidth); ++i) {
                    const size_t x = i / static_cast<size_t>(channels);
                    const int c = static_cast<int>(i) % channels;
                    const auto along = [&](int row) {
                        // Index of channel c in the left pixel. The same channel of the right
                        // pixel lies a whole pixel further, not one byte.
                        const int left = channels * across.first[x] + c;
                        return src.plane().at(left, row) * across.weight[x] +
                               src.plane().at(left + channels, row) * (256 - across.weight[x]);
                    };
                    // The weights of each direction add up to 256, so the product has a scale of
                    // 65536 and the shift by 16 removes it. The fraction is dropped, not rounded,
                    // and only once at the end; rounding after each direction would give other
                    // values.
                    const int expected = (along(down.first[y]) * down.weight[y] +
                                          along(down.first[y] + 1) * (256 - down.weight[y])) >>
                                         16;
                    ASSERT_EQ(dst.plane().at(static_cast<int>(i), static_cast<int>(y)), expected)
                        << channels << " channels, " << s.srcWidth << " to " << s.dstWidth << ", at " << x
                        << ", " << y;
                }
            }
        }
    }
}

/// The documented way of the positions at the right edge.
TEST(ResizePacked, FallsBackBeforeTheLastColumn) {
    const uint8_t src[] = {0, 0, 0, 10, 10, 10, 20, 20, 20, 40, 40, 40};
    uint8_t dst[24];
    auto scratch = scratchFor(8);
    ASSERT_EQ(qcvResizeRGB888Bilinear(scratch.data(), 128, src, 4, 1, 12, dst, 8, 1, 24), 0);
    // The step is half a pixel. Output 5 lies at 2.5, between 20 and 40, and gives 30. Output 6
    // would lie at 3, the last column, so it goes back to 2 and gives 20, and output 7 follows at
    // 2.5 with 30 again.
    const int expected[] = {0, 5, 10, 15, 20, 30, 20, 30};
    for (int x = 0; x < 8; ++x) EXPECT_EQ(dst[3 * x], expected[x]) << x;
}

TEST(ResizeRegion, SeesNothingButTheRectangle) {
    GuardedPlane<uint8_t> src(4 * 20, 12, 1), dst(4 * 9, 7, 2), whole(4 * 9, 7, 2);
    auto scratch = scratchFor(9);
    const auto pitch = static_cast<int32_t>(src.plane().pitch);
    const auto outPitch = static_cast<int32_t>(dst.plane().pitch);
    // Address of pixel (5, 3), four bytes per pixel. Resizing from here as if it were a whole 15 x
    // 9 image must equal the region call, so the edge rules apply at the rectangle and not at the
    // image.
    const uint8_t* const corner = src.plane().row(3) + 4 * 5;
    ASSERT_EQ(qcvResizeRGBA8888BilinearFromRegion(scratch.data(), 180, src.plane().data, 20, 12, pitch,
                                                  dst.plane().data, 9, 7, outPitch, 5, 3, 15, 9),
              0);
    ASSERT_EQ(qcvResizeRGBA8888Bilinear(scratch.data(), 180, corner, 15, 9, pitch, whole.plane().data, 9, 7,
                                        outPitch),
              0);
    EXPECT_EQ(dst.pixels(), whole.pixels());

    // Nearest needs no interpolated rows, and 18 bytes, two per output column, are enough.
    ASSERT_EQ(qcvResizeRGBA8888NearestFromRegion(scratch.data(), 18, src.plane().data, 20, 12, pitch,
                                                 dst.plane().data, 9, 7, outPitch, 5, 3, 15, 9),
              0);
    // Nearest takes the sample at first and ignores the weight, so it rounds positions down and
    // shares the fallback at the edge.
    const Steps across(15, 9), down(9, 7);
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 9; ++x) {
            const uint8_t* const from = corner + down.first[static_cast<size_t>(y)] * pitch +
                                        4 * across.first[static_cast<size_t>(x)];
            EXPECT_EQ(std::memcmp(dst.plane().row(y) + 4 * x, from, 4), 0) << x << ", " << y;
        }
    }

    for (const auto resize : {qcvResizeRGBA8888BilinearFromRegion, qcvResizeRGBA8888NearestFromRegion}) {
        const auto region = [&](int x, int y, int width, int height) {
            return resize(scratch.data(), 180, src.plane().data, 20, 12, pitch, dst.plane().data, 9, 7,
                          outPitch, x, y, width, height);
        };
        // The rectangle used above ends exactly at the image edge, 5 + 15 = 20 and 3 + 9 = 12. One
        // more column, one row lower or a negative start is refused.
        EXPECT_EQ(region(5, 3, 16, 9), -2);
        EXPECT_EQ(region(5, 4, 15, 9), -2);
        EXPECT_EQ(region(-1, 0, 15, 9), -2);
    }
}

/// An image with chroma in any of the layouts, in one block without gaps.
struct YuvImage {
    int width, height;
    int yStep;  // bytes from one luma sample to the next
    // Offsets of the first U and V in bytes, then the distance between samples of one channel, the
    // distance between chroma rows, and the shift from luma rows to chroma rows: 0 when each row
    // has its own chroma, 1 when two share it.
    int uAt, vAt, step, pitch, rowShift;
    std::vector<uint8_t> bytes;

    int yPitch() const { return yStep * width; }
    uint8_t& y(int x, int row) { return bytes[static_cast<size_t>(row * yPitch() + yStep * x)]; }
    uint8_t& chroma(int plane, int pair, int row) {
        return bytes[static_cast<size_t>((plane ? vAt : uAt) + row * pitch + step * pair)];
    }
    int chromaRows() const { return height >> rowShift; }
    __tag_PXFR_OFFSCREEN descriptor(uint32_t format) {
        // The chroma pointer goes to whichever channel comes first, so NV21 and NV12 both start at
        // their pairs. For YUYV it lies inside the first plane. A third plane has no place here,
        // so images made by planes() are passed by separate pointers instead.
        uint8_t* const chromaStart = bytes.data() + std::min(uAt, vAt);
        return {format, width, height, {bytes.data(), chromaStart}, {yPitch(), pitch}};
    }

    // For 6 x 4 with V first, luma takes 24 bytes, V starts at 24 and U at 25, and the two chroma
    // rows of 6 bytes make 36 in all. The bool works as an offset of 0 or 1.
    static YuvImage pairs(int width, int height, bool vFirst, int rowShift = 1) {
        const int luma = width * height;
        return {width,         height,         1,
                luma + vFirst, luma + !vFirst, 2,
                width,         rowShift,       filled(luma + width * (height >> rowShift))};
    }
    // V follows U directly, each plane having half the columns. An odd width rounds down, so the
    // last luma column has no chroma of its own.
    static YuvImage planes(int width, int height, int rowShift) {
        const int luma = width * height, half = width / 2 * (height >> rowShift);
        return {width, height, 1, luma, luma + half, 1, width / 2, rowShift, filled(luma + 2 * half)};
    }
    // Four bytes hold two pixels in the order Y, U, Y, V, which gives luma at every second byte
    // and U and V at 1 and 3.
    static YuvImage yuyv(int width, int height) {
        return {width, height, 2, 1, 3, 4, 2 * width, 0, filled(2 * width * height)};
    }

  private:
    static std::vector<uint8_t> filled(int size) {
        std::vector<uint8_t> bytes(static_cast<size_t>(size));
        // Squaring makes the difference between neighbours vary, so reading a wrong neighbour
        // seldom goes unnoticed.
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i * i * 37 >> 4);
        return bytes;
    }
};

void expectResized(YuvImage& src, YuvImage& dst, const char* name) {
    const Steps across(src.width, dst.width), down(src.height, dst.height);
    for (int row = 0; row < dst.height; ++row) {
        const auto r = static_cast<size_t>(row);
        for (int column = 0; column < dst.width; ++column) {
            const auto x = static_cast<size_t>(column);
            const auto along = [&](int from) {
                return src.y(across.first[x], from) * across.weight[x] +
                       src.y(across.first[x] + 1, from) * (256 - across.weight[x]);
            };
            const int expected =
                (along(down.first[r]) * down.weight[r] + along(down.first[r] + 1) * (256 - down.weight[r])) >>
                16;
            ASSERT_EQ(dst.y(column, row), expected) << name << ", luma at " << column << ", " << row;
        }
    }
    for (int row = 0; row < dst.chromaRows(); ++row) {
        // A chroma row takes the source position of the first luma row it belongs to. From 18 to
        // 10 rows with shared chroma, row 2 belongs to luma row 4, which lies at 7.2, so it copies
        // chroma row 7 >> 1 = 3.
        const int from = std::min(down.first[static_cast<size_t>(row << dst.rowShift)] >> src.rowShift,
                                  src.chromaRows() - 1);
        for (int pair = 0; pair < dst.width / 2; ++pair) {
            // The first pixel of the pair decides, and halving its source column gives the source
            // pair. No chroma is blended.
            const int fromPair = across.first[static_cast<size_t>(2 * pair)] / 2;
            for (const int plane : {0, 1}) {
                ASSERT_EQ(dst.chroma(plane, pair, row), src.chroma(plane, fromPair, from))
                    << name << ", " << (plane ? "V" : "U") << " at " << pair << ", " << row;
            }
        }
    }
}

TEST(ResizeYuv, InterpolatesLumaAndCopiesChromaInEveryLayout) {
    using Image = YuvImage;
    using Resize = std::function<int32_t(Image&, Image&, void*, int)>;
    const auto contiguous = [](auto resize) -> Resize {
        return [=](Image& s, Image& d, void* scratch, int n) {
            // Only the start of each image is passed, so the resizer has to find the chroma right
            // behind the luma. This is why YuvImage leaves no gaps.
            return resize(scratch, n, s.bytes.data(), s.width, s.height, s.yPitch(), d.bytes.data(), d.width,
                          d.height, d.yPitch());
        };
    };
    const auto planes = [](auto resize) -> Resize {
        return [=](Image& s, Image& d, void* scratch, int n) {
            return resize(scratch, n, s.bytes.data(), s.width, s.height, s.yPitch(), d.bytes.data(),
                          d.bytes.data() + d.uAt, d.bytes.data() + d.vAt, d.width, d.height, d.yPitch(),
                          d.pitch, d.pitch);
        };
    };
    // An exact half across, then odd sizes both smaller and larger than the 24 x 18 source, where
    // the last column has no complete pair.
    for (const test::Size to : {test::Size{12, 10}, {7, 5}, {45, 33}}) {
        const auto nv21 = [](int w, int h) { return Image::pairs(w, h, true); };
        const auto nv12 = [](int w, int h) { return Image::pairs(w, h, false); };
        const auto lpi422h = [](int w, int h) { return Image::pairs(w, h, false, 0); };
        const auto i422h = [](int w, int h) { return Image::planes(w, h, 0); };
        const auto i420 = [](int w, int h) { return Image::planes(w, h, 1); };
        const struct {
            const char* name;
            std::function<Image(int, int)> from, to;
            Resize resize;
        } cases[] = {
            {"NV12", nv12, nv12, contiguous(qcvResizeNV12Bilinear)},
            {"YUYV", Image::yuyv, Image::yuyv, contiguous(qcvResizeYUYVToYUYVBilinear)},
            {"YUYV to I422H", Image::yuyv, i422h, planes(qcvResizeYUYVToI422HBilinearY)},
            {"YUYV to I420", Image::yuyv, i420, planes(qcvResizeYUYVToI420BilinearY)},
            {"NV21 to LPI422H", nv21, lpi422h,
             [](Image& s, Image& d, void* scratch, int n) {
                 const __tag_PXFR_OFFSCREEN from = s.descriptor(TOV_NV21);
                 __tag_PXFR_OFFSCREEN out = d.descriptor(TOV_LPI422H);
                 return qcvResizeNV21ToLPI422HBilinear(scratch, n, &from, &out);
             }},
            {"YUYV to LPI422H", Image::yuyv, lpi422h,
             [](Image& s, Image& d, void* scratch, int n) {
                 const __tag_PXFR_OFFSCREEN from = s.descriptor(TOV_YUYV);
                 __tag_PXFR_OFFSCREEN out = d.descriptor(TOV_LPI422H);
                 return qcvResizeYUYVToLPI422HBilinear(scratch, n, &from, &out);
             }},
            {"NV21 to YUYV", nv21, Image::yuyv,
             [](Image& s, Image& d, void* scratch, int n) {
                 const __tag_PXFR_OFFSCREEN from = s.descriptor(TOV_NV21);
                 __tag_PXFR_OFFSCREEN out = d.descriptor(TOV_YUYV);
                 return qcvResizeNV21toYUYVBilinear(&from, &out, scratch, n);
             }},
        };
        for (const auto& c : cases) {
            Image src = c.from(24, 18), dst = c.to(to.width, to.height);
            auto scratch = scratchFor(to.width);
            // 16 bytes per output column are enough for each of these conversions.
            ASSERT_EQ(c.resize(src, dst, scratch.data(), 16 * to.width), 0) << c.name;
            expectResized(src, dst, c.name);
        }
    }
}

TEST(ResizeYuv, StepsInCoarserFractionsForWideImages) {
    // A step of 6 / 7 is 219 / 256; in 16 bits it would be a little more.
    YuvImage src = YuvImage::pairs(6, 4, true), dst = YuvImage::pairs(7, 4, true);
    auto scratch = scratchFor(7);
    ASSERT_EQ(
        qcvResizeNV21Bilinear_v1(scratch.data(), 62, src.bytes.data(), 6, 4, 6, dst.bytes.data(), 7, 4, 7),
        0);
    // Column 3 lies at 3 * 219 = 657, between 2 * 256 and 3 * 256, so the weights are 111 and 145.
    // With 16 fraction bits the left weight would be 109. Row 0 falls exactly on a source row, so
    // only the columns are blended.
    EXPECT_EQ(dst.y(3, 0), (src.y(2, 0) * (768 - 657) + src.y(3, 0) * (657 - 512)) >> 8);
    // Pair 1 starts at column 2, which lies at 438 / 256, so source column 1 and therefore pair 0
    // is taken.
    EXPECT_EQ(dst.chroma(1, 1, 0), src.chroma(1, 0, 0));
}

TEST(ResizeYuv, StaysInsideImagesOfOnePixelRowOrColumn) {
    auto scratch = scratchFor(8);
    // The image is the single luma byte 9. Half of one row rounds down to no chroma rows, so the 8
    // behind it must not show up in the output.
    const uint8_t one[] = {9, 8};
    std::vector<uint8_t> dst(64 + 32, 1);
    ASSERT_EQ(qcvResizeNV12Bilinear(scratch.data(), 72, one, 1, 1, 1, dst.data(), 8, 8, 8), 0);
    EXPECT_EQ(dst[63], 9);
    EXPECT_EQ(dst[64], 128);  // without chroma of its own the pixel is grey
    // An empty output succeeds, while one byte of scratch too few and a null source get different
    // error codes.
    EXPECT_EQ(qcvResizeNV12Bilinear(scratch.data(), 72, one, 1, 1, 1, dst.data(), 0, 8, 8), 0);
    EXPECT_EQ(qcvResizeNV12Bilinear(scratch.data(), 71, one, 1, 1, 1, dst.data(), 8, 8, 8), -2);
    EXPECT_EQ(qcvResizeNV12Bilinear(scratch.data(), 72, nullptr, 1, 1, 1, dst.data(), 8, 8, 8), -1);
}

}  // namespace
}  // namespace tov
