/*
 * Calibration data of camera modules: the 2048-byte container that it is stored in, the decoders that turn it
 * into two cameras with a rotation and a translation between them, and the encoders for the layouts in which
 * module makers deliver it.
 *
 * Any content is safe to decode. Functions return 0, or 2 for input that can't be calibration data, 4 without
 * memory, 9 when segments don't fit, 32768 for a segment that doesn't exist and 32769 for one larger than the
 * caller's buffer. A calibration with a focal length up to 10 pixels is reported as 2 but still written out.
 *
 * Numbers marked "packed" hold 100 x size + tangential coefficient.
 */
#ifndef TOVALIN_CALIBRATION_H
#define TOVALIN_CALIBRATION_H

#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

/*
 * 24 values: rotation vector (0..2), translation (3..5), of camera 1 k1, k2, packed width, packed height, k3
 * (6..10), the same of camera 2 (11..15), fx, fy, cx, cy of camera 1 (16..19) and of camera 2 (20..23).
 */
typedef struct CalibRecordD24 {
    double v[24];
} CalibRecordD24;
typedef struct CalibRecordF24 {
    float v[24];
} CalibRecordF24;

/*
 * 30 values: as above, but each camera's distortion has three more coefficients, of r, r^3 and r^5: camera 1
 * in 6..13, camera 2 in 14..21; then fx, fy, cx, cy of both (22..29).
 */
typedef struct _tagCALIBRATIONDATA {
    float v[30];
} _tagCALIBRATIONDATA;

typedef struct TovGeomkitVersion {
    int64_t numbers[4];
    const char* version;
    const char* buildDate;
    const char* copyright;
} TovGeomkitVersion;

TOV_API const TovGeomkitVersion* TOV_GEOMKIT_GetVersion(void);

/* ---- decoders; `size` is that of the blob in bytes ----
 * _sc exchanges the cameras. WithFlip: 1 turns both by half a turn, other values do nothing. */

/* The first camera pair of a container as it is stored, up to `capacity` (at least 32) doubles. */
TOV_API int32_t TOV_GEOMKIT_Decode(const void* container, int32_t size, double* out, uint32_t capacity);
TOV_API int32_t TOV_GEOMKIT_Decode_sc(const void* container, int32_t size, double* out, uint32_t capacity);
/* Segment 0, or any other, as it is stored. 64 doubles for the first. */
TOV_API int32_t TOV_GEOMKIT_Decode_RGBD(const void* container, double* out);
TOV_API int32_t TOV_GEOMKIT_Decode_EX(const void* container, int32_t unused, double* out, uint32_t capacity,
                                      uint32_t index);

TOV_API int32_t TOV_GEOMKIT_DecodeD(const void* container, int32_t size, CalibRecordD24* out);
TOV_API int32_t TOV_GEOMKIT_DecodeD_sc(const void* container, int32_t size, CalibRecordD24* out);
TOV_API int32_t TOV_GEOMKIT_DecodeDWithFlip(const void* container, int32_t size, int32_t flip,
                                            CalibRecordD24* out);
TOV_API int32_t TOV_GEOMKIT_DecodeD_scWithFlip(const void* container, int32_t size, int32_t flip,
                                               CalibRecordD24* out);

/* A container, or one of the raw layouts of 200, 388, 512 and 4112 bytes. */
TOV_API int32_t TOV_GEOMKIT_DecodeF(const void* blob, int32_t size, CalibRecordF24* out);
TOV_API int32_t TOV_GEOMKIT_DecodeF_sc(const void* blob, int32_t size, CalibRecordF24* out);

/* Modules with a depth camera. Values that the segment doesn't have are 0. */
TOV_API int32_t TOV_GEOMKIT_DecodeF_RGBD(const void* container, _tagCALIBRATIONDATA* out);
TOV_API int32_t TOV_GEOMKIT_DecodeD_RGBD(const void* container, CalibRecordD24* out);

/* Ten values of each camera from a record that TOV_GEOMKIT_Decode_RGBD gave. */
TOV_API int32_t TOV_GEOMKIT_GetDistortionTable(const double* record, double* first, double* second);

/* ---- encoders: a maker's layout becomes a container; `outSize` is 2048 ---- */

/* 512 bytes; the flag says which of the two cameras is the main one. */
TOV_API int32_t TOV_GEOMKIT_Encode4QZ(const void* input, int32_t size, int32_t mainFirst, void* out,
                                      int32_t outSize);
/* 528 bytes. */
TOV_API int32_t TOV_GEOMKIT_Encode4Norvik(const void* input, int32_t size, void* out, int32_t outSize);
/* Layouts 0 to 6. */
TOV_API int32_t TOV_GEOMKIT_Encode4OEM(uint32_t layout, const void* input, int32_t size, void* out,
                                       int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Quarro(const void* input, int32_t size, void* out, int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Tesk(const void* input, int32_t size, void* out, int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar(const void* input, int32_t size, void* out, int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Vardane(const void* input, int32_t size, void* out, int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Tovalin(const void* input, int32_t size, void* out, int32_t outSize);
/* The 3690-byte layout with all its values; `layout` is 4. Another size gives 1. */
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_64(uint32_t layout, const void* input, int32_t size, void* out,
                                          int32_t outSize);

TOV_C_END

#endif
