/*
 * Checks operators that move elements: permuting, reshaping, slicing, joining, cropping, padding
 * and tiling. Many inputs are numbered 1, 2, 3 and so on by counted, so an expected result reads
 * as the input's elements in their new order; expectOrder does the run and the comparison. Where
 * an operator's fields leave sizes open, the shape of the output settles them.
 */
#include <numeric>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using Floats = std::vector<float>;

/// 1, 2, 3, ...
template <class T>
std::vector<T> counted(const Dims& d, int first = 1) {
    std::vector<T> v(static_cast<size_t>(d.count()));
    std::iota(v.begin(), v.end(), static_cast<T>(first));
    return v;
}

/// Runs an operator on a counted tensor and expects these elements of it, by number from 1 on.
template <class T, class Op>
void expectOrder(OneOperator<Op>& net, uint32_t id, Dims in, Dims out, const std::vector<T>& order) {
    net.input(in, counted<T>(in));
    net.template output<T>(out);
    ASSERT_EQ(net.run(id), NetStatus::ok) << id;
    EXPECT_EQ(net.template result<T>(), order) << id;
}

TEST(Rearrange, TurnsAxes) {
    const Dims in{1, 2, 2, 3}, out{1, 2, 3, 2};
    const auto test = [&]<class T>(uint32_t id, T) {
        OneOperator<PermuteOp> net;
        // Output axis i is input axis order[i], so channels become the innermost axis: 1 and 7,
        // the first elements of the two channels, end up side by side.
        const uint32_t order[] = {0, 2, 3, 1};
        std::copy(std::begin(order), std::end(order), net.op.order);
        expectOrder<T>(net, id, in, out, {1, 7, 2, 8, 3, 9, 4, 10, 5, 11, 6, 12});
    };
    test(22, float{});
    test(23, uint8_t{});
    test(23, uint16_t{});

    OneOperator<TransposeOp> net;
    const int32_t perm[] = {0, 2, 3, 1, 0};
    std::copy(std::begin(perm), std::end(perm), net.op.perm);
    expectOrder<float>(net, 140, in, out, {1, 7, 2, 8, 3, 9, 4, 10, 5, 11, 6, 12});
    OneOperator<TransposeOp> deep;
    deep.op.perm[4] = 3;
    deep.input<float>({}, {1});
    deep.output<float>({});
    EXPECT_EQ(deep.run(140), NetStatus::invalid);
}

TEST(Rearrange, ReshapesInEitherOrder) {
    OneOperator<ReshapeOp> plain;
    expectOrder<float>(plain, 26, {1, 2, 2, 2}, {1, 8, 1, 1}, {1, 2, 3, 4, 5, 6, 7, 8});
    OneOperator<ReshapeOp> last;
    // With this order the channels of a pixel lie together: 1 and 5 are the first elements of the
    // two channels.
    last.op.reorder = 4;
    expectOrder<uint8_t>(last, 27, {1, 2, 2, 2}, {1, 8, 1, 1}, {1, 5, 2, 6, 3, 7, 4, 8});
    OneOperator<FlattenOp> flatten;
    expectOrder<uint16_t>(flatten, 25, {1, 2, 1, 2}, {1, 4}, {1, 2, 3, 4});
    OneOperator<SqueezeOp> squeeze;
    expectOrder<float>(squeeze, 182, {1, 2, 1, 2}, {2, 2}, {1, 2, 3, 4});
    OneOperator<DropoutOp> dropout;
    expectOrder<float>(dropout, 44, {1, 2, 1, 2}, {1, 2, 1, 2}, {1, 2, 3, 4});
}

TEST(Rearrange, SlicesAndJoinsAgain) {
    const Dims in{2, 5, 1, 2}, a{2, 2, 1, 2}, b{2, 3, 1, 2};
    OneOperator<SliceOp> slice;
    // How much each output takes comes from its own shape: 2 channels, then the next 3, in both
    // images.
    slice.op.axis = 1;
    slice.input(in, counted<float>(in));
    slice.output<float>(a);
    slice.output<float>(b);
    ASSERT_EQ(slice.run(53), NetStatus::ok);
    EXPECT_EQ(slice.result<float>(0), (Floats{1, 2, 3, 4, 11, 12, 13, 14}));
    EXPECT_EQ(slice.result<float>(1), (Floats{5, 6, 7, 8, 9, 10, 15, 16, 17, 18, 19, 20}));

    OneOperator<ConcatOp> concat;
    concat.op.axis = 1;
    // The activation comes with one constant of 0.5 for each of the five joined channels; the
    // elements are all above 0 and come out unchanged.
    concat.op.activation = 3;
    concat.input(a, slice.result<float>(0));
    concat.input(b, slice.result<float>(1));
    concat.constant<float>({1, 5}, Floats(5, 0.5f));
    concat.output<float>(in);
    ASSERT_EQ(concat.run(32), NetStatus::ok);
    EXPECT_EQ(concat.result<float>(), counted<float>(in));

    // More than the input has.
    OneOperator<SliceOp> much;
    much.op.axis = 1;
    much.input(a, counted<float>(a));
    much.output<float>(b);
    EXPECT_EQ(much.run(53), NetStatus::invalid);
}

