// Smooths a map so that its edges fall onto those of a picture. Of all maps x that have one value for each
// vertex of the picture's bilateral grid, the solver finds the one with the smallest
//
//     sum over pixels of w (x - t)^2  +  16384 lambda  sum over linked vertices v, w of n_v n_w (x_v - x_w)^2
//
// where t is the map as given, w each pixel's weight, and n evens out how many pixels and links a vertex has.
//
//     BilateralSolver* solver = createBilateralSolver(pool, luma, chroma, {24, 6, 4}, 16);
//     status = bilateralRefineImage(pool, solver, weights, map);
//     destroyBilateralSolver(solver);
#pragma once

#include "engine/solver/bilateral_grid.h"

namespace tov {

/// Solves any number of maps of its picture's size; a solve doesn't change it.
struct BilateralSolver {
    BilateralGrid grid;
    float lambda = 0;
    // For each vertex, and for the missing neighbour behind the last one: 0.
    Buf<float> scale;   ///< n
    Buf<float> degree;  ///< n times the sum of the neighbours' n
};

/// Null without memory and for chroma whose size is neither that of `luma` nor half of it.
BilateralSolver* createBilateralSolver(QcvParallelPool* pool, Plane<const uint8_t> luma,
                                       Plane<const ChromaPair> chroma, const GridSigmas& sigmas,
                                       float lambda);
void destroyBilateralSolver(BilateralSolver* solver);

/// Makes a solver over a grid that stands already.
Status initBilateralSolverFromGrid(BilateralGrid&& grid, float lambda, BilateralSolver& solver);

/// Replaces `map` by its smoothed version. Every weight is at least 1. Where the values still moved when the
/// time for it was up, `unsettled` becomes 255, elsewhere 0: about one vertex in 200, those that moved most.
/// Invalid: planes of another size than the solver's picture.
Status bilateralSolve(QcvParallelPool* pool, const BilateralSolver& solver, Plane<const uint32_t> weights,
                      Plane<uint8_t> map, Plane<uint8_t> unsettled = {});

/// The same to ten times the precision, for as many steps as that takes, up to 250.
Status bilateralSolveLibraryCg(QcvParallelPool* pool, const BilateralSolver& solver,
                               Plane<const uint32_t> weights, Plane<uint8_t> map);

/// The same for a map with holes, where it is 0. Holes at the borders are filled from the nearest values
/// inward, other holes with a high level of the values around them, the far side of the gap. Invalid: no
/// solver, or planes of another size.
Status bilateralRefineImage(QcvParallelPool* pool, const BilateralSolver* solver,
                            Plane<const uint32_t> weights, Plane<uint8_t> map, Plane<uint8_t> unsettled = {});

/// Gives pixels without a weight the weight 1.
void replaceZeroLabels(Plane<uint32_t> weights);

}  // namespace tov
