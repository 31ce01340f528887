// How bright each place of a picture is, and how much its details stand out.
#pragma once

#include <array>

#include "base/buf.h"
#include "retinex/light_image.h"

namespace tov {

/// Everything that differs between layouts once their samples are found.
struct LightStyle {
    bool blockGain =
        false;  ///< one gain for 2 x 2 pixels, and the luma as it is; else each pixel its own, mapped
    bool border = false;               ///< corners are brightened less
    bool calmerChroma = false;         ///< the chroma of nearly black places gains even less than their luma
    bool firstPixelOnly = false;       ///< the mean starts from the first of the 2 x 2 pixels
    int darkLeast = 80, darkStep = 2;  ///< how the map of dark places fades
    bool reports = true;               ///< tells the host how far it is while it rewrites the picture
};

/// Planes with a value for each 2 x 2 pixels.
struct LocalLight {
    Buf<int16_t> pixels;
    Plane<int16_t> mean;       ///< of the logarithms around
    Plane<int16_t> deviation;  ///< lightDeviation of the details
    Plane<int16_t> dark;       ///< the luma of the place, 0 to 255
};

/// `logs` gives each luma's logarithm.
Status measureLight(PlatMemHandle memory, QcvParallelPool* pool, const LightImage& image,
                    const std::array<int16_t, 256>& logs, const LightStyle& style, int pyramidPercent,
                    LocalLight& out);

}  // namespace tov
