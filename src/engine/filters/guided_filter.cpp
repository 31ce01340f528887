/*
 * Splits images into byte planes, averages samples and their products over windows, solves for
 * linear functions of the guide, averages those and applies them to the full-size guide.
 * guidedFilterInit does the part that depends on the guide alone and stores it in the handle;
 * guidedFilterProcess only reads the handle and runs fit, smoothCoefficients and writeRow for each
 * input channel. The passes share one pattern: values(k, y) supplies the samples of set k in row
 * y, and use(y, means) receives that row's means. In mode 2 all but the last step run on reduced
 * planes.
 */
#include "engine/filters/guided_filter.h"

#include <algorithm>
#include <utility>

#include "base/independent.h"
#include "engine/filters/guided_pixels.h"
#include "engine/filters/guided_resize.h"
#include "engine/filters/window_means.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Sums of products of bytes over larger windows don't fit into 31 bits.
constexpr int kMaxWorkingRadius = 90;

// Mode 2 with subsample 1 also gives 1, so it takes the full-size path and leaves reducedGuide
// empty. Mode 1 ignores subsample.
int reduction(const GuidedFilterParams& params) { return params.mode == 2 ? params.subsample : 1; }
bool isReduced(const GuidedFilterHandle& filter) { return reduction(filter.params) > 1; }

WindowShape workingShape(const GuidedFilterHandle& filter) {
    const int by = reduction(filter.params);
    // All three divisions round down: 1920 x 1080 with radius 10 and subsample 4 becomes 480 x 270
    // with radius 2. A radius below the subsample becomes 0; each window is then a single pixel,
    // its covariances are 0 and b is the input itself.
    return {filter.width / by, filter.height / by, filter.params.radius / by};
}

/// The guide that windows run over.
Plane<const uint8_t> workingGuide(const GuidedFilterHandle& filter, int channel) {
    const auto [width, height, radius] = workingShape(filter);
    // A reduced handle reads reducedGuide, so that buffer has to be filled before windows run over
    // it.
    return planeOf(isReduced(filter) ? filter.reducedGuide : filter.guide, channel, width, height);
}

/* ---- the guide ---- */

/// The guide's means, and the inverse of cov(I) + eps.
template <int channels>
Status guidedFilterPrepareStandard(GuidedFilterHandle& filter, QcvParallelPool* pool) {
    constexpr int elements = triangleSize(channels);
    const WindowShape shape = workingShape(filter);
    // The first `channels` sets are the guide's channels, the rest their products in triangle
    // order. With three channels, set 4 is element 1 of the triangle: channel 0 times channel 1.
    // The value of k is part of its type, which lets if constexpr pick the branch.
    const auto values = [&](auto k, int y) {
        if constexpr (k < channels) {
            return [row = workingGuide(filter, k).row(y)](int x) { return uint32_t{row[x]}; };
        } else {
            return guidedFilterMultiplyU8(workingGuide(filter, kTriangleRow[k - channels]).row(y),
                                          workingGuide(filter, kTriangleColumn[k - channels]).row(y));
        }
    };
    const auto use = [&](int y, const float* const* means) {
        for (int c = 0; c < channels; ++c) {
            std::copy_n(means[c], shape.width,
                        planeOf(filter.statistics, c, shape.width, shape.height).row(y));
        }
        float* covariance[elements];
        for (int k = 0; k < elements; ++k) {
            const float *const a = means[kTriangleRow[k]], *const b = means[kTriangleColumn[k]];
            const float* const product = means[channels + k];
            float* __restrict const out =
                planeOf(filter.statistics, channels + k, shape.width, shape.height).row(y);
            // Equal pointers mark an element on the diagonal, the only place where eps is added.
            // It keeps a flat guide invertible: with one channel, variance 0 and eps 650.25, the
            // inverse is 1 / 650.25 instead of a division by 0.
            if (a == b) {
                for (int x = 0; x < shape.width; ++x)
                    out[x] = guidedFilterVariance(product[x], a[x], filter.params.eps);
            } else {
                for (int x = 0; x < shape.width; ++x) out[x] = guidedFilterCovariance(product[x], a[x], b[x]);
            }
            covariance[k] = out;
        }
        // Has to wait for the whole loop, since with three channels an entry of the inverse mixes
        // several covariances. It works in place, so the planes behind the means hold inverses
        // from here on.
        guidedFilterInvertCovariance(covariance, shape.width);
    };
    return forWindowMeans<channels + elements, uint32_t>(pool, shape, values, use);
}

