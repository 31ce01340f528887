// The parameters of a run, their built-in defaults, and the files that carry them and what else went into a
// run.
#pragma once

#include "base/buf.h"
#include "tovalin/tuning.h"

namespace tov {

/// What a request takes where the host says nothing else.
inline constexpr Zorvane_Param_Image kDefaultParams = [] {
    Zorvane_Param_Image p{};
    p.blurIntensity = 70;
    p.bokehCurve = 1400;
    p.foregroundBlurScale = 13;
    p.removeBokehStairArtifact = -1;
    p.autoBlurScale = 100;
    p.autoBlurMaxDisp = 21;
    p.autoBlurMinDisp = 7;
    p.shineLevel = 3;
    p.shineBrightness = 35;
    p.removeLargeShineArea = 1;
    p.removeLargeShineLevel = 5;
    p.removeLargeShineRatio = 15;
    p.removeLargeShineCount = 20;
    p.removeLargeShineScale = 3000;
    p.removeLargeShineRectangle = 3000;
    p.removeLargeShineShape = 450;
    p.randomNoiseIntensity = 1500;
    p.randomNoiseThreshold = 100;
    p.noiseOnWholeImage = 1;
    p.depthLowThreshold1 = 3200;
    p.depthLowThreshold2 = 4000;
    p.depthLowIntensity = 15;
    p.refocusMethod = -1;
    p.addNoise = 1;
    p.noiseLevel = 1;
    p.reserved2 = 1;
    p.noiseThreshold = 3;
    p.noiseRadius = 2;
    p.reserved3 = 1;
    p.filterIntensity = 1;
    p.maxForegroundBlurScale = 6;
    p.largeShineLevel = 2;
    p.largeShineArea = 15;
    p.largeShineCount = 20;
    p.largeShineScale = 3;
    p.largeShineRectangle = 3;
    p.largeShineShape = 0.45f;
    return p;
}();

namespace IQUtils_Image {

/// Files know the entries from antiCornerDistortion to refocusMethod, as whole numbers.
inline constexpr int kFileEntries = 33;
int32_t fileEntry(const Zorvane_Param_Image& params, int index);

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
