/*
 * Moves numbers from planes, as tensors and weights are given, into the orders that shaders read,
 * and tensors back again. The public functions are thin: the full and half precision versions of a
 * layout call the same template, and the overloads of store and load pick the conversion from the
 * element type. Weights only go one way, towards the shaders. Nothing is allocated or kept between
 * calls, so the caller provides room for whole groups of four.
 */
#include "nn/vulkan/layouts.h"

#include <algorithm>
#include <cstring>

#include "nn/gpu/half.h"

namespace tov::nn::vulkan {
namespace {

// The templates below depend on precision only through these overloads: float is copied, uint16_t
// is converted, and the choice falls at compile time.
void store(float* to, float x) { *to = x; }
void store(uint16_t* to, float x) { *to = Float2Half(x); }
float load(const float* from) { return *from; }
float load(const uint16_t* from) { return Half2Float(*from); }

constexpr int groups(int channels) { return (channels + 3) / 4; }

// Strides count elements, not bytes, and may be larger than the packed sizes. Channel i goes to
// slice i / 4, lane i % 4: with 7 channels, channel 6 starts at toSlice + 2, its x = 3 lands at
// toSlice + 14, and lane 3 of that slice isn't written.
template <class T>
void toGroups(T* to, const float* from, int w, int h, int c, ptrdiff_t toRow, ptrdiff_t toSlice,
              ptrdiff_t fromRow, ptrdiff_t fromPlane) {
    for (int i = 0; i < c; ++i) {
        for (int y = 0; y < h; ++y) {
            const float* const row = from + i * fromPlane + y * fromRow;
            T* const out = to + i / 4 * toSlice + y * toRow + i % 4;
            for (int x = 0; x < w; ++x) store(out + 4 * x, row[x]);
        }
    }
}

// The inverse of toGroups. It reads just the lanes of the c channels, so whatever fills up the
// last group doesn't reach the planes.
template <class T>
void toPlanes(float* to, const T* from, int w, int h, int c, ptrdiff_t toRow, ptrdiff_t toPlane,
              ptrdiff_t fromRow, ptrdiff_t fromSlice) {
    for (int i = 0; i < c; ++i) {
        for (int y = 0; y < h; ++y) {
            const T* const in = from + i / 4 * fromSlice + y * fromRow + i % 4;
            float* const row = to + i * toPlane + y * toRow;
            for (int x = 0; x < w; ++x) row[x] = load(in + 4 * x);
        }
    }
}

/// place(o, i, k) says where each weight goes.
template <class T, class Place>
void reorder(T* to, const float* from, int taps, int ic, int oc, Place place) {
    // `from` moves on by one for each weight, so the loops must nest as the source is ordered; the
    // order of the target is up to place() alone.
    for (int o = 0; o < oc; ++o) {
        for (int i = 0; i < ic; ++i) {
            for (int k = 0; k < taps; ++k) store(to + place(o, i, k), *from++);
        }
    }
}

template <class T>
void reorderForAll(T* to, const float* from, int taps, int ic, int oc) {
    // A row is one group of outputs with all inputs, rounded up to fours. For ic = 3 and oc = 8,
    // row is 16 and tap is 32, so o = 5, i = 2, k = 1 goes to 32 + 16 + 8 + 1 = 57.
    const ptrdiff_t row = groups(ic) * ptrdiff_t{16}, tap = row * groups(oc);
    reorder(to, from, taps, ic, oc,
            [&](int o, int i, int k) { return k * tap + o / 4 * row + 4 * i + o % 4; });
}

template <class T>
void reorderInBlocks(T* to, const float* from, int taps, int ic, int oc, bool outputsFirst) {
    // The strides within a block of 4 x 4 weights: o = 1, i = 2 lies at 4 * 2 + 1 = 9, or at 2 + 4
    // = 6 with outputsFirst.
    const int strideO = outputsFirst ? 4 : 1, strideI = outputsFirst ? 1 : 4;
    reorder(to, from, taps, ic, oc, [&](int o, int i, int k) {
        const ptrdiff_t block = ptrdiff_t{o / 4} * groups(ic) + i / 4;
        return (block * taps + k) * 16 + strideI * (i % 4) + strideO * (o % 4);
    });
}

template <class T>
void reorderDepthwise(T* to, const float* from, int taps, int ic, int oc) {
    // Only outputs are gathered in fours; ic is not rounded up. For ic = 1 and oc = 8, o = 5 at k
    // = 2 goes to (2 * 2 + 1) * 4 + 1 = 21.
    reorder(to, from, taps, ic, oc,
            [&](int o, int i, int k) { return ((ptrdiff_t{k} * groups(oc) + o / 4) * ic + i) * 4 + o % 4; });
}

struct Tile {
    float u[4][4];
};

/// G times a column.
void spread(float a, float b, float c, float* to, ptrdiff_t step) {
    to[0] = a;
    to[step] = (a + b + c) * 0.5f;
    to[2 * step] = (a - b + c) * 0.5f;
    to[3 * step] = c;
}

// Two passes: the columns of g go through G into t, whose rows are 3 apart, then the rows of t go
// through G. A kernel with a single 1 in the middle gives t[1][1] = 0.5, and from that u[1][1] =
// 0.25 and u[1][2] = -0.25.
Tile transform(const float* g) {
    float t[4][3];
    for (int x = 0; x < 3; ++x) spread(g[x], g[3 + x], g[6 + x], &t[0][x], 3);
    Tile tile;
    for (int y = 0; y < 4; ++y) spread(t[y][0], t[y][1], t[y][2], tile.u[y], 1);
    return tile;
}

template <class T>
void winogradImage(T* to, const float* from, int ic, int oc) {
    const int inputs = 4 * groups(ic);
    const ptrdiff_t plane = ptrdiff_t{std::max(oc, 0)} * inputs;
    for (int o = 0; o < oc; ++o) {
        for (int i = 0; i < inputs; ++i) {
            // Inputs that only fill up the last group have no taps in `from`. Their zero tile
            // avoids reading beyond the kernel and adds nothing to a product.
            const Tile tile = i < ic ? transform(from + (ptrdiff_t{o} * ic + i) * 9) : Tile{};
            for (int p = 0; p < 16; ++p)
                store(to + p * plane + ptrdiff_t{o} * inputs + i, tile.u[p / 4][p % 4]);
        }
    }
}

template <class T>
void winogradBuffer(T* to, const float* from, int ic, int oc) {
    // Dividing before multiplying rounds down: of 10 outputs only 0 to 7 are written. Blocks are
    // still spaced by groups(ic), which rounds up.
    for (int o = 0; o < oc / 4 * 4; ++o) {
        for (int i = 0; i < ic / 4 * 4; ++i) {
            const Tile tile = transform(from + (ptrdiff_t{o} * ic + i) * 9);
            // A block takes 256 numbers: 16 places of the tile with 4 x 4 weights each.
            T* const block = to + (ptrdiff_t{o / 4} * groups(ic) + i / 4) * 256 + 4 * (i % 4) + o % 4;
            for (int p = 0; p < 16; ++p) store(block + 16 * p, tile.u[p / 4][p % 4]);
        }
    }
}

}  // namespace

uint16_t Float2Half(float x) { return gpu::floatToHalf(x); }
float Half2Float(uint16_t half) { return gpu::halfToFloat(half); }

void TovN_Vk_FloatToHalfArray(uint16_t* out, const float* in, int n) {
    for (int i = 0; i < n; ++i) out[i] = Float2Half(in[i]);
}
void TovN_Vk_HalfToFloatArray(float* out, const uint16_t* in, int n) {
    for (int i = 0; i < n; ++i) out[i] = Half2Float(in[i]);
}

void TransformNCHWtoNHWC4(float* to, const float* from, int w, int h, int c, ptrdiff_t toRow,
                          ptrdiff_t toSlice, ptrdiff_t fromRow, ptrdiff_t fromPlane) {
    toGroups(to, from, w, h, c, toRow, toSlice, fromRow, fromPlane);
}
void TransformNCHWtoNHWC4_half(uint16_t* to, const float* from, int w, int h, int c, ptrdiff_t toRow,
                               ptrdiff_t toSlice, ptrdiff_t fromRow, ptrdiff_t fromPlane) {
    toGroups(to, from, w, h, c, toRow, toSlice, fromRow, fromPlane);
}
void TransformNHWC4toNCHW(float* to, const float* from, int w, int h, int c, ptrdiff_t toRow,
                          ptrdiff_t toPlane, ptrdiff_t fromRow, ptrdiff_t fromSlice) {
    toPlanes(to, from, w, h, c, toRow, toPlane, fromRow, fromSlice);
}
void TransformNHWC4toNCHW_half(float* to, const uint16_t* from, int w, int h, int c, ptrdiff_t toRow,
                               ptrdiff_t toPlane, ptrdiff_t fromRow, ptrdiff_t fromSlice) {
    toPlanes(to, from, w, h, c, toRow, toPlane, fromRow, fromSlice);
}

void* Transform3D(void* to, const void* from, int n, int rows, int planes, ptrdiff_t toRow, ptrdiff_t toPlane,
                  ptrdiff_t fromRow, ptrdiff_t fromPlane) {
    constexpr ptrdiff_t kBytes = 4;
    // A negative n would become a huge size_t in memcpy.
    if (n < 1) return to;
    for (int p = 0; p < planes; ++p) {
        for (int y = 0; y < rows; ++y) {
            std::memcpy(static_cast<uint8_t*>(to) + (p * toPlane + y * toRow) * kBytes,
                        static_cast<const uint8_t*>(from) + (p * fromPlane + y * fromRow) * kBytes,
                        static_cast<size_t>(n) * kBytes);
        }
    }
    return to;
}

void ReorderWeight(float* to, const float* from, int kw, int kh, int ic, int oc) {
    // Only the number of taps matters to the order, so 5 x 1 and 1 x 5 kernels are laid out alike.
    reorderForAll(to, from, kw * kh, ic, oc);
}
void ReorderWeight_half(uint16_t* to, const float* from, int kw, int kh, int ic, int oc) {
    reorderForAll(to, from, kw * kh, ic, oc);
}
void ReorderWeight_Buffer(float* to, const float* from, int kw, int kh, int ic, int oc) {
    reorderInBlocks(to, from, kw * kh, ic, oc, false);
}
void ReorderWeight_Buffer_half(uint16_t* to, const float* from, int kw, int kh, int ic, int oc) {
    reorderInBlocks(to, from, kw * kh, ic, oc, true);
}
void ReorderDepthwiseWeight_Buffer(float* to, const float* from, int kw, int kh, int ic, int oc) {
    reorderDepthwise(to, from, kw * kh, ic, oc);
}
void ReorderDepthwiseWeight_Buffer_half(uint16_t* to, const float* from, int kw, int kh, int ic, int oc) {
    reorderDepthwise(to, from, kw * kh, ic, oc);
}

// The kernel's sizes are ignored here and in the three functions below: `from` must hold 9 taps
// for each pair of output and input.
void TransformWinograd_Image(float* to, const float* from, int, int, int ic, int oc) {
    winogradImage(to, from, ic, oc);
}
void TransformWinograd_Image_half(uint16_t* to, const float* from, int, int, int ic, int oc) {
    winogradImage(to, from, ic, oc);
}
void TransformWinograd_Buffer(float* to, const float* from, int, int, int ic, int oc) {
    winogradBuffer(to, from, ic, oc);
}
void TransformWinograd_Buffer_half(uint16_t* to, const float* from, int, int, int ic, int oc) {
    winogradBuffer(to, from, ic, oc);
}

}  // namespace tov::nn::vulkan
