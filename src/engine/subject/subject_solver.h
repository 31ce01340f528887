// Smooths the depth of people with a solver of their own, at a reduced size, so that its edges fall onto
// their outline.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "mat/image_mat.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"

namespace tov {

/// The picture that the solver follows, and how much each pixel belongs to a person.
struct SolverPictures {
    Plane<const uint8_t> luma;
    Plane<const ChromaPair> chroma;  ///< of the luma's size or half of it
    Plane<const uint8_t> person;
};

/// The same at the solver's size, with the depth and its weights.
struct SolverInputs {
    ImageMat person, luma, chroma, disparity, weights;

    /// Planes whose shorter side is 240 pixels, chroma half of that.
    Status make(MatSize image);
};

/// Depths and weights are picked, never mixed.
Status resampleSolverInputs(QcvParallelPool* pool, const SolverPictures& pictures, Plane<const uint8_t> map,
                            Plane<const uint32_t> weights, SolverInputs& out);

/// Makes people bright and pale and the rest dark, as far as `strength` says, so that their outline is the
/// strongest edge.
void guideByPerson(Plane<const uint8_t> strength, SolverInputs& in);

struct SolverGuide {
    /// Goes by the person's outline. Else by the luma, and the result is smoothed once more.
    bool byPerson = true;
    /// Smooths far more: for shots from high above, whose floor rises to the head.
    bool strong = false;
};

/// Solves inputs.disparity in place.
Status runSubjectSolver(QcvParallelPool* pool, SolverInputs& inputs, SolverGuide guide);

/// Levels that may be written, both included.
struct LevelBand {
    int low, high;
};

/// Mixes the solved map into `map` by how much a pixel belongs to a person, and fills holes in people.
Status blendSolverResult(QcvParallelPool* pool, Plane<const uint8_t> solved, Plane<const uint8_t> person,
                         LevelBand band, Plane<uint8_t> map);

struct SolverRefinement {
    LevelBand band;
    int disparityRange;
    SolverGuide guide;
    /// Puts people a little nearer than solved: for scenes that are nearer than any face.
    bool offset = false;
};

/// All of it. Without memory the map stays as it is, and the status says so.
Status subjectSolverRefine(QcvParallelPool* pool, const SolverPictures& pictures,
                           Plane<const uint32_t> weights, const SolverRefinement& how, Plane<uint8_t> map);

}  // namespace tov
