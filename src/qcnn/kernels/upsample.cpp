// Layers that enlarge maps: repeated pixels, and bilinear ones.
#include <algorithm>

#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// Each pixel `factorX` times, or kFactor times when that is known.
template <int kFactor>
void stretchRow(const float* __restrict in, int width, int factorX, float weight, float* __restrict out) {
    // A kFactor of 0 means that the factor is known only at run time. Otherwise it is a constant,
    // which lets the compiler unroll the inner loop.
    const int factor = kFactor ? kFactor : factorX;
    for (int x = 0; x < width; ++x) {
        // With factor 3, input pixel 1 fills output pixels 3 to 5. The __restrict pointers require
        // that input and output don't overlap.
        for (int i = 0; i < factor; ++i) out[x * factor + i] = weight * in[x];
    }
}

template <int kFactor>
void upSample(const QCNNIMG& in, int factorX, int factorY, const QCNNVECT& weights, const QCNNIMG& out) {
    for (int c = 0; c < in.iImgChnl; ++c) {
        const float* from = planeOf(in, c);
        float* to = planeOf(out, c);
        // A single weight serves all channels; otherwise there is one per channel.
        const float weight = weights.pfVectData[weights.iVectLenth == 1 ? 0 : c];
        for (int y = 0; y < in.iImgHgt; ++y, from += in.iImgWth) {
            const float* const first = to;
            stretchRow<kFactor>(from, in.iImgWth, factorX, weight, to);
            to += out.iImgWth;
            // The row is stretched and weighted once and then copied factorY - 1 times, which
            // leaves `to` at the start of the next group of rows. With factorY 3 that is one
            // stretched row and two copies.
            for (int i = 1; i < factorY; ++i, to += out.iImgWth) std::copy_n(first, out.iImgWth, to);
        }
    }
}

constexpr uint32_t kFailed = static_cast<uint32_t>(-1);

// The products are formed in 64 bits, so a large width times its factor can't wrap round to a
// matching size.
bool sizesFit(const QCNNIMG& in, int factorX, int factorY, const QCNNIMG& out) {
    return out.iImgChnl == in.iImgChnl && out.iImgWth == int64_t{in.iImgWth} * factorX &&
           out.iImgHgt == int64_t{in.iImgHgt} * factorY;
}
bool weightsFit(const QCNNIMG& in, const QCNNVECT& weights) {
    return weights.iVectLenth == 1 || weights.iVectLenth == in.iImgChnl;
}

/// For any factor, and for 2.
template <int kFactor>
uint32_t upSampleChecked(const QCNNIMG& in, int factorX, int factorY, const QCNNVECT& weights,
                         const QCNNIMG& out) {
    // Both checks run and log, so when both fail the returned word is 100, from the weights.
    uint32_t word = 0;
    if (!sizesFit(in, factorX, factorY, out)) {
        QCNN_LOG(" In/Out Img size error  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d \n",
                 in.iImgWth, out.iImgWth, in.iImgHgt, out.iImgHgt);
        word = kFailed;
    }
    if (!weightsFit(in, weights)) {
        QCNN_LOG(" scale vector lenth error iScaleLth: %d, ImgChl: %d \n", weights.iVectLenth, in.iImgChnl);
        word = 100;
    }
    if (word == 0) upSample<kFactor>(in, factorX, factorY, weights, out);
    return word;
}

// Unlike upSampleChecked, it stops at the first failure and returns kFailed for either one.
template <int kFactor>
uint32_t upSampleFixed(const QCNNIMG& in, const QCNNVECT& weights, const QCNNIMG& out) {
    if (!sizesFit(in, kFactor, kFactor, out)) {
        QCNN_LOG(
            "[ERROR] In/Out Img size error  iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d "
            "\n",
            in.iImgWth, out.iImgWth, in.iImgHgt, out.iImgHgt);
        return kFailed;
    }
    if (!weightsFit(in, weights)) {
        QCNN_LOG("[ERROR] Scale vector lenth error iScaleLth: %d, ImgChl: %d \n", weights.iVectLenth,
                 in.iImgChnl);
        return kFailed;
    }
    upSample<kFactor>(in, kFactor, kFactor, weights, out);
    return 0;
}

/// Where output pixel i lies in the input: between two pixels, so far from the first.
struct Place {
    // Neighbouring input indices; at the last pixel both are the same.
    int first, second;
    // The weight of `second`, with `first` getting the rest.
    float beyond;
};

