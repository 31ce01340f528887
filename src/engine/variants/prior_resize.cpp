/*
 * Resizes a camera's planes to the frame by nearest pixels, samples the resized predictions once
 * more at the matcher's rows and columns, and separately places each original prediction at its
 * scaled position.
 */
#include "engine/variants/prior_resize.h"

#include <algorithm>

#include "mat/resize.h"

namespace tov {
namespace {

void scatter(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const float scaleX = static_cast<float>(dst.width) / static_cast<float>(src.width);
    const float scaleY = static_cast<float>(dst.height) / static_cast<float>(src.height);
    const auto place = [](int i, float scale, int size) {
        // From 4 pixels to 10, the positions are 0, 3, 5 and 8. From 10 to 4 the last one would
        // round to 4, so it is held at 3.
        return std::min(static_cast<int>(static_cast<float>(i) * scale + 0.5f), size - 1);
    };
    for (int y = 0; y < src.height; ++y) {
        uint8_t* const row = dst.row(place(y, scaleY, dst.height));
        for (int x = 0; x < src.width; ++x) row[place(x, scaleX, dst.width)] = src.at(x, y);
    }
}

}  // namespace

void priorPlanesResize(QcvParallelPool* pool, const PriorSet<const uint8_t>& camera,
                       const PriorSet<uint8_t>& frame, Plane<uint8_t> scattered, const int16_t* rows,
                       const int16_t* columns, Plane<uint8_t> atWork) {
    scatter(camera.predicted, scattered);
    resizeNearest8(pool, camera.depth, frame.depth);
    resizeNearest8(pool, camera.predicted, frame.predicted);
    resizeNearest8(pool, camera.confidence, frame.confidence);
    // Reads the frame's predictions, so it has to follow their resize.
    for (int y = 0; y < atWork.height; ++y) {
        for (int x = 0; x < atWork.width; ++x) atWork.at(x, y) = frame.predicted.at(columns[x], rows[y]);
    }
}

}  // namespace tov
