// The table of all kinds of layers, and the way through their values in a prototype.
#include <algorithm>
#include <iterator>

#include "base/numeric.h"
#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

// Finds the entry for a layer's code in a constant table made from layers.def, and splits a
// layer's stretch of the prototype into its parts. The table is indexed by position, so empty
// entries have to stay for the codes behind them to keep their places. readLayer only locates
// values, maps and axis; set-up turns them into numbers.
#define NO_LAYER {},
#define LAYER(setup, fromArray, fromFile, Record, ...) \
    {.recordSize = sizeof(Record),                     \
     .setUp = setup,                                   \
     .readWeights = fromArray,                         \
     .readWeightFile = fromFile,                       \
     .check = checkLayer<Record>,                      \
     .bind = bindLayer<Record>,                        \
     __VA_ARGS__},
constexpr LayerKind kKinds[] = {
#include "qcnn/layers.def"
};
#undef LAYER
#undef NO_LAYER

}  // namespace

const LayerKind* layerKind(int32_t code) {
    constexpr int32_t first = 0x5500, end = first + static_cast<int32_t>(std::size(kKinds));
    if (code < first || code >= end) return nullptr;
    const LayerKind& kind = kKinds[code - first];
    // An empty entry has no setUp and counts as an unknown code.
    return kind.setUp ? &kind : nullptr;
}

const QCNNINPIMGINF* descriptionOf(const QCNNIMG& map, int32_t inpImgNum, const QCNNINPIMGINF* inputs,
                                   const QCNNNET& net) {
    for (int i = 0; i < inpImgNum; ++i) {
        // The caller names its inputs, while a map has just a number; the network's table leads
        // from one to the other.
        const uint32_t id =
            qcCheckImgIDByName_Sgl(inputs[i].acImgName, net.iInpImgNum, net.pstNetInputImgIDMapTable.data());
        if (id == mapOf(map.iImgID)) return &inputs[i];
    }
    QCNN_LOG("No Matched Input Image ID \n");
    return nullptr;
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
    // Only the pointer is held at the end of the prototype. The position itself runs on, which the
    // last line uses to detect a layer that is cut short.
    const auto skip = [&](int64_t values) {
        const float* const first = proto + std::min<int64_t>(at, protoLen);
        at += values;
        return first;
    };
    layer.values = skip(kind->values);
    // A listed number of inputs is the last of the kind's own values, hence at - 1. A listed
    // number of outputs is a further value behind the input maps, hence at++.
    layer.inpNum = kind->inputs == kListed ? listed(at - 1) : kind->inputs;
    layer.inp = skip(5 * int64_t{layer.inpNum});
    layer.outNum = kind->outputs == kListed ? listed(at++) : kind->outputs;
    layer.out = skip(5 * int64_t{layer.outNum});
    layer.axis = kind->axis ? skip(1) : nullptr;
    layer.next = static_cast<int32_t>(std::min<int64_t>(at, protoLen));
    return layer.inpNum >= 0 && layer.outNum >= 0 && at <= protoLen;
}

}  // namespace tov
