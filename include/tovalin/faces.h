/*
 * The face detector: where faces are in one picture, and which way each head points.
 *
 *     KfdFaceHandle* detector;
 *     KFD_InitialFaceEngine(NULL, &detector, KFD_ALL_DIRECTIONS, 16, 5);
 *     __tag_rect rects[5];
 *     int32_t codes[5];
 *     KfdFaceResult faces = {rects, 0, codes};
 *     KFD_StillImageFaceDetection(NULL, detector, &image, &faces, NULL, NULL);
 *     KFD_UninitialFaceEngine(NULL, detector);
 *
 * A detector belongs to one calling thread at a time; several detectors don't disturb each other. Functions
 * that take a memory handle take the same one for one object's whole life. TOV_INVALID comes with a line in
 * the system's log that says why.
 *
 * Below the detector's own functions stands the toolkit that it is made of: aligned memory, growing lists,
 * integral images and trained cascades. Applications don't need it.
 */
#ifndef TOVALIN_FACES_H
#define TOVALIN_FACES_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* Directions in which a detector looks for heads. The first two stay with the direction of the first face. */
enum { KFD_UP_LEFT_RIGHT = 2, KFD_UP = 3, KFD_LEFT = 4, KFD_RIGHT = 5, KFD_DOWN = 6, KFD_ALL_DIRECTIONS = 8 };

enum { KFD_BAD_MODEL = 1 }; /* a cascade couldn't be loaded; otherwise TOV_OK, TOV_INVALID, TOV_NO_MEMORY */

typedef struct KfdFaceEngine KfdFaceEngine;

/* The arrays belong to the caller and have room for the detector's `maxFaceNum` faces. */
typedef struct KfdFaceResult {
    __tag_rect* rects; /* faces with what surrounds them: from ear to ear, a face fills about seven tenths;
                          `right` and `bottom` included, in pixels of the image */
    int32_t count;
    int32_t* codes; /* 1 to 4: the head points up, left, right, down; 5 to 12: tilted from these, 5 and 12
                       from up, 6 and 7 from left, 10 and 11 from right, 8 and 9 from down; 0: not known */
} KfdFaceResult;

/* The faces that a detection holds while it runs. */
typedef struct KfdTrackList {
    int32_t count;
    __tag_rect* rects; /* in pixels of the reduced image, both ends included */
    int32_t* present;  /* 0 free, 1 found in this call, 2 reported */
    int32_t* verified; /* 1: no further look is needed */
    int32_t* views;    /* 16 * direction + model; 16 * direction - 1 for upright faces */
} KfdTrackList;

typedef struct KfdFaceHandle {
    KfdFaceEngine* engine;
    KfdTrackList* tracks;
    KfdFaceResult* result; /* the engine's own */
} KfdFaceHandle;

/* Gets what has been found so far, in pixels of the image, each time that faces are added. */
typedef int32_t (*KfdFaceCallback)(const KfdFaceResult* faces, void* user);

/*
 * `scale`: the image is reduced to at most 20 * scale pixels (at least 40) on its longer side, and the
 * smallest face to be found is about 20 of those. `maxFaceNum` is at least 1. An unknown mode counts as
 * KFD_UP_LEFT_RIGHT. On failure nothing is stored.
 */
TOV_API int32_t KFD_InitialFaceEngine(PlatMemHandle memory, KfdFaceHandle** handle, int32_t directionMode,
                                      int32_t scale, int32_t maxFaceNum);
/* Null is ignored. */
TOV_API int32_t KFD_UninitialFaceEngine(PlatMemHandle memory, KfdFaceHandle* handle);

enum { KFD_BEST_FIRST = 0, KFD_CENTRE_FIRST = 1, KFD_LARGEST_FIRST = 2 };
/* Which faces are kept when there are too many. Other values count as KFD_BEST_FIRST. */
TOV_API int32_t KFD_SetFaceOutPriority(KfdFaceHandle* handle, int32_t priority);

