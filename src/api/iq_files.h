// The parameters of a run, their built-in defaults, and the files that carry them and what else went into a
// run.
#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "base/buf.h"
#include "tovalin/refocus.h"

namespace tov {

/// 76 numbers of 32 bits, most of them whole. Files know the entries 16 to 48 by name.
struct Zorvane_Param_Image {
    static constexpr int kFirstInFiles = 16, kLastInFiles = 48;
    enum Entry {
        antiCornerDistortion = 16,
        antiCornerDistortionByFace,
        blurIntensity,
        bokehCurve,  ///< thousandths
        foregroundBlurScale,
        weakBlurSize,
        shineLevel = 26,
        shineBrightness,
        addNoiseMode = 35,
        randomNoiseIntensity,  ///< a float, like the next
        randomNoiseAcceptTh,
        noiseOnWholeImage,
        randomNoiseMode,
        stereoMatchingMethod = 47,
        addNoise = 49,
        noiseLevel,
        filterMode = 54,
        filterIntensity = 56,  ///< a float
        cameraRoll = 64,
        maxForegroundBlurScale,
        iso = 75
    };

    std::array<int32_t, 76> entries{};

    int32_t& operator[](int entry) { return entries[static_cast<size_t>(entry)]; }
    int32_t operator[](int entry) const { return entries[static_cast<size_t>(entry)]; }
    float real(int entry) const { return std::bit_cast<float>((*this)[entry]); }
    void setReal(int entry, float value) { (*this)[entry] = std::bit_cast<int32_t>(value); }
    /// The entry as files show it: a float loses its fraction.
    int32_t whole(int entry) const;
};

/// What is known about a picture beside its pixels.
struct _tag_TOV_ZVK_METADATA_INTER {
    static constexpr int kMostFaces = 16;
    struct Faces {
        __tag_rect rects[kMostFaces];
        int32_t values[kMostFaces];  ///< where the head points, 1 up, 2 left, 3 right, 4 down
        int32_t count;
    };

    __tag_point focus{};
    int32_t focusRectValid = 0;
    __tag_rect focusRect{};
    int32_t sceneMode = 0;  ///< 2: from the HDR path, 3: low light
    Faces faces{};
    Faces extras{};
    int32_t imageDegree = 0;
};

namespace IQUtils_Image {

using ParamRow = std::array<int32_t, 48>;
extern const ParamRow kDefaultParams[1];

/// Loads a row of defaults into the entries 16 to 53, 55 and 56; nothing for a null table.
void SetDefaultInternalParamFromParamList(int row, Zorvane_Param_Image& params, const ParamRow* table);

/// Without parameters only the file's frame is written.
void SaveIQParams(const char* path, const Zorvane_Param_Image* params);

}  // namespace IQUtils_Image

namespace IQUtils_Base {

/// Reads the camera images' sizes, and how they are turned when `degree` is given. What the file doesn't name
/// is 0; a file that can't be used changes nothing.
void GetCameraImageParams(const char* path, _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info, int32_t* degree);
void SaveCameraImageParams(const char* path, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info);

void SaveMetadata(const char* path, const _tag_TOV_ZVK_METADATA_INTER* metadata, const char* section,
                  const int32_t* blurIntensity);

}  // namespace IQUtils_Base

namespace CMyUtils {

/// A whole file; empty when it can't be read.
Buf<uint8_t> ReadFileStream(const char* path);

}  // namespace CMyUtils

}  // namespace tov
