/*
 * Filters an image by fitting a line of the guide to the input in every square window, then
 * averaging the lines around each pixel. Two routes lead there: for ImageMat, samples and then
 * lines are stored with a mirrored border and summed; for Plane, callbacks feed forMeanFits and
 * edges are repeated. Both hand their caller one row at a time with a function from x to the mean
 * line, so the public functions differ mainly in how they store it. The C entry points at the end
 * check arguments, wrap the callers' memory and take the mirrored route.
 */
#include "hdr/frames/guided_lines.h"

#include <algorithm>

#include "base/numeric.h"
#include "hdr/frames/window_fits.h"
#include "tovalin/toolkit/hdr_filters.h"

namespace tov {
namespace {

// The shifted number is the channel count less one, as in OpenCV's types. 16 unsigned bits hold
// the largest product, 255 * 255 = 65025.
constexpr uint32_t kSamples = kU16 | 3 << 3;  ///< p, I, I p and I I of a pixel
constexpr uint32_t kLines = kS32 | 1 << 3;    ///< a in 1/1024, b in 1/16

/// An image with room for mirrored pixels around it.
struct Framed {
    ImageMat whole, inner;

    Status create(const ImageMat& like, int border, uint32_t type) {
        if (!matTryCreate(whole, like.rows + 2 * border, like.cols + 2 * border, type)) {
            return Status::noMemory;
        }
        matWrapRoi(inner, whole, {border, border, like.cols, like.rows});
        return Status::ok;
    }
    // To be called once every inner row is written. The edge pixel itself is not repeated: column
    // -1 copies column 1, so a border of r needs more than r rows and columns.
    Status mirror(int border) {
        return matCopyMakeBorder(inner, whole, border, border, border, border, kBorderReflect101);
    }
};

/// Calls write(y, at) for every row of the inner image, where at(x, c) is the sum of channel c around x.
template <int C, class T, class Write>
Status forSums(QcvParallelPool* pool, const Framed& image, int radius, const Write& write) {
    return forBoxSums<C>(pool, image.whole.plane<const T>(), radius,
                         [&](int y, const uint32_t* low, const uint32_t* high) {
                             // Rows centred on the border are dropped and the others shifted: with
                             // radius 2, row 2 is handed on as row 0.
                             if (y < radius || y >= radius + image.inner.rows) return;
                             write(y - radius, [=](int x, int c) {
                                 const int i = C * (x + radius) + c;
                                 // The unsigned difference is right even if both sums have wrapped
                                 // past 2^32, provided the window's own sum fits an int. The cast
                                 // brings back negative sums.
                                 return static_cast<int>(high[i] - low[i]);
                             });
                         });
}

/// Calls use(y, at) for every row, where at(x) is the mean line around x.
template <class Use>
Status forMeanLines(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input, GuidedWindow window,
                    const Use& use) {
    const int radius = window.radius, count = (2 * radius + 1) * (2 * radius + 1);
    Framed samples, lines;
    TOV_TRY(samples.create(guide, radius, kSamples));
    TOV_TRY(lines.create(guide, radius, kLines));
    forEachRow(pool, guide.rows, [&](int y) {
        const uint8_t *const p = input.row(y), *const i = guide.row(y);
        auto* out = samples.inner.row<uint16_t>(y);
        for (int x = 0; x < guide.cols; ++x, out += 4) {
            out[0] = p[x];
            out[1] = i[x];
            out[2] = static_cast<uint16_t>(i[x] * p[x]);
            out[3] = static_cast<uint16_t>(i[x] * i[x]);
        }
    });
    TOV_TRY(samples.mirror(radius));
    TOV_TRY((forSums<4, uint16_t>(pool, samples, radius, [&](int y, const auto& sum) {
        FittedLine* const out = lines.inner.row<FittedLine>(y);
        for (int x = 0; x < guide.cols; ++x) {
            out[x] = fitLine(sum(x, 0), sum(x, 1), sum(x, 2), sum(x, 3), count, window.eps);
        }
    })));
    // The second averaging reaches over the edge too, so the lines need their own border. The
    // input is no longer read from here on, so `use` may overwrite it.
    TOV_TRY(lines.mirror(radius));
    return forSums<2, int32_t>(pool, lines, radius, [&](int y, const auto& sum) {
        // Integer division drops the fraction towards 0: with radius 2, count is 25 and a sum of
        // -30 gives -1.
        use(y, [&](int x) { return FittedLine{sum(x, 0) / count, sum(x, 1) / count}; });
    });
}

/// The same with edge pixels repeated.
template <class T, class Use>
Status forMeanLines(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const T> input, int top,
                    GuidedWindow window, const Use& use) {
    const int count = (2 * window.radius + 1) * (2 * window.radius + 1);
    // Samples take 32 bits here, since an input of 510 makes products up to 255 * 510 = 130050.
    const auto fill = [&](int y, int first, int end, int32_t* out) {
        for (int x = first; x < end; ++x, out += 4) {
            const int i = guide.row(y)[x], p = input.row(y)[x];
            out[0] = p;
            out[1] = i;
            out[2] = i * p;
            out[3] = i * i;
        }
    };
    const auto fit = [&](const auto& sum, int32_t* out) {
        const FittedLine line = fitLine(sum(0), sum(1), sum(2), sum(3), count, window.eps, top);
        out[0] = line.a;
        out[1] = line.b;
    };
    const FilteredPart whole{guide.width, guide.height, {0, 0, guide.width, guide.height}};
    return forMeanFits<4, 2>(pool, whole, window.radius, fill, fit, [&](int y, const auto& mean) {
        use(y, [&](int x) { return FittedLine{mean(x, 0), mean(x, 1)}; });
    });
}

constexpr int kTop8 = 255, kTop16 = 510;

}  // namespace

Status guideValues(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const int16_t> input,
                   GuidedWindow window, Plane<int16_t> output) {
    return forMeanLines(pool, guide, input, kTop16, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.width; ++x) {
            const FittedLine line = at(x);
            // a is in 1/1024 and b in 1/16, so b * 64 brings both to 1/1024 before the shift. With
            // a = 512, b = 160 and a guide of 100, (51200 + 10240) >> 10 = 60, which is 0.5 * 100
            // + 10.
            output.row(y)[x] = static_cast<int16_t>((line.a * guide.row(y)[x] + line.b * 64) >> 10);
        }
    });
}

