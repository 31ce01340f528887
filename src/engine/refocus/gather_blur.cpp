/*
 * Blurs each pixel with the kernel that its level selects, as a weighted mean whose cost depends
 * on the number of rectangles in the kernel and not on their area. For each strip of rows, tables
 * of running sums are built for the weights and for weight times value; a rectangle then takes
 * four reads per table. Neighbours that share a kernel are averaged together in vectors.
 * setPicture comes before any blur. The blurs refill the tables of their object, const or not, so
 * two luma or two chroma blurs of one object must not overlap in time.
 */
#include "engine/refocus/gather_blur.h"

#include <algorithm>
#include <array>
#include <bit>
#include <type_traits>

#include "base/vec.h"
#include "imgproc/parallel/bands.h"
#include "mat/scale.h"

namespace tov {
namespace {

constexpr int kLanes = 8;
constexpr int kVectors = 2;  // that share the reading of a kernel's corners
// Some bands are blurred all over and others hardly. With many, all threads end at about the same time.
constexpr int kBands = 40;
constexpr int kStripHeight = 10;  // in radii of the largest kernel; neighbours share twice its radius

/// body(first, end, band) for bands of equal height, but for the last one. Returns their number.
template <class Body>
int forEvenBands(QcvParallelPool* pool, int rows, const Body& body) {
    // Height is rounded up: 150 rows give 38 bands, 37 of 4 rows and a last one of 2. `rows` must
    // be at least 1. Equal `rows` give equal bands, on which buildGatherIntegrals relies for its
    // two passes.
    const int height = (rows + kBands - 1) / kBands, count = (rows + height - 1) / height;
    forBands(pool, count, bands(count, kBands),
             [&](int band, int, int) { body(band * height, std::min((band + 1) * height, rows), band); });
    return count;
}

/// sums += weights * values, of every `Step`-th value.
template <int Step>
void addProducts(const int16_t* weights, const uint8_t* values, int count, uint32_t* __restrict sums) {
    for (int x = 0; x < count; ++x) sums[x] += static_cast<uint32_t>(weights[x] * values[Step * x]);
}
void addWeights(const int16_t* weights, int count, uint32_t* __restrict sums) {
    for (int x = 0; x < count; ++x) sums[x] += static_cast<uint32_t>(weights[x]);
}

void addTo(uint32_t* __restrict sums, const uint32_t* more, int count) {
    for (int x = 0; x < count; ++x) sums[x] += more[x];
}

// Weights are in 1/16384, and 8192 rounds: 100 and 200 with weight 4096 give 125. Weight 0 returns
// `a` unchanged.
int mix(int a, int b, int weightOfB) { return (a * (16384 - weightOfB) + b * weightOfB + 8192) >> 14; }

bool anySet(const uint8_t* mask, int count) {
    uint8_t any = 0;
    for (int i = 0; i < count; ++i) any |= mask[i];
    return any != 0;
}

/// How far a kernel goes on in a row of levels, of which every `Step`-th counts.
template <int Step>
class KernelRuns {
  public:
    // Finds for every level the unbroken range of levels around it with the same kernel. The
    // second loop needs the range starts from the first. If levels 20 to 25 share a kernel, each
    // of them gets first 20 and more 5.
    explicit KernelRuns(const LevelTable& table) {
        for (int level = 0, first = 0; level < 256; ++level) {
            if (table.kernel[level] != table.kernel[first]) first = level;
            first_[level] = static_cast<uint8_t>(first);
        }
        for (int level = 255, last = 255; level >= 0; --level) {
            if (table.kernel[level] != table.kernel[last]) last = level;
            more_[level] = static_cast<uint8_t>(last - first_[level]);
        }
    }
    /// From `level` on, at most `most`.
    int length(const uint8_t* level, int most) const {
        // Subtracting `first` in unsigned bytes tests both ends of the range with one comparison:
        // in the range 20 to 25, level 22 gives 2, which is within 5, while 19 wraps to 255. The
        // starting level matches itself, so the result is at least 1 if `most` is, and callers
        // always advance.
        const uint8_t first = first_[*level], more = more_[*level];
        int n = 0;
        for (; n + 8 <= most; n += 8) {
            const Bytes others = load8(level + Step * n) - splat<Bytes>(first) > splat<Bytes>(more);
            // Levels outside the range have become bytes of ones. If the third pixel is the first
            // such one, 16 zero bits precede it, and 16 / 8 = 2 pixels are added. This needs the
            // first pixel in the lowest byte.
            if (const auto bits = load<uint64_t>(&others)) return n + std::countr_zero(bits) / 8;
        }
        while (n < most && static_cast<uint8_t>(level[Step * n] - first) <= more) ++n;
        return n;
    }

