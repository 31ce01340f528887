// The twelve colour looks of the portrait filter.
#pragma once

#include "base/buf.h"
#include "base/status.h"

namespace tov {

/// A graded colour: Y, U and V in 16 bits each, so that one multiplication weighs all three.
using Graded = uint64_t;
inline int lumaOf(Graded c) { return static_cast<int>(c & 0xFFFF); }
inline int uOf(Graded c) { return static_cast<int>(c >> 16 & 0xFFFF); }
inline int vOf(Graded c) { return static_cast<int>(c >> 32 & 0xFFFF); }

/// Weight f / 16 for b, every channel rounded down.
inline Graded mixGraded(Graded a, Graded b, unsigned f) {
    return ((a << 4) + f * (b - a)) >> 4 & 0x00FF00FF00FFull;
}

/// What a look makes of every colour: values at 17 levels of red, green and blue, interpolated between them.
/// Along red that is done in advance; it halves the time for a picture, and the table still fits a cache.
class LookTable {
  public:
    /// Looks are 1 to 12; any other number is look 1.
    Status build(int look, PlatMemHandle memory);

    /// R, G and B from 0 to 255.
    Graded operator()(int r, int g, int b) const {
        const Graded* const at = &entries_[(b >> 4) * kPlane + (g >> 4) * kRow + r];
        const auto greenPart = static_cast<unsigned>(g & 15), bluePart = static_cast<unsigned>(b & 15);
        return mixGraded(mixGraded(at[0], at[kRow], greenPart),
                         mixGraded(at[kPlane], at[kPlane + kRow], greenPart), bluePart);
    }

  private:
    static constexpr int kLevels = 17, kRow = 256, kPlane = kLevels * kRow;

    Buf<Graded> entries_;
};

}  // namespace tov
