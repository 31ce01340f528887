// The fusion grids before the merge draws them over the frames: smooth where the frames are, sharp where they
// have structure, and without the outlines of ghosts.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/shot/context.h"
#include "hdr/shot/one_frame.h"
#include "hdr/shot/speckles.h"
#include "hdr/shot/steps.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;
using Values = Plane<int16_t>;
using ConstBytes = Plane<const uint8_t>;
using ConstValues = Plane<const int16_t>;

// The three grids are smoothed with this one window, and the lines of the darkest grid are fitted
// with it too, so values and lines come from the same neighbourhood.
constexpr GuidedWindow kGuide = {16, 4.0};

// Keeps references to the shot, the ghosts and the fusion, so all three must outlive it. Each grid
// is copied to sharp_, smoothed in place, and then mixed with its copy by a share that comes from
// the weights. The steps read those weights as they came, which is why normaliseWeights() rewrites
// them last.
class Refiner {
  public:
    Refiner(QcvParallelPool* pool, const ShotByRole& shot, ShotGhosts& ghosts, ShotFusion& fusion)
        : pool_(pool),
          shot_(shot),
          ghosts_(ghosts),
          fusion_(fusion),
          width_(shot.size().width),
          height_(shot.size().height) {}

    Status run();

  private:
    template <class T>
    struct Room {
        Buf<T> buffer;
        Plane<T> plane;
    };
    // Opening a room again replaces its buffer by a zeroed one. findGhostRings() relies on the
    // zeros, because it gathers its bands with OR.
    template <class T>
    Status open(Room<T>& room) const {
        room.buffer = Buf<T>::zeroed(int64_t{width_} * height_);
        room.plane = room.buffer.plane(width_, height_);
        return room.buffer ? Status::ok : Status::noMemory;
    }
    Status copy(ConstValues from, Room<int16_t>& to) const {
        TOV_TRY(open(to));
        mapPixels(pool_, to.plane, from, [](int16_t v) { return v; });
        return Status::ok;
    }
    Values grid(HdrRole role) const { return fusion_.fusionGrids[role].plane(width_, height_); }
    ConstValues weight(HdrRole role) const { return ghosts_.deghostWeights[role].plane(width_, height_); }

    Status smoothGrids();
    Status smoothDarkest();
    Status keepFlat();
    Status findStructure(HdrRole role, Room<uint8_t>& structure) const;
    Status sharpenStructure();
    Status findGhostRings(Room<uint8_t>& rings) const;
    Status finishReference();
    Status finishDarkest();
    Status finishBrightest();
    Status calmHighlights();
    void normaliseWeights() const;

    QcvParallelPool* pool_;
    const ShotByRole& shot_;
    ShotGhosts& ghosts_;
    ShotFusion& fusion_;
    int width_, height_;
    // From sharpenStructure() on they hold a mix of both versions, and the finishing steps take
    // that mix as their sharp side.
    std::array<Room<int16_t>, 3> sharp_;  ///< the grids before they were smoothed
};

// The share counts in 64ths: 0 gives sharp, 64 gives smooth. With 256, 272 and a share of 16 the
// result is (48 * 256 + 16 * 272 + 32) >> 6 = 260.
int mixed(int sharp, int smooth, int share) { return ((64 - share) * sharp + share * smooth + 32) >> 6; }

/// Edges of the reference along rows and columns.
void findEdges(QcvParallelPool* pool, ConstBytes luma, Bytes edges) {
    forEachRow(pool, luma.height, [&](int y) {
        for (int x = 0; x < luma.width; ++x) {
            // Pixels on the border lack a neighbour and count as no edge; testing this first keeps
            // the reads inside the plane. The limit is for both directions together: 20 across and
            // 13 down make an edge, 20 and 12 do not.
            const bool inner = x > 0 && y > 0 && x + 1 < luma.width && y + 1 < luma.height;
            edges.row(y)[x] = inner && std::abs(luma.row(y)[x - 1] - luma.row(y)[x + 1]) +
                                               std::abs(luma.row(y + 1)[x] - luma.row(y - 1)[x]) >=
                                           33
                                  ? 255
                                  : 0;
        }
    });
}