  private:
    using Bytes = Vec<uint8_t, 8>;
    static Bytes load8(const uint8_t* level) {
        if constexpr (Step == 1) return load<Bytes>(level);
        // Reads 16 levels and keeps the low byte of each pair, which is the level at the even
        // place.
        return convert<Bytes>(load<u16x8>(level));
    }

    std::array<uint8_t, 256> first_, more_;  // levels with the same kernel begin there; how many follow
};

}  // namespace

/// For tables of this pitch.
void GatherBlur::flattenRectLists(const KernelShapes& shapes, int pitch, const Buf<Corners>& corners) {
    // Offsets from a pixel's own entry to the four corners. Right and bottom are exclusive, as an
    // entry sums what lies before it: a 5x5 square has edges -2 and 3, which at pitch 100 gives
    // -202, -197, 298 and 303.
    std::transform(shapes.rects.begin(), shapes.rects.end(), corners.begin(), [=](const KernelRect& r) {
        const int top = r.top * pitch, bottom = r.bottom * pitch;
        return Corners{top + r.left, top + r.right, bottom + r.left, bottom + r.right};
    });
}

/// `inner` and `mirrored` are set.
Status GatherBlur::Tables::make(const KernelShapes& shapes, int channels) {
    width = inner.width;
    height = inner.height;
    // The tables reach as many pixels beyond the picture as there are kernels, so no kernel may
    // extend farther than that.
    border = shapes.count();
    // The extra column holds the zeros that each row of sums starts with; the extra row in the
    // allocation below does the same for the columns.
    pitch = width + 2 * border + 1;
    // With 750 rows and a border of 15 there are 5 strips of 150 rows, and each table covers 180
    // rows. The inner bound keeps the divisor above zero when there are no kernels.
    strips = std::max(height / std::max(kStripHeight * border, 1), 1);
    const int64_t rows = (height + strips - 1) / strips + 2 * border;
    for (int layer = 0; layer <= channels; ++layer) {
        // Whole vectors are read from the last entry on.
        sums[layer] = Buf<uint32_t>::alloc(pitch * (rows + 1) + kLanes);
        if (!sums[layer]) return Status::noMemory;
    }
    columnSums = Buf<uint32_t>::alloc(int64_t{kBands} * (channels + 1) * pitch);
    corners = Buf<Corners>::alloc(shapes.rects.size());
    if (!columnSums || !corners) return Status::noMemory;
    flattenRectLists(shapes, pitch, corners);
    if (!mirrored) return Status::ok;

    weightRows = Buf<int16_t>::alloc(int64_t{kBands} * pitch);
    valueRows = Buf<uint8_t>::alloc(int64_t{kBands} * channels * pitch);
    mirrorColumns = Buf<int32_t>::alloc(int64_t{2} * border);
    if (!weightRows || !valueRows || !mirrorColumns) return Status::noMemory;
    // The first half is for columns left of the picture, the second for those right of it. The
    // edge pixel itself is not repeated: column -1 takes column 1, and column `width` takes width
    // - 2.
    for (int i = 0; i < border; ++i) {
        mirrorColumns[i] = borderInterpolate(i - border, width, kBorderReflect101);
        mirrorColumns[border + i] = borderInterpolate(width + i, width, kBorderReflect101);
    }
    return Status::ok;
}

/// Row y of the picture, which may lie beyond it.
template <class Pixel>
GatherBlur::Row GatherBlur::rowOf(const Tables& t, Plane<const Pixel> picture, int y, int band) {
    if (!t.mirrored) {
        // A row outside the picture adds nothing to either sum, weights included, so means near
        // the border come from pixels inside only.
        if (y < 0 || y >= t.height) return {nullptr, nullptr, 0, 0};
        return {t.inner.row(y), reinterpret_cast<const uint8_t*>(picture.row(y)), t.border, t.width};
    }
    y = borderInterpolate(y, t.height, kBorderReflect101);
    const auto mirror = [&t](const auto* row, auto* out) {
        std::copy_n(row, t.width, out + t.border);
        for (int i = 0; i < t.border; ++i) {
            out[i] = row[t.mirrorColumns[i]];
            out[t.border + t.width + i] = row[t.mirrorColumns[t.border + i]];
        }
        return out;
    };
    // Each band has row buffers of its own, so threads don't overwrite each other. The returned
    // pointers hold until the band asks for its next row.
    auto* const values = reinterpret_cast<Pixel*>(t.valueRows.data()) + int64_t{band} * t.pitch;
    return {mirror(t.inner.row(y), t.weightRows.data() + int64_t{band} * t.pitch),
            reinterpret_cast<const uint8_t*>(mirror(picture.row(y), values)), 0, t.pitch - 1};
}

/// For the pixels from row `top` to `bottom`. A band can only begin when the sums of all columns above it are
/// known: so the bands are first summed as wholes.
template <class Pixel>
void GatherBlur::buildGatherIntegrals(QcvParallelPool* pool, const Tables& t, Plane<const Pixel> picture,
                                      int top, int bottom) {
    constexpr int kChannels = sizeof(Pixel), kLayers = kChannels + 1;
    const int firstRow = top - t.border, rows = bottom - top + 2 * t.border, columns = t.pitch - 1;
    const auto columnsOf = [&](int layer, int band) {
        return t.columnSums.data() + int64_t{band * kLayers + layer} * columns;
    };
    // `band` selects the row buffers and `sums` the column sums to add to. They differ in the
    // first pass, where a band sums on behalf of the one after it.
    const auto add = [&](int y, int band, int sums) {
        const Row row = rowOf(t, picture, firstRow + y, band);
        addWeights(row.weights, row.count, columnsOf(0, sums) + row.first);
        for (int c = 0; c < kChannels; ++c)
            addProducts<kChannels>(row.weights, row.values + c, row.count,
                                   columnsOf(c + 1, sums) + row.first);
    };

    std::fill_n(columnsOf(0, 0), kLayers * columns, 0u);
    const int bandCount = forEvenBands(pool, rows, [&](int first, int end, int band) {
        // The last band has no successor, and with all 40 bands in use there would be no room for
        // its sums either.
        if (end == rows) return;
        std::fill_n(columnsOf(0, band + 1), kLayers * columns, 0u);
        for (int y = first; y < end; ++y) add(y, band, band + 1);
    });
    // Slot 1 is already complete. Afterwards slot b holds the column sums of all rows above band
    // b: with bands of 4 rows, slot 2 covers rows 0 to 7. The layers of a slot lie side by side,
    // so one call adds them all.
    for (int band = 2; band < bandCount; ++band)
        addTo(columnsOf(0, band), columnsOf(0, band - 1), kLayers * columns);
    for (int layer = 0; layer < kLayers; ++layer) std::fill_n(t.entries(layer, 0), t.pitch, 0u);
    forEvenBands(pool, rows, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            // Now the band continues its own column sums row by row. Running along them gives the
            // sum of everything above and to the left.
            add(y, band, band);
            for (int layer = 0; layer < kLayers; ++layer) {
                const uint32_t* const column = columnsOf(layer, band);
                uint32_t* const entries = t.entries(layer, y + 1);
                uint32_t sum = entries[0] = 0;
#pragma GCC unroll 8
                for (int x = 0; x < columns; ++x) entries[x + 1] = sum += column[x];
            }
        }
    });
}

