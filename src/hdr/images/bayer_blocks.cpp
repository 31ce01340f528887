// A mosaic's 8 x 8 blocks as pixels of a small picture whose white is balanced.
#include <algorithm>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/images/scale_crop.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kBlock = 8, kMost = 4095;

struct Rgb {
    int32_t r, g, b;
};

/// Sums over a block, without black: 16 samples of red and blue, 32 of green.
Rgb sumBlock(Plane<const uint16_t> mosaic, int x, int y, BayerRed red, int black) {
    // Black is taken off in advance, once for each sample that will be added, so the sums of a
    // dark block can end below zero.
    Rgb s = {-16 * black, -32 * black, -16 * black};
    for (int j = 0; j < kBlock; ++j)
        for (int i = 0; i < kBlock; ++i) {
            const int v = mosaic.at(x + i, y + j);
            // Red sits where row and column both match red's place, blue where neither does, green
            // where just one does.
            const bool redRow = j % 2 == red.y, redColumn = i % 2 == red.x;
            (redRow != redColumn ? s.g : redRow ? s.r : s.b) += v;
        }
    return s;
}

// Green is shifted one bit further, having twice the samples. By 6, a red sum of 16 x 1023 = 16368
// gives (16368 + 32) >> 6 = 256; by 4 the same sum gives back 1023.
Rgb shifted(Rgb s, int by) {
    const auto half = [](int n) { return 1 << (n - 1); };
    return {(s.r + half(by)) >> by, (s.g + half(by + 1)) >> (by + 1), (s.b + half(by)) >> by};
}

struct Precision {
    int blockShift;    ///< from a block's sums to what is kept of it
    int rounding;      ///< of balanced levels, in 1/1024
    bool meansOfSums;  ///< balance by 8-bit means instead of what is kept
};
// kBrightness keeps four times the mean sample and rounds up from a fraction of 7/8, kColour keeps
// the mean itself and rounds to the nearest.
constexpr Precision kBrightness = {2, 128, true}, kColour = {4, 512, false};

// A gain of 1024 leaves a level as it is; green 300 against other 200 gives 1536. An other of 0
// makes infinity or NaN, for which a plain cast would be undefined.
int32_t gainFor(int64_t green, int64_t other) {
    return truncSat<int32_t>(static_cast<double>(green) / static_cast<double>(other) * 1024 + 0.5);
}

// The clamp keeps levels usable as indices into KME_Gamma_Table8. Level 200 with gain 1536 and
// rounding 128 gives 307328 >> 10 = 300.
int balanced(int level, int gain, int rounding) {
    const int64_t v = (int64_t{level} * gain + rounding) >> 10;
    return static_cast<int>(clampTo<int64_t>(v, 0, kMost));
}

/// The three bytes of a pixel, from balanced levels.
void writePixel(const Rgb& c, BayerOutput output, uint8_t* y, uint8_t* u, uint8_t* v) {
    const int r = KME_Gamma_Table8[c.r], g = KME_Gamma_Table8[c.g], b = KME_Gamma_Table8[c.b];
    *y = static_cast<uint8_t>((19235 * g + 9798 * r + 3736 * b + 16384) >> 15);
    if (output == BayerOutput::colour) {
        *u = static_cast<uint8_t>(((-43 * r - 84 * g + 127 * b) >> 8) + 128);
        *v = static_cast<uint8_t>(((127 * r - 106 * g - 21 * b) >> 8) + 128);
        return;
    }
    // The mean of the levels before gamma, green counted twice, as 12 bits over two planes: the
    // high four in u, the low eight in v. Three levels of 4095 make 16382, so 15 and 255.
    const int light = c.r + 2 * c.g + c.b + 2;
    *u = static_cast<uint8_t>(light >> 10);
    *v = static_cast<uint8_t>(light >> 2 & 255);
}

}  // namespace

// Two passes, because the gains follow from the totals of all blocks: no pixel can be written
// before the last block is summed.
Status scaleBayer(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& to, const FramePart& part,
                  BayerOutput output, BayerBlockStats& stats) {
    const __tag_PXFR_OFFSCREEN out = threePlanes(to);
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(source, planes));
    const auto mosaic = planes[0].as<const uint16_t>();
    const Precision& p = output == BayerOutput::brightness ? kBrightness : kColour;
    const int cols = part.width / kBlock, rows = part.height / kBlock;
    const auto blocks = Buf<Rgb>::alloc(int64_t{cols} * rows);
    if (!blocks) return Status::noMemory;

    // Within this range 32 * black in sumBlock fits an int.
    const int black = clampTo(stats.blackLevel, 0, 65535);
    int64_t red = 0, green = 0, blue = 0;
    for (int64_t i = 0; i < blocks.size(); ++i) {
        const Rgb sum =
            sumBlock(mosaic, part.left + static_cast<int>(i % cols) * kBlock,
                     part.top + static_cast<int>(i / cols) * kBlock, bayerRed(source.format), black);
        blocks[i] = shifted(sum, p.blockShift);
        const Rgb mean = p.meansOfSums ? shifted(sum, 6) : blocks[i];
        red += mean.r;
        green += mean.g;
        blue += mean.b;
    }
    stats.gainR = gainFor(green, red);
    stats.gainB = gainFor(green, blue);

    for (int64_t i = 0; i < blocks.size(); ++i) {
        const Rgb level = {balanced(blocks[i].r, stats.gainR, p.rounding), clampTo(blocks[i].g, 0, kMost),
                           balanced(blocks[i].b, stats.gainB, p.rounding)};
        const auto at = [&](int plane) {
            return out.planes[plane] + i / cols * out.pitches[plane] + i % cols;
        };
        writePixel(level, output, at(0), at(1), at(2));
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

static void scaleMosaic(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                        const __tag_rect* crop, BayerOutput output, BayerBlockStats* stats) {
    FramePart part;
    // The exported functions return nothing. When the cut, the format or the memory is refused,
    // stats keeps its former gains.
    if (!stats || cutFor(source, planes, crop, kBlock, part) != Status::ok) return;
    if (source->format >= TOV_BAYER_RGGB && source->format <= TOV_BAYER_BGGR)
        (void)scaleBayer(*source, *planes, part, output, *stats);
}

void KME_ResampleImage8_BAYER(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                              const __tag_rect* part, BayerBlockStats* stats) {
    scaleMosaic(source, planes, part, BayerOutput::brightness, stats);
}
void ResampleImage8_BAYER2(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                           const __tag_rect* part, BayerBlockStats* stats) {
    scaleMosaic(source, planes, part, BayerOutput::colour, stats);
}
