// Three frames of noise in any layout, with a context that is ready to merge them: weights that come and go,
// corrections, and frames that have moved.
#pragma once

#include <gtest/gtest.h>

#include "hdr/shot/context.h"
#include "imgproc/image/layout.h"
#include "support/hdr/many_frames.h"
#include "support/hdr/merge_rows.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov::test {

// A picture together with the memory its planes point into. Moving one keeps the vector's buffer,
// so the plane pointers stay right; a copy would still point into the original's pixels.
struct OwnedFrame {
    OwnedFrame(uint32_t format, int width, int height) {
        image.format = format;
        image.width = width;
        image.height = height;
        pixels.resize(static_cast<size_t>(layOut(image, 1)));
        placePlanes(image, pixels.data());
        // No room beyond the last row that has chroma.
        int64_t size = 0;
        const Layout& layout = *layoutOf(format);
        // The furthest end of any plane, counted from the first: its offset plus its pitch times
        // the rows it has at this height.
        for (int p = 0; p < layout.planes; ++p)
            size = std::max(size, image.planes[p] - image.planes[0] +
                                      int64_t{image.pitches[p]} * layout.in(p).row(height));
        pixels.resize(static_cast<size_t>(size));
        pixels.shrink_to_fit();
        // Resizing and shrinking may have moved the buffer, so the pointers are set once more.
        placePlanes(image, pixels.data());
    }
    Image image{};
    std::vector<uint8_t> pixels;
};

/// The frames as arguments of band functions, from the frames' width on.
struct FrameArguments {
    int width, height;
    std::array<int32_t, 3> pitches;
    // With the plane as the outer index, planes[p].data() is a ready table of one pointer per
    // frame, which is what the band functions are handed.
    std::array<std::array<const uint8_t*, 3>, 3> planes;  ///< [plane][frame]
    int count;
};
// Lets callWith unfold the frames for a layout of `count` planes: 2 gives width, height, first
// pitch, then the second plane's pointer table and pitch. The tables lie in the referenced
// FrameArguments, which must outlive the call.
template <int count>
struct BandFrames {
    const FrameArguments& f;
    auto arguments() const {
        if constexpr (count == 1) return std::tuple(f.width, f.height, f.pitches[0]);
        if constexpr (count == 2)
            return std::tuple(f.width, f.height, f.pitches[0], f.planes[1].data(), f.pitches[1]);
        if constexpr (count == 3)
            return std::tuple(f.width, f.height, f.pitches[0], f.planes[1].data(), f.pitches[1],
                              f.planes[2].data(), f.pitches[2]);
    }
};

// The constructor fills frames and a basic context, prepare() adds what a plain merge reads, and
// prepareTone() what a tone needs on top; openPicture() then provides the output. The fixed seed
// makes the same calls in the same order draw the same numbers, so an added or dropped draw
// changes all data after it.
class MergeScene {
  public:
    MergeScene(uint32_t format, int width, int height) : context(makeContext()), random_(9) {
        KmeExpContext& c = *context;
        for (int k = 0; k < 3; ++k) {
            frames.emplace_back(format, width, height);
            for (uint8_t& p : frames.back().pixels) p = static_cast<uint8_t>(random_());
            // Only the description is copied. Its pointers survive the growth of `frames`, because
            // the pixel buffers are moved, not copied.
            images.push_back(frames.back().image);
        }
        // The context borrows this array, so it is handed over after the last push_back, and
        // `images` must not grow later.
        c.frames.inputFrames = images.data();
        c.frames.frameCount = 3;
        c.frames.frameFormat = format;
        c.frames.frameWidth = width;
        c.frames.frameHeight = height;
        c.exposures.evMiddleIndex = 0;
        c.exposures.evLargestIndex = 2;
        c.exposures.evSmallestIndex = 1;
        // Blocks of 32 pixels, rounded up, and two more cells for the grids: a width of 100 gives
        // 4 columns and 6 grid columns.
        c.blocks.blockCols = (width + 31) / 32;
        c.blocks.frameGridCols = c.blocks.blockCols + 2;
        c.blocks.frameGridRows = (height + 31) / 32 + 2;
        c.extent.mergeRect = {0, 0, width, height};
        // Smaller than mergeRect, with the third value rounded down to a multiple of 8: a width of
        // 100 gives 88.
        c.extent.validRect = {4, 6, (width - 8) & ~7, height - 12};
        // The division comes first and drops the remainder: a height of 600 gives 256, and one
        // below 256 gives 0.
        c.extent.toneSplitRow = height / 256 * 128;
        c.blocks.blockGrids = Buf<uint16_t>::zeroed(int64_t{kBlockGrids} * c.blocks.gridCells());
        // Each entry is its own index, so these tables leave values as they are.
        for (auto& table : c.exposures.frameTables)
            for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint16_t>(i);
        // Pointers, because a braced list of the grids themselves would hold copies and leave the
        // context's own untouched.
        for (Buf<int16_t>* grid :
             {&c.corrections.lumaDeltaGrid, &c.corrections.lumaDeltaRefGrid, &c.corrections.brightLumaGrid,
              &c.corrections.brightUGrid, &c.corrections.brightVGrid, &c.cells.weightGrids[0],
              &c.cells.weightGrids[1], &c.cells.weightGrids[2]})
            *grid = Buf<int16_t>::zeroed(c.blocks.gridCells());
        c.alignment.alignOffsets[kDarkest] = {2, -4};
        // Frame 0's pitches stand for all three, since the frames share format and size.
        arguments = {
            width, height, {images[0].pitches[0], images[0].pitches[1], images[0].pitches[2]}, {}, 3};
        for (size_t p = 0; p < 3; ++p)
            for (size_t k = 0; k < 3; ++k) arguments.planes[p][k] = images[k].planes[p];
    }

