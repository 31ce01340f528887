// A fusion without pyramids: wide means and what stands out from them each get weights of their own.
#include <algorithm>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/shot/context.h"
#include "mat/map_pixels.h"
#include "platform/device.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

/// Where frames disagree, their weights change between the means and what stands out from them.
void settleGhosts(const ShotBlockWeights& cells, const ShotBlocks& blocks,
                  const std::array<Bytes, 3>& weights) {
    const auto& ghosts = cells.ghostGrids;
    // Without one of these three grids the weights stay as they are, and the details get the same
    // weights as the means. The grid at index 2 isn't needed.
    if (!ghosts[0] || !ghosts[1] || !ghosts[3]) return;
    KME_GhostPreMask(nullptr, weights[0].data, weights[1].data, weights[2].data, weights[0].width,
                     weights[0].height, static_cast<int32_t>(weights[0].pitch), ghosts[1].data(),
                     ghosts[0].data(), ghosts[3].data(), blocks.frameGridCols, blocks.frameGridRows,
                     blocks.frameGridCols);
}

// Splits each image into a wide mean and a remainder, averages both sets by weight and adds the
// two averages. `out` is written only in the last step, so it may be one of the images, and a
// failure leaves it untouched.
Status fuse(QcvParallelPool* pool, const std::array<Bytes, 3>& images, Bytes out,
            const std::array<Bytes, 3>& weights, const ShotBlockWeights& cells, const ShotBlocks& blocks) {
    const int width = out.width, height = out.height;
    // Eight planes without padding: 0 to 2 hold the wide means, 3 to 5 the remainders, 6 and 7
    // their averages. The 64-bit size matters, as eight planes of 20000 x 20000 exceed an int.
    const auto planes = Buf<uint8_t>::alloc(int64_t{8} * width * height);
    if (!planes) return Status::noMemory;
    const auto room = [&](int i) {
        return Bytes{planes.data() + int64_t{i} * width * height, width, height, width};
    };
    const auto mean = [&](int first, Bytes to) {
        meanOfExposures(
            pool, {{{room(first), weights[0]}, {room(first + 1), weights[1]}, {room(first + 2), weights[2]}}},
            to);
    };
    for (int i = 0; i < 3; ++i) {
        const Bytes image = images[static_cast<size_t>(i)], base = room(i);
        // The blur works in place, and the untouched image is still needed for the remainder.
        copyPlane<uint8_t>(pool, image, base);
        TOV_TRY(KME_BoxBlur_Byte(pool, base, 64));
        // Stored around 128 to fit a byte: 200 over a mean of 180 gives 148. Differences outside
        // -128 to 127 are cut off.
        mapPixels(pool, room(3 + i), image, base,
                  [](int own, int wide) { return clampU8(own - wide + 128); });
    }
    const Bytes base = room(6), detail = room(7);
    mean(0, base);
    // Must stay between the two averages: the means use the weights as they came, the remainders
    // the settled ones. The planes are the caller's own, so the change is visible there too.
    settleGhosts(cells, blocks, weights);
    mean(3, detail);
    TOV_TRY(static_cast<Status>(
        SharpnessImage8(WorkMemory::current(), detail.data, width, height, width, 4, 10)));
    // Takes the 128 off again: a mean of 100 and a detail of 148 give 120. The clamp keeps the
    // table index within 0 to 255.
    mapPixels(pool, out, base, detail,
              [](int b, int d) { return fusionContrastTable()[clampU8(b + d - 128)]; });
    return Status::ok;
}

}  // namespace
}  // namespace tov

// One width, height and pitch hold for all seven planes. Working memory comes from the context,
// not from the first argument.
int32_t Base_Detail_Fusion(PlatMemHandle, KmeExpContext* context, const uint8_t* i1, const uint8_t* i2,
                           const uint8_t* i3, uint8_t* out, int32_t width, int32_t height, int32_t pitch,
                           uint8_t* w1, uint8_t* w2, uint8_t* w3) {
    if (!context || !i1 || !i2 || !i3 || !out || !w1 || !w2 || !w3) return TOV_INVALID;
    if (width < 1 || height < 1) return TOV_OK;
    const tov::WorkMemory callers(context->memory);
    const auto plane = [=](const uint8_t* p) {
        // The cast only lets inputs and output share a type; fuse() doesn't write to the images.
        return tov::Plane<uint8_t>{const_cast<uint8_t*>(p), width, height, pitch};
    };
    return tov::code(tov::fuse(context->pool, {plane(i1), plane(i2), plane(i3)}, plane(out),
                               {plane(w1), plane(w2), plane(w3)}, context->cells, context->blocks));
}

// Limits samples in place to 0 to 1023: -5 becomes 0, 1500 becomes 1023, and those within stay.
int32_t TonemappingBayerResult(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, int32_t) {
    if (!image || !image->planes[0]) return TOV_INVALID;
    // No step hands gains over: every pixel keeps its light, and none counts as raised.
    for (int y = 0; y < image->height; ++y) {
        // The pitch counts bytes, so it is applied before the cast to 16-bit samples.
        auto* const row = reinterpret_cast<int16_t*>(image->planes[0] + int64_t{y} * image->pitches[0]);
        std::transform(row, row + image->width, row,
                       [](int16_t v) { return tov::clampTo<int16_t>(v, 0, 1023); });
    }
    tov::systemLog(tov::LogLevel::info, "HDR", "TonemappingBayerResult  i=%d", 0);
    return TOV_OK;
}
