#include "api/iq_files.h"

#include <algorithm>

#include "api/ini.h"
#include "base/file.h"
#include "base/numeric.h"

namespace tov {
namespace {

using Params = Zorvane_Param_Image;

constexpr char kSection[] = "0";

/// The names of the entries from 16 on.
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
static_assert(std::size(kParamKeys) == Params::kLastInFiles - Params::kFirstInFiles + 1);

/// The fields of the camera images' sizes in their order.
constexpr const char* kSizeKeys[] = {"i32MainWidth_CropNoScale", "i32MainHeight_CropNoScale",
                                     "i32AuxWidth_CropNoScale", "i32AuxHeight_CropNoScale"};

/// Lets `fill` set values in a file that keeps what else it holds.
template <class Fill>
void update(const char* path, Fill fill) {
    MyINIParser ini(false);
    if (!ini.Open(path)) return;
    fill(ini);
    ini.SaveINI();
}

void writeRect(MyINIParser& ini, const char* section, const std::array<const char*, 4>& keys,
               const __tag_rect& r) {
    ini.WriteInt(section, keys[0], r.left);
    ini.WriteInt(section, keys[1], r.top);
    ini.WriteInt(section, keys[2], r.right);
    ini.WriteInt(section, keys[3], r.bottom);
}

}  // namespace

int32_t Params::whole(int entry) const {
    const bool isReal =
        entry == randomNoiseIntensity || entry == randomNoiseAcceptTh || entry == filterIntensity;
    return isReal ? truncSat<int32_t>(real(entry)) : (*this)[entry];
}

const IQUtils_Image::ParamRow IQUtils_Image::kDefaultParams[1] = {
    {0,   0, 70, 1400, 13,   0, -1, 100, 21, 7,  3, 35, 1, 5, 15, 20, 3000, 3000, 450, 0, 1500,
     100, 1, 0,  3200, 4000, 0, 0,  0,   0,  15, 0, -1, 1, 1, 1,  3,  2,    1,    1,   1}};

void IQUtils_Image::SetDefaultInternalParamFromParamList(int row, Params& params, const ParamRow* table) {
    if (!table) return;
    const ParamRow& t = table[row];
    std::copy_n(t.begin(), 38, params.entries.begin() + Params::kFirstInFiles);
    params[55] = t[39];
    for (const auto& [entry, column] : {std::pair{Params::randomNoiseIntensity, 20},
                                        {Params::randomNoiseAcceptTh, 21},
                                        {Params::filterIntensity, 40}})
        params.setReal(entry, static_cast<float>(t[static_cast<size_t>(column)]));
}

void IQUtils_Image::SaveIQParams(const char* path, const Params* params) {
    update(path, [=](MyINIParser& ini) {
        ini.WriteInt(kSection, "nUseIQParam", 0);
        for (int i = 0; params && i < static_cast<int>(std::size(kParamKeys)); ++i)
            ini.WriteInt(kSection, kParamKeys[i], params->whole(Params::kFirstInFiles + i));
        ini.WriteInt(kSection, "dump", 0);
        ini.WriteText(kSection, "dumpfolder", "");
    });
}

void IQUtils_Base::GetCameraImageParams(const char* path, _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info,
                                        int32_t* degree) {
    MyINIParser ini(true);
    if (!info || !ini.Open(path)) return;
    const INISection* const section = ini.find(kSection);
    if (!section) return;
    *info = {section->number(kSizeKeys[0]), section->number(kSizeKeys[1]), section->number(kSizeKeys[2]),
             section->number(kSizeKeys[3])};
    if (degree) *degree = section->number("i32ImageDegree");
}

void IQUtils_Base::SaveCameraImageParams(const char* path, const _tagTOV_REFOCUSCAMERAIMAGE_PARAM* info) {
    if (!info) return;
    update(path, [=](MyINIParser& ini) {
        ini.WriteInt(kSection, kSizeKeys[0], info->mainWidth);
        ini.WriteInt(kSection, kSizeKeys[1], info->mainHeight);
        ini.WriteInt(kSection, kSizeKeys[2], info->auxWidth);
        ini.WriteInt(kSection, kSizeKeys[3], info->auxHeight);
    });
}

void IQUtils_Base::SaveMetadata(const char* path, const _tag_TOV_ZVK_METADATA_INTER* metadata,
                                const char* section, const int32_t* blurIntensity) {
    if (!metadata || !section) return;
    update(path, [=](MyINIParser& ini) {
        ini.WriteInt(section, "ptFocus_x", metadata->focus.x);
        ini.WriteInt(section, "ptFocus_y", metadata->focus.y);
        ini.WriteInt(section, "bFocusRectValid", metadata->focusRectValid);
        writeRect(ini, section, {"rtFocus_left", "rtFocus_top", "rtFocus_right", "rtFocus_bottom"},
                  metadata->focusRect);
        ini.WriteInt(section, "i32SceneMode", metadata->sceneMode);
        if (blurIntensity) ini.WriteInt(section, "i32BlurIntensity", *blurIntensity);

        const auto& faces = metadata->faces;
        ini.WriteInt(section, "facenum", faces.count);
        for (int i = 0; i < std::min(faces.count, metadata->kMostFaces); ++i) {
            char name[64];
            std::snprintf(name, sizeof name, "%s_face_%d", section, i);
            writeRect(ini, name, {"left", "top", "right", "bottom"}, faces.rects[i]);
            ini.WriteInt(name, "orient", faces.values[i]);
        }
    });
}

Buf<uint8_t> CMyUtils::ReadFileStream(const char* path) {
    const File file = openFile(path, "rb");
    if (!file || std::fseek(file.get(), 0, SEEK_END) != 0) return {};
    const long size = std::ftell(file.get());
    std::rewind(file.get());
    auto data = Buf<uint8_t>::alloc(size);
    const auto wanted = static_cast<size_t>(data.size());
    if (!data || std::fread(data.data(), 1, wanted, file.get()) != wanted) return {};
    return data;
}

}  // namespace tov
