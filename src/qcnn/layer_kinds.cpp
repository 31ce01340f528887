// The table of all kinds of layers, and the way through their values in a prototype.
#include <algorithm>
#include <iterator>

#include "base/numeric.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

#define QCNN_KIND(Name, Ending, Record, values, inputs, outputs, axis, setUpFailed, weightsFailed, buffer) \
    {                                                                                                      \
        values, inputs, outputs, axis, sizeof(Record), qc##Name##LayerSetup##Ending,                       \
            qc##Name##LayerParamCreate_array##Ending, qc##Name##LayerParamCreate_file##Ending,             \
            checkLayer<Record>, bindLayer<Record>, setUpFailed, weightsFailed,                             \
            "qcSet" buffer "OutImg Err: %x \n"                                                             \
    }

// By code, from 0x5500 on. The numbers are those of parameters, inputs and outputs, and 1 for an axis.
// clang-format off
constexpr LayerKind kKinds[] = {
    QCNN_KIND(BN, _Sgl, QCNNBNPARAM, 0, 1, 1, 0,
              "BN Layer Init Err: %x \n", "BN Param Set Err: %x \n", "BN"),
    QCNN_KIND(Conv, _Sgl, QCNNCONVPARAM, 16, 1, 1, 0,
              "Conv Layer Init Err: %x \n", "Conv Param Set Err: %x \n", "Conv"),
    QCNN_KIND(DropOut, _Sgl, QCNNDROPOUTPARAM, 1, 1, 1, 0,
              "DropOut Layer Init Err: %x \n", "Dropout Param Set Err: %x \n", "DropOut"),
    QCNN_KIND(Eltwise, _Sgl, QCNNELTWISEPARAM, 2, kListed, 1, 0,
              "Eltwise Layer Init Err: %x \n", "Eltwise Param Set Err: %x \n", "Elt"),
    QCNN_KIND(FC, _Sgl, QCNNFCPARAM, 1, 1, 1, 0,
              "FC Layer Init Err: %x \n", "FC Param Set Err: %d \n", "FC"),
    QCNN_KIND(Lrn, _Sgl, QCNNLRNPARAM, 4, 1, 1, 0,
              "Lrn Layer Init Err: %x \n", "Lrn Param Set Err: %x \n", "Lrn"),
    QCNN_KIND(Pooling, _Sgl, QCNNPOOLPARAM, 12, 1, 1, 0,
              "Pooling Layer Init Err: %x \n", "Pool Param Set Err: %x \n", "Pool"),
    QCNN_KIND(Relu, _Sgl, QCNNRELUPARAM, 2, 1, 1, 0,
              "Relu Layer Init Err: %x \n", "Relu Param Set Err: %x \n", "Relu"),
    QCNN_KIND(SoftMax, _Sgl, QCNNSOFTMAXPARAM, 0, 1, 1, 1,
              "Softmax Layer Init Err: %x \n", "Softmax Param Set Err: %x \n", "Soft"),
    QCNN_KIND(DeConv, _Sgl, QCNNDECONVPARAM, 13, 1, 1, 0,
              "Deconv Layer Init Err: %d \n", "Deconv Param Set Err: %x \n", "DeConv"),
    QCNN_KIND(InpImg, _Sgl, QCNNINPIMGPARAM, 0, 0, 1, 0,
              "InpImg Layer Init Err: %d \n", "InpImg Param Set Err: %x \n", "InpImg"),
    QCNN_KIND(Concat, _Sgl, QCNNCONCATPARAM, 1, kListed, 1, 1,
              "Concat Layer Init Err: %x \n", "Concat Param Set Err: %d \n", "Conc"),
    QCNN_KIND(Scale, _Sgl, QCNNSCALEPARAM, 1, 1, 1, 0,
              "Scale Layer Init Err: %x \n", "Scale Param Set Err: %x \n", "Scale"),
    QCNN_KIND(RoiPool, _Sgl, QCNNROIPOOLPARAM, 3, kListed, 1, 0,
              "RoiPool Layer Init Err: %x \n", "RoiPool Param Set Err: %d \n", "RoiPool"),
    QCNN_KIND(Sigmoid, _Sgl, QCNNSIGMOIDPARAM, 0, 1, 1, 0,
              "Sigmoid Layer Init Err: %x \n", "Sigmoid Param Set Err: %d \n", "Sigmoid"),
    {},
    QCNN_KIND(UpSampling, _Sgl, QCNNUPSAMPLEPARAM, 2, 1, 1, 0,
              "UpSample Layer Init Err: %x \n", "UpSampling Param Set Err: %d \n", "UpSample"),
    QCNN_KIND(Slice, _Sgl, QCNNSLICEPARAM, 0, 1, kListed, 1,
              "Slice Layer Init Err: %x \n", "Slice Param Set Err: %d \n", "Slice"),
    QCNN_KIND(Normalize, _Sgl, QCNNNORMALIZEPARAM, 4, 1, 1, 0,
              "Normalize Layer Init Err: %x \n", "Normalize Param Set Err: %x \n", "Normalize"),
    QCNN_KIND(Flatten, _Sgl, QCNNFLATTENPARAM, 2, 1, 1, 0,
              "Flatten Layer Init Err: %x \n", "Flatten Param Set Err: %x \n", "Flatten"),
    QCNN_KIND(DetectionOutput, _Sgl, QCNNDETECTIONOUTPUTPARAM, 7, kListed, 1, 0,
              "DetectionOutput Layer Init Err: %x \n", "DetectionOutput Param Set Err: %x \n", "DetectionOutput"),
    QCNN_KIND(Reshape, _Sgl, QCNNRESHAPEPARAM, 0, 1, 1, 0,
              "Reshape Layer Init Err: %x \n", "Reshape Param Set Err: %x \n", "Reshape"),
    {},
    QCNN_KIND(PriorBox, _Sgl, QCNNPRIORBOXPARAM, 15, kListed, 1, 0,
              "PriorBox Layer Init Err: %x \n", "PriorBox Param Set Err: %x \n", "PriorBox"),
    QCNN_KIND(ShuffleChannel, _Sgl, QCNNSHUFFLECHANNELPARAM, 1, 1, 1, 0,
              "ShuffleChannel Layer Init Err: %x \n", "ShuffleChannel Param Set Err: %d \n", "ShuffleChannel"),
    QCNN_KIND(Unpooling, , QCNNUNPOOLINGPARAM, 17, 2, 1, 0,
              "Unpooling Layer Init Err: %x \n", "UnpoolingParam Set Err: %d \n", "Unpooling"),
    QCNN_KIND(Permute, _Sgl, QCNNPERMUTEPARAM, 1, 1, 1, 0,
              "Permute Layer Init Err: %x \n", "Permute Param Set Err: %x \n", "Permute"),
    QCNN_KIND(ResizeBilinear, _Sgl, QCNNRESIZEBILINEARPARAM, 1, 1, 1, 0,
              "ResizeBilinear Layer Init Err: %x \n", "Resize Bilinear Param Set Err: %d \n", "ResizeBilinear"),
    QCNN_KIND(Proposal, _Sgl, QCNNPROPOSALPARAM, 9, kListed, 1, 0,
              "Proposal Layer Init Err: %x \n", "Proposal Param Set Err: %d \n", "Proposal"),
};
// clang-format on

}  // namespace

