// What the dynamic-light enhancer finds out about a picture before it changes a pixel.
#pragma once

#include <array>
#include <cstdint>

#include "retinex/light_image.h"

namespace tov {

enum class SceneMeasure { luma, colours };

struct _tag_KDLSCENEINFO {
    // Settings, within their ranges.
    int pyramidPercent = 80;
    int saturation = 32;
    int contrastSlope = 128;  ///< 128 keeps the contrast
    int borderReduceRate = 0;
    int targetBrightness = 128;
    int darkRegionMethod = 0;
    int faceCount = 0;
    std::array<__tag_rect, 3> faceRects{};

    // Measured.
    int logLevel = 0;         ///< the mean of kdl_log_table, once the luma is mapped
    int targetLuma = 0;       ///< in hundredths: dark pictures aim higher
    int strengthPercent = 0;  ///< per cent of the wanted one; 0 for a bright scene
    std::array<uint8_t, 256> lumaMap{}, chromaMap{};
    std::array<int32_t, 256> toneGain{};  ///< by mapped luma; 16384 is 1
};

/// Fills the measured fields. Status::unsupported for the colours of KDL_Y8_PACKED, which hide in an unknown
/// order.
Status kdlGetSceneLuminance(const LightImage& image, SceneMeasure how, _tag_KDLSCENEINFO& scene);

}  // namespace tov
