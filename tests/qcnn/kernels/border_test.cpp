/*
 * Puts borders around small maps, cuts them off again and compares the floats. A QCNNPAD lists
 * top, bottom, left and right, then the type, a switch and the fill value. Refused calls must
 * leave the output as it was.
 */
#include "qcnn/kernels/border.h"

#include "test_map.h"

namespace tov {
namespace {

using test::Map;
using Floats = std::vector<float>;

TEST(Border, RepeatsEdgesOrFills) {
    Map in(1, 2, 2, {1, 2, 3, 4});
    Floats out(16, -1);
    const auto make = [&](const QCNNPAD& pad) {
        return qcMakeBorder3D_neon_Sgl(in->pfImgData, 1, 2, 2, 4, &pad, 16, out.data());
    };
    // One row above and one column to the left repeat the edge, so 2 x 2 becomes 3 x 3 and its
    // rows follow each other without gaps.
    EXPECT_EQ(make({1, 0, 1, 0, 1, 1, 0}), 0u);
    EXPECT_EQ(Floats(out.begin(), out.begin() + 9), Floats({1, 1, 2, 1, 1, 2, 3, 3, 4}));
    EXPECT_EQ(make({1, 1, 1, 1, 0, 1, 5}), 0u);
    EXPECT_EQ(out, Floats({5, 5, 5, 5, 5, 1, 2, 5, 5, 3, 4, 5, 5, 5, 5, 5}));
    const Floats before = out;
    EXPECT_EQ(make({1, 1, 1, 1, -1, 1, 0}), 292u);
    EXPECT_EQ(make({1, 1, -1, 1, 0, 1, 0}), 292u);
    EXPECT_EQ(out, before);
    const QCNNPAD pad = {};
    EXPECT_EQ(qcMakeBorder3D_c_Sgl(nullptr, 1, 2, 2, 4, &pad, 16, out.data()), 290u);
}

TEST(Border, NoBorderIsACopyAndLeavesTheGaps) {
    Map in(2, 2, 3);
    Map out(2, 2, 3, 2);
    const Floats before = out.floats();
    const QCNNPAD pad = {};
    ASSERT_EQ(qcMakeBorder3D_c_Sgl(in->pfImgData, 2, 2, 3, 8, &pad, 8, out->pfImgData), 0u);
    EXPECT_EQ(out.values(), in.values());
    // Six of a plane's eight floats are pixels; the seventh must keep its old value.
    EXPECT_EQ(out.floats()[6], before[6]);
}

TEST(Border, CutsWhatItAdded) {
    Map in(2, 5, 7), out(2, 5, 7, 2);
    Map bordered(2, 5 + 3, 7 + 5);
    QCNNPAD pad{1, 2, 3, 2, 1, 1, 0};
    ASSERT_EQ(qcMakeBorder3D_c_Sgl(in->pfImgData, 2, 5, 7, in->iImgPitch, &pad, bordered->iImgPitch,
                                   bordered->pfImgData),
              0u);
    ASSERT_EQ(qcCopyCutBorder_3D_Neon_Sgl(bordered, &pad, out), 0u);
    EXPECT_EQ(out.values(), in.values());
    // 2 + 7 + 2 is 11, but the bordered map is 12 wide, so the sizes no longer agree.
    pad.iPadLeft = 2;
    EXPECT_EQ(qcCopyCutBorder_3D_Sgl(bordered, &pad, out), 532u);
}

}  // namespace
}  // namespace tov
