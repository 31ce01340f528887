#include <algorithm>

#include "hdr/align/align.h"
#include "imgproc/image/layout.h"
#include "imgproc/resize/bicubic_2x.h"
#include "mat/resize.h"

namespace tov {
namespace {

/// An NV12 or NV21 image; each order of chroma stays as it is.
struct Picture {
    Plane<uint8_t> luma;
    Plane<ChromaPair> chroma;

    explicit Picture(const __tag_PXFR_OFFSCREEN& image)
        : luma(lumaPlane(image)), chroma(chromaPlane(image)) {}

    Picture middle(int width, int height) const {
        const int x = (luma.width - width) / 2, y = (luma.height - height) / 2;
        Picture part = *this;
        part.luma = luma.window(x, y, width, height);
        part.chroma = chroma.window(x / 2, y / 2, width / 2, height / 2);
        return part;
    }
};

}  // namespace

Status hdrBrightOnly(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& input,
                     const __tag_PXFR_OFFSCREEN& output) {
    if (output.format != input.format || (input.format != TOV_NV12 && input.format != TOV_NV21)) {
        return Status::unsupported;
    }
    const Picture frame(input), out(output);
    const int width = output.width, height = output.height;
    if (input.width >= width && input.height >= height) {
        const Picture part = frame.middle(width, height);
        // The output may be the frame itself.
        if (part.luma.data != out.luma.data) copyPlane(part.luma, out.luma);
        if (part.chroma.data != out.chroma.data) copyPlane(part.chroma, out.chroma);
        return Status::ok;
    }
    // The largest part of the output's shape; even sides, so that all of its chroma counts. Chroma is
    // interpolated, too: copying the nearest pairs, as the quick resizes do, moves colours against the luma
    // and shows as steps along edges.
    const int64_t across = int64_t{width} * input.height, down = int64_t{height} * input.width;
    const int partWidth = across < down ? static_cast<int>(across / height) : input.width;
    const int partHeight = across < down ? input.height : static_cast<int>(down / width);
    const auto even = [](int side) { return std::max(side / 2 * 2, kLeastCubicSide + 1); };
    const Picture part = frame.middle(even(partWidth), even(partHeight));
    TOV_TRY(resizeBicubic(pool, part.luma, out.luma));
    return resizeBilinear(pool, part.chroma, out.chroma);
}

}  // namespace tov