/// The same at the reduced size.
template <int channels>
Status guidedFilterPrepareFast(GuidedFilterHandle& filter, QcvParallelPool* pool) {
    const WindowShape shape = workingShape(filter);
    filter.reducedGuide = Buf<uint8_t>::alloc(int64_t{channels} * shape.width * shape.height);
    if (!filter.reducedGuide) return Status::noMemory;
    // Has to come before guidedFilterPrepareStandard, whose windows read the reduced planes. The
    // full guide stays in the handle as well, because writeRow needs it.
    for (int c = 0; c < channels; ++c)
        TOV_TRY(guidedFilterResizeU8(pool, planeOf(filter.guide, c, filter.width, filter.height),
                                     planeOf(filter.reducedGuide, c, shape.width, shape.height)));
    return guidedFilterPrepareStandard<channels>(filter, pool);
}

template <int channels>
Status prepare(GuidedFilterHandle& filter, QcvParallelPool* pool) {
    const auto run =
        isReduced(filter) ? guidedFilterPrepareFast<channels> : guidedFilterPrepareStandard<channels>;
    return run(filter, pool);
}

/* ---- one input channel ---- */

/// The linear functions of the guide that fit `input` best: planes of a for each guide channel, then of b.
template <int channels>
Status fit(const GuidedFilterHandle& filter, QcvParallelPool* pool, Plane<const uint8_t> input,
           const Buf<float>& coefficients) {
    // `input` must already have this size; in mode 2 the caller reduces it first.
    const WindowShape shape = workingShape(filter);
    // Set 0 is the input and set 1 + c its product with guide channel c, so a guide of three
    // channels takes four means per pixel.
    const auto values = [&](auto k, int y) {
        const uint8_t* const p = input.row(y);
        if constexpr (k == 0) {
            return [p](int x) { return uint32_t{p[x]}; };
        } else {
            return guidedFilterMultiplyU8(p, workingGuide(filter, k - 1).row(y));
        }
    };
    const auto use = [&](int y, const float* const* means) {
        const auto row = [&](const Buf<float>& planes, int index) {
            return planeOf(planes, index, shape.width, shape.height).row(y);
        };
        const float* guideMean[channels];
        const float* inverse[triangleSize(channels)];
        float* a[channels];
        for (int c = 0; c < channels; ++c) {
            guideMean[c] = row(filter.statistics, c);
            // planeOf hands out writable rows even from a const Buf: `coefficients` is what this
            // function fills.
            a[c] = row(coefficients, c);
        }
        // The inverses lie behind the means: planes 3 to 8 with three channels, plane 1 with one.
        for (int k = 0; k < triangleSize(channels); ++k) inverse[k] = row(filter.statistics, channels + k);
        float* const b = row(coefficients, channels);
        TOV_INDEPENDENT
        for (int x = 0; x < shape.width; ++x) {
            // With one channel, mean(p) = 100, mean(I) = 50 and mean(p I) = 5200, the covariance
            // is 200. A guide variance of 150 and an eps of 50 make the inverse 1 / 200, hence a =
            // 1 and b = 100 - 50 = 50.
            float covariance[channels], own[channels];
            unroll<channels>([&](auto c) {
                covariance[c] = guidedFilterCovariance(means[1 + c][x], means[0][x], guideMean[c][x]);
            });
            // Each a combines all covariances with one row of the inverse, so the loop above has
            // to be complete; b in turn needs every a.
            unroll<channels>(
                [&](auto c) { a[c][x] = own[c] = guidedFilterCoeffA<c>(covariance, inverse, x); });
            b[x] = guidedFilterCoeffB(means[0][x], own, guideMean, x);
        }
    };
    return forWindowMeans<1 + channels, uint32_t>(pool, shape, values, use);
}

/// Writes the row a I + b. coefficient(k, x) gives the means of a for each guide channel, then of b.
template <int channels, class Coefficient>
void writeRow(const GuidedFilterHandle& filter, int y, uint8_t* __restrict out, Coefficient coefficient) {
    const uint8_t* guide[channels];
    // The guide at full size, in mode 2 too: its detail keeps edges sharp although a and b come
    // from reduced planes. With a = 1 and b = 50, a guide level of 60 gives 110.
    for (int c = 0; c < channels; ++c)
        guide[c] = planeOf(filter.guide, c, filter.width, filter.height).row(y);
    for (int x = 0, width = filter.width; x < width; ++x)
        out[x] = guidedFilterToU8(guidedFilterCombine(coefficient, guide, x));
}

