/*
 * Fuses the reduced exposures of a shot into luma of 10 bits, kept as a high and a low plane. A
 * weighted mean of the frames comes first. Where ghost grids are given, places at which the frames
 * disagree are then drawn over with a fusion of one frame alone, whose other exposures are
 * imitated through level tables. The reference is drawn before the brightest frame, so the latter
 * lies on top where both grids vote. The stretch towards the reference's ends changes the same
 * planes in place, so it has to follow the fusion.
 */
#include "hdr/shot/bayer_fusion.h"

#include <algorithm>

#include "base/numeric.h"
#include "hdr/frames/guided_lines.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/fusion/ghost_grid.h"
#include "hdr/shot/exposure.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

constexpr GuidedWindow kGuide = {16, 4.0};

/// What another frame would show where the reference has a level.
std::array<uint8_t, 256> levelsIn(const KmeExpSettings& host, const ShotByRole& shot, HdrRole role) {
    std::array<uint8_t, 256> levels;
    const uint8_t* const given = role == kDarkest ? host.levelTableA : host.levelTableB;
    const double ratio = given ? 1 : lightRatio(shot, role, host.lumWeightTable);
    // A given table is taken as it stands. Otherwise a level becomes linear light, is divided by
    // the ratio and returns through the gamma table: light 2000 at ratio 4 is looked up at 500,
    // while at ratio 0.25 it would be 8000 and stops at 4095.
    for (size_t v = 0; v < levels.size(); ++v)
        levels[v] =
            given ? given[v]
                  : host.gammaTable8[truncSat<uint16_t>(std::min(host.lumWeightTable[v] / ratio, 4095.0))];
    return levels;
}

void mixExposures(QcvParallelPool* pool, const ShotByRole& shot, const Premasks& m, const TenBits& fused) {
    const Plane<const uint8_t> reference = shot.reduced(kReference), darkest = shot.reduced(kDarkest),
                               brightest = shot.reduced(kBrightest);
    forEachRow(pool, reference.height, [&](int y) {
        for (int x = 0; x < reference.width; ++x) {
            const int w1 = m.bright.row(y)[x], w2 = m.dark.row(y)[x], w3 = m.mid.row(y)[x];
            const int last = reference.row(y)[x];
            const int sum = darkest.row(y)[x] * w1 + brightest.row(y)[x] * w2 + last * w3;
            // Scaling by 4 before the division keeps two more bits: levels 100 and 101 at equal
            // weights give 402, which 8 bits could only show as 100 or 101.
            fused.set(x, y, weightedMean(4 * sum, w1 + w2 + w3, 4 * last));
        }
    });
}

/// Puts one frame in place of all exposures where the others show something else.
class SingleFrame {
  public:
    // Weights and fused planes are held by reference and must outlive the object.
    SingleFrame(QcvParallelPool* pool, const Premasks& m, const TenBits& fused)
        : pool_(pool), m_(m), fused_(fused) {}

    Status create() {
        for (Buf<uint8_t>& b : planes_)
            if (!(b = Buf<uint8_t>::alloc(m_.size().pixels()))) return Status::noMemory;
        return Status::ok;
    }

    /// What an exposure would have made of the frame.
    template <class Level>
    Plane<uint8_t> as(size_t exposure, Plane<const uint8_t> frame, const Level& level) {
        // The result is a view of a shared buffer, valid until the next call for the same
        // exposure. Only 0 and 1 are free for callers, as `mix` writes its mixture to the third
        // plane.
        const Plane<uint8_t> plane = m_.size().plane(planes_[exposure]);
        mapPixels(pool_, plane, frame, [&](uint8_t v) { return level[v]; });
        return plane;
    }

