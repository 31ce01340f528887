/*
 * Joins tensors along channels, rows or columns. Both types go through forInputs, which gives each
 * input its part of the output and checks that the parts fit. Floats are copied and the joined
 * result then gets the operator's activation; bytes are brought to the output's scale while they
 * are written and get none.
 */
#include "nn/vector/concat.h"

#include <iterator>

#include "nn/graph/move.h"
#include "nn/vector/relu.h"

namespace tov::nn::vector {
namespace {

constexpr const char *kName = "mf_TovN_ConcatCommon_Neon_FL", *kRunName = "mf_TovN_Concat_OpEnv_Neon_run";

/// join(i, input, part of `out`) for each input. All of the output must be covered.
template <class Join>
NetStatus forInputs(TovN_Net_Stru* net, const TovN_Op_Stru& op, const View& out, int axis, Join join) {
    // Where the next input begins. Inputs with 3 and 5 channels start at 0 and 3 and end at 8,
    // which must be the size of the output.
    int first = 0;
    for (uint32_t i = 0; i < op.bottoms.count; ++i) {
        const View in = view(bottom(net, op, i));
        const View part = out.part(axis, first, in.size[static_cast<size_t>(axis)]);
        // The other axes must agree, as must the width of an element. Inputs are checked one at a
        // time, so those before a bad one have already been written when this fails.
        if (!in.data || !part.data || in.elementBytes != out.elementBytes || in.size != part.size) {
            return NetStatus::invalid;
        }
        NN_TRY(join(i, in, part));
        first += in.size[static_cast<size_t>(axis)];
    }
    // Inputs that fill only a part are an error, too, though they have been joined by then.
    return first == out.size[static_cast<size_t>(axis)] ? NetStatus::ok : NetStatus::invalid;
}

/// Brings the bytes of one input to the output's scale. Within a row, groups of eight and what is left are
/// rounded differently where columns are joined.
struct Rescale {
    float scale, zeroOut;
    int zeroIn;
    bool byColumns;

    void operator()(const uint8_t* __restrict in, uint8_t* __restrict out, int count) const {
        // Bytes may alias the members, copies of them not.
        const auto [factor, zero, from, columns] = *this;
        // Only joining columns leaves a rest: 20 columns give 16 and 4. Otherwise the first loop
        // does the whole row.
        const int grouped = columns ? count / 8 * 8 : count;
        for (int x = 0; x < grouped; ++x) {
            // With factor 0.5, zero points 10 and 3 and a byte of 50 this is 3.5 + 0.5 * 40 = 23.5
            // before toByte.
            out[x] = toByte((zero + 0.5f) + factor * static_cast<float>(in[x] - from));
        }
        for (int x = grouped; x < count; ++x) {
            // The same sum, added in another order. Floats may round differently, so the loops
            // can't simply be merged.
            out[x] = toByte(factor * static_cast<float>(in[x] - from) + zero + 0.5f);
        }
    }
};

NetStatus joinBytes(TovN_Net_Stru* net, const ConcatOp& op, int axis) {
    const TovN_Blob_Stru* const blob = top(net, op);
    // Each input has a multiplier of its own in an array of fixed size, which limits how many can
    // be joined.
    if (!holds<uint8_t>(blob) || op.bottoms.count > std::size(op.multipliers)) return NetStatus::invalid;
    return forInputs(net, op, view(blob), axis, [&](uint32_t i, const View& in, const View& out) {
        // The shift is common to all inputs; multiplier and zero point are each input's own.
        const Rescale rescale{scaleOf(op.multipliers[i], op.shift),
                              static_cast<float>(portable::zeroOf<uint8_t>(blob)),
                              portable::zeroOf<uint8_t>(bottom(net, op, i)), axis == kAxisW};
        for (int n = 0; n < in.size[kAxisN]; ++n) {
            for (int c = 0; c < in.size[kAxisC]; ++c) {
                const uint8_t* from = in.data + n * in.step[kAxisN] + c * in.step[kAxisC];
                uint8_t* to = out.data + n * out.step[kAxisN] + c * out.step[kAxisC];
                for (int y = 0; y < in.size[kAxisH]; ++y) {
                    rescale(from, to, in.size[kAxisW]);
                    // Rows are reached by their steps, so either side may have gaps between them.
                    from += in.step[kAxisH];
                    to += out.step[kAxisH];
                }
            }
        }
        return NetStatus::ok;
    });
}

}  // namespace

NetStatus runConcat(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<ConcatOp>(net, offset);
    // Batches can't be joined.
    if (op.axis < kAxisC || op.axis > kAxisW) {
        return fail({kRunName, 1}, NetStatus::unsupported, "[ERROR] The unsupported axis of concat (%d).\n",
                    static_cast<int>(op.axis));
    }
    // The first input decides on the way. If a later one has elements of another width, forInputs
    // refuses it.
    if (holds<uint8_t>(bottom(net, op))) return joinBytes(net, op, static_cast<int>(op.axis));
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const NetStatus status = mf_TovN_ConcatCommon_Neon_FL(net, listAt(net, op.tops, 0), offset, op.axis);
    return status == NetStatus::ok ? status : fail({kRunName, 2}, status, "[ERROR]: %s", kName);
}

}  // namespace tov::nn::vector

using namespace tov::nn;
using namespace tov::nn::vector;

NetStatus mf_TovN_Concat_Neon_FL(TovN_Net_Stru* net, uint32_t top, uint32_t op, uint32_t rank,
                                 uint32_t axis) {
    constexpr uint32_t kRank = 3;
    // Here axes are counted from the channels on: 0 is channels, 1 rows and 2 columns.
    if (rank != kRank || axis >= kRank) return NetStatus::invalid;
    return forInputs(net, *at<ConcatOp>(net, op), view(at<TovN_Blob_Stru>(net, top)),
                     static_cast<int>(axis + kAxisC),
                     [](uint32_t, const View& in, const View& out) { return copy(in, out); });
}

NetStatus mf_TovN_ConcatCommon_Neon_FL(TovN_Net_Stru* net, uint32_t top, uint32_t offset, uint32_t axis) {
    const auto& op = *at<ConcatOp>(net, offset);
    // An axis before the channels wraps round to a huge unsigned number, which the check of the
    // axis then refuses.
    const NetStatus status = mf_TovN_Concat_Neon_FL(net, top, offset, 3, axis - kAxisC);
    if (status != NetStatus::ok) {
        return fail({kName, 1}, status, "[ERROR]: mf_TovN_Concat_Neon_FL for Channel.");
    }
    // Works on the whole output at once, so all inputs have to be in place first.
    return activate(net, op, op.activation, tensor<float>(at<TovN_Blob_Stru>(net, top)),
                    {kName, "[ERROR]", "Eltwise", 2, 3, 4});
}
