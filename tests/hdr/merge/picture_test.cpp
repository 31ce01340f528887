/*
 * Checks that mergePicture gives back the reference when the other frames show the same scene,
 * either in place or moved by a known amount. The pixels are laid out first, then the scene is
 * prepared, and after that the tests overwrite its tables and shift grids. The merged picture
 * lands in the pixels of frame 0, so these are copied before the call and compared afterwards. The
 * last test covers the early ends, a callback that asks to stop and a format that can't be merged.
 */
#include "hdr/merge/picture.h"

#include <gtest/gtest.h>

#include "support/hdr/merge_scene.h"

namespace tov {
namespace {

using test::MergeScene;

/// Tables and grids that change nothing.
void makeNeutral(MergeScene& s) {
    KmeExpContext& c = *s.context;
    for (size_t i = 0; i < 9; ++i)
        std::fill(c.fusion.fusionGrids[i].begin(), c.fusion.fusionGrids[i].end(),
                  static_cast<int16_t>(i < 3 ? 256 : 0));
    std::fill(c.fusion.guideSlope.begin(), c.fusion.guideSlope.end(), int16_t{0});
    std::fill(c.fusion.guideOffset.begin(), c.fusion.guideOffset.end(), 256 * 1024);
    for (size_t i = 0; i < 256; ++i) c.fusion.darkGammaTable[i] = static_cast<uint16_t>(i);
    // The index has 12 bits and the entry 8, so dropping four bits leaves a level as it was: 16
    // gives 1 and 4095 gives 255.
    for (size_t i = 0; i < 4096; ++i)
        c.tone.toneTable[i] = c.tone.saturationTableA[i] = static_cast<uint8_t>(i >> 4);
}

/// Frames that are alike give themselves, to the last row and column, and whatever their weights.
TEST(MergePicture, GivesBackEqualFramesOfAnySize) {
    for (uint32_t format : {TOV_NV21, TOV_NV12, TOV_LPI422H, TOV_YUYV, TOV_I420, TOV_YV12, TOV_I422H})
        for (const auto& [width, height] : {std::pair{96, 64}, {101, 83}, {134, 70}, {300, 130}}) {
            MergeScene s(format, width, height);
            // One copy from planes[0] brings the colours along too, because a frame's planes share
            // one buffer.
            for (size_t k : {1u, 2u})
                std::copy_n(s.frames[0].pixels.data(), s.frames[0].pixels.size(), s.images[k].planes[0]);
            s.prepare(false, true);
            s.prepareTone(true);
            makeNeutral(s);
            for (auto* grids : {&s.context->shifts.localDxGrids, &s.context->shifts.localDyGrids})
                for (auto& grid : *grids) grid = {};
            const auto before = s.frames[0].pixels;
            ASSERT_EQ(mergePicture(*s.context, s.images.data(), nullptr, nullptr), Status::ok);
            EXPECT_TRUE(s.frames[0].pixels == before)
                << std::hex << format << std::dec << ", " << width << " x " << height;
        }
}

/// Frames show the reference's pixels six columns to the left and four rows further down.
TEST(MergePicture, BringsMovedFramesBack) {
    constexpr int kWidth = 320, kHeight = 300;
    MergeScene s(TOV_NV21, kWidth, kHeight);
    // Column x, row y of the moved frame gets column x + 6, row y - dy of the reference. The first
    // dy rows and the last six columns keep their old pixels. In the colour plane six bytes are
    // three pairs, again six columns, but the rows are halved, hence 4 for luma and 2 for colour.
    const auto shift = [&](int plane, int dy) {
        const Image &from = s.images[0], &to = s.images[1];
        for (int y = std::max(dy, 0); y < (plane ? kHeight / 2 : kHeight); ++y)
            std::copy_n(from.planes[plane] + (y - dy) * kWidth + 6, kWidth - 6,
                        to.planes[plane] + y * kWidth);
    };
    shift(0, 4);
    shift(1, 2);
    std::copy_n(s.images[1].planes[0], s.frames[1].pixels.size(), s.images[2].planes[0]);
    s.prepare(false, true);
    s.prepareTone(true);
    makeNeutral(s);
    for (HdrRole role : {kDarkest, kBrightest}) {
        // Shifts count in 1/256 pixel and say how far the frame's contents must go to meet the
        // reference: six columns right, four rows up.
        std::fill(s.context->shifts.localDxGrids[role].begin(), s.context->shifts.localDxGrids[role].end(),
                  6 * 256);
        std::fill(s.context->shifts.localDyGrids[role].begin(), s.context->shifts.localDyGrids[role].end(),
                  -4 * 256);
        for (auto& growth : s.context->shifts.offsetDiffGrids)
            std::fill(growth[role].begin(), growth[role].end(), 0);
    }
    const auto before = s.frames[0].pixels;
    ASSERT_EQ(mergePicture(*s.context, s.images.data(), nullptr, nullptr), Status::ok);
    // Rows 0 to 299 are luma, 300 to 449 colour. Reference column x is found at x - 6, so columns
    // below 6 have no partner, and the groups raise that to 8. At the bottom, luma row y needs row
    // y + 4 and colour row y needs y + 2; both limits leave two rows more.
    for (int y = 0; y < kHeight * 3 / 2; ++y)
        for (int x = 8; x < kWidth; ++x)  // groups of four
            if ((y < kHeight - 6) || (y >= kHeight && y < kHeight * 3 / 2 - 4)) {
                ASSERT_EQ(s.frames[0].pixels[static_cast<size_t>(y * kWidth + x)],
                          before[static_cast<size_t>(y * kWidth + x)])
                    << x << ", " << y;
            }
}

TEST(MergePicture, StopsWhenAsked) {
    MergeScene s(TOV_NV21, 96, 64);
    s.prepare(false, true);
    s.prepareTone(true);
    // The callback's 6 comes out as Status::overTime.
    const auto stop = [](int32_t, int32_t, void*) { return 6; };
    EXPECT_EQ(mergePicture(*s.context, s.images.data(), stop, nullptr), Status::overTime);
    s.context->frames.frameFormat = TOV_GRAY8;
    EXPECT_EQ(mergePicture(*s.context, s.images.data(), nullptr, nullptr), Status::unsupported);
}

}  // namespace
}  // namespace tov
