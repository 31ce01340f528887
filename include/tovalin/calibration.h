/*
 * Calibration data of camera modules: the 2048-byte container that it is stored in, the decoders that turn it
 * into two cameras with a rotation and a translation between them, and the encoders for the layouts in which
 * module makers deliver it. refocus.h takes a calibration as it is delivered, so most hosts need none of
 * this.
 *
 * Any content is safe to decode. Functions return 0, or 2 for input that can't be calibration data, 4 without
 * memory, 9 when segments don't fit, 32768 for a segment that doesn't exist and 32769 for one larger than the
 * caller's buffer. A calibration with a focal length up to 10 pixels, or with a value that isn't finite, is
 * reported as 2 but still written out. The system's log says why a call was refused.
 *
 * Numbers marked "packed" hold 100 x size + tangential coefficient.
 */
#ifndef TOVALIN_CALIBRATION_H
#define TOVALIN_CALIBRATION_H

#include <stdint.h>

#include "tovalin/export.h"
#include "tovalin/toolkit/smallmat.h"

TOV_C_BEGIN

/*
 * 32 values, as containers store them. Camera 1: fx, fy, cx, cy, skew, k1, k2, k3, packed width, packed
 * height (0..9); camera 2 (10..19); the rotation between them as a vector (20..22) and as three angles in
 * degrees (23..25); translation (26..28); 0. Rotation and translation lead from a point's place before camera
 * 1 to its place before camera 2: with the auxiliary camera on the right, the translation is about (-b, 0,
 * 0). Its length doesn't matter, its sign does. When the last two add up to 0.1 or more, they tell the kind
 * of the pair: both cameras see the same (30 > 31), or one is wide and one a tele camera.
 */
typedef struct CalibRecord32 {
    double v[32];
} CalibRecord32;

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
/* Segment 0, or any other, as it is stored, and zeros behind it up to `capacity`. 64 doubles for the first.
 */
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

/*
 * ---- layouts of other consumers ----
 *
 * Arrangements of the same values, not tested for plausibility. `count` (or null) receives the number of
 * floats. _ZQ takes the segment itself, of at least 316 bytes, in place of the container around it.
 */

/* 38 and 59 floats for the camera stacks of a chip maker. */
TOV_API int32_t TOV_GEOMKIT_DecodeForMTK(const void* container, int32_t size, float* out);
TOV_API int32_t TOV_GEOMKIT_DecodeForMTK59(const void* container, int32_t size, float* out);

/*
 * A segment that names its version. By mode: 0 all 82 doubles, 1 the 38 doubles of the depth camera's pair,
 * 2 a CalibRecord32, 3 and 4 these two as _tagCALIBRATIONDATA. Other modes and versions give 2.
 */
TOV_API int32_t TOV_GEOMKIT_Decode_V3(const void* container, int32_t unused, uint32_t mode, void* out);

/* 55 floats of a module with a time-of-flight camera. */
TOV_API int32_t TOV_GEOMKIT_Decode_RGBD_TOF(const void* container, int32_t size, float* out, uint32_t* count);
TOV_API int32_t TOV_GEOMKIT_Decode_RGBD_TOF_ZQ(const void* segment, int32_t size, float* out,
                                               uint32_t* count);

/* 38 floats: as a CalibRecord32 without its last value, then the odd-order coefficients of both cameras. */
TOV_API int32_t TOV_GEOMKIT_DecodeF_RGBD_V2(const void* container, int32_t size, float* out, uint32_t* count);
TOV_API int32_t TOV_GEOMKIT_DecodeF_RGBD_V2_ZQ(const void* segment, int32_t size, float* out,
                                               uint32_t* count);

/* The same data; values that the segment doesn't have are 0. */
TOV_API int32_t TOV_GEOMKIT_DecodeF_RGBD_V2_F30(const void* container, int32_t size,
                                                _tagCALIBRATIONDATA* out);
