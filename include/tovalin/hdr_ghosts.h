/*
 * Masks of what moved between two frames, and how their edges are found. The HDR engine uses these tools
 * itself; hosts need them for stages of their own. KME_Deghost_HardMask in hdr_steps.h does the whole work
 * for a run.
 *
 * Masks are 0 or 255, in rows without gaps unless there is a pitch. Functions return TOV_OK, or one of the
 * codes in types.h.
 */
#ifndef TOVALIN_HDR_GHOSTS_H
#define TOVALIN_HDR_GHOSTS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* Takes back what belongs to normal regions: where one of them shares more than a third of a ghost, the ghost
 * goes from the rectangle around the region. */
TOV_API int32_t RefineGhostSetAsNormal(PlatMemHandle, const uint8_t* normal, uint8_t* ghosts, int32_t width,
                                       int32_t height);

TOV_C_END

#endif