Status guideValues(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const uint8_t> input,
                   GuidedWindow window, Plane<uint8_t> output) {
    return forMeanLines(pool, guide, input, kTop8, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.width; ++x) {
            const FittedLine line = at(x);
            // A line can leave the range of a byte: a = 2048 and b = -1600 at a guide of 200 give
            // 300, stored as 255.
            output.row(y)[x] = clampU8((line.a * guide.row(y)[x] + line.b * 64) >> 10);
        }
    });
}

Status guideLines(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const int16_t> input,
                  GuidedWindow window, Plane<int16_t> slope, Plane<int32_t> offset) {
    return forMeanLines(pool, guide, input, kTop16, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.width; ++x) {
            const FittedLine line = at(x);
            // In 1/1024 a slope of 32 is 32768, one more than int16_t holds, so steeper rises stop
            // just below 32. The offset has 32 bits because 32 levels already make 32768.
            slope.row(y)[x] = static_cast<int16_t>(std::min(line.a, 32767));
            offset.row(y)[x] = line.b * 64;
        }
    });
}

Status GuidedFilter1D_HH(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input,
                         GuidedWindow window, ImageMat& output) {
    if (!matTryCreate(output, guide.rows, guide.cols, kU8)) return Status::noMemory;
    return forMeanLines(pool, guide, input, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.cols; ++x) {
            const FittedLine line = at(x);
            output.row(y)[x] = clampU8((line.a * guide.row(y)[x] + line.b * 64) >> 10);
        }
    });
}

