/*
 * Blends the frames of a shot into one picture, row by row. Maps holds shares and corrections at
 * the reduced size; for each row they are interpolated down to RowNodes, and from there across,
 * one Segment at a time, onto the pixels. Painter corrects the reference and moves it towards the
 * other frames by their shares. drawPicture builds the maps first, then runs eight bands that use
 * one Painter together and have a RowNodes each.
 */
#include "hdr/run/draw.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/mat/map_pixels.h"
#include "hdr/fusion/map_lines.h"
#include "hdr/run/moved_frames.h"
#include "imgproc/image/layout.h"

namespace tov {
namespace {

using Map = Plane<const int16_t>;
using Line = int16_t[kSegment];

constexpr HdrRole kOthers[] = {kDarkest, kBrightest};

/// What is drawn, by role: shares that add up to 256 with the reference's, and corrections of luma and
/// chroma.
struct Maps {
    std::array<Buf<int16_t>, 3> shares, luma;
    Buf<int16_t> slope, offset;  ///< the darkest frame's luma correction as a line: 1/1024, 1/8 levels
    std::array<std::array<Map, 3>, 2> chroma;

    Status create(const KmeExpContext& c);
};

Status Maps::create(const KmeExpContext& c) {
    const int64_t pixels = int64_t{c.reducedWidth()} * c.reducedHeight();
    // shares[0] stays empty, as the reference gets what the other two leave of 256, and so does
    // luma[1], because slope and offset take its place.
    for (Buf<int16_t>* b : {&shares[1], &shares[2], &luma[0], &luma[2], &slope, &offset})
        if (!(*b = Buf<int16_t>::alloc(pixels))) return Status::noMemory;
    // 256 means no change, so a correction reaches from 255 levels down to 255 up.
    const auto correction = [](int grid) { return clampTo(grid, 1, 511); };
    for (int64_t i = 0; i < pixels; ++i) {
        // Without any weight the sum becomes 1 instead of 0, both shares are 0 and the reference
        // stands alone. Weights of 1, 2 and 1 give shares of 128 and 64, which leaves 64 for the
        // reference, along with whatever the divisions drop.
        const int r = c.deghostWeights[kReference][i], d = c.deghostWeights[kDarkest][i],
                  b = c.deghostWeights[kBrightest][i], sum = std::max(r + d + b, 1);
        shares[kDarkest][i] = static_cast<int16_t>(256 * d / sum);
        shares[kBrightest][i] = static_cast<int16_t>(256 * b / sum);
        luma[kReference][i] = static_cast<int16_t>(correction(c.fusionGrids[kReference][i]));
        luma[kBrightest][i] = static_cast<int16_t>(correction(c.fusionGrids[kBrightest][i]));
        slope[i] = c.guideSlope ? c.guideSlope[i] : int16_t{0};
        // Without a guide the line is flat: a grid value of 300 is kept as 2400, and drawLuma gets
        // (2400 * 128 + 512) >> 10 = 300 back.
        offset[i] = static_cast<int16_t>(
            clampTo(c.guideOffset ? c.guideOffset[i] / 128 : 8 * c.fusionGrids[kDarkest][i], -32768, 32767));
    }
    // The grids lie in threes, ordered by role: luma from 0, U from 3, V from 6.
    for (size_t kind = 0; kind < 2; ++kind)
        for (size_t role = 0; role < 3; ++role)
            chroma[kind][role] = c.atReducedSize(c.fusionGrids[3 * (kind + 1) + role]);
    return Status::ok;
}

/// Nodes of all maps for one row of the picture.
struct RowNodes {
    int count = 0;
    Buf<int16_t> memory;
    Buf<int32_t> wide;
    std::array<int16_t*, 3> share{}, luma{};
    std::array<std::array<int16_t*, 3>, 2> chroma{};
    int32_t *slope = nullptr, *offset = nullptr;

    Status create(int width) {
        // Node 0 lies kHalf columns left of the picture, so these are covered too. The width is
        // rounded up to whole segments, and the one extra node closes the last cell.
        count = (width + kHalf + kSegment - 1) / kSegment * kCells + 1;
        // One allocation for the ten lines handed out below: a further map has to raise the factor
        // as well as join the list.
        memory = Buf<int16_t>::alloc(int64_t{10} * count);
        wide = Buf<int32_t>::alloc(int64_t{2} * count);
        if (!memory || !wide) return Status::noMemory;
        int16_t* next = memory.data();
        for (int16_t** p : {&share[1], &share[2], &luma[0], &luma[2], &chroma[0][0], &chroma[0][1],
                            &chroma[0][2], &chroma[1][0], &chroma[1][1], &chroma[1][2]}) {
            *p = next;
            next += count;
        }
        slope = wide.data();
        offset = slope + count;
        return Status::ok;
    }
};

/// Part of a row that is handled at once.
struct Segment {
    int node;  ///< the first
    int skip;  ///< columns between it and the first one inside the picture
    int x, width;
    std::array<bool, 3> takes;  ///< by role: whether the frame has a part in it
};

// Keeps references to the context, the maps and the layout, which have to outlive it. After
// `open`, `row` changes no member, so bands can call it at the same time for different rows, each
// with its own nodes. The reference can be drawn over in place, because each of its samples is
// read before that place is written.
class Painter {
  public:
    Painter(const KmeExpContext& c, const Maps& maps, const Layout& layout)
        : c_(c),
          maps_(maps),
          layout_(layout),
          width_(c.frameWidth),
          height_(c.frameHeight),
          frames_(layout) {}

