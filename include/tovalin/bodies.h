/*
 * Finds people in a camera frame: a rectangle around each body, with how sure it is.
 *
 *     Tovalin_HBD_InitEngine(memory, &detector);
 *     Tovalin_HBD_SetOrt(detector, 3);                      // how the frame is turned
 *     Tovalin_HBD_Detection(memory, detector, &frame, 0, &result);
 *     Tovalin_HBD_UinitEngine(memory, &detector);
 *
 * A detector belongs to one thread at a time, and to the memory handle that it was made with. Functions
 * return TOV_OK or one of the codes in types.h; the system's log says why a call was refused.
 */
#ifndef TOVALIN_BODIES_H
#define TOVALIN_BODIES_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

typedef struct TovBodyDetector TovBodyDetector;

enum { HBD_MAX_BODIES = 100 };

typedef struct HbdResult {
    __tag_rect rects[HBD_MAX_BODIES]; /* pixels of the frame; may reach beyond its edges */
    int32_t count;
    float confidences[HBD_MAX_BODIES]; /* 0 to 1, the surest body first */
} HbdResult;

TOV_API int32_t Tovalin_HBD_InitEngine(PlatMemHandle memory, TovBodyDetector** engine);
/* Frees the detector and sets the pointer to null. */
TOV_API int32_t Tovalin_HBD_UinitEngine(PlatMemHandle memory, TovBodyDetector** engine);

/* Where people's heads point in the frames to come: 3 up, 4 to the left, 5 to the right, 6 down. Others count
 * as 3, which is also the start. */
TOV_API int32_t Tovalin_HBD_SetOrt(TovBodyDetector* engine, uint8_t orientation);

enum {
    HBD_FIND = 0,  /* in the whole frame, without regard to frames before */
    HBD_VIDEO = 1, /* finds somebody, then follows */
    HBD_FOLLOW = 2 /* only looks around the last place */
};

/* `frame` is TOV_BGR888, TOV_RGB888, TOV_BGRA8888, TOV_RGBA8888, TOV_I420, TOV_YV12, TOV_NV12 or TOV_NV21.
 * With HBD_VIDEO and HBD_FOLLOW, nobody is reported until more than five of the last eight frames showed
 * somebody, and the body that is followed comes first. */
TOV_API int32_t Tovalin_HBD_Detection(PlatMemHandle memory, TovBodyDetector* engine,
                                      const __tag_PXFR_OFFSCREEN* frame, int32_t mode, HbdResult* result);

TOV_C_END

#endif
