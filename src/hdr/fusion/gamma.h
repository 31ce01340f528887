// Power curves that can be worked with in whole numbers: their foot, where a root would rise without limit,
// is a short line or arc instead.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace tov {

/// For x from 0 to 1 and g above 0.
class GammaCurve {
  public:
    explicit GammaCurve(float g);

    float encode(float x) const;  ///< x^(1/g) above the foot
    float decode(float x) const;  ///< x^g above the foot
  private:
    float gamma_, exponent_, foot_, footValue_;
    double slope_;
};

enum class GammaWay { encode, decode };

/// Entry i is the curve at i / (count - 1), stretched over count levels.
void fillGammaTable(uint16_t* table, int count, float gamma, GammaWay way);

/// Above 1 encodes, below 1 decodes; close to 1, or no number, leaves all levels as they are.
void fillGammaTable(uint16_t* table, int count, float gamma);

}  // namespace tov
