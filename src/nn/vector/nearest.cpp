/*
 * Resizes images by repeating or dropping elements, in two ways. For free ratios, tables of source
 * indices are made once and used for every plane; for whole factors, each element is repeated
 * along its row and the finished row is copied downwards. The operators pick their path by the
 * input's element type. Upsampling of floats goes image by image through the same checks and loop
 * as the two entries that take plain pointers, while bytes are checked on their own and then share
 * only the loop.
 */
#include "nn/vector/nearest.h"

#include <algorithm>

#include "nn/graph/resize_table.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// Source index of each output index. With 1 the first and last ones coincide; other numbers but 0 round as
/// well.
void nearestTable(int size, int count, uint32_t alignCorners, int32_t* table) {
    const float scale = resizeScale(size, count, alignCorners == 1);
    for (int i = 0; i < count; ++i) {
        const float at = scale * static_cast<float>(i);
        // At a scale of 0.5, output 3 sits at 1.5: floor takes it to 1, round to 2. In an input of
        // size 2 that would be one past the end, and the clamp brings it back to 1.
        table[i] = std::clamp(static_cast<int32_t>(alignCorners != 0 ? std::round(at) : std::floor(at)), 0,
                              size - 1);
    }
}

template <class T>
NetStatus resizeNearest(TovN_Net_Stru* net, const ResizeNearestOp& op, const Tensor<T>& in,
                        const Tensor<T>& out) {
    // Inputs without rows or columns must be refused before the tables are made, since the clamp
    // there would get an upper bound of -1, below its lower one.
    if (!in || !out || in.n != out.n || in.c != out.c || in.h < 1 || in.w < 1) return NetStatus::invalid;
    // One buffer for both tables: out.w source columns, then out.h source rows.
    const auto table = tov::Buf<int32_t>::alloc(int64_t{out.w} + out.h, scratch(net));
    if (!table) return NetStatus::noMemory;
    const int32_t *const columns = table.data(), *const rows = columns + out.w;
    nearestTable(in.w, out.w, op.align_corners, table.data());
    nearestTable(in.h, out.h, op.align_corners, table.data() + out.w);
    forChannels(out, [&](int n, int c) {
        for (int y = 0; y < out.h; ++y) {
            T* const to = &out.at(n, c, y, 0);
            // The row just written came from the same source row, so it is copied whole instead of
            // being gathered again by column. The test for y keeps this inside the plane: the
            // first row of each plane is always gathered.
            if (y > 0 && rows[y] == rows[y - 1]) {
                std::copy_n(to - out.row, out.w, to);
                continue;
            }
            const T* const from = &in.at(n, c, rows[y], 0);
            for (int x = 0; x < out.w; ++x) to[x] = from[columns[x]];
        }
    });
    return NetStatus::ok;
}

/// out[i] = f(in[i / N]), for a factor that is known now or only at run time.
template <int N, class T, class F>
void stretch(const T* in, int width, int factor, T* __restrict out, F f) {
    // A constant N gives the compiler a fixed count for the inner loop, while 0 stands for the
    // factor passed in. With a factor of 3, the values 5, 7 become 5, 5, 5, 7, 7, 7, and f runs
    // once for each input.
    const int times = N > 0 ? N : factor;
    for (int x = 0; x < width; ++x) {
        const T value = f(in[x]);
        for (int i = 0; i < times; ++i) out[x * times + i] = value;
    }
}

// Checks no sizes itself. Callers must have made sure that out.h is in.h * factorY and out.w is
// in.w * factorX, or rows would be written outside their planes. f gets the value and its channel.
template <class T, class F>
void enlarge(const Tensor<const T>& in, const Tensor<T>& out, int factorX, int factorY, F f) {
    forChannels(out, [&](int n, int c) {
        for (int y = 0; y < in.h; ++y) {
            const T* const from = &in.at(n, c, y, 0);
            T* const to = &out.at(n, c, y * factorY, 0);
            const auto finish = [&](T value) { return f(value, c); };
            factorX == 2 ? stretch<2>(from, in.w, 2, to, finish)
                         : stretch<0>(from, in.w, factorX, to, finish);
            // The first row already went through f, so plain copies complete the group. With a
            // factorY of 3, input row 2 fills output rows 6, 7 and 8.
            for (int i = 1; i < factorY; ++i) std::copy_n(to, out.w, to + i * out.row);
        }
    });
}

