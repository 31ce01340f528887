// The kinds of layers: what a prototype says about each, and what the engine calls for it.
#pragma once

#include "qcnn/net.h"

// One line for each kind, in the order of the codes from 0x5500 on:
//   name in functions, their ending, record,
//   numbers of parameters, inputs and outputs, and 1 for an axis at the end; kListed: the number is in the
//   prototype, as the last parameter or, for outputs, in front of them,
//   what is logged when the layer can't be set up, given weights or given a buffer
#define QCNN_LAYERS(X, NONE)                                                                                \
    X(BN, _Sgl, QCNNBNPARAM, 0, 1, 1, 0, "BN Layer Init Err: %x \n", "BN Param Set Err: %x \n",             \
      "qcSetBNOutImg Err: %x \n")                                                                           \
    X(Conv, _Sgl, QCNNCONVPARAM, 16, 1, 1, 0, "Conv Layer Init Err: %x \n", "Conv Param Set Err: %x \n",    \
      "qcSetConvOutImg Err: %x \n")                                                                         \
    X(DropOut, _Sgl, QCNNDROPOUTPARAM, 1, 1, 1, 0, "DropOut Layer Init Err: %x \n",                         \
      "Dropout Param Set Err: %x \n", "qcSetDropOutOutImg Err: %x \n")                                      \
    X(Eltwise, _Sgl, QCNNELTWISEPARAM, 2, kListed, 1, 0, "Eltwise Layer Init Err: %x \n",                   \
      "Eltwise Param Set Err: %x \n", "qcSetEltOutImg Err: %x \n")                                          \
    X(FC, _Sgl, QCNNFCPARAM, 1, 1, 1, 0, "FC Layer Init Err: %x \n", "FC Param Set Err: %d \n",             \
      "qcSetFCOutImg Err: %x \n")                                                                           \
    X(Lrn, _Sgl, QCNNLRNPARAM, 4, 1, 1, 0, "Lrn Layer Init Err: %x \n", "Lrn Param Set Err: %x \n",         \
      "qcSetLrnOutImg Err: %x \n")                                                                          \
    X(Pooling, _Sgl, QCNNPOOLPARAM, 12, 1, 1, 0, "Pooling Layer Init Err: %x \n",                           \
      "Pool Param Set Err: %x \n", "qcSetPoolOutImg Err: %x \n")                                            \
    X(Relu, _Sgl, QCNNRELUPARAM, 2, 1, 1, 0, "Relu Layer Init Err: %x \n", "Relu Param Set Err: %x \n",     \
      "qcSetReluOutImg Err: %x \n")                                                                         \
    X(SoftMax, _Sgl, QCNNSOFTMAXPARAM, 0, 1, 1, 1, "Softmax Layer Init Err: %x \n",                         \
      "Softmax Param Set Err: %x \n", "qcSetSoftOutImg Err: %x \n")                                         \
    X(DeConv, _Sgl, QCNNDECONVPARAM, 13, 1, 1, 0, "Deconv Layer Init Err: %d \n",                           \
      "Deconv Param Set Err: %x \n", "qcSetDeConvOutImg Err: %x \n")                                        \
    X(InpImg, _Sgl, QCNNINPIMGPARAM, 0, 0, 1, 0, "InpImg Layer Init Err: %d \n",                            \
      "InpImg Param Set Err: %x \n", "qcSetInpImgOutImg Err: %x \n")                                        \
    X(Concat, _Sgl, QCNNCONCATPARAM, 1, kListed, 1, 1, "Concat Layer Init Err: %x \n",                      \
      "Concat Param Set Err: %d \n", "qcSetConcOutImg Err: %x \n")                                          \
    X(Scale, _Sgl, QCNNSCALEPARAM, 1, 1, 1, 0, "Scale Layer Init Err: %x \n", "Scale Param Set Err: %x \n", \
      "qcSetScaleOutImg Err: %x \n")                                                                        \
    X(RoiPool, _Sgl, QCNNROIPOOLPARAM, 3, kListed, 1, 0, "RoiPool Layer Init Err: %x \n",                   \
      "RoiPool Param Set Err: %d \n", "qcSetRoiPoolOutImg Err: %x \n")                                      \
    X(Sigmoid, _Sgl, QCNNSIGMOIDPARAM, 0, 1, 1, 0, "Sigmoid Layer Init Err: %x \n",                         \
      "Sigmoid Param Set Err: %d \n", "qcSetSigmoidOutImg Err: %x \n")                                      \
    NONE X(UpSampling, _Sgl, QCNNUPSAMPLEPARAM, 2, 1, 1, 0, "UpSample Layer Init Err: %x \n",               \
           "UpSampling Param Set Err: %d \n", "qcSetUpSampleOutImg Err: %x \n")                             \
        X(Slice, _Sgl, QCNNSLICEPARAM, 0, 1, kListed, 1, "Slice Layer Init Err: %x \n",                     \
          "Slice Param Set Err: %d \n", "qcSetSliceOutImg Err: %x \n")                                      \
            X(Normalize, _Sgl, QCNNNORMALIZEPARAM, 4, 1, 1, 0, "Normalize Layer Init Err: %x \n",           \
              "Normalize Param Set Err: %x \n", "qcSetNormalizeOutImg Err: %x \n")                          \
                X(Flatten, _Sgl, QCNNFLATTENPARAM, 2, 1, 1, 0, "Flatten Layer Init Err: %x \n",             \
                  "Flatten Param Set Err: %x \n", "qcSetFlattenOutImg Err: %x \n")                          \
                    X(DetectionOutput, _Sgl, QCNNDETECTIONOUTPUTPARAM, 7, kListed, 1, 0,                    \
                      "DetectionOutput Layer Init Err: %x \n", "DetectionOutput Param Set Err: %x \n",      \
                      "qcSetDetectionOutputOutImg Err: %x \n") X(Reshape, _Sgl, QCNNRESHAPEPARAM, 0, 1, 1,  \
                                                                 0, "Reshape Layer Init Err: %x \n",        \
                                                                 "Reshape Param Set Err: %x \n",            \
                                                                 "qcSetReshapeOutImg Err: %x \n") NONE      \
                    X(PriorBox, _Sgl, QCNNPRIORBOXPARAM, 15, kListed, 1, 0,                                 \
                      "PriorBox Layer Init Err: %x \n", "PriorBox Param Set Err: %x \n",                    \
                      "qcSetPriorBoxOutImg Err: %x \n") X(ShuffleChannel, _Sgl, QCNNSHUFFLECHANNELPARAM, 1, \
                                                          1, 1, 0, "ShuffleChannel Layer Init Err: %x \n",  \
                                                          "ShuffleChannel Param Set Err: %d \n",            \
                                                          "qcSetShuffleChannelOutImg Err: %x \n")           \
                        X(Unpooling, , QCNNUNPOOLINGPARAM, 17, 2, 1, 0, "Unpooling Layer Init Err: %x \n",  \
                          "UnpoolingParam Set Err: %d \n", "qcSetUnpoolingOutImg Err: %x \n")               \
                            X(Permute, _Sgl, QCNNPERMUTEPARAM, 1, 1, 1, 0, "Permute Layer Init Err: %x \n", \
                              "Permute Param Set Err: %x \n", "qcSetPermuteOutImg Err: %x \n")              \
                                X(ResizeBilinear, _Sgl, QCNNRESIZEBILINEARPARAM, 1, 1, 1, 0,                \
                                  "ResizeBilinear Layer Init Err: %x \n",                                   \
                                  "Resize Bilinear Param Set Err: %d \n",                                   \
                                  "qcSetResizeBilinearOutImg Err: %x \n")                                   \
                                    X(Proposal, _Sgl, QCNNPROPOSALPARAM, 9, kListed, 1, 0,                  \
                                      "Proposal Layer Init Err: %x \n", "Proposal Param Set Err: %d \n",    \
                                      "qcSetProposalOutImg Err: %x \n")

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

