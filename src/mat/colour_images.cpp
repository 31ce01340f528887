// Whole pictures to NV21 and back: the picture library's converters on bands of rows.
#include <algorithm>
#include <atomic>

#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "mat/colour.h"
#include "tovalin/toolkit/color.h"

namespace tov {
namespace {

// Works on its own copy of the record, so the caller's stays whole while the copy points into the
// same pixels. Two luma rows share a chroma row: first = 4 skips four luma rows and two chroma
// rows. An odd first would start on a chroma row that also belongs to the row above.
Image rowsOf(Image image, int first, int end) {
    image.height = end - first;
    image.planes[0] += static_cast<ptrdiff_t>(first) * image.pitches[0];
    if (image.format == TOV_NV21) image.planes[1] += static_cast<ptrdiff_t>(first / 2) * image.pitches[1];
    return image;
}

Status convertBanded(QcvParallelPool* pool, const Image& source, uint32_t from, const Image& result,
                     uint32_t to, int32_t (*convert)(const Image*, const Image*)) {
    const Image src = withPitches(source, *layoutOf(from)), dst = withPitches(result, *layoutOf(to));
    // A side below 2 has no complete 2 x 2 block to share a chroma pair.
    if (src.format != from || dst.format != to || src.width != dst.width || src.height != dst.height ||
        src.width < 2 || src.height < 2)
        return Status::invalid;
    std::atomic<bool> done{true};
    // Asks for one band per two rows, up to 8: an image of 6 rows gets 3.
    forBands(pool, src.height, evenBands(std::clamp(src.height / 2, 1, 8)), [&](int first, int end, int) {
        const Image in = rowsOf(src, first, end), out = rowsOf(dst, first, end);
        // Bands may run on different threads, hence the atomic. They can clear it but not set it,
        // so one failure decides the result whatever order they finish in; the other bands still
        // write their rows.
        if (convert(&in, &out) != 0) done = false;
    });
    return done ? Status::ok : Status::invalid;
}

}  // namespace

Status convertBgrToNv21Banded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    return convertBanded(pool, src, TOV_BGR888, dst, TOV_NV21, qcvColorBGR888toNV21u8);
}
Status convertRgbToNv21Banded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    return convertBanded(pool, src, TOV_RGB888, dst, TOV_NV21, qcvColorRGB888toNV21u8);
}
Status convertNv21ToBgrBanded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    return convertBanded(pool, src, TOV_NV21, dst, TOV_BGR888, qcvColorNV21toBGR888u8);
}
Status convertNv21ToRgbBanded(QcvParallelPool* pool, const Image& src, const Image& dst) {
    return convertBanded(pool, src, TOV_NV21, dst, TOV_RGB888, qcvColorNV21toRGB888u8);
}

}  // namespace tov
