// What the portable operators share. They define the results that faster back ends are held to, and are
// written to be read. They see dense tensors only: run() takes care of others.
//
// An operator is a function of the net and its own record:
//
//     NetStatus clamp(TovN_Net_Stru* net, ClampOp& op);
//
// Where a network gives one a type that it doesn't work on, most leave the output alone and report success;
// networks exist that rely on it. They return kSkipped.
#pragma once

#include <type_traits>

#include "nn/graph/classes.h"
#include "nn/graph/log.h"
#include "nn/graph/ops.h"
#include "nn/portable/packed.h"

namespace tov::nn::portable {

inline constexpr NetStatus kSkipped = NetStatus::ok;

template <class T>
bool holds(const TovN_Blob_Stru* blob) {
    if (!blob) return false;
    if constexpr (std::is_same_v<T, float>) return blob->data_type == kFloat32;
    if constexpr (std::is_same_v<T, uint8_t>) return blob->data_type == kU8;
    if constexpr (std::is_same_v<T, uint16_t>) return blob->data_type == kU16;
}

inline bool holdsIntegers(const TovN_Blob_Stru* blob) {
    return holds<uint8_t>(blob) || holds<uint16_t>(blob);
}

/// f(T{}) for the integers that `in` holds, which `out` must hold as well. `otherwise` if they are none.
template <class F>
NetStatus forIntegers(const TovN_Blob_Stru* in, const TovN_Blob_Stru* out, NetStatus otherwise, F f) {
    if (!holdsIntegers(in)) return otherwise;
    if (!out || out->data_type != in->data_type) return NetStatus::invalid;
    return holds<uint8_t>(in) ? f(uint8_t{}) : f(uint16_t{});
}

/// The number that stands for 0 in an integer tensor.
template <class T>
int32_t zeroOf(const TovN_Blob_Stru* blob) {
    return static_cast<T>(blob->zero_point);
}

template <class A, class B>
bool sameSize(const Tensor<A>& a, const Tensor<B>& b) {
    return a.n == b.n && a.c == b.c && a.h == b.h && a.w == b.w && a.d == b.d;
}

/// f(n, c) for all channels of a batch.
template <class T, class F>
void forChannels(const Tensor<T>& t, F f) {
    for (int n = 0; n < t.n; ++n) {
        for (int c = 0; c < t.c; ++c) f(n, c);
    }
}

/// out = f(in, c) for each element, c being its channel.
template <class In, class Out, class F>
NetStatus forElements(const Tensor<In>& in, const Tensor<Out>& out, F f) {
    if (!in || !out) return NetStatus::invalid;
    if (!sameSize(in, out)) return NetStatus::badShape;
    forChannels(out, [&](int n, int c) {
        const In* const from = in.planeAt(n, c);
        Out* const to = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = f(from[i], c);
    });
    return NetStatus::ok;
}

/// Where an operator's record lies in its network.
template <class Op>
uint32_t offsetOf(const TovN_Net_Stru* net, const Op& op) {
    return static_cast<uint32_t>(reinterpret_cast<const uint8_t*>(&op) - at<uint8_t>(net, 0));
}

/// Reports what a network asks for in vain.
inline NetStatus refuse(const char* message, NetStatus status) {
    logMessage("%s\n", message);
    return status;
}

template <class Op>
Op recordOf(NetStatus (*)(TovN_Net_Stru*, Op&));

/// The operator as its class record wants it. Outputs and inputs must have memory; further inputs may carry
/// sizes only.
template <auto kOperator>
NetStatus run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    auto& op = *at<decltype(recordOf(kOperator))>(net, offset);
    if (!tensor<uint8_t>(bottom(net, op)) || !tensor<uint8_t>(top(net, op))) return NetStatus::invalid;
    PackedTensors packed;
    NN_TRY(packed.pack(net, op));
    const NetStatus status = kOperator(net, op);
    packed.unpack();
    return status;
}

}  // namespace tov::nn::portable
