/*
 * Checks the conversions between RGB and the YUV layouts, by class id. Most tests go through
 * convert(), which builds a network of one operator, runs it and hands back the bytes. Round trips
 * show that the two directions agree, and small pictures with known samples fix where each byte
 * lies, how values are rounded and where they saturate. The cropping operator is measured against
 * the plain conversion of the same picture, so it relies on that being right.
 */
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Bytes = std::vector<uint8_t>;

/// A way from red, green and blue to a picture of 6 x 4 pixels and back.
struct Way {
    const char* name;
    uint32_t toYuv, toRgb;
    uint32_t layout;
    // YUYV keeps Y and chroma in one plane, two bytes for each pixel, hence 12 for 6 pixels.
    int yuvWidth;
    int blockH;  ///< rows that share their chroma; columns come in pairs
};

const Way kWays[] = {
    {"NV21", 273, 270, TOVN_LAYOUT_NV21, 6, 2},  {"I420", 661, 659, TOVN_LAYOUT_I420, 6, 2},
    {"YV12", 657, 647, TOVN_LAYOUT_YV12, 6, 2},  {"YUV422P", 665, 663, TOVN_LAYOUT_YUV422P, 6, 1},
    {"YUYV", 669, 667, TOVN_LAYOUT_YUYV, 12, 1},
};

template <class Op>
Bytes convert(uint32_t id, uint32_t order, uint32_t layout, Dims in, const Bytes& values, Dims out) {
    OneOperator<Op> net;
    net.op.channel_order = order;
    // Both blobs get the picture's layout, so the helper need not know which of them is the RGB
    // side.
    net.input(in, values).layout = layout;
    // The word template is needed because the type of net depends on Op.
    net.template output<uint8_t>(out).layout = layout;
    // An ASSERT would not compile here, as it returns without a value.
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<uint8_t>();
}

TEST(Color, ComesBackFromEveryLayout) {
    const Dims rgb{1, 3, 4, 6};
    for (const Way& way : kWays) {
        // The same order is used both ways, so the planes have to come back in their places.
        for (const uint32_t order : {0u, 1u}) {
            // Each block has one colour, since its pixels share their chroma.
            const Bytes colors = noise<uint8_t>(3 * 4 * 3, 40, 215);
            Bytes in;
            for (int c = 0; c < 3; ++c)
                for (int y = 0; y < 4; ++y)
                    for (int x = 0; x < 6; ++x) {
                        // Picks one of 4 x 3 blocks for each channel. With blockH 2, channel 1, y
                        // 3 and x 5 take colour (4 + 1) * 3 + 2 = 17; the block rows 2 and 3 are
                        // then left over.
                        in.push_back(colors[static_cast<size_t>((c * 4 + y / way.blockH) * 3 + x / 2)]);
                    }
            const Dims yuv{1, way.layout == TOVN_LAYOUT_YUYV ? 1 : 2, 4, way.yuvWidth};
            const Bytes picture = way.layout == TOVN_LAYOUT_NV21
                                      ? convert<NV21ToRGBOp>(way.toYuv, order, way.layout, rgb, in, yuv)
                                      : convert<ColorOp>(way.toYuv, order, way.layout, rgb, in, yuv);
            const Bytes back = way.layout == TOVN_LAYOUT_NV21
                                   ? convert<NV21ToRGBOp>(way.toRgb, order, way.layout, yuv, picture, rgb)
                                   : convert<ColorOp>(way.toRgb, order, way.layout, yuv, picture, rgb);
            // Both ways round to bytes, so a difference of up to 2 is allowed.
            for (size_t i = 0; i < in.size(); ++i) ASSERT_NEAR(back[i], in[i], 2) << way.name << ", " << i;
        }
    }
}

