/*
 * Pools feature maps by maximum or average, over sliding windows or over whole planes. For
 * windows, pool first checks sizes and settings, then that the output has the number of windows
 * the framework's rounding gives, and copies the input into a larger bordered map if the windows
 * reach past its edge. poolWindows then builds each output row by joining one tap of the kernel at
 * a time. Whole planes take a separate path, where reduce turns each plane into one value for a
 * map or a vector. The form parameter selects the logging, the fixed reciprocals of averages and a
 * looser check of strides.
 */
#include "qcnn/kernels/pooling.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "qcnn/kernels/border.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"
#include "tensor/lanes.h"

namespace tov {
namespace {

// poolWindows refuses any other value with 36.
enum Method { kMaximum = 0, kAverage = 1 };
/// The framework that a network was trained in decides how many windows a map has.
enum Framework { kFloor = 17, kCeiling = 170, kValidOrSame = 187 };

/// What the vector form of a window's average multiplies with. The constants are those that networks were
/// tested with, not the exact reciprocals.
struct Reciprocal {
    int width, height, stride;
    float groups;  ///< for whole groups of four columns
    double rest;   ///< for the columns behind them; 0: divided
};
// An entry applies only if kernel and stride match in both directions. The 3 by 3 window with
// stride 2 has a rest of 0, so its last columns are divided by 9.
constexpr Reciprocal kReciprocals[] = {
    {2, 2, 2, 0.25f, 0.25}, {3, 3, 2, 0.11111f, 0}, {3, 3, 1, 0.111111f, 0.11111}, {4, 5, 4, 0.05f, 0.05}};

// x runs on through all the loops, so each column is scaled exactly once. For 10 columns, a 3 by 3
// window and stride 2, the vector form multiplies columns 0 to 7 by 0.11111 and divides columns 8
// and 9 by 9. The portable form divides them all.
void averageRow(const QCNNPOOLPARAM& p, Form form, int width, float* sums) {
    const auto area = static_cast<float>(p.iKernelWth * p.iKernelHgt);
    int x = 0;
    if (form == Form::vector) {
        for (const Reciprocal& r : kReciprocals) {
            if (r.width != p.iKernelWth || r.height != p.iKernelHgt || r.stride != p.iStrideWth ||
                r.stride != p.iStrideHgt) {
                continue;
            }
            for (; x < width / 4 * 4; ++x) sums[x] *= r.groups;
            for (; r.rest > 0 && x < width; ++x) sums[x] = static_cast<float>(sums[x] * r.rest);
        }
    }
    for (; x < width; ++x) sums[x] /= area;
}

// A stride known at compile time gives the compiler a simpler loop; kStride = 0 means that the
// stride argument counts. The two rows must not overlap.
template <int kStride, class Join>
void joinRow(const float* __restrict in, int stride, int n, float* __restrict out, Join join) {
    for (int x = 0; x < n; ++x)
        out[x] = join(out[x], in[static_cast<ptrdiff_t>(x) * (kStride ? kStride : stride)]);
}

/// Tap after tap into the output row.
template <class Join>
void poolRow(const QCNNPOOLPARAM& p, const float* in, int pitch, int n, float* out, Join join) {
    for (int tap = 0; tap < p.iKernelHgt * p.iKernelWth; ++tap) {
        const float* const from =
            in + static_cast<ptrdiff_t>(tap / p.iKernelWth) * pitch + tap % p.iKernelWth;
        switch (p.iStrideWth) {
            case 1:
                joinRow<1>(from, 1, n, out, join);
                break;
            case 2:
                joinRow<2>(from, 2, n, out, join);
                break;
            default:
                joinRow<0>(from, p.iStrideWth, n, out, join);
        }
    }
}

// Nothing here tests whether windows stay inside the input; the caller has to ensure that. The
// input must also have at least as many channels as the output.
uint32_t poolWindows(const QCNNIMG& in, const QCNNPOOLPARAM& p, const QCNNIMG& out, Form form) {
    if (!in.pfImgData || !out.pfImgData) return 35;
    if (p.enPoolMethod != kMaximum && p.enPoolMethod != kAverage) return 36;
    const int width = out.iImgWth;
    for (int c = 0; c < out.iImgChnl; ++c) {
        for (int y = 0; y < out.iImgHgt; ++y) {
            const float* const from = mapsOf(in).row(c, y * p.iStrideHgt);
            float* const to = mapsOf(out).row(c, y);
            if (p.enPoolMethod == kAverage) {
                // The output row itself holds the running sums, so it must start at 0.
                std::fill_n(to, width, 0.0f);
                poolRow(p, from, in.iImgWth, width, to, [](float sum, float x) { return sum + x; });
                averageRow(p, form, width, to);
            } else {
                // Starts from the first value of each window rather than 0, which would win over
                // windows of negative values only. The first tap then meets the same value again,
                // which changes nothing.
                for (int x = 0; x < width; ++x) to[x] = from[x * p.iStrideWth];
                poolRow(p, from, in.iImgWth, width, to,
                        [](float most, float x) { return most > x ? most : x; });
            }
        }
    }
    return 0;
}

/// Rows or columns: how many there are, how many windows are asked for, and how they lie.
struct Side {
    // The border is the total of both ends.
    int in, out, kernel, stride, border;

