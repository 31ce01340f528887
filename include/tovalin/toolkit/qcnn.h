/*
 * The small engine for convolutional networks that the body detector runs on. A network comes as two flat
 * arrays: a prototype that lists its layers, and the layers' weights. Most hosts never need it: bodies.h
 * finds people.
 *
 *     QCNNSUPERNETINF description = {0};      // prototype, weights, what each input looks like
 *     QCNNNETCL* nets = qcSuperNetCreateFromArray_Sgl(1, &description);
 *     QCNNNETINFERINF request = {0};          // input images and output buffers, by name
 *     qcSuperNetForward_Sgl(nets, 1, &request);
 *     qcSuperNetRelease_Sgl(1, nets);
 *
 * Damaged networks are refused, as long as the records tell how long each array is: without that, one may be
 * read past its end.
 *
 * A handle holds as many networks as were described, and belongs to one thread at a time. Functions return 0,
 * one of the words below, or the word of the layer that failed.
 */
#ifndef TOVALIN_QCNN_H
#define TOVALIN_QCNN_H

#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

enum {
    QCNN_NO_MEMORY = 0x1002,
    QCNN_BAD_FILE = 0x1003,
    QCNN_BAD_PROTO = 0x1004,      /* the prototype is damaged, or contradicts itself or the description */
    QCNN_NO_INPUT_LAYER = 0x1005, /* the first layer isn't an input */
    QCNN_UNKNOWN_LAYER = 0x1006,
    QCNN_BAD_PLACE = 0x1007, /* a layer that can't work in its input's buffer, or has to; or no image has
                                the input's name */
    QCNN_NO_BUFFER = 0x1008,
    QCNN_BAD_OUTPUT = 0x1009, /* the outputs asked for aren't the network's, or don't fit */
    QCNN_BAD_PARAM = 0x100A,  /* weights and prototype don't belong together */
    QCNN_UNKNOWN_BUFFER = 0x1011
};

/* How the pixels of an input lie. Interleaved ones come out as planes in the same order, or in the order of
 * (wanted << 16) | given. */
enum {
    QCNN_PIXEL_RGB = 1,
    QCNN_PIXEL_BGR = 2,
    QCNN_PIXEL_GRAY = 4,
    QCNN_PIXEL_RGBA = 8,
    QCNN_PIXEL_R_G_B = 16 /* one plane for each channel */
};
/* The samples of an image. Only QCNN_PIXEL_R_G_B can be given as floats. */
enum { QCNN_SAMPLE_U8 = 1, QCNN_SAMPLE_F32 = 116 };

enum { QCNN_NAME_LENGTH = 20, QCNN_MAX_IMAGES = 6 };

/* One input of a network, when the network is made. A sample x becomes (x - mean) * norm. The arrays are
 * copied.
 */
typedef struct QCNNINPIMGINF {
    int32_t iStructSize;              /* not read */
    char acImgName[QCNN_NAME_LENGTH]; /* ends with a 0 unless it fills all 20 */
    int32_t iHasMean;                 /* 1: pfMean is given */
    int32_t iHasNorm;                 /* 1: pfNorm is given */
    int32_t iMeanNormRsv;             /* 0 */
    int32_t enMeanNormShape;          /* values: 0 one per channel, 1 one per pixel, 2 one per sample */
    int32_t enPixelFmt;               /* QCNN_PIXEL_ */
    int32_t iMeanNormNum;             /* values in each array, 0 when not known */
    const float* pfMean;
    const float* pfNorm;
} QCNNINPIMGINF;

/* One network in memory. Nothing of it is needed any more once the network has been made. */
typedef struct QCNNSUPERNETINF {
    uint32_t iStructSize; /* not read */
    int32_t iInpImgNum;   /* entries of astInpImg: as many as the network has inputs */
    int32_t iProtoLen;    /* floats */
    int32_t iParamLen;    /* bytes of pvdParam; 0 when not known */
    const float* pfProto;
    const void* pvdParam;
    QCNNINPIMGINF astInpImg[QCNN_MAX_IMAGES];
} QCNNSUPERNETINF;

