/*
 * What segmentation is made of: scores to masks, clean-up of masks, small image buffers. Most hosts never
 * need it; tovalin/segmentation.h does the whole job.
 *
 * Planes have no gaps between rows. Scores are planes of floats, one for each class. Functions return 0
 * unless they say otherwise; 2 is an argument that can't be used, 4 no memory.
 */
#ifndef TOVALIN_SEGMENTATION_TOOLS_H
#define TOVALIN_SEGMENTATION_TOOLS_H

#include <stddef.h>

#include "tovalin/segmentation.h"

TOV_C_BEGIN

/* ---- scores ---- */

/* Probabilities in place of scores. The last argument is ignored. */
TOV_API int32_t adpseg_softmax_floatout(PlatMemHandle memory, float* scores, int32_t width, int32_t height,
                                        int32_t channels, int32_t flag);
/* The number of the best class; the first one among equals. */
TOV_API int32_t argmax(const float* scores, uint8_t* output, int32_t width, int32_t height, int32_t channels);
/* 255, or 127, where the second class is at least as likely as the first. */
TOV_API int32_t PreMaskAdjust(const float* scores, int32_t width, int32_t height, uint8_t* output);
TOV_API int32_t PreMaskAdjust_old(const float* scores, int32_t width, int32_t height, uint8_t* output);
/* The probability of class 1 (`channel` 1) or 0 of two, into plane 0 of the scores and, stretched to 0..255,
 * into `output`. */
TOV_API int32_t SegClf2Mask(float* scores, int32_t width, int32_t height, uint8_t* output, int32_t channel);

/* ---- masks ---- */

/* 255 in a square around each face, 0 elsewhere. */
TOV_API int32_t adpseg_attention(const __tag_rect* faces, int32_t width, int32_t height, int32_t count,
                                 uint8_t* mask);
/* The median of k x k pixels; k is made odd. Pixels without a whole window around them keep their value. */
TOV_API int32_t media_filer(const uint8_t* source, uint8_t* destination, int32_t height, int32_t width,
                            int32_t k);

/*
 * Clear small areas that touch neither the upper, left nor right edge. `count` receives the number of areas
 * and two. The first looks at values from 11 on and clears what is below 2 % of the image; the others look at
 * all that isn't 0 and clear areas below `minArea`, the last of them only where they are below 210.
 */
TOV_API int32_t remove_isolated_area(PlatMemHandle memory, uint8_t* mask, int32_t height, int32_t width,
                                     int32_t* count);
TOV_API int32_t remove_isolated_area_TH(PlatMemHandle memory, uint8_t* mask, int32_t height, int32_t width,
                                        float minArea, int32_t* count);
TOV_API int32_t remove_isolated_area_for_handmerge(PlatMemHandle memory, uint8_t* mask, int32_t height,
                                                   int32_t width, float minArea, int32_t* count);

/* See KSEG_Output_MergeHand2Body. With the second one, loose parts vanish whole, and a sure hand replaces the
 * body's value even when that is larger. */
TOV_API int32_t Merge_Hands2bodyv2(PlatMemHandle memory, const uint8_t* const* hands, const __tag_rect* rects,
                                   int32_t handCount, uint8_t* body, int32_t height, int32_t width,
                                   int32_t handThreshold, float minArea);
TOV_API int32_t Merge_Hands2body_Tovnet(PlatMemHandle memory, const uint8_t* const* hands,
                                        const __tag_rect* rects, int32_t handCount, uint8_t* body,
                                        int32_t height, int32_t width, int32_t handThreshold, float minArea);
/* See KSEG_Output_Remove_Noportrait_Area. */
TOV_API int32_t Remove_Noportrait_Area(PlatMemHandle memory, __tag_PXFR_OFFSCREEN* mask,
                                       const _tag_SEG_FACE_PARAM* faces, int32_t threshold);

/* 255 above `high`, 127 above `low`, else 0, after as many 3 x 3 erosions of the first and dilations of the
 * second. */
TOV_API int32_t get_trimap_from_softmask(const uint8_t* soft, uint8_t* trimap, int32_t height, int32_t width,
                                         int32_t high, int32_t low, int32_t erosions, int32_t dilations);
/* The smallest rectangle around values from 31 on, its right column and lowest row included. 1 when there is
 * one, else 0. */
TOV_API int32_t get_roi_from_trimap(const uint8_t* trimap, int32_t height, int32_t width, __tag_rect* roi);

/* ---- images ---- */

/*
 * Frames to TOV_BGR888 images of any size. `crop` may be null; it is widened or cut to even places inside the
 * image. `angle` turns clockwise by 0, 90, 180 or 270 degrees. The "area" forms take the mean of what a pixel
 * covers, the others interpolate.
 */
TOV_API int32_t NV212RGB_Resize_Rotate_sgl(PlatMemHandle memory, int32_t angle,
                                           const __tag_PXFR_OFFSCREEN* source,
                                           const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* crop);
TOV_API int32_t NV122RGB_Resize_Rotate_sgl(PlatMemHandle memory, int32_t angle,
                                           const __tag_PXFR_OFFSCREEN* source,
                                           const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* crop);
