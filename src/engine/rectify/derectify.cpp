#include "engine/rectify/derectify.h"

#include <algorithm>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Where each pixel of the turned result goes. The inverse maps keep the caller's orientation.
struct Targets {
    Plane<const float> x, y;
    int degree;
    int width, height;

    __tag_point at(int column, int row) const {
        const float right = static_cast<float>(width - 1), bottom = static_cast<float>(height - 1);
        const auto point = [](float u, float v) { return __tag_point{truncSat<int>(u), truncSat<int>(v)}; };
        switch (degree) {
            case 90:
                return point(right - y.at(row, width - 1 - column), x.at(row, width - 1 - column));
            case 180: {
                const int c = width - 1 - column, r = height - 1 - row;
                return point(right - x.at(c, r), bottom - y.at(c, r));
            }
            case 270:
                return point(y.at(height - 1 - row, column), bottom - x.at(height - 1 - row, column));
            default:
                return point(x.at(column, row), y.at(column, row));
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
    const bool turned = degree % 180 != 0;
    const int width = turned ? size.height : size.width, height = turned ? size.width : size.height;
    ImageMat* const maps[] = {&confidence, &disparity, &second, &texture};
    ImageMat results[4];
    for (int i = 0; i < 4; ++i) {
        const ImageMat& m = *maps[i];
        if (m.rows != height || m.cols != width || !c.maps.inverseMapX || !c.maps.inverseMapY)
            return Status::invalid;
        if (!matTryCreate(results[i], m.rows, m.cols, m.type)) return Status::noMemory;
        matSetTo(results[i], {});
    }
    const Targets targets{c.maps.inverseMapX.plane(size.width, size.height),
                          c.maps.inverseMapY.plane(size.width, size.height), degree, width, height};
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
