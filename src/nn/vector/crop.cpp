/*
 * Cuts windows out of batches of images, and turns and scales colour pictures. An entry point
 * looks at the element type of the input and picks the byte or float operator. For crops, that
 * operator checks the window once against the tensors, then fills a parameter record for each
 * image and calls a kernel that copies rows. Rotation goes to the portable code instead, for bytes
 * only. Failures are traced on the way back up.
 */
#include "nn/vector/crop.h"

#include <algorithm>

#include "nn/portable/turn.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

// Row distances count elements, not bytes, and may be larger than the width; what lies in the gaps
// of the output stays untouched.
template <class T>
void copyRows(const T* in, ptrdiff_t inRow, int rows, int width, T* out, ptrdiff_t outRow) {
    for (int y = 0; y < rows; ++y) std::copy_n(in + y * inRow, width, out + y * outRow);
}

// What a failure reports: the routine's name and one place each for an odd size and for a layout
// that isn't served. It lets both element types share one implementation.
struct Lines {
    const char* routine;
    int odd, layout;
};

template <class Record>
NetStatus crop(const Record& p, ptrdiff_t outRow, const Lines& l) {
    // The offset of the window's first pixel within a plane. It is the same for each plane of a
    // planar image, but not for chroma, which has half the rows.
    const ptrdiff_t inRow = p.inRow, corner = p.top * inRow + p.left;
    if (p.layout == TOVN_LAYOUT_NV21 || p.layout == TOVN_LAYOUT_NV12) {
        // A chroma pair serves 2x2 pixels, so an odd size would split one.
        if (p.height % 2 != 0 || p.width % 2 != 0) {
            return fail({l.routine, l.odd}, NetStatus::invalid,
                        "[ERROR] The height and width of the cropped image should be even in crop");
        }
        copyRows(p.in + corner, inRow, p.outHeight, p.outWidth, p.out, outRow);
        // Chroma has half as many rows, but each is as wide in bytes as a luma row, as pairs are
        // interleaved. Halving and doubling `left` keeps the start on the first byte of a pair:
        // top 6 and left 5 begin at chroma row 3, byte 4.
        copyRows(p.in + p.inPlane + p.top / 2 * inRow + p.left / 2 * 2, inRow, p.height / 2, p.width,
                 p.out + p.outPlane, outRow);
        return NetStatus::ok;
    }
    if (p.layout != TOVN_LAYOUT_NCHW) {
        return fail({l.routine, l.layout}, NetStatus::invalid, "[ERROR] The input data layout in crop.");
    }
    // The channel count is the output's, so a crop may drop the last channels of the input. The
    // products are widened before they are formed, as large images could overflow 32 bits.
    for (int c = 0; c < p.outChannels; ++c) {
        copyRows(p.in + ptrdiff_t{c} * p.inPlane + corner, inRow, p.outHeight, p.outWidth,
                 p.out + ptrdiff_t{c} * p.outPlane, outRow);
    }
    return NetStatus::ok;
}

/// Whether the window lies inside the input, and the output has its size.
template <class T>
bool fits(const CropOp& op, uint32_t layout, const Tensor<T>& in, const Tensor<T>& out) {
    // Subtracting the count instead of adding it to `first` keeps a huge offset from overflowing.
    // A window larger than the input makes the right side negative, which no valid offset
    // satisfies.
    const auto inside = [](int first, int count, int size) { return first >= 0 && first <= size - count; };
    const bool pairs = layout == TOVN_LAYOUT_NV21 || layout == TOVN_LAYOUT_NV12;
    // Chroma is copied by the operator's crop size and luma by the output's, so for pairs the two
    // must agree, or chroma would be written beyond its rows. The two channels are the luma plane
    // and the plane of pairs.
    return in && out && in.n == out.n && out.c <= in.c && inside(op.offset_y, out.h, in.h) &&
           inside(op.offset_x, out.w, in.w) &&
           (!pairs || (out.c == 2 && op.crop_h == out.h && op.crop_w == out.w));
}

/// kernel(image of the input, image of the output) for all of a batch.
template <class T, class Kernel>
NetStatus cropAll(TovN_Net_Stru* net, const CropOp& op, Place place, const char* message, Kernel kernel) {
    const TovN_Blob_Stru* const blob = bottom(net, op);
    const auto in = tensor<T>(blob), out = tensor<T>(top(net, op));
    // An empty batch succeeds before sizes are compared.
    if (out.n < 1) return NetStatus::ok;
    if (!fits(op, blob->layout, in, out)) return NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        // The first image that fails ends the batch; those before it are already written.
        NN_TRY(trace(kernel(in, out, in.planeAt(n, 0), out.planeAt(n, 0), blob->layout), place, message));
    }
    return NetStatus::ok;
}

}  // namespace

NetStatus mf_TovN_Crop_Neon_U8(const TovN_CropParamU8_Stru* p) {
    return crop(*p, p->outRow, {"mf_TovN_Crop_Neon_U8", 56, 80});
}
NetStatus mf_TovN_Crop_Neon_FL(const TovN_CropParamFL_Stru* p) {
    // The float record has no row distance for the output, so its width takes that place.
    return crop(*p, p->outWidth, {"mf_TovN_Crop_Neon_FL", 55, 79});
}

