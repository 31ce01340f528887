/*
 * People's skin in a run over many frames (tovalin/hdr_frames.h), whose reduced frames have to be there.
 *
 * Functions return 0, or 4 without memory or those frames.
 */
#ifndef TOVALIN_HDR_SKIN_H
#define TOVALIN_HDR_SKIN_H

#include "tovalin/hdr_frames.h"

TOV_C_BEGIN

/* Makes the context's skin mask from the faces of the reference frame. Without a face there is none. */
TOV_API int32_t KME_GetSkinMaskRearCamera(PlatMemHandle memory, KmeExpContext* context);
/* The same from skin that the reference and the darkest frame share, with the first face's body and shadows.
 */
TOV_API int32_t KME_FusionWithSkinMask(PlatMemHandle memory, KmeExpContext* context);
/* Its main part: `image` and `second` are TOV_NV21, `mask` is TOV_GRAY8, all of one size. Without a face the
 * mask stays as it is. `unused` isn't read. */
TOV_API int32_t GetFaceSkinMask(KmeExpContext* context, PlatMemHandle memory, void* unused,
                                const __tag_PXFR_OFFSCREEN* image, const __tag_PXFR_OFFSCREEN* second,
                                const __tag_PXFR_OFFSCREEN* mask, int32_t* faceCount);
/* Takes blocks of skin from the reference frame, as far as it isn't too bright. Changes what
 * KME_Deghost_HardMask has decided, and before that nothing. */
TOV_API int32_t KME_FusionHardMaskWithSkinMask(PlatMemHandle memory, KmeExpContext* context);

TOV_C_END

#endif