/// The samples of a blue corner in a black picture: where each layout puts them, and what they are.
TEST(Color, LiesWhereTheLayoutSays) {
    struct Case {
        // The layout passed below is 0 for all of them, so the class id alone decides how the
        // picture is arranged.
        uint32_t id;
        Dims yuv;
        Bytes picture;
    };
    // Rows of odd widths end with half a pair, where samples come in pairs.
    const uint8_t y = 29, u = 255, v = 107, x = 0xA5;  // x is never written
    // Only the last blue sample is set, at row 1, column 2. In NV21 that column has a V but no U
    // after it; in YUYV it has a U but no V.
    const Bytes odd{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255};
    EXPECT_EQ(convert<NV21ToRGBOp>(273, 0, 0, {1, 3, 2, 3}, odd, {1, 2, 2, 3}),
              (Bytes{0, 0, 0, 0, 0, y, 128, 128, v, x, x, x}));
    EXPECT_EQ(convert<ColorOp>(669, 0, 0, {1, 3, 2, 3}, odd, {1, 1, 2, 6}),
              (Bytes{0, 128, 0, 128, 0, 128, 0, 128, 0, 128, y, u}));
    for (const Case& c : {Case{273, {1, 2, 2, 2}, {0, 0, 0, y, v, u, x, x}},
                          Case{661, {1, 2, 2, 2}, {0, 0, 0, y, u, v, x, x}},
                          Case{657, {1, 2, 2, 2}, {0, 0, 0, y, v, u, x, x}},
                          Case{665, {1, 2, 2, 2}, {0, 0, 0, y, 128, u, 128, v}},
                          Case{669, {1, 1, 2, 4}, {0, 128, 0, 128, 0, u, y, v}}}) {
        // One pixel of four is blue, yet the shared chroma is that of pure blue, 255 and 107. The
        // expected samples are thus those of the block's last pixel; a mean over the block would
        // give a U of about 160.
        const Bytes rgb{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255};
        EXPECT_EQ(c.id == 273 ? convert<NV21ToRGBOp>(c.id, 0, 0, {1, 3, 2, 2}, rgb, c.yuv)
                              : convert<ColorOp>(c.id, 0, 0, {1, 3, 2, 2}, rgb, c.yuv),
                  c.picture)
            << c.id;
    }
}

TEST(Color, SaturatesBytesButNotFloats) {
    const Bytes picture{0, 255, 128, 255, 255, 0, 0, 0};  // V 255, U 0
    // With V 127 above its middle and U 128 below, red is Y + 178, green Y - 46.6 and blue Y -
    // 226.8. The first pixel has Y 0, so it gives 178, 0 and 0; the second has Y 255 and gives
    // 255, 208 and 28.
    EXPECT_EQ(convert<NV21ToRGBOp>(270, 0, TOVN_LAYOUT_NV21, {1, 2, 2, 2}, picture, {1, 3, 2, 2}),
              (Bytes{178, 255, 255, 255, 0, 208, 81, 208, 0, 28, 0, 28}));
    // The same bytes with the pairs the other way round exchange red and blue, nearly.
    EXPECT_EQ(convert<NV21ToRGBOp>(270, 1, TOVN_LAYOUT_NV12, {1, 2, 2, 2}, picture, {1, 3, 2, 2})[0], 225);

    OneOperator<NV21ToRGBOp> net;
    net.input({1, 2, 2, 2}, picture).layout = TOVN_LAYOUT_NV21;
    net.output<float>({1, 3, 2, 2});
    ASSERT_EQ(net.run(269), NetStatus::ok);
    const auto rgb = net.result<float>();
    // About 433, well above a byte's range; the next two are negative.
    EXPECT_FLOAT_EQ(rgb[1], 255 + 1.402f * 127);
    EXPECT_FLOAT_EQ(rgb[4], 0.34414f * 128 - 0.71414f * 127);
    EXPECT_FLOAT_EQ(rgb[8], -1.772f * 128);
}

TEST(Color, OfFloatsIsCutOff) {
    OneOperator<NV21ToRGBOp> net;
    // The last pixel tells cutting from rounding. Its blue of 100.9 brings V to about 127.93,
    // which must become 127, and U to 128.45, which becomes 128.
    net.input<float>({1, 3, 2, 2}, {0, 300, -9, 100, 0, 300, -9, 100, 0, 300, -9, 100.9f});
    net.output<uint8_t>({1, 2, 2, 2});
    ASSERT_EQ(net.run(272), NetStatus::ok);
    Bytes result = net.result<uint8_t>();
    // Four samples of Y and one pair; the last two of the 8 bytes are not compared.
    result.resize(6);
    EXPECT_EQ(result, (Bytes{0, 255, 0, 100, 127, 128}));
}

