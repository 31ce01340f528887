// How one row of a moved picture is written, for each way in which pixels lie in memory.
#pragma once

#include "base/plane.h"
#include "hdr/align/warp_cells.h"
#include "imgproc/image/layout.h"

namespace tov {

/// A picture and the one it is moved to, of one format and size.
struct WarpPair {
    Plane<uint8_t> from[4], to[4];
    int width = 0, height = 0;
    uint32_t format = 0;

    /// False unless both can be read and written.
    bool open(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& destination) {
        width = destination.width;
        height = destination.height;
        format = destination.format;
        return source.format == format && source.width == width && source.height == height &&
               planesOf(source, from) == Status::ok && planesOf(destination, to) == Status::ok;
    }
};

/// Between the four nearest pixels of `channels` numbers each. Planes are as wide as their numbers.
template <class T>
void warpRow(Plane<const T> from, Plane<T> to, int channels, const MovedRow& row) {
    T* const out = to.row(row.y);
    for (int x = row.first; x < row.end; ++x) {
        const MovedRow::Place at = row.at(x);
        const T* const upper = from.row(static_cast<int>(at.y)) + at.x * channels;
        const T* const lower = from.row(static_cast<int>(at.y) + 1) + at.x * channels;
        for (int c = 0; c < channels; ++c) {
            out[x * channels + c] =
                static_cast<T>(between(upper + c, lower + c, channels, at.wx, at.wy) >> 8);
        }
    }
}
inline void KME_WarpRow_Bilinear8(const Plane<uint8_t>& from, const Plane<uint8_t>& to, const MovedRow& row) {
    warpRow<uint8_t>(from, to, 1, row);
}

/// Calls copy(pair, at) for each pair of columns that shares chroma and has all of it: `at` is the place of
/// one of the two. Where groups of four columns fit into the row that is the even one, else the last one.
template <class Copy>
void forPairs(const MovedRow& row, int width, bool grouped, const Copy& copy) {
    const int firstGroup = (row.first + 3) / 4 * 4, endGroup = row.end / 4 * 4;
    for (int x = row.first & ~1; x < row.end && x + 1 < width; x += 2) {
        const bool inGroup = grouped && x >= firstGroup && x < endGroup;
        copy(x / 2, row.at(inGroup ? x : std::min(x + 1, row.end - 1)));
    }
}

/// Chroma isn't interpolated; the odd row of two decides. `planes` have pairs or single samples.
inline void warpChroma420(const WarpPair& p, int plane, int sampleBytes, bool grouped, const MovedRow& row) {
    if (row.y % 2 == 0) return;
    const Plane<const uint8_t> from = p.from[plane];
    uint8_t* const out = p.to[plane].row(row.y / 2);
    forPairs(row, p.width, grouped, [&](int pair, const MovedRow::Place& at) {
        const int64_t nearest = std::min<int64_t>((at.x + 1) / 2, p.width / 2 - 1);
        std::copy_n(from.row(static_cast<int>(at.y / 2)) + nearest * sampleBytes, sampleBytes,
                    out + pair * sampleBytes);
    });
}

/// For NV12 and NV21.
inline void KME_WarpCell_YUV420SP(const WarpPair& p, const MovedRow& row) {
    KME_WarpRow_Bilinear8(p.from[0], p.to[0], row);
    warpChroma420(p, 1, 2, true, row);
}

inline void KME_WarpCell_Gray(const WarpPair& p, const MovedRow& row) {
    KME_WarpRow_Bilinear8(p.from[0], p.to[0], row);
}
inline void KME_WarpCell_Planar444(const WarpPair& p, const MovedRow& row) {
    for (int plane = 0; plane < 3; ++plane) KME_WarpRow_Bilinear8(p.from[plane], p.to[plane], row);
}

/// The nearest pixel of a mosaic at or before `at` of the colour that pixel `of` has, and how far `at` lies
/// behind it in 1/16 of the way to the next one.
struct Neighbour {
    int first, next, weight;

    Neighbour(int64_t at, int of, int part, int size) {
        const int behind = static_cast<int>(at - of) & 1;
        first = static_cast<int>(at) - behind;
        weight = 8 * behind + (part >> 1);
        // At the picture's edges there is only one.
        next = first + 2 < size ? first + 2 : first;
        if (first < 0) first = next;
    }
};

/// Between pixels of the same colour: in a mosaic those are two apart.
inline void KME_WarpCell_Bayer16(const WarpPair& p, const MovedRow& row) {
    const Plane<const int16_t> from = p.from[0].as<const int16_t>();
    int16_t* const out = p.to[0].as<int16_t>().row(row.y);
    for (int x = row.first; x < row.end; ++x) {
        const MovedRow::Place at = row.at(x);
        const Neighbour across(at.x, x, at.wx, p.width), down(at.y, row.y, at.wy, p.height);
        const int16_t *const upper = from.row(down.first), *const lower = from.row(down.next);
        out[x] = static_cast<int16_t>(between(upper + across.first, lower + across.first,
                                              across.next - across.first, across.weight, down.weight) >>
                                      8);
    }
}

}  // namespace tov
