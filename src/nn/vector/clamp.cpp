/*
 * Limits each channel of a float tensor to a range of its own. The operator checks the type and
 * calls the exported routine, which takes the upper limits from the first constant and the lower
 * ones from the second and runs `limit` over each plane. A failure is reported at each level it
 * passes.
 */
#include "nn/vector/clamp.h"

namespace tov::nn::vector {
namespace {

constexpr const char* kName = "mf_TovN_Clamp_OpEnv_Neon_FL";

// Reports twice, first the details under the inner name and then the failure of the routine around
// it. The caller gets the second status.
NetStatus refuse(int line, const char* format, auto... arguments) {
    (void)fail({"mf_TovN_Clamp_Neon_FL_InterFace", line}, NetStatus::invalid, format, arguments...);
    return fail({kName, 2}, NetStatus::invalid, "[ERROR] mf_TovN_Clamp_Neon_FL_InterFace.");
}

/// What isn't a number stays so, except among the last values that make no group of four.
void limit(const float* in, float* out, int count, float low, float high) {
    // With 6 values the first four are grouped. For limits 0 and 1, NaN at index 3 stays NaN,
    // while at index 4 it becomes 0.
    const int grouped = count / 4 * 4;
    for (int i = 0; i < grouped; ++i) {
        const float v = in[i] > high ? high : in[i];
        // The lower limit comes last and so decides: with low 5 and high 3, a 4 first becomes 3
        // and then 5.
        out[i] = v < low ? low : v;
    }
    for (int i = grouped; i < count; ++i) {
        const float v = in[i] > high ? high : in[i];
        // Not the comparison from above: here NaN fails it and gives `low`. Making the two loops
        // one would change results.
        out[i] = v > low ? v : low;
    }
}

}  // namespace

NetStatus runClamp(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kRunName = "mf_TovN_Clamp_OpEnv_Neon_run";
    if (!holds<float>(bottom(net, *at<ClampOp>(net, offset)))) {
        return fail({kRunName, 1}, NetStatus::unsupported, "[ERROR] Unsupported data type in Clamp.");
    }
    // The routine doesn't look at the type of its input, so the check above has to come first.
    const NetStatus status = mf_TovN_Clamp_OpEnv_Neon_FL(net, openv, offset);
    return status == NetStatus::ok ? status : fail({kRunName, 2}, status, "[ERROR] %s.", kName);
}

}  // namespace tov::nn::vector

using namespace tov::nn;
using namespace tov::nn::vector;

NetStatus mf_TovN_Clamp_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr uint32_t kOneForEachChannel = 2;
    using Address = const void*;
    const auto& op = *at<ClampOp>(net, offset);
    const TovN_Blob_Stru* const highest = constant(net, op);
    // Only the upper limits are asked for their layout; the lower ones are read in the same way,
    // by channel.
    if (!highest || highest->layout != kOneForEachChannel) {
        return fail({kName, 1}, NetStatus::invalid, "[ERROR] The data layerout of max_coee is wrong.");
    }
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    // Comes before the pointers are checked, so an empty batch succeeds even without limits.
    if (out.n < 1) return NetStatus::ok;
    const auto *const high = constantData<float>(net, op), *const low = constantData<float>(net, op, 1);
    if (!in || !out || !high || !low) {
        return refuse(1, "pfInImgData: %p, pfOutImgData: %p, pfMax: %p, pfMin: %p\n", Address{in.data},
                      Address{out.data}, Address{high}, Address{low});
    }
    if (!sameSize(in, out)) {
        const int pitch = static_cast<int>(in.plane);
        return refuse(2,
                      "iInW: %d, iOutW: %d, iInH: %d, iOutH: %d, iInCh: %d, iOutCh: %d, iInPitch: %d, "
                      "iOutPitch: %d\n",
                      in.w, out.w, in.h, out.h, in.c, out.c, pitch, pitch);
    }
    portable::forChannels(out, [&](int n, int c) {
        // A plane is one run of values, so the groups of four go across the ends of rows and only
        // the end of the plane has a rest.
        limit(in.planeAt(n, c), out.planeAt(n, c), out.h * out.w, low[c], high[c]);
    });
    return NetStatus::ok;
}
