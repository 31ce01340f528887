/*
 * Carries the parameters of a run, the camera images' sizes and the metadata between records and
 * INI files, and reads whole binary files into memory. The savers go through updateINI, which
 * loads the file, lets a lambda set values and saves it, so other sections and keys stay. Camera
 * sizes are read back through a read-only parser with the same key table that wrote them.
 * Parameters are written by index, which pairs a name from a table with a word of the record.
 */
#include "api/iq_files.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "api/ini.h"
#include "base/file.h"
#include "base/numeric.h"

namespace tov {
namespace {

using Params = Zorvane_Param_Image;
// fileEntry reaches fields by offset in steps of four bytes, so a field of another size or an
// added one must stop the build here.
static_assert(sizeof(Params) == 76 * 4 && offsetof(Params, iso) == 75 * 4);

// The parameters and the camera sizes share this section and can lie in one file; the metadata
// goes to sections that the caller names.
constexpr char kSection[] = "0";

/// The names of the entries that files know.
constexpr const char* kParamKeys[] = {"bAntiCornerDistortion",
                                      "bAntiCornerDistortionByFace",
                                      "i32BlurIntensity",
                                      "fBokehCurveParam",
                                      "nForegroundBlurScale",
                                      "bInputWeakBlurSize",
                                      "bRemoveBokehStairArtifact",
                                      "fAutoBlurScale",
                                      "nAutoBlurMaxDisp",
                                      "nAutoBlurMinDisp",
                                      "nShineThres",
                                      "nShineLevel",
                                      "bRemoveLargeShineArea",
                                      "bRemoveLargeShineShineTh",
                                      "bRemoveLargeShineMaxAreaRatio",
                                      "nRemoveLargeShineMinAreaTh",
                                      "fRemoveLargeShineMaxAreaScale",
                                      "fRemoveLargeShineRectRadioTh",
                                      "fRemoveLargeShineAreaRadioTh",
                                      "nAddNoiseMode",
                                      "fRandomNoiseIntensity",
                                      "fRandomNoiseAcceptTh",
                                      "bAddedToFullImg",
                                      "nRandomNoiseMode",
                                      "fSetDepthLowTh1",
                                      "fSetDepthLowTh2",
                                      "bImproveShineSat",
                                      "nImproveShineSatPlusParam",
                                      "nSpotSharpenAmount",
                                      "nSpotSharpenRadius",
                                      "nIntensityDepthLow1",
                                      "nStereoMatchingMethod",
                                      "nRefocusMethod"};
// Names and fields pair up by position. This catches a missing or an extra name, but not two
// swapped ones, which would save values under each other's keys.
static_assert(std::size(kParamKeys) == IQUtils_Image::kFileEntries);

/// The fields of the camera images' sizes in their order.
constexpr const char* kSizeKeys[] = {"i32MainWidth_CropNoScale", "i32MainHeight_CropNoScale",
                                     "i32AuxWidth_CropNoScale", "i32AuxHeight_CropNoScale"};

}  // namespace

// `index` counts four-byte fields from bAntiCornerDistortion, which is entry 0, and must lie below
// kFileEntries; it isn't checked here.
int32_t IQUtils_Image::fileEntry(const Params& params, int index) {
    const size_t at = offsetof(Params, bAntiCornerDistortion) + 4 * static_cast<size_t>(index);
    // This field and the next one tested are floats, so they are converted by value. Copying the
    // bits, as below, would turn 1500 into 1153138688.
    if (at == offsetof(Params, fRandomNoiseIntensity)) return truncSat<int32_t>(params.fRandomNoiseIntensity);
    if (at == offsetof(Params, fRandomNoiseAcceptTh)) return truncSat<int32_t>(params.fRandomNoiseAcceptTh);
    int32_t value;
    // Copying the bytes reads the field without breaking the aliasing rules that a cast pointer
    // would be subject to.
    std::memcpy(&value, reinterpret_cast<const char*>(&params) + at, sizeof value);
    return value;
}

void IQUtils_Image::SaveIQParams(const char* path, const Params* params) {
    // Capturing the pointer by value is enough, as updateINI runs the lambda before it returns.
    updateINI(path, [=](MyINIParser& ini) {
        ini.WriteInt(kSection, "nUseIQParam", 0);
        // The null test sits in the loop's condition, so without parameters the loop is skipped
        // while the entries around it are still written.
        for (int i = 0; params && i < kFileEntries; ++i)
            ini.WriteInt(kSection, kParamKeys[i], fileEntry(*params, i));
        ini.WriteInt(kSection, "dump", 0);
        ini.WriteText(kSection, "dumpfolder", "");
    });
}

void IQUtils_Base::LoadCameraImageParams(const INISection& section, _tagTOV_REFOCUSCAMERAIMAGE_PARAM& info,
                                         int32_t* degree) {
    // Relies on the record's members standing in the order of kSizeKeys; SaveCameraImageParams
    // must keep the same pairing.
    info = {section.number(kSizeKeys[0]), section.number(kSizeKeys[1]), section.number(kSizeKeys[2]),
            section.number(kSizeKeys[3])};
    if (degree) *degree = section.number("i32ImageDegree");
}

void IQUtils_Base::GetCameraImageParams(const char* path, _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info,
                                        int32_t* degree) {
    MyINIParser ini(true);
    // `info` is tested first, so a null one doesn't even open the file. Without section "0" both
    // outputs keep their values.
    if (!info || !ini.Open(path)) return;
    if (const INISection* const section = ini.find(kSection)) LoadCameraImageParams(*section, *info, degree);
}

void IQUtils_Base::SaveCameraImageParams(const char* path, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info) {
    // Unlike SaveIQParams, this leaves the file alone when there is nothing to save.
    if (!info) return;
    updateINI(path, [=](MyINIParser& ini) {
        ini.WriteInt(kSection, kSizeKeys[0], info->mainWidth);
        ini.WriteInt(kSection, kSizeKeys[1], info->mainHeight);
        ini.WriteInt(kSection, kSizeKeys[2], info->auxWidth);
        ini.WriteInt(kSection, kSizeKeys[3], info->auxHeight);
    });
}

void IQUtils_Base::SaveMetadata(const char* path, const _tag_TOV_ZVK_METADATA_INTER* metadata,
                                const char* section, const int32_t* blurIntensity) {
    if (!metadata || !section) return;
    updateINI(path, [=](MyINIParser& ini) {
        ini.WriteInt(section, "ptFocus_x", metadata->focus.x);
        ini.WriteInt(section, "ptFocus_y", metadata->focus.y);
        // Any nonzero flag is written as 1.
        ini.WriteInt(section, "bFocusRectValid", metadata->focusRectValid != 0);
        ini.WriteRect(section, "rtFocus_", metadata->focusRect);
        ini.WriteInt(section, "i32SceneMode", metadata->sceneMode);
        if (blurIntensity) ini.WriteInt(section, "i32BlurIntensity", *blurIntensity);

        const TovZvkRegions& faces = metadata->faces;
        ini.WriteInt(section, "facenum", faces.count);
        // At most 16 faces get a section of their own, named after the metadata's: for section "a"
        // the first is "a_face_0". A count of zero or less writes none.
        for (int i = 0; i < std::min(faces.count, 16); ++i) {
            char name[64];
            std::snprintf(name, sizeof name, "%s_face_%d", section, i);
            // A face has its own section, so its sides need no prefix; the focus rectangle shares
            // one and gets "rtFocus_left" and so on.
            ini.WriteRect(name, "", faces.rects[i]);
            ini.WriteInt(name, "orient", faces.values[i]);
        }
    });
}

Buf<uint8_t> CMyUtils::ReadFileStream(const char* path) {
    const File file = openFile(path, "rb");
    // The size is the position at the file's end, which is why the file is rewound before reading.
    if (!file || std::fseek(file.get(), 0, SEEK_END) != 0) return {};
    const long size = std::ftell(file.get());
    std::rewind(file.get());
    auto data = Buf<uint8_t>::alloc(size);
    const auto wanted = static_cast<size_t>(data.size());
    // A short read gives up the whole buffer, so a caller can't take part of a file for all of it.
    if (!data || std::fread(data.data(), 1, wanted, file.get()) != wanted) return {};
    return data;
}

}  // namespace tov
