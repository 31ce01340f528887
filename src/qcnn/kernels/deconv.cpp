/*
 * Spreads input maps over output maps: products of pixels and taps are added up where they land.
 * The layer functions and the fixed-size ones go through deconvolveGroups, which derives the
 * output size, refuses a mismatch and hands shares of the maps to deconvolve. That writes the
 * products for a batch of output maps to a buffer, sets the output planes to their bias and lets
 * addTap add the products. col2im_c_Sgl uses addTap too, on products that its caller supplies.
 * Since addTap only adds, a plane needs its starting values before the first tap. sgemm_neon_Sgl
 * and the weight copy stand apart.
 */
#include "qcnn/kernels/deconv.h"

#include <algorithm>

#include "base/buf.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"
#include "tensor/convolve.h"
#include "tensor/tiles.h"

namespace tov {
namespace {

/// How an input pixel spreads: tap (i, j) of pixel (x, y) falls on output pixel (x strideX - left + i
/// dilationX, y strideY - top + j dilationY).
using Spread = Window;

/// One tap of all input pixels.
void addTap(const float* __restrict values, int inHeight, int inWidth, const Spread& s, int tap,
            const Maps<float>& out) {
    // Taps are numbered row by row: in a kernel 3 wide, tap 5 is row 1, column 2. With dilation 1
    // and a border of 1 it lands 0 rows down and 1 column across.
    const int down = tap / s.width * s.dilationY - s.top, across = tap % s.width * s.dilationX - s.left;
    // The first x that doesn't fall left of the output, rounded up: across = -3 with stride 2
    // gives 2, since pixel 1 would land on -1 and pixel 2 lands on 1.
    const int first = across >= 0 ? 0 : (-across + s.strideX - 1) / s.strideX;
    // One past the last x that still lands inside: width 8, across 1 and stride 2 give 4, as pixel
    // 3 lands on 7. A tap wholly to the right needs its own case, because -1 / 2 + 1 would give 1
    // instead of 0.
    const int end = across >= out.width ? 0 : std::min(inWidth, (out.width - 1 - across) / s.strideX + 1);
    for (int y = 0; y < inHeight; ++y, values += inWidth) {
        const int to = y * s.strideY + down;
        // Rows that fall into the cut border are dropped; the loop header still moves `values` on
        // to the next row.
        if (to < 0 || to >= out.height) continue;
        float* __restrict const row = out.row(0, to) + across;
        // With stride 1 the targets are adjacent, which lets this loop work on whole vectors.
        if (s.strideX == 1) {
            for (int x = first; x < end; ++x) row[x] += values[x];
        } else {
            for (int x = first; x < end; ++x) row[static_cast<ptrdiff_t>(x) * s.strideX] += values[x];
        }
    }
}

/// Every input pixel is first multiplied by all taps, as a convolution of single pixels with one output map
/// for each tap; these maps are then added up where they fall.
Status deconvolve(Maps<const float> in, const Spread& s, const float* weights, const float* bias,
                  Maps<float> out) {
    constexpr int kMapsAtOnce = 32;
    // Small kernels share a pass: 9 taps give 3 output maps at once. Above 32 taps the quotient is
    // 0, so one map is the minimum.
    const int taps = s.taps(), pixels = in.height * in.width, atOnce = std::max(1, kMapsAtOnce / taps);
    const auto factors = Buf<float>::alloc(int64_t{atOnce} * taps * in.count);
    const auto products = Buf<float>::alloc(int64_t{atOnce} * taps * pixels);
    // Both buffers are tested before anything is written, so a failure here leaves these output
    // maps as they were.
    if (!factors || !products) return Status::noMemory;
    for (int first = 0; first < out.count; first += atOnce) {
        const int n = std::min(atOnce, out.count - first);
        // Weights arrive by output, input and tap, but the convolution wants a row for each output
        // and tap with the inputs side by side. With 4 taps and 3 inputs, output 1, input 0, tap 2
        // goes to (1 * 4 + 2) * 3 = 18. `weights` runs on across batches, so this loop order must
        // stay.
        for (int o = 0; o < n; ++o) {
            for (int i = 0; i < in.count; ++i) {
                for (int t = 0; t < taps; ++t) factors[(int64_t{o} * taps + t) * in.count + i] = *weights++;
            }
        }
        TOV_TRY(convolve(in, {}, 1, factors.data(), nullptr,
                         {products.data(), n * taps, in.height, in.width, pixels, in.width}));
        for (int o = 0; o < n; ++o) {
            const Maps<float> plane = out.part(first + o, 1);
            // The bias goes in here, once for each pixel. Added to the products, it would count as
            // often as taps overlap.
            for (int y = 0; y < out.height; ++y) {
                std::fill_n(plane.row(0, y), out.width, bias ? bias[first + o] : 0.0f);
            }
            for (int t = 0; t < taps; ++t) {
                addTap(products.data() + (int64_t{o} * taps + t) * pixels, in.height, in.width, s, t, plane);
            }
        }
    }
    return Status::ok;
}

// Side of the output before any border is cut: 3 pixels, 4 taps, stride 2 and dilation 1 give 2 *
// 2 + 3 + 1 = 8.
int64_t fullSide(int side, int kernel, int dilation, int stride) {
    return int64_t{stride} * (side - 1) + int64_t{dilation} * (kernel - 1) + 1;
}

/// Each of the groups makes its share of the output maps from its share of the input maps.
uint32_t deconvolveGroups(const QCNNIMG& in, const QCNNMAT& kernel, const QCNNVECT& bias, const QCNNPAD& pad,
                          const QCNNDECONVPARAM& p, const QCNNIMG& out, int groups) {
    // Must precede the geometry: addTap divides by strideX.
    if (std::min({p.iKnlHgt, p.iKnlWth, p.iStrideHgt, p.iStrideWth, p.iDilationHgt, p.iDilationWth}) < 1) {
        return 532;
    }
    // The border counts only when enPadTerm is 1; otherwise its four sizes are ignored.
    const bool cut = pad.enPadTerm == 1;
    const int64_t height = fullSide(in.iImgHgt, p.iKnlHgt, p.iDilationHgt, p.iStrideHgt) -
                           (cut ? int64_t{pad.iPadTop} + pad.iPadBottom : 0);
    const int64_t width = fullSide(in.iImgWth, p.iKnlWth, p.iDilationWth, p.iStrideWth) -
                          (cut ? int64_t{pad.iPadLeft} + pad.iPadRight : 0);
    // The bottom and right borders matter only for this size. Spread doesn't hold them, since
    // addTap drops whatever lands beyond the output.
    if (out.iImgHgt != height || out.iImgWth != width) return 532;
    const Spread spread{.height = p.iKnlHgt,
                        .width = p.iKnlWth,
                        .strideY = p.iStrideHgt,
                        .strideX = p.iStrideWth,
                        .dilationY = p.iDilationHgt,
                        .dilationX = p.iDilationWth,
                        .top = cut ? pad.iPadTop : 0,
                        .left = cut ? pad.iPadLeft : 0};
    // With 6 input maps, 4 output maps and 2 groups, each group turns 3 maps into 2, and the
    // weights of group 1 start after 2 * 3 kernels.
    const int from = in.iImgChnl / groups, to = out.iImgChnl / groups;
    for (int g = 0; g < groups; ++g) {
        const Status status =
            deconvolve(mapsOf(in).part(g * from, from), spread,
                       kernel.pfMatData + static_cast<ptrdiff_t>(g) * to * from * spread.taps(),
                       p.iBiasTerm == 1 ? bias.pfVectData + g * to : nullptr, mapsOf(out).part(g * to, to));
        if (status != Status::ok) {
            QCNN_LOG("pfTmpknlData: %p \n", nullptr);
            return 531;
        }
    }
    return 0;
}

// Returns 0 if the layer may run. An unknown enFramework is reported before missing weights.
uint32_t refusal(const QCNNMAT& kernel, const QCNNDECONVPARAM& p) {
    if (p.enFramework != 0xAA && p.enFramework != 0xBB) {
        QCNN_LOG("Deconv Net Frame Error \n");
        return 532;
    }
    if (!kernel.pfMatData) {
        QCNN_LOG("stKnlMat_qcnn.pfMatData: %p \n", kernel.pfMatData);
        return 531;
    }
    return 0;
}

/// Whether this is a whole layer in which each channel has its own 4 x 4 taps.
bool isDepthwise4x4S2(const QCNNIMG& in, const QCNNDECONVPARAM& p, const QCNNIMG& out) {
    return p.iKnlHgt == 4 && p.iKnlWth == 4 && p.iStrideHgt == 2 && p.iStrideWth == 2 &&
           p.iGroup == in.iImgChnl && p.iGroup == out.iImgChnl;
}

// Only the fields that deconvolveGroups reads are set. The empty border has enPadTerm 0, so
// nothing is cut: K = 2 and S = 2 turn 5 pixels into 10, and another output size returns 532.
template <int K, int S>
uint32_t deconvolveFixed(const QCNNIMG& in, const QCNNMAT& kernel, const QCNNVECT& bias, int biasTerm,
                         const QCNNIMG& out, int groups = 1) {
    QCNNDECONVPARAM p = {};
    p.iKnlHgt = p.iKnlWth = K;
    p.iStrideHgt = p.iStrideWth = S;
    p.iDilationHgt = p.iDilationWth = 1;
    p.iBiasTerm = biasTerm;
    return deconvolveGroups(in, kernel, bias, {}, p, out, groups);
}

}  // namespace
}  // namespace tov