    /// Where the grid votes for it, smoothed along the edges of the frame.
    Status mix(const std::array<Plane<const uint8_t>, 3>& exposures, Plane<const uint8_t> frame,
               Plane<const uint8_t> grid) {
        const Plane<uint8_t> single = m_.size().plane(planes_[2]);
        meanOfExposures(pool_, {{{exposures[0], m_.bright}, {exposures[1], m_.dark}, {exposures[2], m_.mid}}},
                        single);
        TOV_TRY(guideValues(pool_, frame, single, kGuide, single));
        forEachRow(pool_, single.height, [&](int y) {
            for (int x = 0; x < single.width; ++x) {
                const int k = upsampleGhostGrid4x(grid, x, y);
                // Pixels without a vote must be skipped, not blended with zero: the factors add up
                // to 255 but the shift divides by 256, so 800 would become 796.
                if (k) fused_.set(x, y, (fused_.get(x, y) * (255 - k) + 4 * single.row(y)[x] * k) >> 8);
            }
        });
        return Status::ok;
    }

  private:
    QcvParallelPool* pool_;
    const Premasks& m_;
    const TenBits& fused_;
    std::array<Buf<uint8_t>, 3> planes_;  ///< two exposures and their mixture
};

}  // namespace

Status fuseBayer(QcvParallelPool* pool, const KmeExpSettings& host, const ShotByRole& shot, const Premasks& m,
                 const BayerGhosts& ghosts, const TenBits& fused) {
    mixExposures(pool, shot, m, fused);
    // This test stands for both grids: `ofBrightest` is read below without one of its own and has
    // to be there whenever `ofReference` is.
    if (!ghosts.ofReference.data) return Status::ok;
    const auto asDarkest = levelsIn(host, shot, kDarkest), asBrightest = levelsIn(host, shot, kBrightest);
    SingleFrame single(pool, m, fused);
    TOV_TRY(single.create());
    // The other frames show something else there, with edges of its own: the reference guides the filter.
    const Plane<const uint8_t> reference = shot.reduced(kReference), brightest = shot.reduced(kBrightest);
    TOV_TRY(single.mix({single.as(0, reference, asDarkest), single.as(1, reference, asBrightest), reference},
                       reference, ghosts.ofReference));

    const int cols = ghosts.ofBrightest.width, rows = ghosts.ofBrightest.height;
    const auto grid = Buf<uint8_t>::alloc(int64_t{cols} * rows);
    if (!grid) return Status::noMemory;
    const Plane<uint8_t> soft = grid.plane(cols, rows);
    // The blur works in place and the caller's grid is constant, hence the copy.
    copyPlane<uint8_t>(pool, ghosts.ofBrightest, soft);
    TOV_TRY(KME_BoxBlur_Byte(pool, soft, 2));
    // Now the brightest frame plays all three exposures. Its version at the reference's levels
    // fills plane 1 first, because the darkest exposure is derived from that version into plane 0.
    const Plane<const uint8_t> matched = single.as(1, brightest, ghosts.brightMatch);
    return single.mix({single.as(0, matched, asDarkest), brightest, matched}, brightest, soft);
}

void stretchBayer(QcvParallelPool* pool, CurveLevels levels, const TenBits& luma) {
    const LevelEnds fused = levels.fusedEnds, reference = levels.referenceEnds;
    // Taking the inner of both ends means that a fusion reaching beyond the reference isn't
    // squeezed: with 10 to 240 fused and 16 to 230 in the reference, both pairs become 64 and 920.
    // The factor 4 turns 8-bit levels into 10-bit ones.
    levels.fusedEnds = {4 * std::max(fused.shadow, reference.shadow),
                        4 * std::min(fused.highlight, reference.highlight)};
    levels.referenceEnds = {4 * reference.shadow, 4 * reference.highlight};
    levels.depth = 10;
    std::array<uint16_t, 1024> curve;
    stretchCurve(levels, curve.data());
    // Two bytes can hold more than 1023, so the index is cut to the curve's last entry.
    forEachRow(pool, luma.high.height, [&](int y) {
        for (int x = 0; x < luma.high.width; ++x)
            luma.set(x, y, curve[static_cast<size_t>(std::min(luma.get(x, y), 1023))]);
    });
}

}  // namespace tov
