// Curves that bring the levels of the fused reduced picture back to where the reference has its shadows and
// highlights.
#pragma once

#include <cstdint>

namespace tov {

/// Where a histogram's dark and bright ends lie, in levels of the curve.
struct LevelEnds {
    int shadow, highlight;
};

struct CurveLevels {
    const uint32_t *fused, *reference;  ///< histograms with 256 bins
    LevelEnds fusedEnds, referenceEnds;
    int depth;  ///< the curve has 2^depth entries
};

/// Straight from the fused ends to the reference's, and from there to white.
void stretchCurve(const CurveLevels& levels, uint16_t* curve);
/// With a knot where `percent` of the pixels lie below, unless the fused picture is darker there than the
/// reference, or that one has many blacks.
void buildLevelCurve16(const CurveLevels& levels, int percent, uint16_t* curve);
/// Through all deciles: for pictures of people.
void decileCurve(const CurveLevels& levels, uint16_t* curve);

}  // namespace tov
