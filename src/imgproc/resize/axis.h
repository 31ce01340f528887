// How destination columns and rows fall between those of the source: the two mappings of the bilinear and
// nearest resizes.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace tov {

/// Source column or row `first` and its successor, which has `weight` / 256 of the sum. A source of one
/// column or row has no successor; `first` is 0 and `weight` 0 then.
struct Tap {
    int first;
    int weight;
};

/// Maps pixel centres: position = (i + 0.5) source / destination - 0.5, held inside the image.
class CentreAxis {
  public:
    /// `fused` rounds a position once instead of twice, which moves a few weights by 1/256.
    CentreAxis(int source, int destination, bool fused)
        : source_(source),
          scale_(static_cast<float>(source) / static_cast<float>(destination)),
          fused_(fused) {}

    Tap operator()(int i) const {
        const float centre = static_cast<float>(i) + 0.5f;
        const float position = fused_ ? std::fma(centre, scale_, -0.5f) : centre * scale_ - 0.5f;
        if (position < 0 || source_ == 1) return {0, 0};
        const int first = static_cast<int>(position);
        if (first >= source_ - 1) return {source_ - 2, 256};
        return {first, static_cast<int>(256 * (position - static_cast<float>(first)))};
    }

  private:
    int source_;
    float scale_;
    bool fused_;
};

/// Steps from the corner in fixed point: position = i source / destination, called for 0, 1, 2, ... in turn.
/// A position that reaches the last column or row falls back by one, and the next ones continue from there.
class StepAxis {
  public:
    StepAxis(int source, int destination, int fractionBits = 16)
        : bits_(fractionBits),
          last_(int64_t{source - 1} << fractionBits),
          step_((int64_t{source} << fractionBits) / destination) {}

    Tap operator()(int) {
        if (position_ >= last_) position_ = std::max<int64_t>(last_ - (int64_t{1} << bits_), 0);
        const int64_t first = position_ >> bits_;
        const int64_t weightOfFirst = (((first + 1) << bits_) - position_) >> (bits_ - 8);
        position_ += step_;
        return {static_cast<int>(first), static_cast<int>(256 - weightOfFirst)};
    }

  private:
    int bits_;
    int64_t last_;
    int64_t step_;
    int64_t position_ = 0;
};

}  // namespace tov