NetStatus mf_TovN_Crop_Quant_OpEnv_U8_Neon(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    using Bytes = Tensor<uint8_t>;
    const auto& op = *at<CropOp>(net, offset);
    return cropAll<uint8_t>(
        net, op, {"mf_TovN_Crop_Quant_OpEnv_U8_Neon", 263}, "[ERROR] mf_TovN_Crop_Neon_U8",
        [&](const Bytes& in, const Bytes& out, const uint8_t* from, uint8_t* to, uint32_t layout) {
            // The fields are filled by position, so their order must follow the record's. Tensor
            // distances are narrowed to its 32-bit fields.
            const TovN_CropParamU8_Stru p{static_cast<int32_t>(in.row),
                                          static_cast<int32_t>(in.plane),
                                          out.c,
                                          out.h,
                                          out.w,
                                          static_cast<int32_t>(out.row),
                                          static_cast<int32_t>(out.plane),
                                          from,
                                          to,
                                          layout,
                                          op.offset_y,
                                          op.offset_x,
                                          op.crop_h,
                                          op.crop_w};
            return mf_TovN_Crop_Neon_U8(&p);
        });
}

NetStatus mf_TovN_Crop_Quant_OpEnv_FL_Neon(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    using Floats = Tensor<float>;
    const auto& op = *at<CropOp>(net, offset);
    return cropAll<float>(
        net, op, {"mf_TovN_Crop_Quant_OpEnv_FL_Neon", 300}, "[ERROR] mf_TovN_Crop_Neon_FL",
        [&](const Floats& in, const Floats& out, const float* from, float* to, uint32_t layout) {
            // As for bytes, but without the output's row distance: the output must have packed
            // rows.
            const TovN_CropParamFL_Stru p{static_cast<int32_t>(in.row),
                                          static_cast<int32_t>(in.plane),
                                          out.c,
                                          out.h,
                                          out.w,
                                          static_cast<int32_t>(out.plane),
                                          from,
                                          to,
                                          layout,
                                          op.offset_y,
                                          op.offset_x,
                                          op.crop_h,
                                          op.crop_w};
            return mf_TovN_Crop_Neon_FL(&p);
        });
}

NetStatus mf_TovN_Crop_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Crop_OpEnv_Neon_run";
    // Only the input's type is looked at; the output is then read as the same type.
    const TovN_Blob_Stru* const in = bottom(net, *at<CropOp>(net, offset));
    if (holds<uint8_t>(in)) {
        return trace(mf_TovN_Crop_Quant_OpEnv_U8_Neon(net, openv, offset), {kName, 338},
                     "[ERROR] mf_TovN_Crop_Quant_OpEnv_U8_Neon");
    }
    if (holds<float>(in)) {
        return trace(mf_TovN_Crop_Quant_OpEnv_FL_Neon(net, openv, offset), {kName, 356},
                     "[ERROR] mf_TovN_Crop_Quant_OpEnv_FL_Neon");
    }
    return fail({kName, 363}, NetStatus::unsupported, "Error: Unsupported data element type in Crop.");
}

NetStatus mf_TovN_Crop_Rotate_Resize_OpEnv_U8_NEON(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr int kColours = 3;
    const auto& op = *at<CropRotateResizeOp>(net, offset);
    const auto in = tensor<uint8_t>(bottom(net, op)), out = tensor<uint8_t>(top(net, op));
    if (in.n < 1) return NetStatus::ok;
    if (!in || !out || in.n != out.n || in.c != kColours || out.c != kColours) return NetStatus::invalid;
    // The turn depends on the operator and the output size alone, so one serves the whole batch.
    const portable::Turn turn(op, out.h, out.w);
    for (int n = 0; n < in.n; ++n) {
        portable::turn(turn, planesAt(in.planeAt(n, 0), in.c, in.h, in.w, in.row, in.plane),
                       planesAt(out.planeAt(n, 0), out.c, out.h, out.w, out.row, out.plane));
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_Crop_Rotate_Resize_OpEnv_FL_NEON() {
    return fail({"mf_TovN_Crop_Rotate_Resize_OpEnv_FL_NEON", 241}, NetStatus::unsupported,
                "[ERROR] Unsupported Crop_Rotate_Resize(FL_NEON)");
}

NetStatus mf_TovN_Crop_Rotate_Resize_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Crop_Rotate_Resize_OpEnv_Neon_run";
    const auto& op = *at<CropRotateResizeOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    // Floats are answered first, whatever the output holds, so they come back as unsupported.
    // Bytes with an output of another type are invalid.
    if (holds<float>(in)) {
        return trace(mf_TovN_Crop_Rotate_Resize_OpEnv_FL_NEON(), {kName, 293},
                     "[ERROR] mf_TovN_Crop_Rotate_Resize_OpEnv_FL_NEON.");
    }
    if (!holds<uint8_t>(in) || !holds<uint8_t>(top(net, op))) {
        return fail({kName, 300}, NetStatus::invalid,
                    "[ERROR] Wrong input data type in Crop_Rotate_Resize_Neon_forward.");
    }
    return mf_TovN_Crop_Rotate_Resize_OpEnv_U8_NEON(net, openv, offset);
}
