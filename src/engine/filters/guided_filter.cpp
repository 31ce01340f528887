#include "engine/filters/guided_filter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/filters/unroll.h"
#include "engine/filters/window_means.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Sums of products of bytes over larger windows don't fit into 31 bits.
constexpr int kMaxWorkingRadius = 90;

/// Symmetric matrices are kept as their upper triangle, 00 01 02 11 12 22: element [a][b], and back. A single
/// channel uses the first one.
constexpr int kElement[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};
constexpr int kRowOf[6] = {0, 0, 0, 1, 1, 2};
constexpr int kColumnOf[6] = {0, 1, 2, 1, 2, 2};

constexpr int elementCount(int channels) { return channels * (channels + 1) / 2; }

int reduction(const GuidedFilterParams& params) { return params.mode == 2 ? params.subsample : 1; }

WindowShape workingShape(const GuidedFilterHandle& filter) {
    const int by = reduction(filter.params);
    return {filter.width / by, filter.height / by, filter.params.radius / by};
}

/// Plane `index` of a buffer of equal planes.
template <class T>
Plane<T> planeOf(const Buf<T>& planes, int index, int width, int height) {
    return {planes.data() + int64_t{index} * width * height, width, height,
            ptrdiff_t{width} * static_cast<int>(sizeof(T))};
}

/// The guide that windows run over.
Plane<const uint8_t> workingGuide(const GuidedFilterHandle& filter, int channel) {
    const auto [width, height, radius] = workingShape(filter);
    return planeOf(filter.reducedGuide.size() > 0 ? filter.reducedGuide : filter.guide, channel, width,
                   height);
}

/* ---- change of size ---- */

/// Where a position of one image lies in another: `weight` of the way from `index` to `next`.
struct Tap {
    int index, next;
    float weight;
};

Tap tapAt(int position, int sourceLength, int length) {
    const float ratio = static_cast<float>(sourceLength) / static_cast<float>(length);
    const float at = ratio * (static_cast<float>(position) + 0.5f) - 0.5f;
    const int index = static_cast<int>(at);
    if (at < 0) return {0, 0, 0};
    if (index >= sourceLength - 1) return {sourceLength - 1, sourceLength - 1, 0};
    return {index, index + 1, at - static_cast<float>(index)};
}

Buf<Tap> tapsOf(PlatMemHandle mem, int sourceLength, int length) {
    Buf<Tap> taps = Buf<Tap>::alloc(length, mem);
    for (int i = 0; i < taps.size(); ++i) taps[i] = tapAt(i, sourceLength, length);
    return taps;
}

/// Bilinear, with weights in steps of 1/128.
Status guidedFilterResizeU8(QcvParallelPool* pool, PlatMemHandle mem, Plane<const uint8_t> src,
                            Plane<uint8_t> dst) {
    const Buf<Tap> columns = tapsOf(mem, src.width, dst.width);
    if (!columns) return Status::noMemory;
    const auto q7 = [](float weight) { return static_cast<int>(weight * 128 + 0.5f); };
    forBands(pool, dst.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const Tap row = tapAt(y, src.height, dst.height);
            const uint8_t* const upper = src.row(row.index);
            const uint8_t* const lower = src.row(row.next);
            const int down = q7(row.weight);
            uint8_t* __restrict const out = dst.row(y);
            for (int x = 0; x < dst.width; ++x) {
                const auto [left, right, weight] = columns[x];
                const int across = q7(weight);
                const int a = upper[left] * 128 + (upper[right] - upper[left]) * across;
                const int b = lower[left] * 128 + (lower[right] - lower[left]) * across;
                out[x] = static_cast<uint8_t>((a * 128 + (b - a) * down + 8192) >> 14);
            }
        }
    });
    return Status::ok;
}

/// The rows of `count` small planes, stretched to the full width. The last two stay, as neighbouring rows of
/// the large image share them.
class StretchedRows {
  public:
    StretchedRows(const Buf<float>& planes, int count, WindowShape shape, const Buf<Tap>& columns,
                  float* scratch)
        : planes_(planes), count_(count), shape_(shape), columns_(columns), scratch_(scratch) {}

    static int64_t scratchSize(int count, int width) { return 2 * int64_t{count} * width; }