    /// Buffers and tables, as the step before the merge makes them; then random grids.
    void prepare(bool corrections, bool allBands = false) {
        KmeExpContext& c = *context;
        // The shifts must be in place before the stage below, which turns them from whole pixels
        // into 1/256.
        move(kDarkest, -700, 900);
        move(kBrightest, 300, -500);
        c.matchSwitch = corrections;
        // Descriptions only: all three outputs share the pixels of frame 0.
        std::vector<Image> out(3, images[0]);
        const int32_t made =
            allBands
                ? KME_BlendingImageYUYV422Interleave_Stage1(nullptr, &c, out.data(), 0, nullptr, 0, nullptr)
                : KME_BlendingImageYUYV422Interleave_dual_Stage1(nullptr, &c, nullptr, 3, out.data(), 2,
                                                                 c.frames.frameWidth, 0, nullptr, 0, nullptr,
                                                                 nullptr, nullptr);
        // A failure leaves only this method; the caller goes on unless it checks for it.
        ASSERT_EQ(made, TOV_OK);
        for (int i = 0; i < c.blocks.gridCells(); ++i) {
            // The low bit of `part` switches the darkest frame on, the high bit the brightest.
            // With part 2 and a draw of 100 the weights are 155, 0 and 100. Both together reach at
            // most 238, so the reference keeps at least 17 of the 255.
            const int part = static_cast<int>(random_() % 4),
                      first = part % 2 * static_cast<int>(random_() % 120),
                      second = part / 2 * static_cast<int>(random_() % 120);
            c.cells.weightGrids[kReference][i] = static_cast<int16_t>(255 - first - second);
            c.cells.weightGrids[kDarkest][i] = static_cast<int16_t>(first);
            c.cells.weightGrids[kBrightest][i] = static_cast<int16_t>(second);
            for (Buf<int16_t>* grid : {&c.corrections.lumaDeltaGrid, &c.corrections.brightLumaGrid,
                                       &c.corrections.brightUGrid, &c.corrections.brightVGrid})
                (*grid)[i] = static_cast<int16_t>(corrections ? static_cast<int>(random_() % 60) - 30 : 0);
            if (corrections) c.corrections.brightWeightGrid[i] = static_cast<int16_t>(random_() % 257);
        }
        // Quadruples the second 256 entries only; the bound on size() keeps a shorter table from
        // being overrun.
        for (int64_t i = 0; i < c.matching.mergeTable.size(); ++i)
            if (i >= 256 && i < 512)
                c.matching.mergeTable[i] = static_cast<uint16_t>(4 * c.matching.mergeTable[i]);
    }