/// The means of the coefficients of one channel: calls use(y, means) for every row.
template <int channels, class Use>
Status smoothCoefficients(const GuidedFilterHandle& filter, QcvParallelPool* pool,
                          const Buf<float>& coefficients, Use use) {
    const WindowShape shape = workingShape(filter);
    const auto values = [&](auto k, int y) {
        return [row = planeOf(coefficients, k, shape.width, shape.height).row(y)](int x) { return row[x]; };
    };
    // Sums are float here, as a and b have fractions and can be negative; the other passes add
    // whole numbers.
    return forWindowMeans<channels + 1, float>(pool, shape, values, use);
}

/// Filters one channel in place, at full size.
template <int channels>
Status guidedFilterStandard(const GuidedFilterHandle& filter, QcvParallelPool* pool, Plane<uint8_t> plane) {
    const int64_t pixels = int64_t{plane.width} * plane.height;
    const auto coefficients = Buf<float>::alloc((channels + 1) * pixels);
    if (!coefficients) return Status::noMemory;
    // Reads all of `plane` before the next step overwrites it. After that only the coefficients
    // and the guide matter, so working in place needs no copy of the input.
    TOV_TRY(fit<channels>(filter, pool, plane, coefficients));
    return smoothCoefficients<channels>(filter, pool, coefficients, [&](int y, const float* const* means) {
        writeRow<channels>(filter, y, plane.row(y), [means](int k, int x) { return means[k][x]; });
    });
}

/// The same at the reduced size, whose coefficients serve the full one.
template <int channels>
Status guidedFilterFast(const GuidedFilterHandle& filter, QcvParallelPool* pool, Plane<uint8_t> plane) {
    constexpr int count = channels + 1;
    const WindowShape shape = workingShape(filter);
    const int64_t pixels = int64_t{shape.width} * shape.height;
    const auto coefficients = Buf<float>::alloc(count * pixels);
    // A second set of planes, because windows still read neighbouring rows of `coefficients` while
    // means arrive, and the enlargement needs finished rows to blend between.
    const auto smooth = Buf<float>::alloc(count * pixels);
    const auto reduced = Buf<uint8_t>::alloc(pixels);
    if (!coefficients || !smooth || !reduced) return Status::noMemory;
    const Plane<uint8_t> small = reduced.plane(shape.width, shape.height);
    TOV_TRY(guidedFilterResizeU8(pool, plane, small));
    TOV_TRY(fit<channels>(filter, pool, small, coefficients));
    TOV_TRY(smoothCoefficients<channels>(filter, pool, coefficients, [&](int y, const float* const* means) {
        for (int k = 0; k < count; ++k)
            std::copy_n(means[k], shape.width, planeOf(smooth, k, shape.width, shape.height).row(y));
    }));
    // `plane` isn't read again after its reduction, so its rows can be overwritten here. The
    // enlarged coefficients go straight to writeRow, without planes of full size to hold them.
    return guidedFilterResizeF32<count>(
        pool, smooth, shape.width, shape.height, plane.width, plane.height,
        [&](int y, auto coefficient) { writeRow<channels>(filter, y, plane.row(y), coefficient); });
}

template <int channels>
Status filterPlane(const GuidedFilterHandle& filter, QcvParallelPool* pool, Plane<uint8_t> plane) {
    // Asks the same question as prepare, which keeps coefficients and statistics at one size.
    const auto run = isReduced(filter) ? guidedFilterFast<channels> : guidedFilterStandard<channels>;
    return run(filter, pool, plane);
}

/* ---- images ---- */

/// 0 for a format that the filter doesn't take.
int channelsOf(uint32_t format) { return format == TOV_GRAY8 ? 1 : format == TOV_BGR888 ? 3 : 0; }

bool hasPixels(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    return planesOf(image, planes) == Status::ok;
}

// Channel 1 of pixel 2 is byte 7 in a row of three channels, and entry 2 of plane 1. The parameter
// types of `copy` settle which of the two bytes is written.
template <int channels, class Copy>
void copyRow(uint8_t* pixels, uint8_t* const (&planes)[channels], int width, Copy copy) {
    TOV_INDEPENDENT
    for (int x = 0; x < width; ++x) {
        unroll<channels>([&](auto c) { copy(pixels[channels * x + c], planes[c][x]); });
    }
}

