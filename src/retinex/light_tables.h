// The curves of the dynamic-light enhancer.
#pragma once

#include <array>
#include <cstdint>

#include "base/buf.h"

namespace tov {

/// floor(1024 ln(1 + level)): 0 to 5678.
const std::array<int16_t, 256>& kdl_log_table();

/// How strongly a detail is kept where the local deviation is i: 344064 / i, rounded, at most 32767.
const std::array<uint16_t, 3072>& KdlDivTable();

/// What a distance d from the wanted light multiplies a pixel with, in 256ths:
///     d > 0: 256 exp(a tanh(c d / 8)),    a = 1.33 strength,  c = 8 / (1024 (a + 1/16)^(1/4)),
/// and a little less than 256 for d < 0, so that highlights keep their detail. Gains end at 32767 / 256.
/// 65536 of them, that of 0 in the middle. Empty without memory.
Buf<int16_t> kdlGetRetinexGainLUT(double strength);

class LightGains {
  public:
    explicit LightGains(double strength) : table_(kdlGetRetinexGainLUT(strength)) {}
    explicit operator bool() const { return static_cast<bool>(table_); }
    int operator[](int d) const {
        return table_[(d < -kCentre ? -kCentre : d >= kCentre ? kCentre - 1 : d) + kCentre];
    }

  private:
    static constexpr int kCentre = 32768;
    Buf<int16_t> table_;
};

/// Weights in 1024ths that let the corners of a picture be brightened less, by up to `reduce` (0 to 1).
class BorderWeights {
  public:
    BorderWeights(int width, int height, float reduce);
    /// The weights of a row, by column().
    const int* compute_the_line_reduce(int y) const;
    int column(int x) const;

  private:
    static constexpr int kSide = 64;
    int width_, height_;
    std::array<int, kSide * kSide + 2> weights_;  ///< as compute_the_position_reduce makes them
};

/// Weights in 1024ths by the luma of a place; less than 1024 only for what is nearly black.
std::array<int, 256> kdlDark_Region_Weight(int method);

}  // namespace tov