const LayerKind* layerKind(int32_t code) {
    constexpr int32_t first = 0x5500, end = first + static_cast<int32_t>(std::size(kKinds));
    if (code < first || code >= end) return nullptr;
    const LayerKind& kind = kKinds[code - first];
    return kind.setUp ? &kind : nullptr;
}

bool readLayer(const float* proto, int32_t protoLen, int32_t position, LayerValues& layer) {
    if (position >= protoLen) return false;
    const LayerKind* const kind = layerKind(truncSat<int32_t>(proto[position]));
    if (!kind) return false;
    int64_t at = position + 1;
    // A number that the prototype gives; -1 when it isn't sound.
    const auto listed = [&](int64_t where) -> int32_t {
        const int32_t n = where < protoLen ? truncSat<int32_t>(proto[where]) : -1;
        return n >= 1 && n <= protoLen ? n : -1;
    };
    const auto skip = [&](int64_t values) {
        const float* const first = proto + std::min<int64_t>(at, protoLen);
        at += values;
        return first;
    };
    layer.values = skip(kind->values);
    layer.inpNum = kind->inputs == kListed ? listed(at - 1) : kind->inputs;
    layer.inp = skip(5 * int64_t{layer.inpNum});
    layer.outNum = kind->outputs == kListed ? listed(at++) : kind->outputs;
    layer.out = skip(5 * int64_t{layer.outNum});
    layer.axis = kind->axis ? skip(1) : nullptr;
    layer.next = static_cast<int32_t>(std::min<int64_t>(at, protoLen));
    return layer.inpNum >= 0 && layer.outNum >= 0 && at <= protoLen;
}

}  // namespace tov