/// body(top, first, end) for bands of all rows, where `top` is the first row that the tables cover.
template <class Pixel, class Body>
void GatherBlur::forStrips(const Tables& t, Plane<const Pixel> picture, const Body& body) const {
    for (int strip = 0; strip < t.strips; ++strip) {
        const int top = t.first(strip), bottom = t.first(strip + 1);
        // Strips share one set of tables, so a strip has to be blurred completely before the next
        // one is built.
        buildGatherIntegrals(refocus_.pool, t, picture, top, bottom);
        forEvenBands(refocus_.pool, bottom - top,
                     [&](int first, int end, int) { body(top, top + first, top + end); });
    }
}

Status GatherBlur::setPicture(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
    buildGatherIntegralsTp(luma, chroma);
    luma_.inner = refocus_.gatherWeights.plane<const int16_t>();
    // Chroma has half the size of luma, so its weights are halved as well; chroma_ keeps a view of
    // halfWeights_.
    if (!matTryCreate(halfWeights_, luma_.inner.height / 2, luma_.inner.width / 2, kS16))
        return Status::noMemory;
    downscale2x16(refocus_.pool, luma_.inner, halfWeights_.plane<int16_t>());
    chroma_.inner = halfWeights_.plane<int16_t>();
    // Chroma is mirrored at the borders, whereas luma leaves out what lies beyond them. Both this
    // and `inner` must be set before make, which allocates accordingly.
    chroma_.mirrored = true;
    TOV_TRY(luma_.make(refocus_.lumaShapes, 1));
    return chroma_.make(refocus_.chromaShapes, 2);
}