// Needs the copy in sharp_, since the blur overwrites the grid. Leaves behind the smoothed grid
// and, for each pixel, the slope and offset of a line from luma to grid value, which
// finishDarkest() corrects later.
Status Refiner::smoothDarkest() {
    const Values g = grid(kDarkest);
    const int64_t cells = (int64_t{width_} + 2) * (int64_t{height_} + 2);
    fusion_.guideSlope = Buf<int16_t>::zeroed(cells);
    fusion_.guideOffset = Buf<int32_t>::zeroed(cells);
    if (!fusion_.guideSlope || !fusion_.guideOffset) return Status::noMemory;
    TOV_TRY(KME_BoxBlur_Int16(pool_, g, 8));
    // Brings the unblurred values back in bright places. Up to luma 128 the blurred value stays,
    // at 160 both count half, and from 191 on the sharp one has 63 of 64 parts.
    mapPixels(pool_, g, ConstBytes(shot_.reduced(kDarkest)), ConstValues(sharp_[kDarkest].plane),
              ConstValues(g), [](int luma, int sharp, int smooth) {
                  const int t = clampTo(luma - 128, 0, 63);
                  return (t * sharp + (64 - t) * smooth + 32) >> 6;
              });
    // The lines are fitted to the grid after this smoothing, so the order of the two calls
    // matters.
    TOV_TRY(guideValues(pool_, shot_.reduced(kDarkest), g, kGuide, g));
    return guideLines(pool_, shot_.reduced(kDarkest), g, kGuide, fusion_.guideSlope.plane(width_, height_),
                      fusion_.guideOffset.plane(width_, height_));
}

/// Where nothing happens in the picture, the filter only adds steps.
Status Refiner::keepFlat() {
    // Undoes tiny changes of the smoothed reference grid, away from edges and from places where
    // the darkest frame has weight. Has to run after the reference grid was smoothed and while
    // sharp_ still holds the untouched copy.
    Room<int16_t> dark;
    Room<uint8_t> edges;
    TOV_TRY(copy(weight(kDarkest), dark));
    TOV_TRY(open(edges));
    TOV_TRY(KME_BoxBlur_Int16(pool_, dark.plane, 5, BoxGain::twice));
    findEdges(pool_, shot_.reduced(kReference), edges.plane);
    // Eroding first drops thin, scattered marks, so that the dilation widens just the edges that
    // have some extent.
    KME_Erode_N(edges.plane, 1);
    KME_Dilate_N(edges.plane, 5);
    const Values g = grid(kReference);
    forEachRow(pool_, height_, [&](int y) {
        for (int x = 0; x < width_; ++x) {
            if (edges.plane.row(y)[x] || dark.plane.row(y)[x] > 31) continue;
            int16_t& smooth = g.row(y)[x];
            const int sharp = sharp_[kReference].plane.row(y)[x], d = std::abs(smooth - sharp);
            // With a sharp value of 256, a smoothed 257 goes back to 256, 258 becomes 257, and 259
            // stays, as a difference of 3 is taken for a real change.
            if (d <= 2) smooth = static_cast<int16_t>(d == 2 ? (smooth + sharp) >> 1 : sharp);
        }
    });
    return Status::ok;
}

Status Refiner::smoothGrids() {
    // All three copies are made before anything is smoothed, because the smoothing writes into the
    // grids themselves.
    for (HdrRole role : {kReference, kDarkest, kBrightest}) TOV_TRY(copy(grid(role), sharp_[role]));
    TOV_TRY(guideValues(pool_, shot_.reduced(kReference), grid(kReference), kGuide, grid(kReference)));
    TOV_TRY(keepFlat());
    TOV_TRY(smoothDarkest());
    return guideValues(pool_, shot_.reduced(kBrightest), grid(kBrightest), kGuide, grid(kBrightest));
}

/// How much an unsmoothed grid changes from each cell to the next ones.
Status Refiner::findStructure(HdrRole role, Room<uint8_t>& structure) const {
    TOV_TRY(open(structure));
    const ConstValues g = sharp_[role].plane;
    forEachRow(pool_, height_, [&](int y) {
        // Beyond the border a cell stands in for its own missing neighbour, so the reads stay
        // inside the plane.
        const int16_t *const own = g.row(y), *const above = g.row(std::max(y - 1, 0)),
                             *const below = g.row(std::min(y + 1, height_ - 1));
        for (int x = 0; x < width_; ++x) {
            const int sum = std::abs(own[x] - own[std::min(x + 1, width_ - 1)]) +
                            std::abs(own[x] - own[std::max(x - 1, 0)]) + std::abs(own[x] - above[x]) +
                            std::abs(above[x] - below[x]);
            // Differences that add up to more than 255 are capped; sharpenStructure() caps its
            // share at 64 anyway.
            structure.plane.row(y)[x] = clampU8(sum);
        }
    });
    return Status::ok;
}

