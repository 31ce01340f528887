/*
 * Turns host records into what the engine takes: setter calls, image descriptors and parameter
 * fields. The functions share no state and don't call each other, so a caller may use them singly
 * and in whatever order it likes.
 */
#include "api/host_records.h"

#include <algorithm>
#include <array>
#include <bit>

#include "base/numeric.h"

namespace tov {

int32_t SetDisparityParams(const _tag_TOV_ZVKP_Handle* handle, const Zorvane_Param_Image* params,
                           const _tag_TOV_ZVK_METADATA_INTER* metadata) {
    if (!handle || !handle->engine || !params || !metadata) return TOV_INVALID;
    TovZvkContext* const engine = handle->engine;
    // Both switches are set on each call, so a mode from an earlier request doesn't linger: 2
    // turns on the first, 3 the second, other values neither.
    TOVZVK_SetIsHDRInput(engine, metadata->sceneMode == 2);
    TOVZVK_SetNLXMode(engine, metadata->sceneMode == 3);
    const int32_t status = TOVZVK_SetAntiCornerDistortionParam(engine, params->bAntiCornerDistortion,
                                                               params->bAntiCornerDistortionByFace);
    // A method below 1 leaves the engine's present choice alone.
    return params->nStereoMatchingMethod >= 1
               ? TOVZVK_SetStereoMatchingMethod(engine, params->nStereoMatchingMethod)
               : status;
}

__tag_PXFR_OFFSCREEN* SetHvxOffScreen(__tag_PXFR_OFFSCREEN* a, __tag_PXFR_OFFSCREEN* b,
                                      const __tag_PXFR_OFFSCREEN* sourceA,
                                      const __tag_PXFR_OFFSCREEN* sourceB) {
    const auto describe = [](const __tag_PXFR_OFFSCREEN& source) {
        __tag_PXFR_OFFSCREEN image{};
        image.format = source.format;
        image.width = source.width;
        image.height = source.height;
        // Both planes get the first plane's pitch, rounded up: 1000 becomes 1024.
        image.pitches[0] = image.pitches[1] = roundUp(source.pitches[0], 128);
        return image;
    };
    *a = describe(*sourceA);
    *b = describe(*sourceB);
    return a;
}

int32_t ConvertToSDKVyrBokehMode(int32_t mode) { return mode == 101; }

void IQUtils_Image::SetDefaultInternalParamFromParamList(int32_t row, Zorvane_Param_Image& params,
                                                         const int32_t (*table)[48]) {
    // The table's length isn't known here, so the caller must keep `row` below it.
    if (!table || row < 0) return;
    const int32_t* const from = table[row];
    // Fields are addressed as 32-bit words. Words 0 to 15, 54 and 57 to 75 keep their values;
    // columns 38 and 41 to 47 aren't used.
    auto to = std::bit_cast<std::array<int32_t, 76>>(params);
    // These fields hold floats, so the number is converted first and its bits stored: 2 becomes
    // 0x40000000.
    const auto real = [&](int i) { return std::bit_cast<int32_t>(static_cast<float>(from[i])); };
    std::copy_n(from, 20, &to[16]);
    to[36] = real(20);
    to[37] = real(21);
    std::copy_n(from + 22, 16, &to[38]);
    to[55] = from[39];
    to[56] = real(40);
    params = std::bit_cast<Zorvane_Param_Image>(to);
}

}  // namespace tov