#define DECONVOLUTION_ARGS                                                              \
    const QCNNIMG *in, const QCNNMAT *kernel, const QCNNVECT *bias, const QCNNPAD *pad, \
        const QCNNDECONVPARAM *param, const QCNNIMG *out

uint32_t qcDeconv_c_Sgl(DECONVOLUTION_ARGS) {
    if (!kernel->pfMatData) {
        QCNN_LOG("stKnlMat_qcnn.pfMatData: %p\n", kernel->pfMatData);
        return 531;
    }
    const int groups = param->iGroup;
    // The test for groups below 1 must come first, as a remainder by 0 is undefined; the log
    // arguments take the same care.
    if (groups < 1 || in->iImgChnl % groups || out->iImgChnl % groups) {
        QCNN_LOG("InCh/group: %d, OutCh/group: %d\n", groups < 1 ? in->iImgChnl : in->iImgChnl % groups,
                 groups < 1 ? out->iImgChnl : out->iImgChnl % groups);
        return 532;
    }
    return tov::deconvolveGroups(*in, *kernel, *bias, *pad, *param, *out, groups);
}
uint32_t qcDeconv_neon_Sgl(DECONVOLUTION_ARGS) {
    if (const uint32_t word = tov::refusal(*kernel, *param)) return word;
    // Dilated layers take the general path, which honours iGroup.
    if (param->iDilationHgt != 1 || param->iDilationWth != 1) {
        return qcDeconv_c_Sgl(in, kernel, bias, pad, param, out);
    }
    // Apart from the depthwise case, the layer is computed as one group, with a kernel for each
    // pair of input and output maps.
    const int groups = tov::isDepthwise4x4S2(*in, *param, *out) ? param->iGroup : 1;
    return tov::deconvolveGroups(*in, *kernel, *bias, *pad, *param, *out, groups);
}
uint32_t tovDeConvInter_neon(DECONVOLUTION_ARGS) {
    // Without groups there is nothing to do: this returns 0 and leaves the output untouched.
    if (param->iGroup < 1) return 0;
    uint32_t word = tov::refusal(*kernel, *param);
    if (!word) word = tov::deconvolveGroups(*in, *kernel, *bias, *pad, *param, *out, param->iGroup);
    // Logged in hexadecimal, so 532 appears as 214.
    if (word) QCNN_LOG("%x \n", word);
    return word;
}