/// Calls copy(byte of the image, byte of its channel's plane) for every byte.
template <int channels, class Copy>
void forPixels(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, const Buf<uint8_t>& planes,
               Copy copy) {
    // Rows of the image lie a pitch apart, those of the planes exactly one width. The layout is
    // dereferenced unchecked, so callers must have accepted the format before.
    const int64_t pitch = withPitches(image, *layoutOf(image.format)).pitches[0];
    forBands(pool, image.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* rows[channels];
            for (int c = 0; c < channels; ++c) rows[c] = planeOf(planes, c, image.width, image.height).row(y);
            copyRow(image.planes[0] + y * pitch, rows, image.width, copy);
        }
    });
}

void guidedFilterSplitChannels(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image,
                               const Buf<uint8_t>& planes) {
    const auto copy = [](uint8_t from, uint8_t& to) { to = from; };
    channelsOf(image.format) == 1 ? forPixels<1>(pool, image, planes, copy)
                                  : forPixels<3>(pool, image, planes, copy);
}

void merge(QcvParallelPool* pool, const Buf<uint8_t>& planes, const __tag_PXFR_OFFSCREEN& image) {
    const auto copy = [](uint8_t& to, uint8_t from) { to = from; };
    channelsOf(image.format) == 1 ? forPixels<1>(pool, image, planes, copy)
                                  : forPixels<3>(pool, image, planes, copy);
}

}  // namespace

Status guidedFilterInit(GuidedFilterHandle& filter, QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& guide,
                        const GuidedFilterParams& params) {
    // The negated comparison rejects an eps that isn't a number, too.
    if ((params.mode != 1 && params.mode != 2) || !(params.eps > 0) || params.radius < 0)
        return Status::invalid;
    // Has to precede reduction(), whose result is a divisor below.
    if (params.mode == 2 && params.subsample < 1) return Status::invalid;
    const int by = reduction(params), channels = channelsOf(guide.format);
    // The limit applies to the radius after reduction: with subsample 4, a radius of 363 still
    // passes as 90.
    if (params.radius / by > kMaxWorkingRadius) return Status::invalid;
    if (channels == 0) return Status::unsupported;
    // A larger reduction would leave a side without pixels, as 3 / 4 is 0.
    if (!hasPixels(guide) || by > std::min(guide.width, guide.height)) return Status::invalid;

    // Everything is built in `next`, so that a failure leaves `filter` with the guide it had.
    GuidedFilterHandle next;
    next.params = params;
    next.width = guide.width;
    next.height = guide.height;
    next.channels = channels;
    const WindowShape shape = workingShape(next);
    const int64_t working = int64_t{shape.width} * shape.height;
    next.guide = Buf<uint8_t>::alloc(int64_t{channels} * guide.width * guide.height);
    // Means plus triangle: 3 + 6 = 9 planes for three channels, 1 + 1 = 2 for one.
    next.statistics = Buf<float>::alloc((channels + triangleSize(channels)) * working);
    if (!next.guide || !next.statistics) return Status::noMemory;
    guidedFilterSplitChannels(pool, guide, next.guide);
    TOV_TRY(channels == 1 ? prepare<1>(next, pool) : prepare<3>(next, pool));
    filter = std::move(next);
    return Status::ok;
}

Status guidedFilterProcess(const GuidedFilterHandle& filter, QcvParallelPool* pool,
                           const __tag_PXFR_OFFSCREEN& input, const __tag_PXFR_OFFSCREEN& output) {
    const int channels = channelsOf(input.format);
    if (channels == 0) return Status::unsupported;
    if (output.format != input.format) return Status::invalid;
    for (const __tag_PXFR_OFFSCREEN* const image : {&input, &output}) {
        // A handle that was never initialised has sides of 0, which no image with pixels matches.
        if (!hasPixels(*image) || image->width != filter.width || image->height != filter.height) {
            return Status::invalid;
        }
    }
    const int64_t pixels = int64_t{filter.width} * filter.height;
    const auto planes = Buf<uint8_t>::alloc(channels * pixels);
    if (!planes) return Status::noMemory;
    // All later work happens on this copy, which is why input and output may be one image.
    guidedFilterSplitChannels(pool, input, planes);
    for (int c = 0; c < channels; ++c) {
        const Plane<uint8_t> plane = planeOf(planes, c, filter.width, filter.height);
        // The guide's channels choose the function, the input's the number of runs: a grey input
        // with a colour guide takes one run of filterPlane<3>.
        TOV_TRY(filter.channels == 1 ? filterPlane<1>(filter, pool, plane)
                                     : filterPlane<3>(filter, pool, plane));
    }
    // Comes after the last channel has succeeded, so an error never leaves a half-filtered output.
    merge(pool, planes, output);
    return Status::ok;
}

}  // namespace tov