    Status open(const __tag_PXFR_OFFSCREEN* frames, const __tag_PXFR_OFFSCREEN& out) {
        TOV_TRY(planesOf(out, out_));
        return frames_.open(c_, frames);
    }
    void row(int y, RowNodes& nodes) const;

  private:
    void readMaps(int y, RowNodes& nodes) const;
    void drawLuma(int y, const RowNodes& nodes, const Segment& s, const MovedRow* moved) const;
    void drawChroma(int y, const RowNodes& nodes, const Segment& s, const MovedRow* moved) const;

    const KmeExpContext& c_;
    const Maps& maps_;
    const Layout& layout_;
    int width_, height_;
    MovedFrames frames_;
    Plane<uint8_t> out_[4];
};

void Painter::readMaps(int y, RowNodes& nodes) const {
    const auto mix = [&](const Buf<int16_t>& map, auto* to) {
        mixRows(Map(c_.atReducedSize(map)), y, to, nodes.count);
    };
    for (HdrRole role : kOthers) mix(maps_.shares[role], nodes.share[role]);
    mix(maps_.luma[kReference], nodes.luma[kReference]);
    mix(maps_.luma[kBrightest], nodes.luma[kBrightest]);
    mix(maps_.slope, nodes.slope);
    mix(maps_.offset, nodes.offset);
    // Rows without chroma of their own leave the nodes of an earlier row here, and row() doesn't
    // draw chroma from them.
    if (layout_.u.shiftY && y % 2) return;
    for (size_t kind = 0; kind < 2; ++kind)
        for (size_t role = 0; role < 3; ++role)
            mixRows(maps_.chroma[kind][role], y, nodes.chroma[kind][role], nodes.count);
}

/// What a moved frame adds to the reference's luma, times 256.
void addMoved(const int16_t* share, const uint8_t* luma, const int16_t* correction, const int16_t* mixed,
              int width, int32_t* __restrict sum) {
#pragma GCC ivdep
    // Adding a share of the difference makes a weighted mean: 100 in the reference, 180 here and a
    // share of 64 give 25600 + 64 * 80 = 30720, which is 120 after the final shift by 8.
    for (int x = 0; x < width; ++x) sum[x] += share[x] * (luma[x] + correction[x] - 256 - mixed[x]);
}

void Painter::drawLuma(int y, const RowNodes& nodes, const Segment& s, const MovedRow* moved) const {
    Line g, own;
    fillBetween(nodes.luma[kReference] + s.node, kSteps, g);
    const int step = layout_.y.step;
    const uint8_t* const in = frames_.at(kReference, layout_.y, s.x, y);
    uint8_t* const out = out_[0].row(y) + layout_.y.column(s.x);
    const bool blended = s.takes[kDarkest] || s.takes[kBrightest];
    // With nothing to blend and luma samples side by side, the correction is all there is to add:
    // 120 with a correction of 270 gives 134.
    if (!blended && step == 1) {
#pragma GCC ivdep
        for (int x = 0; x < s.width; ++x) out[x] = clampU8(in[x] + g[x + s.skip] - 256);
        return;
    }
    int32_t sum[kSegment];
    for (int x = 0; x < s.width; ++x) {
        // Not clamped yet, so the other frames can still draw back what lies beyond white or below
        // black.
        own[x] = static_cast<int16_t>(in[x * step] + g[x + s.skip] - 256);
        sum[x] = 256 * own[x];
    }
    Line share, correction;
    if (s.takes[kDarkest]) {
        Line slope, offset;
        uint8_t levels[kSegment];
        fillBetween(nodes.share[kDarkest] + s.node, kSteps, share);
        fillBetween(nodes.slope + s.node, slope);
        fillBetween(nodes.offset + s.node, offset);
        const uint8_t* const dark = moved[kDarkest].luma;
        for (int x = 0; x < s.width; ++x) {
            const int i = x + s.skip;
            // The line is evaluated at the frame's raw level, but added to the level from the
            // gamma table. Slope 64, level 160 and offset 2048 give 272896 >> 10 = 266, ten levels
            // up. The result is stored by x, so unlike `share` it isn't moved by `skip`
            // afterwards.
            correction[x] = static_cast<int16_t>((slope[i] * dark[x] + offset[i] * 128 + 512) >> 10);
            levels[x] = clampU8(c_.darkGammaTable[dark[x]]);
        }
        addMoved(share + s.skip, levels, correction, own, s.width, sum);
    }
    if (s.takes[kBrightest]) {
        fillBetween(nodes.share[kBrightest] + s.node, kSteps, share);
        fillBetween(nodes.luma[kBrightest] + s.node, kSteps, correction);
        // Here both lines begin at the node, so both are moved by `skip`.
        addMoved(share + s.skip, moved[kBrightest].luma, correction + s.skip, own, s.width, sum);
    }
    for (int x = 0; x < s.width; ++x) out[x * step] = clampU8(sum[x] >> 8);
}

void Painter::drawChroma(int y, const RowNodes& nodes, const Segment& s, const MovedRow* moved) const {
    const uint8_t* const table = c_.tone.saturationTableA.data();
    Line share[3];
    for (HdrRole role : kOthers)
        if (s.takes[role]) fillBetween(nodes.share[role] + s.node, kSteps, share[role]);
    for (size_t kind = 0; kind < 2; ++kind) {
        const Samples& samples = kind == 0 ? layout_.u : layout_.v;
        const uint8_t* const in = frames_.at(kReference, samples, s.x, y);
        uint8_t* const out = out_[samples.plane].row(samples.row(y)) + samples.column(s.x);
        Line g[3];
        for (HdrRole role : {kReference, kDarkest, kBrightest})
            if (role == kReference || s.takes[role])
                fillBetween(nodes.chroma[kind][role] + s.node, kSteps, g[role]);
        for (int i = 0; i < s.width / 2; ++i) {
            // A sample covers two columns, hence every second entry of the lines. Chroma
            // corrections are added as they are, without the 256 that luma takes off.
            const int column = 2 * i + s.skip, own = in[i * samples.step] + g[kReference][column];
            int sum = 256 * own;
            for (HdrRole role : kOthers)
                if (s.takes[role]) {
                    const uint8_t* const other = kind == 0 ? moved[role].u : moved[role].v;
                    sum += share[role][column] * (other[i] + g[role][column] - own);
                }
            // The sum is in 1/256 of a level, the table's index in 1/16: an unblended 130 is 33280
            // and reads entry 2080.
            out[i * samples.step] = table[clampTo(sum >> 4, 0, 4095)];
        }
    }
}

void Painter::row(int y, RowNodes& nodes) const {
    readMaps(y, nodes);
    // Where chroma rows are halved, odd rows have none, and neither has the last row of an odd
    // height, as its chroma row is already at the bound.
    const bool chroma = !(layout_.u.shiftY && y % 2) && layout_.u.row(y) < layout_.u.row(height_);
    MovedRow moved[3];
    for (int node = 0; node + 1 < nodes.count; node += kCells) {
        // The first segment begins left of the picture, so it is cut to column 0 and its `skip` is
        // kHalf; the last one is cut at the width.
        const int first = std::max(node * kHdrScale - kHalf, 0);
        const int end = std::min((node + kCells) * kHdrScale - kHalf, width_);
        Segment s = {node, first - (node * kHdrScale - kHalf), first, end - first, {}};
        for (HdrRole role : kOthers) {
            const int16_t* const share = nodes.share[role] + node;
            // The node that closes the segment counts too, hence the + 1. If all are 0, so are the
            // shares between them and the frame needn't be fetched. Its entry in `moved` is then
            // not filled for this segment, which is why the drawing methods ask `takes` first.
            s.takes[role] = std::any_of(share, share + kCells + 1, [](int w) { return w != 0; });
            if (s.takes[role]) frames_.fetch(role, y, s.x, s.width, chroma, moved[role]);
        }
        drawLuma(y, nodes, s, moved);
        if (chroma) drawChroma(y, nodes, s, moved);
    }
}

}  // namespace

Status drawPicture(KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, const __tag_PXFR_OFFSCREEN& out) {
    const Layout* const layout = layoutOf(out.format);
    // drawChroma takes two columns for a sample and row() leaves out odd rows at most, so other
    // layouts are turned away before anything is allocated.
    if (!layout || !layout->u || layout->u.shiftX != 1 || layout->u.shiftY > 1) return Status::unsupported;
    Maps maps;
    // As many as there are bands below, since a band's number picks its nodes: change both
    // together.
    std::array<RowNodes, 8> nodes;
    TOV_TRY(maps.create(c));
    // Sized by the output, while the painter cuts its segments at the context's frameWidth, so the
    // two have to be equal.
    for (RowNodes& n : nodes) TOV_TRY(n.create(out.width));
    Painter painter(c, maps, *layout);
    TOV_TRY(painter.open(frames, out));
    forBands(c.pool, out.height, evenBands(8), [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) painter.row(y, nodes[static_cast<size_t>(band)]);
    });
    return Status::ok;
}

}  // namespace tov
