/*
 * The toolkit below the HDR engine. Most hosts need none of it: hdr.h fuses two frames, hdr_frames.h more.
 *
 * `memory` is a handle of memory.h; what a function hands out goes back on the same one. Functions return
 * TOV_OK, or one of the codes in types.h. An image belongs to one thread at a time.
 */
#ifndef TOVALIN_HDR_TOOLS_H
#define TOVALIN_HDR_TOOLS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- images with pixels of their own ----
 * All planes lie in one block that begins at plane 0, with pitches that are multiples of 4. Half sides are
 * rounded down. Besides the formats of types.h these functions take 0x301 to 0x304 and 0x401 to 0x404 (3 or 4
 * bytes a pixel), 0x501 to 0x508, 0x601 to 0x608, 0xC00 to 0xDFF (2 bytes) and 0xE00 to 0xEFF (6 bytes).
 * A null rectangle is the whole image. */

typedef __tag_PXFR_OFFSCREEN KmeImageAOD;

/* `*image` is null after a failure. The pixels aren't set. */
TOV_API int32_t KME_CreateImage_AOD(KmeImageAOD** image, int32_t width, int32_t height, uint32_t format,
                                    PlatMemHandle memory);
/* Gives a record of the caller's its pixels; KME_FreeImageData_AOD takes them back. */
TOV_API int32_t KME_CreateImage_AOD1(__tag_PXFR_OFFSCREEN* image, int32_t width, int32_t height,
                                     uint32_t format, PlatMemHandle memory);
/* Describes the caller's pixels. Writes as many planes and pitches as the format has, and checks nothing. */
TOV_API int32_t KME_SetImage_AOD(__tag_PXFR_OFFSCREEN* image, int32_t width, int32_t height, uint32_t format,
                                 uint8_t* const* planes, const int32_t* pitches);
TOV_API void KME_FreeImage_AOD(KmeImageAOD** image, PlatMemHandle memory);
TOV_API void KME_FreeImageData_AOD(__tag_PXFR_OFFSCREEN* image, PlatMemHandle memory);

TOV_API int32_t KME_CloneImage_AOD(KmeImageAOD** clone, const __tag_PXFR_OFFSCREEN* source,
                                   PlatMemHandle memory);
TOV_API int32_t KME_CloneImageROI_AOD(KmeImageAOD** clone, const __tag_PXFR_OFFSCREEN* source,
                                      const __tag_rect* part, PlatMemHandle memory);
TOV_API int32_t KME_CopyImage_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_PXFR_OFFSCREEN* source);
/* Between parts of equal size in images of one format. Corners should lie on whole chroma samples. 0xCxx and
 * 0xExx are refused with TOV_UNSUPPORTED. */
TOV_API int32_t KME_CopyImageROI_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_rect* to,
                                     const __tag_PXFR_OFFSCREEN* source, const __tag_rect* from);
/* The same from and to any corner: chroma goes to the samples that begin inside the part. */
TOV_API int32_t KME_CopyImageROIOddRect_AOD(__tag_PXFR_OFFSCREEN* destination, const __tag_rect* to,
                                            const __tag_PXFR_OFFSCREEN* source, const __tag_rect* from);
/* Keeps only the part, in the same block. */
TOV_API int32_t KME_CropImage_AOD(KmeImageAOD* image, const __tag_rect* part);
/* 1 when both have the same sides and format. Pixels aren't compared. */
TOV_API int32_t KME_IsImageEqual_AOD(const __tag_PXFR_OFFSCREEN* a, const __tag_PXFR_OFFSCREEN* b);

TOV_C_END

#endif
