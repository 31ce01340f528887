/*
 * The engine behind hdr.h, for hosts that give it memory of their own. Most hosts want hdr.h.
 *
 *     KHDR_EXP_Init(memory, &engine);
 *     KHDR_SetFaceInfo(engine, &faces);                                     // optional
 *     KHDR_Run(memory, engine, frames, 2, &output, &param, NULL, NULL);
 *     KHDR_GetCropRect(engine, &crop);
 *     KHDR_EXP_Uninit(memory, engine);
 *
 * `memory` is a handle of memory.h, the same one in all calls for an engine. A run gives everything back that
 * it took from there: about 35 MiB for frames of 12 megapixels, 90 for 32 and 135 for 48.
 *
 * An engine belongs to one calling thread at a time. Functions return TOV_OK, one of the codes in types.h, 21
 * for what isn't an engine, or 22 for frames of another format.
 */
#ifndef TOVALIN_HDR_ENGINE_H
#define TOVALIN_HDR_ENGINE_H

#include "tovalin/hdr.h"
#include "tovalin/memory.h"

TOV_C_BEGIN

typedef struct KhdrHandle KhdrHandle;

/* Without memory `*engine` stays as it was. */
TOV_API int32_t KHDR_EXP_Init(PlatMemHandle memory, KhdrHandle** engine);
TOV_API int32_t KHDR_EXP_Uninit(PlatMemHandle memory, KhdrHandle* engine);

typedef TovZvkpVersion KhdrVersion;
TOV_API const KhdrVersion* KHDR_GetVersion(void);

/* Faces in pixels of the frames, for all runs until others are set; they count where the engine finds none by
 * itself. Only the record is kept: both arrays stay valid during the runs. Null changes nothing. */
typedef _tag_TOV_HDR_FACEINFO KHDR_FACEREF;
TOV_API int32_t KHDR_SetFaceInfo(KhdrHandle* engine, const KHDR_FACEREF* faces);

/* Without effect: the engine makes its own mask of people, and uses no depth. */
TOV_API int32_t KHDR_SetPortraitImg(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* image);
TOV_API int32_t KHDR_SetDepthMap(KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* image);

/* Kept for hosts that pass one; never called. */
typedef int64_t (*KhdrProgressCallback)(int32_t progress, int32_t zero, void* userData);

/* Frames and output are those of TOV_HDR_Process. `frameCount` is 2 and `param->lMode` 0, 0x100, 0x200, 0x400
 * or 0x600, which all do the same; anything else is TOV_INVALID, whatever `engine` is. */
TOV_API int32_t KHDR_Run(PlatMemHandle memory, KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* frames,
                         int32_t frameCount, __tag_PXFR_OFFSCREEN* output, const __tag_KHDR_Param* param,
                         KhdrProgressCallback callback, void* userData);
/* The same for any mode. */
TOV_API int32_t KHDR2Frame_Run(PlatMemHandle memory, KhdrHandle* engine, const __tag_PXFR_OFFSCREEN* frames,
                               int32_t frameCount, __tag_PXFR_OFFSCREEN* output,
                               const __tag_KHDR_Param* param, KhdrProgressCallback callback, void* userData);

/* The part that both frames of the last run cover, in their pixels; all 0 before the first one. */
TOV_API int32_t KHDR_GetCropRect(const KhdrHandle* engine, __tag_rect* crop);

TOV_C_END

#endif