    /// Row y of every plane, one behind the other.
    const float* rows(int y) {
        const int64_t width = columns_.size();
        float* const all = scratch_ + y % 2 * count_ * width;
        if (held_[y % 2] == y) return all;
        held_[y % 2] = y;
        for (int k = 0; k < count_; ++k) {
            const float* const in = planeOf(planes_, k, shape_.width, shape_.height).row(y);
            float* __restrict const out = all + k * width;
            for (int x = 0; x < width; ++x) {
                const auto [left, right, weight] = columns_[x];
                out[x] = in[left] + weight * (in[right] - in[left]);
            }
        }
        return all;
    }

  private:
    const Buf<float>& planes_;
    int count_;
    WindowShape shape_;
    const Buf<Tap>& columns_;
    float* scratch_;
    int held_[2] = {-1, -1};
};

/* ---- the guide ---- */

/// Inverts the matrices of one row in place; one without an inverse becomes its adjugate.
void guidedFilterInvertCovariance(float* const (&rows)[1], int count) {
    for (int x = 0; x < count; ++x) rows[0][x] = 1.0f / rows[0][x];
}

void guidedFilterInvertCovariance(float* const (&rows)[6], int count) {
    const auto [s00, s01, s02, s11, s12, s22] = rows;
    for (int x = 0; x < count; ++x) {
        const float a = s00[x], b = s01[x], c = s02[x], d = s11[x], e = s12[x], f = s22[x];
        const float t0 = d * f - e * e, t1 = c * e - b * f, t2 = b * e - c * d;
        const float determinant = c * t2 + (b * t1 + a * t0);
        const float g = std::abs(determinant) <= 1e-6f ? 1.0f : 1.0f / determinant;
        s00[x] = t0 * g;
        s01[x] = t1 * g;
        s02[x] = t2 * g;
        s11[x] = (a * f - c * c) * g;
        s12[x] = (b * c - a * e) * g;
        s22[x] = (a * d - b * b) * g;
    }
}

/// The guide's means, and the inverse of cov(I) + eps.
template <int channels>
Status prepare(GuidedFilterHandle& filter, QcvParallelPool* pool) {
    constexpr int elements = elementCount(channels);
    const WindowShape shape = workingShape(filter);
    const auto values = [&](auto k, int y) {
        if constexpr (k < channels) {
            return [row = workingGuide(filter, k).row(y)](int x) { return uint32_t{row[x]}; };
        } else {
            return [a = workingGuide(filter, kRowOf[k - channels]).row(y),
                    b = workingGuide(filter, kColumnOf[k - channels]).row(y)](int x) {
                return uint32_t{a[x]} * b[x];
            };
        }
    };
    const auto use = [&](int y, const float* const* means) {
        for (int c = 0; c < channels; ++c) {
            std::copy_n(means[c], shape.width,
                        planeOf(filter.statistics, c, shape.width, shape.height).row(y));
        }
        float* covariance[elements];
        for (int k = 0; k < elements; ++k) {
            const float *const a = means[kRowOf[k]], *const b = means[kColumnOf[k]];
            const float* const product = means[channels + k];
            const float eps = kRowOf[k] == kColumnOf[k] ? filter.params.eps : 0;
            float* __restrict const out =
                planeOf(filter.statistics, channels + k, shape.width, shape.height).row(y);
            for (int x = 0; x < shape.width; ++x) out[x] = (product[x] - a[x] * b[x]) + eps;
            covariance[k] = out;
        }
        guidedFilterInvertCovariance(covariance, shape.width);
    };
    return forWindowMeans<channels + elements, uint32_t>(pool, filter.memory, shape, values, use);
}

/* ---- one input channel ---- */