/*
 * Finds faces in an image of format TOV_BGR888, TOV_YUYV, TOV_I420, TOV_I422H, TOV_NV12, TOV_NV21,
 * TOV_LPI422H or TOV_GRAY8. A pitch of 0 means rows without gaps. Odd sides lose their last column or row. An
 * image more than seven times as long as wide is returned from at once, without a change to `result`.
 */
TOV_API int32_t KFD_StillImageFaceDetection(PlatMemHandle memory, KfdFaceHandle* handle,
                                            const __tag_PXFR_OFFSCREEN* image, KfdFaceResult* result,
                                            KfdFaceCallback callback, void* user);

/*
 * Looks again at faces that are known from another image of the scene, say a preview of refWidth x refHeight
 * pixels, and returns those that are found there. Rectangles that fit the face more closely than a detector's
 * do as well. At most (maxFaceNum + 30) / 2 faces are looked at. When one image is upright and the other one
 * lies on its side, both ways of turning are tried.
 */
TOV_API int32_t KFD_FaceDetectionInLocalRegion(PlatMemHandle memory, KfdFaceHandle* handle,
                                               const __tag_PXFR_OFFSCREEN* image, KfdFaceResult* result,
                                               const KfdFaceResult* inputFaces, int32_t refWidth,
                                               int32_t refHeight);

typedef struct KfdVersion {
    int32_t numbers[4]; /* codebase, major, minor, build */
    const char* version;
    const char* buildDate;
    const char* copyright;
} KfdVersion;
TOV_API const KfdVersion* Tovalin_Face_Detection_GetVersion(void);

/* ---- Memory ---- */

/* 32-byte aligned; null above 1 GiB or without memory. */
TOV_API void* fpkf_kfAlloc(int64_t size, PlatMemHandle memory);
/* Frees *pointer and sets it to null. Pointers that don't come from fpkf_kfAlloc by their alignment stay. */
TOV_API void fpkf_kfFree(void** pointer, PlatMemHandle memory);

/* One block that hands out its bytes in order and never takes them back. */
typedef struct KfdMemManager {
    uint8_t* base;
    PlatMemHandle mem;
    int32_t used;
    int32_t capacity;
} KfdMemManager;
TOV_API KfdMemManager* fpkf_kfCreateMemManager(int32_t capacity, PlatMemHandle memory);
/* What no longer fits comes from fpkf_kfAlloc, and the caller frees it. */
TOV_API void* fpkf_kfAllocMem(int32_t size, KfdMemManager* manager);
TOV_API void fpkf_kfDestroyMemManager(KfdMemManager** manager);

#define KFD_DEPTH_U8 8u
#define KFD_DEPTH_S16 0x80000010u
#define KFD_DEPTH_S32 0x80000020u
typedef struct KfdSize {
    int32_t width;
    int32_t height;
} KfdSize;
typedef struct KfdImage {
    int32_t headerSize; /* sizeof(KfdImage), which tells images from matrices */
    int32_t width;
    int32_t height;
    uint32_t depth; /* bits of a channel; the high bit marks signed ones */
    int32_t channels;
    int32_t rowBytes;
    uint8_t* pixels;
} KfdImage;
TOV_API KfdImage* fpkf_kfCreateImage(KfdSize size, uint32_t depth, int32_t channels, KfdMemManager* manager);
/* An image over the caller's pixels. */
TOV_API KfdImage* fpkf_kfCreateImageHeader(KfdSize size, uint32_t depth, int32_t channels, void* data,
                                           KfdMemManager* manager);
/* For images whose manager was full. */
TOV_API void fpkf_kfReleaseImage(KfdImage** image, PlatMemHandle memory);
TOV_API void fpkf_kfReleaseImageHeader(KfdImage** image, PlatMemHandle memory);

/* ---- Lists: sequences of elements of one size, which live in a storage and die with it ---- */

