// Operators that cut a region out of a picture and scale, or turn and scale it in one step. Only the first
// image of a batch is read.
#include "nn/graph/scratch.h"
#include "nn/portable/crop.h"
#include "nn/portable/operators.h"
#include "nn/portable/turn.h"

namespace tov::nn::portable {

NetStatus cropResize(TovN_Net_Stru* net, CropResizeOp& op) {
    constexpr int kPlanes = 3;
    if (!holds<uint8_t>(bottom(net, op)) || !holds<uint8_t>(top(net, op))) return NetStatus::invalid;
    if (op.resize_mode > kCropNearest) return NetStatus::invalid;
    const auto in = tensor<uint8_t>(bottom(net, op)), out = tensor<uint8_t>(top(net, op));
    if (in.c < kPlanes || out.c < kPlanes || in.n < 1 || out.n < 1) return NetStatus::invalid;
    if (!cropFits(op.offset_x, op.crop_w, in.w) || !cropFits(op.offset_y, op.crop_h, in.h)) {
        return NetStatus::invalid;
    }
    CropTables tables(scratch(net));
    if (!tables.make(op.resize_mode, op.crop_h, op.crop_w, out.h, out.w)) return NetStatus::noMemory;
    for (int c = 0; c < kPlanes; ++c) {
        const uint8_t* const region = &in.at(0, c, op.offset_y, op.offset_x);
        for (int y = 0; y < out.h; ++y) {
            for (int x = 0; x < out.w; ++x) out.at(0, c, y, x) = tables.sample(region, in.row, x, y);
        }
    }
    return NetStatus::ok;
}

NetStatus cropRotateResize(TovN_Net_Stru* net, CropRotateResizeOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    return forIntegers(inBlob, outBlob, NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(inBlob), out = tensor<T>(outBlob);
        const bool known = in.c == out.c && (in.c == 1 || (in.c == 3 && holds<uint8_t>(inBlob)));
        if (!known || in.n < 1 || out.n < 1) return NetStatus::invalid;
        turn(Turn(op, out.h, out.w), in, out);
        return NetStatus::ok;
    });
}

}  // namespace tov::nn::portable