/// Bands around the ghosts of the reference and of the brightest frame.
Status Refiner::findGhostRings(Room<uint8_t>& rings) const {
    TOV_TRY(open(rings));
    for (HdrRole role : {kReference, kBrightest}) {
        Room<uint8_t> ring, core;
        TOV_TRY(open(ring));
        TOV_TRY(open(core));
        // An area where the frame has at least half the weight is shrunk to a core, and the core
        // is then grown past the old outline. What the grown area has beyond the core is the band,
        // which therefore lies on both sides of the outline. Areas too small to survive the
        // erosion get no band.
        mapPixels(pool_, ring.plane, weight(role), [](int w) { return w >= 128 ? 255 : 0; });
        KME_Erode_N(ring.plane, 8);
        copyPlane<uint8_t>(pool_, ring.plane, core.plane);
        KME_Dilate_N(ring.plane, 16);
        mapPixels(pool_, rings.plane, rings.plane, ring.plane, core.plane,
                  [](int all, int wide, int inner) { return all | (inner ? 0 : wide); });
    }
    return Status::ok;
}

/// The unsmoothed grids take over the smoothed ones where they change a lot themselves.
Status Refiner::sharpenStructure() {
    Room<uint8_t> rings, structure;
    TOV_TRY(findGhostRings(rings));
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        // The structure is measured on sharp_ before the loop below changes it for this role.
        TOV_TRY(findStructure(role, structure));
        const bool raised = role == kReference;
        TOV_TRY(KME_BoxBlur_Byte(pool_, structure.plane, 3, raised ? BoxGain::raise : BoxGain::mean));
        const Values sharp = sharp_[role].plane;
        const ConstValues smooth = grid(role);
        forEachRow(pool_, height_, [&](int y) {
            for (int x = 0; x < width_; ++x) {
                // The reference changes inside the ghost bands alone; the other two grids are
                // treated everywhere.
                if (raised && !rings.plane.row(y)[x]) continue;
                int16_t& s = sharp.row(y)[x];
                // The blurred structure is the share of the smoothed grid: at 0 the copy stays as
                // it is, at 32 both count half, and from 64 on the smoothed value replaces it.
                s = static_cast<int16_t>(
                    mixed(s, smooth.row(y)[x], std::min<int>(structure.plane.row(y)[x], 64)));
            }
        });
    }
    return Status::ok;
}

// Decides where the reference grid stays smoothed. Near ghosts that neither the reference nor the
// darkest frame covers, and near places marked in the kBrightUse plane, the mix goes to the sharp
// side.
Status Refiner::finishReference() {
    Room<uint8_t> uncovered, use;
    TOV_TRY(open(uncovered));
    TOV_TRY(open(use));
    mapPixels(pool_, uncovered.plane, weight(kReference), weight(kDarkest),
              [](int own, int dark) { return own == 0 && dark < 16 ? 255 : 0; });
    KME_Dilate_N(uncovered.plane, 16);
    const ConstBytes luma = shot_.reduced(kReference);
    // A mask that was not made counts as unset everywhere.
    const auto flag = [&](const Buf<uint8_t>& b, int x, int y) {
        return b && b.plane(width_, height_).row(y)[x] != 0;
    };
    // The ghost test must read a pixel of uncovered before brightUse overwrites it in the same
    // step. The dilation has to wait until the loop is through.
    const Plane<uint8_t> brightUse = uncovered.plane;  // in its place, pixel by pixel
    forEachRow(pool_, height_, [&](int y) {
        for (int x = 0; x < width_; ++x) {
            const bool ghost = uncovered.plane.row(y)[x] && luma.row(y)[x] < ghosts_.deghostLumaLevel + 32 &&
                               flag(ghosts_.deghostRegionMask, x, y);
            use.plane.row(y)[x] = ghost ? 0 : 255;
            brightUse.row(y)[x] = flag(ghosts_.deghostPlanes[kBrightUse], x, y) ? 255 : 0;
        }
    });
    KME_Dilate_N(brightUse, 16);
    mapPixels(pool_, use.plane, use.plane, brightUse, [](int u, int other) { return other ? 0 : u; });
    TOV_TRY(KME_BoxBlur_Byte(pool_, use.plane, 16, BoxGain::twice));
    // The share is 0 up to v = 129, 36 at 200 and 63 at 255, so a 64th of the sharp side remains
    // even in the middle of a smoothed area.
    mapPixels(pool_, grid(kReference), ConstValues(sharp_[kReference].plane), ConstValues(grid(kReference)),
              ConstBytes(use.plane),
              [](int sharp, int smooth, int v) { return mixed(sharp, smooth, std::max((v >> 1) - 64, 0)); });
    return Status::ok;
}