typedef struct KfdMemBlock {
    struct KfdMemBlock* prev;
    struct KfdMemBlock* next;
} KfdMemBlock;
typedef struct KfdMemStorage {
    uint32_t signature;
    KfdMemBlock* firstBlock;
    KfdMemBlock* currentBlock;
    struct KfdMemStorage* parent; /* lends its blocks, or null */
    int32_t blockSize;
    int32_t freeBytes; /* at the end of currentBlock */
} KfdMemStorage;
/* A size of 0 or less stands for 8064 bytes. */
TOV_API KfdMemStorage* fpkf_kfCreateMemStorage(int32_t blockSize, PlatMemHandle memory);
TOV_API KfdMemStorage* fpkf_kfCreateChildMemStorage(KfdMemStorage* parent, PlatMemHandle memory);
/* TOV_INVALID for null. */
TOV_API int32_t fpkf_kfReleaseMemStorage(KfdMemStorage** storage, PlatMemHandle memory);
/* Forgets what is in it; its blocks stay, or go back to the parent. */
TOV_API void fpkf_kfClearMemStorage(KfdMemStorage* storage, PlatMemHandle memory);
TOV_API void fpkf_kfGoNextMemBlock(KfdMemStorage* storage, PlatMemHandle memory);

typedef struct KfdSeqBlock {
    struct KfdSeqBlock* prev; /* a ring */
    struct KfdSeqBlock* next;
    int32_t startIndex;
    int32_t count;
    uint8_t* data;
} KfdSeqBlock;
typedef struct KfdSeq {
    uint32_t flags;
    int32_t headerSize;
    void* links[4]; /* for the owner; not used here */
    int32_t elemCount;
    int32_t elemSize;
    uint8_t* blockEnd;
    uint8_t* writePos;
    int32_t growElems;
    KfdMemStorage* storage;
    KfdSeqBlock* spareBlocks;
    KfdSeqBlock* blockList;
} KfdSeq;
TOV_API KfdSeq* fpkf_kfCreateSeq(uint32_t flags, int32_t headerSize, int32_t elemSize, KfdMemStorage* storage,
                                 PlatMemHandle memory);
/* Appends a copy of the element and returns it, or null without memory. */
TOV_API void* fpkf_kfSeqPush(KfdSeq* seq, const void* element, PlatMemHandle memory);
/* Indices from -elemCount to 2 * elemCount - 1 wrap around; others give null. `block` may be null. */
TOV_API void* fpkf_kfGetSeqElem(const KfdSeq* seq, int32_t index, KfdSeqBlock** block);
TOV_API KfdSeq* fpkf_kfClearSeq(KfdSeq* seq);
/* Makes room for another element; 0 without memory. */
TOV_API int32_t fpkf_kfGrowSeq(KfdSeq* seq, PlatMemHandle memory);

typedef int32_t (*KfdIsEqual)(const void* a, const void* b, void* user);
/*
 * Classes of elements that are equal, directly or through others. `labels` receives a sequence of int32_t,
 * one class for each element in the order of first appearance, in `storage` or, for null, in that of `seq`.
 * With `isSet`, elements whose first int32_t is negative get -1. Returns how many classes there are; 0 also
 * without memory, and then `labels` is null.
 */
TOV_API int32_t fpkf_kfPartitionSeq(PlatMemHandle memory, const KfdSeq* seq, KfdMemStorage* storage,
                                    KfdSeq** labels, KfdIsEqual isEqual, void* user, int32_t isSet);

/* About the square root, rounded down: exact below 256, else up to 2 % too low. Negative values give -1. */
TOV_API int32_t kffastSqrt(int32_t value);

/* ---- Integral images: element (x, y) is the sum of all pixels above and to the left ---- */

typedef struct KfdMat {
    uint32_t type; /* bits 0 to 4: element type and 8 * (channels - 1); bit 9: no gaps; the rest: 0x4242 */
    int32_t step;  /* bytes from row to row, 0 for a single one */
    int32_t* refcount;
    uint8_t* data;
    int32_t rows;
    int32_t cols;
} KfdMat;
/* Describes a KfdImage as a matrix in `header`; a KfdMat is returned as it is. Null for anything else. */
TOV_API KfdMat* fpkf_kfGetMat(const void* array, KfdMat* header, int32_t* status);

