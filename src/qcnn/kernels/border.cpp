/*
 * Builds copies of feature maps with a border around them, and cuts such borders off again.
 * `makeBorder` walks over the enlarged plane as if with a window of one pixel and leaves it to
 * `gatherRow` to supply what lies outside the input. The checks and the window made from a border
 * description also serve the convolutions.
 */
#include "qcnn/kernels/border.h"

#include <algorithm>

#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {

uint32_t checkPad(const QCNNPAD& pad) {
    // Kind 0 fills with a value, kind 1 repeats the edge. `enPadTerm` isn't looked at, so a caller
    // that wants to ignore a border that is off has to test it first.
    const bool known = pad.enPadType == 0 || pad.enPadType == 1;
    return known && std::min({pad.iPadTop, pad.iPadBottom, pad.iPadLeft, pad.iPadRight}) >= 0 ? 0 : 292;
}

Window windowWithin(const QCNNPAD& pad) {
    if (pad.enPadTerm != 1) return {};
    return {
        .top = pad.iPadTop, .left = pad.iPadLeft, .outside = pad.fPadValue, .repeatEdge = pad.enPadType == 1};
}

namespace {

template <Form F>
uint32_t makeBorder(Maps<const float> src, const QCNNPAD& pad, int dstPitch, float* dst) {
    constexpr bool kLogs = F == Form::portable;
    if (!src.data || !dst) {
        if (kLogs) QCNN_LOG("pfSrc: %p,  pfDst: %p \n", src.data, dst);
        return 290;
    }
    if (const uint32_t word = checkPad(pad)) {
        if (kLogs && (pad.enPadType < 0 || pad.enPadType > 1)) {
            QCNN_LOG("pstPad->enPadType: %d,  pstPad->enPadType: %d \n", pad.enPadType, pad.enPadType);
        } else if (kLogs) {
            QCNN_LOG(
                "pstPad->iPadTop: %d,  pstPad->iPadBottom: %d, pstPad->iPadLeft: %d, pstPad->iPadRight: %d "
                "\n",
                pad.iPadTop, pad.iPadBottom, pad.iPadLeft, pad.iPadRight);
        }
        return word;
    }
    Window window = windowWithin(pad);
    // `windowWithin` gives a plain window when the border is off, but this function makes the
    // border in either case. Value and kind are therefore set again here.
    window.outside = pad.fPadValue;
    window.repeatEdge = pad.enPadType == 1;
    // Rows of the result follow each other without gaps: 4 pixels with 1 on the left and 2 on the
    // right make rows of 7. Planes start `dstPitch` floats apart.
    const int width = pad.iPadLeft + src.width + pad.iPadRight;
    const int height = pad.iPadTop + src.height + pad.iPadBottom;
    for (int c = 0; c < src.count; ++c) {
        float* out = dst + static_cast<ptrdiff_t>(c) * dstPitch;
        for (int y = 0; y < height; ++y, out += width) {
            // Positions are those of the input, so the border has negative ones. With 2 rows on
            // top, output rows 0 and 1 ask for input rows -2 and -1, and row 2 asks for row 0.
            gatherRow(src.part(c, 1), window, -pad.iPadLeft, y - pad.iPadTop, 1, width, out);
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

#define BORDER_ARGS                                                                                          \
    const float *src, int32_t channels, int32_t height, int32_t width, int32_t srcPitch, const QCNNPAD *pad, \
        int32_t dstPitch, float *dst

uint32_t qcMakeBorder3D_c_Sgl(BORDER_ARGS) {
    return tov::makeBorder<tov::Form::portable>({src, channels, height, width, srcPitch, width}, *pad,
                                                dstPitch, dst);
}
uint32_t qcMakeBorder3D_neon_Sgl(BORDER_ARGS) {
    return tov::makeBorder<tov::Form::vector>({src, channels, height, width, srcPitch, width}, *pad, dstPitch,
                                              dst);
}

uint32_t qcCopyCutBorder_2D_Sgl(const float* src, int32_t srcPitch, int32_t, int32_t left, int32_t top,
                                int32_t height, int32_t width, float* dst) {
    // With a pitch of 8, top 1 and left 2 the copy starts at float 10. Nothing is compared with
    // the source's size, so the window has to lie inside it.
    src += static_cast<ptrdiff_t>(top) * srcPitch + left;
    for (int y = 0; y < height; ++y, src += srcPitch, dst += width) std::copy_n(src, width, dst);
    return 0;
}
QCNN_ALSO(qcCopyCutBorder_2D_Neon_Sgl, qcCopyCutBorder_2D_Sgl);

uint32_t qcCopyCutBorder_3D_Sgl(const QCNNIMG* in, const QCNNPAD* pad, const QCNNIMG* out) {
    // The sizes have to match exactly: 10 columns with 1 left and 2 right need an output of 7. The
    // sides count even if `enPadTerm` is off.
    if (out->iImgChnl != in->iImgChnl || out->iImgHgt != in->iImgHgt - (pad->iPadTop + pad->iPadBottom) ||
        out->iImgWth != in->iImgWth - pad->iPadLeft - pad->iPadRight) {
        return 532;
    }
    for (int c = 0; c < in->iImgChnl; ++c) {
        // Goes plane by plane, as the planes of both maps may have gaps between them.
        qcCopyCutBorder_2D_Sgl(tov::planeOf(*in, c), in->iImgWth, in->iImgHgt, pad->iPadLeft, pad->iPadTop,
                               out->iImgHgt, out->iImgWth, tov::planeOf(*out, c));
    }
    return 0;
}
QCNN_ALSO(qcCopyCutBorder_3D_Neon_Sgl, qcCopyCutBorder_3D_Sgl);
