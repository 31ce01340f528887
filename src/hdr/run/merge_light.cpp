/*
 * Merges a shot into rows of light that the context owns. mergeLight checks the layout, aligns the
 * frames, fills a table for each role's frame, runs the first blending stage and weighs the
 * blocks; openRows then allocates the rows, and mergeLightRows comes last. The first step that
 * fails ends the run with its status.
 */
#include "hdr/run/merge_light.h"

#include <algorithm>

#include "base/numeric.h"
#include "hdr/many/exposure.h"
#include "hdr/merge/picture.h"
#include "imgproc/image/layout.h"
#include "tovalin/hdr_steps.h"

namespace tov {
namespace {

/// White of the darkest frame is the lightest. The brightest frame's light is in 14 bits already.
void setFrameTables(KmeExpContext& c) {
    const std::array<double, 3> factors = {1, lightRatio(c, kDarkest), lightRatio(c, kBrightest)};
    const double most = *std::max_element(factors.begin(), factors.end());
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        auto& table = c.frameTables[static_cast<size_t>(c.frameOf(role))];
        // Divided by the largest factor, so none is above 1 before the 4 comes in. Below, 0.5 is
        // added for rounding, and 16383 is the top of 14 bits.
        const double factor = factors[role] / most * (c.frameOf(role) == c.evSmallestIndex ? 4 : 1);
        for (size_t i = 0; i < table.size(); ++i)
            table[i] = truncSat<uint16_t>(std::min(factor * static_cast<double>(i) + 0.5, 16383.0));
    }
}

Status openRows(KmeExpContext& c, const Layout& layout) {
    const int64_t width = c.frameWidth, height = c.frameHeight;
    const bool packed = layout.planes == 1;
    const int64_t luma = width * height * (packed ? 2 : 1);
    // Values in each of two chroma planes; packed layouts have chroma among the luma, hence the
    // two values a pixel above. 1920 by 1080 with halved chroma rows takes 2073600 + 2 * 519360.
    const int64_t chroma = packed ? 0 : (width + 1) / 2 * (layout.u.row(c.frameHeight) + 1);
    c.mergedLight = Buf<uint16_t>::alloc(luma + 2 * chroma, c.memory);
    if (!c.mergedLight) return Status::noMemory;
    uint16_t* const first = c.mergedLight.data() + luma;
    // The row pointers lead into mergedLight, so whoever replaces that buffer has to set them
    // again.
    c.mergedEvenRows = c.mergedLight.data();
    c.mergedOddRows = nullptr;
    c.mergedEvenChroma = {first, first + chroma};
    c.mergedLumaPitch = c.frameWidth;
    c.mergedChromaPitch1 = layout.planes == 2 ? c.frameWidth : c.frameWidth / 2;
    c.mergedChromaPitch2 = c.frameWidth / 2;
    return Status::ok;
}

}  // namespace

Status mergeLight(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames) {
    const Layout* const layout = layoutOf(c.frameFormat);
    if (!layout || !layout->u || layout->u.shiftX != 1 || layout->u.shiftY > 1) return Status::unsupported;
    TOV_TRY(static_cast<Status>(KME_AdjustImagesBasedAlignment(c.memory, &c, frames)));
    setFrameTables(c);
    TOV_TRY(static_cast<Status>(
        KME_BlendingImageYUYV422Interleave_Stage1(c.memory, &c, frames, 0, nullptr, 0, nullptr)));
    weighBlocks(c);
    TOV_TRY(openRows(c, *layout));
    return mergeLightRows(c, frames);
}

}  // namespace tov