TOV_API int32_t NV212RGB_Resize_area_Rotate_sgl(PlatMemHandle memory, int32_t angle,
                                                const __tag_PXFR_OFFSCREEN* source,
                                                const __tag_PXFR_OFFSCREEN* destination,
                                                const __tag_rect* crop);
TOV_API int32_t NV122RGB_Resize_area_Rotate_sgl(PlatMemHandle memory, int32_t angle,
                                                const __tag_PXFR_OFFSCREEN* source,
                                                const __tag_PXFR_OFFSCREEN* destination,
                                                const __tag_rect* crop);
TOV_API int32_t NV212RGB_Resize_sgl(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                    const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* crop);
TOV_API int32_t RGB2RGB_Resize(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                               const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* crop);
TOV_API int32_t RGB2RGB_Resize_area(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                    const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* crop);
/* Between TOV_GRAY8 images. */
TOV_API int32_t GRAY2GRAY_Resize(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                 const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* crop);

/* Turns pixels of 1 to 4 bytes. `width` and `height` are the source's. 2 for other angles. */
TOV_API int32_t RGB_rotate(int32_t angle, const uint8_t* source, uint8_t* destination, int32_t pixelBytes,
                           int32_t width, int32_t height);

/*
 * The mean of what each pixel covers, for images of 1 or 3 channels: whole-number ratios exactly, others by
 * the covered parts. Where a side grows, it interpolates between the pixels that a cell touches.
 */
TOV_API int32_t resize_area(const uint8_t* source, int32_t sourcePitch, int32_t sourceWidth,
                            int32_t sourceHeight, uint8_t* destination, int32_t destinationPitch,
                            int32_t width, int32_t height, int32_t channels);

/* The same between buffers; the rectangle's right column and lowest row belong to it. */
TOV_API int32_t Gray_Resize_bilinear_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                                            int32_t sourceHeight, uint8_t* destination, int32_t width,
                                            int32_t height);
TOV_API int32_t Gray_Crop_Resize_bilinear_buffer(PlatMemHandle memory, const uint8_t* source,
                                                 int32_t sourceWidth, int32_t sourceHeight,
                                                 uint8_t* destination, int32_t width, int32_t height,
                                                 const __tag_rect* rect);
TOV_API int32_t RGB2RGB_Resize_area_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                                           int32_t sourceHeight, uint8_t* destination, int32_t width,
                                           int32_t height);
TOV_API int32_t RGB2RGB_Crop_Resize_area_buffer(PlatMemHandle memory, const uint8_t* source,
                                                int32_t sourceWidth, int32_t sourceHeight,
                                                uint8_t* destination, int32_t width, int32_t height,
                                                const __tag_rect* rect);
TOV_API int32_t RGB2RGB_Resize_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                                      int32_t sourceHeight, uint8_t* destination, int32_t width,
                                      int32_t height);

/*
 * ---- a growing array of elements of one size, on the process heap ----
 *
 * An iterator is an element's address and good until the array changes. -1 reports an iterator or index that
 * isn't in use.
 */
typedef struct _cvector {
    void* data;
    size_t length;
    size_t capacity;
    size_t elementSize;
} _cvector;

TOV_API _cvector* cvector_create(size_t elementSize);
TOV_API void cvector_destroy(_cvector* vector);
TOV_API size_t cvector_length(const _cvector* vector);
/* 1 without memory. */
TOV_API int32_t cvector_pushback(_cvector* vector, const void* element);
/* 2 for an empty array, or when it couldn't give memory back. */
TOV_API int32_t cvector_popback(_cvector* vector, void* element);
/* In front of the iterator's element; 3 without memory. */
TOV_API int32_t cvector_insert(_cvector* vector, void* iterator, const void* element);
/* Beyond the end, the array grows up to the index; elements in between are whatever memory held. */
TOV_API int32_t cvector_insert_at(_cvector* vector, size_t index, const void* element);
/* 4 when the array couldn't give memory back. */
TOV_API int32_t cvector_rm(_cvector* vector, void* iterator);
TOV_API int32_t cvector_rm_at(_cvector* vector, size_t index);
TOV_API void* cvector_begin(const _cvector* vector);
TOV_API void* cvector_end(const _cvector* vector);
TOV_API void* cvector_next(const _cvector* vector, void* iterator);
TOV_API int32_t cvector_val(const _cvector* vector, const void* iterator, void* element);
TOV_API int32_t cvector_iter_val(const _cvector* vector, const void* iterator, void* element);
TOV_API int64_t cvector_iter_at(const _cvector* vector, const void* iterator);
/* 1, and a line in the log, for an index that isn't in use. */
TOV_API int32_t cvector_val_at(const _cvector* vector, size_t index, void* element);
TOV_API int32_t cvector_val_change(_cvector* vector, size_t index, const void* element);
/* Log the sizes, and the elements as 32-bit numbers. */
TOV_API void cv_info(const _cvector* vector);
TOV_API void cv_print(const _cvector* vector);

/* Notes in a table of 32-bit labels, where each entry is a label of the same area that isn't larger, that the
 * labels a > b belong together. */
TOV_API void merge_list(_cvector* table, int32_t a, int32_t b);
TOV_API void swap(int32_t* a, int32_t* b);

TOV_C_END

#endif
