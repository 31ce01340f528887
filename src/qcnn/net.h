// A network in memory, and the steps that make one: prototype, weights, buffers.
//
// A prototype is an array of floats that hold whole numbers, but for a few parameters:
//
//     framework, 4 values that nothing reads, platform (3), number of layers
//     every layer: its code, its parameters, a descriptor for each map that it reads and writes
//     0xAAAA, then the names of the inputs and of the outputs
//
// A descriptor is an ID word, the dimension (1 vector, 3 image), channels, rows and columns. The ID word has
// the map's number in bits 0 to 11, and in bits 20 to 23 what the outside has to do with it. Bits 12 to 19
// say whether the layer reads or writes it, until the pond puts the number of the map's buffer there.
#pragma once

#include <cstdint>
#include <cstdio>

#include "base/buf.h"
#include "qcnn/kernels/records.h"
#include "tovalin/toolkit/qcnn.h"

struct QCNNIMGNAMEID {
    uint32_t iImgID;
    char acImgName[QCNN_NAME_LENGTH];  ///< ends with a 0 unless it fills all 20
};

struct QCNNLAYERUNIT {
    uint32_t iLayerIdx;
    void* pvdLayerParam;  ///< the record of the layer's kind
    int32_t iInpTensNum;
    QCNNIMG* pstInpTens;
    int32_t iOutTensNum;
    QCNNIMG* pstOutTens;
    uint32_t enLayerType;
    uint32_t iOutPlace;  ///< 0: writes into the buffer of its input
    uint32_t (*pfLayerFunc)(void* pvdLayerParam);
};

struct QCNNPONDIMG {
    int32_t iAlign;
    int32_t iSlot;
    int32_t iBufSize;  ///< bytes
    int32_t iInUse;
    float* pfBuf;
};

struct QCNNNET {
    int32_t enFramework;
    int32_t iLayerNum;
    int32_t iInpImgNum;
    int32_t iOutImgNum;
    int32_t iInnerNetOutImgNum;  ///< outputs that a layer writes
    int32_t iPondImgNum;
    tov::Buf<QCNNIMGNAMEID> pstNetInputImgIDMapTable;
    tov::Buf<QCNNIMGNAMEID> pstNetOutputImgIDMapTable;
    tov::Buf<QCNNIMG> pstNetOutImgArray;
    tov::Buf<QCNNPONDIMG> pstPondImg;
    tov::Buf<QCNNLAYERUNIT> pstLayerUnitHead;
    tov::Buf<QCNNIMG> pvdLayerInpTensorBuffer;
    tov::Buf<QCNNIMG> pvdLayerOutTensorBuffer;
    tov::Buf<uint8_t> pvdLayerStructBuffer;
    tov::Buf<float> pvdParamBuffer;

    ~QCNNNET();
};

namespace tov {

enum : uint32_t { kImageInput = 0x550A, kNetOutput = 7 };

constexpr uint32_t mapOf(uint32_t id) { return id & 0xFFF; }
constexpr int32_t slotOf(uint32_t id) { return static_cast<int32_t>(id >> 12 & 0xFF); }
constexpr bool isNetOutput(uint32_t id) { return (id >> 20 & 0xF) == kNetOutput; }

/// A layer's number as messages give it, which tools for old logs read.
constexpr uint32_t loggedNumber(uint32_t layer) { return layer - 0x505000; }

constexpr int32_t pitchOf(const QCNNIMG& map) { return (map.iImgHgt * map.iImgWth + 3) & ~3; }

/// Whether a map of this size can be: sizes are positive, and its bytes fit an int32_t.
constexpr bool canBeMap(int64_t channels, int64_t rows, int64_t columns) {
    constexpr int64_t most = INT32_MAX / 4;
    if (channels < 1 || rows < 1 || columns < 1) return false;
    if (channels > most || rows > most || columns > most - 3) return false;
    return rows * ((columns + 3) & ~3) <= most / channels;
}

/// How many means or norms an input of this size has, by enMeanNormShape; 0 when there is no such shape.
constexpr int64_t meanNormValues(int32_t shape, const QCNNIMG& map) {
    const int64_t pixels = int64_t{map.iImgHgt} * map.iImgWth;
    return shape == 0 ? map.iImgChnl : shape == 1 ? pixels : shape == 2 ? pixels * map.iImgChnl : 0;
}

/// Weights in memory or in a file, and the descriptions of the inputs, which bring some too.
struct Weights {
    const uint8_t* data;
    int64_t left;  ///< bytes
    std::FILE* file;
    int32_t inpImgNum;
    const QCNNINPIMGINF* inputs;
};
constexpr int64_t kUnknownLength = INT64_MAX;

/// Like qcCreateNet_array_Sgl, with the bytes of `param`.
uint32_t createNet(const float* proto, int32_t protoLen, const void* param, int64_t paramLen,
                   int32_t inpImgNum, const QCNNINPIMGINF* inputs, QCNNNET** net);

/// The numbers of a prototype's text, each with a blank behind it.
uint32_t readNumbers(std::FILE* file, Buf<float>& numbers);

}  // namespace tov

TOV_C_BEGIN

/// The prototype's layers, with the sizes of everything; `paramBytes` is what their weights need.
TOV_API uint32_t qcCreateModelProto_Sgl(const float* proto, int32_t protoLen, int32_t inpImgNum,
                                        const QCNNINPIMGINF* inputs, QCNNNET* net, int64_t* paramBytes);
TOV_API uint32_t qcCreateModelProto_File_Sgl(std::FILE* file, int32_t inpImgNum, const QCNNINPIMGINF* inputs,
                                             QCNNNET* net, int64_t* paramBytes);
/// Its first half: reads the head, makes the tables and reads the names.
TOV_API uint32_t qcNetPreCalc_Sgl(const float* proto, int32_t protoLen, QCNNNET* net);
/// `position` is that of the number of inputs; afterwards, the first value behind the names.
TOV_API uint32_t qcCreateNetInOutImgNameIDMapTabel_Sgl(QCNNNET* net, const float* proto, int32_t protoLen,
                                                       int32_t* position);

/// Weights into the layers' records. `blobBytes` may be tov::kUnknownLength.
TOV_API uint32_t qcCreateModelParam_array_Sgl(const void* blob, int64_t blobBytes, int64_t paramBytes,
                                              int32_t inpImgNum, const QCNNINPIMGINF* inputs, QCNNNET* net);
/// The same from an open file, which also has the means and norms of the inputs. Only codes up to 0x550E.
TOV_API uint32_t qcCreateModelParam_File_Sgl(std::FILE* file, int64_t paramBytes, QCNNNET* net);

/// The number of the map that has this name among the first n, or -1.
TOV_API uint32_t qcCheckImgIDByName_Sgl(const char* name, int32_t n, const QCNNIMGNAMEID* table);
/// Copies the outputs into the caller's buffers.
TOV_API uint32_t qcGetTheNetOutImgData_Sgl(int32_t outNum, const QCNNEXTIMG* outputs, QCNNNET* net);

/// Parts of qcReleaseNet_Sgl.
TOV_API void qcReleaseNetArmImgPond_Sgl(QCNNNET* net);
TOV_API void qcReleaseNetInOutImgNameIDMapTabel_Sgl(QCNNNET* net);

TOV_C_END
