// Dark pictures that are brightened, in layouts that take different ways.
#include <gtest/gtest.h>

#include "pictures/pictures.h"
#include "retinex/picture.h"
#include "support/hdr/sunlit_room.h"

namespace tov {
namespace {

constexpr int kWidth = 320, kHeight = 240;

TEST(LightPictures, RoomsInAllLayouts) {
    const test::ManyFrames even(kWidth, kHeight, {{.light = 0.05}, {.light = 0.5}}),
        split = test::sunlitRoom(kWidth, kHeight, {{.light = 1}, {.light = 0.3}});
    const struct {
        const char* name;
        const __tag_PXFR_OFFSCREEN& frame;
        int64_t format;
        bool byColours;
        int64_t intensity, pyramid, saturation, contrast, darkRegions, faces;
        int fade = 1;  ///< how much less contrast the picture has
    } cases[] = {{"night", even.frames[0], KDL_NV21, false, 100, 50, 40, 0, 2, 1},
                 {"night-colours", even.frames[0], KDL_NV21, true, 100, 50, 32, -30, 0, 0},
                 {"night-planar", even.frames[0], KDL_I420, false, 120, 20, 32, 0, 1, 0},
                 {"night-bgr", even.frames[0], KDL_BGR24, true, 60, 50, 32, 0, 1, 0},
                 {"window", split.frames[0], KDL_NV21, false, 60, 50, 32, 0, 1, 1},
                 {"window-colours", split.frames[0], KDL_NV21, true, 60, 50, 40, 40, 1, 0},
                 {"window-packed", split.frames[1], KDL_YUY2, true, 80, 80, 32, 0, 1, 1},
                 {"fog", even.frames[1], KDL_NV21, true, 20, 50, 32, 0, 1, 0, 4}};
    test::Pictures made("light");
    for (const auto& c : cases) {
        test::Picture picture(c.format, kWidth, kHeight);
        picture.fill([&](int x, int y) {
            // Chroma pairs lie at half the resolution, two bytes to a pair with V first: x = 5, y
            // = 3 leads to row 1, byte 4. Dividing before multiplying keeps the pointer on the
            // first byte of a pair.
            const uint8_t* const vu = c.frame.planes[1] + y / 2 * c.frame.pitches[1] + x / 2 * 2;
            const int luma = c.frame.planes[0][y * c.frame.pitches[0] + x];
            if (c.format == KDL_BGR24) return test::Yuv{luma, luma / 2, luma};
            // A fade of 4 squeezes luma from 0..255 into 90..153, which gives a light picture with
            // little contrast.
            return test::Yuv{c.fade > 1 ? 90 + luma / c.fade : luma, vu[1], vu[0]};
        });
        // The rectangle stands in the record even where the faces value before it is 0.
        const _tag_KDL_PARAM param = {
            c.intensity,   c.pyramid, c.saturation, c.contrast,           c.byColours ? 0 : 50, 200,
            c.darkRegions, 0,         c.faces,      {{200, 60, 300, 180}}};
        const auto enhance = c.byColours ? KDL_ImageDynamiclightEx : KDL_ImageDynamiclight;
        // No second picture is passed, so the result is read back from the one that was filled.
        // EXPECT lets the remaining cases run when one of them fails.
        EXPECT_EQ(enhance(nullptr, nullptr, &picture.record, &param, nullptr, nullptr, nullptr), TOV_OK)
            << c.name;
        std::vector<uint8_t> samples;
        for (const test::Yuv& p : picture.pixels())
            for (const int sample : {p.y, p.u, p.v}) samples.push_back(static_cast<uint8_t>(sample));
        // Three samples to a pixel make a row of 3 * 320 = 960 bytes, whatever the layout was. The
        // samples may go away after this call, since add copies them.
        made.add(c.name, Plane<uint8_t>{samples.data(), 3 * kWidth, kHeight, 3 * kWidth});
    }
    made.compare();
}

}  // namespace
}  // namespace tov
