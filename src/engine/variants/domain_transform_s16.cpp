/*
 * Smooths one channel of signed values along its own edges. The values are copied to 16 bits,
 * positions along rows and columns are laid out once, and box passes then go to a turned buffer
 * and back. Positions come from the unsmoothed values, so they must be placed before the first
 * pass overwrites these.
 */
#include "engine/variants/domain_transform_s16.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/filters/domain_windows.h"
#include "engine/variants/domain_box.h"
#include "mat/convert.h"

namespace tov {
namespace {

/// The longest step and radius with which positions may wrap around at 16 bits.
constexpr int kLongest = 32767;

/// Positions wrap around.
int16_t nextPosition(int16_t last, int difference, float ratio) {
    // With a ratio of 2, a difference of 5 makes a step of 11, which from 32760 wraps to -32765.
    const int step = truncSat<int>(1 + ratio * static_cast<float>(std::abs(difference)));
    return static_cast<int16_t>(last + std::min(step, kLongest));
}

/// `across` receives the positions along the rows of `image`, `down` those along its columns, each in a row.
void place(Plane<const int16_t> image, float ratio, Plane<int16_t> across, Plane<int16_t> down) {
    for (int y = 0; y < image.height; ++y) {
        const int16_t* const row = image.row(y);
        for (int x = 0; x < image.width; ++x) {
            across.at(x, y) =
                x == 0 ? int16_t{1} : nextPosition(across.at(x - 1, y), row[x] - row[x - 1], ratio);
            // Columns are stored as rows, because a box pass follows positions along rows and the
            // second pass reads the turned image.
            down.at(y, x) =
                y == 0 ? int16_t{1} : nextPosition(down.at(y - 1, x), row[x] - image.at(x, y - 1), ratio);
        }
    }
}

}  // namespace

Status domainTransformSmoothS16(ImageMat& image, int iterations, float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    // The negated test also rejects NaN, which 0 / 0 gives.
    if (!(ratio >= 0)) return Status::invalid;
    ImageMat whole;
    TOV_TRY(matConvertTo(image, whole, kS16));
    const Plane<int16_t> values = whole.plane<int16_t>();
    const int width = values.width, height = values.height;
    const auto acrossMemory = Buf<int16_t>::alloc(int64_t{width} * height);
    const auto downMemory = Buf<int16_t>::alloc(int64_t{width} * height);
    const auto turnedMemory = Buf<int16_t>::alloc(int64_t{width} * height);
    if (!acrossMemory || !downMemory || !turnedMemory) return Status::noMemory;

    const Plane<int16_t> across = acrossMemory.plane(width, height), down = downMemory.plane(height, width),
                         turned = turnedMemory.plane(height, width);
    place(values, ratio, across, down);
    for (int i = 1; i <= iterations; ++i) {
        // Rounded to the nearest, then capped so that wrapped distances stay unambiguous.
        const int radius = std::min(truncSat<int>(iterationRadius(sigmaS, i, iterations) + 0.5f), kLongest);
        // Two turning passes bring the image back upright, so every iteration starts from
        // `values`.
        domainBoxPassS16(nullptr, values, turned, across, radius);
        domainBoxPassS16(nullptr, turned, values, down, radius);
    }
    return matConvertTo(whole, image, image.type);
}

}  // namespace tov