// Mixes the darkest grid and its lines by the same share, so that both still agree afterwards.
// Needs the slopes and offsets from smoothDarkest().
Status Refiner::finishDarkest() {
    Room<uint8_t> use;
    TOV_TRY(open(use));
    const bool marked = !ghosts_.found.partialBrightFlag;
    mapPixels(pool_, use.plane, weight(kDarkest), weight(kBrightest),
              [=](int own, int bright) { return own >= 1 || (marked && bright >= 16) ? 255 : 0; });
    // Eroding and dilating by the same amount removes small specks and leaves larger areas about
    // as they were.
    KME_Erode_N(use.plane, 4);
    KME_Dilate_N(use.plane, 4);
    TOV_TRY(KME_BoxBlur_Byte(pool_, use.plane, 16));
    const Values g = grid(kDarkest);
    const ConstBytes luma = shot_.reduced(kDarkest);
    const Values slope = fusion_.guideSlope.plane(width_, height_);
    const Plane<int32_t> offset = fusion_.guideOffset.plane(width_, height_);
    forEachRow(pool_, height_, [&](int y) {
        for (int x = 0; x < width_; ++x) {
            const int t = std::max((use.plane.row(y)[x] >> 1) - 64, 0),
                      sharp = sharp_[kDarkest].plane.row(y)[x];
            g.row(y)[x] = static_cast<int16_t>(mixed(sharp, g.row(y)[x], t));
            // The line goes through the sharp value at this luma.
            const int64_t through = int64_t{1024} * sharp - int64_t{luma.row(y)[x]} * slope.row(y)[x];
            // Slope and offset are in 1024ths, and the slope stays. For a sharp value of 300 at
            // luma 100 with slope 512, through is 307200 - 51200 = 256000, and the line gives
            // (51200 + 256000) / 1024 = 300 again. The 64-bit type is needed because the products
            // with 64 can pass the 32-bit range.
            int32_t& b = offset.row(y)[x];
            b = static_cast<int32_t>((through * (64 - t) + int64_t{b} * t + 32) >> 6);
        }
    });
    return Status::ok;
}

// The share follows the frame's own weight. In an even area, weights up to 129 give the sharp
// side, 192 gives (192 >> 1) - 64 = 32, which is half and half, and 256 gives the smoothed grid.
Status Refiner::finishBrightest() {
    Room<uint8_t> use;
    TOV_TRY(open(use));
    mapPixels(pool_, use.plane, weight(kBrightest), [](int w) { return clampU8(w >> 1); });
    TOV_TRY(KME_BoxBlur_Byte(pool_, use.plane, 8));
    mapPixels(pool_, grid(kBrightest), ConstValues(sharp_[kBrightest].plane), ConstValues(grid(kBrightest)),
              ConstBytes(use.plane),
              [](int sharp, int smooth, int v) { return mixed(sharp, smooth, std::max(v - 64, 0)); });
    return Status::ok;
}

