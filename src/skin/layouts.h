// The layouts in which faces have their points.
#pragma once

#include <array>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_priors.h"

namespace tov::skin {

enum class Points { none, four, sixteen, all };

inline Points pointsOf(const MskdFaceFeat& face) {
    if (!face.points) return Points::none;
    return face.count == 95   ? Points::all
           : face.count == 16 ? Points::sixteen
           : face.count == 4  ? Points::four
                              : Points::none;
}

/// The sixteen points that most rules go by; for faces that have as many or more.
inline std::array<__tag_point, 16> sixteenOf(const MskdFaceFeat& face, int64_t width, int64_t height) {
    std::array<__tag_point, 16> points;
    if (face.count == 95) {
        kfvideomskd_Trans95ptsTo16pts(face.points, points.data(), static_cast<int32_t>(width),
                                      static_cast<int32_t>(height));
    } else {
        std::copy_n(face.points, 16, points.begin());
    }
    return points;
}

/// The mode of Region_Filter and of the line filter for a face.
inline int featureModeOf(const MskdFaceFeat& face) {
    const Points p = pointsOf(face);
    return p == Points::sixteen ? 1 : p == Points::all ? 2 : 0;
}

}  // namespace tov::skin