TEST(Rearrange, JoinsVolumesByDepth) {
    const Dims each{1, 2, 1, 2, 1};
    OneOperator<ConcatOp> net;
    // Axis 4 is depth, which lies inside the channel in memory: channel 0 gets its planes 1 2 and
    // 3 4, then 11 12, before channel 1 begins.
    net.op.axis = 4;
    net.input<float>({1, 2, 1, 2, 2}, {1, 2, 3, 4, 5, 6, 7, 8});
    net.input(each, counted<float>(each, 11));
    net.output<float>({1, 2, 1, 2, 3});
    ASSERT_EQ(net.run(32), NetStatus::ok);
    EXPECT_EQ(net.result<float>(), (Floats{1, 2, 3, 4, 11, 12, 5, 6, 7, 8, 13, 14}));

    OneOperator<ConcatOp> flat;
    flat.op.axis = 4;
    flat.input(each, counted<float>(each));
    flat.output<float>(each);
    EXPECT_EQ(flat.run(32), NetStatus::unsupported);
}

template <class T, class Op>
void expectRescaled(uint32_t id, const std::vector<T>& out) {
    OneOperator<Op> net;
    if constexpr (std::is_same_v<Op, ConcatOp>) {
        net.op.axis = 1;
    } else {
        net.op.concat_axis = 1;
    }
    // With shift 4 the factors are 16 / 16 = 1 and 24 / 16 = 1.5. Each element loses its input's
    // zero point, is scaled and gets 5 added: 20 becomes 15, 3 becomes 9.5 and rounds to 10, and
    // 250 becomes 380, which bytes limit to 255.
    net.op.multipliers[0] = 16, net.op.multipliers[1] = 24;
    net.op.shift = 4;
    net.template input<T>({1, 2}, {10, 20}).zero_point = 10;
    net.template input<T>({1, 2}, {3, 250}).zero_point = 0;
    net.template output<T>({1, 4}).zero_point = 5;
    ASSERT_EQ(net.run(id), NetStatus::ok);
    EXPECT_EQ(net.template result<T>(), out);
}

TEST(Rearrange, JoinsIntegersOfOtherScales) {
    expectRescaled<uint8_t, ConcatOp>(33, {5, 15, 10, 255});
    expectRescaled<uint16_t, ConcatOp>(33, {5, 15, 10, 380});
    expectRescaled<uint8_t, ShuffChannelConcatOp>(243, {5, 10, 15, 255});
}

TEST(Rearrange, DealsChannels) {
    OneOperator<ShuffChannelOp> floats;
    floats.op.group = 2;
    expectOrder<float>(floats, 59, {1, 6, 1, 1}, {1, 6, 1, 1}, {1, 4, 2, 5, 3, 6});
    // The test sets neither of these fields; the run fills them in, here with 6 / 2 = 3 channels.
    EXPECT_EQ(floats.op.channels_per_group, 3);
    EXPECT_EQ(floats.op.batches, 1);
    OneOperator<ShuffChannelOp> bytes;
    bytes.op.group = 3;
    expectOrder<uint8_t>(bytes, 60, {1, 6, 1, 1}, {1, 6, 1, 1}, {1, 3, 5, 2, 4, 6});

    OneOperator<ShuffChannelConcatOp> two;
    two.op.concat_axis = 1;
    two.input<float>({1, 2, 1, 2}, {1, 2, 3, 4});
    two.input<float>({1, 2, 1, 2}, {11, 12, 13, 14});
    two.output<float>({1, 4, 1, 2});
    ASSERT_EQ(two.run(244), NetStatus::ok);
    EXPECT_EQ(two.result<float>(), (Floats{1, 2, 11, 12, 3, 4, 13, 14}));
}

TEST(Rearrange, MovesBlocksBetweenAxes) {
    OneOperator<DepthToSpaceOp> first, second;
    first.op.block_size = second.op.block_size = 2;
    // Mode 0 fills a block from channels two apart, 1 3 5 7, and mode 1 from adjacent ones, 1 2 3
    // 4.
    second.op.mode = 1;
    expectOrder<float>(first, 142, {1, 8, 1, 1}, {1, 2, 2, 2}, {1, 3, 5, 7, 2, 4, 6, 8});
    expectOrder<float>(second, 142, {1, 8, 1, 1}, {1, 2, 2, 2}, {1, 2, 3, 4, 5, 6, 7, 8});
    OneOperator<SpaceToDepthOp> depth;
    // The rows are 1 2 3 4 and 5 6 7 8. Output channel 0 collects the top left corner of each
    // block, 1 and 3, and channel 1 the top right, 2 and 4.
    depth.op.block_size = 2;
    expectOrder<float>(depth, 193, {1, 1, 2, 4}, {1, 4, 1, 2}, {1, 3, 2, 4, 5, 7, 6, 8});
    OneOperator<SpaceToBatchOp> batch;
    batch.op.block_size = 2;
    expectOrder<float>(batch, 697, {1, 1, 2, 4}, {4, 1, 1, 2}, {1, 3, 2, 4, 5, 7, 6, 8});
    OneOperator<BatchToSpaceOp> space;
    space.op.block_size = 2;
    expectOrder<float>(space, 695, {4, 1, 1, 2}, {1, 1, 2, 4}, {1, 3, 2, 4, 5, 7, 6, 8});
}

