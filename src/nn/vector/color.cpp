/*
 * Turns luma with chroma of half the height and width into three planes, as bytes or floats. The
 * run functions choose a routine by the types of the tensors; each routine only names its layouts
 * and messages and calls convertAll. From there the work goes down by rows and pairs of columns to
 * `convert`, whose overload for the output's type does the arithmetic.
 */
#include "nn/vector/color.h"

#include <algorithm>

#include "base/independent.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// Where the chroma of a tensor lies, from its second channel on.
struct Chroma {
    // Offsets of the first U and V in a row of the second channel, and the distance from one
    // sample to the next.
    ptrdiff_t u, v, step;
};

Chroma chromaOf(uint32_t layout, const Tensor<uint8_t>& in) {
    // V fills the front half of the channel and U the back half, each without gaps between
    // samples.
    if (layout == TOVN_LAYOUT_YV12) return {in.plane / 2, 0, 1};
    // NV21 has V before U in each pair, NV12 the reverse.
    return layout == TOVN_LAYOUT_NV21 ? Chroma{1, 0, 2} : Chroma{0, 1, 2};
}

template <class T>
struct Rgb {
    T *r, *g, *b;
};

/// Pixels are rounded in groups of eight, and in another way in what is left of a row.
void convert(float y, float u, float v, bool grouped, const Rgb<float>& out, int x) {
    const float greenU = u * 0.34414f, greenV = v * 0.71414f;
    out.r[x] = v * 1.402f + y;
    // Both forms are the same on paper, but subtracting one after the other rounds differently
    // from subtracting the sum. Results depend on this in the last bits.
    out.g[x] = grouped ? y - greenU - greenV : y - (greenV + greenU);
    out.b[x] = u * 1.772f + y;
}

/// The same factors with 16 bits after the point.
void convert(float y, float u, float v, bool, const Rgb<uint8_t>& out, int x) {
    // Dividing at the end brings the scale back. For y = 100, u = 0, v = 100 red is (6553600 +
    // 9188100) / 65536 + 0.5, about 240.7, before toByte. The flag for groups is ignored, as bytes
    // are computed in one way along the whole row.
    constexpr float kOne = 65536;
    out.r[x] = toByte((y * kOne + v * 91881.0f) / kOne + 0.5f);
    out.g[x] = toByte((y * kOne - u * 22544.0f - v * 46793.0f) / kOne + 0.5f);
    out.b[x] = toByte((y * kOne + u * 116130.0f) / kOne + 0.5f);
}

/// Two neighbouring pixels share their chroma. There is none for a last one without partner: it takes that of
/// the pair before.
template <class T>
void convertRow(const uint8_t* luma, const uint8_t* u, const uint8_t* v, ptrdiff_t step, int width,
                const Rgb<T>& out) {
    // Of 20 pixels the first 16 count as grouped.
    const int grouped = width / 8 * 8;
    const auto pixel = [&](int x, int pair) {
        const ptrdiff_t i = pair * step;
        // Chroma is stored around 128. A sample of 128 becomes 0, and with both at 0 red, green
        // and blue all equal the luma.
        convert(luma[x], static_cast<float>(u[i] - 128), static_cast<float>(v[i] - 128), x < grouped, out, x);
    };
    const int pairs = width / 2;
    TOV_INDEPENDENT
    for (int i = 0; i < pairs; ++i) {
        pixel(2 * i, i);
        pixel(2 * i + 1, i);
    }
    // With a width of 7 there are pairs 0 to 2, and pixel 6 takes pair 2. A width of 1 would read
    // pair -1, so callers must keep it out.
    if (width % 2) pixel(width - 1, pairs - 1);
}

/// Which routine refuses a layout, and which of its callers passes that on.
struct Lines {
    // The first name and number belong to the refusal itself, the rest to the entry that trace()
    // adds for the caller.
    const char* routine;
    int layout;
    const char* kernel;
    int failed;
    const char* failedText;
};

/// Rows share their chroma in pairs, too. Pictures of one row or column have none, and aren't converted.
template <class T>
NetStatus convertAll(TovN_Net_Stru* net, uint32_t offset, uint32_t layoutA, uint32_t layoutB,
                     const Lines& l) {
    const auto& op = *at<ColorOp>(net, offset);
    const TovN_Blob_Stru* const blob = bottom(net, op);
    const auto in = tensor<uint8_t>(blob);
    const auto out = tensor<T>(top(net, op));
    // An empty batch succeeds before layout and sizes are looked at.
    if (out.n < 1) return NetStatus::ok;
    // Routines with a single layout pass it twice.
    if (!blob || (blob->layout != layoutA && blob->layout != layoutB) || op.channel_order > 1) {
        return trace(
            fail({l.routine, l.layout}, NetStatus::unsupported, "[ERROR] Unsupported Input Data Layout."),
            {l.kernel, l.failed}, l.failedText);
    }
    const bool fits = in && out && in.n == out.n && in.c == 2 && out.c == 3 && in.h == out.h && in.w == out.w;
    if (!fits) return NetStatus::invalid;
    // Needed by the code below: without a pair of rows or columns there would be an index of -1.
    if (out.h < 2 || out.w < 2) return NetStatus::ok;
    const Chroma chroma = chromaOf(blob->layout, in);
    // Order 0 puts red in plane 0 and blue in 2, order 1 the reverse. Green is always plane 1.
    const int red = op.channel_order == 0 ? 0 : 2;
    for (int n = 0; n < out.n; ++n) {
        for (int y = 0; y < out.h; ++y) {
            // With 5 rows there are 2 of chroma: rows 0 and 1 take the first, 2 and 3 the second,
            // and row 4 is held at the second, too.
            const uint8_t* const row = &in.at(n, 1, std::min(y / 2, out.h / 2 - 1), 0);
            convertRow<T>(&in.at(n, 0, y, 0), row + chroma.u, row + chroma.v, chroma.step, out.w,
                          {&out.at(n, red, y, 0), &out.at(n, 1, y, 0), &out.at(n, 2 - red, y, 0)});
        }
    }
    return NetStatus::ok;
}