Place placeOf(int i, int from, int to, bool cornersOnCorners) {
    const int k = cornersOnCorners ? 1 : 0;
    // With corners on corners, 3 pixels to 5 give a scale of 2 / 4 = 0.5, so output 3 lies at 1.5,
    // halfway between pixels 1 and 2. Otherwise the scale is 3 / 5 = 0.6 and output 3 lies at 1.8.
    // The divisor can't be 0, because resizeBilinear demands at least 2 output pixels each way.
    const float scale = static_cast<float>(from - k) / static_cast<float>(to - k);
    const float place = scale * static_cast<float>(i);
    // Keeps the index inside the input should rounding carry the place past the last pixel.
    const int first = std::min(static_cast<int>(place), from - 1);
    return {first, std::min(first + 1, from - 1), place - static_cast<float>(first)};
}

uint32_t resizeBilinear(const QCNNIMG& in, uint32_t mode, const QCNNIMG& out) {
    // Differing channel counts are refused with the same word, 900, as outputs that are too small.
    if (out.iImgWth < 2 || out.iImgHgt < 2 || in.iImgChnl != out.iImgChnl) {
        QCNN_LOG("Output Image Size Err: %d %d \n", out.iImgHgt, out.iImgWth);
        return 900;
    }
    // A few columns at a time, so that their places are computed once for all rows and planes.
    constexpr int kColumns = 64;
    for (int left = 0; left < out.iImgWth; left += kColumns) {
        // The last strip may be narrower: a width of 150 is done as 64, 64 and 22 columns.
        const int n = std::min(kColumns, out.iImgWth - left);
        Place columns[kColumns];
        // Mode 1 puts corners on corners; other values take the plain ratio of the sizes.
        for (int i = 0; i < n; ++i) columns[i] = placeOf(left + i, in.iImgWth, out.iImgWth, mode == 1);
        for (int y = 0; y < out.iImgHgt; ++y) {
            const Place row = placeOf(y, in.iImgHgt, out.iImgHgt, mode == 1);
            for (int c = 0; c < in.iImgChnl; ++c) {
                const float* const upper = mapsOf(in).row(c, row.first);
                const float* const lower = mapsOf(in).row(c, row.second);
                float* const to = mapsOf(out).row(c, y) + left;
                for (int i = 0; i < n; ++i) {
                    const Place p = columns[i];
                    const float top = upper[p.first] + p.beyond * (upper[p.second] - upper[p.first]);
                    const float bottom = lower[p.first] + p.beyond * (lower[p.second] - lower[p.first]);
                    // Blends along the two rows first, then between them. If `top` is 15, `bottom`
                    // is 35 and `beyond` is 0.25, the result is 15 + 0.25 * 20 = 20.
                    to[i] = top + row.beyond * (bottom - top);
                }
            }
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcUpSampling_c_Sgl(const QCNNIMG* in, int32_t factorX, int32_t factorY, const QCNNVECT* weights,
                            const QCNNIMG* out) {
    // The 0 selects the run-time factors, which may differ between width and height.
    return tov::upSampleChecked<0>(*in, factorX, factorY, *weights, *out);
}
// The factors passed in are ignored; it is 2 both ways.
uint32_t qcUpSampling2x2_neon_Sgl(const QCNNIMG* in, int32_t, int32_t, const QCNNVECT* weights,
                                  const QCNNIMG* out) {
    return tov::upSampleChecked<2>(*in, 2, 2, *weights, *out);
}
// Defines an entry with the common signature whose factor is fixed by the macro argument, again
// ignoring the ones passed in.
#define UP_SAMPLING(name, factor)                                                                     \
    uint32_t name(const QCNNIMG* in, int32_t, int32_t, const QCNNVECT* weights, const QCNNIMG* out) { \
        return tov::upSampleFixed<factor>(*in, *weights, *out);                                       \
    }
UP_SAMPLING(qcUpSampling4x4_neon_Sgl, 4)
UP_SAMPLING(qcUpSampling8x8_neon_Sgl, 8)
UP_SAMPLING(qcUpSampling16x16_neon_Sgl, 16)

uint32_t qcResizeBilinear_c(const QCNNIMG* in, uint32_t mode, const QCNNIMG* out) {
    return tov::resizeBilinear(*in, mode, *out);
}
QCNN_ALSO(qcResizeBilinear_neon, qcResizeBilinear_c);
