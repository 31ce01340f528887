/*
 * Folds several maps into one by product, sum or maximum, or applies one coefficient per channel.
 * elementWise picks the operation by its code, and the exported kernels also reach each one
 * directly. Product, sum and maximum combine the first two maps and then use the output as their
 * running result, so a map from the third on must not share its data with the output. Only the
 * product takes maps of another height or width, which `grown` first brings to the output's size;
 * the others demand the output's exact layout.
 */
#include "qcnn/kernels/eltwise.h"

#include "base/buf.h"
#include "qcnn/kernels/border.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

bool sameLayout(const QCNNIMG& a, const QCNNIMG& b) { return sameShape(a, b) && a.iImgPitch == b.iImgPitch; }

// For each map the layout is tested before the data, so one that is wrong in both gives 260.
uint32_t checkInputs(int n, const QCNNIMG* in, const QCNNIMG& out) {
    for (int k = 0; k < n; ++k) {
        if (!sameLayout(in[k], out)) return 260;
        if (!in[k].pfImgData) return 258;
    }
    return 0;
}

/// out = f(a, b, c) with c the channel.
template <class F>
void combine(const QCNNIMG& a, const QCNNIMG& b, const QCNNIMG& out, F f) {
    for (int c = 0; c < out.iImgChnl; ++c) {
        // `i` counts within the plane, so `b` needs as many pixels in a plane as `out`.
        const float* const y = planeOf(b, c);
        mapValues(pixelsOf(out), planeOf(a, c), planeOf(out, c), [=](float x, int i) { return f(x, y[i]); });
    }
}

uint32_t largest(int n, const QCNNIMG* in, const QCNNIMG* out) {
    if (n < 2 || !in || !out || !out->pfImgData) return 260;
    if (const uint32_t word = checkInputs(n, in, *out)) return word;
    for (int k = 1; k < n; ++k) {
        // The first round reads in[0], later ones the result so far. A NaN in `a` gives way to
        // `b`, while one in `b` is taken, as both fail a > b.
        combine(k == 1 ? in[0] : *out, in[k], *out, [](float a, float b) { return a > b ? a : b; });
    }
    return 0;
}

uint32_t sum(int n, const QCNNIMG* in, const QCNNVECT* coefficients, const QCNNIMG* out) {
    if (n < 2 || !in || !coefficients || !out || !out->pfImgData) return 260;
    if (const uint32_t word = checkInputs(n, in, *out)) return word;
    const float* const factor = coefficients->pfVectData;
    // Null data means a plain sum, and the length is then ignored; otherwise each map needs its
    // own factor.
    if (factor && coefficients->iVectLenth != n) return 260;
    const auto add = [](float a, float b) { return a + b; };
    if (factor) {
        const float first = factor[0], second = factor[1];
        // Both maps are weighted here, while the loop below weights only the new one: factors 1,
        // 2, 3 on values 4, 5, 6 give 14, then 32.
        combine(in[0], in[1], *out, [=](float a, float b) { return first * a + second * b; });
    } else {
        combine(in[0], in[1], *out, add);
    }
    for (int k = 2; k < n; ++k) {
        if (factor) {
            const float f = factor[k];
            combine(*out, in[k], *out, [=](float a, float b) { return a + f * b; });
        } else {
            combine(*out, in[k], *out, add);
        }
    }
    return 0;
}

/// f(x, coefficient of the channel), for each map in turn: they all write the whole output.
template <Form F, class Apply>
uint32_t eachChannel(int n, const QCNNIMG* in, const QCNNVECT* coefficients, const QCNNIMG* out, Apply f) {
    constexpr bool kLogs = F == Form::vector;
    if (!in || !coefficients || !out || !out->pfImgData) {
        if (kLogs) QCNN_LOG("pstInpImgPtr, pstOutImgPtr, pstCoefPtr, pfOutData error");
        return 260;
    }
    if (coefficients->iVectLenth != out->iImgChnl) {
        if (kLogs) QCNN_LOG("iVectLenth: %d, iImgChnl: %d", coefficients->iVectLenth, out->iImgChnl);
        return 260;
    }
    // There is no minimum for n here: one map is enough, and with none the output stays untouched.
    if (const uint32_t word = checkInputs(n, in, *out)) return word;
    for (int k = 0; k < n; ++k) {
        for (int c = 0; c < out->iImgChnl; ++c) {
            const float y = coefficients->pfVectData[c];
            mapValues(pixelsOf(*out), planeOf(in[k], c), planeOf(*out, c),
                      [=](float x, int) { return f(x, y); });
        }
    }
    return 0;
}

/// `in`, or its grown copy in `store`. What is missing comes half before and half behind, odd ones behind.
uint32_t grown(const QCNNIMG& in, const QCNNIMG& out, Buf<float>& store, QCNNIMG& result) {
    result = in;
    // The same layout needs no copy: `result` keeps pointing to the input's own data and `store`
    // isn't used. A map that differs in the pitch alone does get copied, with no rows or columns
    // added.
    if (sameLayout(in, out)) return 0;
    // Growing from height 4 to 7 lacks 3 rows: 1 goes above and 2 below.
    const int missingRows = out.iImgHgt - in.iImgHgt, missingColumns = out.iImgWth - in.iImgWth;
    const QCNNPAD pad{.iPadTop = missingRows / 2,
                      .iPadBottom = missingRows - missingRows / 2,
                      .iPadLeft = missingColumns / 2,
                      .iPadRight = missingColumns - missingColumns / 2,
                      .enPadType = 1,
                      .enPadTerm = 1,
                      .fPadValue = 0};
    result = out;
    result.iImgPitch = planePitch(pixelsOf(out));
    store = Buf<float>::alloc(int64_t{out.iImgChnl} * result.iImgPitch);
    // `result` only borrows from `store`, which must outlive it.
    result.pfImgData = store.data();
    return qcMakeBorder3D_c_Sgl(in.pfImgData, out.iImgChnl, in.iImgHgt, in.iImgWth, in.iImgPitch, &pad,
                                result.iImgPitch, result.pfImgData);
}

