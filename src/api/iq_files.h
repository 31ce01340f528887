// The parameters of a run, their built-in defaults, and the files that carry them and what else went into a
// run.
#pragma once

#include "api/ini.h"
#include "base/buf.h"
#include "tovalin/tuning.h"

namespace tov {

/// What a request takes where the host says nothing else.
inline constexpr Zorvane_Param_Image kDefaultParams = [] {
    Zorvane_Param_Image p{};
    p.i32BlurIntensity = 70;
    p.fBokehCurveParam = 1400;
    p.nForegroundBlurScale = 13;
    p.bRemoveBokehStairArtifact = -1;
    p.fAutoBlurScale = 100;
    p.nAutoBlurMaxDisp = 21;
    p.nAutoBlurMinDisp = 7;
    p.nShineThres = 3;
    p.nShineLevel = 35;
    p.bRemoveLargeShineArea = 1;
    p.bRemoveLargeShineShineTh = 5;
    p.bRemoveLargeShineMaxAreaRatio = 15;
    p.nRemoveLargeShineMinAreaTh = 20;
    p.fRemoveLargeShineMaxAreaScale = 3000;
    p.fRemoveLargeShineRectRadioTh = 3000;
    p.fRemoveLargeShineAreaRadioTh = 450;
    p.fRandomNoiseIntensity = 1500;
    p.fRandomNoiseAcceptTh = 100;
    p.bAddedToFullImg = 1;
    p.fSetDepthLowTh1 = 3200;
    p.fSetDepthLowTh2 = 4000;
    p.nIntensityDepthLow1 = 15;
    p.nRefocusMethod = -1;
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

/// Files know the entries from bAntiCornerDistortion to nRefocusMethod, as whole numbers.
inline constexpr int kFileEntries = 33;
int32_t fileEntry(const Zorvane_Param_Image& params, int index);

/// Without parameters only the file's frame is written.
void SaveIQParams(const char* path, const Zorvane_Param_Image* params);

}  // namespace IQUtils_Image

namespace IQUtils_Base {

/// Reads the camera images' sizes, and how they are turned when `degree` is given. What the file doesn't name
/// is 0; a file that can't be used changes nothing.
void GetCameraImageParams(const char* path, _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info, int32_t* degree);
void LoadCameraImageParams(const INISection& section, _tagTOV_REFOCUSCAMERAIMAGE_PARAM& info,
                           int32_t* degree);
void SaveCameraImageParams(const char* path, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info);

void SaveMetadata(const char* path, const _tag_TOV_ZVK_METADATA_INTER* metadata, const char* section,
                  const int32_t* blurIntensity);

}  // namespace IQUtils_Base

namespace CMyUtils {

/// A whole file; empty when it can't be read.
Buf<uint8_t> ReadFileStream(const char* path);

}  // namespace CMyUtils

}  // namespace tov
