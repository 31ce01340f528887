/*
 * Builds a coarse map from linear light and spreads the gains it stands for over rows of the
 * picture. mapGains and the KME_GenerateTonemapping functions differ in where the light comes
 * from: the fused picture, a frame or the merged rows. They all end in makeMap, which keeps the
 * result of hdrLogGain in the context. toneGainLine and the KME_TonemapExposure functions look
 * coarse values up in a table of gains, so map and table must both be ready before a row is asked
 * for.
 */
#include "hdr/shot/tone_gain.h"

#include <algorithm>

#include "hdr/fusion/local_gain.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kCell = 8;

/// Makes the map of light(x, y), linear light of 12 bits.
template <class Light>
Status makeMap(QcvParallelPool* pool, ShotToneGain& gain, int width, int height, const Light& light) {
    auto map = Buf<int16_t>::zeroed(int64_t{width} * height);
    const auto levels = Buf<uint16_t>::alloc(int64_t{width} * height);
    if (!map || !levels) return Status::noMemory;
    if (width > 0 && height > 0) {
        const Plane<uint16_t> plane = levels.plane(width, height);
        forEachRow(pool, height, [&](int y) {
            // This runs in rows handed to the pool, so `light` should only read what it captures.
            for (int x = 0; x < width; ++x) plane.row(y)[x] = static_cast<uint16_t>(light(x, y));
        });
        TOV_TRY(hdrLogGain(pool, plane, map.plane(width, height)));
    }
    // The context's map is replaced only now, so a failure above keeps the earlier one.
    gain = {std::move(map), width, height};
    return Status::ok;
}

Status mapNormal(KmeExpContext& c, int width, int height) {
    const Plane<uint8_t> luma = c.work.fused.plane();
    // A cell covers 8 pixels, and the number of cells is rounded down to an even one: width 1000
    // gives 124, not 125. The fused picture has one pixel for a cell and limits both sizes.
    const int w = std::min(2 * (width / 16), luma.width), h = std::min(2 * (height / 16), luma.height);
    return makeMap(c.pool, c.gain, w, h, [&](int x, int y) { return c.lumWeightTable[luma.row(y)[x]]; });
}

Status mapMosaic(KmeExpContext& c) {
    const Plane<uint8_t> high = c.work.fused.plane(0), low = c.work.fused.plane(1);
    return makeMap(c.pool, c.gain, high.width, high.height, [&](int x, int y) {
        // The planes hold the high and the low byte: 2 and 100 make 612. The mask keeps the index
        // below 1024.
        const int level = (high.row(y)[x] << 8 | low.row(y)[x]) & 1023;
        return c.lumWeightTable10[level] + 2;
    });
}

}  // namespace

Status mapGains(KmeExpContext& c, int width, int height) {
    return c.frames.bayerInput ? mapMosaic(c) : mapNormal(c, width, height);
}

void toneGainLine(const ToneGains& gains, int y, int width, uint16_t* __restrict line) {
    const int cols = gains.map.toneGainMapWidth, rows = gains.map.toneGainMapHeight;
    if (!gains.map.toneGainMap || cols < 1 || rows < 1) {
        std::fill_n(line, width, uint16_t{1024});
        return;
    }
    // Adding half a cell measures from cell centres: row 10 gives 14, so `below` is 6, and cell
    // row 0 weighs 2 while row 1 weighs 6. Before the first centre and after the last, clamping
    // repeats the outer row.
    const int at = y + kCell / 2, below = at % kCell;
    const auto row = [&](int r) {
        return gains.map.toneGainMap.data() + int64_t{std::clamp(r, 0, rows - 1)} * cols;
    };
    const int16_t *const upper = row(at / kCell - 1), *const lower = row(at / kCell);
    // Blends gains, not map values, and leaves the sum 8 times too large; the division by 64 below
    // removes that together with the 8 of the columns. The cast sends negative map values to
    // indices from 32768 up.
    const auto node = [&](int i) {
        const int c = std::clamp(i - 1, 0, cols - 1);
        return (kCell - below) * gains.table[static_cast<uint16_t>(upper[c])] +
               below * gains.table[static_cast<uint16_t>(lower[c])];
    };
    // Node i lies at column 8 i - 4.
    int left = node(0);
    for (int i = 0, x = -kCell / 2; x < width; ++i, x += kCell) {
        // The first stretch starts at column -4, so its first 4 steps are skipped. The last one is
        // written whole and can run up to 7 columns past `width`, which is why the line needs
        // spare room.
        const int right = node(i + 1), first = std::max(-x, 0);
        for (int k = first; k < kCell; ++k)
            line[x + k] = static_cast<uint16_t>((left * kCell + (right - left) * k) / (kCell * kCell));
        left = right;
    }
}

}  // namespace tov

using namespace tov;

int32_t KME_TonemapGainLUT(PlatMemHandle, KmeExpContext* context, int32_t strength) {
    if (!context) return TOV_NO_MEMORY;
    KME_GenerateFillLighrGainLUT(context->tone.toneGainTable.data(), strength, 1024);
    return TOV_OK;
}
int32_t KME_TonemapGainLUTForBayer(PlatMemHandle memory, KmeExpContext* context, int32_t strength) {
    return KME_TonemapGainLUT(memory, context, strength);
}

