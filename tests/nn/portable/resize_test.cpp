/*
 * Checks resizing: bilinear with its ways to place samples and its stored tables, nearest with
 * both roundings, and the repetition of pixels in planes and volumes. Inputs are short ramps or a
 * few pixels, so the expected results can be worked out by hand.
 */
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Floats = std::vector<float>;

// A row of size elements resized to count. Without flags sample x lies at x * size / count, with
// centers at (x + 0.5) * size / count - 0.5, with corners at x * (size - 1) / (count - 1). From 2
// to 4 with centers, sample 1 lies at 0.25 and gives 2.5; positions past an end take the element
// there.
struct Case {
    int size, count;
    bool corners, centers;
    Floats row;  ///< of 0, 10, 20, ...
};

const Case kCases[] = {
    {2, 4, false, false, {0, 5, 10, 10}},
    {2, 4, false, true, {0, 2.5f, 7.5f, 10}},
    {3, 5, true, false, {0, 5, 10, 15, 20}},
    {4, 2, false, true, {5, 25}},
    {3, 1, true, false, {0}},  // without a second corner as if there were none
};

TEST(ResizeBilinear, PlacesItsSamples) {
    for (const Case& c : kCases) {
        // The same elements serve as a row and as a column, so both directions must place samples
        // alike.
        for (const bool upright : {false, true}) {
            Floats in(static_cast<size_t>(c.size));
            for (size_t i = 0; i < in.size(); ++i) in[i] = 10 * static_cast<float>(i);
            const auto dims = [&](int n) { return upright ? Dims{1, 1, n, 1} : Dims{1, 1, 1, n}; };
            OneOperator<ResizeBilinearOp> net;
            net.op.align_corners = c.corners, net.op.half_pixel_centers = c.centers;
            net.input(dims(c.size), in);
            net.output<float>(dims(c.count));
            ASSERT_EQ(net.run(118), NetStatus::ok);
            EXPECT_EQ(net.result<float>(), c.row) << c.size << " to " << c.count;

            OneOperator<ResizeBilinearOp> bytes;
            bytes.op.align_corners = c.corners, bytes.op.half_pixel_centers = c.centers;
            bytes.op.frac_bits = 8;
            bytes.input(dims(c.size), std::vector<uint8_t>(in.begin(), in.end()));
            bytes.output<uint8_t>(dims(c.count));
            ASSERT_EQ(bytes.run(119), NetStatus::ok);
            // Conversion to bytes drops the fraction, so 2.5 and 7.5 are expected as 2 and 7.
            EXPECT_EQ(bytes.result<uint8_t>(), std::vector<uint8_t>(c.row.begin(), c.row.end()));
        }
    }
}

TEST(ResizeBilinear, BlendsRowsAfterColumns) {
    OneOperator<ResizeBilinearOp> net;
    net.op.half_pixel_centers = 1;
    net.input<float>({1, 1, 2, 2}, {0, 8, 16, 40});
    net.output<float>({1, 1, 4, 4});
    ASSERT_EQ(net.run(118), NetStatus::ok);
    // Blending columns gives 0 2 6 8 and 16 22 34 40. The second output row takes 3/4 of the one
    // and 1/4 of the other, so 2 and 22 make 7.
    EXPECT_EQ(net.result<float>(), (Floats{0, 2, 6, 8, 4, 7, 13, 16, 12, 17, 27, 32, 16, 22, 34, 40}));
}

