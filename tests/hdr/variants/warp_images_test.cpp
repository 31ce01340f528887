/*
 * Moves pictures whose samples grow in a straight line across the picture, so the right value at a
 * fractional place comes from a formula and not from a second warp. Channel holds that formula for
 * one kind of sample, Picture fills and reads images by it, and expectMoved compares a moved
 * picture with the formula at the places a model or a grid of shifts points to. Where untouched
 * pixels matter, the target is cleared first, so that zero means not written. Further tests cover
 * edge filling, cropping, and the helpers for grids and points.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "hdr/align/perspective.h"
#include "hdr/images/image_record.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {
namespace {

/// One kind of number in an image: where it lies, and how steeply it grows across the picture.
struct Channel {
    Samples at;
    int bytes;
    double slopeX, slopeY;
    bool mosaic = false;  ///< red, green and blue pixels are 900 apart from each other

    double truth(double x, double y, int ofX, int ofY) const {
        // The ramp is taken at the source place x, y, but the mosaic's colour at the output pixel
        // ofX, ofY: 0 for red, 900 for green and 1800 for blue.
        return 40 + slopeX * x + slopeY * y + (mosaic ? 900 * ((ofX & 1) + (ofY & 1)) : 0);
    }
};

std::vector<Channel> channelsOf(uint32_t format) {
    const Layout& l = *layoutOf(format);
    if (format == TOV_BAYER_RGGB) return {{l.y, 2, 8, -3, true}};
    if (format == TOV_SIGNED16X3) {
        // The third number falls to 40 - 30 * 179 = -5330 in 180 rows, so the sign has to survive.
        return {{{0, 0, 6}, 2, 9, 5}, {{0, 2, 6}, 2, -7, 8}, {{0, 4, 6}, 2, 4, -30}};
    }
    // The slopes stay gentle so that a byte holds the result: 240 x 180 pixels end below 40 + 72 +
    // 72 = 184. U and V slope differently, so exchanged planes would show.
    std::vector<Channel> all{{l.y, 1, 0.3, 0.4}};
    if (l.u) all.insert(all.end(), {{l.u, 1, 0.5, 0.1}, {l.v, 1, 0.1, 0.5}});
    return all;
}

/// Every pixel has its own chroma or shares it with others.
struct Picture {
    OwnedImage image;
    std::vector<Channel> channels;

    Picture(uint32_t format, int width, int height) : channels(channelsOf(format)) {
        EXPECT_EQ(image.create(width, height, format), Status::ok);
        for (const Channel& c : channels) {
            // The double shift rounds down to whole chroma samples: of 133 rows, 132 are visited
            // when two rows share a sample.
            for (int y = 0; y < height >> c.at.shiftY << c.at.shiftY; ++y) {
                for (int x = 0; x < width >> c.at.shiftX << c.at.shiftX; ++x) {
                    const int ofX = x >> c.at.shiftX << c.at.shiftX, ofY = y >> c.at.shiftY << c.at.shiftY;
                    set(c, x, y, c.truth(ofX, ofY, ofX, ofY));
                }
            }
        }
    }
    uint8_t* place(const Channel& c, int x, int y) const {
        return image->planes[c.at.plane] + ptrdiff_t{c.at.row(y)} * image->pitches[c.at.plane] +
               c.at.column(x);
    }
    void set(const Channel& c, int x, int y, double value) {
        const int rounded = static_cast<int>(std::lround(value));
        // Low byte first. Negative numbers keep their two's complement bytes, and get joins them
        // again through int16_t: -2 is stored as 254, 255 and read as 65534, then -2.
        place(c, x, y)[0] = static_cast<uint8_t>(rounded);
        if (c.bytes == 2) place(c, x, y)[1] = static_cast<uint8_t>(rounded >> 8);
    }
    int get(const Channel& c, int x, int y) const {
        const uint8_t* const p = place(c, x, y);
        return c.bytes == 1 ? p[0] : static_cast<int16_t>(p[0] | p[1] << 8);
    }
    void clear() {
        for (const Channel& c : channels) {
            for (int y = 0; y < image->height >> c.at.shiftY << c.at.shiftY; ++y)
                for (int x = 0; x < image->width >> c.at.shiftX << c.at.shiftX; ++x) set(c, x, y, 0);
        }
    }
};

bool inside(const __tag_rect& r, int x, int y) {
    return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
}

/// Every pixel shows what `place` says, inside `valid`; outside the source's reach and the region, nothing.
template <class Place>
void expectMoved(const Picture& out, const __tag_rect& valid, const __tag_rect& region, const Place& place) {
    const int width = out.image->width, height = out.image->height;
    for (const Channel& c : out.channels) {
        // An odd last row or column is left out, since shared chroma may have no sample there.
        for (int y = 0; y < height / 2 * 2; ++y) {
            for (int x = 0; x < width / 2 * 2; ++x) {
                const Perspective::Place at = place(x, y);
                const int value = out.get(c, x, y);
                const bool alone = c.at.shiftX == 0 && c.at.shiftY == 0;
                // Chroma needs all the pixels that share it; a mosaic's last pixels have no next ones.
                const int right = c.mosaic ? x + 2 : x | ((1 << c.at.shiftX) - 1),
                          bottom = c.mosaic ? y + 2 : y | ((1 << c.at.shiftY) - 1);
                const bool whole = inside(valid, x, y) && inside(valid, right, bottom);
                if (whole && inside(region, x, y)) {
                    // Places are exact to 1/16 pixel, in a mosaic to 1/8; shared chroma to its nearest
                    // sample.
                    const double slope = std::abs(c.slopeX) + std::abs(c.slopeY);
                    // Luma with a total slope of 0.7 may be off by 1.5 + 0.7 / 8, about 1.6;
                    // shared chroma with 0.6 by 0.5 + 2.5 * 0.6 = 2. A mosaic gets 1.5 + 11 / 4 =
                    // 4.25, far less than the 900 between colours.
                    const double most = alone ? 1.5 + slope / (c.mosaic ? 4 : 8) : 0.5 + 2.5 * slope;
                    ASSERT_NEAR(value, c.truth(at.x, at.y, x, y), most)
                        << x << ", " << y << " of plane " << c.at.plane;
                } else if (alone && (!inside(region, x, y) || at.x < -1 || at.y < -1 || at.x > width ||
                                     at.y > height)) {
                    ASSERT_EQ(value, 0) << x << ", " << y << " of plane " << c.at.plane;
                }
            }
        }
    }
}

struct Model {
    double linear[4], translation[2], projective[2];
    explicit Model(const Perspective& p) { p.store(linear, translation, projective); }
};

// A turn by about 0.02 radian with a shift of 6 and -3 pixels and a slight perspective.
const Perspective kTurn{0.9998, -0.02, 0.02, 0.9998, 6, -3, 1e-5, 2e-5};

TEST(HdrWarpImages, EveryLayoutFollowsTheModel) {
    for (const uint32_t format : {TOV_GRAY8, TOV_I444, TOV_NV12, TOV_NV21, TOV_BAYER_RGGB, TOV_SIGNED16X3}) {
        for (const auto& [width, height] : {std::pair{240, 180}, {91, 133}}) {
            SCOPED_TRACE(testing::Message() << std::hex << format << std::dec << ' ' << width);
            const Picture from(format, width, height);
            Picture to(format, width, height);
            const Model model(kTurn);
            for (const __tag_rect& region : {__tag_rect{0, 0, width, height}, {24, 36, 70, 80}}) {
                to.clear();
                __tag_rect valid;
                EXPECT_EQ(KME_AlignImage_Perspective(from.image.get(), to.image.get(), model.linear,
                                                     model.translation, model.projective, &region, &valid),
                          1);
                // An empty valid would let expectMoved pass without comparing a value to the ramp,
                // so its width gets a lower bound.
                EXPECT_GT(valid.right - valid.left, region.left ? 40 : width * 8 / 10);
                expectMoved(to, valid, region, kTurn);
            }
        }
    }
}

TEST(HdrWarpImages, WholePixelsAreCopied) {
    for (const uint32_t format : {TOV_GRAY8, TOV_I444, TOV_NV12, TOV_NV21, TOV_BAYER_RGGB, TOV_SIGNED16X3}) {
        for (const int dx : {3, 4}) {
            SCOPED_TRACE(testing::Message() << std::hex << format << ' ' << dx);
            const Picture from(format, 100, 80);
            Picture to(format, 100, 80);
            to.clear();
            // A pure shift is rounded to whole pixels: 2.6 becomes 3. A mosaic can't follow an odd
            // one, because each pixel would land on another colour.
            const Model model({.tx = dx - 0.4, .ty = -2});
            __tag_rect valid;
            KME_AlignImage_Perspective(from.image.get(), to.image.get(), model.linear, model.translation,
                                       model.projective, nullptr, &valid);
            EXPECT_EQ(valid.left, 0);
            EXPECT_EQ(valid.top, 2);
            const bool colours = format == TOV_BAYER_RGGB && dx == 3;  // can't be copied; the shift is exact
            EXPECT_NEAR(valid.right, 100 - dx, colours);
            EXPECT_NEAR(valid.bottom, 80, colours);
            expectMoved(to, valid, {0, 0, 100, 80}, [&](int x, int y) {
                return Perspective::Place{x + (colours ? dx - 0.4 : dx), y - 2.0};
            });
        }
    }
}

TEST(HdrWarpImages, OthersAreOnlyMeasured) {
    const Picture from(TOV_I420, 100, 80);
    Picture to(TOV_I420, 100, 80);
    to.clear();
    const Model model(kTurn);
    __tag_rect valid;
    KME_AlignImage_Perspective(from.image.get(), to.image.get(), model.linear, model.translation,
                               model.projective, nullptr, &valid);
    EXPECT_GT(valid.top, 0);
    EXPECT_LT(valid.right, 100);
    // Whole pixels need no neighbours beyond the last one.
    const Model shift({.tx = 3, .ty = -2});
    KME_AlignImage_Perspective(from.image.get(), to.image.get(), shift.linear, shift.translation,
                               shift.projective, nullptr, &valid);
    EXPECT_EQ((std::array{valid.left, valid.top, valid.right, valid.bottom}), (std::array{0, 2, 97, 80}));
    // The point lies well inside valid, where a moved picture would hold at least 40.
    EXPECT_EQ(to.get(to.channels[0], 50, 40), 0);
}

TEST(HdrWarpImages, TwoPlanesMakeOneNumber) {
    const int width = 120, height = 90;
    const Picture from(TOV_I444, width, height);
    Picture to(TOV_I444, width, height);
    const auto truth = [](double x, double y) { return 9000 + 150 * x + 90 * y; };
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // At most 9000 + 150 * 119 + 90 * 89 = 34860, which needs all 16 bits. Planes
            // interpolated one by one would go wrong wherever the low byte wraps from 255 to 0.
            const int value = static_cast<int>(truth(x, y));
            *from.place(from.channels[1], x, y) = static_cast<uint8_t>(value >> 8);
            *from.place(from.channels[2], x, y) = static_cast<uint8_t>(value);
        }
    }
    const Model model(kTurn);
    __tag_rect valid;
    KME_AlignImage_Perspective_Bayer(from.image.get(), to.image.get(), model.linear, model.translation,
                                     model.projective, nullptr, &valid);
    for (int y = valid.top; y < valid.bottom; ++y) {
        for (int x = valid.left; x < valid.right; ++x) {
            const Perspective::Place at = kTurn(x, y);
            const int value = to.get(to.channels[1], x, y) << 8 | to.get(to.channels[2], x, y);
            ASSERT_NEAR(value, truth(at.x, at.y), 30) << x << ", " << y;  // an eighth of a pixel
        }
    }
}

TEST(HdrWarpImages, PixelByPixelIsTheSame) {
    const Picture from(TOV_NV21, 200, 150);
    Picture to(TOV_NV21, 200, 150);
    to.clear();
    const Model model(kTurn);
    __tag_rect valid;
    EXPECT_EQ(KME_AlignImage_Perspective_NV21_Float(from.image.get(), to.image.get(), model.linear,
                                                    model.translation, model.projective, nullptr, &valid),
              1);
    EXPECT_EQ(valid.right, 200);
    // Here the reported rectangle serves as the region outside which nothing may be written, while
    // values are compared 12 pixels or more inside the picture. valid reaches column 200 even
    // though the model's shift leads beyond the source there.
    expectMoved(to, {12, 12, 188, 138}, valid, kTurn);
}

/// Shifts that bend the picture a little.
struct Bend {
    int k = 4;
    std::vector<float> x, y;

    static Perspective::Place shift(double u, double v) {
        // Linear in both directions, so interpolation between the grid's corners gives the same
        // shift at each pixel.
        return {2.5 + 0.02 * u - 0.01 * v, -1.25 + 0.015 * v};
    }
    Bend(int width, int height) {
        // One corner more than there are cells, and the cells cover the remainder: 150 columns
        // make 10 cells and 11 corners, 110 rows make 7 and 8.
        for (int j = 0; j <= (height + 15) / 16; ++j) {
            for (int i = 0; i <= (width + 15) / 16; ++i) {
                x.push_back(static_cast<float>(shift(16 * i, 16 * j).x));
                y.push_back(static_cast<float>(shift(16 * i, 16 * j).y));
            }
        }
    }
};

TEST(HdrBlockWarp, EveryLayoutFollowsTheGrid) {
    const Bend bend(150, 110);
    for (const uint32_t format : {TOV_NV12, TOV_NV21, TOV_I420, TOV_I444, TOV_UYVY, TOV_VYUY}) {
        SCOPED_TRACE(testing::Message() << std::hex << format);
        const Picture from(format, 150, 110);
        Picture to(format, 150, 110);
        const __tag_rect region{10, 8, 140, 100};
        to.clear();
        __tag_rect valid, foreseen;
        ASSERT_EQ(KME_AlignImageWithBlock(from.image.get(), to.image.get(), bend.x.data(), bend.y.data(),
                                          bend.k, &region, &valid),
                  0);
        // Wider than the region's 130 columns: valid tells how far the source reaches and isn't
        // cut to the region.
        EXPECT_GT(valid.right - valid.left, 140);
        expectMoved(to, valid, region, [](int x, int y) {
            const Perspective::Place s = Bend::shift(x, y);
            // Grid shifts are subtracted, while a Perspective gives the source place itself.
            return Perspective::Place{x - s.x, y - s.y};
        });
        ASSERT_EQ(KME_AlignImageWithBlock(from.image.get(), to.image.get(), bend.x.data(), bend.y.data(),
                                          bend.k, nullptr, &valid),
                  0);
        foreseen = KME_GetAlignImageCropRect(150, 110, bend.x.data(), bend.y.data(), bend.k, nullptr);
        EXPECT_TRUE(std::equal(&valid.left, &valid.left + 4, &foreseen.left));
    }
    const Picture gray(TOV_GRAY8, 150, 110), smaller(TOV_GRAY8, 148, 110);
    const auto warp = [&](const Picture& a, const Picture& b) {
        return KME_AlignImageWithBlock(a.image.get(), b.image.get(), bend.x.data(), bend.y.data(), 4, nullptr,
                                       nullptr);
    };
    EXPECT_EQ(warp(gray, gray), TOV_UNSUPPORTED);
    // Sizes are compared before the format, or this would be TOV_UNSUPPORTED too.
    EXPECT_EQ(warp(gray, smaller), TOV_INVALID);
}

TEST(HdrBlockWarp, FillsWhatLiesOutside) {
    for (const uint32_t format : {TOV_NV12, TOV_I420, TOV_UYVY}) {
        SCOPED_TRACE(testing::Message() << std::hex << format);
        const Picture from(format, 100, 80);
        Picture to(format, 100, 80);
        to.clear();
        // One pixel at each side lies outside. Where columns 0 and 1 share a chroma sample it is
        // filled from the source, as one of them is outside; that of columns 2 and 3 stays 0 in
        // inner rows.
        const __tag_rect rect{1, 1, 99, 79};
        ASSERT_EQ(KME_FillAlignedImageEdge(from.image.get(), to.image.get(), &rect), 0);
        for (const Channel& c : to.channels) {
            // Where no pixel that shares the sample lies outside.
            const int stepX = 1 << c.at.shiftX, stepY = 1 << c.at.shiftY;
            for (int y = 0; y < 80; ++y) {
                for (int x = 0; x < 100; ++x) {
                    const int left = x / stepX * stepX, top = y / stepY * stepY;
                    const bool kept =
                        inside(rect, left, top) && inside(rect, left + stepX - 1, top + stepY - 1);
                    // Packed pairs are parted in the middle.
                    if (format == TOV_UYVY && c.at.shiftX && (x / 2 == 0 || x / 2 == 49)) continue;
                    ASSERT_EQ(to.get(c, x, y), kept ? 0 : from.get(c, x, y)) << x << ", " << y;
                }
            }
        }
        const __tag_rect wide{0, 0, 101, 80};
        EXPECT_EQ(KME_FillAlignedImageEdge(from.image.get(), to.image.get(), &wide), TOV_INVALID);
    }
}

TEST(HdrBlockWarp, KeepsOnlyACrop) {
    const Picture from(TOV_NV21, 151, 241);
    const std::vector<float> none(12 * 18);
    // Room for the largest even picture and one byte more, which has to keep its 77 to the end.
    std::vector<uint8_t> block(150 * 240 * 3 / 2 + 1, 77);
    // crop is 101 x 201 and comes out as 100 x 200. beyond ends at column 151 and is refused
    // although the picture is that wide.
    const __tag_rect crop{10, 20, 111, 221}, beyond{10, 20, 151, 221};
    for (const auto& [align, pitch] : {std::pair{4, 100}, {16, 112}, {3, 100}}) {
        __tag_PXFR_OFFSCREEN out{};
        // The caller gives just the first plane; the function sets the sizes, the pitches and the
        // second plane.
        out.planes[0] = block.data();
        ASSERT_EQ(KME_AlignAndCropImage(from.image.get(), &out, none.data(), none.data(), 4, &crop, align),
                  0);
        EXPECT_EQ(out.width, 100);
        EXPECT_EQ(out.height, 200);
        EXPECT_EQ(out.pitches[0], pitch);
        for (int y = 0; y < 200; ++y) {
            for (int x = 0; x < 100; ++x) {
                ASSERT_EQ(out.planes[0][y * pitch + x], from.get(from.channels[0], x + 10, y + 20));
                ASSERT_EQ(out.planes[1][y / 2 * pitch + x / 2 * 2],
                          from.get(from.channels[2], x + 10, y + 20));
            }
        }
        EXPECT_EQ(KME_AlignAndCropImage(from.image.get(), &out, none.data(), none.data(), 4, &beyond, align),
                  TOV_INVALID);
    }
    EXPECT_EQ(block.back(), 77);
}

TEST(HdrBlockWarp, OddWidthsKeepTheirGrid) {
    const Picture from(TOV_NV21, 65, 48);
    // Five cells of 16 pixels, the last one with a single column. Rows of blocks move by 0 to 3 pixels.
    std::vector<float> x(6 * 4), none(x.size());
    for (size_t i = 0; i < x.size(); ++i) x[i] = -static_cast<float>(i / 6);
    std::vector<uint8_t> block(64 * 48 * 3 / 2);
    __tag_PXFR_OFFSCREEN out{};
    out.planes[0] = block.data();
    ASSERT_EQ(KME_AlignAndCropImage(from.image.get(), &out, x.data(), none.data(), 4, nullptr, 4), TOV_OK);
    for (int column = 0; column < 56; ++column) {
        ASSERT_EQ(out.planes[0][column], from.get(from.channels[0], column, 0));
        ASSERT_EQ(out.planes[0][32 * 64 + column], from.get(from.channels[0], column + 2, 32));
    }
}

TEST(HdrPerspective, GoesOntoAnyGridAndOutOfPoints) {
    const Model shift({.tx = 2.5, .ty = -2.5}), turn(kTurn);
    std::vector<int32_t> x(6), y(6);
    EXPECT_EQ(::KME_Perspective_Grid(shift.linear, shift.translation, shift.projective, x.data(), y.data(), 5,
                                     3, 2),
              0);
    // Halves round away from zero: the offsets -2.5 and 2.5 become -3 and 3.
    EXPECT_EQ(x, std::vector<int32_t>(6, -3));
    EXPECT_EQ(y, std::vector<int32_t>(6, 3));
    ::KME_Perspective_Grid(turn.linear, turn.translation, turn.projective, x.data(), y.data(), 8, 3, 2);
    // With 8 the cells are 256 pixels wide, and points lie half a cell before their multiples: (2
    // - 0.5) * 256 = 384, (1 - 0.5) * 256 = 128.
    const Perspective::Place at = kTurn(384, 128);  // column 2, row 1
    EXPECT_EQ(x[5], std::lround(384 - at.x));
    EXPECT_EQ(y[5], std::lround(128 - at.y));

    const float px = 100, py = 50;
    const Perspective::Place seen = kTurn(px, py);
    // The found point is half a pixel right of and two pixels above the model's place. The call
    // replaces u and v by what remains after the model.
    float u = static_cast<float>(seen.x) + 0.5f, v = static_cast<float>(seen.y) - 2;
    EXPECT_EQ(
        KME_PointOffset_Perspective(&px, &py, &u, &v, 1, turn.linear, turn.translation, turn.projective), 1);
    EXPECT_NEAR(u, 0.5, 1e-4);
    EXPECT_NEAR(v, -2, 1e-4);
}

}  // namespace
}  // namespace tov
