/*
 * Works out output sizes for operators on picture planes: scaling, padding, cropping, trading
 * pixels for channels or batches, and converting between YUV and RGB. Most functions turn the
 * first input's sizes straight into the output's. The crop functions first let a second input
 * overwrite the window in the record, and nearest resizing updates its sampling scales there.
 * Operators that divide a size by a block check that it divides evenly before setting the whole
 * shape.
 */
#include "nn/graph/shapes.h"

namespace tov::nn::shapes {
namespace {

int64_t truncated(float v) { return truncSat<int32_t>(v); }

/// A second input carries a window in place of pixels: its N, C, H and W are the window's first column and
/// row, height and width.
template <class Op>
void takeWindow(TovN_Net_Stru* net, Op& op) {
    const TovN_Blob_Stru* const window = bottom(net, op, 1);
    // Without a second input the window already in the record stays in force.
    if (!window) return;
    op.offset_x = window->dims[0];
    op.offset_y = window->dims[1];
    op.crop_h = window->dims[2];
    op.crop_w = window->dims[3];
}

// The test of the unit comes first because a remainder by zero is undefined; a block size of 0 is
// thus refused.
bool multiple(int64_t v, int64_t unit) { return unit > 0 && v % unit == 0; }

constexpr const char* kNotDivisible = "Input height and width dimension should be divisible by: block_size!";

}  // namespace

NetStatus upsampleShape(TovN_Net_Stru* net, UpsampleOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], in[1], in[2] * number(op.stride), in[3] * number(op.stride));
    return NetStatus::ok;
}

NetStatus upsample3dShape(TovN_Net_Stru* net, Upsample3dOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], in[1], in[2] * number(op.factor_h), in[3] * number(op.factor_w));
    top(net, op)->dims[4] = size(in[4] * number(op.factor_d));
    return NetStatus::ok;
}

NetStatus resizeBilinearShape(TovN_Net_Stru* net, ResizeBilinearOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    // Sizes in the record win over scales. A scale is input over output, so 224 rows at scale_h
    // 0.5 become 448.
    if (op.out_h || op.out_w) {
        set(top(net, op), in[0], in[1], number(op.out_h), number(op.out_w));
    } else {
        set(top(net, op), in[0], in[1], truncated(static_cast<float>(in[2]) / op.scale_h),
            truncated(static_cast<float>(in[3]) / op.scale_w));
    }
    return NetStatus::ok;
}

NetStatus resizeNearestShape(TovN_Net_Stru* net, ResizeNearestOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const auto inH = static_cast<float>(in[2]), inW = static_cast<float>(in[3]);
    int64_t h = number(op.out_h), w = number(op.out_w);
    if (!op.out_h && !op.out_w) {
        // Ratios of zero mean that the requested scales haven't been saved yet. This must happen
        // before the scales are overwritten below: 5 rows at 0.75 give 6, after which scale_h
        // holds 5 / 6 when align_corners is 0.
        if (op.ratio_h == 0 && op.ratio_w == 0) {
            // The scales become those that the operator samples with. Worked out from these, the size would
            // change with every run.
            op.ratio_h = op.scale_h;
            op.ratio_w = op.scale_w;
        }
        h = truncated(inH / op.ratio_h);
        w = truncated(inW / op.ratio_w);
    }
    set(top(net, op), in[0], in[1], h, w);
    if (op.align_corners <= 1) {
        // The flag doubles as the number to subtract. With aligned corners the steps between
        // pixels are compared rather than the pixels: 5 rows to 9 give 4 / 8 = 0.5.
        const auto inset = static_cast<float>(op.align_corners);
        op.scale_h = (inH - inset) / (static_cast<float>(h) - inset);
        op.scale_w = (inW - inset) / (static_cast<float>(w) - inset);
    }
    return NetStatus::ok;
}

NetStatus padShape(TovN_Net_Stru* net, PadOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    // The 64-bit parameters keep the sum of a size and two pads from overflowing an int.
    const auto padded = [](int64_t v, int64_t begin, int64_t end) { return v + begin + end; };
    set(top(net, op), padded(in[0], op.pad_n_begin, op.pad_n_end),
        padded(in[1], op.pad_c_begin, op.pad_c_end), padded(in[2], op.pad_h_begin, op.pad_h_end),
        padded(in[3], op.pad_w_begin, op.pad_w_end));
    top(net, op)->dims[4] = size(padded(in[4], op.pad_d_begin, op.pad_d_end));
    return NetStatus::ok;
}

NetStatus makerBorderShape(TovN_Net_Stru* net, MakerBorderOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const auto padded = [](int64_t v, int64_t begin, int64_t end) { return v + begin + end; };
    set(top(net, op), padded(in[0], op.pad_n_begin, op.pad_n_end),
        padded(in[1], op.pad_c_begin, op.pad_c_end), padded(in[2], op.pad_top, op.pad_bottom),
        padded(in[3], op.pad_left, op.pad_right));
    return NetStatus::ok;
}

