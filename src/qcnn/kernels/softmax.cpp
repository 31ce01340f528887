/*
 * Turns sets of values into positive shares that add up to about 1, by subtracting the set's
 * maximum, taking exponentials and dividing by their sum. softmax() picks the sets from `dim` and
 * `axis`: contiguous ones go to softmaxRow, those with a stride to softmaxColumns, which handles
 * several side by side through softmaxSets. The in-place and out-of-place entries share this code,
 * which works because the maximum is found first and a value is read before its place is
 * overwritten.
 */
#include "qcnn/kernels/softmax.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "qcnn/kernels/exp4.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

// Below or equal to every finite float, so the first finite value replaces it as the maximum.
constexpr float kLowest = std::numeric_limits<float>::lowest();

/// All values belong together.
void softmaxRow(int n, const float* in, float* out) {
    float most = kLowest;
    for (int i = 0; i < n; ++i) most = most > in[i] ? most : in[i];
    // Subtracting the maximum leaves exponents of at most 0, so the exponentials can't overflow,
    // and the common factor cancels in the division. For {1, 3} they are about 0.135 and 1, the
    // sum is 1.135 and the shares are 0.119 and 0.881.
    inGroups(
        n, [=](int i, auto v) { store(out + i, exp4(load<decltype(v)>(in + i) - most)); },
        [=](int i) { out[i] = static_cast<float>(std::exp(static_cast<double>(in[i] - most))); });
    float sum = 0;
    for (int i = 0; i < n; ++i) sum += out[i];
    mapValues(n, out, out, [=](float e, int) { return e / sum; });
}

/// Values belong together that lie a pitch apart; `width` such sets lie side by side. V is a vector or a
/// float, and a few sets at a time stay in registers.
template <class V>
void softmaxSets(int x, int n, const float* in, ptrdiff_t inPitch, float* out, ptrdiff_t outPitch) {
    in += x;
    out += x;
    // Adding the scalar to a zero V spreads it over all lanes, and works for a plain float too.
    V most = V{} + kLowest;
    for (int i = 0; i < n; ++i) {
        const V value = load<V>(in + i * inPitch);
        // With a vector this picks lane by lane, so the sets keep separate maxima.
        most = most > value ? most : value;
    }
    V sum = V{};
    for (int i = 0; i < n; ++i) {
        const V below = load<V>(in + i * inPitch) - most;
        V e;
        if constexpr (sizeof(V) > sizeof(float)) {
            e = exp4(below);
        } else {
            e = static_cast<float>(std::exp(static_cast<double>(below)));
        }
        // Input and output may be the same memory if their pitches agree, as this value has been
        // read already.
        store(out + i * outPitch, e);
        sum += e;
    }
    // Needs its own pass, since the sum is complete only after the last exponential.
    for (int i = 0; i < n; ++i) store(out + i * outPitch, load<V>(out + i * outPitch) / sum);
}

// `width` counts the sets and `n` the values in one set.
void softmaxColumns(int width, int n, const float* in, ptrdiff_t inPitch, float* out, ptrdiff_t outPitch) {
    inGroups(
        width, [=](int x, auto v) { softmaxSets<decltype(v)>(x, n, in, inPitch, out, outPitch); },
        [=](int x) { softmaxSets<float>(x, n, in, inPitch, out, outPitch); });
}

uint32_t softmax(const QCNNIMG& in, const QCNNIMG& out, uint32_t dim, uint32_t axis) {
    const int height = in.iImgHgt, width = in.iImgWth;
    if (dim == 1 && axis == 0x100) {
        if (!in.pfImgData || !out.pfImgData) return 355;
        // The single run takes its length from the input, so the output must match it.
        if (in.iImgChnl != 1 || height != 1 || !sameShape(in, out)) return 356;
        softmaxRow(width, in.pfImgData, out.pfImgData);
    } else if (dim == 2 && axis == 0x200) {
        // One set per column, whose values lie a row apart.
        softmaxColumns(width, height, in.pfImgData, width, out.pfImgData, width);
    } else if (dim == 2 && axis == 0x201) {
        for (int y = 0; y < height; ++y) {
            softmaxRow(width, mapsOf(in).row(0, y), out.pfImgData + static_cast<ptrdiff_t>(y) * width);
        }
    } else if (dim == 3 && axis == 0x300) {
        // One set per pixel, running through the channels, so its values lie a plane pitch apart.
        softmaxColumns(pixelsOf(in), in.iImgChnl, in.pfImgData, in.iImgPitch, out.pfImgData, out.iImgPitch);
    } else if (dim == 3 && (axis == 0x301 || axis == 0x302)) {
        for (int c = 0; c < in.iImgChnl; ++c) {
            softmaxColumns(width, height, planeOf(in, c), width, planeOf(out, c), width);
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcSoftMaxOutplaceImg_c_Sgl(const QCNNIMG* in, const QCNNIMG* out, uint32_t dim, uint32_t axis) {
    return tov::softmax(*in, *out, dim, axis);
}
QCNN_ALSO(qcSoftMaxOutplaceImg_neon_Sgl, qcSoftMaxOutplaceImg_c_Sgl);

uint32_t qcSoftMaxInplaceImg_c_Sgl(const QCNNIMG* map, uint32_t dim, uint32_t axis) {
    return tov::softmax(*map, *map, dim, axis);
}
QCNN_ALSO(qcSoftMaxInplaceImg_neon_Sgl, qcSoftMaxInplaceImg_c_Sgl);

uint32_t qcSoftMaxInterImg_c_Sgl(const QCNNIMG* in, const QCNNIMG* out, uint32_t dim, uint32_t axis) {
    if (!in || !out) {
        QCNN_LOG("pstInpImgData: %p, pstOutImgData: %p \n", in, out);
        return 354;
    }
    // The data pointers decide, not the map structs: two structs over one buffer count as in
    // place.
    return in->pfImgData == out->pfImgData ? qcSoftMaxInplaceImg_c_Sgl(in, dim, axis)
                                           : qcSoftMaxOutplaceImg_c_Sgl(in, out, dim, axis);
}
QCNN_ALSO(qcSoftMaxInterImg_neon_Sgl, qcSoftMaxInterImg_c_Sgl);
