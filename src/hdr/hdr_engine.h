// The two-frame HDR engine: a handle with the faces of the next run and the crop rectangle of the last one.
#pragma once

#include "base/status.h"
#include "tovalin/hdr.h"
#include "tovalin/memory.h"

namespace tov {

struct KhdrHandle;

using KhdrVersion = TovZvkpVersion;
using KHDR_FACEREF = _tag_TOV_HDR_FACEINFO;

inline constexpr int32_t kHdrBadHandle = 21;  ///< not one of this engine's handles
inline constexpr int32_t kHdrBadFormat = 22;  ///< frames that are neither NV12 nor NV21

const KhdrVersion* KHDR_GetVersion();

/// These answer with numbers of the HDR engine's own: 0, 2, 4, kHdrBadHandle.
int32_t KHDR_EXP_Init(PlatMemHandle memory, KhdrHandle** engine);
int32_t KHDR_EXP_Uninit(PlatMemHandle memory, KhdrHandle* engine);
/// Keeps the record, not the arrays; they stay valid until the run.
int32_t KHDR_SetFaceInfo(KhdrHandle* engine, const KHDR_FACEREF* faces);
int32_t KHDR_SetPortraitImg(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* image);
int32_t KHDR_SetDepthMap(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* image);
/// The part of the frames that both cover, after a run.
int32_t KHDR_GetCropRect(const KhdrHandle* engine, __tag_rect* crop);
/// KHDR2Frame_Run with what the engine knows. Invalid (2): other than two frames or an unknown camera type,
/// even for what isn't a handle; frames unlike each other.
int32_t KHDR_Run(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* frames, int32_t count,
                 __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param);

}  // namespace tov
