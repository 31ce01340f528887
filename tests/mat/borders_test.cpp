/*
 * Checks that borders mirror around the edge sample without repeating it, both when copying into a
 * larger image and when filling margins in place. Variants that should agree run through the same
 * expectations.
 */
#include "mat/borders.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Borders, MirrorInBothDirections) {
    GuardedPlane<uint8_t> src(2, 2), dst(4, 4, 2);
    for (int i = 0; i < 4; ++i) src.plane().at(i % 2, i / 2) = static_cast<uint8_t>(i);
    for (const auto copy : {copyWithReflectBorder8, copyWithBorderReflect101U8}) {
        // Cleared for each variant, so the second cannot pass on what the first wrote.
        dst.fill(9);
        copy(src, dst, 1, 1);
        EXPECT_EQ(dst.pixels(), (std::vector<uint8_t>{3, 2, 3, 2, 1, 0, 1, 0, 3, 2, 3, 2, 1, 0, 1, 0}));
    }
}

template <class T>
void expectMirroredMargins(void (&reflect)(Plane<T>, int, int)) {
    // The plane starts at the 10, with two margin samples on each side. The 7 lies beyond the
    // right margin and must survive. The pitch is in bytes, hence sizeof.
    T row[] = {0, 0, 10, 20, 30, 40, 0, 0, 7};
    reflect({row + 2, 4, 1, sizeof row}, 2, 2);
    EXPECT_EQ(std::vector<T>(row, row + 9), (std::vector<T>{30, 20, 10, 20, 30, 40, 30, 20, 7}));
}

TEST(Borders, MarginsMirrorInPlace) {
    expectMirroredMargins(reflectRowMarginsU8);
    expectMirroredMargins(reflectRowMarginsU32);
    expectMirroredMargins(padRowsReflect101U8);
    expectMirroredMargins(padRowsReflect101U32);
}

}  // namespace
}  // namespace tov