NetStatus cropShape(TovN_Net_Stru* net, CropOp& op) {
    // This has to run before crop_h and crop_w are read, since a second input replaces them.
    takeWindow(net, op);
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], in[1], op.crop_h, op.crop_w);
    return NetStatus::ok;
}

NetStatus cropResizeShape(TovN_Net_Stru* net, CropResizeOp& op) {
    takeWindow(net, op);
    return sizedShape(net, op);
}

NetStatus cropResizeToRgbShape(TovN_Net_Stru* net, CropResizeToRGBOp& op) {
    // The window decides only what part is read; the output has three channels and the record's
    // out_h and out_w.
    takeWindow(net, op);
    set(top(net, op), bottom(net, op)->dims[0], 3, op.out_h, op.out_w);
    return NetStatus::ok;
}

NetStatus depthToSpaceShape(TovN_Net_Stru* net, DepthToSpaceOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const int64_t block = number(op.block_size);
    // N is written before the checks, so the output has its batch size even when the operator is
    // refused.
    top(net, op)->dims[0] = in[0];
    // Each pixel spreads block x block channels over a square, so C must divide by that: 1x12x4x4
    // with block 2 gives 1x3x8x8.
    if (op.data_format > 1 || !multiple(in[1], block * block)) return NetStatus::invalid;
    set(top(net, op), in[0], in[1] / (block * block), in[2] * block, in[3] * block);
    return NetStatus::ok;
}

NetStatus spaceToDepthShape(TovN_Net_Stru* net, SpaceToDepthOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const int64_t block = number(op.block_size);
    top(net, op)->dims[0] = in[0];
    if (op.data_format != 0) return refuse("unsupported data_format!", NetStatus::invalid);
    // The reverse of depthToSpaceShape: 1x3x8x8 with block 2 gives 1x12x4x4, which needs whole
    // blocks in both directions.
    if (!multiple(in[2], block) || !multiple(in[3], block)) return refuse(kNotDivisible, NetStatus::invalid);
    set(top(net, op), in[0], size(block * block) * int64_t{in[1]}, in[2] / block, in[3] / block);
    return NetStatus::ok;
}

NetStatus batchToSpaceShape(TovN_Net_Stru* net, BatchToSpaceOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const int64_t block = number(op.block_size);
    // Here the batch supplies the pixels: 8x3x4x4 with block 2 gives 2x3x8x8.
    if (!multiple(in[0], block * block)) return NetStatus::invalid;
    set(top(net, op), in[0] / (block * block), in[1], in[2] * block, in[3] * block);
    return NetStatus::ok;
}

NetStatus spaceToBatchShape(TovN_Net_Stru* net, SpaceToBatchOp& op) {
    if (op.bottoms.count != 1 || op.tops.count != 1) {
        return refuse("unsupported Input or Output number!", NetStatus::invalid);
    }
    const int32_t* const in = bottom(net, op)->dims;
    const int64_t block = number(op.block_size);
    if (!multiple(in[2], block) || !multiple(in[3], block)) return refuse(kNotDivisible, NetStatus::invalid);
    set(top(net, op), size(block * block) * int64_t{in[0]}, in[1], in[2] / block, in[3] / block);
    return NetStatus::ok;
}

NetStatus bilateralSliceShape(TovN_Net_Stru* net, BilateralSliceOp& op) {
    const int32_t* const image = bottom(net, op, 2)->dims;
    // An output channel uses one grid channel per image channel and one more for the offset.
    // Twelve grid channels and a three-channel image with offset give 12 / 4 = 3.
    const int64_t each = int64_t{image[1]} + (op.has_offset ? 1 : 0);
    set(top(net, op), op.batch, div0<int64_t>(op.grid_channels, each), image[2], image[3]);
    return NetStatus::ok;
}

NetStatus nv21ToRgbShape(TovN_Net_Stru* net, NV21ToRGBOp& op) {
    // A 1x1x720x640 input gives 1x3x480x640, as a third of its rows are colour. With any other
    // channel count the height is kept.
    const int32_t* const in = bottom(net, op)->dims;
    // A single channel holds the rows of luma and, below, those of the colours.
    const int64_t h = in[1] == 1 ? int64_t{in[2]} * 2 / 3 : in[2];
    set(top(net, op), in[0], 3, h, in[3]);
    return NetStatus::ok;
}

NetStatus yuyvToRgbShape(TovN_Net_Stru* net, ColorOp& op) {
    // Two bytes of width make one pixel, so a width of 1280 gives 640; rgbToYuyvShape doubles it
    // again.
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], 3, in[2], in[3] >> 1);
    return NetStatus::ok;
}

NetStatus rgbToYuyvShape(TovN_Net_Stru* net, ColorOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], 1, in[2], int64_t{in[3]} * 2);
    return NetStatus::ok;
}

}  // namespace tov::nn::shapes