/// The linear functions of the guide that fit `input` best: planes of a for each guide channel, then of b.
template <int channels>
Status fit(const GuidedFilterHandle& filter, QcvParallelPool* pool, Plane<const uint8_t> input,
           const Buf<float>& coefficients) {
    const WindowShape shape = workingShape(filter);
    const auto values = [&](auto k, int y) {
        const uint8_t* const p = input.row(y);
        if constexpr (k == 0) {
            return [p](int x) { return uint32_t{p[x]}; };
        } else {
            return [p, i = workingGuide(filter, k - 1).row(y)](int x) { return uint32_t{p[x]} * i[x]; };
        }
    };
    const auto use = [&](int y, const float* const* means) {
        const auto row = [&](const Buf<float>& planes, int index) {
            return planeOf(planes, index, shape.width, shape.height).row(y);
        };
        const float* guideMean[channels];
        const float* inverse[elementCount(channels)];
        float* a[channels];
        for (int c = 0; c < channels; ++c) {
            guideMean[c] = row(filter.statistics, c);
            a[c] = row(coefficients, c);
        }
        for (int k = 0; k < elementCount(channels); ++k) inverse[k] = row(filter.statistics, channels + k);
        float* const b = row(coefficients, channels);
#pragma GCC ivdep
        for (int x = 0; x < shape.width; ++x) {
            const float mean = means[0][x];
            float covariance[channels];
            unroll<channels>([&](auto c) { covariance[c] = means[1 + c][x] - mean * guideMean[c][x]; });
            float rest = mean;
            unroll<channels>([&](auto c) {
                float sum = covariance[0] * inverse[kElement[c][0]][x];
                unroll<channels - 1>(
                    [&](auto k) { sum += covariance[k + 1] * inverse[kElement[c][k + 1]][x]; });
                a[c][x] = sum;
                rest -= sum * guideMean[c][x];
            });
            b[x] = rest;
        }
    };
    return forWindowMeans<1 + channels, uint32_t>(pool, filter.memory, shape, values, use);
}

/// Writes the row a I + b, rounded and clamped; a result that isn't a number becomes 0. coefficient(k, x)
/// gives the means of a for each guide channel, then of b.
template <int channels, class Coefficient>
void writeRow(const GuidedFilterHandle& filter, int y, uint8_t* __restrict out, Coefficient coefficient) {
    const uint8_t* guide[channels];
    for (int c = 0; c < channels; ++c)
        guide[c] = planeOf(filter.guide, c, filter.width, filter.height).row(y);
    for (int x = 0, width = filter.width; x < width; ++x) {
        float q = coefficient(channels, x);
        unroll<channels>([&](auto c) { q += coefficient(c, x) * static_cast<float>(guide[c][x]); });
        q += 0.5f;
        q = q > 0 ? q : 0;
        out[x] = static_cast<uint8_t>(static_cast<int>(q < 255 ? q : 255));
    }
}

/// Enlarges the means of the coefficients row by row, as the output needs them.
template <int channels>
Status writeEnlarged(const GuidedFilterHandle& filter, QcvParallelPool* pool, const Buf<float>& means,
                     Plane<uint8_t> out) {
    constexpr int count = channels + 1;
    const WindowShape shape = workingShape(filter);
    const BandRule rule = bands(8);
    const int64_t perBand = StretchedRows::scratchSize(count, out.width);
    const Buf<Tap> columns = tapsOf(filter.memory, shape.width, out.width);
    const auto scratch = Buf<float>::alloc(rule.count * perBand, filter.memory);
    if (!columns || !scratch) return Status::noMemory;
    forBands(pool, out.height, rule, [&](int first, int end, int band) {
        StretchedRows stretched(means, count, shape, columns, scratch.data() + band * perBand);
        for (int y = first; y < end; ++y) {
            const Tap tap = tapAt(y, shape.height, out.height);
            const float *const upper = stretched.rows(tap.index), *const lower = stretched.rows(tap.next);
            writeRow<channels>(filter, y, out.row(y),
                               [upper, lower, weight = tap.weight, width = out.width](int k, int x) {
                                   const float a = upper[k * width + x], b = lower[k * width + x];
                                   return a + weight * (b - a);
                               });
        }
    });
    return Status::ok;
}