using Kernel = NetStatus (*)(TovN_Net_Stru*, uint32_t, uint32_t);

struct Messages {
    const char* routine;
    int floats;
    const char* floatsText;
    int bytes;
    const char* bytesText;
    int other;
    const char* otherText;
};

// The input has to be bytes; the output's type decides between the two routines. The status of the
// chosen one goes through trace(), which adds this function's name and text.
NetStatus runByOutput(TovN_Net_Stru* net, uint32_t openv, uint32_t offset, Kernel floats, Kernel bytes,
                      const Messages& m) {
    const auto& op = *at<ColorOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (holds<uint8_t>(in) && holds<float>(out)) {
        return trace(floats(net, openv, offset), {m.routine, m.floats}, m.floatsText);
    }
    if (holds<uint8_t>(in) && holds<uint8_t>(out)) {
        return trace(bytes(net, openv, offset), {m.routine, m.bytes}, m.bytesText);
    }
    // A missing tensor is shown as type 0.
    return fail({m.routine, m.other}, NetStatus::unsupported, m.otherText,
                in ? static_cast<int>(in->data_type) : 0, out ? static_cast<int>(out->data_type) : 0);
}

}  // namespace

NetStatus mf_TovN_NV21ToRGB_Quant_OpEnv_U8_Neon(TovN_Net_Stru* net, uint32_t, uint32_t op) {
    return convertAll<uint8_t>(
        net, op, TOVN_LAYOUT_NV21, TOVN_LAYOUT_NV12,
        {"mf_TovN_NV21ToRGB_Neon_Quant_Inferface", 1085, "mf_TovN_NV21ToRGB_Quant_OpEnv_U8_Neon", 308,
         "[ERROR] mf_TovN_NV21ToRGB_Neon_Quant_Inferface"});
}

NetStatus mf_TovN_NV21ToRGB_OpEnv_FL_Neon(TovN_Net_Stru* net, uint32_t, uint32_t op) {
    return convertAll<float>(net, op, TOVN_LAYOUT_NV21, TOVN_LAYOUT_NV12,
                             {"mf_TovN_NV21ToRGB_Neon_FL_Inferface", 826, "mf_TovN_NV21ToRGB_OpEnv_FL_Neon",
                              343, "[ERROR] mf_TovN_NV21ToRGB_Neon_FL_Inferface"});
}

NetStatus mf_TovN_YV12ToRGB_OpEnv_U8_Neon(TovN_Net_Stru* net, uint32_t, uint32_t op) {
    return convertAll<uint8_t>(
        net, op, TOVN_LAYOUT_YV12, TOVN_LAYOUT_YV12,
        {"mf_TovN_YV21ToRGB_Neon_Quant_Inferface", 565, "mf_TovN_YV12ToRGB_OpEnv_U8_Neon", 171,
         "[ERROR] mf_TovN_YV21ToRGB_Neon_Quant_Inferface"});
}

NetStatus mf_TovN_YV12ToRGB_OpEnv_FL_Neon(TovN_Net_Stru*, uint32_t, uint32_t) {
    // Looks at none of its arguments. The operator below still calls it for floats, so that the
    // refusal is reported like other failures.
    return NetStatus::unsupported;
}

NetStatus mf_TovN_NV21ToRGB_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t op) {
    return runByOutput(net, openv, op, mf_TovN_NV21ToRGB_OpEnv_FL_Neon, mf_TovN_NV21ToRGB_Quant_OpEnv_U8_Neon,
                       {"mf_TovN_NV21ToRGB_OpEnv_Neon_run", 401, "[ERROR] mf_TovN_NV21ToRGB_OpEnv_FL_Neon",
                        383, "[ERROR] mf_TovN_NV21ToRGB_Quant_OpEnv_U8_Neon", 408,
                        "Error: Unsupported data element type in nv21torgb (input:%d output:%d).\n"});
}

NetStatus mf_TovN_YV12ToRGB_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t op) {
    return runByOutput(net, openv, op, mf_TovN_YV12ToRGB_OpEnv_FL_Neon, mf_TovN_YV12ToRGB_OpEnv_U8_Neon,
                       {"mf_TovN_YV12ToRGB_OpEnv_Neon_run", 234, "[ERROR] mf_TovN_YV12ToRGB_OpEnv_FL_Neon",
                        216, "[ERROR] mf_TovN_YV12ToRGB_OpEnv_U8_Neon", 241,
                        "Error: Unsupported data element type in yv12torgb (input:%d output:%d).\n"});
}
