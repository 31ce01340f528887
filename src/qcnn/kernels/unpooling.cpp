// Puts pooled values back to where their windows had their maximum.
#include <algorithm>

#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"
#include "qcnn/kernels/pooling.h"

namespace tov {
namespace {

// Half open: `first` belongs to the span and `end` doesn't, so it is empty when both are equal.
struct Span {
    int first, end;
};

/// The part of window i that lies inside.
Span windowSpan(int64_t i, int stride, int kernel, int border, int size) {
    // With stride 2, kernel 3, border 1 and size 6, window 0 covers -1 to 2 and is cut to 0 to 2,
    // while window 3 covers 5 to 8 and is cut to 5 to 6. The 64-bit `i` keeps the product from
    // overflowing.
    const int64_t first = i * stride - border;
    const auto inside = [=](int64_t v) { return static_cast<int>(std::clamp<int64_t>(v, 0, size)); };
    return {inside(first), inside(first + kernel)};
}

/// The first of the largest values, as an offset into the plane.
ptrdiff_t maximumOf(const float* plane, int width, Span rows, Span columns) {
    // Starts at the window's first pixel, so neither span may be empty; the caller skips such
    // windows.
    ptrdiff_t best = static_cast<ptrdiff_t>(rows.first) * width + columns.first;
    for (int y = rows.first; y < rows.end; ++y) {
        for (int x = columns.first; x < columns.end; ++x) {
            const ptrdiff_t i = static_cast<ptrdiff_t>(y) * width + x;
            // The strict comparison keeps the earlier pixel when values are equal.
            if (plane[i] > plane[best]) best = i;
        }
    }
    return best;
}

uint32_t checkParam(const QCNNIMG& pooled, const QCNNIMG& source, const QCNNPOOLPARAM& p) {
    // Strides, kernel and map sizes must be at least 1, and both maps need the same number of
    // channels.
    if (std::min({p.iStrideWth, p.iStrideHgt, p.iKernelWth, p.iKernelHgt, pooled.iImgHgt, pooled.iImgWth,
                  source.iImgHgt, source.iImgWth}) < 1 ||
        pooled.iImgChnl != source.iImgChnl) {
        QCNN_LOG("[ERROR] Pooling parameters in unpooling!\n");
        return 36;
    }
    if (!pooled.pfImgData || !source.pfImgData) {
        QCNN_LOG("[ERROR] The buf of input is NULL in unpooling!\n");
        return 35;
    }
    // A kernel smaller than its stride would leave pixels between the windows that belong to none.
    if (p.iKernelWth < p.iStrideWth || p.iKernelHgt < p.iStrideHgt) return 36;
    const QCNNPAD& pad = p.stPoolPad;
    // Padding that is switched on but zero on all sides is refused as contradictory.
    if (pad.enPadTerm == 1 && !pad.iPadTop && !pad.iPadBottom && !pad.iPadLeft && !pad.iPadRight) {
        QCNN_LOG("[ERROR] The padding parameters of pooling in unpooling!\n");
        return 36;
    }
    return 0;
}

}  // namespace
}  // namespace tov

// The positions of the maxima aren't handed over; they are found again in `source`, the map that
// was pooled, which must therefore still hold its values.
uint32_t qcUnpooling_Common(const QCNNIMG* pooled, const QCNNIMG* source, const QCNNPOOLPARAM* param,
                            const void*, const QCNNIMG* out) {
    if (!pooled->pfImgData || !source->pfImgData || !out->pfImgData) {
        QCNN_LOG("[ERROR] The buf of input or output is NULL in Unpooling_Common!\n");
        return 35;
    }
    // Pixels that receive no value stay 0. The clearing precedes the checks below, so a call they
    // refuse leaves a zeroed output.
    std::fill_n(out->pfImgData, static_cast<ptrdiff_t>(out->iImgChnl) * out->iImgPitch, 0.0f);
    if (!tov::sameShape(*out, *source)) {
        QCNN_LOG("[ERROR] The size of output is error in unpooling!\n");
        return static_cast<uint32_t>(-1);
    }
    // Method 0 is the one accepted here.
    if (param->enPoolMethod != 0) {
        QCNN_LOG("[ERROR] Unsupported Pooling Type!\n");
        return 36;
    }
    const QCNNPAD& pad = param->stPoolPad;
    for (int c = 0; c < source->iImgChnl; ++c) {
        for (int y = 0; y < pooled->iImgHgt; ++y) {
            // Only the leading padding is needed, because windowSpan cuts off whatever passes the
            // far edge.
            const tov::Span rows =
                tov::windowSpan(y, param->iStrideHgt, param->iKernelHgt, pad.iPadTop, source->iImgHgt);
            for (int x = 0; x < pooled->iImgWth; ++x) {
                const tov::Span columns =
                    tov::windowSpan(x, param->iStrideWth, param->iKernelWth, pad.iPadLeft, source->iImgWth);
                // A window outside the map has no place for its value.
                if (rows.first >= rows.end || columns.first >= columns.end) continue;
                // Overlapping windows may share a maximum; the later window's value then replaces
                // the earlier one.
                tov::planeOf(*out,
                             c)[tov::maximumOf(tov::planeOf(*source, c), source->iImgWth, rows, columns)] =
                    tov::planeOf(*pooled, c)[static_cast<ptrdiff_t>(y) * pooled->iImgWth + x];
            }
        }
    }
    return 0;
}

uint32_t qcUnpooling_c(const QCNNIMG* pooled, const QCNNIMG* source, const QCNNPOOLPARAM* param,
                       const void* spare, const QCNNIMG* out) {
    // Checks the parameters before qcUnpooling_Common clears the output, so a refusal here leaves
    // it as it was.
    if (const uint32_t word = tov::checkParam(*pooled, *source, *param)) return word;
    const uint32_t word = qcUnpooling_Common(pooled, source, param, spare, out);
    if (word) QCNN_LOG("[ERROR] qcUnpooling_Common!\n");
    return word;
}
