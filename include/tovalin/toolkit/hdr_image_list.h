/*
 * A list of image copies with a cursor, for hosts that collect frames before they fuse them; the HDR engine
 * itself doesn't need it.
 *
 *     KmeImageLinkAOD list = {0};
 *     KME_InsertImageToLink_AOD(&list, &frame, NULL, exposure, 0, memory);
 *     SetCurrentImageToFirstOne_AOD(&list);
 *     while (GetCurrentImage_AOD(&list, &image, &side, tags)) use(image);
 *     KME_FreeImageLink_AOD(&list, memory);
 *
 * The list owns all that it hands out. `memory` is the same handle in every call.
 */
#ifndef TOVALIN_HDR_IMAGE_LIST_H
#define TOVALIN_HDR_IMAGE_LIST_H

#include "tovalin/toolkit/hdr_tools.h"

TOV_C_BEGIN

typedef struct KmeImageNodeAOD {
    KmeImageAOD* image;
    uint8_t* side; /* a byte for each pixel of the image it was copied from, or null */
    uint32_t tag0, tag1;
    struct KmeImageNodeAOD *next, *previous;
} KmeImageNodeAOD;

typedef struct KmeImageLinkAOD {
    uint32_t count;
    KmeImageNodeAOD *first, *current, *last;
} KmeImageLinkAOD;

/* Appends a copy of the image, or of the part of it inside `rect`, with a copy of `side`, which may be null.
 * Return TOV_OK or one of the codes in types.h, and then leave the list as it was. The first part inserted
 * becomes the current image; a whole image doesn't. */
TOV_API int32_t KME_InsertImageToLink_AOD(KmeImageLinkAOD* list, const __tag_PXFR_OFFSCREEN* image,
                                          const uint8_t* side, uint32_t tag0, uint32_t tag1,
                                          PlatMemHandle memory);
TOV_API int32_t KME_InsertImageToLinkROI_AOD(KmeImageLinkAOD* list, const __tag_PXFR_OFFSCREEN* image,
                                             const uint8_t* side, const __tag_rect* rect, uint32_t tag0,
                                             uint32_t tag1, PlatMemHandle memory);

TOV_API void SetCurrentImageToFirstOne_AOD(KmeImageLinkAOD* list);
TOV_API void SetCurrentImageToLastOne_AOD(KmeImageLinkAOD* list);
/* Hand out the current image and go on to the next one, or to the one before. 0 when there is none. */
TOV_API int32_t GetCurrentImage_AOD(KmeImageLinkAOD* list, KmeImageAOD** image, uint8_t** side,
                                    uint32_t tags[2]);
TOV_API int32_t GetCurrentImageINV_AOD(KmeImageLinkAOD* list, KmeImageAOD** image, uint8_t** side,
                                       uint32_t tags[2]);

/* Return 0. Without the first image the next one is current. */
TOV_API int32_t RemoveFirstImage_AOD(KmeImageLinkAOD* list, PlatMemHandle memory);
TOV_API int32_t RemoveLastImage_AOD(KmeImageLinkAOD* list, PlatMemHandle memory);
TOV_API void KME_FreeImageLink_AOD(KmeImageLinkAOD* list, PlatMemHandle memory);

TOV_C_END

#endif