/* `sum` and `sqSum` (may be null) have one row and one column more than the 8-bit `src`. Elements are
 * int32_t, those of `sqSum` also int64_t. Other types are left alone. */
TOV_API void fpkf_kfIntegral(const void* src, void* sum, void* sqSum);
/* The same for small images, checking their sizes; no int64_t. */
TOV_API void fpkf_kfIntegral_smallrect(const void* src, void* sum, void* sqSum);

/*
 * Sums modulo 2^16 and sums of squares modulo 2^32: differences of four elements are exact as long as they
 * fit. Steps in bytes. The two functions ending in FD and FT sum halved pixels. `sqSum` may be null.
 */
TOV_API void ikfIntegralImage_8u16u_32s_C1R_Sparse_32shift(const uint8_t* src, int32_t srcStep, uint16_t* sum,
                                                           int32_t sumStep, uint32_t* sqSum,
                                                           int32_t sqSumStep, KfdSize size);
TOV_API void ikfIntegralImage_8u16u_32s_C1R_FD(const uint8_t* src, int32_t srcStep, uint16_t* sum,
                                               int32_t sumStep, uint32_t* sqSum, int32_t sqSumStep,
                                               KfdSize size);
TOV_API void ikfIntegralImage_8u16u_32s_C1R_FT(const uint8_t* src, int32_t srcStep, uint16_t* sum,
                                               int32_t sumStep, uint32_t* sqSum, int32_t sqSumStep,
                                               KfdSize size);
TOV_API void ikfIntegralImage_8u16u_32s_C1R_SPARSE_FT(const uint8_t* src, int32_t srcStep, uint16_t* sum,
                                                      int32_t sumStep, uint32_t* sqSum, int32_t sqSumStep,
                                                      KfdSize size);
/* dst(x, y): mean of the 2^level x 2^level pixels from (x, y) on, out of a 16-bit integral image. */
TOV_API void fpkf_ComputeimgpyramidbasedonIntegral(KfdImage* dst, const KfdImage* sum, int32_t width,
                                                   int32_t height, int32_t level, int32_t x0, int32_t y0);

/* Two maps of lines, upright and lying ones, with their integral images (one row and column larger). */
typedef struct KfdEdgeMaps {
    KfdImage*
        maps[2]; /* upright lines: a third of the image's width, half its height; lying ones: vice versa */
    KfdImage* sums[2];
    const KfdImage* integral; /* of the image, 32-bit */
} KfdEdgeMaps;
/* Makes the first map for modes of 2 and above, else the second. */
TOV_API void fpkf_GetHaarEdgeSumMap(const KfdEdgeMaps* record, int32_t mode);

/* ---- Resampling ---- */

/* A gray image from B, G, R, bilinear, `step` / 65536 source pixels for one. In `mask`, which is half as
 * large and may be null, pixels become 0 whose colour no skin has. */
TOV_API void B8G8R8ToYUV420_Bistretch(uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                                      const uint8_t* src, int32_t srcPitch, int32_t srcWidth,
                                      int32_t srcHeight, KfdImage* mask, int32_t step);
/* Fills `dst` with what lies around (cx, cy) in `src`, bilinear, `scale` source pixels for one. Where the
 * source ends, `dst` stays as it is. */
TOV_API void ZoomFDYUV420Y_bilinear_rect(uint8_t* dst, int32_t dstPitch, const uint8_t* src, int32_t srcPitch,
                                         int32_t srcWidth, int32_t srcHeight, int32_t dstWidth,
                                         int32_t dstHeight, int32_t cx, int32_t cy, double scale);
/* The same with the mean of each pixel's area. For scales of 1 and below, the source's rows are copied from
 * the first on, wherever the centre lies. `workspace` and `buffer` aren't used. */
TOV_API void kfResize_area_rect(void* workspace, const KfdImage* src, KfdImage* dst, void* buffer,
                                int32_t srcWidth, int32_t srcHeight, int32_t dstWidth, int32_t dstHeight,
                                int32_t cx, int32_t cy, double scale);
