// What a host's handle holds.
#pragma once

#include <array>
#include <optional>

#include "base/buf.h"
#include "face/face_detector.h"
#include "segmentation/body_detector.h"
#include "tovalin/engine.h"
#include "tovalin/refocus.h"

namespace tov {

/// What the effect settings hand to the engine with every picture.
struct EffectSettings {
    float bokehCurve = 1.4f;
    int32_t foregroundBlurScale = 13;
    int32_t maxForegroundBlurScale = 6;
    int32_t shineLevel = 3;
    int32_t shineBrightness = 35;
    bool addNoise = false;
    uint32_t noiseLevel = 1;
    int32_t iso = 0;
};

}  // namespace tov

struct _tag_TOV_ZVKP_Handle {
    static constexpr int kMostFaces = 5;

    TovZvkContext* engine = nullptr;
    int32_t mode = 1;

    // The camera pair, handed to the engine with the first depth request.
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM camera{};
    std::array<float, 30> calibration{};
    std::optional<std::array<std::array<float, 11>, 2>> distortion;
    bool calibrated = false;

    int32_t imageDegree = 0;
    int32_t cameraRoll = 0;
    tov::FaceDetector* faceDetector = nullptr;
    __tag_rect faceRects[kMostFaces] = {};
    int32_t faceOrientations[kMostFaces] = {};
    tov::BodyDetector* bodyDetector = nullptr;

    uint32_t blobSize = 0;  ///< of the engine's depth when the host last asked

    tov::EffectSettings effects;
    __tag_rect crop{};  ///< empty: none
};