/// The weighted means around `count` pixels from column x of a strip's row on, and up to kLanes - 1 more.
template <int Channels>
void GatherBlur::means(const Tables& t, const KernelShapes& shapes, int kernel, int x, int row, int count,
                       float rounding, Means (&out)[Channels]) {
    using U = Vec<uint32_t, kLanes>;
    using I = Vec<int32_t, kLanes>;
    using F = Vec<float, kLanes>;
    const KernelShape& shape = shapes.shapes[kernel];
    const Corners* const first = t.corners.data() + shape.firstRect;
    const Corners* const end = first + shape.rectCount;
    const auto vectors = [&]<int Count>(std::integral_constant<int, Count>, int i) {
        const uint32_t* layers[Channels + 1];
        // The border is added in both directions because the tables begin that far above the strip
        // and left of the picture.
        for (int k = 0; k <= Channels; ++k) layers[k] = t.entries(k, row + t.border) + x + i + t.border;
        U sums[Channels + 1][Count] = {};
        for (const Corners* c = first; c != end; ++c)
            for (int k = 0; k <= Channels; ++k)
                for (int v = 0; v < Count; ++v) {
                    const uint32_t* const at = layers[k] + v * kLanes;
                    // The running sums may wrap around at 2^32. Unsigned differences are still
                    // right, because the sum over one kernel fits.
                    sums[k][v] += load<U>(at + c->bottomRight) - load<U>(at + c->bottomLeft) -
                                  load<U>(at + c->topRight) + load<U>(at + c->topLeft);
                }
        // Kernel sums stay below 2^31.
        const auto real = [](U sum) { return convert<F>(reinterpret_cast<I>(sum)); };
        for (int v = 0; v < Count; ++v)
            for (int c = 0; c < Channels; ++c) {
                // If all weights under the kernel are 0, the products are 0 too, and the bound of
                // 1 makes the mean 0 rather than a division by zero.
                const F mean = real(sums[c + 1][v]) / vmax(real(sums[0][v]), splat<F>(1.0f));
                store(&out[c][i + v * kLanes], convert<I>(mean + rounding));
            }
    };
    int i = 0;
    // Works in 16 pixels, then in 8: a count of 21 takes one step of each and writes 24 values.
    // `out` and the table rows must have room for that surplus.
    for (; i + kVectors * kLanes <= count; i += kVectors * kLanes)
        vectors(std::integral_constant<int, kVectors>(), i);
    for (; i < count; i += kLanes) vectors(std::integral_constant<int, 1>(), i);
}

