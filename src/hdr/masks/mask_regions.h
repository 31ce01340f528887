// Connected regions of small masks, and decisions about regions as a whole.
#pragma once

#include <span>

#include "base/buf.h"
#include "base/status.h"
#include "tovalin/types.h"

namespace tov {

/// Every region with its pixels, in the order in which rows meet them.
class MaskRegions {
  public:
    /// Of the pixels that are set, or of those that aren't. Connectivity 8 crosses corners, 4 doesn't.
    MaskRegions(Plane<const uint8_t> mask, bool set, int connectivity);

    /// False without memory.
    explicit operator bool() const { return complete_; }
    int count() const { return count_; }
    std::span<const __tag_point> pixels(int region) const {
        return {pixels_.data() + starts_[region], pixels_.data() + starts_[region + 1]};
    }

  private:
    Buf<__tag_point> pixels_;
    Buf<int32_t> starts_;  // count_ + 1
    int count_ = 0;
    bool complete_ = false;
};

/// Clears every region with fewer than `least` pixels.
Status dropSmallRegions(Plane<uint8_t> mask, int least);

/// Sets every clear region, cut off by sides alone, with at most `most` pixels; and clears it in `other`, if
/// given.
Status KME_FillCloseHoleInRegion(Plane<uint8_t> mask, int most, Plane<uint8_t> other = {});

/// Adds every region of `others` that has a pixel in common with `seeds`, grown by `n` steps, to `mask`. What
/// is set in `except`, if given, and the last row stay as they are. `seeds` may be `mask`.
Status GrowMaskByOverlappingRegions(Plane<const uint8_t> seeds, Plane<const uint8_t> others, int n,
                                    Plane<const uint8_t> except, Plane<uint8_t> mask);

}  // namespace tov
