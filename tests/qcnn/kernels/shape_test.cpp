// Concat, slice, permute, flatten, reshape, channel shuffle.
#include "qcnn/kernels/kernels.h"
#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using Floats = std::vector<float>;

// One way to join two maps. The upper byte of `code` repeats `dims` and the lower byte is the axis
// among those dimensions; the arrays hold the sizes of the first and the second map.
struct Axis {
    int dims, code;
    int channels[2], heights[2], widths[2];
};

// Joins two maps, checks each pixel against the part it came from, then cuts the result and
// expects the parts back.
TEST(Shape, SlicesOfAConcatAreItsInputs) {
    for (const Axis& a : {Axis{1, 0x100, {1, 1}, {1, 1}, {3, 5}},
                          {2, 0x200, {1, 1}, {3, 7}, {5, 5}},
                          {2, 0x201, {1, 1}, {3, 3}, {3, 2}},
                          {3, 0x300, {2, 3}, {3, 3}, {3, 3}},
                          {3, 0x301, {2, 2}, {3, 2}, {3, 3}},
                          {3, 0x302, {2, 2}, {5, 5}, {2, 3}}}) {
        Map first(a.channels[0], a.heights[0], a.widths[0], 1),
            second(a.channels[1], a.heights[1], a.widths[1], 2);
        // Translates the axis to channel (0), height (1) or width (2). Two dimensions leave out
        // the channel, so 0x201 is the width; a single dimension is the width too.
        const int axis = a.code & 0xff, step = a.dims == 3 ? axis : a.dims == 2 ? axis + 1 : 2;
        Map whole(step == 0 ? a.channels[0] + a.channels[1] : a.channels[0],
                  step == 1 ? a.heights[0] + a.heights[1] : a.heights[0],
                  step == 2 ? a.widths[0] + a.widths[1] : a.widths[0], 3);
        // Copies the records, not the pixels: the parts still point to the buffers of the two
        // maps.
        QCNNIMG parts[2] = {*first, *second};
        const QCNNTENS inputs{2, parts};
        ASSERT_EQ(qcConcat_inter_Sgl(&inputs, a.dims, a.code, whole), 0u) << std::hex << a.code;
        for (int c = 0; c < whole->iImgChnl; ++c) {
            for (int y = 0; y < whole->iImgHgt; ++y) {
                for (int x = 0; x < whole->iImgWth; ++x) {
                    int at[3] = {c, y, x};
                    const int size = step == 0 ? a.channels[0] : step == 1 ? a.heights[0] : a.widths[0];
                    Map& from = at[step] < size ? first : second;
                    // Behind the first part, positions count from the start of the second. With
                    // widths 3 and 5, x = 4 is column 1 of the second map.
                    if (at[step] >= size) at[step] -= size;
                    ASSERT_EQ(whole.at(c, y, x), from.at(at[0], at[1], at[2])) << std::hex << a.code;
                }
            }
        }
        // Other seeds than the originals, so the comparison below fails unless the slice really
        // wrote these maps.
        Map firstBack(a.channels[0], a.heights[0], a.widths[0], 4),
            secondBack(a.channels[1], a.heights[1], a.widths[1], 5);
        QCNNIMG results[2] = {*firstBack, *secondBack};
        const QCNNTENS outputs{2, results};
        ASSERT_EQ(qcSlice_inter_Sgl(whole, a.dims, a.code, nullptr, &outputs), 0u);
        EXPECT_EQ(firstBack.values(), first.values()) << std::hex << a.code;
        EXPECT_EQ(secondBack.values(), second.values()) << std::hex << a.code;
    }
}

