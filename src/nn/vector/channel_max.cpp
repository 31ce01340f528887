/*
 * Marks, for each pixel, the channels that hold its highest value. The operator checks types and
 * sizes, takes a plane of scratch memory from the network and hands both to the exported routine.
 * That one makes two passes over each picture, first for the highest values and then to compare
 * every channel with them.
 */
#include "nn/vector/channel_max.h"

#include <algorithm>
#include <limits>

#include "base/buf.h"

namespace tov::nn::vector {

NetStatus runChannelMaxSelect(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<TovChannelMaxSelectOp>(net, offset);
    // Tensors of bytes are left to others: the status says skipped, not failed.
    if (holds<uint8_t>(bottom(net, op))) return kSkipped;
    if (!holds<float>(bottom(net, op))) {
        return fail({"mf_TovN_TovChannelMaxSelect_OpEnv_Neon_run", 1}, NetStatus::unsupported,
                    "Error: Unsupported Data Type.");
    }
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    // The routine below checks nothing itself and relies on this.
    if (!in || !out || !sameSize(in, out)) return NetStatus::invalid;
    const auto highest = Buf<float>::alloc(int64_t{in.h} * in.w, scratch(net));
    return highest ? mf_TovN_TovChannelMaxSelectCom_Neon_FL(net, offset, highest.data())
                   : NetStatus::noMemory;
}

}  // namespace tov::nn::vector

using namespace tov::nn;

NetStatus mf_TovN_TovChannelMaxSelectCom_Neon_FL(TovN_Net_Stru* net, uint32_t offset, float* scratch) {
    const auto& op = *at<TovChannelMaxSelectOp>(net, offset);
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    const int count = in.h * in.w;
    for (int n = 0; n < out.n; ++n) {
        // Starts from the most negative float, as all channels of a pixel may be negative.
        std::fill_n(scratch, count, std::numeric_limits<float>::lowest());
        for (int c = 0; c < in.c; ++c) {
            const float* const x = in.planeAt(n, c);
            // Something that isn't a number is taken over and then stays, since no comparison with
            // it is true. Channels 2, NaN, 5 leave NaN, which equals none of them below.
            for (int i = 0; i < count; ++i)
                scratch[i] = x[i] > scratch[i] || x[i] != x[i] ? x[i] : scratch[i];
        }
        for (int c = 0; c < out.c; ++c) {
            const float* const x = in.planeAt(n, c);
            float* const to = out.planeAt(n, c);
            // Equal maxima are all marked: 3, 7, 7 gives 0, 1, 1.
            for (int i = 0; i < count; ++i) to[i] = x[i] == scratch[i] ? 1.0f : 0.0f;
        }
    }
    return NetStatus::ok;
}
