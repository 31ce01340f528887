// How far a lens moves a point from the centre, as a curve over its radius or as a longer table made from it.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/numeric.h"
#include "calib/camera_model.h"

namespace tov {

/// The factor that a distortion curve gives at a squared radius in pixels. The curve bends at every tenth of
/// `reach` pixels; as a sum of those bends it needs no look-up, and the compiler can vectorise it. The last
/// piece goes on up to `end` tenths; further out nothing is distorted.
class CurveFactor {
  public:
    CurveFactor(const float curve[11], double reach, float end = 12)
        : tenths_(static_cast<float>(10 / reach)), end_(end), start_(curve[0] * 0.01f) {
        float slope = 0;
        for (size_t i = 0; i < 10; ++i) {
            const float next = (curve[i + 1] - curve[i]) * 0.01f;
            bends_[i] = next - slope;
            slope = next;
        }
    }

    float operator()(float r2) const {
        const float at = std::sqrt(r2) * tenths_;
        const float described =
            at < end_ ? 1.0f : 0.0f;  // a factor, since a branch would stop the vectoriser
        return 1 + described * sum(at, std::make_index_sequence<10>());
    }

  private:
    static float positive(float x) { return x > 0 ? x : 0; }
    template <size_t... i>
    float sum(float at, std::index_sequence<i...>) const {
        return (start_ + ... + (bends_[i] * positive(at - i)));
    }

    float tenths_;  ///< in one pixel
    float end_, start_;
    float bends_[10];
};

/// A table whose entry k belongs to the radius sqrt(1024 k) pixels. The library's own maps work the factor
/// out at every pixel; this serves hosts that build maps step by step.
struct FactorLookup {
    const float* factors;
    int count = 0;

    /// It has entries up to `last`, unless a 0 ends it before.
    FactorLookup(const float* table, int last) : factors(table) {
        while (count <= last && table[count] != 0) ++count;
    }

    float operator()(float r2) const {
        if (count == 0) return 1;
        return factors[std::min(truncSat<int>(r2 + 0.5f) >> 10, count - 1)];
    }
};

}  // namespace tov
