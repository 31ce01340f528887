#include "hdr/run/merge_light.h"

#include <algorithm>

#include "base/numeric.h"
#include "hdr/many/merged_rows.h"
#include "hdr/run/moved_frames.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

using LightTable = std::array<uint16_t, 256>;

/// How much lighter the reference is than a frame, from places that both show.
double lightRatio(const KmeExpContext& c, HdrRole role) {
    const Plane<uint8_t> reference = c.reduced(kReference), own = c.reduced(role);
    double light = 0, ownLight = 0;
    for (int y = 0; y < own.height; ++y)
        for (int x = 0; x < own.width; ++x) {
            const int r = reference.row(y)[x], o = own.row(y)[x];
            if (std::min(r, o) < 16 || std::max(r, o) > 235) continue;
            light += c.lumWeightTable[r];
            ownLight += c.lumWeightTable[o];
        }
    return ownLight > 0 ? light / ownLight : 1;
}

std::array<LightTable, 3> lightTables(const KmeExpContext& c) {
    constexpr double kWhite = 4;  // 12 bits to 14
    std::array<double, 3> factors = {1, lightRatio(c, kDarkest), lightRatio(c, kBrightest)};
    const double most = *std::max_element(factors.begin(), factors.end());
    std::array<LightTable, 3> tables;
    for (size_t r = 0; r < 3; ++r)
        for (size_t v = 0; v < 256; ++v)
            tables[r][v] =
                truncSat<uint16_t>(std::min(kWhite * factors[r] / most * c.lumWeightTable[v] + 0.5, 16383.0));
    return tables;
}

Status openRows(KmeExpContext& c, const Layout& layout) {
    const int64_t width = c.frameWidth, height = c.frameHeight;
    const bool packed = layout.planes == 1;
    const int64_t luma = width * height * (packed ? 2 : 1);
    const int64_t chroma = packed ? 0 : (width / 2) * layout.u.row(c.frameHeight);
    c.mergedLight = Buf<uint16_t>::alloc(luma + 2 * chroma, c.memory);
    if (!c.mergedLight) return Status::noMemory;
    uint16_t* const first = c.mergedLight.data() + luma;
    c.mergedEvenRows = c.mergedLight.data();
    c.mergedOddRows = nullptr;
    c.mergedEvenChroma = {first, first + chroma};
    c.mergedLumaPitch = c.frameWidth;
    c.mergedChromaPitch1 = layout.planes == 2 ? c.frameWidth / 2 * 2 : c.frameWidth / 2;
    c.mergedChromaPitch2 = c.frameWidth / 2;
    return Status::ok;
}

class LightMerger {
  public:
    LightMerger(const KmeExpContext& c, const Layout& layout)
        : c_(c), layout_(layout), tables_(lightTables(c)), frames_(layout) {}
    Status open(const __tag_PXFR_OFFSCREEN* frames) { return frames_.open(c_, frames); }

    /// `nodes` has room for the shares of two frames.
    void row(int y, int16_t* nodes, int count) const;

  private:
    struct Stretch {
        int x, width;
        const int16_t* share[3];
        const MovedRow* frames;
    };
    void write(int y, const Stretch& s, bool chroma) const;

    const KmeExpContext& c_;
    const Layout& layout_;
    std::array<LightTable, 3> tables_;
    MovedFrames frames_;
};

void LightMerger::write(int y, const Stretch& s, bool chroma) const {
    const MergedRow out = mergedRow(c_, layout_, y);
    const int step = layout_.y.step;
    const auto mix = [&](int x, auto value) {
        const int d = s.share[kDarkest][x], b = s.share[kBrightest][x];
        return value(kReference) * (256 - d - b) + value(kDarkest) * d + value(kBrightest) * b;
    };
    for (int x = 0; x < s.width; ++x) {
        const int light = mix(x, [&](HdrRole r) { return int{tables_[r][s.frames[r].luma[x]]}; });
        out.luma[(s.x + x) * step] = static_cast<uint16_t>(light >> 8);
    }
    if (!chroma) return;
    const bool uFirst = layout_.u.plane != layout_.v.plane ? layout_.u.plane < layout_.v.plane
                                                           : layout_.u.offset < layout_.v.offset;
    for (int i = 0; i < s.width / 2; ++i) {
        const int u = mix(2 * i, [&](HdrRole r) { return int{s.frames[r].u[i]}; }) >> 2,
                  v = mix(2 * i, [&](HdrRole r) { return int{s.frames[r].v[i]}; }) >> 2;
        const auto first = static_cast<uint16_t>(uFirst ? u : v),
                   second = static_cast<uint16_t>(uFirst ? v : u);
        const int pair = s.x / 2 + i;
        if (layout_.planes == 1) {
            out.luma[4 * pair + 1] = first;
            out.luma[4 * pair + 3] = second;
        } else if (layout_.planes == 2) {
            out.chroma[0][2 * pair] = first;
            out.chroma[0][2 * pair + 1] = second;
        } else {
            out.chroma[0][pair] = first;
            out.chroma[1][pair] = second;
        }
    }
}

void LightMerger::row(int y, int16_t* nodes, int count) const {
    const bool chroma = !(layout_.u.shiftY && y % 2) && layout_.u.row(y) < layout_.u.row(c_.frameHeight);
    for (HdrRole role : {kDarkest, kBrightest})
        mixRows(Plane<const int16_t>(c_.atReducedSize(c_.deghostWeights[role])), y,
                nodes + (role - 1) * count, count);
    MovedRow moved[3];
    int16_t shares[3][kSegment];
    for (int node = 0; node + 1 < count; node += kCells) {
        const int first = std::max(node * kHdrScale - kHalf, 0);
        const int end = std::min((node + kCells) * kHdrScale - kHalf, c_.frameWidth);
        const int skip = first - (node * kHdrScale - kHalf);
        Stretch s = {first, end - first, {}, moved};
        for (HdrRole role : {kReference, kDarkest, kBrightest}) {
            if (role != kReference) fillBetween(nodes + (role - 1) * count + node, kSteps, shares[role]);
            s.share[role] = shares[role] + skip;
            frames_.fetch(role, y, s.x, s.width, chroma, moved[role]);
        }
        write(y, s, chroma);
    }
}

}  // namespace

Status mergeLight(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames) {
    const Layout* const layout = layoutOf(c.frameFormat);
    if (!layout || !layout->u || layout->u.shiftX != 1 || layout->u.shiftY > 1) return Status::unsupported;
    const int count = (c.frameWidth + kHalf + kSegment - 1) / kSegment * kCells + 1;
    const auto nodes = Buf<int16_t>::alloc(int64_t{16} * count, c.memory);
    if (!nodes) return Status::noMemory;
    TOV_TRY(openRows(c, *layout));
    LightMerger merger(c, *layout);
    TOV_TRY(merger.open(frames));
    forBands(c.pool, c.frameHeight, evenBands(8), [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) merger.row(y, nodes.data() + int64_t{2} * band * count, count);
    });
    return Status::ok;
}

}  // namespace tov
