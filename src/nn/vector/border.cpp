/*
 * Takes a border off images or puts one around them, for floats and for bytes. The exported
 * functions turn raw pointers and sizes, or a structure of them, into tensors with planesAt() and
 * pass these to one of two templates: cut() copies the inner part of each row, surround() writes
 * whole output rows with border and image. Float rows lie without gaps, while byte rows have a
 * length of their own that may differ from the width.
 */
#include "nn/vector/border.h"

#include <algorithm>

#include "nn/vector/images.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

// Rows and columns to take off at each side. The order matters, as callers fill it by position:
// top, left, bottom, right.
struct Border {
    int top, left, bottom, right;
};

// The output must be exactly what remains: 10 rows with 2 off the top and 3 off the bottom leave
// 5.
template <class T>
bool fits(const Tensor<const T>& in, const Tensor<T>& out, const Border& b) {
    return out.h == in.h - b.top - b.bottom && out.w == in.w - b.left - b.right;
}

template <class T>
NetStatus cut(const Tensor<const T>& in, const Tensor<T>& out, const Border& b) {
    // This test keeps the copy inside the input: the last row read is b.top + out.h - 1, which is
    // in.h - b.bottom - 1.
    if (in.c != out.c || !fits(in, out, b)) return NetStatus::invalid;
    // The image index is ignored because these tensors hold a single image.
    forChannels(out, [&](int, int c) {
        for (int y = 0; y < out.h; ++y)
            std::copy_n(&in.at(0, c, b.top + y, b.left), out.w, &out.at(0, c, y, 0));
    });
    return NetStatus::ok;
}

// kFill writes one given value, kRepeat the nearest pixel of the image. Callers compare with
// kRepeat as the largest valid mode.
enum Mode : uint32_t { kFill = 0, kRepeat = 1 };

/// The border on the right and at the bottom is what the output has room for.
template <class T>
void surround(const Tensor<const T>& in, const Tensor<T>& out, int top, int left, uint32_t mode, T fill) {
    // An empty image has no pixel to repeat, and the clamp below would get an upper limit under
    // its lower one.
    if (in.h < 1 || in.w < 1) return;
    // An output 12 wide with 2 on the left and an image of 8 leaves 2 on the right.
    const int right = std::max(out.w - left - in.w, 0);
    forChannels(out, [&](int, int c) {
        for (int y = 0; y < out.h; ++y) {
            T* const to = &out.at(0, c, y, 0);
            // Rows above and below the image hold nothing but the value. With kRepeat they go on
            // and are built like the others, from the nearest image row.
            if (mode == kFill && (y < top || y >= top + in.h)) {
                std::fill_n(to, out.w, fill);
                continue;
            }
            // With top = 2 and 4 image rows, y = 0 reads row 0, y = 3 row 1 and y = 7 row 3. The
            // corners thereby repeat the corner pixels. With kFill, y is inside the image here and
            // the clamp changes nothing.
            const T* const from = &in.at(0, c, std::clamp(y - top, 0, in.h - 1), 0);
            std::fill_n(to, left, mode == kFill ? fill : from[0]);
            std::copy_n(from, in.w, to + left);
            std::fill_n(to + left + in.w, right, mode == kFill ? fill : from[in.w - 1]);
        }
    });
}

}  // namespace

// The width is passed a second time as the row length, so rows must follow each other without
// gaps; planes may be further apart.
NetStatus mf_TovN_CutBorder3D_C_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                                   int32_t inPlane, float* out, int32_t outChannels, int32_t outHeight,
                                   int32_t outWidth, int32_t outPlane, int32_t top, int32_t left,
                                   int32_t bottom, int32_t right) {
    return cut(planesAt(in, inChannels, inHeight, inWidth, inWidth, inPlane),
               planesAt(out, outChannels, outHeight, outWidth, outWidth, outPlane),
               {top, left, bottom, right});
}

