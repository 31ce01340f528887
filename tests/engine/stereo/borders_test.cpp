/*
 * Checks that borders are filled by mirroring about the outermost pixel without repeating it,
 * first in rows padded in place, then in a bordered copy.
 */
#include "engine/stereo/borders.h"

#include <vector>

#include "support/guarded_plane.h"

namespace tov {
namespace {

template <class T, class Pad>
void expectMirroredRows(Pad pad) {
    std::vector<T> rows{0, 0, 10, 20, 30, 40, 0, 0, 0, 0, 1, 2, 3, 4, 0, 0};
    // Each row holds 4 pixels between 2 spare ones per side, so 10 20 30 40 gets 30 20 on both
    // sides.
    pad({rows.data() + 2, 4, 2, 8 * sizeof(T)}, 2, 2);
    EXPECT_EQ(rows, (std::vector<T>{30, 20, 10, 20, 30, 40, 30, 20, 3, 2, 1, 2, 3, 4, 3, 2}));
}

TEST(Borders, MirrorWithoutTheEdge) {
    expectMirroredRows<uint8_t>(padRowsReflect101U8);
    expectMirroredRows<uint32_t>(padRowsReflect101U32);

    test::GuardedPlane<uint8_t> src(3, 3), dst(6, 5);
    copyWithBorderReflect101U8(src, dst, 2, 1);
    constexpr int kColumn[] = {2, 1, 0, 1, 2, 1}, kRow[] = {1, 0, 1, 2, 1};
    for (int y = 0; y < 5; ++y) {
        for (int x = 0; x < 6; ++x) EXPECT_EQ(dst.plane().at(x, y), src.plane().at(kColumn[x], kRow[y]));
    }
}

}  // namespace
}  // namespace tov