/* Reduces an 8-bit image by srcWidth / dstWidth, each pixel the mean of its area, out of the integral image.
 * `scratch` holds 2 * (the longer side of dst + 1) elements. Without reduction, `copyRows` rows are copied.
 */
TOV_API void kfResize_area(int32_t* scratch, const KfdImage* src, KfdImage* dst, const KfdImage* srcIntegral,
                           int32_t srcWidth, int32_t copyRows, int32_t dstWidth, int32_t dstHeight);
/* The nearest pixels, `step` / 1024 source pixels for one. */
TOV_API void NNResize_fixZoomLevel(uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                                   const uint8_t* src, int32_t srcPitch, int32_t step);
/* The same from Y, U, Y, V to three planes; the chroma planes have half the pitch and half the rows. */
TOV_API void ZoomFDYUV_YUV422(uint8_t* dstY, uint8_t* dstU, uint8_t* dstV, int32_t srcPitch, int32_t step,
                              int32_t dstPitch, const uint8_t* src, int32_t dstWidth, int32_t dstHeight);

/* ---- Trained cascades, which judge windows of 20 x 20 pixels ---- */

typedef struct KfdHaarCascade KfdHaarCascade;     /* on integral images, at several scales */
typedef struct KfdSparseCascade KfdSparseCascade; /* on means of blocks, for whole images */

/*
 * Loads a table that stays in use as long as the cascade does. `base` is null, or the loaded cascade whose
 * mirror image the table describes. Returns null without memory or for a scaleCount outside 1 to 32. A
 * cascade is freed with the memory manager that it came from.
 */
TOV_API KfdHaarCascade* fpkf_LoadLUTHidCascade(PlatMemHandle memory, const KfdHaarCascade* base,
                                               const void* table, int32_t scaleCount);
TOV_API KfdSparseCascade* fpkf_LoadLUTHidSparseCascade(PlatMemHandle memory, const KfdSparseCascade* base,
                                                       const void* table, int32_t scaleCount);

typedef struct KfdPoint {
    int32_t x;
    int32_t y;
} KfdPoint;
/* A window to judge. `position` is row * columns + column in the bound 16-bit integral image. */
typedef struct KfdWindow {
    int32_t position;
    int32_t invNorm; /* 2^28 over the deviation of its pixels; 0 for a flat window */
} KfdWindow;

/*
 * Functions that judge return 1 for a face, and -k for a window that stage k rejected; 0 also for a flat one.
 * `confidence` grows with the margins by which the stages were passed. `direction` is where the head points:
 * 1 up, 2 left, 3 right, 4 down. Nothing is checked: windows, with a pixel around them at scales above 1, lie
 * inside the images that the cascade was bound to.
 */

/* Binds to integral images of 32-bit sums, 32- or 64-bit sums of squares and 16-bit sums. */
TOV_API void fpkf_kfInitialCascade(KfdHaarCascade* cascade, const KfdImage* sum, const KfdImage* sqSum,
                                   const KfdImage* sum16);
/* Chooses the scale at which the next windows are judged: 1.2^(scaleCount - 1 - scaleIndex). */
TOV_API KfdHaarCascade* kfSetImagesForHaarClassifierCascade(KfdHaarCascade* cascade, int32_t ignored,
                                                            double scale);
TOV_API int32_t kfRunLUTHaarClassifierCascade(const KfdHaarCascade* cascade, KfdPoint point,
                                              int32_t direction, int32_t scaleIndex, int32_t* confidence);
/* The same on a 16-bit integral image of halved pixels with 256 (_8) or 512 (_9) columns, at scale 1 only and
 * from a later stage on if wanted. */
TOV_API int32_t runClassifier_8(const KfdHaarCascade* cascade, const KfdWindow* window, int32_t scaleIndex,
                                int32_t direction, int32_t* confidence, int32_t startStage);
