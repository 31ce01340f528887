#include "nn/portable/packed.h"

#include <algorithm>

#include "base/numeric.h"
#include "nn/graph/move.h"
#include "nn/graph/scratch.h"

namespace tov::nn::portable {
namespace {

bool hasGaps(const TovN_Blob_Stru* blob) {
    // Those without a type have sizes only.
    if (!blob || !blob->data || blob->data_type == kNone) return false;
    const auto t = tensor<uint8_t>(blob);
    return t.item * t.n != view(blob).count();
}

/// f(tensor, whether it is an output) for all that have gaps.
template <class F>
void forTensorsWithGaps(TovN_Net_Stru* net, const TovN_Op_Stru& op, F f) {
    for (uint32_t i = 0; i < op.tops.count; ++i) {
        if (hasGaps(top(net, op, i))) f(top(net, op, i), true);
    }
    for (uint32_t i = 0; i < op.bottoms.count; ++i) {
        if (hasGaps(bottom(net, op, i))) f(bottom(net, op, i), false);
    }
}

int64_t bytesOf(const TovN_Blob_Stru* blob) {
    const View v = view(blob);
    return roundUp<int64_t>(v.count() * v.elementBytes, 8);
}

}  // namespace

NetStatus PackedTensors::pack(TovN_Net_Stru* net, const TovN_Op_Stru& op) {
    int64_t tensors = 0, bytes = 0;
    forTensorsWithGaps(net, op, [&](const TovN_Blob_Stru* blob, bool) { ++tensors, bytes += bytesOf(blob); });
    if (tensors == 0) return NetStatus::ok;
    originals_ = Buf<Original>::alloc(tensors, scratch(net));
    copies_ = Buf<uint8_t>::alloc(bytes, scratch(net));
    if (!originals_ || !copies_) return NetStatus::noMemory;

    // Outputs are copied as well, for the operators that leave some of them alone. A tensor that the operator
    // has twice is met once: from then on it has no gaps.
    uint8_t* next = copies_.data();
    forTensorsWithGaps(net, op, [&](TovN_Blob_Stru* blob, bool output) {
        Original& original = originals_[count_++];
        original = {blob, blob->data, {}, output};
        std::copy_n(blob->device_dims, 5, original.device_dims);
        const View from = view(blob);
        blob->data = reinterpret_cast<uint64_t>(next);
        std::fill_n(blob->device_dims, 5, 1u);
        next += bytesOf(blob);
        static_cast<void>(copy(from, view(blob)));  // has the same size
    });
    return NetStatus::ok;
}

void PackedTensors::unpack() {
    for (; count_ > 0; --count_) {
        const Original& original = originals_[count_ - 1];
        const View result = view(original.blob);
        original.blob->data = original.data;
        std::copy_n(original.device_dims, 5, original.blob->device_dims);
        if (original.output) static_cast<void>(copy(result, view(original.blob)));
    }
}

}  // namespace tov::nn::portable
