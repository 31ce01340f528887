// Translations between a host's records and the engine's settings that no request needs: for code that drives
// the engine with its own requests.
#pragma once

#include "api/handle.h"

namespace tov {

/// Hands the engine what the parameters and the metadata say about a depth request. The last setter's status.
int32_t SetDisparityParams(const _tag_TOV_ZVKP_Handle* handle, const Zorvane_Param_Image* params,
                           const _tag_TOV_ZVK_METADATA_INTER* metadata);

/// Describes images like `sourceA` and `sourceB`, still without pixels, whose rows begin at multiples of 128
/// bytes. Returns `a`.
__tag_PXFR_OFFSCREEN* SetHvxOffScreen(__tag_PXFR_OFFSCREEN* a, __tag_PXFR_OFFSCREEN* b,
                                      const __tag_PXFR_OFFSCREEN* sourceA,
                                      const __tag_PXFR_OFFSCREEN* sourceB);

/// 1 for mode 101, else 0.
int32_t ConvertToSDKVyrBokehMode(int32_t mode);

namespace IQUtils_Image {

/// Takes the parameters from a row of a tuning table; those that it doesn't know stay.
void SetDefaultInternalParamFromParamList(int32_t row, Zorvane_Param_Image& params,
                                          const int32_t (*table)[48]);

}  // namespace IQUtils_Image
}  // namespace tov
