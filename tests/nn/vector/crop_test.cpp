/*
 * Cuts windows out of pictures whose values follow from their position, so that each expected
 * element can be computed from its plane, row and column. cropped() builds the picture, runs the
 * crop and returns status and result together, which serves the refusals as well. Cropping with
 * rotation and zoom is compared with the portable operator instead, byte for byte, and then
 * checked on a second picture and on inputs that it must refuse.
 */
#include "nn/vector/crop.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;
using testing::ElementsAre;

constexpr uint32_t kCrop = 644, kTurn = 700, kPortableTurn = 692;

struct Window {
    uint32_t layout;
    int left, top, height, width;
};

template <class T>
std::pair<NetStatus, std::vector<T>> cropped(const Window& w, int channels) {
    std::vector<T> in(static_cast<size_t>(2 * channels * 100));
    // The remainder fits a byte, and planes of 100 don't repeat in step with it: the element at
    // row 3, column 2 is 32 in plane 0, 132 in plane 1 and 332 - 251 = 81 in plane 3.
    for (size_t i = 0; i < in.size(); ++i) in[i] = static_cast<T>(i % 251);
    OneOperator<CropOp> net;
    net.op.offset_x = w.left, net.op.offset_y = w.top, net.op.crop_h = w.height, net.op.crop_w = w.width;
    net.input({2, channels, 10, 10}, in).layout = w.layout;
    net.template output<T>({2, channels, w.height, w.width});
    const NetStatus status = net.run(kCrop);
    return {status, net.template result<T>()};
}

template <class T>
void expectPlanes() {
    const auto [status, out] = cropped<T>({TOVN_LAYOUT_NCHW, 2, 3, 4, 5}, 3);
    ASSERT_EQ(status, NetStatus::ok);
    size_t i = 0;
    for (int plane = 0; plane < 6; ++plane)
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 5; ++x)
                ASSERT_EQ(out[i++], static_cast<T>((plane * 100 + (3 + y) * 10 + 2 + x) % 251));
}

TEST(VectorCrop, CutsWindowsOutOfPlanes) {
    expectPlanes<float>();
    expectPlanes<uint8_t>();
}

TEST(VectorCrop, CutsChromaInPairs) {
    const auto [status, out] = cropped<uint8_t>({TOVN_LAYOUT_NV21, 1, 3, 4, 6}, 2);
    ASSERT_EQ(status, NetStatus::ok);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 6; ++x) EXPECT_EQ(out[static_cast<size_t>(y * 6 + x)], (3 + y) * 10 + 1 + x);
    // Chroma has half the rows, and its pairs stay whole: top 3 becomes row 1, left 1 goes down to
    // 0, and 4 rows become 2.
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 6; ++x)
            EXPECT_EQ(out[static_cast<size_t>(24 + y * 6 + x)], 100 + (1 + y) * 10 + x);
}

TEST(VectorCrop, RefusesWindowsThatItCannotCut) {
    // In turn: an odd width, which would split a chroma pair; a layout that isn't cut; columns 7
    // to 10 of a picture 10 wide; a row above the first.
    for (const Window& w : {Window{TOVN_LAYOUT_NV12, 0, 0, 4, 5}, Window{TOVN_LAYOUT_NHWC, 0, 0, 4, 4},
                            Window{TOVN_LAYOUT_NCHW, 7, 0, 4, 4}, Window{TOVN_LAYOUT_NCHW, 0, -1, 4, 4}}) {
        EXPECT_EQ(cropped<uint8_t>(w, 2).first, NetStatus::invalid) << w.layout;
    }
}

TEST(VectorCrop, TurnsAsThePortableOneDoes) {
    const Dims in{1, 3, 20, 30}, out{1, 3, 11, 13};
    const auto picture = noise<uint8_t>(in.count(), 0, 256);
    const auto run = [&](auto net, uint32_t id) {
        net.op.crop_h = 15, net.op.crop_w = 18;
        net.op.angle = 30;
        net.op.center_x = 14, net.op.center_y = 9;
        net.op.dst_center_x = 6, net.op.dst_center_y = 5;
        net.op.zoom = 1.2f;
        net.input(in, picture);
        net.template output<uint8_t>(out);
        EXPECT_EQ(net.run(id), NetStatus::ok);
        return net.template result<uint8_t>();
    };
    EXPECT_EQ(run(OneOperator<CropRotateResizeOp>(), kTurn),
              run(PortableOperator<CropRotateResizeOp>(), kPortableTurn));
}

TEST(VectorCrop, TurnsAllPicturesOfThreeColours) {
    OneOperator<CropRotateResizeOp> net;
    net.op.crop_h = net.op.crop_w = 2;
    net.op.zoom = 1;
    std::vector<uint8_t> in(2 * 3 * 9, 7);
    in[27 + 9] = 50;  // second picture, second colour
    net.input({2, 3, 3, 3}, in);
    net.output<uint8_t>({2, 3, 2, 2});
    ASSERT_EQ(net.run(kTurn), NetStatus::ok);
    // 1 * 3 * 4 + 1 * 4 = 16 is the first pixel of that picture and colour in the 2x2 output.
    EXPECT_EQ(net.result<uint8_t>()[16], 50);

    OneOperator<CropRotateResizeOp> grey, floats;
    grey.input<uint8_t>({1, 1, 2, 2}, {1, 2, 3, 4});
    grey.output<uint8_t>({1, 1, 2, 2});
    EXPECT_EQ(grey.run(kTurn), NetStatus::invalid);
    floats.input<float>({}, {1});
    floats.output<float>({});
    EXPECT_EQ(floats.run(kTurn), NetStatus::unsupported);
}

}  // namespace
}  // namespace tov::nn