/// A network for one size carries its tables among the weights.
TEST(ResizeBilinear, UsesStoredTablesThatStayInside) {
    // The element at lo weighs 1 - fraction, the one at hi weighs fraction.
    struct Entry {
        int32_t lo, hi;
        float fraction;
    };
    for (const int lo : {1, 2, -1}) {
        // Two entries serve the output's columns and the last its row. With lo = 1 the first gives
        // 8 * 0.75 + 4 * 0.25 = 7; 2 and -1 lie outside the two input columns.
        const Entry entries[] = {{lo, 0, 0.25f}, {0, 1, 0.5f}, {0, 0, 0}};
        std::vector<int32_t> table(9);
        std::memcpy(table.data(), entries, sizeof entries);
        OneOperator<ResizeBilinearOp> net;
        net.state = {8, 0};
        net.input<float>({1, 1, 1, 2}, {4, 8});
        net.constant({1, 9}, table);
        net.output<float>({1, 1, 1, 2});
        net.op.out_h = 1;
        // The same size is a copy whatever the tables say, so ask for another one.
        OneOperator<ResizeBilinearOp> other;
        other.state = {8, 0};
        other.input<float>({1, 1, 2, 2}, {4, 8, 0, 0});
        other.constant({1, 9}, table);
        other.output<float>({1, 1, 1, 2});
        ASSERT_EQ(net.run(118), NetStatus::ok);
        EXPECT_EQ(net.result<float>(), (Floats{4, 8}));
        ASSERT_EQ(other.run(118), lo == 1 ? NetStatus::ok : NetStatus::invalid);
        if (lo == 1) {
            EXPECT_EQ(other.result<float>(), (Floats{7, 6}));
        }
    }
}

TEST(ResizeNearest, TakesTheFloorOrTheNearest) {
    const auto resized = [](uint32_t corners, float scale, auto element, uint32_t id) {
        using T = decltype(element);
        OneOperator<ResizeNearestOp> net;
        net.op.align_corners = corners;
        // This is the step in the input for each output element. With 0.5, element 1 lies at 0.5:
        // the floor is index 0, while align_corners rounds up to 1.
        net.op.scale_h = net.op.scale_w = scale;
        net.template input<T>({1, 1, 1, 4}, {10, 20, 30, 40});
        net.template output<T>({1, 1, 1, 7});
        EXPECT_EQ(net.run(id), NetStatus::ok);
        return net.template result<T>();
    };
    EXPECT_EQ(resized(0, 0.5f, float{}, 196), (Floats{10, 10, 20, 20, 30, 30, 40}));
    EXPECT_EQ(resized(1, 0.5f, float{}, 196), (Floats{10, 20, 20, 30, 30, 40, 40}));
    // Coordinates beyond the input stay at its end.
    EXPECT_EQ(resized(0, 2, uint8_t{}, 197), (std::vector<uint8_t>{10, 30, 40, 40, 40, 40, 40}));
    EXPECT_EQ(resized(1, 0.5f, uint16_t{}, 197), (std::vector<uint16_t>{10, 20, 20, 30, 30, 40, 40}));
}

TEST(Upsample, RepeatsPixelsOfTheFirstImage) {
    OneOperator<UpsampleOp> net;
    // Each pixel fills a 2 x 2 block and, for floats, is multiplied by scale: 1 becomes 3.
    net.op.stride = 2, net.op.scale = 3;
    net.input<float>({1, 1, 1, 2}, {1, 2});
    net.output<float>({1, 1, 2, 4});
    ASSERT_EQ(net.run(56), NetStatus::ok);
    EXPECT_EQ(net.result<float>(), (Floats{3, 3, 6, 6, 3, 3, 6, 6}));

    OneOperator<UpsampleOp> bytes;
    // Scale is set here too, yet bytes come out unscaled, and the second image isn't written.
    bytes.op.stride = 2, bytes.op.scale = 3;
    bytes.input<uint8_t>({2, 1, 1, 1}, {1, 2});
    bytes.output<uint8_t>({2, 1, 2, 2});
    ASSERT_EQ(bytes.run(57), NetStatus::ok);
    EXPECT_EQ(bytes.result<uint8_t>(), (std::vector<uint8_t>{1, 1, 1, 1, 0xA5, 0xA5, 0xA5, 0xA5}));

    OneOperator<Upsample3dOp> volume;
    // Depth lies outside height and width in memory, so the whole plane 1 1 1 2 2 2 comes twice.
    volume.op.factor_d = 2, volume.op.factor_w = 3, volume.op.factor_h = 1;
    volume.input<float>({1, 1, 2, 1, 1}, {1, 2});
    volume.output<float>({1, 1, 2, 3, 2});
    ASSERT_EQ(volume.run(441), NetStatus::ok);
    EXPECT_EQ(volume.result<float>(), (Floats{1, 1, 1, 2, 2, 2, 1, 1, 1, 2, 2, 2}));
}

}  // namespace
}  // namespace tov::nn