template <Form F>
uint32_t product(int n, const QCNNIMG* in, const QCNNIMG* out) {
    // The forms differ in order: with null pointers and fewer than two maps, the portable one
    // gives 260 and the vector one 258.
    if (F == Form::portable && n < 2) return 260;
    if (!in || !out || !out->pfImgData) return F == Form::portable ? 260 : 258;
    if (n < 2) return 260;
    for (int k = 0; k < n; ++k) {
        if (!in[k].pfImgData) return 258;
        if (in[k].iImgChnl != out->iImgChnl) return 260;
    }
    const auto times = [](float a, float b) { return a * b; };
    // The first product may need two grown maps at once, hence two stores; after it, `store` is
    // filled anew for each map that has to grow.
    Buf<float> firstStore, store;
    QCNNIMG first, next;
    if (const uint32_t word = grown(in[0], *out, firstStore, first)) return word;
    for (int k = 1; k < n; ++k) {
        if (const uint32_t word = grown(in[k], *out, store, next)) return word;
        combine(k == 1 ? first : *out, next, *out, times);
    }
    return 0;
}

template <Form F>
uint32_t elementWise(const QCNNTENS* in, const QCNNVECT* coefficients, uint32_t operation,
                     const QCNNTENS* out) {
    constexpr bool kLogs = F == Form::vector;
    // The coefficients' record must be present even for product and maximum, which don't use it.
    if (!in || !coefficients || !out) {
        if (kLogs) {
            QCNN_LOG("pstInpTensVec: %p, pstOutTensVec: %p, pstInpCoef: %p \n", in, out, coefficients);
        }
        return 258;
    }
    // The output list must hold exactly one map; the input list's length becomes n.
    if (out->iTensLen != 1) {
        if (kLogs) QCNN_LOG("iTensLen: %d\n", out->iTensLen);
        return 260;
    }
    const int n = in->iTensLen;
    const QCNNIMG* const maps = in->pstTensData;
    const QCNNIMG* const result = out->pstTensData;
    switch (operation) {
        case 0:
            return product<F>(n, maps, result);
        case 1:
            return sum(n, maps, coefficients, result);
        case 2:
            return largest(n, maps, result);
        case 3:
            return eachChannel<F>(n, maps, coefficients, result, [](float x, float y) { return y * x; });
        case 4:
            return eachChannel<F>(n, maps, coefficients, result, [](float x, float y) { return x + y; });
        default:
            if (kLogs) QCNN_LOG("op_elewize not supported  \n");
            return 260;
    }
}

}  // namespace
}  // namespace tov

uint32_t qcEltWiseInter_c_Sgl(const QCNNTENS* in, const QCNNVECT* coefficients, uint32_t operation,
                              const QCNNTENS* out) {
    return tov::elementWise<tov::Form::portable>(in, coefficients, operation, out);
}
uint32_t qcEltWiseInter_neon_Sgl(const QCNNTENS* in, const QCNNVECT* coefficients, uint32_t operation,
                                 const QCNNTENS* out) {
    return tov::elementWise<tov::Form::vector>(in, coefficients, operation, out);
}

uint32_t qcEltProd_c_Sgl(int32_t n, const QCNNIMG* in, const QCNNIMG* out) {
    return tov::product<tov::Form::portable>(n, in, out);
}
uint32_t qcEltProd_neon_Sgl(int32_t n, const QCNNIMG* in, const QCNNIMG* out) {
    return tov::product<tov::Form::vector>(n, in, out);
}
uint32_t qcEltMax_c_Sgl(int32_t n, const QCNNIMG* in, const QCNNIMG* out) { return tov::largest(n, in, out); }
QCNN_ALSO(qcEltMax_neon_Sgl, qcEltMax_c_Sgl);
uint32_t qcEltSum_c_Sgl(int32_t n, const QCNNIMG* in, const QCNNVECT* coefficients, const QCNNIMG* out) {
    return tov::sum(n, in, coefficients, out);
}
QCNN_ALSO(qcEltSum_neon_Sgl, qcEltSum_c_Sgl);

// `form` picks the template's form, which here decides only whether refusals are logged;
// `operation` is pasted between the value and the coefficient.
#define EACH_CHANNEL(name, form, operation)                                                         \
    uint32_t name(int32_t n, const QCNNIMG* in, const QCNNVECT* coefficients, const QCNNIMG* out) { \
        return tov::eachChannel<tov::Form::form>(n, in, coefficients, out,                          \
                                                 [](float x, float y) { return x operation y; });   \
    }
EACH_CHANNEL(qcEltMul_c_Sgl, portable, *)
EACH_CHANNEL(qcEltMul_neon_Sgl, vector, *)
EACH_CHANNEL(qcEltSum_tf_c_Sgl, portable, +)
EACH_CHANNEL(qcEltSum_tf_neon_Sgl, vector, +)
