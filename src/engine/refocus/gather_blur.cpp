#include "engine/refocus/gather_blur.h"

#include <algorithm>

#include "base/vec.h"
#include "engine/mat/scale.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kLanes = 8;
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

uint8_t mix(int a, int b, int weightOfB) {
    return static_cast<uint8_t>((a * (16384 - weightOfB) + b * weightOfB + 8192) >> 14);
}

}  // namespace

/// `inner` holds the weights of the pixels. Beyond them nothing counts, or, mirrored, the same again.
Status GatherBlur::Tables::make(const KernelShapes& shapes, Plane<const int16_t> inner, bool mirrorWeights) {
    width = inner.width;
    height = inner.height;
    border = shapes.count();
    const int rowSize = width + 2 * border, rows = height + 2 * border;
    pitch = rowSize + 1;
    // Whole vectors are read from the last entry on.
    const int64_t size = int64_t{pitch} * (rows + 1) + kLanes;
    borderedWeights = Buf<int16_t>::zeroed(int64_t{rowSize} * rows);
    corners = Buf<Corners>::alloc(shapes.rects.size());
    weights = Buf<uint32_t>::alloc(size);
    for (auto& v : values) v = Buf<uint32_t>::alloc(size);
    if (!borderedWeights || !corners || !weights || !values[0] || !values[1]) return Status::noMemory;

    for (int64_t i = 0; i < shapes.rects.size(); ++i) {
        const KernelRect& r = shapes.rects[i];
        corners[i] = {r.top * pitch + r.left, r.top * pitch + r.right, r.bottom * pitch + r.left,
                      r.bottom * pitch + r.right};
    }
    for (int y = mirrorWeights ? 0 : border; y < (mirrorWeights ? rows : border + height); ++y) {
        int16_t* const out = borderedWeights.data() + int64_t{y} * rowSize;
        const int16_t* const row = inner.row(borderInterpolate(y - border, height, kBorderReflect101));
        if (mirrorWeights)
            fillBorderedRow(row, width, border, out);
        else
            std::copy_n(row, width, out + border);
    }
    return Status::ok;
}

/// sums(x, y) = the sum of weight * value over all rows above y and columns left of x, modulo 2^32. `value`
/// gives a bordered row of values.
template <int Channels, class Value>
void GatherBlur::sumUp(const Tables& t, Buf<uint32_t>* sums, Value value) {
    const int rowSize = t.width + 2 * t.border, rows = t.height + 2 * t.border;
    for (int c = 0; c < Channels; ++c) std::fill_n(sums[c].data(), t.pitch, 0u);
    for (int y = 0; y < rows; ++y) {
        const int16_t* const weight = t.borderedWeights.data() + int64_t{y} * rowSize;
        const uint8_t* const values = value(y);
        for (int c = 0; c < Channels; ++c) {
            const uint32_t* const above = sums[c].data() + int64_t{y} * t.pitch;
            uint32_t* const out = sums[c].data() + int64_t{y + 1} * t.pitch;
            uint32_t running = 0;
            out[0] = 0;
            for (int x = 0; x < rowSize; ++x) {
                running += static_cast<uint32_t>(weight[x]) * (values ? values[Channels * x + c] : 1u);
                out[x + 1] = above[x + 1] + running;
            }
        }
    }
}

Status GatherBlur::setWeights() {
    const ImageMat& bordered = refocus_.tpRadiusMap16;
    const int width = refocus_.blurLevelMap.cols, height = refocus_.blurLevelMap.rows;
    const int border = refocus_.lumaKernelSize / 2;
    if (bordered.cols < width + 2 * border || bordered.rows < height + 2 * border) return Status::invalid;
    const Plane<const int16_t> weights = bordered.plane<int16_t>().window(border, border, width, height);
    ImageMat half;
    if (!matTryCreate(half, height / 2, width / 2, kS16)) return Status::noMemory;
    downscale2x16(refocus_.pool, weights, half.plane<int16_t>());
    TOV_TRY(luma_.make(refocus_.lumaShapes, weights, false));
    TOV_TRY(chroma_.make(refocus_.chromaShapes, half.plane<int16_t>(), true));

    forBands(refocus_.pool, 2, {2}, [&](int table, int, int) {
        Tables& t = table == 0 ? luma_ : chroma_;
        sumUp<1>(t, &t.weights, [](int) { return static_cast<const uint8_t*>(nullptr); });
    });
    return Status::ok;
}

Status GatherBlur::setPicture(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
    Buf<uint8_t> lumaRow = Buf<uint8_t>::alloc(luma_.width + 2 * luma_.border);
    Buf<ChromaPair> chromaRow = Buf<ChromaPair>::alloc(chroma_.width + 2 * chroma_.border);
    if (!lumaRow || !chromaRow) return Status::noMemory;
    const auto rowOf = [](const auto& picture, const Tables& t, const auto& row) {
        return [&](int y) {
            const int from = borderInterpolate(y - t.border, t.height, kBorderReflect101);
            fillBorderedRow(picture.row(from), t.width, t.border, row.data());
            return reinterpret_cast<const uint8_t*>(row.data());
        };
    };
    forBands(refocus_.pool, 2, {2}, [&](int table, int, int) {
        if (table == 0)
            sumUp<1>(luma_, luma_.values, rowOf(luma, luma_, lumaRow));
        else
            sumUp<2>(chroma_, chroma_.values, rowOf(chroma, chroma_, chromaRow));
    });
    return Status::ok;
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

void GatherBlur::luma(Plane<const uint8_t> levels, const LevelTable& table, const LevelBlend& blend,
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

void GatherBlur::chroma(Plane<const uint8_t> levels, const LevelTable& table, Plane<const ChromaPair> sharp,
                        Plane<ChromaPair> out) const {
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
