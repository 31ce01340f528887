// The tone of merged light that has a shoulder, for scenes with more light than white.
#pragma once

#include "base/buf.h"
#include "base/status.h"

namespace tov {

/// Opens the shoulder, so that gains act on the scene's own light, and closes what they leave above white.
class BrightTone {
  public:
    /// `mostLight` as the merge left it, `leastGain` in 1/1024. `levels` are those of 4096 steps of light.
    Status create(double mostLight, int leastGain, const uint8_t* levels);

    /// As `toneLuma`.
    void operator()(const uint16_t* src, uint8_t* dst, int step, int count, const uint16_t* gain) const;

  private:
    Buf<uint16_t> light_;  ///< of 14-bit samples; 65535 stands for the most
    Buf<uint8_t> levels_;  ///< of that light with its gain
};

}  // namespace tov