void GatherBlur::blurLuma(Plane<const uint8_t> levels, const LevelTable& table, const LevelBlend& blend,
                          Plane<const uint8_t> sharp, Plane<uint8_t> out) const {
    const int last = luma_.border - 1;
    const KernelRuns<1> runs(table);
    constexpr float kExact = 1.0f / 4096;  // a mean of equal values must not fall below them
    forStrips(luma_, lumaPicture_, [&](int top, int begin, int end) {
        Means near[1], far[1];
        for (int y = begin; y < end; ++y) {
            const uint8_t* const mixed = blend.where ? blend.where.row(y) : nullptr;
            int count;
            for (int x = 0; x < out.width; x += count) {
                // Neighbours mostly share a kernel; they are averaged side by side.
                const uint8_t* const level = levels.row(y) + x;
                const int kernel = table.kernel[*level];
                count = runs.length(level, std::min(kChunk, out.width - x));
                // Kernel -1 means sharp but may mix towards the smallest kernel; anything lower is
                // copied as it is. The largest kernel has no next one to mix with.
                const bool mixes = kernel >= -1 && kernel < last &&
                                   (blend.everywhere || (mixed && anySet(mixed + x, count)));
                uint8_t* const to = out.row(y) + x;
                if (kernel >= 0)
                    means<1>(luma_, refocus_.lumaShapes, kernel, x, y - top, count, kExact, near);
                else if (mixes)
                    std::copy_n(sharp.row(y) + x, count, near[0]);
                else
                    std::copy_n(sharp.row(y) + x, count, to);
                if (mixes) {
                    means<1>(luma_, refocus_.lumaShapes, kernel + 1, x, y - top, count, kExact, far);
                    for (int i = 0; i < count; ++i) {
                        // Pixels of a run share the kernel but not the level, so each takes its
                        // own fraction. Weight 0 leaves unmarked pixels of a mixed run as they
                        // were.
                        const int weight = blend.everywhere || mixed[x + i] ? table.fraction[level[i]] : 0;
                        near[0][i] = mix(near[0][i], far[0][i], weight);
                    }
                }
                if (kernel >= 0 || mixes) std::copy_n(near[0], count, to);
            }
        }
    });
}

void GatherBlur::integralKernelBlurMT4(Plane<const uint8_t> levels, const LevelTable& table,
                                       Plane<const ChromaPair> sharp, Plane<ChromaPair> out) const {
    const KernelRuns<2> runs(table);
    forStrips(chroma_, chromaPicture_, [&](int top, int begin, int end) {
        Means mean[2];
        for (int y = begin; y < end; ++y) {
            int count;
            for (int x = 0; x < out.width; x += count) {
                // Levels are at luma size, so every second one of every second row decides for a
                // chroma pair. The level map must be at least twice as wide and high as `out`.
                const uint8_t* const level = levels.row(2 * y) + 2 * x;
                const int kernel = table.kernel[*level];
                count = runs.length(level, std::min(kChunk, out.width - x));
                ChromaPair* const to = out.row(y) + x;
                if (kernel < 0) {
                    std::copy_n(sharp.row(y) + x, count, to);
                    continue;
                }
                // Chroma rounds to the nearest value and goes from kernel to kernel without
                // mixing.
                means<2>(chroma_, refocus_.chromaShapes, kernel, x, y - top, count, 0.5f, mean);
                for (int i = 0; i < count; ++i)
                    to[i] = {static_cast<uint8_t>(mean[0][i]), static_cast<uint8_t>(mean[1][i])};
            }
        }
    });
}

}  // namespace tov
