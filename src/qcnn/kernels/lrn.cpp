// Local response normalisation: x (1 + s sum)^-beta, the sum being that of the squares around x.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "qcnn/kernels/exp4.h"
#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

// Any other value makes normaliseLocally return 0 before it computes anything.
enum Region { kAcross = 0, kWithin = 1 };

// The base is formed in float and only the power in double. x = 2, sum = 4, scale = 0.25 and beta
// = 1 give base 2 and the result 1.
float normalised(float x, float sum, float scale, float beta) {
    const double base = static_cast<double>(scale * sum + 1);
    return static_cast<float>(std::pow(base, static_cast<double>(-beta)) * static_cast<double>(x));
}

/// Sums over `size` neighbouring planes.
void acrossChannels(const QCNNIMG& in, const QCNNLRNPARAM& p, const float* squares, float* sums, float* out) {
    // Dividing by the window size makes alpha weigh the mean of the squares. The divisor stays the
    // full size even where the window is clipped at the first or last channel.
    const float scale = p.fAlpha / static_cast<float>(p.iLocalSize), beta = p.fBeta;
    const int n = pixelsOf(in);
    for (int c = 0; c < in.iImgChnl; ++c) {
        // Each channel adds up its window afresh, so the sums of the channel before must go.
        std::fill_n(sums, n, 0.0f);
        // With size 5, channel 0 starts at -2 and is clipped to planes 0 to 2. An even size
        // reaches further back than forward: size 4 at channel 5 takes planes 3 to 6.
        const int first = c - p.iLocalSize / 2;
        for (int k = std::max(first, 0); k < std::min(first + p.iLocalSize, in.iImgChnl); ++k) {
            const float* const more = squares + static_cast<ptrdiff_t>(k) * in.iImgPitch;
            for (int i = 0; i < n; ++i) sums[i] += more[i];
        }
        const float* const x = planeOf(in, c);
        float* const to = out + static_cast<ptrdiff_t>(c) * in.iImgPitch;
        inGroups(
            n,
            [=](int i, auto v) {
                using V = decltype(v);
                // A power taken as exp(-beta log(base)), which works on a whole group of pixels at
                // once. Pixels left over go through normalised instead.
                const V power = exp4(-beta * log4(scale * load<V>(sums + i) + 1.0f));
                store(to + i, load<V>(x + i) * power);
            },
            [=](int i) { to[i] = normalised(x[i], sums[i], scale, beta); });
    }
}

/// Sums over a square of pixels, 0 outside.
void withinChannels(const QCNNIMG& in, const QCNNLRNPARAM& p, const float* squares, float* out) {
    const int size = p.iLocalSize, width = in.iImgWth;
    // The product is taken in float, so a large size can't overflow an int. Windows cut off by an
    // edge are still divided by the full square.
    const float scale = p.fAlpha / (static_cast<float>(size) * static_cast<float>(size));
    for (int c = 0; c < in.iImgChnl; ++c) {
        const ptrdiff_t plane = static_cast<ptrdiff_t>(c) * in.iImgPitch;
        for (int y = 0; y < in.iImgHgt; ++y) {
            // The lower bound is included and the upper one is not: size 3 at row 0 gives rows 0
            // and 1.
            const int top = std::max(y - size / 2, 0), bottom = std::min(y - size / 2 + size, in.iImgHgt);
            for (int x = 0; x < width; ++x) {
                const int left = std::max(x - size / 2, 0), right = std::min(x - size / 2 + size, width);
                float sum = 0;
                for (int j = top; j < bottom; ++j) {
                    // Rows lie width floats apart without gaps; only whole planes are spaced by
                    // the pitch.
                    const float* const row = squares + plane + static_cast<ptrdiff_t>(j) * width;
                    for (int i = left; i < right; ++i) sum += row[i];
                }
                const ptrdiff_t i = plane + static_cast<ptrdiff_t>(y) * width + x;
                out[i] = normalised(in.pfImgData[i], sum, scale, p.fBeta);
            }
        }
    }
}

// The form decides only whether refusals are logged; the arithmetic is the same for both.
template <Form F>
uint32_t normaliseLocally(const QCNNIMG* in, const QCNNLRNPARAM* param, const QCNNIMG* out) {
    constexpr bool kLogs = F == Form::vector;
    if (!in || !param || !out) {
        if (kLogs) QCNN_LOG("pstInpImg: %p, pstLrnParam: %p, pstOutImg: %p \n", in, param, out);
        return 322;
    }
    if (!in->pfImgData || !out->pfImgData) {
        if (kLogs) {
            QCNN_LOG("pstInpImg->pfImgData: %p, pstOutImg->pfImgData: %p \n", in->pfImgData, out->pfImgData);
        }
        return 322;
    }
    // The size is a divisor later on, so it has to be at least 1.
    if (param->iLocalSize < 1) return 324;
    // The output is written with the input's sizes and pitch, so it must have room for this many
    // floats.
    const int64_t all = int64_t{in->iImgChnl} * in->iImgPitch;
    // When both maps share their data, clearing the output would wipe the input before it is read.
    const bool inPlace = in->pfImgData == out->pfImgData;
    // An unknown region leaves this.
    if (!inPlace && all > 0) std::fill_n(out->pfImgData, all, 0.0f);
    if (param->enNormRegion != kAcross && param->enNormRegion != kWithin) return 0;

    // The squares of the whole map are kept before any output is written. That is what lets the
    // kernel work in place, as later windows still need the old values of pixels already replaced.
    const auto squares = Buf<float>::alloc(all);
    if (!squares) {
        if (kLogs && inPlace) QCNN_LOG("pfSquaredImgData: %p \n", squares.data());
        return 323;
    }
    for (int c = 0; c < in->iImgChnl; ++c) {
        mapValues(pixelsOf(*in), planeOf(*in, c), squares.data() + static_cast<ptrdiff_t>(c) * in->iImgPitch,
                  [](float x, int) { return x * x; });
    }
    if (param->enNormRegion == kWithin) {
        withinChannels(*in, *param, squares.data(), out->pfImgData);
        return 0;
    }
    // One plane is enough, since acrossChannels refills it for each channel.
    const auto sums = Buf<float>::alloc(pixelsOf(*in));
    if (!sums) {
        if (kLogs && inPlace) {
            QCNN_LOG("pfSquaredImgData: %p \n", squares.data());
            QCNN_LOG("pfSquareSum: %p \n", sums.data());
        }
        return 323;
    }
    acrossChannels(*in, *param, squares.data(), sums.data(), out->pfImgData);
    return 0;
}

}  // namespace
}  // namespace tov

uint32_t qcLrn_c_Sgl(const QCNNIMG* in, const QCNNLRNPARAM* param, const QCNNIMG* out) {
    return tov::normaliseLocally<tov::Form::portable>(in, param, out);
}
uint32_t qcLrn_neon_Sgl(const QCNNIMG* in, const QCNNLRNPARAM* param, const QCNNIMG* out) {
    return tov::normaliseLocally<tov::Form::vector>(in, param, out);
}
