/*
 * Runs the three mask overlays on flat images, each on a copy of its own because they write in
 * place, and compares one pixel of each.
 */
#include "mat/variants/mask_overlay.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(MaskOverlay, ShowsWhatIsSet) {
    const struct {
        // Half the pixel plus half the mask gives the luma of 227 for 200 and 255, and 114 for 100
        // and 128; the dark pixel of 10 ends at 150, not 132.
        int p, m, luma, blended, dimmed;
    } cases[] = {{200, 0, 100, 100, 175},
                 {200, 255, 227, 254, 254},
                 {10, 255, 150, 254, 254},
                 {100, 128, 114, 152, 169}};
    for (const auto& c : cases) {
        GuardedPlane<uint8_t> a(7, 5), b(7, 5), d(7, 5), mask(7, 5);
        GuardedPlane<ChromaPair> chroma(3, 2);
        for (GuardedPlane<uint8_t>* p : {&a, &b, &d}) p->fill(static_cast<uint8_t>(c.p));
        mask.fill(static_cast<uint8_t>(c.m));
        chroma.fill({28, 228});
        overlayMaskLuma(a, mask);
        overlayMaskLumaChroma(b, chroma, mask);
        overlayMaskDim(d, mask);
        // The last pixel lies in the odd column and row, beyond the 3 x 2 chroma pairs.
        EXPECT_EQ(a.plane().at(6, 4), c.luma);
        EXPECT_EQ(b.plane().at(6, 4), c.blended);
        EXPECT_EQ(d.plane().at(6, 4), c.dimmed);
        EXPECT_NEAR(chroma.plane().at(2, 1).v, c.m == 0 ? 28 : c.m == 255 ? 128 : 121, 2);
    }
}

}  // namespace
}  // namespace tov