Status GuidedFilter1D_AB_HH(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input,
                            GuidedWindow window, ImageMat& slope, ImageMat& offset) {
    if (!matTryCreate(slope, guide.rows, guide.cols, kS16) ||
        !matTryCreate(offset, guide.rows, guide.cols, kS16)) {
        return Status::noMemory;
    }
    // Holds values at the limits of 16 bits instead of letting them wrap. The offset is halved
    // first, from 1/16 to 1/8, rounding down: 161 becomes 80 and -161 becomes -81.
    const auto narrow = [](int v) { return static_cast<int16_t>(clampTo(v, -32768, 32767)); };
    return forMeanLines(pool, guide, input, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.cols; ++x) {
            const FittedLine line = at(x);
            slope.row<int16_t>(y)[x] = narrow(line.a);
            offset.row<int16_t>(y)[x] = narrow(line.b >> 1);
        }
    });
}

}  // namespace tov

using namespace tov;

namespace {

// At 90 a window has 181 * 181 = 32761 pixels, whose products sum to at most 32761 * 65025 =
// 2130284025, just below 2^31. At 91 the sum could reach 2177622225.
constexpr int kMostRadius = 90;  // sums of a window fit 32 bits

/// One byte for each pixel of plane 0.
ImageMat window(const __tag_PXFR_OFFSCREEN& image, const __tag_rect& part) {
    ImageMat whole, inside;
    // A pitch of 0 means rows without padding, so the width takes its place.
    matWrapData(whole, image.planes[0], image.width, image.height,
                image.pitches[0] ? image.pitches[0] : image.width, kU8);
    matWrapRoi(inside, whole, {part.left, part.top, part.right - part.left, part.bottom - part.top});
    return inside;
}

/// Whether a picture can be mirrored at the part's edges, and all planes reach so far.
bool canFilter(const __tag_PXFR_OFFSCREEN* guide, const __tag_PXFR_OFFSCREEN* input, int radius,
               const __tag_rect* rect, __tag_rect& part) {
    if (!guide || !input || !guide->planes[0] || !input->planes[0]) return false;
    part = rect ? *rect : __tag_rect{0, 0, input->width, input->height};
    // Right and bottom are exclusive. Mirroring needs more than `radius` pixels each way, so a
    // radius of 90 takes a part of at least 91 by 91.
    return radius >= 0 && radius <= kMostRadius && part.left >= 0 && part.top >= 0 &&
           part.right <= std::min(input->width, guide->width) &&
           part.bottom <= std::min(input->height, guide->height) && part.right - part.left > radius &&
           part.bottom - part.top > radius;
}

/// Without it, a window whose guide has one level divides by 0.
double positive(double eps) { return std::max(1e-9, eps); }

}  // namespace

int32_t GuidedFilter1D_HH(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                          const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                          const __tag_PXFR_OFFSCREEN* output, double eps) {
    const WorkMemory callers(memory);
    __tag_rect part;
    // canFilter has to stand first, as it sets `part`, which the later tests read. Unlike the
    // function it wraps, this one refuses an output plane that starts where the input's does.
    if (!canFilter(guide, input, radius, rect, part) || !output || !output->planes[0] ||
        output->planes[0] == input->planes[0] || output->width < part.right || output->height < part.bottom) {
        return TOV_INVALID;
    }
    ImageMat to = window(*output, part);
    return code(tov::GuidedFilter1D_HH(nullptr, window(*guide, part), window(*input, part),
                                       {radius, positive(eps)}, to));
}

int32_t GuidedFilter1D_AB_HH(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                             const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                             int16_t* meanA, int16_t* meanB, double eps) {
    const WorkMemory callers(memory);
    __tag_rect part;
    if (!canFilter(guide, input, radius, rect, part) || !meanA || !meanB) return TOV_INVALID;
    ImageMat planes[2], parts[2];
    int16_t* const data[] = {meanA, meanB};
    for (int i = 0; i < 2; ++i) {
        // Both arrays have the input's size and no padding: pixel (x, y) is element y * width + x.
        // Results go only to the part's elements.
        matWrapData(planes[i], data[i], input->width, input->height, 2 * input->width, kS16);
        matWrapRoi(parts[i], planes[i],
                   {part.left, part.top, part.right - part.left, part.bottom - part.top});
    }
    return code(tov::GuidedFilter1D_AB_HH(nullptr, window(*guide, part), window(*input, part),
                                          {radius, positive(eps)}, parts[0], parts[1]));
}