// What the messages of the two pointer entries differ in: the name, and a line and a text for each
// of the two checks. The texts are formats that must match the arguments in upsample(): four
// integers for the sizes, two for the multipliers. As they aren't literals there, the compiler
// can't check them.
struct Lines {
    const char* routine;
    int sizes;
    const char* sizesText;
    int multipliers;
    const char* multipliersText;
};

// Common body of the pointer entries. Both checks come before the first write, so a refusal leaves
// the output as it was. The caller chooses the status for it.
NetStatus upsample(const TovN_UpSampleParam_Stru& p, NetStatus refused, const Lines& l) {
    // Sizes have to fit exactly: a width of 5 with a factor of 2 needs an output width of 10, and
    // neither 9 nor 11 will do.
    if (p.factorX < 1 || p.factorY < 1 || p.inWidth * p.factorX != p.outWidth ||
        p.inHeight * p.factorY != p.outHeight) {
        return fail({l.routine, l.sizes}, refused, l.sizesText, p.inWidth, p.outWidth, p.inHeight,
                    p.outHeight);
    }
    if (p.multiplierCount != 1 && p.multiplierCount != p.inChannels) {
        return fail({l.routine, l.multipliers}, refused, l.multipliersText, p.multiplierCount, p.inChannels);
    }
    // The width is passed a second time as the distance between rows: they follow each other
    // without gaps, and only planes may lie further apart.
    enlarge(planesAt(p.in, p.inChannels, p.inHeight, p.inWidth, p.inWidth, p.inPlane),
            planesAt(p.out, p.outChannels, p.outHeight, p.outWidth, p.outWidth, p.outPlane), p.factorX,
            p.factorY, [&](float x, int c) { return x * p.multipliers[p.multiplierCount == 1 ? 0 : c]; });
    return NetStatus::ok;
}

constexpr const char* kOtherChannels =
    "Error: The channel number of input is not equal to the output in upsample.";

NetStatus mf_TovN_UpSample_FLOAT_Neon_OpEnv(TovN_Net_Stru* net, const UpsampleOp& op) {
    constexpr const char* kName = "mf_TovN_UpSample_FLOAT_Neon_OpEnv";
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    if (in.c != out.c) return fail({kName, 174}, NetStatus::invalid, kOtherChannels);
    if (!in || !out || in.n != out.n) return NetStatus::invalid;
    // One multiplier for all channels, handed over by its address with a count of 1.
    const float multiplier = op.scale;
    const int factor = static_cast<int>(op.stride);
    for (int n = 0; n < out.n; ++n) {
        const NetStatus status = mf_TovN_UpSample_C_FL(
            in.planeAt(n, 0), in.c, in.h, in.w, static_cast<int32_t>(in.plane), factor, factor, 1,
            &multiplier, out.planeAt(n, 0), out.c, out.h, out.w, static_cast<int32_t>(out.plane));
        NN_TRY(trace(status, {kName, 214}, "Error: mf_TovN_UpSample_C_FL."));
    }
    return NetStatus::ok;
}

/// Bytes are copied as they are.
NetStatus mf_TovN_Upsample_Quant_Neon_OpEnv(TovN_Net_Stru* net, const UpsampleOp& op) {
    const auto in = tensor<uint8_t>(bottom(net, op)), out = tensor<uint8_t>(top(net, op));
    const int factor = static_cast<int>(op.stride);
    if (in.c != out.c) {
        return fail({"mf_TovN_Upsample_Quant_Neon_OpEnv", 384}, NetStatus::invalid, kOtherChannels);
    }
    // enlarge() relies on this check. The factor is tested by itself because 0 would fit an output
    // of height and width 0.
    const bool fits =
        in && out && in.n == out.n && factor > 0 && in.h * factor == out.h && in.w * factor == out.w;
    if (!fits) return NetStatus::invalid;
    // The same bytes seen as const. The compiler finds T from the exact type Tensor<const T>, so
    // passing the input as it is would not match.
    const Tensor<const uint8_t> from{in.data, in.n,   in.c,     in.h,      in.w,
                                     1,       in.row, in.plane, in.volume, in.item};
    enlarge(from, out, factor, factor, [](uint8_t q, int) { return q; });
    return NetStatus::ok;
}

}  // namespace

