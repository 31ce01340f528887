// By how many samples one frame's map has to move to match another's: tried out around a guess.
#pragma once

#include "hdr/motion/level_maps.h"
#include "hdr/shot/align_state.h"

namespace tov {

struct MapPair {
    const uint8_t *reference, *frame;
    uint8_t* moved;  ///< scratch, as large as a map
    MapShape shape;
    bool gradients;  ///< maps of bytes; else of bits
};

struct FoundShift {
    HdrShift shift;
    uint32_t differences;
};

/// The best of the nine shifts around `guess`, the first of equals. `window` says for which shift samples
/// come in from outside; those never count. With nothing left to compare it is the guess, at the highest
/// cost.
FoundShift searchAround(const MapPair& maps, HdrShift guess, HdrShift window);

/// How many samples of a bitmap are set, or signs of a gradient map; without those at the border.
uint32_t countSet(const uint8_t* map, const MapShape& shape, bool gradients);

}  // namespace tov
