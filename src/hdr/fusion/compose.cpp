// The output at full size: what was decided for each working pixel, carried over to the 8 x 8 input pixels
// around it. The only step of the fusion whose speed counts.
#include <algorithm>

#include "base/buf.h"
#include "base/independent.h"
#include "base/numeric.h"
#include "base/vec.h"
#include "hdr/fusion/fusion.h"
#include "hdr/fusion/map_lines.h"
#include "hdr/fusion/saturation.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_desc.h"

namespace tov {
namespace {

/// Nodes of all maps for one output row.
struct Nodes {
    int count = 0;
    Buf<int16_t> narrow;
    Buf<int32_t> wide;
    int16_t *weight = nullptr, *luma = nullptr;  ///< part of the dark frame; offset to the bright one
    int16_t *brightChroma = nullptr, *darkChroma = nullptr;  ///< offsets, in the order of the output's chroma
    int32_t *slope = nullptr, *offset = nullptr;

    Status create(int width) {
        count = (width + kHalf + kSegment - 1) / kSegment * kCells + 1;
        narrow = Buf<int16_t>::alloc(6 * int64_t{count});
        wide = Buf<int32_t>::alloc(2 * int64_t{count});
        if (!narrow || !wide) return Status::noMemory;
        weight = narrow.data();
        luma = weight + count;
        brightChroma = luma + count;
        darkChroma = brightChroma + 2 * count;
        slope = wide.data();
        offset = slope + count;
        return Status::ok;
    }
};

/// The part of a row that is handled at once. Passed by value: the bytes that are written could otherwise be
/// its own, and no loop would become vectors.
struct Segment {
    int node;      ///< the first
    int skip;      ///< columns between it and the first one inside the picture
    int x, width;  ///< in the output
    bool blended;  ///< the dark frame has a part in it
};

class Composer {
  public:
    Composer(const HdrFrames& run, const HdrWarped& warped, const HdrFusion& fusion,
             const __tag_PXFR_OFFSCREEN& output)
        : warped_(warped),
          fusion_(fusion),
          bright_(run.frames[run.bright]),
          dark_(run.frames[1 - run.bright]),
          brightLuma_(lumaPlane(*bright_.input)),
          luma_(lumaPlane(output)),
          brightChroma_(chromaPlane(*bright_.input).as<uint8_t>()),
          chroma_(chromaPlane(output).as<uint8_t>()),
          uFirst_(output.format == TOV_NV12),
          saturation_(hdrSaturationTable(run.param.lToneSaturation)) {}

    void row(int y, Nodes& nodes) const;

  private:
    void readMaps(int y, Nodes& nodes) const;
    void lumaSegment(int y, const Nodes& nodes, Segment s) const;
    void chromaSegment(int y, const Nodes& nodes, Segment s) const;

