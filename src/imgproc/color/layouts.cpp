/*
 * Moves pieces of pixel rows between the interleaved layouts of images and separate planes, taking
 * the channel order from the offsets in the Layout. The colour functions work out which plane
 * comes first in memory, then split or join the bytes in that order. No state is kept between
 * calls. Where chroma is halved vertically, writeYuv stores it in the call for the even row and
 * writes only luma for the odd one.
 */
#include "imgproc/color/layouts.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace tov {
namespace {

template <int Step>
void gatherSteps(const uint8_t* from, int count, uint8_t* __restrict to) {
    for (int i = 0; i < count; ++i) to[i] = from[Step * i];
}

void weave(const uint8_t* a, const uint8_t* b, int count, uint8_t* __restrict to) {
    for (int i = 0; i < count; ++i) {
        to[2 * i] = a[i];
        to[2 * i + 1] = b[i];
    }
}

void weave(const uint8_t* a, const uint8_t* b, const uint8_t* c, int count, uint8_t* __restrict to) {
    for (int i = 0; i < count; ++i) {
        to[3 * i] = a[i];
        to[3 * i + 1] = b[i];
        to[3 * i + 2] = c[i];
    }
}

template <int Size>
void splitColor(const uint8_t* from, int count, uint8_t* __restrict a, uint8_t* __restrict b,
                uint8_t* __restrict c) {
    for (int i = 0; i < count; ++i) {
        a[i] = from[Size * i];
        b[i] = from[Size * i + 1];
        c[i] = from[Size * i + 2];
    }
}

}  // namespace

// A constant step gives the compiler a fixed stride to vectorise. Other steps give the same result
// through the general loop, where the step is widened first so that the product can't overflow an
// int.
void gather(const uint8_t* from, int step, int count, uint8_t* __restrict to) {
    switch (step) {
        case 1:
            std::memcpy(to, from, static_cast<size_t>(count));
            break;
        case 2:
            gatherSteps<2>(from, count, to);
            break;
        case 3:
            gatherSteps<3>(from, count, to);
            break;
        case 4:
            gatherSteps<4>(from, count, to);
            break;
        case 6:
            gatherSteps<6>(from, count, to);
            break;
        default:
            for (int i = 0; i < count; ++i) to[i] = from[static_cast<ptrdiff_t>(step) * i];
    }
}

void readColor(const Image& image, const Layout& l, int x, int y, int count, Piece& rgb) {
    const uint8_t* const from = rowOf(image, 0, y) + static_cast<ptrdiff_t>(x) * l.r.step;
    // Bytes are split in memory order, so the target planes are swapped when B comes first: the
    // bytes 10, 20, 30 of a BGR pixel become a = 30, b = 20, c = 10.
    uint8_t* const first = l.r.offset < l.b.offset ? rgb.a : rgb.c;
    uint8_t* const last = l.r.offset < l.b.offset ? rgb.c : rgb.a;
    if (l.r.step == 3)
        splitColor<3>(from, count, first, rgb.b, last);
    else
        splitColor<4>(from + (l.a.offset == 0), count, first, rgb.b, last);
}

void writeColor(const Image& image, const Layout& l, int x, int y, int count, const Piece& rgb,
                uint8_t alpha) {
    uint8_t* __restrict const to = rowOf(image, 0, y) + static_cast<ptrdiff_t>(x) * l.r.step;
    const uint8_t* const first = l.r.offset < l.b.offset ? rgb.a : rgb.c;
    const uint8_t* const last = l.r.offset < l.b.offset ? rgb.c : rgb.a;
    if (l.r.step == 3) return weave(first, rgb.b, last, count, to);
    // As whole words: taking bytes apart costs vectors more than shifting.
    const int shift = l.a.offset == 0 ? 8 : 0;
    // On a little-endian machine the lowest byte is stored first. With alpha 0xFF in front and
    // colours 1, 2, 3 the word is 0x030201FF, which lands as FF 01 02 03.
    const uint32_t fixed = uint32_t{alpha} << (l.a.offset == 0 ? 0 : 24);
    for (int i = 0; i < count; ++i) {
        const uint32_t colors = first[i] | uint32_t{rgb.b[i]} << 8 | uint32_t{last[i]} << 16;
        const uint32_t word = colors << shift | fixed;
        std::memcpy(to + 4 * i, &word, 4);
    }
}

void writeYuv(const Image& image, const Layout& l, int x, int y, int count, const Piece& yuv) {
    uint8_t* const luma = rowOf(image, 0, y) + static_cast<ptrdiff_t>(x) * l.y.step;
    // Rounds up when chroma is halved: 5 pixels take 3 samples.
    const int samples = (count + l.u.shiftX) >> l.u.shiftX;
    const bool vFirst = l.v.plane == l.u.plane && l.v.offset < l.u.offset;
    const uint8_t *const first = vFirst ? yuv.c : yuv.b, *const second = vFirst ? yuv.b : yuv.c;
    if (l.y.step == 3) return weave(yuv.a, yuv.b, yuv.c, count, luma);
    if (l.y.step == 2) {
        // An odd count needs one byte more than its luma, so count must not exceed kPiece. The
        // weave below drops that extra byte.
        uint8_t chroma[kPiece];
        weave(first, second, samples, chroma);
        return l.y.offset == 0 ? weave(yuv.a, chroma, count, luma) : weave(chroma, yuv.a, count, luma);
    }
    std::memcpy(luma, yuv.a, static_cast<size_t>(count));
    if (y & ((1 << l.u.shiftY) - 1)) return;
    // Rows of an odd width may end before the last sample, or within it. What comes next belongs to the next
    // row, and that to another thread.
    const int row = y >> l.u.shiftY, column = (x >> l.u.shiftX) * l.u.step;
    // The pitch may be negative, hence its absolute value. With paired chroma and a width and
    // pitch of 5, 3 samples want 6 bytes but only 5 remain.
    const int room = std::abs(image.pitches[l.u.plane]) - column, bytes = std::min(samples * l.u.step, room);
    if (l.u.step == 2) {
        uint8_t* const out = rowOf(image, 1, row) + column;
        weave(first, second, bytes / 2, out);
        // In that case two whole pairs are written and byte 4 takes first[2]; its partner has no
        // place in the row.
        if (bytes % 2) out[bytes - 1] = first[bytes / 2];
        return;
    }
    std::memcpy(rowOf(image, l.u.plane, row) + column, yuv.b, static_cast<size_t>(bytes));
    std::memcpy(rowOf(image, l.v.plane, row) + column, yuv.c, static_cast<size_t>(bytes));
}

}  // namespace tov