/// Filters one channel in place.
template <int channels>
Status filterPlane(const GuidedFilterHandle& filter, QcvParallelPool* pool, Plane<uint8_t> plane) {
    constexpr int count = channels + 1;
    const PlatMemHandle mem = filter.memory;
    const WindowShape shape = workingShape(filter);
    const int64_t pixels = int64_t{shape.width} * shape.height;
    const auto coefficients = Buf<float>::alloc(count * pixels, mem);
    if (!coefficients) return Status::noMemory;
    const auto values = [&](auto k, int y) {
        return [row = planeOf(coefficients, k, shape.width, shape.height).row(y)](int x) { return row[x]; };
    };
    if (reduction(filter.params) == 1) {
        TOV_TRY(fit<channels>(filter, pool, plane, coefficients));
        return forWindowMeans<count, float>(pool, mem, shape, values, [&](int y, const float* const* means) {
            writeRow<channels>(filter, y, plane.row(y), [means](int k, int x) { return means[k][x]; });
        });
    }
    const auto reduced = Buf<uint8_t>::alloc(pixels, mem);
    const auto smooth = Buf<float>::alloc(count * pixels, mem);
    if (!reduced || !smooth) return Status::noMemory;
    const Plane<uint8_t> small = reduced.plane(shape.width, shape.height);
    TOV_TRY(guidedFilterResizeU8(pool, mem, plane, small));
    TOV_TRY(fit<channels>(filter, pool, small, coefficients));
    TOV_TRY((forWindowMeans<count, float>(pool, mem, shape, values, [&](int y, const float* const* means) {
        for (int k = 0; k < count; ++k) {
            std::copy_n(means[k], shape.width, planeOf(smooth, k, shape.width, shape.height).row(y));
        }
    })));
    return writeEnlarged<channels>(filter, pool, smooth, plane);
}

/* ---- images ---- */

/// 0 for a format that the filter doesn't take.
int channelsOf(uint32_t format) { return format == TOV_GRAY8 ? 1 : format == TOV_BGR888 ? 3 : 0; }

bool hasPixels(const __tag_PXFR_OFFSCREEN& image) {
    Plane<uint8_t> planes[4];
    return planesOf(image, planes) == Status::ok;
}

template <int channels, class Copy>
void copyRow(uint8_t* pixels, uint8_t* const (&planes)[channels], int width, Copy copy) {
#pragma GCC ivdep
    for (int x = 0; x < width; ++x) {
        unroll<channels>([&](auto c) { copy(pixels[channels * x + c], planes[c][x]); });
    }
}

/// Calls copy(byte of the image, byte of its channel's plane) for every byte.
template <int channels, class Copy>
void forPixels(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& image, const Buf<uint8_t>& planes,
               Copy copy) {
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
    if ((params.mode != 1 && params.mode != 2) || !(params.eps > 0) || params.radius < 0)
        return Status::invalid;
    if (params.mode == 2 && params.subsample < 1) return Status::invalid;
    const int by = reduction(params), channels = channelsOf(guide.format);
    if (params.radius / by > kMaxWorkingRadius) return Status::invalid;
    if (channels == 0) return Status::unsupported;
    if (!hasPixels(guide) || by > std::min(guide.width, guide.height)) return Status::invalid;

    GuidedFilterHandle next(filter.memory);
    next.params = params;
    next.width = guide.width;
    next.height = guide.height;
    next.channels = channels;
    const WindowShape shape = workingShape(next);
    const int64_t working = int64_t{shape.width} * shape.height;
    next.guide = Buf<uint8_t>::alloc(int64_t{channels} * guide.width * guide.height, next.memory);
    next.statistics = Buf<float>::alloc((channels + elementCount(channels)) * working, next.memory);
    if (!next.guide || !next.statistics) return Status::noMemory;
    guidedFilterSplitChannels(pool, guide, next.guide);
    if (by > 1) {
        next.reducedGuide = Buf<uint8_t>::alloc(channels * working, next.memory);
        if (!next.reducedGuide) return Status::noMemory;
        for (int c = 0; c < channels; ++c) {
            TOV_TRY(guidedFilterResizeU8(pool, next.memory, planeOf(next.guide, c, guide.width, guide.height),
                                         planeOf(next.reducedGuide, c, shape.width, shape.height)));
        }
    }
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
        if (!hasPixels(*image) || image->width != filter.width || image->height != filter.height) {
            return Status::invalid;
        }
    }
    const int64_t pixels = int64_t{filter.width} * filter.height;
    const auto planes = Buf<uint8_t>::alloc(channels * pixels, filter.memory);
    if (!planes) return Status::noMemory;
    guidedFilterSplitChannels(pool, input, planes);
    for (int c = 0; c < channels; ++c) {
        const Plane<uint8_t> plane = planeOf(planes, c, filter.width, filter.height);
        TOV_TRY(filter.channels == 1 ? filterPlane<1>(filter, pool, plane)
                                     : filterPlane<3>(filter, pool, plane));
    }
    merge(pool, planes, output);
    return Status::ok;
}

}  // namespace tov