TOV_API int32_t TOV_GEOMKIT_DecodeF_RGBD_V2_F30_ZQ(const void* segment, int32_t size,
                                                   _tagCALIBRATIONDATA* out);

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
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar_1675(const void* input, int32_t size, void* out,
                                                  int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar_2450(const void* input, int32_t size, void* out,
                                                  int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar_3102(const void* input, int32_t size, void* out,
                                                  int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar_3690(const void* input, int32_t size, void* out,
                                                  int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar_3946(const void* input, int32_t size, void* out,
                                                  int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Pelar_4257(const void* input, int32_t size, void* out,
                                                  int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Vardane(const void* input, int32_t size, void* out, int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_Tovalin(const void* input, int32_t size, void* out, int32_t outSize);
/* The 3690-byte layout with all its values; `layout` is 4. Another size gives 1. */
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_64(uint32_t layout, const void* input, int32_t size, void* out,
                                          int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_64_Pelar(const void* input, int32_t size, void* out, int32_t outSize);
TOV_API int32_t TOV_GEOMKIT_Encode4OEM_64_Pelar_3690(const void* input, int32_t size, void* out,
                                                     int32_t outSize);

/*
 * ---- the container itself ----
 *
 * Up to 200 segments with a type each: 0xFFB1 and 0xFFB2 a pair that sees the same, 0xFFC1 and 0xFFC2 wide
 * and tele, 0xFFC3 any pair, 0xFFD1 a maker's own values, 0xFFE1 others.
 */

/*
 * A stereo calibration of one's own becomes a container for TOV_ZVKP_SetCaliData:
 *
 *     CalibRecord32 r = {0};    (cameras, rotation vector and translation as described above)
 *     r.v[30] = 1;              (both see about the same)
 *     TovCalibDataCompose(0xFFB1, &r, sizeof r, container);
 *
 * `out` has 2048 bytes.
 */
TOV_API int32_t TovCalibDataComposeN(const uint32_t* types, const void* const* payloads, const int32_t* sizes,
                                     uint32_t count, void* out);
TOV_API int32_t TovCalibDataCompose(uint32_t type, const void* payload, int32_t size, void* out);
TOV_API int32_t TovCalibDataCompose2(uint32_t type1, const void* payload1, int32_t size1, uint32_t type2,
                                     const void* payload2, int32_t size2, void* out);

typedef struct CalibDecomposer CalibDecomposer;
typedef struct CalibSegmentInfo {
    uint32_t type;
    uint32_t size; /* bytes */
} CalibSegmentInfo;

/* Checks a container and keeps a copy of it; Uninit frees that. Without success *out is null. */
TOV_API int32_t TovCalibDataDecomposerInit(const void* container, CalibDecomposer** out);
TOV_API void TovCalibDataDecomposerUninit(CalibDecomposer* decomposer);
/* 1 when the doubles inside are big-endian. */
TOV_API int32_t TovCalibDataDecomposerGetEndianess(const CalibDecomposer* decomposer, uint64_t* out);
TOV_API int32_t TovCalibDataDecomposerGetDataSegmentCnt(const CalibDecomposer* decomposer, uint32_t* out);
/* Both of these answer 2 for a segment that doesn't exist. */
TOV_API int32_t TovCalibDataDecomposerGetDataSegmentInfo(const CalibDecomposer* decomposer, int32_t index,
                                                         CalibSegmentInfo* out);
/* As much as fits. After 256 bytes one more double becomes 0, if it fits as well. */
TOV_API int32_t TovCalibDataDecomposerGetDataSegmentData(const CalibDecomposer* decomposer, int32_t index,
                                                         void* out, int32_t outSize);

/* Older containers have no checksums: one segment from the start, 512 bytes of it, or two of 256 bytes. */
TOV_API int32_t TovCalibDataDecompose32D(const void* container, void* out, int32_t outSize);
TOV_API int32_t TovCalibDataDecompose64D(const void* container, void* out, int32_t outSize);
TOV_API int32_t TovCalibDataDecompose32D_Tricam(const void* container, void* first, void* second,
                                                int32_t outSize);

/* Containers are stored backwards; this turns one round in place, either way. */
TOV_API void TovEncryptCalibData(void* container);
/* The sum of all bytes. */
TOV_API uint16_t TovCalibGetCheckSum16(const void* data, uint32_t size);
/* 0 on every device so far. */
TOV_API int32_t TovCalibUtils_IsDeviceBigEndian(void);
TOV_API int32_t TovIsDeviceBigEndian(void);
TOV_API void TovCalibUtils_ReverseDoubleEndianess(void* data, uint32_t count);
/* Exchanges two numbers, such as the sides of a turned image. */
TOV_API void swapData(int32_t* a, int32_t* b);

/* A CalibRecord32 with its packed numbers taken apart; [0] is camera 1. */
typedef struct CalibInterpRecord {
    double fx[2], fy[2];
    int32_t width[2], height[2];
    double kind; /* the record's value 30 of a wide and tele pair, else 31 */
    double rotation[3], translation[3];
    double radial[2][3], tangential[2][2];
    double cx[2], cy[2];
} CalibInterpRecord;

/* `type` and `size` are the segment's: the 256 bytes of a CalibRecord32, or 512 that begin with one. */
TOV_API int32_t TovCalibDataInterpretWT(uint32_t type, const CalibRecord32* record, int32_t size,
                                        uint64_t bigEndian, CalibInterpRecord* out);
TOV_API int32_t TovCalibDataInterpretSameFOV(uint32_t type, const CalibRecord32* record, int32_t size,
                                             uint64_t bigEndian, CalibInterpRecord* out);

TOV_C_END

#endif