    /// What a merge with a tone reads beyond that.
    void prepareTone(bool blended) {
        KmeExpContext& c = *context;
        for (HdrBandBuffers& band : c.merged.bands)
            band.toneLine = Buf<uint16_t>::zeroed(int64_t{3} * c.frames.frameWidth + 192);
        // The tone curve rises from 0 to 255, as 4095 * 4095 >> 16 is 255. The saturation tables
        // run against each other and add up to 255 at each index.
        for (size_t i = 0; i < 4096; ++i) {
            c.tone.toneTable[i] = static_cast<uint8_t>(i * i >> 16);
            c.tone.saturationTableA[i] = static_cast<uint8_t>(255 - (i >> 4));
            c.tone.saturationTableB[i] = static_cast<uint8_t>(i >> 4);
        }
        // The reduced size is stored first, because the ranges, maps and grids below are all
        // measured by it.
        const int width = c.fusion.gridWidth = c.reducedWidth(),
                  height = c.fusion.gridHeight = c.reducedHeight();
        c.alignment.flowRanges.fill({0, 0, width, height});
        c.gain.toneGainMap = Buf<int16_t>::zeroed(int64_t{width} * height);
        c.gain.toneGainMapWidth = width;
        c.gain.toneGainMapHeight = height;
        for (int16_t& v : c.gain.toneGainMap) v = static_cast<int16_t>(random_() % 200);
        for (size_t i = 0; i < 65536; ++i) c.tone.toneGainTable[i] = static_cast<uint16_t>(1024 + i % 1000);
        c.fusion.blendMode = blended;
        // Two more columns and rows than the reduced picture: 25 x 15 needs 27 * 17 = 459 cells.
        const int64_t bordered = int64_t{width + 2} * (height + 2);
        for (size_t g = 0; g < 9; ++g) {
            c.fusion.fusionGrids[g] = Buf<int16_t>::zeroed(bordered);
            // The first three grids scatter around 256, from 226 to 285, the other six around 0,
            // from -30 to 29.
            for (int16_t& v : c.fusion.fusionGrids[g])
                v = static_cast<int16_t>((g < 3 ? 256 : 0) + static_cast<int>(random_() % 60) - 30);
        }
        c.fusion.guideSlope = Buf<int16_t>::zeroed(bordered);
        c.fusion.guideOffset = Buf<int32_t>::zeroed(bordered);
        for (int16_t& v : c.fusion.guideSlope) v = static_cast<int16_t>(random_() % 500);
        for (int32_t& v : c.fusion.guideOffset) v = static_cast<int32_t>(230 * 1024 + random_() % 20000);
        for (size_t i = 0; i < 256; ++i) {
            c.fusion.refGammaTable[i] = static_cast<uint16_t>(i);
            // A quarter brighter, capped at 255: 100 becomes 125, and from 204 on the entry stays
            // at 255.
            c.fusion.darkGammaTable[i] = static_cast<uint16_t>(std::min<size_t>(i + i / 4, 255));
        }
        for (auto& w : c.ghosts.deghostWeights) w = Buf<int16_t>::zeroed(int64_t{width} * height);
        for (int64_t i = 0; i < c.ghosts.deghostWeights[0].size(); ++i) {
            // One cell in five, on average, favours the darkest frame and one the brightest; the
            // rest belong to the reference alone. As the two don't meet in a cell, the reference's
            // share can't fall below 0 and the three add up to 256.
            const int part = static_cast<int>(random_() % 5);
            c.ghosts.deghostWeights[kDarkest][i] = static_cast<int16_t>(part == 1 ? random_() % 257 : 0);
            c.ghosts.deghostWeights[kBrightest][i] = static_cast<int16_t>(part == 2 ? random_() % 257 : 0);
            c.ghosts.deghostWeights[kReference][i] = static_cast<int16_t>(
                256 - c.ghosts.deghostWeights[kDarkest][i] - c.ghosts.deghostWeights[kBrightest][i]);
        }
        // Comes last, so that it is handed a context whose grids and tables are filled.
        ASSERT_EQ(KME_PrepareBlend(nullptr, &c), TOV_OK);
    }
    /// Where the tone threads write.
    OwnedFrame openPicture() {
        OwnedFrame picture(images[0].format, images[0].width, images[0].height);
        // The context keeps bare pointers into the returned picture, so the caller must hold on to
        // it for as long as anything writes there.
        for (size_t p = 0; p < 3; ++p) context->merged.refOutputPlanes[p] = picture.image.planes[p];
        return picture;
    }

    Context context;
    std::vector<OwnedFrame> frames;
    std::vector<Image> images;
    FrameArguments arguments;

  private:
    /// Whole pixels at the nodes, in 1/256 of them once the context is ready.
    void move(HdrRole role, int x, int y) {
        KmeExpContext& c = *context;
        // One node for every 256 pixels, rounded up, and two more: a width of 600 gives 5 columns.
        c.shifts.localGridCols = (c.frames.frameWidth + 255) / 256 + 2;
        c.shifts.localGridRows = (c.frames.frameHeight + 255) / 256 + 2;
        const int64_t cells = int64_t{c.shifts.localGridCols} * c.shifts.localGridRows;
        c.shifts.localDxGrids[role] = Buf<int32_t>::alloc(cells);
        c.shifts.localDyGrids[role] = Buf<int32_t>::alloc(cells);
        for (int64_t i = 0; i < cells; ++i) {
            // Neighbouring nodes differ a little, so the shift isn't uniform: x = -700 gives -7,
            // -6 and -5 in turn, y = 900 gives 9 and 8.
            c.shifts.localDxGrids[role][i] = x / 100 + static_cast<int>(i % 3);
            c.shifts.localDyGrids[role][i] = y / 100 - static_cast<int>(i % 2);
        }
    }
    std::mt19937 random_;
};

}  // namespace tov::test
