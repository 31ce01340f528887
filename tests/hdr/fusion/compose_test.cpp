/*
 * Checks the last step of the fusion, where small maps of decisions are spread over the full
 * picture and the two frames are mixed. The plain functions compute one output byte each: between
 * reads a map at an output pixel, and plainLuma and plainChroma combine its values with the bright
 * input and the warped dark frame. Further tests cover output into the bright input, refused
 * shapes and the saturation table that chroma goes through at the end.
 */
#include <gtest/gtest.h>

#include "base/numeric.h"
#include "hdr/fusion/fusion.h"
#include "hdr/fusion/saturation.h"
#include "support/guarded_nv21.h"
#include "support/hdr/random_maps.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::DarkPart;

/// Between the four working pixels around an output pixel, each 8 x 8 output pixels large.
template <class T>
int between(const ImageMat& map, int x, int y) {
    const auto at = [&](int i, int j) {
        return int{map.row<T>(std::clamp(j, 0, map.rows - 1))[std::clamp(i, 0, map.cols - 1)]};
    };
    // Working pixel i has its centre at 8 * i + 4. Pixel 4 thus reads working pixel 0 alone, and
    // pixel 0 gets i = -1 with fx = 4, which the clamp in at turns into the edge value.
    const int i = (x + 4) / 8 - 1, j = (y + 4) / 8 - 1, fx = (x + 4) % 8, fy = (y + 4) % 8;
    const int top = at(i, j) * (8 - fx) + at(i + 1, j) * fx;
    const int bottom = at(i, j + 1) * (8 - fx) + at(i + 1, j + 1) * fx;
    return (top * (8 - fy) + bottom * fy) >> 6;
}

int plainLuma(const TwoFrameRun& run, int x, int y) {
    const HdrFrame &bright = run.frames[1], &dark = run.frames[0];
    const int w = between<uint8_t>(dark.selectionWeight, x, y), d = run.warped.luma.row(y)[x];
    // Slope is in 1/1024 and offset in 1/8, so 128 brings them to one scale, and 512 rounds. With
    // d = 100, slope 512 and offset 400, line is 102912 >> 10 = 100.
    const int line = (between<int16_t>(run.fusion.slope, x, y) * d +
                      between<int16_t>(run.fusion.offset, x, y) * 128 + 512) >>
                     10;
    const int fromBright = bright.input->planes[0][y * bright.input->pitches[0] + x] +
                           between<uint8_t>(bright.offset.y, x, y) - 128;
    // The weight ends at 255 of 256, so a little of the bright frame stays even at full weight. An
    // offset of 128 means no change.
    return clampU8(((256 - w) * fromBright + w * (3 * d / 2 + line - 128)) >> 8);
}

int plainChroma(const TwoFrameRun& run, const SaturationTable& saturation, int x, int y) {
    const HdrFrame &bright = run.frames[1], &dark = run.frames[0];
    const bool u = (x % 2 == 0) == (bright.input->format == TOV_NV12);
    const ImageMat Yuv444::*plane = u ? &Yuv444::u : &Yuv444::v;
    // U offsets are read one column further right than V offsets, and two chroma rows share one
    // row of offsets: y = 2 and y = 3 both read at 4.
    const int column = x / 2 * 2 + (u ? 1 : 0), row = y * 2 / 4 * 4;
    const int w = between<uint8_t>(dark.selectionWeight, x / 2 * 2, 2 * y);
    const int fromBright = bright.input->planes[1][y * bright.input->pitches[1] + x] +
                           between<uint8_t>(bright.offset.*plane, column, row) - 128;
    const int fromDark =
        run.warped.chroma.row(y)[x] + between<uint8_t>(dark.offset.*plane, column, row) - 128;
    // Shifting by 4 instead of 8 keeps four more bits for the table: grey is 128 * 256 >> 4 =
    // 2048. The clamp keeps the index within its 4096 entries.
    const int mixed = (w * fromDark + (256 - w) * fromBright) >> 4;
    return saturation[static_cast<size_t>(clampTo(mixed, 0, 4095))];
}

TEST(HdrCompose, CarriesTheDecisionsOverToEveryPixel) {
    test::Pool pool;
    const struct {
        int width, height;
        uint32_t format;
        DarkPart part;
    } cases[] = {{32, 32, TOV_NV21, DarkPart::everywhere},  {630, 70, TOV_NV12, DarkPart::everywhere},
                 {1038, 46, TOV_NV21, DarkPart::window},    {270, 54, TOV_NV12, DarkPart::none},
                 {4 + 256, 36, TOV_NV21, DarkPart::window}, {301, 39, TOV_NV21, DarkPart::everywhere}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.width);
        test::RandomMaps maps(c.width, c.height, c.part, c.format);
        TwoFrameRun& run = maps.run;
        run.param.lToneSaturation = 0;
        const SaturationTable saturation = hdrSaturationTable(0);
        for (QcvParallelPool* p :
             {static_cast<QcvParallelPool*>(pool), static_cast<QcvParallelPool*>(nullptr)}) {
            run.pool = p;
            test::GuardedNv21 out(c.width, c.height, 5);
            out.image.format = c.format;
            ASSERT_EQ(hdrCompose(run, run.warped, run.fusion, out.image), Status::ok);
            for (int y = 0; y < c.height; ++y) {
                for (int x = 0; x < c.width; ++x) {
                    ASSERT_EQ(out.y.plane().at(x, y), plainLuma(run, x, y)) << x << ", " << y;
                }
            }
            for (int y = 0; y < c.height / 2; ++y) {
                // With an odd width the last column has no colour pair of its own: 301 pixels give
                // 300 chroma bytes.
                for (int x = 0; x < c.width / 2 * 2; ++x) {
                    ASSERT_EQ(out.vu.plane().at(x, y), plainChroma(run, saturation, x, y)) << x << ", " << y;
                }
            }
        }
    }
}

TEST(HdrCompose, WritesOverTheBrightInputAndRefusesOtherShapes) {
    test::RandomMaps maps(272, 64, DarkPart::window);
    test::GuardedNv21 out(272, 64, 5), small(270, 64, 5);
    ASSERT_EQ(hdrCompose(maps.run, maps.run.warped, maps.run.fusion, out.image), Status::ok);
    EXPECT_EQ(hdrCompose(maps.run, maps.run.warped, maps.run.fusion, small.image), Status::invalid);
    out.image.format = TOV_NV12;
    EXPECT_EQ(hdrCompose(maps.run, maps.run.warped, maps.run.fusion, out.image), Status::invalid);
    // The call into the bright input comes last because it destroys that input. Comparing with out
    // also shows that the refused NV12 call wrote nothing there.
    ASSERT_EQ(hdrCompose(maps.run, maps.run.warped, maps.run.fusion, maps.bright), Status::ok);
    EXPECT_EQ(maps.pixels, out.pixels());
}

TEST(HdrSaturation, MovesColoursFromGrey) {
    const struct {
        int percent, entry, expected;
    } cases[] = {{0, 0, 0},        {0, 100, 6},      {0, 2048, 128},    {0, 4095, 255},
                 {50, 1024, 32},   {50, 2047, 128},  {50, 3072, 224},   {-50, 1024, 96},
                 {-50, 3072, 160}, {100, 2048, 128}, {1 << 30, 100, 0}, {1 << 30, 4000, 255}};
    for (const auto& c : cases) {
        EXPECT_EQ(hdrSaturationTable(c.percent)[static_cast<size_t>(c.entry)], c.expected)
            << c.percent << " % at " << c.entry;
    }
}

}  // namespace
}  // namespace tov