/* One network in two files: the prototype as decimal numbers with a blank after each, and the weights. */
typedef struct QCNNSUPERNETFILEINF {
    uint32_t iStructSize; /* not read */
    int32_t iInpImgNum;
    const char* pcProtoFile;
    const char* pcParamFile;
    QCNNINPIMGINF astInpImg[QCNN_MAX_IMAGES];
} QCNNSUPERNETFILEINF;

/* An image that goes into a network, or the buffer for one that comes out. Inputs have no gaps between rows
 * and planes, and the channels that the layout has; outputs are floats. Detections come as rows of class,
 * score, left, top, right and bottom, the surest first; those with a score of 0 are empty. */
typedef struct QCNNEXTIMG {
    int32_t iStructSize; /* not read */
    int32_t enPixelFmt;  /* inputs: QCNN_SAMPLE_ */
    char acImgName[QCNN_NAME_LENGTH];
    int32_t iImgChnl;
    int32_t iImgHgt;
    int32_t iImgWth;
    int32_t iRowPitch;   /* outputs: samples from one row to the next */
    int32_t iPlanePitch; /* outputs: samples from one plane to the next */
    void* pvdData;
} QCNNEXTIMG;

typedef struct QCNNNETINFERINF {
    int32_t iStructSize; /* not read */
    int32_t iInpImgNum;
    int32_t iOutImgNum; /* all outputs of the network, in any order */
    QCNNEXTIMG astInpImg[QCNN_MAX_IMAGES];
    QCNNEXTIMG astOutImg[QCNN_MAX_IMAGES];
    int32_t iReserved; /* 0 */
} QCNNNETINFERINF;

typedef struct QCNNNET QCNNNET;
typedef QCNNNET* QCNNNETCL; /* a handle is an array of these */

/* Null when any of the networks can't be made. */
TOV_API QCNNNETCL* qcSuperNetCreateFromArray_Sgl(int32_t netNum, const QCNNSUPERNETINF* pstSuperNetInf);
TOV_API QCNNNETCL* qcSuperNetCreateFromFile_Sgl(int32_t netNum, const QCNNSUPERNETFILEINF* pstSuperNetInf);
/* Runs every network once, also after one has failed, and returns the words of all, or-ed. */
TOV_API uint32_t qcSuperNetForward_Sgl(QCNNNETCL* handle, int32_t netNum,
                                       const QCNNNETINFERINF* pstNetInferInf);
TOV_API void qcSuperNetRelease_Sgl(int32_t netNum, QCNNNETCL* handle);

/* The same for a single network. `net` is null after a failure and after the release. */
TOV_API uint32_t qcCreateNet_array_Sgl(const float* proto, const void* param, int32_t protoLen,
                                       int32_t inpImgNum, const QCNNINPIMGINF* inputs, QCNNNET** net);
TOV_API uint32_t qcCreateNet_File_Sgl(const char* protoFile, const char* paramFile, int32_t inpImgNum,
                                      const QCNNINPIMGINF* inputs, QCNNNET** net);
TOV_API uint32_t qcNetForward_Sgl(int32_t inpImgNum, const QCNNEXTIMG* inputs, int32_t reserved, QCNNNET* net,
                                  int32_t outImgNum, const QCNNEXTIMG* outputs);
TOV_API void qcReleaseNet_Sgl(QCNNNET** net);

TOV_C_END

#ifdef __cplusplus
static_assert(sizeof(void*) != 8 || (sizeof(QCNNINPIMGINF) == 64 && sizeof(QCNNEXTIMG) == 56 &&
                                     sizeof(QCNNSUPERNETINF) == 416 && sizeof(QCNNNETINFERINF) == 696),
              "applications fill these records");
#endif

#endif
