/*
 * Reorders channels by copying whole views whose channels lie several apart, so no loop over
 * pixels is needed here. Shuffling deals out the groups of one input, and the concatenation deals
 * out two inputs in the same way. mf_TovN_ShuffleChannelConcat_OpEnv_Neon_run settles axis and
 * data type before it calls the function that copies. Depth to space only checks its arguments
 * here and leaves the work to the portable operator.
 */
#include "nn/vector/shuffle.h"

#include "nn/portable/operators.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

/// Of G groups, first all first channels, then all second ones.
NetStatus mf_TovN_ShuffleChannel_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ShuffleChannel_OpEnv_Neon_run";
    const auto& op = *at<ShuffChannelOp>(net, offset);
    const TovN_Blob_Stru* const blob = bottom(net, op);
    const bool floats = holds<float>(blob);
    if (!floats && !holds<uint8_t>(blob)) {
        return fail({kName, 132}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    }
    const View in = view(blob), out = view(top(net, op));
    // An empty batch succeeds before sizes or the group number are examined.
    if (out.size[kAxisN] < 1) return NetStatus::ok;
    // Only bytes are compared here, with a message of their own. For floats, whatever copy()
    // refuses comes back as invalid.
    if (!floats && (in.size[kAxisH] != out.size[kAxisH] || in.size[kAxisW] != out.size[kAxisW])) {
        return fail({kName, 88}, NetStatus::invalid,
                    "[ERROR] The input's size (H:%d W:%d) is not equal to output's (H:%d W:%d)\n",
                    in.size[kAxisH], in.size[kAxisW], out.size[kAxisH], out.size[kAxisW]);
    }
    const int groups = static_cast<int>(op.group), channels = in.size[kAxisC];
    // The test for less than 1 has to come first, since a remainder by zero is undefined. Numbers
    // too large for int turn negative in the cast and are refused too.
    if (groups < 1 || channels % groups != 0) {
        return floats ? trace(fail({"mf_TovN_ChannelShuffle_C_FL", 41}, NetStatus::invalid,
                                   "Error: group number error in channelshuffle."),
                              {kName, 125}, "Error: mf_TovN_ChannelShuffle_C_FL.")
                      : trace(fail({"mf_TovN_ChannelShuffle_C_Qua", 37}, NetStatus::invalid,
                                   "Error: group number error in channelshuffle quantification."),
                              {kName, 102}, "Error: mf_TovN_ChannelShuffle_C_Qua.");
    }
    const int each = channels / groups;
    for (int g = 0; g < groups; ++g) {
        // Group g fills the output channels g, g + groups, g + 2 * groups and so on. With 6
        // channels in 2 groups, channels 0, 1, 2 go to 0, 2, 4 and channels 3, 4, 5 to 1, 3, 5, so
        // the output holds 0, 3, 1, 4, 2, 5.
        const View to = out.every(kAxisC, g, groups, each);
        if (copy(in.part(kAxisC, g * each, each), to) != NetStatus::ok) return NetStatus::invalid;
    }
    return NetStatus::ok;
}

// Doesn't look at the data type itself; the operator below lets only floats through to it.
NetStatus mf_TovN_ShuffleChannelConcat_Quant_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ShuffleChannelConcat_Quant_OpEnv_Neon_FL";
    constexpr uint32_t kInputs = 2;
    const auto& op = *at<ShuffChannelConcatOp>(net, offset);
    if (op.concat_axis != kAxisC) {
        return fail({kName, 84}, NetStatus::unsupported,
                    "[ERROR] Unsupported Axis (%d) in ShuffleChannelConcat.\n",
                    static_cast<int>(op.concat_axis));
    }
    // The number is fixed because the output's channels are dealt out in twos.
    if (op.bottoms.count != kInputs) {
        return fail({kName, 90}, NetStatus::unsupported,
                    "[ERROR] Unsupported input number (%d) in ShuffleChannelConcat.\n",
                    static_cast<int>(op.bottoms.count));
    }
    const View out = view(top(net, op));
    if (out.size[kAxisN] < 1) return NetStatus::ok;
    for (uint32_t i = 0; i < kInputs; ++i) {
        const View in = view(bottom(net, op, i));
        // With 8 output channels, input 0 fills 0, 2, 4, 6 and input 1 fills 1, 3, 5, 7. Each
        // input has to supply half of the channels.
        const View to = out.every(kAxisC, static_cast<int>(i), kInputs, out.size[kAxisC] / 2);
        if (copy(in, to) != NetStatus::ok) {
            return fail({kName, 97}, NetStatus::invalid, "[ERROR] mf_TovN_ShuffleChannelConcat_Neon_FL");
        }
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_ShuffleChannelConcat_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ShuffleChannelConcat_OpEnv_Neon_run";
    const auto& op = *at<ShuffChannelConcatOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    // Refuses axes beyond kAxisH before the data type is looked at. Smaller ones other than kAxisC
    // get past this test and are refused by the function called at the end.
    if (op.concat_axis > kAxisH)
        return portable::refuse("Error: invalid concat_axis", NetStatus::unsupported);
    if (holds<uint8_t>(in)) {
        return fail({kName, 140}, NetStatus::invalid,
                    "[ERROR] Unsupported Data Type (U8) in ShuffleChannelConcat");
    }
    if (!holds<float>(in)) {
        // The input may be null here, and its type is then reported as 0.
        return fail({kName, 145}, NetStatus::unsupported,
                    "[ERROR] Unsupported Data Type (%d) in ShuffleChannelConcat\n",
                    in ? static_cast<int>(in->data_type) : 0);
    }
    return trace(mf_TovN_ShuffleChannelConcat_Quant_OpEnv_Neon_FL(net, openv, offset), {kName, 134},
                 "[ERROR] mf_TovN_ShuffleChannelConcat_Quant_OpEnv_Neon_FL");
}

/// Four channels become squares of 2 x 2 pixels.
NetStatus mf_TovN_DepthToSpace_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_DepthToSpace_OpEnv_Neon_run";
    auto& op = *at<DepthToSpaceOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    // Bytes are an error with a message, while other types that aren't floats are passed over with
    // kSkipped.
    if (holds<uint8_t>(in)) {
        return fail({kName, 119}, NetStatus::unsupported, "[ERROR]: Unsupported data type in depth2space.");
    }
    if (!holds<float>(in)) return kSkipped;
    // Only squares of 2 x 2 are accepted: 4 channels of 3 x 5 become one of 6 x 10.
    if (op.block_size != 2) {
        return fail({kName, 113}, NetStatus::unsupported,
                    "[ERROR]: Unsupported block size = %d in depth2space.\n",
                    static_cast<int>(op.block_size));
    }
    return portable::depthToSpace(net, op);
}
