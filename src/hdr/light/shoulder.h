// Room for what is brighter than white.
#pragma once

#include <algorithm>
#include <cmath>

namespace tov {

/// Light in units of white. Up to the knee it stays; from there a hyperbola leads on, as steep as before, and
/// gets to white where `most` is. With `most` at 1 everything stays.
class Shoulder {
  public:
    explicit Shoulder(double most) : reach_((std::max(most, 1.0) - kKnee) / (1 - kKnee)) {}

    double close(double light) const {
        const double t = (light - kKnee) / (1 - kKnee);
        if (t <= 0) return light;
        return std::min(kKnee + (1 - kKnee) * t * (1 + t / (reach_ * reach_)) / (1 + t), 1.0);
    }
    /// The light that became `closed`.
    double open(double closed) const {
        const double y = (closed - kKnee) / (1 - kKnee), left = 1 - y, square = reach_ * reach_;
        return y <= 0 ? closed
                      : kKnee + (1 - kKnee) * square / 2 * (std::sqrt(left * left + 4 * y / square) - left);
    }

  private:
    static constexpr double kKnee = 0.55;
    double reach_;
};

}  // namespace tov