    // Pixels from the start of the first window to the end of the last: kernel 3, 4 windows and
    // stride 2 need 9.
    int reach() const { return kernel + (out - 1) * stride; }
    /// Windows that fit, rounded as the framework does.
    int windows(int framework) const {
        // With 6 pixels, kernel 3, stride 2 and no border, room / step is 1.5, which gives 3
        // windows when rounded up and 2 when rounded down.
        const auto room = static_cast<float>(in - kernel + border), step = static_cast<float>(stride);
        return framework == kCeiling ? truncSat<int>(std::ceil(room / step) + 1.0)
                                     : truncSat<int>(std::floor(room / step + 1.0f));
    }
    // Only windows wholly inside count: 7 pixels, kernel 3 and stride 2 give ceil(5 / 2) = 3.
    bool isValid() const { return windowsFrom(in - kernel + 1) == out; }
    // The kernel plays no part here: 7 pixels with stride 2 give ceil(7 / 2) = 4.
    bool isSame() const { return windowsFrom(in) == out; }

  private:
    int windowsFrom(int pixels) const {
        return truncSat<int>(std::ceil(static_cast<float>(pixels) / static_cast<float>(stride)));
    }
};

// Sizes come first, so strides are at least 1 before Side divides by them. Missing data returns
// 35, everything else that is refused 36.
template <Form F>
uint32_t checkSizes(const QCNNIMG& in, const QCNNPOOLPARAM& p, const QCNNIMG& out) {
    constexpr bool kLogs = F == Form::vector;
    if (std::min({p.iKernelWth, p.iKernelHgt, p.iStrideWth, p.iStrideHgt, in.iImgHgt, in.iImgWth, out.iImgHgt,
                  out.iImgWth}) < 1 ||
        in.iImgChnl != out.iImgChnl) {
        if (kLogs) {
            QCNN_LOG(
                "iInH: %d, iInW: %d, iOutH: %d, iOutW: %d, iStrideWth: %d, iStrideHgt: %d, iKernelWth: %d, "
                "iKernelHgt: %d, iInCh: %d, iOutCh: %d\n",
                in.iImgHgt, in.iImgWth, out.iImgHgt, out.iImgWth, p.iStrideWth, p.iStrideHgt, p.iKernelWth,
                p.iKernelHgt, in.iImgChnl, out.iImgChnl);
        }
        return 36;
    }
    if (!in.pfImgData || !out.pfImgData) {
        if (kLogs) QCNN_LOG("pfInData: %p, pfOutData: %p \n", in.pfImgData, out.pfImgData);
        return 35;
    }
    // A kernel of width 1 and height 3 with strides of 2 is refused by the portable form only. If
    // both directions leave pixels out, the vector form refuses too, except under kValidOrSame.
    const bool narrow = p.iKernelWth < p.iStrideWth, low = p.iKernelHgt < p.iStrideHgt;
    const bool counted = p.enFramework == kCeiling || p.enFramework == kFloor;
    // No window sees some of the pixels. The vector form allows that for rows or for columns.
    const bool leavesOut = F == Form::vector ? narrow && low && counted : narrow || low;
    if (leavesOut) {
        if (kLogs) {
            QCNN_LOG("iKernelWth: %d, iStrideWth: %d, iKernelHgt: %d, iStrideHgt: %d \n", p.iKernelWth,
                     p.iStrideWth, p.iKernelHgt, p.iStrideHgt);
        }
        return 36;
    }
    const QCNNPAD& pad = p.stPoolPad;
    // Term 1 means that the four paddings count, and then at least one must be other than 0. Any
    // other term stands for no padding.
    if (pad.enPadTerm == 1 && !pad.iPadTop && !pad.iPadBottom && !pad.iPadLeft && !pad.iPadRight) {
        // The condition has already fixed all five values, so they are logged as constants.
        if (kLogs) {
            QCNN_LOG(
                "pstPoolParam->stPoolPad.iPadLeft: %d, pstPoolParam->stPoolPad.iPadRight: %d, "
                "pstPoolParam->stPoolPad.iPadTop: %d, pstPoolParam->stPoolPad.iPadBottom: %d,  "
                "pstPoolParam->stPoolPad.enPadTerm: %d\n",
                0, 0, 0, 0, 1);
        }
        return 36;
    }
    // After this test, windowsFit can treat everything but kValidOrSame as a matter of rounding up
    // or down.
    if (p.enFramework != kCeiling && p.enFramework != kValidOrSame && p.enFramework != kFloor) {
        QCNN_LOG("ERROR: Training Frame Only Support (Caffe, Tensorflow, Pytorch, Maxnet) .\n");
        return 36;
    }
    return 0;
}

/// Whether `rows` and `columns` have as many windows as the output.
template <Form F>
bool windowsFit(const Side& rows, const Side& columns, const QCNNPOOLPARAM& p) {
    // Rows and columns must fit by the same rule; valid rows with same columns are refused.
    if (p.enFramework == kValidOrSame) {
        if ((rows.isValid() && columns.isValid()) || (rows.isSame() && columns.isSame())) return true;
        QCNN_LOG("Pooling Shape error");
        return false;
    }
    const int high = rows.windows(p.enFramework), wide = columns.windows(p.enFramework);
    if (high == rows.out && wide == columns.out) return true;
    if (F == Form::vector && p.stPoolPad.enPadTerm == 1) {
        QCNN_LOG("iOutW0: %d, iOutW: %d, iOutH0: %d, iOutH: %d\n", wide, columns.out, high, rows.out);
    }
    return false;
}

template <Form F>
uint32_t pool(const QCNNIMG& in, const QCNNPOOLPARAM& p, const QCNNIMG& out) {
    if (const uint32_t word = checkSizes<F>(in, p, out)) return word;
    // A copy, because the bottom and right paddings may be recomputed below and the caller's
    // record is const.
    QCNNPAD pad = p.stPoolPad;
    if (pad.enPadTerm != 1) {
        // Paddings that don't count are cleared, so that they enter neither the window count nor
        // the border.
        pad = {};
        pad.enPadType = pad.enPadTerm = 1;
    }
    const Side rows{in.iImgHgt, out.iImgHgt, p.iKernelHgt, p.iStrideHgt, pad.iPadTop + pad.iPadBottom};
    const Side columns{in.iImgWth, out.iImgWth, p.iKernelWth, p.iStrideWth, pad.iPadLeft + pad.iPadRight};
    if (!windowsFit<F>(rows, columns, p)) return 36;
    const bool inside = p.enFramework == kValidOrSame && rows.isValid() && columns.isValid();
    if (inside || (rows.reach() <= in.iImgHgt && columns.reach() <= in.iImgWth)) {
        return poolWindows(in, p, out, F);
    }

    // The copy is exactly as large as the windows reach. With 7 rows, 4 windows, kernel 3, stride
    // 2 and a top padding of 1, it has 9 rows.
    QCNNIMG bordered = in;
    bordered.iImgHgt = rows.reach();
    bordered.iImgWth = columns.reach();
    bordered.iImgPitch = planePitch(pixelsOf(bordered));
    // The top and left paddings stay as given and the far side takes what is left: 9 - (1 + 7) = 1
    // row in that example. When 6 rows without padding need a reach of 7, the extra row goes to
    // the bottom.
    pad.iPadBottom = bordered.iImgHgt - (pad.iPadTop + in.iImgHgt);
    pad.iPadRight = bordered.iImgWth - (pad.iPadLeft + in.iImgWth);
    const auto data = Buf<float>::alloc(int64_t{in.iImgChnl} * bordered.iImgPitch);
    bordered.pfImgData = data.data();
    // A word other than 0 from here is returned as it is, and nothing is pooled.
    const uint32_t word = qcMakeBorder3D_c_Sgl(in.pfImgData, in.iImgChnl, in.iImgHgt, in.iImgWth,
                                               in.iImgPitch, &pad, bordered.iImgPitch, bordered.pfImgData);
    return word ? word : poolWindows(bordered, p, out, F);
}

/// Joins all values, a vector of them at a time.
template <class Join>
float reduce(const float* values, int n, float start, Join join) {
    Lanes lanes = lanesOf(start);
    int i = 0;
    for (; i + kLanes <= n; i += kLanes) lanes = join(lanes, load<Lanes>(values + i));
    for (int l = 0; l < kLanes; ++l) start = join(start, lanes[l]);
    // Values behind the last whole vector are joined one by one.
    for (; i < n; ++i) start = join(start, values[i]);
    return start;
}

/// `results` values go to `data`, `step` floats apart.
template <Form F>
uint32_t poolWhole(const QCNNIMG& in, const QCNNPOOLPARAM& p, int results, float* data, ptrdiff_t step,
                   const char* message) {
    constexpr bool kLogs = F == Form::vector;
    const int n = pixelsOf(in);
    // A plane needs at least one pixel, as plane[0] is read for the maximum and the average
    // divides by n.
    if (in.iImgHgt < 1 || in.iImgWth < 1 || n < 1 || in.iImgChnl != results) {
        if (kLogs) {
            QCNN_LOG("iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, %s: %d\n", in.iImgHgt,
                     in.iImgWth, n, in.iImgChnl, message, results);
        }
        return 36;
    }
    if (!in.pfImgData || !data) {
        if (kLogs) QCNN_LOG("pfInpDataBuf: %p, pfOutDataBuf: %p\n", in.pfImgData, data);
        // Missing data is 34 on this path, not 35 as for windows.
        return 34;
    }
    // Only one float is written for each channel, so the caller's step alone decides where the
    // results lie.
    for (int c = 0; c < in.iImgChnl; ++c, data += step) {
        const float* const plane = planeOf(in, c);
        if (p.enPoolMethod == kMaximum) {
            *data = reduce(plane, n, plane[0], [](auto a, auto b) { return a > b ? a : b; });
        } else if (p.enPoolMethod == kAverage) {
            *data = reduce(plane, n, 0, [](auto a, auto b) { return a + b; }) / static_cast<float>(n);
        }
    }
    return 0;
}

// A step of one pitch puts each result at the start of its plane. The output's height and width
// aren't looked at.
template <Form F>
uint32_t poolToMap(const QCNNIMG& in, const QCNNPOOLPARAM& p, const QCNNIMG& out) {
    return poolWhole<F>(in, p, out.iImgChnl, out.pfImgData, out.iImgPitch, "pstOutImg->iImgChnl");
}
// A step of 1 packs the results, and the vector must be as long as the input has channels.
template <Form F>
uint32_t poolToVector(const QCNNIMG& in, const QCNNPOOLPARAM& p, const QCNNVECT& out) {
    return poolWhole<F>(in, p, out.iVectLenth, out.pfVectData, 1, "pstOutVec->iVectLenth");
}

}  // namespace
}  // namespace tov

using tov::Form;

// Goes straight to the windows without the checks of sizes, strides and framework, and without a
// border, so the caller must already have made them fit. As in the functions below, the records
// themselves must not be null.
uint32_t qcPoolCommon_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNIMG* out) {
    return tov::poolWindows(*in, *param, *out, Form::portable);
}
uint32_t qcPooling_c_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNIMG* out) {
    return tov::pool<Form::portable>(*in, *param, *out);
}
uint32_t qcPooling_neon_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNIMG* out) {
    return tov::pool<Form::vector>(*in, *param, *out);
}
uint32_t qcGolbalPoolingImg_c_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNIMG* out) {
    return tov::poolToMap<Form::portable>(*in, *param, *out);
}
uint32_t qcGolbalPoolingImg_neon_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNIMG* out) {
    return tov::poolToMap<Form::vector>(*in, *param, *out);
}
uint32_t qcGolbalPoolingVec_c_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNVECT* out) {
    return tov::poolToVector<Form::portable>(*in, *param, *out);
}
uint32_t qcGolbalPoolingVec_neon_Sgl(const QCNNIMG* in, const QCNNPOOLPARAM* param, const QCNNVECT* out) {
    return tov::poolToVector<Form::vector>(*in, *param, *out);
}
