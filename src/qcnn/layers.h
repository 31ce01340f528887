// The kinds of layers: what a prototype says about each, and what the engine calls for it. layers.def lists
// them.
#pragma once

#include "qcnn/net.h"

namespace tov {

/// Where the walk through a prototype stands.
struct Walk {
    const float* proto;
    int32_t protoLen;
    int32_t position;  ///< of the layer's code
    uint32_t layer;
    QCNNIMG* inp;  ///< the layer's place in the tables of the network
    QCNNIMG* out;
    uint8_t* record;
    int64_t weights;  ///< floats that the layers so far need
    int32_t inpImgNum;
    const QCNNINPIMGINF* inputs;
    const QCNNNET* net;
};

/// Where the walk through the weights stands.
struct WeightWalk {
    Weights from;
    float* to;
    int64_t space;  ///< floats
    const QCNNNET* net;
};

/// The number of inputs or outputs stands in the prototype: as the last parameter, or in front of the
/// outputs.
constexpr int8_t kListed = -1;

/// What the log says about an array of a layer's weights; null where it says nothing.
struct ArrayTexts {
    const char *otherLength = nullptr, *noValues = nullptr;
    const char* noLength = nullptr;  ///< null: the same as noValues
};

struct LayerKind {
    int32_t recordSize = 0;
    uint32_t (*setUp)(Walk*, QCNNLAYERUNIT*) = nullptr;
    uint32_t (*readWeights)(WeightWalk*, QCNNLAYERUNIT*) = nullptr;
    uint32_t (*readWeightFile)(WeightWalk*, QCNNLAYERUNIT*) = nullptr;
    /// Whether the output has the size that the parameters make of the input's, and may be where it is.
    uint32_t (*check)(const QCNNLAYERUNIT&, int32_t framework) = nullptr;
    /// The descriptors as they are now into the layer's record.
    void (*bind)(const QCNNLAYERUNIT&) = nullptr;

    int8_t values = 0, inputs = 1, outputs = 1;  ///< how many the prototype has
    bool axis = false;                           ///< one more value behind the maps
    const char *setUpFailed = nullptr, *weightsFailed = nullptr, *bufferFailed = nullptr;
    const char* weightFileFailed = nullptr;  ///< null: files have no such layers
    const char* notInFiles = nullptr;        ///< null: its weights can be read from files
    ArrayTexts arrays[3] = {};
};

/// Null when there is no such layer.
const LayerKind* layerKind(int32_t code);

/// A layer's values in the prototype.
struct LayerValues {
    const float* values;
    const float *inp, *out, *axis;
    int32_t inpNum, outNum;
    int32_t next;  ///< behind the layer
};
/// False when they don't all lie inside.
bool readLayer(const float* proto, int32_t protoLen, int32_t position, LayerValues& layer);

/// The description of the input that the map is; null, and a message, when there is none.
const QCNNINPIMGINF* descriptionOf(const QCNNIMG& map, int32_t inpImgNum, const QCNNINPIMGINF* inputs,
                                   const QCNNNET& net);

/// LayerKind::check, in layer_checks.cpp.
template <class Record>
uint32_t checkLayer(const QCNNLAYERUNIT& unit, int32_t framework);

/// LayerKind::bind: whatever maps a record has.
template <class Record>
void bindLayer(const QCNNLAYERUNIT& unit) {
    Record& r = *static_cast<Record*>(unit.pvdLayerParam);
    const auto matrix = [](const QCNNIMG& map) { return QCNNMAT{map.iImgHgt, map.iImgWth, map.pfImgData}; };
    if constexpr (requires { r.stInpImg; }) r.stInpImg = unit.pstInpTens[0];
    if constexpr (requires { r.stInpImg0; }) r.stInpImg0 = unit.pstInpTens[0];
    if constexpr (requires { r.stInpImg1; }) r.stInpImg1 = unit.pstInpTens[1];
    if constexpr (requires { r.stInpImg2; }) r.stInpImg2 = unit.pstInpTens[2];
    if constexpr (requires { r.stOutImg; }) r.stOutImg = unit.pstOutTens[0];
    if constexpr (requires { r.stInpTens; }) r.stInpTens = {unit.iInpTensNum, unit.pstInpTens};
    if constexpr (requires { r.stOutTens; }) r.stOutTens = {unit.iOutTensNum, unit.pstOutTens};
    if constexpr (requires { r.astInpMat; }) {
        for (int i = 0; i < 3; ++i) r.astInpMat[i] = matrix(unit.pstInpTens[i]);
        r.stOutMat = matrix(unit.pstOutTens[0]);
    }
}

}  // namespace tov

TOV_C_BEGIN

// Reads the layer at the walk's position into its record and unit, and moves the walk behind it; reads its
// weights from memory; reads them from a file. They take a walk in place of bare pointers, because only a
// walk knows where the data ends.
#define NO_LAYER
#define LAYER(setup, fromArray, fromFile, ...)                            \
    TOV_API uint32_t setup(tov::Walk* at, QCNNLAYERUNIT* unit);           \
    TOV_API uint32_t fromArray(tov::WeightWalk* at, QCNNLAYERUNIT* unit); \
    TOV_API uint32_t fromFile(tov::WeightWalk* at, QCNNLAYERUNIT* unit);
#include "qcnn/layers.def"
#undef LAYER
#undef NO_LAYER

/// What runs a layer, by code - 0x5500; it takes the layer's record. The first table is the one in use.
extern TOV_API uint32_t (*const apfLayerNeonFunc_Sgl[38])(void*);
extern TOV_API uint32_t (*const apfLayerCFunc_Sgl[38])(void*);

TOV_C_END