TEST(Color, CropsAndResizesOnTheWay) {
    const Dims yuv{1, 2, 4, 8}, rgb{1, 3, 4, 8};
    const Bytes picture = noise<uint8_t>(yuv.count(), 0, 255);
    // Each cropping class is paired with the plain class that should give the same pixels.
    for (const auto& [cropped, plain] : {std::pair{680u, 659u}, {652u, 647u}}) {
        const Bytes whole = convert<ColorOp>(plain, 0, 0, yuv, picture, rgb);
        for (const uint32_t mode : {0u, 1u}) {
            OneOperator<CropResizeToRGBOp> all, outside;
            all.op.resize_mode = outside.op.resize_mode = mode;
            all.op.crop_h = 4, all.op.crop_w = 8;
            all.input(yuv, picture);
            all.output<uint8_t>(rgb);
            ASSERT_EQ(all.run(cropped), NetStatus::ok);
            EXPECT_EQ(all.result<uint8_t>(), whole) << mode;

            // A window of its own size, and one of half the size, whose nearest pixels are every other one.
            for (const int step : {1, 2}) {
                OneOperator<CropResizeToRGBOp> net;
                net.op.resize_mode = mode;
                net.op.offset_x = 2, net.op.offset_y = 2, net.op.crop_h = 2, net.op.crop_w = 6;
                net.input(yuv, picture);
                const int width = 6 / step;
                net.output<uint8_t>({1, 3, 2, width});
                ASSERT_EQ(net.run(cropped), NetStatus::ok);
                const Bytes result = net.result<uint8_t>();
                // Mode 0 at half the width is only run, not compared, since its pixels need not
                // equal single pixels of the whole.
                for (int i = 0; i < 6 * width && (step == 1 || mode == 1); ++i) {
                    const int plane = i / width / 2, y = i / width % 2, x = i % width;
                    // A plane of the whole has 32 pixels and the window starts at (2, 2). At step
                    // 2 the width is 3, so i = 10 is plane 1, y 1, x 1, which is 32 + 24 + 2 + 2 =
                    // 60.
                    EXPECT_EQ(result[static_cast<size_t>(i)],
                              whole[static_cast<size_t>(plane * 32 + (2 + y) * 8 + 2 + step * x)])
                        << mode << ", " << i;
                }
            }

            // 1 + 8 columns reach one past the width of 8.
            outside.op.offset_x = 1, outside.op.crop_h = 4, outside.op.crop_w = 8;
            outside.input(yuv, picture);
            outside.output<uint8_t>(rgb);
            EXPECT_EQ(outside.run(cropped), NetStatus::invalid);
        }
    }
}

TEST(Color, RefusesOrdersLayoutsAndTypes) {
    // Each net has one thing wrong: an order other than 0 and 1, an input that is not in a YUV
    // layout, or a float output for class 270, which writes bytes.
    OneOperator<NV21ToRGBOp> order, layout, type;
    order.op.channel_order = 2;
    for (auto* net : {&order, &layout, &type}) {
        net->input(Dims{1, 2, 2, 2}, Bytes(8)).layout = net == &layout ? TOVN_LAYOUT_NCHW : TOVN_LAYOUT_NV21;
    }
    order.output<uint8_t>({1, 3, 2, 2});
    layout.output<uint8_t>({1, 3, 2, 2});
    type.output<float>({1, 3, 2, 2});
    for (auto* net : {&order, &layout, &type}) EXPECT_EQ(net->run(270), NetStatus::unsupported);

    OneOperator<ColorOp> small;
    // One channel where the picture needs two.
    small.input(Dims{1, 1, 2, 2}, Bytes(4));
    small.output<uint8_t>({1, 3, 2, 2});
    EXPECT_EQ(small.run(659), NetStatus::badShape);
}

}  // namespace
}  // namespace tov::nn
