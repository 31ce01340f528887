#include "engine/refocus/gather_blur.h"

#include <algorithm>
#include <numeric>

#include "base/vec.h"
#include "imgproc/parallel/bands.h"
#include "mat/scale.h"

namespace tov {
namespace {

constexpr int kLanes = 8;
constexpr int kBands = 16;
constexpr int kChunk = 64;  // pixels that are averaged before they are mixed and stored

/// A row of `width` items with `border` mirrored ones on each side.
template <class T>
void fillBorderedRow(const T* row, int width, int border, T* out) {
    std::copy_n(row, width, out + border);
    for (int i = 0; i < border; ++i) {
        out[i] = row[borderInterpolate(i - border, width, kBorderReflect101)];
        out[border + width + i] = row[borderInterpolate(width + i, width, kBorderReflect101)];
    }
}

/// sums += weights * values, of every `Channels`-th value.
template <int Channels>
void addProducts(const int16_t* weights, const uint8_t* values, int count, uint32_t* __restrict sums) {
    for (int x = 0; x < count; ++x) sums[x] += static_cast<uint32_t>(weights[x] * values[Channels * x]);
}

/// Entries for all that lies above and to the left of the next row.
template <int Channels>
void extendSums(const int16_t* weights, const uint8_t* values, int count, const uint32_t* above,
                uint32_t* __restrict sums) {
    uint32_t row = 0;
    sums[0] = 0;
    for (int x = 0; x < count; ++x) {
        row += static_cast<uint32_t>(weights[x] * values[Channels * x]);
        sums[x + 1] = above[x + 1] + row;
    }
}

uint8_t mix(int a, int b, int weightOfB) {
    return static_cast<uint8_t>((a * (16384 - weightOfB) + b * weightOfB + 8192) >> 14);
}

}  // namespace

/// For tables of this pitch.
void GatherBlur::flattenRectLists(const KernelShapes& shapes, int pitch, const Buf<Corners>& corners) {
    std::transform(shapes.rects.begin(), shapes.rects.end(), corners.begin(), [=](const KernelRect& r) {
        const int top = r.top * pitch, bottom = r.bottom * pitch;
        return Corners{top + r.left, top + r.right, bottom + r.left, bottom + r.right};
    });
}

/// `width`, `height`, `inner` and `mirrored` are set.
Status GatherBlur::Tables::make(const KernelShapes& shapes) {
    width = inner.width;
    height = inner.height;
    border = shapes.count();
    pitch = rowSize() + 1;
    // Whole vectors are read from the last entry on.
    const int64_t size = int64_t{pitch} * (rows() + 1) + kLanes;
    corners = Buf<Corners>::alloc(shapes.rects.size());
    weightRows = Buf<int16_t>::zeroed(int64_t{kBands} * rowSize());
    valueRows = Buf<uint8_t>::alloc(int64_t{kBands} * 2 * rowSize());
    weights = Buf<uint32_t>::alloc(size);
    for (auto& v : values) v = Buf<uint32_t>::alloc(size);
    if (!corners || !weightRows || !valueRows || !weights || !values[0] || !values[1])
        return Status::noMemory;

    flattenRectLists(shapes, pitch, corners);
    return Status::ok;
}

const int16_t* GatherBlur::Tables::weightRow(int y, int band) const {
    int16_t* const row = weightRows.data() + int64_t{band} * rowSize();
    const int from = y - border;
    if (mirrored)
        fillBorderedRow(inner.row(borderInterpolate(from, height, kBorderReflect101)), width, border, row);
    else if (from >= 0 && from < height)
        std::copy_n(inner.row(from), width, row + border);
    else
        std::fill_n(row + border, width, int16_t{0});
    return row;
}

template <class Pixel>
const uint8_t* GatherBlur::Tables::valueRow(Plane<const Pixel> picture, int y, int band) const {
    uint8_t* const row = valueRows.data() + int64_t{band} * 2 * rowSize();
    fillBorderedRow(picture.row(borderInterpolate(y - border, height, kBorderReflect101)), width, border,
                    reinterpret_cast<Pixel*>(row));
    return row;
}

/// Fills one table for each channel of valueRow(y, band). A band can only begin when the sums above it are
/// known: so the bands are first summed as wholes, each into the row where the next one begins.
template <int Channels, class ValueRow>
void GatherBlur::sumUp(QcvParallelPool* pool, const Tables& t, const Buf<uint32_t>* sums, ValueRow valueRow) {
    constexpr BandRule kRule = bands(kBands, kBands);
    const int size = t.rowSize(), rows = t.rows();
    const auto entries = [&](int c, int y) { return sums[c].data() + int64_t{y} * t.pitch; };

    forBands(pool, rows, kRule, [&](int first, int end, int band) {
        if (end == rows) return;
        for (int c = 0; c < Channels; ++c) std::fill_n(entries(c, end), t.pitch, 0u);
        for (int y = first; y < end; ++y) {
            const int16_t* const weights = t.weightRow(y, band);
            const uint8_t* const values = valueRow(y, band);
            for (int c = 0; c < Channels; ++c)
                addProducts<Channels>(weights, values + c, size, entries(c, end) + 1);
        }
        for (int c = 0; c < Channels; ++c)
            std::partial_sum(entries(c, end), entries(c, end) + t.pitch, entries(c, end));
    });
    for (int c = 0; c < Channels; ++c) {
        std::fill_n(entries(c, 0), t.pitch, 0u);
        for (int band = 1; band < kBands; ++band) {
            const int before = kRule.first(rows, band - 1), first = kRule.first(rows, band);
            for (int x = 0; x < t.pitch && first > 0; ++x) entries(c, first)[x] += entries(c, before)[x];
        }
    }
    forBands(pool, rows, kRule, [&](int first, int end, int band) {
        for (int y = first; y < (end == rows ? end : end - 1); ++y) {
            const int16_t* const weights = t.weightRow(y, band);
            const uint8_t* const values = valueRow(y, band);
            for (int c = 0; c < Channels; ++c)
                extendSums<Channels>(weights, values + c, size, entries(c, y), entries(c, y + 1));
        }
    });
}

Status GatherBlur::setWeights() {
    luma_.inner = refocus_.gatherWeights.plane<const int16_t>();
    if (!matTryCreate(halfWeights_, luma_.inner.height / 2, luma_.inner.width / 2, kS16))
        return Status::noMemory;
    downscale2x16(refocus_.pool, luma_.inner, halfWeights_.plane<int16_t>());
    chroma_.inner = halfWeights_.plane<int16_t>();
    chroma_.mirrored = true;
    TOV_TRY(luma_.make(refocus_.lumaShapes));
    TOV_TRY(chroma_.make(refocus_.chromaShapes));
    for (const Tables* t : {&luma_, &chroma_}) {
        std::fill(t->valueRows.begin(), t->valueRows.end(), uint8_t{1});
        sumUp<1>(refocus_.pool, *t, &t->weights, [t](int, int) { return t->valueRows.data(); });
    }
    return Status::ok;
}

Status GatherBlur::buildGatherIntegrals(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
    TOV_TRY(setWeights());
    buildGatherIntegralsTp(luma, chroma);
    return Status::ok;
}

void GatherBlur::buildGatherIntegralsTp(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
    sumUp<1>(refocus_.pool, luma_, luma_.values,
             [&](int y, int band) { return luma_.valueRow(luma, y, band); });
    sumUp<2>(refocus_.pool, chroma_, chroma_.values,
             [&](int y, int band) { return chroma_.valueRow(chroma, y, band); });
}

/// The weighted means around `count` pixels from (x, y) on; channels interleaved.
template <int Channels>
void GatherBlur::means(const Tables& t, const KernelShapes& shapes, int kernel, int x, int y, int count,
                       float rounding, uint8_t* out) {
    using U = Vec<uint32_t, kLanes>;
    using F = Vec<float, kLanes>;
    const KernelShape& shape = shapes.shapes[kernel];
    const Corners* const first = t.corners.data() + shape.firstRect;
    const Corners* const end = first + shape.rectCount;
    for (int i = 0; i < count; i += kLanes) {
        const int64_t entry = t.entry(x + i, y);
        const auto sum = [&](const Buf<uint32_t>& table) {
            const uint32_t* const at = table.data() + entry;
            U total{};
            for (const Corners* c = first; c != end; ++c)
                total += load<U>(at + c->bottomRight) - load<U>(at + c->bottomLeft) -
                         load<U>(at + c->topRight) + load<U>(at + c->topLeft);
            // Kernel sums stay below 2^31.
            return convert<F>(reinterpret_cast<Vec<int32_t, kLanes>>(total));
        };
        const F weight = sum(t.weights);
        const F divisor = vmax(weight, splat<F>(1.0f));
        for (int c = 0; c < Channels; ++c) {
            const auto mean = convert<Vec<int32_t, kLanes>>(sum(t.values[c]) / divisor + rounding);
            for (int k = 0; k < std::min(kLanes, count - i); ++k)
                out[Channels * (i + k) + c] = static_cast<uint8_t>(mean[k]);
        }
    }
}

void GatherBlur::blurLuma(Plane<const uint8_t> levels, const LevelTable& table, const LevelBlend& blend,
                          Plane<const uint8_t> sharp, Plane<uint8_t> out) const {
    const int last = luma_.border - 1;
    constexpr float kExact = 1.0f / 4096;  // a mean of equal values must not fall below them
    forBands(refocus_.pool, out.height, bands(16, 16), [&](int begin, int end, int) {
        uint8_t near[kChunk], far[kChunk];
        for (int y = begin; y < end; ++y) {
            const uint8_t* const level = levels.row(y);
            const uint8_t* const source = sharp.row(y);
            uint8_t* const to = out.row(y);
            const auto mixed = [&](int x) {
                return blend.everywhere || (blend.where && blend.where.at(x, y));
            };
            int count;
            for (int x = 0; x < out.width; x += count) {
                // Neighbours mostly share a kernel; they are averaged side by side.
                const int kernel = table.kernel[level[x]];
                bool mixes = false;
                for (count = 0; count < kChunk && x + count < out.width; ++count) {
                    if (table.kernel[level[x + count]] != kernel) break;
                    mixes |= mixed(x + count);
                }
                mixes &= kernel >= -1 && kernel < last;
                const uint8_t* base = source + x;
                if (kernel >= 0) {
                    means<1>(luma_, refocus_.lumaShapes, kernel, x, y, count, kExact, near);
                    base = near;
                }
                if (!mixes) {
                    std::copy_n(base, count, to + x);
                    continue;
                }
                means<1>(luma_, refocus_.lumaShapes, kernel + 1, x, y, count, kExact, far);
                for (int i = 0; i < count; ++i)
                    to[x + i] = mixed(x + i) ? mix(base[i], far[i], table.fraction[level[x + i]]) : base[i];
            }
        }
    });
}

void GatherBlur::integralKernelBlurMT4(Plane<const uint8_t> levels, const LevelTable& table,
                                       Plane<const ChromaPair> sharp, Plane<ChromaPair> out) const {
    forBands(refocus_.pool, out.height, bands(16, 16), [&](int begin, int end, int) {
        for (int y = begin; y < end; ++y) {
            const uint8_t* const level = levels.row(2 * y);
            int count;
            for (int x = 0; x < out.width; x += count) {
                const int kernel = table.kernel[level[2 * x]];
                for (count = 1; x + count < out.width; ++count)
                    if (table.kernel[level[2 * (x + count)]] != kernel) break;
                if (kernel < 0)
                    std::copy_n(sharp.row(y) + x, count, out.row(y) + x);
                else
                    means<2>(chroma_, refocus_.chromaShapes, kernel, x, y, count, 0.5f,
                             reinterpret_cast<uint8_t*>(out.row(y) + x));
            }
        }
    });
}

}  // namespace tov
