/*
 * Draws a face on the small canvas from which the cascades read, either out of the grey working
 * image by bilinear interpolation or out of the caller's image by way of zoomToGray. Both ways
 * clear the canvas first, because the drawing may cover just a part of it, and end with
 * integrate(), which fills the frame around the canvas and computes the integral images. Pixels
 * changed after that don't show in the sums.
 */
#include "face/canvas.h"

#include <algorithm>

#include "base/numeric.h"
#include "face/memory.h"

namespace {

using tov::FaceCanvas;
using tov::Plane;

/// Where the pixels along one side read the source, in 1/1024 pixels.
struct Side : tov::Around {
    int64_t step;
    int last;  ///< of the source, as the left one of two pixels

    // Turns the scale into a step and its inverse, both in 1/1024: a scale of 2 gives 2048 and
    // 512. The step is at least 1, so that a tiny scale doesn't stand still.
    Side(int dstSize, int srcSize, int centre, double scale, int unit)
        : Side(dstSize, srcSize, centre, std::max<int64_t>(tov::truncSat<int64_t>(scale * 1024), 1),
               tov::truncSat<int64_t>(1024 / scale), unit) {}
    Side(int dstSize, int srcSize, int centre, int64_t step10, int64_t inverse, int unit)
        : Around(dstSize, srcSize, centre, step10, inverse, unit, 10), step(step10), last(srcSize - 2) {}

    struct Sample {
        int at;
        int32_t weight;
    };
    Sample at(int i) const {
        // Pixel centres are matched, hence half a step more and half a source pixel (512) less.
        // With a scale of 2 and an origin of 0, pixel 0 gets c = 512: source pixels 0 and 1 in
        // equal parts.
        const int64_t c = step / 2 - 512 + origin * 1024 + i * step;
        if (c < 0) return {0, 0};
        // A weight of 1024 takes the right one of the two pixels whole, so the edge pixel is
        // repeated without a read beyond it.
        if (c >> 10 > last) return {last, 1024};
        return {static_cast<int>(c >> 10), static_cast<int32_t>(c & 1023)};
    }
};

void clear(const KfdImage& image) {
    const Plane<uint8_t> plane = tov::planeOf(image);
    for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, uint8_t{0});
}

/// Features may reach a pixel out of the canvas: there it goes on as it ends.
void integrate(const FaceCanvas& c) {
    const Plane<uint8_t> frame = tov::planeOf(*c.canvasFrame);
    const int last = frame.width - 1;
    for (int y = 1; y < last; ++y) {
        frame.at(0, y) = frame.at(1, y);
        frame.at(last, y) = frame.at(last - 1, y);
    }
    // Whole rows, corners included, so the columns at the sides have to be filled before.
    std::copy_n(frame.row(1), frame.width, frame.row(0));
    std::copy_n(frame.row(last - 1), frame.width, frame.row(last));
    fpkf_kfIntegral_smallrect(c.canvasFrame, c.canvasSums, c.canvasSquares);
}

/// Fills a part of the canvas with what lies between two corners, both included.
void showPart(const tov::SourceImage& image, KfdPoint topLeft, KfdPoint bottomRight, const KfdImage& canvas) {
    const float pixels = static_cast<float>(int64_t{bottomRight.x} - topLeft.x + 1);
    tov::zoomToGray(image.grayFrom(topLeft.x, topLeft.y),
                    tov::zoomStep(pixels / static_cast<float>(canvas.width)), tov::planeOf(canvas));
}

/// Along one side of the image: which part of it the canvas shows, and from which of its pixels on.
struct Span {
    int first, last, offset, size;