TOV_API int32_t runClassifier_9(const KfdHaarCascade* cascade, const KfdWindow* window, int32_t scaleIndex,
                                int32_t direction, int32_t* confidence, int32_t startStage);
/* Fill in invNorm; positions of the first one are row * 256 + column. */
TOV_API void ComputeInvVar_FT(const KfdHaarCascade* cascade, int32_t ignored, KfdWindow* windows,
                              int32_t count);
TOV_API void ComputeInvVar_FD(const KfdHaarCascade* cascade, int32_t ignored, KfdWindow* windows,
                              int32_t count);

/*
 * Binds to integral images and to four levels of one size, whose planes follow each other in one buffer: the
 * image itself and the means of its blocks of 2 x 2, 4 x 4 and 8 x 8 pixels. The columns of `sum16` are a
 * power of two.
 */
TOV_API void kfInitialSparseCascade_32shift(KfdSparseCascade* cascade, const KfdImage* sum,
                                            const KfdImage* sqSum, const KfdImage* sum16,
                                            const KfdImage* const levels[4]);
TOV_API KfdSparseCascade* kfSetImagesForSparseClassifierCascade(KfdSparseCascade* cascade, double scale);
TOV_API void fpkf_ComputeSparseInvVar_32shift(const KfdSparseCascade* cascade, int32_t scaleIndex,
                                              KfdWindow* windows, int32_t count);
TOV_API int32_t runSparseClassifier_32shift(const KfdSparseCascade* cascade, const KfdWindow* window,
                                            int32_t direction, int32_t* confidence, int32_t startStage);

/* Smaller bindings to two sets of levels of at most 64 KiB each. A larger set isn't bound, and then no window
 * is a face. Positions are row * 256 + column. */
TOV_API void fpkf_InitialSparseCascade(KfdSparseCascade* cascade, const KfdImage* sum, const KfdImage* sqSum,
                                       const KfdImage* sum16, const KfdImage* const levelsA[4],
                                       const KfdImage* const levelsB[4]);
TOV_API void fpkf_ComputeSparseInvVar(const KfdSparseCascade* cascade, int32_t scaleIndex, KfdWindow* windows,
                                      int32_t count);
TOV_API int32_t fpkf_runSparseClassifier(const KfdSparseCascade* cascade, const KfdWindow* window,
                                         int32_t direction, int32_t* confidence, int32_t startStage);
/* On the second set. They work out invNorm themselves; `sum` was a 16-bit integral image. */
TOV_API int32_t fpkf_kfRunLUTSparseClassifierCascade(const KfdSparseCascade* cascade, KfdPoint point,
                                                     int32_t direction, int32_t* confidence);
TOV_API int32_t fpkf_kfRunLUTSparseClassifierCascade_32shift(const KfdSparseCascade* cascade, KfdPoint point,
                                                             int32_t direction, int32_t* confidence);

/* ---- Steps of a detection ---- */

/* Scans the image that the detector holds. Releases `storage`, which the lists of the call live in. */
TOV_API int32_t fpkf_kfHaarDetectObjects(PlatMemHandle memory, KfdFaceHandle* handle, KfdMemStorage* storage,
                                         KfdFaceCallback callback, void* user);
/* Looks again at a face that is held in pixels of the image; its view is where the head points, 1 to 4. 1
 * when it is there. */
TOV_API int32_t fpkf_VerifyInputFaceRect(PlatMemHandle memory, KfdTrackList* tracks, KfdFaceEngine* engine,
                                         int32_t entry);
/* From pixels of the scan's working image to those of the scale being scanned; returns `a`. */
TOV_API int32_t TransformImageCoordinatestoDetectionCoordinatesFD(int32_t a, int32_t b, int32_t c,
                                                                  const KfdFaceEngine* engine, int32_t* outA,
                                                                  int32_t* outB, int32_t* outC);
/* Copies the faces held into `view`, which it returns. */
TOV_API KfdFaceResult* fpkf_kfFDExpSmooth(KfdFaceResult* view, KfdTrackList* tracks, KfdFaceEngine* engine);

TOV_C_END

#endif