TEST(Rearrange, CropsPlanesAndPairs) {
    OneOperator<CropOp> net;
    // The first element taken is in row 2, column 1: index 2 * 4 + 1 = 9, which holds 10.
    net.op.offset_x = 1, net.op.offset_y = 2;
    expectOrder<float>(net, 626, {1, 1, 4, 4}, {1, 1, 2, 3}, {10, 11, 12, 14, 15, 16});

    const Dims in{1, 2, 4, 4};
    OneOperator<CropOp> pairs;
    pairs.op.offset_x = pairs.op.offset_y = pairs.op.crop_h = pairs.op.crop_w = 2;
    // The second plane holds pairs at half the height, so row offset 2 becomes 1 there and a
    // single row is copied, 23 and 24; the rest of the output stays at 0xA5.
    pairs.input(in, counted<uint8_t>(in)).layout = TOVN_LAYOUT_NV21;
    pairs.output<uint8_t>({1, 2, 2, 2});
    ASSERT_EQ(pairs.run(627), NetStatus::ok);
    EXPECT_EQ(pairs.result<uint8_t>(), (std::vector<uint8_t>{11, 12, 15, 16, 23, 24, 0xA5, 0xA5}));

    OneOperator<CropOp> outside;
    outside.op.offset_x = 2;
    outside.input<float>({1, 1, 1, 4}, {1, 2, 3, 4});
    outside.output<float>({1, 1, 1, 3});
    EXPECT_EQ(outside.run(626), NetStatus::invalid);
}

TEST(Rearrange, TakesEverySoManyth) {
    OneOperator<StrideSliceOp> net;
    for (int& s : net.op.strides) s = 1;
    net.op.begin[3] = 1, net.op.strides[3] = 3;
    // Channel 1 holds 11 to 20; from its column 1 on, steps of 3 reach 12, 15 and 18.
    net.op.begin[1] = 1;
    expectOrder<float>(net, 467, {1, 2, 1, 10}, {1, 1, 1, 3}, {12, 15, 18});
}

TEST(Rearrange, AddsConstants) {
    OneOperator<ConstExpandOp> channels;
    channels.op.axis = 1, channels.op.count = 2, channels.op.value = 9;
    expectOrder<float>(channels, 445, {2, 1, 1, 2}, {2, 3, 1, 2}, {1, 2, 9, 9, 9, 9, 3, 4, 9, 9, 9, 9});

    OneOperator<MakerBorderOp> border;
    border.op.border_value = 7;
    // The right border isn't set: 5 columns less 2 on the left and 2 of input leave 1 to fill.
    border.op.pad_top = 1, border.op.pad_left = 2;
    expectOrder<float>(border, 619, {1, 1, 1, 2}, {1, 1, 2, 5}, {7, 7, 7, 7, 7, 7, 7, 1, 2, 7});
    OneOperator<MakerBorderOp> bytes;
    const uint32_t pattern = 0x12345608;
    // For bytes the border is the lowest byte of the field's raw bits, here 8, so the pattern is
    // copied in and not converted.
    std::memcpy(&bytes.op.border_value, &pattern, sizeof pattern);
    expectOrder<uint8_t>(bytes, 628, {1, 1, 1, 2}, {1, 1, 1, 3}, {1, 2, 8});
}

TEST(Rearrange, Tiles) {
    // The output needn't be a whole multiple of the input: 5 columns make 1 2 1 2 1, and the third
    // row starts over with the first.
    OneOperator<TileOp> net;
    expectOrder<float>(net, 309, {1, 1, 2, 2}, {1, 2, 3, 5}, {1, 2, 1, 2, 1, 3, 4, 3, 4, 3, 1, 2, 1, 2, 1,
                                                              1, 2, 1, 2, 1, 3, 4, 3, 4, 3, 1, 2, 1, 2, 1});
}

TEST(Rearrange, MergesInputsOfAnySize) {
    // The inputs' 2 and 3 elements are laid end to end whatever their shapes, so room for 4 is too
    // little.
    for (const int room : {5, 4}) {
        OneOperator<MergeOp> net;
        net.input<uint8_t>({1, 1, 1, 2}, {1, 2});
        net.input<uint8_t>({1, 3, 1, 1}, {3, 4, 5});
        net.output<uint8_t>({1, 1, 1, room});
        ASSERT_EQ(net.run(35), room == 5 ? NetStatus::ok : NetStatus::badShape);
        if (room == 5) {
            EXPECT_EQ(net.result<uint8_t>(), (std::vector<uint8_t>{1, 2, 3, 4, 5}));
        }
    }
}

}  // namespace
}  // namespace tov::nn