    Span(int low, int high, int imageSize) {
        const int length = high - low + 1, centre = (low + high + 1) / 2;
        const auto canvasPixels = [=](int pixels, float rounding) {
            return tov::truncSat<int>(
                static_cast<float>(pixels) * tov::kCanvasFace / static_cast<float>(length) + rounding);
        };
        // How many image pixels the whole canvas spans when the face takes up kCanvasFace of it.
        const int reach =
            tov::truncSat<int>(static_cast<float>(int64_t{tov::kCanvas} * length) / tov::kCanvasFace + 0.5f);
        first = centre - reach / 2;
        // What lies before the image becomes a black margin, so this has to come before `first` is
        // raised to 0. For a face twice as long as kCanvasFace, a first of -10 gives an offset of
        // 5.
        offset = first < 0 ? canvasPixels(-first, 0) : 0;
        first = std::max(first, 0);
        last = std::min(centre + reach / 2, imageSize - 1);
        // Never reaches beyond the canvas. A face outside the image leaves a size below 1, which
        // showRegionOnCanvas turns down.
        size = std::min(canvasPixels(last - first + 1, 0.5f), tov::kCanvas - offset);
    }
};

}  // namespace

void ZoomFDYUV420Y_bilinear_rect(uint8_t* dst, int32_t dstPitch, const uint8_t* src, int32_t srcPitch,
                                 int32_t srcWidth, int32_t srcHeight, int32_t dstWidth, int32_t dstHeight,
                                 int32_t cx, int32_t cy, double scale) {
    // Written so that NaN is refused too. Interpolation reads two neighbours along each side, so a
    // source needs at least two pixels each way.
    if (!(scale > 0) || srcWidth < 2 || srcHeight < 2) return;
    const Side columns(dstWidth, srcWidth, cx, scale, 4), rows(dstHeight, srcHeight, cy, scale, 1);
    for (int y = rows.first; y < rows.end; ++y) {
        const auto [sy, wy] = rows.at(y);
        const uint8_t* const upper = src + static_cast<ptrdiff_t>(sy) * srcPitch;
        const uint8_t* const lower = upper + srcPitch;
        uint8_t* const out = dst + static_cast<ptrdiff_t>(y) * dstPitch;
        for (int x = columns.first; x < columns.end; ++x) {
            const auto [sx, wx] = columns.at(x);
            // Each direction adds 10 fraction bits: 100 and 200 at a weight of 512 give 153600,
            // which is 150 * 1024. After both, 255 becomes 255 << 20, which still fits 32 bits;
            // the final shift cuts off and doesn't round.
            const int top = (upper[sx + 1] - upper[sx]) * wx + (upper[sx] << 10);
            const int bottom = (lower[sx + 1] - lower[sx]) * wx + (lower[sx] << 10);
            out[x] = static_cast<uint8_t>(((bottom - top) * wy + (top << 10)) >> 20);
        }
    }
}

void ZoomFDAndToGray_Verify_ROI(KfdFaceEngine* engine, KfdPoint topLeft, KfdPoint bottomRight,
                                const KfdImage* canvas) {
    showPart(engine->image, topLeft, bottomRight, *canvas);
}

void tov::showOnCanvas(const FaceCanvas& c, Plane<const uint8_t> work, int cx, int cy, float scale) {
    clear(*c.canvas);
    ZoomFDYUV420Y_bilinear_rect(c.canvas->pixels, c.canvas->rowBytes, work.data,
                                static_cast<int32_t>(work.pitch), work.width, work.height, kCanvas, kCanvas,
                                cx, cy, scale);
    integrate(c);
}

bool tov::showRegionOnCanvas(const FaceCanvas& c, const SourceImage& image, const __tag_rect& face) {
    if (face.right < face.left || face.bottom < face.top) return false;
    const Span x(face.left, face.right, image.width), y(face.top, face.bottom, image.height);
    if (x.size < 1 || y.size < 1) return false;
    clear(*c.canvas);
    // A second view of the same pixels with the same row length, narrowed to the part that the
    // image covers; the margins keep the black from clear().
    KfdImage window = *c.canvas;
    window.width = x.size;
    window.height = y.size;
    window.pixels += y.offset * window.rowBytes + x.offset;
    showPart(image, {x.first, y.first}, {x.last, y.last}, window);
    integrate(c);
    return true;
}
