/*
 * Cuts people out of a picture.
 *
 *     SegEngine* engine = 0;
 *     KSEG_Init(0, 60, &engine);                           once; 60 and 35 are the models built in
 *     KSEG_GetSegWHC(engine, &width, &height, &channels);  the mask's size, which is the input's too
 *     KSEG_PreProcess(engine, &frame, 0, 90, input);       turned by 90 degrees, people stand upright
 *     KSEG_DoSegment(engine, input, mask);                 255 where a person is
 *     KSEG_PostProcess(engine, mask, 0, 90, frameMask, frame.height, frame.width);
 *     KSEG_Uninit(&engine);
 *
 * An engine belongs to one thread at a time. Functions return 0; 2 for an argument that can't be used; 3 for
 * what isn't supported; 1 or 4 without memory; 12 when there is no such model; other numbers come from the
 * image library (negative) and from tovalin/network.h. The system's log says which argument can't be used.
 * Buffers have no gaps between rows.
 *
 * Applications that want depth or refocused pictures don't need this: tovalin/refocus.h does it for them.
 */
#ifndef TOVALIN_SEGMENTATION_H
#define TOVALIN_SEGMENTATION_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

typedef struct SegEngine SegEngine;

typedef int32_t KSEG_MODEL;

typedef struct _tag_SEG_FACE_PARAM {
    int32_t count;
    const __tag_rect* rects;
} _tag_SEG_FACE_PARAM;

/*
 * Makes an engine for a model, 1 to 9999. `*engine` must be null. It is set, and has to be released, also
 * when the function fails after its arguments were accepted. All memory comes from `memory`.
 */
TOV_API int32_t KSEG_Init(PlatMemHandle memory, KSEG_MODEL model, SegEngine** engine);

/* Releases the engine and sets the pointer to null. */
TOV_API void KSEG_Uninit(SegEngine** engine);

/* Size of the masks and number of classes of the scores; the last class is people. */
TOV_API int32_t KSEG_GetSegWHC(const SegEngine* engine, int32_t* width, int32_t* height, int32_t* channels);

/*
 * Brings a frame (TOV_NV12, TOV_NV21, TOV_BGR888), or the part `crop` of it, to the network's size, turned
 * clockwise by `rotation` degrees: 0, 90, 180 or 270. `input` takes width x height x 3 bytes, B, G, R.
 */
TOV_API int32_t KSEG_PreProcess(SegEngine* engine, const __tag_PXFR_OFFSCREEN* frame, const __tag_rect* crop,
                                int32_t rotation, uint8_t* input);

/* Brings a mask, or the part `crop` of it, back to a frame that KSEG_PreProcess turned by `rotation`. */
TOV_API int32_t KSEG_PostProcess(SegEngine* engine, const uint8_t* mask, const __tag_rect* crop,
                                 int32_t rotation, uint8_t* output, int32_t height, int32_t width);

/* The network's scores: a plane of floats for each class. Both names do the same. */
TOV_API int32_t KSEG_DoSegment_RawOut(SegEngine* engine, const uint8_t* input, float* scores);
TOV_API int32_t KSEG_DoSegment_Floatout(SegEngine* engine, const uint8_t* input, float* scores);

/* How much each pixel belongs to a person, 0 to 255. Both names do the same. */
TOV_API int32_t KSEG_DoSegment_SoftMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* mask);
TOV_API int32_t KSEG_DoSegment(SegEngine* engine, const uint8_t* input, uint8_t* mask);

/* The number of the best class for each pixel. */
TOV_API int32_t KSEG_DoSegment_HardMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* classes);

/* A mask for each person, up to 10 one after the other, and their number. */
TOV_API int32_t KSEG_DoInstSeg_SoftMaskOut(SegEngine* engine, const uint8_t* input, uint8_t* masks,
                                           int32_t* count);

/* Hints for models that take them: where faces are in the input; a cut between two frames of a video. */
TOV_API int32_t KSEG_Input_SetFace(SegEngine* engine, const _tag_SEG_FACE_PARAM* faces);
TOV_API int32_t KSEG_Input_ResetPreFrame(SegEngine* engine);

/*
 * Joins masks of hands to the mask of a body. Hand i covers rects[i] of the body's mask. A hand's pixel above
 * `handThreshold` (negative: 220) is sure; loose parts below `minArea` pixels (negative: a fifth of the first
 * hand's rectangle) vanish.
 */
TOV_API int32_t KSEG_Output_MergeHand2Body(SegEngine* engine, const uint8_t* const* hands,
                                           const __tag_rect* rects, int32_t handCount, uint8_t* body,
                                           int32_t height, int32_t width, float minArea,
                                           int32_t handThreshold);

/* Keeps of a TOV_GRAY8 mask what reaches `threshold` and is connected to the middle of a face. */
TOV_API int32_t KSEG_Output_Remove_Noportrait_Area(SegEngine* engine, __tag_PXFR_OFFSCREEN* mask,
                                                   const _tag_SEG_FACE_PARAM* faces, int32_t threshold);

/* Always 3, 3 and 0: kept for hosts that call them. */
TOV_API int32_t KSEG_ROIMatting(void);
TOV_API int32_t KSEG_Input_SetDepth(void);
TOV_API int32_t KSEG_SetThreadNum(void);

TOV_C_END

#endif
