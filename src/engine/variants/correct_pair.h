// Warps the pictures of a pair to their corrected places.
#pragma once

#include "engine/selfcalib/rectify_fit.h"
#include "mat/spans.h"

namespace tov {

/// The gray pictures of both cameras, and the main one in colour, with one chroma pair for each pixel or for
/// each 2 x 2.
template <class Gray, class Chroma>
struct PairPictures {
    Plane<Gray> main, aux;
    Plane<Gray> luma;
    Plane<Chroma> chroma;
};
using PairSource = PairPictures<const uint8_t, const ChromaPair>;
using PairTarget = PairPictures<uint8_t, ChromaPair>;

/// Outside of the source, pixels are black without colour. Each target has its source's size and doesn't
/// overlap it.
void warpCorrectedPair(QcvParallelPool* pool, const PairSource& source, const RectifyingPair& correction,
                       const PairTarget& target);

/// What moves along with the main picture. Spans have an entry for each row.
struct CorrectedMap {
    Plane<int16_t> map;   ///< values aren't mixed; 0 outside
    RowSpan* mapSpans;    ///< from the first to the last value that isn't 0
    Plane<uint8_t> mask;  ///< 255 from the first to the last pixel of a row that isn't black
    RowSpan* spans;
};
void warpCorrectedPairAndMap(QcvParallelPool* pool, const PairSource& source, Plane<const int16_t> map,
                             const RectifyingPair& correction, const PairTarget& target,
                             const CorrectedMap& result);

}  // namespace tov
