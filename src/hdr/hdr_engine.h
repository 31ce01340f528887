// The two-frame HDR engine. Its handle, faces and crop rectangle work; the fusion itself isn't part of this
// build, and KHDR_Run says so.
#pragma once

#include "base/status.h"
#include "tovalin/hdr.h"
#include "tovalin/memory.h"

namespace tov {

struct HdrEngine;

using KHDR_FACEREF = _tag_TOV_HDR_FACEINFO;

/// A handle that isn't one of this engine's.
inline constexpr int32_t kHdrBadHandle = 21;

const TovZvkpVersion* KHDR_GetVersion();

/// These answer with numbers of the HDR engine's own: 0, 2, 4, kHdrBadHandle.
int32_t KHDR_EXP_Init(PlatMemHandle memory, HdrEngine** engine);
int32_t KHDR_EXP_Uninit(PlatMemHandle memory, HdrEngine* engine);
/// Keeps the record, not the arrays; they stay valid until the run.
int32_t KHDR_SetFaceInfo(HdrEngine* engine, const KHDR_FACEREF* faces);
int32_t KHDR_SetPortraitImg(HdrEngine* engine, const __tag_PXFR_OFFSCREEN* image);
int32_t KHDR_SetDepthMap(HdrEngine* engine, const __tag_PXFR_OFFSCREEN* image);
/// The part of the output that both frames cover, after a run.
int32_t KHDR_GetCropRect(const HdrEngine* engine, __tag_rect* crop);
/// Unsupported (3) for exactly two frames and a known camera type, else invalid (2).
int32_t KHDR_Run(PlatMemHandle memory, HdrEngine* engine, const __tag_PXFR_OFFSCREEN* frames, int32_t count,
                 __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param);

}  // namespace tov
