/*
 * Runs hdrSelectFrames on flat frames, bright at 252 and dark at four levels in turn, and reads
 * the dark frame's selection weight at one spot on skin and one off it. The other masks are
 * cleared, so the two spots differ in skin alone.
 */
#include <gtest/gtest.h>

#include "hdr/masks/stages.h"

namespace tov {
namespace {

/// The darkest level that may still come from the dark frame is higher on skin.
TEST(HdrSelectFrames, TakesNoSkinFromShadows) {
    // Off skin the weight turns from 0 to 255 between 31 and 32, on skin between 63 and 64.
    for (const auto& [dark, plain, skin] :
         {std::tuple{31, 0, 0}, {32, 255, 0}, {63, 255, 0}, {64, 255, 255}}) {
        HdrFrames run;
        run.setSize(1280, 480);
        HdrAlignment alignment;
        HdrPeople people;
        HdrMasks masks;
        for (HdrFrame& frame : run.frames) {
            ASSERT_TRUE(frame.work.create(160, 60));
            for (ImageMat* plane : {&frame.work.u, &frame.work.v}) matSetTo(*plane, {{128}});
        }
        ASSERT_TRUE(alignment.matched.create(160, 60));
        matSetTo(run.brightFrame().work.y, {{252}});
        matSetTo(run.darkFrame().work.y, {{static_cast<double>(dark)}});
        matSetTo(alignment.matched.y, {{252}});
        for (ImageMat* mask : {&people.softSkin, &masks.saturationMask, &masks.ghostMask, &masks.difference})
            ASSERT_TRUE(clearedMask(*mask, run.brightFrame().work.y));
        // Columns 0 to 79 are skin, so column 40 reads skin and column 120 doesn't.
        for (int y = 0; y < 60; ++y) std::fill_n(people.softSkin.row(y), 80, uint8_t{129});
        ASSERT_EQ(hdrSelectFrames(run, alignment, people, masks), Status::ok);
        EXPECT_EQ(run.darkFrame().selectionWeight.row(30)[120], plain) << dark;
        EXPECT_EQ(run.darkFrame().selectionWeight.row(30)[40], skin) << dark;
    }
}

}  // namespace
}  // namespace tov