int32_t KME_GenerateTonemappingNormal(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                      int32_t, int32_t width, int32_t height, uint32_t) {
    if (!context || !context->work.fused) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(mapNormal(*context, width, height));
}

int32_t KME_GenerateTonemappingBayer(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->work.fused) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(mapMosaic(*context));
}

int32_t KME_GenerateTonemapping4Normal(PlatMemHandle, KmeExpContext* context,
                                       const __tag_PXFR_OFFSCREEN* frame, int32_t, int32_t width,
                                       int32_t height) {
    if (!context || !frame || !frame->planes[0]) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    const Plane<const uint8_t> luma = lumaPlane(*frame);
    // One cell stands for 4 x 4 pixels here, and the middle two of its first and last rows give
    // the mean.
    const int w = std::min(width, luma.width) / 4, h = std::min(height, luma.height) / 4;
    return code(makeMap(context->pool, context->gain, w, h, [&](int x, int y) {
        const uint8_t *const top = luma.row(4 * y) + 4 * x, *const bottom = luma.row(4 * y + 3) + 4 * x;
        const int mean = (top[1] + top[2] + bottom[1] + bottom[2] + 2) >> 2;
        return context->lumWeightTable[mean];
    }));
}

int32_t KME_GenerateTonemapping(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*, void*,
                                int32_t width, int32_t height, uint32_t format) {
    if (!context || !context->merged.mergedEvenRows) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    const bool packed = format == TOV_YUYV, split = context->merged.mergedOddRows != nullptr;
    const int64_t pitch = int64_t{context->merged.mergedLumaPitch} * (packed ? 2 : 1);
    const int left = split ? context->extent.mergeRect.left * (packed ? 2 : 1) : 0;
    const auto row = [&](int y) {
        if (!split) return context->merged.mergedEvenRows + y * pitch;
        // Split rows lie in two buffers, each with every second row: row 9 is row 4 of the odd
        // ones. The offset to the merge rectangle applies only to them. The pitch counts 16-bit
        // samples, two for a pixel when packed.
        return (y % 2 ? context->merged.mergedOddRows : context->merged.mergedEvenRows) + y / 2 * pitch +
               left;
    };
    // Two pixels of the second row and two of the last but one stand for a cell.
    return code(makeMap(context->pool, context->gain, width / 8, height / 8, [&](int x, int y) {
        const uint16_t *const top = row(8 * y + 1), *const bottom = row(8 * y + 6);
        const int first = packed ? 16 * x + 6 : 8 * x + 3, second = first + (packed ? 2 : 1);
        // Divides by 4 for the mean and by 4 again to reach the scale makeMap expects: four
        // samples of 4000 give 1000.
        return (top[first] + top[second] + bottom[first] + bottom[second] + 2) >> 4;
    }));
}

// The buffer holds three lines of `width`: the result, the gains of the next coarse row and those
// of the previous one. The last two carry over between calls, so rows must come in order from 0
// with the same buffer, and coarseRow must be the next coarse row when row % 4 is 1. Between gains
// 1024 and 2048, rows 1 to 4 give 1280, 1536, 1792 and 2048.
void KME_TonemapExposure_Line(int32_t start, int32_t row, int32_t width, uint16_t* lineBuffer, const void*,
                              const int16_t* coarseRow, const uint16_t* gainTable, int32_t) {
    uint16_t *const out = lineBuffer, *const next = out + width, *const previous = next + width;
    const auto expand = [&](uint16_t* line) {
        for (int x = start; x < width; ++x) {
            // The last cell stays flat, so coarseRow isn't read past it: with width 10, columns 8
            // and 9 take value 2 unblended.
            const int k = x / 4, phase = 4 * k + 4 < width ? x % 4 : 0;
            const int a = gainTable[static_cast<uint16_t>(coarseRow[k])];
            const int b = phase ? gainTable[static_cast<uint16_t>(coarseRow[k + 1])] : a;
            line[x] = static_cast<uint16_t>(((4 - phase) * a + phase * b) / 4);
        }
    };
    if (row == 0) {
        expand(out);
        std::copy_n(out, width, previous);
        return;
    }
    const int phase = row & 3;
    if (phase == 1) expand(next);
    if (phase == 0) std::copy_n(next, width, previous);
    for (int x = 0; x < width; ++x)
        out[x] = static_cast<uint16_t>(((4 - phase) * previous[x] + phase * next[x]) / 4);
}

// Neither blends nor keeps state between rows: with factor 8, columns 8 to 15 all get value 1.
// Null pointers or a factor below 1 leave the line untouched.
void KME_TonemapExposure_Line8(int32_t start, int32_t, int32_t width, uint16_t* line, const void*, int32_t,
                               const int16_t* coarseRow, const uint16_t* gainTable, int32_t, int32_t factor) {
    if (!line || !coarseRow || !gainTable || factor < 1) return;
    for (int x = start; x < width; ++x) line[x] = gainTable[static_cast<uint16_t>(coarseRow[x / factor])];
}

// Changes no state and always succeeds.
int32_t KME_SetExtendParameters() { return TOV_OK; }
