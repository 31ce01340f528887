// Dilation and erosion: the largest and the smallest value of a neighbourhood. Most masks go through a few of
// them, one after the other between two planes.
//
// The neighbourhoods, as the width of each of their rows:
//
//     3x3, 5x5, 7x7   full squares
//     Cross3x3        1 3 1
//     Disc5x5         3 5 5 5 3
//     Disc7x7         1 5 7 7 7 5 1
//     Disc9x9         1 7 7 9 9 9 7 7 1
//
// Pixels outside the image don't count. Source and destination have one size and don't overlap. Any size
// works, and so does a null pool; the result is always the same.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "tovalin/parallel.h"

namespace tov {

void dilate3x3(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void dilate5x5(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void dilate7x7(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void dilateCross3x3(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void dilateDisc5x5(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void dilateDisc7x7(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void dilateDisc9x9(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

void erode3x3(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void erode5x5(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void erode7x7(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void erodeDisc5x5(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void erodeDisc7x7(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);
void erodeDisc9x9(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst);

/// Along a single row: the largest and the smallest of the 5, 7 or 9 values around each.
void rowMax5U8(const uint8_t* src, int width, uint8_t* dst);
void rowMax7U8(const uint8_t* src, int width, uint8_t* dst);
void rowMax9U8(const uint8_t* src, int width, uint8_t* dst);
void rowMin5U8(const uint8_t* src, int width, uint8_t* dst);
void rowMin7U8(const uint8_t* src, int width, uint8_t* dst);
void rowMin9U8(const uint8_t* src, int width, uint8_t* dst);

void dilate3x3S32(QcvParallelPool* pool, Plane<const int32_t> src, Plane<int32_t> dst);

}  // namespace tov
