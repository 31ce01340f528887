// Bicubic resizing of planes on a task pool, with a short way for images that double in size.
#pragma once

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/memory.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

/// Of the images on both sides, unless they are equally large.
inline constexpr int kLeastCubicSide = 5;

/// Resizes `src` into `dst`. Equal sizes are copied. Exact doubling keeps every source sample at the even
/// places and puts (9 (b + c) - a - d + 8) >> 4, clamped, between the middle two of four neighbours; other
/// sizes go through resizeBicubicGeneric. Working memory comes from `memory`, null for the heap. Invalid for
/// sides below kLeastCubicSide.
Status resizeBicubic(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                     PlatMemHandle memory = nullptr);

/// The general bicubic resize, as bicubic.h describes it.
Status resizeBicubicGeneric(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst,
                            PlatMemHandle memory = nullptr);
/// The same of a part of `src`. The samples around it count along its edges. Invalid for a part that leaves
/// `src`.
Status resizeBicubicPart(QcvParallelPool* pool, Plane<const uint8_t> src, const __tag_rect& part,
                         Plane<uint8_t> dst, PlatMemHandle memory = nullptr);

}  // namespace tov