TEST(Shape, AxesAndSizesThatDontFit) {
    Map a(2, 3, 3), b(2, 3, 4), out(4, 3, 3);
    const Floats before = out.floats();
    QCNNIMG parts[2] = {*a, *b};
    const QCNNTENS both{2, parts}, none{0, nullptr};
    // Joining channels needs equal planes, but the widths are 3 and 4.
    EXPECT_EQ(qcConcat_inter_Sgl(&both, 3, 0x300, out), 644u);
    // Next, dimensions that contradict the code, and an axis 3 that three dimensions don't have.
    EXPECT_EQ(qcConcat_inter_Sgl(&both, 1, 0x300, out), 644u);
    EXPECT_EQ(qcConcat_inter_Sgl(&both, 3, 0x303, out), 644u);
    // No inputs count as success with nothing to write.
    EXPECT_EQ(qcConcat_inter_Sgl(&none, 3, 0x300, out), 0u);
    EXPECT_EQ(qcSlice_inter_Sgl(a, 1, 0x200, nullptr, &both), 660u);
    EXPECT_EQ(qcSlice_inter_Sgl(a, 1, 0x100, nullptr, nullptr), 659u);

    // Together the parts have a plane more than the whole.
    Map c(3, 3, 3), small(4, 3, 3);
    QCNNIMG tooMany[2] = {*a, *c};
    const QCNNTENS five{2, tooMany};
    EXPECT_EQ(qcConcat_inter_Sgl(&five, 3, 0x300, small), 644u);
    EXPECT_EQ(qcSlice_inter_Sgl(small, 3, 0x300, nullptr, &five), 660u);
    // Covers the concats into `out` above, including the one that succeeded without inputs.
    EXPECT_EQ(out.floats(), before);
}

TEST(Shape, PermuteMovesEveryAxis) {
    // Row `order` names the input axis behind each output axis. Order 3 is {1, 2, 0}: an input of
    // 2 x 3 x 5 becomes 3 x 5 x 2, and out(y, x, c) equals in(c, y, x).
    static constexpr int kAxes[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    Map in(2, 3, 5);
    // Three different sizes, so that two swapped axes can't go unnoticed.
    const int size[3] = {2, 3, 5};
    for (int order = 0; order < 6; ++order) {
        const int* const axes = kAxes[order];
        Map out(size[axes[0]], size[axes[1]], size[axes[2]], 2);
        ASSERT_EQ(qcPermute_c_Sgl(in, order, out), 0u);
        for (int i = 0; i < 30; ++i) {
            // Splits a running number into channel, row and column: 22 becomes 1, 1, 2.
            const int at[3] = {i / 15, i / 5 % 3, i % 5};
            ASSERT_EQ(out.at(at[axes[0]], at[axes[1]], at[axes[2]]), in.at(at[0], at[1], at[2])) << order;
        }
    }
    EXPECT_EQ(qcPermute_c_Sgl(in, 6, in), 772u);
    EXPECT_EQ(qcPermute_c_Sgl(in, -1, in), 772u);
    EXPECT_EQ(qcPermute_c_Sgl(nullptr, 0, in), 770u);
}

TEST(Shape, FlattenAndReshapeKeepTheOrder) {
    Map in(3, 3, 3), flat(1, 1, 27, 2), back(3, 3, 3, 3), other(9, 1, 3, 4), wrong(1, 1, 26);
    // Map starts with three dimensions; these two are to count as vectors.
    flat->iImgDim = wrong->iImgDim = 1;
    ASSERT_EQ(qcFlatten_c_Sgl(in, 0, 2, flat), 0u);
    // Compared without gaps: three planes of nine pixels have become one run of 27, in the same
    // order.
    EXPECT_EQ(flat.values(), in.values());
    EXPECT_EQ(qcFlatten_c_Sgl(in, 1, 1, flat), 804u);
    ASSERT_EQ(qcReshape_c_Sgl(flat, back), 0u);
    EXPECT_EQ(back.values(), in.values());
    ASSERT_EQ(qcReshape_c_Sgl(in, other), 0u);
    EXPECT_EQ(other.values(), in.values());
    // A reshape into its own input is refused with the same word as one into 26 values instead of
    // 27.
    EXPECT_EQ(qcReshape_c_Sgl(in, in), 852u);
    EXPECT_EQ(qcReshape_c_Sgl(in, wrong), 852u);
}

TEST(Shape, ShuffleTakesOneChannelOfEachGroupInTurn) {
    Map in(6, 1, 1, {0, 1, 2, 3, 4, 5}), out(6, 1, 1);
    ASSERT_EQ(qcShuffle_Channel_c_Sgl(in, 2, out), 0u);
    // Two groups, {0, 1, 2} and {3, 4, 5}, are dealt out alternately. The number of groups must
    // divide the channels, so 4 is refused for six of them, and so is 0.
    EXPECT_EQ(out.values(), Floats({0, 3, 1, 4, 2, 5}));
    EXPECT_EQ(qcShuffle_Channel_c_Sgl(in, 4, out), 100u);
    EXPECT_EQ(qcShuffle_Channel_c_Sgl(in, 0, out), 100u);
}

}  // namespace
}  // namespace tov