/// Bright coloured areas that come from the reference show every step of its grid.
Status Refiner::calmHighlights() {
    // Blurs the finished reference grid once more, where the reference has more than half the
    // weight, both its luma and its plane 1 are above 128, and there is texture nearby. While
    // plane 1 of a mosaic holds the 128 from reduceMosaic(), the mask stays empty and the grid
    // unchanged.
    Room<uint8_t> texture, mask;
    Room<int16_t> blurred;
    TOV_TRY(open(texture));
    TOV_TRY(open(mask));
    TOV_TRY(copy(grid(kReference), blurred));
    const ConstBytes luma = shot_.reduced(kReference), colour = shot_.reduced(kReference, 1);
    copyPlane<uint8_t>(pool_, luma, texture.plane);
    TOV_TRY(KME_BoxBlur_Byte(pool_, texture.plane, 4));
    // A pixel counts as texture if it differs by 2 or more from the mean around it. Dilating and
    // then eroding by less closes the gaps between such pixels and leaves a small margin.
    mapPixels(pool_, texture.plane, texture.plane, luma,
              [](int mean, int own) { return std::abs(own - mean) >= 2 ? 255 : 0; });
    KME_Dilate_N(texture.plane, 6);
    KME_Erode_N(texture.plane, 4);
    mapPixels(pool_, mask.plane, weight(kReference), luma, colour,
              [](int w, int y, int u) { return w >= 129 && y >= 129 && u >= 129 ? 255 : 0; });
    // The first pair drops specks, and the last erosion pulls the mask back from its outline, so
    // that the blur of the mask fades out near it.
    KME_Erode_N(mask.plane, 2);
    KME_Dilate_N(mask.plane, 2);
    KME_Erode_N(mask.plane, 8);
    mapPixels(pool_, mask.plane, mask.plane, texture.plane, [](int m, int t) { return t ? m : 0; });
    TOV_TRY(KME_BoxBlur_Byte(pool_, mask.plane, 8));
    TOV_TRY(KME_BoxBlur_Int16(pool_, blurred.plane, 8));
    // Differences below 2 stay. With own 260, smooth 250 and k 128 the result is (32000 + 33280 +
    // 128) >> 8 = 255.
    mapPixels(pool_, grid(kReference), ConstValues(grid(kReference)), ConstValues(blurred.plane),
              ConstBytes(mask.plane), [](int own, int smooth, int k) {
                  return std::abs(own - smooth) < 2 ? own : (smooth * k + (256 - k) * own + 128) >> 8;
              });
    return Status::ok;
}

// Brings the weights into the range that the fusion expects, in place. They are indexed without a
// pitch, so rows must follow each other directly.
void Refiner::normaliseWeights() const {
    for (int64_t i = 0; i < int64_t{width_} * height_; ++i) {
        int16_t &r = ghosts_.deghostWeights[kReference][i], &d = ghosts_.deghostWeights[kDarkest][i],
                &b = ghosts_.deghostWeights[kBrightest][i];
        r = std::max<int16_t>(r, 0);
        d = clampTo<int16_t>(d, 0, 256);
        b = clampTo<int16_t>(b, 0, 256);
        // The darkest weight does not trigger the scaling but takes part in it: 200, 50 and 150
        // have the sum 400 and become 128, 32 and 96. Without scaling the total is at most 512,
        // which is inside the reciprocal table that mean() reads.
        if (r + b > 256) {
            const int sum = r + d + b;
            for (int16_t* w : {&r, &d, &b}) *w = static_cast<int16_t>((*w * 256 + sum / 2) / sum);
        }
        // With three zero weights the fused pixel would come out black, so the reference takes it.
        if (r == 0 && d == 0 && b == 0) r = 255;
    }
}

// The order matters: the copies come first, the finishing steps need the mixed copies, and
// speckles and highlights work on finished grids.
Status Refiner::run() {
    TOV_TRY(smoothGrids());
    TOV_TRY(sharpenStructure());
    TOV_TRY(finishReference());
    TOV_TRY(finishDarkest());
    TOV_TRY(finishBrightest());
    TOV_TRY(smoothSpeckles(pool_, shot_, kReference, grid(kReference)));
    TOV_TRY(smoothSpeckles(pool_, shot_, kBrightest, grid(kBrightest)));
    TOV_TRY(calmHighlights());
    normaliseWeights();
    return Status::ok;
}

}  // namespace

Status refineGrids(KmeExpContext& c) {
    if (!c.work.fused) return Status::noMemory;
    // Comes before the test of the grids, so a shot that falls back to one frame does not need
    // any.
    if (c.outcome.fallbackCode) return showOneFrame(c);
    if (!c.fusion.fusionGrids[0] || !c.ghosts.deghostWeights[0]) return Status::noMemory;
    const ShotByRole shot = c.byRole();
    TOV_TRY(Refiner(c.pool, shot, c.ghosts, c.fusion).run());
    // Puts the reduced picture together again, which needs the finished grids and the normalised
    // weights.
    Fusion3SmallImage8(c.memory, &c);
    return Status::ok;
}

}  // namespace tov

using namespace tov;

// Works with the memory handle of the context; the one passed in is ignored.
int32_t Cal_deletaY_Down(PlatMemHandle, KmeExpContext* context) {
    if (!context) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(refineGrids(*context));
}
