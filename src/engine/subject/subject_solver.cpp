/*
 * Refines the levels of people on a reduced copy and carries the result back to the full map.
 * subjectSolverRefine sizes the inputs, resamples pictures, map and weights, turns the luma into a
 * guide, solves, and hands the solved levels to either the blend or the offset step. The guide has
 * to be ready before runSubjectSolver, which builds its solver from it. The full map is written in
 * that last step alone, after its allocations, so an earlier failure leaves it untouched.
 */
#include "engine/subject/subject_solver.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "base/numeric.h"
#include "engine/filters/domain_transform.h"
#include "engine/solver/bilateral_solver.h"
#include "imgproc/parallel/bands.h"
#include "mat/box_filter.h"
#include "mat/resize.h"

namespace tov {
namespace {

constexpr int kFillsHoles = 197;  ///< from here on, a hole belongs to the person

struct DestroySolver {
    void operator()(BilateralSolver* solver) const { destroyBilateralSolver(solver); }
};

/// Brightens people and darkens the rest, so that the picture's strongest edge is their outline.
void guideByLuma(SolverInputs& in) {
    for (int y = 0; y < in.luma.rows; ++y) {
        const uint8_t* const person = in.person.row(y);
        uint8_t* const luma = in.luma.row(y);
        for (int x = 0; x < in.luma.cols; ++x) {
            const int m = person[x];
            // Without a person the result is 127 at most. With m = 255, luma 10 is first raised to
            // 47 and becomes 23 + 127 = 150, and luma 200 becomes 100 + 127 = 227.
            luma[x] =
                static_cast<uint8_t>(m ? (std::max(3 * m >> 4, int{luma[x]}) >> 1) + (m >> 1) : luma[x] >> 1);
        }
    }
}

/// The solved map at full size, without its steps.
Status enlarge(QcvParallelPool* pool, Plane<const uint8_t> solved, MatSize size, ImageMat& full) {
    ImageMat smooth;
    if (!matTryCreate(smooth, solved.height, solved.width, kU8) ||
        !matTryCreate(full, size.height, size.width, kU8))
        return Status::noMemory;
    // Filtering before enlarging lets a small kernel act on whole steps: in a map three times as
    // large, one solved pixel spans three.
    TOV_TRY(boxFilter(pool, solved, smooth.plane(), 1));
    return resizeBilinear(pool, std::as_const(smooth).plane(), full.plane());
}

Status offsetSolverResult(QcvParallelPool* pool, Plane<const uint8_t> solved, Plane<const uint8_t> person,
                          const SolverRefinement& how, Plane<uint8_t> map) {
    ImageMat full;
    TOV_TRY(enlarge(pool, solved, {map.width, map.height}, full));
    // For a disparityRange of 64 this is -3.98 * 1.5 = -5.97, cut to -5. Smaller levels are
    // nearer, so a negative offset brings people forward.
    const int offset = truncSat<int>(-255.0f / static_cast<float>(how.disparityRange) * 1.5);
    forEachRow(pool, map.height, [&](int y) {
        for (int x = 0; x < map.width; ++x) {
            const int u = full.row(y)[x], m = person.at(x, y);
            // Unlike the blend, this replaces the old level, holes included, wherever m is above
            // 0. The shift grows from m = 32 and is full from m = 160: with an offset of -5, m =
            // 96 gives 64 * -5 >> 7 = -3, as the shift rounds down.
            if (m == 0 || u > how.band.high || u < how.band.low - 1) continue;
            // Level 0 would be a hole.
            map.at(x, y) =
                static_cast<uint8_t>(std::max(u + ((std::clamp(m - 32, 0, 128) * offset) >> 7), 1));
        }
    });
    return Status::ok;
}

}  // namespace

Status SolverInputs::make(MatSize image) {
    // A 1080x1920 picture gets the scale 0.222 and planes of 240x426: 427 is made even so that a
    // chroma pixel covers exactly two by two others. The lower limit of 2 keeps chroma from
    // becoming empty in very drawn-out pictures.
    const float scale = 240.0f / static_cast<float>(std::min(image.width, image.height));
    const auto side = [scale](int x) {
        return std::max(static_cast<int>(scale * static_cast<float>(x) + 0.5f) & ~1, 2);
    };
    const int w = side(image.width), h = side(image.height);
    return matTryCreate(person, h, w, kU8) && matTryCreate(luma, h, w, kU8) &&
                   matTryCreate(disparity, h, w, kU8) && matTryCreate(weights, h, w, kS32) &&
                   matTryCreate(chroma, h / 2, w / 2, kU8C2)
               ? Status::ok
               : Status::noMemory;
}

void guideByPerson(Plane<const uint8_t> strength, SolverInputs& in) {
    for (int y = 0; y < in.luma.rows; ++y) {
        for (int x = 0; x < in.luma.cols; ++x) {
            const int m = strength.at(x, y);
            uint8_t& luma = in.luma.row(y)[x];
            // With m = 128, luma 200 becomes (32640 + 128 * 100) >> 8 = 177; with m = 0 it is just
            // halved.
            luma = static_cast<uint8_t>((m * 255 + (256 - m) * (luma >> 1)) >> 8);
            if (m == 0) continue;
            // Four luma pixels share a chroma pixel, so it is pulled towards 128 up to four times:
            // at m = 128, 200 goes to 164, 146, 137 and 132. Two neighbouring rows write the same
            // chroma row and can't simply run in parallel.
            ChromaPair& chroma = in.chroma.row<ChromaPair>(y / 2)[x / 2];
            const auto paler = [m](int c) { return static_cast<uint8_t>((m * 128 + (256 - m) * c) >> 8); };
            chroma = {paler(chroma.v), paler(chroma.u)};
        }
    }
}

Status resampleSolverInputs(QcvParallelPool* pool, const SolverPictures& pictures, Plane<const uint8_t> map,
                            Plane<const uint32_t> weights, SolverInputs& out) {
    TOV_TRY(resizeBilinear(pool, pictures.person, out.person.plane()));
    TOV_TRY(resizeBilinear(pool, pictures.luma, out.luma.plane()));
    TOV_TRY(resizeBilinear(pool, pictures.chroma, out.chroma.plane<ChromaPair>()));
    // Mixing would invent depths: a hole of 0 beside level 200 would give 100, where nothing lies.
    resizeNearest8(pool, map, out.disparity.plane());
    resizeNearest32(pool, weights, out.weights.plane<uint32_t>());
    return Status::ok;
}

Status runSubjectSolver(QcvParallelPool* pool, SolverInputs& inputs, SolverGuide guide) {
    // A strong guide outranks byPerson, so 1448 holds for either kind of guide.
    const float lambda = guide.strong ? 1448.0f : guide.byPerson ? 148.0f : 2.0f;
    const SolverInputs& in = inputs;
    const std::unique_ptr<BilateralSolver, DestroySolver> solver(
        createBilateralSolver(pool, in.luma.plane(), in.chroma.plane<ChromaPair>(), {24, 12, 6}, lambda));
    if (!solver) return Status::noMemory;
    replaceZeroLabels(inputs.weights.plane<uint32_t>());
    TOV_TRY(bilateralRefineImage(pool, solver.get(), in.weights.plane<uint32_t>(), inputs.disparity.plane()));
    if (guide.byPerson) return Status::ok;
    return domainTransformSmooth(pool, inputs.disparity.plane(), 1, 16.0f, 8.0f);
}

Status blendSolverResult(QcvParallelPool* pool, Plane<const uint8_t> solved, Plane<const uint8_t> person,
                         LevelBand band, Plane<uint8_t> map) {
    ImageMat full;
    TOV_TRY(enlarge(pool, solved, {map.width, map.height}, full));
    forEachRow(pool, map.height, [&](int y) {
        const uint8_t* const u = std::as_const(full).row(y);
        for (int x = 0; x < map.width; ++x) {
            const int m = person.at(x, y);
            uint8_t& d = map.at(x, y);
            // The band is tested on the solved level, not on the old one, so an old level outside
            // it can still change.
            if (u[x] < band.low || u[x] > band.high) continue;
            if (d != 0) {
                // With m = 128, d = 100 and a solved 60 this gives 20608 >> 8 = 80; m = 0 leaves d
                // as it is. A hole has no level to mix, so it takes the solved one whole or, below
                // kFillsHoles, stays 0.
                d = static_cast<uint8_t>(((256 - m) * d + u[x] * m + 128) >> 8);
            } else if (m >= kFillsHoles) {
                d = u[x];
            }
        }
    });
    return Status::ok;
}

Status subjectSolverRefine(QcvParallelPool* pool, const SolverPictures& pictures,
                           Plane<const uint32_t> weights, const SolverRefinement& how, Plane<uint8_t> map) {
    SolverInputs in;
    TOV_TRY(in.make({map.width, map.height}));
    TOV_TRY(resampleSolverInputs(pool, pictures, map, weights, in));
    if (how.guide.byPerson) {
        guideByPerson(std::as_const(in.person).plane(), in);
    } else {
        guideByLuma(in);
    }
    TOV_TRY(runSubjectSolver(pool, in, how.guide));
    const Plane<const uint8_t> solved = std::as_const(in.disparity).plane();
    // The guide used the reduced person plane; writing back reads the full one at the map's own
    // coordinates, so it must have the map's size.
    return how.offset ? offsetSolverResult(pool, solved, pictures.person, how, map)
                      : blendSolverResult(pool, solved, pictures.person, how.band, map);
}

}  // namespace tov