// Variadic because the template arguments contain a comma.
#define FIXED(name, ...)                                                                            \
    uint32_t name(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias, int32_t biasTerm, \
                  const QCNNIMG* out) {                                                             \
        return tov::deconvolveFixed<__VA_ARGS__>(*in, *kernel, *bias, biasTerm, *out);              \
    }
FIXED(qcDeConv2x2S2_Sgl, 2, 2)
FIXED(qcDeConv3x3S1_Sgl, 3, 1)
FIXED(qcDeConv3x3S2_Sgl, 3, 2)
FIXED(qcDeConv4x4S1_Sgl, 4, 1)
FIXED(qcDeConv4x4S2_Sgl, 4, 2)
FIXED(qcDeConv4x4S4_Sgl, 4, 4)
uint32_t qcDeConv4x4S2_dp(const QCNNIMG* in, const QCNNMAT* kernel, const QCNNVECT* bias, int32_t biasTerm,
                          const QCNNIMG* out, int32_t channels) {
    // `channels` becomes the number of groups; below 1 it returns before anything is divided by
    // it.
    return channels < 1 ? 0 : tov::deconvolveFixed<4, 2>(*in, *kernel, *bias, biasTerm, *out, channels);
}

void sgemm_neon_Sgl(const float* a, const float* b, float* r, int32_t m, int32_t k, int32_t n) {
    using tov::kBlockColumns;
    // Copies a block of b into rows of kBlockColumns floats. A narrower block is filled up with
    // zeros, so that no old buffer contents enter the product.
    const auto columns = [=](int row, int depth, int column, int width, float* buffer) {
        for (int i = 0; i < depth; ++i) {
            float* const end = std::copy_n(b + static_cast<ptrdiff_t>(row + i) * n + column, width,
                                           buffer + i * kBlockColumns);
            std::fill(end, buffer + (i + 1) * kBlockColumns, 0.0f);
        }
        return tov::Rows{buffer, kBlockColumns};
    };
    tov::multiplyColumns<tov::Rounding::separate>(m, k, n, {a, k}, nullptr, columns, r, n);
}

