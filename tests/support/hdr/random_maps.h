// What hdrCompose reads, without the stages before it: random frames and maps.
#pragma once

#include <random>

#include "support/hdr/two_frames.h"

namespace tov::test {

/// How much of the output the dark frame gives: nothing, a window in the middle, or a part of every pixel.
enum class DarkPart { none, window, everywhere };

// Fills by hand the parts of a run that earlier stages would have left, with the second frame as
// the bright one. The generator starts from a fixed seed, so equal arguments give equal contents;
// a change in the order of the fills changes the numbers that later maps get.
struct RandomMaps {
    RandomMaps(int width, int height, DarkPart part, uint32_t format = TOV_NV21)
        : pixels(static_cast<size_t>(width) * static_cast<size_t>(height) * 3 / 2) {
        for (uint8_t& p : pixels) p = static_cast<uint8_t>(random());
        uint8_t* const chroma = pixels.data() + static_cast<size_t>(width) * static_cast<size_t>(height);
        bright = {format, width, height, {pixels.data(), chroma}, {width, width / 2 * 2}};
        // Has to come before the calls of map(), which take the working size from the run.
        run.setSize(width, height);
        run.bright = 1;
        run.frames[1].input = &bright;
        fill(run.warped.luma, width, height, kU8, 0, 255);
        fill(run.warped.chroma, width / 2, height / 2, kU8C2, 0, 255);
        for (HdrFrame& frame : run.frames) {
            for (ImageMat* m : {&frame.offset.y, &frame.offset.u, &frame.offset.v}) map(*m, kU8, 0, 255);
        }
        map(run.fusion.slope, kS16, -32768, 32767);
        map(run.fusion.offset, kS16, -32768, 32767);
        ImageMat& weight = run.frames[0].selectionWeight;
        // Without a dark part the range shrinks to 0 to 0, so the whole weight map is zero.
        map(weight, kU8, 0, part == DarkPart::none ? 0 : 255);
        if (part == DarkPart::window) {
            for (int y = 0; y < weight.rows; ++y) {
                for (int x = 0; x < weight.cols; ++x) {
                    // Keeps the random weights from a third to a half of the width, both ends
                    // included: with 60 columns, 20 to 30.
                    if (x < weight.cols / 3 || x > weight.cols / 2) weight.row(y)[x] = 0;
                }
            }
        }
    }
    // The run points to `bright`, and that points into `pixels`, so a copy would still refer to
    // the first object.
    RandomMaps(const RandomMaps&) = delete;
    RandomMaps& operator=(const RandomMaps&) = delete;

    std::mt19937 random{1};
    std::vector<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN bright{};
    TwoFrameRun run;

  private:
    void map(ImageMat& mat, uint32_t type, int low, int high) {
        fill(mat, run.workWidth, run.workHeight, type, low, high);
    }
    void fill(ImageMat& mat, int width, int height, uint32_t type, int low, int high) {
        matCreate(mat, height, width, type);
        std::uniform_int_distribution<int> any(low, high);
        for (int y = 0; y < height; ++y) {
            // Counts single numbers, not pixels: a row of two-channel chroma holds twice its
            // width.
            for (int x = 0; x < width * matChannels(type); ++x) {
                if (matDepth(type) == kS16) {
                    mat.row<int16_t>(y)[x] = static_cast<int16_t>(any(random));
                } else {
                    mat.row(y)[x] = static_cast<uint8_t>(any(random));
                }
            }
        }
    }
};

}  // namespace tov::test