constexpr int8_t kListed = -1;

struct LayerKind {
    int8_t values, inputs, outputs, axis;  ///< as in QCNN_LAYERS
    int32_t recordSize;
    uint32_t (*setUp)(Walk*, QCNNLAYERUNIT*);
    uint32_t (*readWeights)(WeightWalk*, QCNNLAYERUNIT*);
    uint32_t (*readWeightFile)(WeightWalk*, QCNNLAYERUNIT*);
    /// Whether the output has the size that the parameters make of the input's, and may be where it is.
    uint32_t (*check)(const QCNNLAYERUNIT&, int32_t framework);
    /// The descriptors as they are now into the layer's record.
    void (*bind)(const QCNNLAYERUNIT&, int32_t reserved);
    const char *setUpFailed, *weightsFailed, *bufferFailed;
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

/// LayerKind::check, in layer_checks.cpp.
template <class Record>
uint32_t checkLayer(const QCNNLAYERUNIT& unit, int32_t framework);

/// LayerKind::bind: whatever maps a record has.
template <class Record>
void bindLayer(const QCNNLAYERUNIT& unit, int32_t reserved) {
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
    if constexpr (requires { r.iReserved; }) r.iReserved = reserved;
}

}  // namespace tov

TOV_C_BEGIN

// Reads the layer at the walk's position into its record and unit, and moves the walk behind it; reads its
// weights from memory; reads them from a file.
#define QCNN_DECLARE(Name, Ending, ...)                                                                  \
    TOV_API uint32_t qc##Name##LayerSetup##Ending(tov::Walk* at, QCNNLAYERUNIT* unit);                   \
    TOV_API uint32_t qc##Name##LayerParamCreate_array##Ending(tov::WeightWalk* at, QCNNLAYERUNIT* unit); \
    TOV_API uint32_t qc##Name##LayerParamCreate_file##Ending(tov::WeightWalk* at, QCNNLAYERUNIT* unit);
QCNN_LAYERS(QCNN_DECLARE, )
#undef QCNN_DECLARE

/// What runs a layer, by code - 0x5500; it takes the layer's record. The first table is the one in use.
extern TOV_API uint32_t (*const apfLayerNeonFunc_Sgl[38])(void*);
extern TOV_API uint32_t (*const apfLayerCFunc_Sgl[38])(void*);

TOV_C_END