// Here row lengths are given apart from the widths, so rows may have padding, which is neither
// read nor written.
NetStatus mf_TovN_CutBorder3D_C_Qua(const uint8_t* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                                    int32_t inRow, int32_t inPlane, uint8_t* out, int32_t outChannels,
                                    int32_t outHeight, int32_t outWidth, int32_t outRow, int32_t outPlane,
                                    int32_t top, int32_t left, int32_t bottom, int32_t right) {
    return cut(planesAt(in, inChannels, inHeight, inWidth, inRow, inPlane),
               planesAt(out, outChannels, outHeight, outWidth, outRow, outPlane), {top, left, bottom, right});
}

NetStatus mf_TovN_CutBorder3D_Neon_FL(const TovN_CutBorderParam_Stru* p) {
    constexpr const char* kName = "mf_TovN_CutBorder3D_Neon_FL";
    // cut() would refuse this too; testing it first gives it a message of its own, and the one
    // below is left for sizes that don't match.
    if (p->inChannels != p->outChannels) {
        return fail({kName, 155}, NetStatus::invalid, "[ERROR] Channel num not match %d %d\n", p->outChannels,
                    p->inChannels);
    }
    const NetStatus status = mf_TovN_CutBorder3D_C_FL(
        p->in, p->inChannels, p->inHeight, p->inWidth, p->inPlane, p->out, p->outChannels, p->outHeight,
        p->outWidth, p->outPlane, p->top, p->left, p->bottom, p->right);
    if (status == NetStatus::ok) return status;
    return fail({kName, 165}, status, "[ERROR] Pad error %d %d %d %d, %d %d %d %d\n", p->outHeight,
                p->inHeight, p->top, p->bottom, p->outWidth, p->inWidth, p->left, p->right);
}

NetStatus mf_TovN_CutBorder3D_Neon_Quant(const TovN_CutBorderQuantParam_Stru* p) {
    return mf_TovN_CutBorder3D_C_Qua(p->in, p->inChannels, p->inHeight, p->inWidth, p->inRow, p->inPlane,
                                     p->out, p->outChannels, p->outHeight, p->outWidth, p->outRow,
                                     p->outPlane, p->top, p->left, p->bottom, p->right);
}

// The output's size isn't given but follows from the borders: 8 columns with 2 on the left and 3
// on the right make 13. The output must have room for that, with rows of just this length.
NetStatus mf_TovN_MakeBorder3D_Neon_FL(const TovN_MakeBorderParam_Stru* p) {
    constexpr auto kNoData = static_cast<NetStatus>(100);
    if (!p->in || !p->out) return kNoData;
    if (p->mode > kRepeat || std::min({p->top, p->left, p->bottom, p->right}) < 0) return NetStatus::invalid;
    const int height = p->top + p->inHeight + p->bottom, width = p->left + p->inWidth + p->right;
    // Without any border nothing is copied and the output stays as it was, so the caller has to go
    // on with the input.
    if (height == p->inHeight && width == p->inWidth) return NetStatus::ok;
    surround(planesAt(p->in, p->channels, p->inHeight, p->inWidth, p->inWidth, p->inPlane),
             planesAt(p->out, p->channels, height, width, width, p->outPlane), p->top, p->left, p->mode,
             p->fill);
    return NetStatus::ok;
}

// Works from the output's size, unlike the float version: top and left place the image, and what
// remains on the right and at the bottom becomes border.
NetStatus mf_TovN_MakeBorder3D_neon_qua(const TovN_MakeBorderQuantParam_Stru* p) {
    constexpr auto kBroken = static_cast<NetStatus>(0xFFFFFFFF);
    if (p->inChannels != p->outChannels) {
        return portable::refuse("Error: The number of channel of input is not equal to the output's.",
                                kBroken);
    }
    const auto mode = static_cast<uint32_t>(p->mode);
    // Equal sizes count as no border: the output isn't written, and the result is still ok.
    if ((p->inHeight == p->outHeight && p->inWidth == p->outWidth) || mode > kRepeat) return NetStatus::ok;
    // Planes have no distance of their own here; each must begin right after the last row of the
    // one before, at row length times height.
    surround(planesAt(p->in, p->inChannels, p->inHeight, p->inWidth, p->inRow, p->inRow * p->inHeight),
             planesAt(p->out, p->outChannels, p->outHeight, p->outWidth, p->outRow, p->outRow * p->outHeight),
             p->top, p->left, mode, p->fill);
    return NetStatus::ok;
}