void col2im_c_Sgl(const float* columns, int32_t channels, int32_t height, int32_t width, int32_t kernelHeight,
                  int32_t kernelWidth, int32_t padTop, int32_t padBottom, int32_t padLeft, int32_t padRight,
                  int32_t strideY, int32_t strideX, float* dst) {
    if (strideY < 1 || strideX < 1) return;
    // The number of window positions, which is the matrix's layout: height 5, 3 taps, borders 1 +
    // 1 and stride 2 give 4 / 2 + 1 = 3.
    const int inHeight = (height - kernelHeight + padTop + padBottom) / strideY + 1;
    const int inWidth = (width - kernelWidth + padLeft + padRight) / strideX + 1;
    const tov::Spread spread{.height = kernelHeight,
                             .width = kernelWidth,
                             .strideY = strideY,
                             .strideX = strideX,
                             .top = padTop,
                             .left = padLeft};
    for (int c = 0; c < channels; ++c, dst += static_cast<ptrdiff_t>(height) * width) {
        std::fill_n(dst, static_cast<ptrdiff_t>(height) * width, 0.0f);
        for (int tap = 0; tap < spread.taps(); ++tap, columns += static_cast<ptrdiff_t>(inHeight) * inWidth) {
            // The 0 is the step from map to map, which a single map doesn't need.
            tov::addTap(columns, inHeight, inWidth, spread, tap, {dst, 1, height, width, 0, width});
        }
    }
}

uint32_t qcDeconvWeight_caffe2qcnn_Sgl(const float* src, float* dst, int32_t groups, int32_t a, int32_t b,
                                       int32_t kernelHeight, int32_t kernelWidth, int32_t flag) {
    if (!src || !dst) return 531;
    const ptrdiff_t taps = static_cast<ptrdiff_t>(kernelHeight) * kernelWidth;
    for (int g = 0; g < groups; ++g, src += a * b * taps) {
        for (int p = 0; p < a; ++p) {
            for (int q = 0; q < b; ++q) {
                // Whole kernels move and their taps keep their order. With a = 2 and b = 3, p = 1,
                // q = 0 reads kernel 1 under flag 1 and kernel 3 otherwise. `dst` must not overlap
                // `src`, or reordering would overwrite kernels still to be read.
                dst = std::copy_n(src + (flag == 1 ? q * a + p : p * b + q) * taps, taps, dst);
            }
        }
    }
    return 0;
}