// The factors are taken from the record, as in the general entry; the two differ in the refusal
// status and the messages.
NetStatus mf_TovN_UpSample2x2_Neon_FL(const TovN_UpSampleParam_Stru* p) {
    constexpr auto kRefused = static_cast<NetStatus>(100);
    return upsample(
        *p, kRefused,
        {"mf_TovN_UpSample2x2_Neon_FL", 67,
         " In/Out Img size error  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d \n", 73,
         " scale vector lenth error iScaleLth: %d, ImgChl: %d \n"});
}

NetStatus mf_TovN_UpSample_C_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                                int32_t inPlane, int32_t factorX, int32_t factorY, int32_t multiplierCount,
                                const float* multipliers, float* out, int32_t outChannels, int32_t outHeight,
                                int32_t outWidth, int32_t outPlane) {
    // Filled by position, so the order must follow the fields of TovN_UpSampleParam_Stru. Most are
    // of the same integer type, and a swap would compile unnoticed.
    return upsample({in, inChannels, inHeight, inWidth, inPlane, factorX, factorY, multiplierCount,
                     multipliers, out, outChannels, outHeight, outWidth, outPlane},
                    NetStatus::invalid,
                    {"mf_TovN_UpSample_C_FL", 56,
                     "Error: In/Out Img size of upsample  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, "
                     "iOutImgHgt: %d \n",
                     63, "Error: scale vector lenth of upsample  iScaleLth: %d, ImgChl: %d \n"});
}

NetStatus mf_TovN_Upsample_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Upsample_OpEnv_Neon_run";
    const auto& op = *at<UpsampleOp>(net, offset);
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (holds<float>(in)) {
        return trace(mf_TovN_UpSample_FLOAT_Neon_OpEnv(net, op), {kName, 584},
                     "[ERROR] mf_TovN_UpSample_FLOAT_Neon_OpEnv");
    }
    if (holds<uint8_t>(in)) {
        return trace(mf_TovN_Upsample_Quant_Neon_OpEnv(net, op), {kName, 566},
                     "[ERROR] mf_TovN_Upsample_Quant_Neon_OpEnv");
    }
    return fail({kName, 591}, NetStatus::unsupported, "Error: Unsupported Data Type in Upsample.");
}

NetStatus mf_TovN_ResizeNearest_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ResizeNearest_OpEnv_Neon_run";
    constexpr const char* kFloats = "mf_TovN_ResizeNearestNeighbor_Float_OpEnv_Neon";
    const auto& op = *at<ResizeNearestOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (holds<uint8_t>(in)) return resizeNearest(net, op, tensor<uint8_t>(in), tensor<uint8_t>(out));
    if (!holds<float>(in)) return fail({kName, 418}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    const auto to = tensor<float>(out);
    // An empty batch is a success, whatever its other sizes are.
    if (to.n < 1) return NetStatus::ok;
    NetStatus status;
    // This lower bound of 2 holds for floats only; the byte path above has none.
    if (to.w < 2 || to.h < 2 || to.c != in->dims[1]) {
        status = trace(fail({"mf_TovN_ResizeNearestNeighbor_Neon_FL", 57}, NetStatus::invalid,
                            "Output Image Size Err: %d %d \n", to.h, to.w),
                       {kFloats, 344}, "Error: mf_TovN_ResizeNearestNeighbor_Neon_FL.");
    } else {
        status = resizeNearest(net, op, tensor<float>(in), to);
    }
    if (status == NetStatus::ok) return status;
    // Reached from both branches, so a refused size and a failed resize end in the same message,
    // with the status unchanged.
    return fail({kName, 411}, status, "Error: mf_TovN_ResizeNearestNeighbor_Float_OpEnv_Neon. %d\n",
                static_cast<int>(status));
}

NetStatus mf_TovN_ResizeNearestNeighbor_Quant_Layout_Neon(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<ResizeNearestOp>(net, offset);
    if (!bottom(net, op) || !top(net, op)) return NetStatus::invalid;
    if (bottom(net, op)->layout != TOVN_LAYOUT_NCHW) {
        return portable::refuse("Unsupported data layout in Quant ResizeNearestNeighbor Op!",
                                NetStatus::unsupported);
    }
    // Set only after the input's layout has passed, so a refusal leaves the output's as it was. No
    // elements are touched.
    top(net, op)->layout = TOVN_LAYOUT_NCHW;
    return NetStatus::ok;
}
