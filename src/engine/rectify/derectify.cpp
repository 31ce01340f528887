#include "engine/rectify/derectify.h"

#include <algorithm>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr __tag_point kNowhere = {-2, -2};

MatSize turned(MatSize size, int degree) {
    return degree % 180 != 0 ? MatSize{size.height, size.width} : size;
}

/// Where each pixel of the turned result goes. The inverse maps keep the caller's orientation.
struct Targets {
    Plane<const float> x, y;
    Plane<const uint8_t> valid;  ///< of the maps; empty: all
    int degree;
    MatSize from, to;  ///< turned

    __tag_point at(int column, int row) const {
        const int left = from.width - 1 - column, up = from.height - 1 - row;
        const float right = static_cast<float>(to.width - 1), bottom = static_cast<float>(to.height - 1);
        const auto point = [](float u, float v) { return __tag_point{truncSat<int>(u), truncSat<int>(v)}; };
        const auto [i, j] = degree == 90    ? std::pair{row, left}
                            : degree == 180 ? std::pair{left, up}
                            : degree == 270 ? std::pair{up, column}
                                            : std::pair{column, row};
        if (valid && !valid.at(i, j)) return kNowhere;
        const float u = x.at(i, j), v = y.at(i, j);
        switch (degree) {
            case 90:
                return point(right - v, u);
            case 180:
                return point(right - u, bottom - v);
            case 270:
                return point(v, bottom - u);
            default:
                return point(u, v);
        }
    }
};

template <class T>
void scatter(Plane<const T> from, Plane<T> to, const Targets& targets) {
    for (int y = 0; y < from.height; ++y) {
        const T* const row = from.row(y);
        for (int x = 0; x < from.width; ++x) {
            const __tag_point p = targets.at(x, y);
            if (p.x < -1 || p.y < -1 || p.x >= to.width || p.y >= to.height) continue;
            for (int j = std::max(p.y, 0); j <= std::min(p.y + 1, to.height - 1); ++j) {
                for (int i = std::max(p.x, 0); i <= std::min(p.x + 1, to.width - 1); ++i)
                    to.at(i, j) = row[x];
            }
        }
    }
}

}  // namespace

Status derectifyResult(const TovZvkContext& c, ImageMat& disparity, ImageMat& confidence, ImageMat& second,
                       ImageMat& texture, int degree) {
    if (degree != 0 && degree != 90 && degree != 180 && degree != 270) return Status::ok;
    const MatSize size = c.maps.mainMapSize;
    const MatSize from = turned(size, degree), to = turned(c.maps.resultSize, degree);
    ImageMat* const maps[] = {&confidence, &disparity, &second, &texture};
    ImageMat results[4];
    for (int i = 0; i < 4; ++i) {
        const ImageMat& m = *maps[i];
        if (m.rows != from.height || m.cols != from.width || !c.maps.inverseMapX || !c.maps.inverseMapY)
            return Status::invalid;
        if (!matTryCreate(results[i], to.height, to.width, m.type)) return Status::noMemory;
        matSetTo(results[i], {});
    }
    const Targets targets{c.maps.inverseMapX.plane(size.width, size.height),
                          c.maps.inverseMapY.plane(size.width, size.height),
                          c.maps.mainValidMask.plane(size.width, size.height),
                          degree,
                          from,
                          to};
    // One map for each worker: within a map the order of the writes counts.
    forBands(c.bandPool, 4, bands(4), [&](int first, int end, int) {
        for (int i = first; i < end; ++i) {
            if (matElementSize(maps[i]->type) == 4) {
                scatter(Plane<const uint32_t>(maps[i]->plane<uint32_t>()), results[i].plane<uint32_t>(),
                        targets);
            } else {
                scatter(Plane<const uint8_t>(maps[i]->plane()), results[i].plane(), targets);
            }
        }
    });
    for (int i = 0; i < 4; ++i) *maps[i] = std::move(results[i]);
    return Status::ok;
}

}  // namespace tov