    const HdrWarped& warped_;
    const HdrFusion& fusion_;
    const HdrFrame &bright_, &dark_;
    Plane<uint8_t> brightLuma_, luma_, brightChroma_, chroma_;
    bool uFirst_;
    SaturationTable saturation_;
};

void Composer::readMaps(int y, Nodes& nodes) const {
    mixRows(dark_.selectionWeight.plane<const uint8_t>(), y, nodes.weight, nodes.count);
    mixRows(bright_.offset.y.plane<const uint8_t>(), y, nodes.luma, nodes.count);
    mixRows(fusion_.slope.plane<const int16_t>(), y, nodes.slope, nodes.count);
    mixRows(fusion_.offset.plane<const int16_t>(), y, nodes.offset, nodes.count);
    if (y % 4 != 0) return;  // two rows of chroma share their offsets
    const int u = uFirst_ ? 0 : 1, v = 1 - u;
    mixRows<2>(bright_.offset.u.plane<const uint8_t>(), y, nodes.brightChroma + u, nodes.count);
    mixRows<2>(bright_.offset.v.plane<const uint8_t>(), y, nodes.brightChroma + v, nodes.count);
    mixRows<2>(dark_.offset.u.plane<const uint8_t>(), y, nodes.darkChroma + u, nodes.count);
    mixRows<2>(dark_.offset.v.plane<const uint8_t>(), y, nodes.darkChroma + v, nodes.count);
}

void Composer::lumaSegment(int y, const Nodes& nodes, Segment s) const {
    int16_t g[kSegment], w[kSegment], slope[kSegment], offset[kSegment];
    fillBetween(nodes.luma + s.node, kSteps, g);
    const uint8_t* const bright = brightLuma_.row(y) + s.x;
    uint8_t* const out = luma_.row(y) + s.x;
    if (!s.blended) {
        TOV_INDEPENDENT
        for (int x = 0; x < s.width; ++x) out[x] = clampU8(bright[x] + g[x + s.skip] - 128);
        return;
    }
    fillBetween(nodes.weight + s.node, kSteps, w);
    fillBetween(nodes.slope + s.node, slope);
    fillBetween(nodes.offset + s.node, offset);
    const uint8_t* const dark = warped_.luma.row(y) + s.x;
    TOV_INDEPENDENT
    for (int x = 0; x < s.width; ++x) {
        const int i = x + s.skip;
        const int line = (slope[i] * dark[x] + offset[i] * 128 + 512) >> 10;
        const int fromBright = bright[x] + g[i] - 128, fromDark = dark[x] + (dark[x] >> 1) + line - 128;
        out[x] = clampU8(((256 - w[i]) * fromBright + w[i] * fromDark) >> 8);
    }
}

void Composer::chromaSegment(int y, const Nodes& nodes, Segment s) const {
    // U lies at the odd column of its pair and V at the even one, whichever comes first.
    constexpr i16x8 vFirst = {0, 1, 2, 3, 4, 5, 6, 7}, uFirst = {1, 0, 3, 2, 5, 4, 7, 6};
    const i16x8 steps = uFirst_ ? uFirst : vFirst;
    int16_t fromBright[kSegment], fromDark[kSegment], w[kSegment];
    uint16_t entry[kSegment];
    fillBetweenPairs(nodes.brightChroma + 2 * s.node, steps, fromBright);
    const uint8_t* const bright = brightChroma_.row(y / 2) + s.x;
    uint8_t* const out = chroma_.row(y / 2) + s.x;
    const int width = std::min(s.width, chroma_.width - s.x);
    if (s.blended) {
        fillBetweenPairs(nodes.darkChroma + 2 * s.node, steps, fromDark);
        fillBetween(nodes.weight + s.node, kPairSteps, w);
        const uint8_t* const dark = warped_.chroma.row(y / 2) + s.x;
        for (int x = 0; x < width; ++x) {
            const int i = x + s.skip;
            const int mixed =
                w[i] * (dark[x] + fromDark[i] - 128) + (256 - w[i]) * (bright[x] + fromBright[i] - 128);
            entry[x] = static_cast<uint16_t>(clampTo(mixed >> 4, 0, 4095));
        }
    } else {
        for (int x = 0; x < width; ++x) {
            entry[x] = static_cast<uint16_t>(16 * clampU8(bright[x] + fromBright[x + s.skip] - 128));
        }
    }
    for (int x = 0; x < width; ++x) out[x] = saturation_[entry[x]];
}

void Composer::row(int y, Nodes& nodes) const {
    readMaps(y, nodes);
    for (int node = 0; node + 1 < nodes.count; node += kCells) {
        const int first = std::max(node * kHdrScale - kHalf, 0);
        const int end = std::min((node + kCells) * kHdrScale - kHalf, luma_.width);
        const int16_t* const weight = nodes.weight + node;
        const bool blended = std::any_of(weight, weight + kCells + 1, [](int w) { return w != 0; });
        const Segment s = {node, first - (node * kHdrScale - kHalf), first, end - first, blended};
        lumaSegment(y, nodes, s);
        if (y % 2 == 0 && y / 2 < chroma_.height) chromaSegment(y, nodes, s);
    }
}

}  // namespace

Status hdrCompose(const HdrFrames& run, const HdrWarped& warped, const HdrFusion& fusion,
                  const __tag_PXFR_OFFSCREEN& output) {
    const __tag_PXFR_OFFSCREEN& input = *run.frames[run.bright].input;
    if (output.width != input.width || output.height != input.height || output.format != input.format) {
        return Status::invalid;
    }
    constexpr BandRule kBands = {8, 4};
    std::array<Nodes, 8> nodes;
    for (Nodes& n : nodes) TOV_TRY(n.create(output.width));
    const Composer composer(run, warped, fusion, output);
    forBands(run.pool, output.height, kBands, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) composer.row(y, nodes[static_cast<size_t>(band)]);
    });
    return Status::ok;
}

}  // namespace tov
