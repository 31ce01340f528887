/*
 * Checks bilinear resizing against the portable operator, bit for bit on floats and bytes, over
 * several sizes and both ways to place sample points. Further tests give the operator a ready-made
 * table of source positions among its weights, and an output too narrow for it. One number serves
 * the vector operator for both element types, while the portable one has a number for each.
 */
#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;
using testing::ElementsAre;

constexpr uint32_t kId = 260, kPortableFloats = 118, kPortableBytes = 119;

struct Case {
    int h, w, outH, outW;
    uint32_t corners, centers;
};
// The same doubling runs in all three modes. Then come a reduction, a mix with fewer rows but more
// columns, and a size that stays as it is.
const Case kCases[] = {{5, 7, 10, 14, 0, 0}, {5, 7, 10, 14, 1, 0}, {5, 7, 10, 14, 0, 1},
                       {9, 8, 4, 3, 0, 1},   {6, 5, 2, 11, 1, 0},  {4, 4, 4, 4, 0, 1}};

template <class T, template <class> class Net>
std::vector<T> resized(const Case& c, const std::vector<T>& in, uint32_t id) {
    Net<ResizeBilinearOp> net;
    net.op.align_corners = c.corners;
    net.op.half_pixel_centers = c.centers;
    net.op.frac_bits = 8;
    net.template input<T>({2, 3, c.h, c.w}, in);
    net.template output<T>({2, 3, c.outH, c.outW});
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<T>();
}

TEST(ResizeBilinear, InterpolatesAsThePortableOneDoes) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.outH << " x " << c.outW);
        // 6 is the 2 pictures times 3 channels that resized puts in its shapes; the two have to
        // change together. The first case needs 6 * 5 * 7 = 210 values.
        const int64_t count = int64_t{6} * c.h * c.w;
        const auto floats = noise<float>(count, -1, 1);
        // The extra parentheses keep the macro from splitting its arguments at the commas between
        // template arguments.
        EXPECT_EQ((resized<float, OneOperator>(c, floats, kId)),
                  (resized<float, PortableOperator>(c, floats, kPortableFloats)));
        const auto bytes = noise<uint8_t>(count, 0, 256);
        EXPECT_EQ((resized<uint8_t, OneOperator>(c, bytes, kId)),
                  (resized<uint8_t, PortableOperator>(c, bytes, kPortableBytes)));
    }
}

/// A table among the weights: two columns, two rows.
TEST(ResizeBilinear, UsesStoredTablesThatStayInside) {
    const float half = 0.5f;
    int32_t bits;
    // The table is made of integers, so the weight goes in as the bit pattern of its float.
    std::memcpy(&bits, &half, sizeof bits);
    for (const int32_t column : {1, 2}) {
        OneOperator<ResizeBilinearOp> net;
        net.state = {8, 0};
        // Entries are two source positions and the weight between them. Column 0 mixes positions 0
        // and 1 by half, (1 + 3) / 2 = 2; column 1 takes position 1 twice and gives 3. Both rows
        // have weight 0 and stay on source row 0, so 2, 3 comes twice. Position 2 would lie
        // outside two columns.
        net.constant<int32_t>({12}, {0, 1, bits, 1, column, bits, 0, 1, 0, 0, 1, 0});
        net.input<float>({1, 1, 2, 2}, {1, 3, 5, 7});
        net.output<float>({1, 1, 2, 2});
        ASSERT_EQ(net.run(kId), column == 1 ? NetStatus::ok : NetStatus::invalid);
        if (column == 1) {
            EXPECT_THAT(net.result<float>(), ElementsAre(2, 3, 2, 3));
        }
        // The 48 bytes of the table don't change, but now start further on.
        net.state = {16, 0};
        EXPECT_EQ(net.run(kId), NetStatus::invalid) << "the table ends behind the weights";
    }
}

TEST(ResizeBilinear, WantsTwoRowsAndColumns) {
    OneOperator<ResizeBilinearOp> net;
    net.input<float>({1, 1, 2, 2}, {1, 2, 3, 4});
    // A single output column is enough to be refused, though the rows are fine.
    net.output<float>({1, 1, 2, 1});
    EXPECT_EQ(net.run(kId), NetStatus::invalid);
}

}  // namespace
}  // namespace tov::nn
