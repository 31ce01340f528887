// The refocused picture, from the engine to the host's image.
#pragma once

#include "api/depth_container.h"
#include "api/handle.h"

namespace tov {

/// What the host has set, and what it asks for with one picture.
struct HostRequest {
    Zorvane_Param_Image params;
    _tag_TOV_ZVK_METADATA_INTER metadata{};

    HostRequest(const _tag_TOV_ZVKP_Handle& handle, const _tag_TOV_ZVKP_REFOCUS_PARAM& request)
        : params(handle.params) {
        params.i32BlurIntensity = request.blurIntensity;
        metadata.focus = {request.focusX, request.focusY};
    }
};

/// One picture to make.
struct PictureRequest {
    const __tag_PXFR_OFFSCREEN& source;
    const StoredDepth& depth;
    const Zorvane_Param_Image& params;
    const _tag_TOV_ZVK_METADATA_INTER& metadata;
    __tag_point focus;
};

/// Hands the engine what all its pictures and masks depend on.
void SetRefocusParams(TovZvkContext* engine, const Zorvane_Param_Image& params);

/// Grades the finished picture in the look that is asked for; with faces in the metadata, only the people
/// that the depth data outlines. Nothing without a look.
Status PortraitLight_FilterProcess(_tag_TOV_ZVKP_Handle& handle, const PictureRequest& request,
                                   const __tag_PXFR_OFFSCREEN& picture);

}  // namespace tov
