#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

/// A picture whose pixel (x, y) of plane c is 40 c + 10 y + x.
std::vector<uint8_t> ramp(int planes, int h, int w) {
    std::vector<uint8_t> v;
    for (int c = 0; c < planes; ++c)
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x) v.push_back(static_cast<uint8_t>(40 * c + 10 * y + x));
    return v;
}

NetStatus cropResize(uint32_t mode, int x, int y, int h, int w, Dims out, std::vector<uint8_t>& result) {
    OneOperator<CropResizeOp> net;
    net.op.resize_mode = mode;
    net.op.offset_x = x, net.op.offset_y = y, net.op.crop_h = h, net.op.crop_w = w;
    net.input({1, 3, 4, 6}, ramp(3, 4, 6));
    net.output<uint8_t>(out);
    const NetStatus status = net.run(655);
    result = net.result<uint8_t>();
    return status;
}

TEST(CropResize, CutsAndScales) {
    std::vector<uint8_t> result;
    ASSERT_EQ(cropResize(1, 1, 0, 4, 4, {1, 3, 2, 2}, result), NetStatus::ok);
    EXPECT_EQ(result, (std::vector<uint8_t>{1, 3, 21, 23, 41, 43, 61, 63, 81, 83, 101, 103}));
    ASSERT_EQ(cropResize(0, 1, 1, 2, 2, {1, 3, 2, 2}, result), NetStatus::ok);
    EXPECT_EQ(result, (std::vector<uint8_t>{11, 12, 21, 22, 51, 52, 61, 62, 91, 92, 101, 102}));
    // Half the size: each pixel is the mean of four, rounded down row by row.
    ASSERT_EQ(cropResize(0, 2, 0, 4, 4, {1, 3, 2, 2}, result), NetStatus::ok);
    EXPECT_EQ(result, (std::vector<uint8_t>{7, 9, 27, 29, 47, 49, 67, 69, 87, 89, 107, 109}));
    EXPECT_EQ(cropResize(0, 3, 0, 4, 4, {1, 3, 2, 2}, result), NetStatus::invalid);
    EXPECT_EQ(cropResize(1, 0, -1, 4, 4, {1, 3, 2, 2}, result), NetStatus::invalid);
    EXPECT_EQ(cropResize(2, 0, 0, 4, 4, {1, 3, 2, 2}, result), NetStatus::invalid);
}

struct Turned {
    int angle, centerX, centerY;
    std::vector<int> from;  ///< pixels of the 4 x 4 input, row by row; -1 for black
};

template <class T>
void expectTurned(const Turned& t, int planes) {
    const Dims dims{1, planes, 4, 4};
    const auto in = noise<T>(dims.count(), 1, std::numeric_limits<T>::max());
    OneOperator<CropRotateResizeOp> net;
    net.op.zoom = 1;
    net.op.crop_h = net.op.crop_w = 4;
    net.op.angle = t.angle;
    net.op.center_x = t.centerX, net.op.center_y = t.centerY;
    net.input(dims, in);
    net.output<T>(dims);
    ASSERT_EQ(net.run(692), NetStatus::ok);
    const auto result = net.result<T>();
    for (size_t i = 0; i < result.size(); ++i) {
        const int from = t.from[i % 16];
        EXPECT_EQ(result[i], from < 0 ? 0 : in[i / 16 * 16 + static_cast<size_t>(from)])
            << t.angle << ", " << i;
    }
}

TEST(CropRotateResize, TurnsAboutTheCentres) {
    // The last row and column have no neighbours to blend with.
    const Turned straight{0, 0, 0, {0, 1, 2, -1, 4, 5, 6, -1, 8, 9, 10, -1, -1, -1, -1, -1}};
    expectTurned<uint8_t>(straight, 1);
    expectTurned<uint8_t>(straight, 3);
    expectTurned<uint16_t>(straight, 1);
    OneOperator<CropRotateResizeOp> net;
    net.input<uint16_t>({1, 3, 1, 1}, {1, 2, 3});
    net.output<uint16_t>({1, 3, 1, 1});
    EXPECT_EQ(net.run(692), NetStatus::invalid);
}

TEST(CropRotateResize, MakesAQuarterTurn) {
    // Output (x, y) shows input (y, 3 - x), but for a rounding that moves it by less than a grey level.
    OneOperator<CropRotateResizeOp> net;
    net.op.zoom = 1;
    net.op.crop_h = net.op.crop_w = 5;
    net.op.angle = 90;
    net.op.center_y = 3;
    net.input({1, 1, 5, 5}, ramp(1, 5, 5));
    net.output<uint8_t>({1, 1, 5, 5});
    ASSERT_EQ(net.run(692), NetStatus::ok);
    const auto result = net.result<uint8_t>();
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 4; ++x) EXPECT_NEAR(result[static_cast<size_t>(5 * y + x)], 10 * (3 - x) + y, 1);
        EXPECT_EQ(result[static_cast<size_t>(5 * y + 4)], 0);
    }
}

}  // namespace
}  // namespace tov::nn
