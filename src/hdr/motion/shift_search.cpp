/*
 * Finds the small shift at which two maps differ least, by trying it out. searchAround moves the
 * frame's map with shiftBits or shiftBytes, combines it with the reference's by exclusive or, and
 * counts what is left through a CountWindow, which leaves out samples that came in from outside.
 * Bitmaps hold eight samples in a byte, the leftmost in the lowest bit; gradient maps hold one
 * sample in a byte. A positive shift moves content right and down throughout. The KME_ functions
 * at the end offer the single steps on buffers of the caller.
 */
#include "hdr/motion/shift_search.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

// Half open: `end` itself is not part of it.
struct Range {
    int first, end;
    bool empty() const { return first >= end; }
};

/// What a shift leaves of a side, without a margin.
Range leftBy(int shift, int side, int margin) {
    // Of a side of 100 with a margin of 1, a shift of 3 leaves 4 to 98 and a shift of -3 leaves 1
    // to 95.
    return {std::max(shift, 0) + margin, side + std::min(shift, 0) - margin};
}

/// The part of a map that is compared: all of it, or the same part of each of 4 x 4 windows.
struct CountWindow {
    // Each tile loses the shift and the margin on its own, as if it were a map by itself. Columns
    // and rows that don't divide by 4 are not compared: a width of 130 gives tiles of 32 and
    // leaves out the last two columns.
    CountWindow(int width, int height, HdrShift shift, bool tiled, int margin)
        : tiles(tiled ? 4 : 1),
          tileWidth(width / tiles),
          tileHeight(height / tiles),
          x(leftBy(shift.dx, tileWidth, margin)),
          y(leftBy(shift.dy, tileHeight, margin)) {}
    bool empty() const { return x.empty() || y.empty(); }

    /// Adds up `count(row, first column, last column + 1)`.
    template <class Count>
    uint32_t sum(Count count) const {
        uint32_t total = 0;
        // countBits relies on this: it reads the bytes of the first and last column without asking
        // whether there are any.
        if (empty()) return total;
        for (int tile = 0; tile < tiles; ++tile)
            for (int row = tile * tileHeight + y.first; row < tile * tileHeight + y.end; ++row)
                for (int column = 0; column < tiles; ++column)
                    total += count(row, column * tileWidth + x.first, column * tileWidth + x.end);
        return total;
    }

    // Keep this order: members are initialized as they are declared, and the ranges need the tile
    // sizes.
    int tiles, tileWidth, tileHeight;
    Range x, y;
};

// Masks the bytes at both ends and looks up whole ones between them. Columns 3 to 17 (x0 = 3, x1 =
// 18) take 5 bits of byte 0 by the mask 0xF8, all 8 of byte 1, and 2 of byte 2 by the mask 0x03,
// which makes 15.
uint32_t countBits(const uint8_t* map, int stride, const CountWindow& window, const uint8_t* table) {
    return window.sum([=](int y, int x0, int x1) {
        const uint8_t* const row = map + ptrdiff_t{y} * stride;
        const int first = x0 / 8, last = (x1 - 1) / 8;
        const int from = 0xFF << x0 % 8, upTo = 0xFF >> (7 - (x1 - 1) % 8);
        // With both ends in one byte the two masks apply together; added up separately, the byte
        // would count twice.
        if (first == last) return uint32_t{table[row[first] & from & upTo & 0xFF]};
        uint32_t sum = uint32_t{table[row[first] & from & 0xFF]} + table[row[last] & upTo];
        for (int i = first + 1; i < last; ++i) sum += table[row[i]];
        return sum;
    });
}

template <class Weight>
uint32_t countBytes(const uint8_t* map, int stride, const CountWindow& window, Weight weight) {
    return window.sum([=](int y, int x0, int x1) {
        const uint8_t* const row = map + ptrdiff_t{y} * stride;
        uint32_t sum = 0;
        for (int x = x0; x < x1; ++x) sum += weight(row[x]);
        return sum;
    });
}

uint32_t countDifferences(const uint8_t* map, int stride, const CountWindow& window, bool gradients) {
    if (!gradients) return countBits(map, stride, window, KME_Bit_Table);
    // The two signs are the lowest two bits, so a byte of 3 counts as 2.
    return countBytes(map, stride, window, [](uint8_t signs) { return (signs & 1u) + (signs >> 1); });
}

// Rows of `to` for which `from` has no source are not written; the caller decides what they hold.
// A shift beyond the height writes nothing.
template <class CopyRow>
void shiftRows(const uint8_t* from, uint8_t* to, int height, int stride, int dy, CopyRow copyRow) {
    const Range rows = leftBy(dy, height, 0);
    for (int y = rows.first; y < rows.end; ++y)
        copyRow(from + ptrdiff_t{y - dy} * stride, to + ptrdiff_t{y} * stride);
}

void shiftBits(const uint8_t* from, uint8_t* to, int height, int stride, HdrShift by) {
    // In 64 bits, as the lowest int has no absolute value in 32.
    const int64_t distance = std::abs(int64_t{by.dx});
    if (distance / 8 >= stride) return;
    // A shift of 11 is one whole byte and 3 bits: sample 0 ends up in bit 3 of byte 1. When `up`
    // is 0, `down` is 8, and the neighbour's bits fall out of the result.
    const int bytes = static_cast<int>(distance / 8), up = static_cast<int>(distance % 8), down = 8 - up;
    const int count = stride - bytes;
    shiftRows(from, to, height, stride, by.dy, [=](const uint8_t* in, uint8_t* out) {
        if (by.dx >= 0) {
            out += bytes;
            // Bits that enter within this byte are 0, but the whole bytes before it keep what they
            // held.
            out[0] = static_cast<uint8_t>(in[0] << up);
            for (int i = 1; i < count; ++i) out[i] = static_cast<uint8_t>(in[i] << up | in[i - 1] >> down);
        } else {
            in += bytes;
            for (int i = 0; i < count - 1; ++i)
                out[i] = static_cast<uint8_t>(in[i] >> up | in[i + 1] << down);
            out[count - 1] = static_cast<uint8_t>(in[count - 1] >> up);
        }
    });
}

// Columns and rows that nothing moves onto keep what they held. Samples beyond `width`, up to the
// stride, are not moved.
void shiftBytes(const uint8_t* from, uint8_t* to, int width, int height, int stride, HdrShift by) {
    const Range columns = leftBy(by.dx, width, 0);
    if (columns.empty()) return;
    shiftRows(from, to, height, stride, by.dy, [=](const uint8_t* in, uint8_t* out) {
        std::copy(in + columns.first - by.dx, in + columns.end - by.dx, out + columns.first);
    });
}

/// Moves a map onto itself by way of a copy.
template <class Move>
int32_t shiftMap(const uint8_t* src, uint8_t* dst, int height, int stride, HdrShift by, Move move) {
    const int64_t size = int64_t{stride} * height;
    if (size <= 0) return TOV_OK;
    if (by.dx == 0 && by.dy == 0) {
        if (src != dst) std::copy_n(src, size, dst);
        return TOV_OK;
    }
    Buf<uint8_t> copy;
    // In place, rows would be overwritten before they are read, hence the copy. Only equal
    // pointers are noticed, so two maps must otherwise not overlap. Without memory the map stays
    // untouched.
    if (src == dst) {
        copy = Buf<uint8_t>::alloc(size);
        if (!copy) return TOV_NO_MEMORY;
        std::copy_n(src, size, copy.data());
        src = copy.data();
    }
    move(src);
    return TOV_OK;
}

}  // namespace

// No shift, but a border of one sample is left out, in each tile if there are any: an untiled map
// of 100 x 80 has 98 * 78 = 7644 samples that can count.
uint32_t countSet(const uint8_t* map, const MapShape& shape, bool gradients) {
    return countDifferences(map, shape.stride, {shape.width, shape.height, {}, shape.kind != 0, 1},
                            gradients);
}

FoundShift searchAround(const MapPair& maps, HdrShift guess, HdrShift window) {
    const MapShape& s = maps.shape;
    const uint32_t samples = static_cast<uint32_t>(s.width) * static_cast<uint32_t>(s.height);
    FoundShift best{guess, maps.gradients ? 8 * samples : samples};
    // The same part is compared for all nine shifts, otherwise their counts couldn't be weighed
    // against each other. The margin of 1 makes up for the step beyond the guess: with guess and
    // window at 3, comparing starts at column 4, and a shift of 4 fills just columns 0 to 3 from
    // outside.
    const CountWindow compared(s.width, s.height, window, s.kind != 0, 1);
    if (compared.empty()) return best;
    const int64_t size = int64_t{s.stride} * s.height;
    for (int dy = guess.dy - 1; dy <= guess.dy + 1; ++dy)
        for (int dx = guess.dx - 1; dx <= guess.dx + 1; ++dx) {
            if (maps.gradients) {
                shiftBytes(maps.frame, maps.moved, s.width, s.height, s.stride, {dx, dy});
            } else {
                // What a shift doesn't write is left over from the try before; it has to lie
                // outside the compared part.
                shiftBits(maps.frame, maps.moved, s.height, s.stride, {dx, dy});
            }
            // Runs over whole rows with their padding, which the count then skips.
            for (int64_t i = 0; i < size; ++i) maps.moved[i] ^= maps.reference[i];
            const uint32_t differences = countDifferences(maps.moved, s.stride, compared, maps.gradients);
            // Equal counts don't replace the best. Where all nine are equal, the result is
            // therefore the first one tried, one sample up and left of the guess.
            if (differences < best.differences) best = {{dx, dy}, differences};
        }
    return best;
}

}  // namespace tov

using namespace tov;

int32_t KME_Translate(PlatMemHandle memory, const uint8_t* src, uint8_t* dst, int32_t, int32_t height,
                      int32_t stride, int32_t dx, int32_t dy) {
    const WorkMemory callers(memory);
    return shiftMap(src, dst, height, stride, {dx, dy}, [=](const uint8_t* from) {
        // `from` is still `src` only if the target is another map. Then bytes that nothing moves
        // onto become 0xFF; in place they keep their old bits.
        if (from == src) std::memset(dst, 0xFF, static_cast<size_t>(stride) * static_cast<size_t>(height));
        shiftBits(from, dst, height, stride, {dx, dy});
    });
}

// Unlike KME_Translate it fills nothing: samples that nothing moves onto keep what `dst` held.
int32_t KME_Translate_Grad(PlatMemHandle memory, const uint8_t* src, uint8_t* dst, int32_t width,
                           int32_t height, int32_t stride, int32_t dx, int32_t dy) {
    const WorkMemory callers(memory);
    return shiftMap(src, dst, height, stride, {dx, dy}, [=](const uint8_t* from) {
        shiftBytes(from, dst, width, height, stride, {dx, dy});
    });
}

// Takes the map as one run of bytes, so `cols` is the length of a row in bytes with its padding.
// `out` may be `a` or `b` itself.
int32_t KME_XOR(const uint8_t* a, const uint8_t* b, uint8_t* out, int32_t, int32_t rows, int32_t cols) {
    std::transform(a, a + ptrdiff_t{rows} * cols, b, out,
                   [](uint8_t x, uint8_t y) { return static_cast<uint8_t>(x ^ y); });
    return TOV_OK;
}

int32_t KME_OR(const uint8_t* a, const uint8_t* b, uint8_t* out, int32_t, int32_t rows, int32_t cols) {
    std::transform(a, a + ptrdiff_t{rows} * cols, b, out,
                   [](uint8_t x, uint8_t y) { return static_cast<uint8_t>(x | y); });
    return TOV_OK;
}

// Compares `a` with `b` moved by the shift, without moving it first: with 10 columns, dx = 1 and
// dy = 2, byte 21 of `a` meets byte 0 of `b`. Bytes of `out` without a partner are not written.
int32_t KME_XOR_Grad(const uint8_t* a, const uint8_t* b, uint8_t* out, int32_t, int32_t rows, int32_t cols,
                     int32_t dx, int32_t dy) {
    const Range x = leftBy(dx, cols, 0), y = leftBy(dy, rows, 0);
    for (int row = y.first; row < y.end; ++row)
        for (int column = x.first; column < x.end; ++column) {
            const ptrdiff_t i = ptrdiff_t{row} * cols + column;
            out[i] = static_cast<uint8_t>(a[i] ^ b[i - ptrdiff_t{dy} * cols - dx]);
        }
    return TOV_OK;
}

uint32_t KME_CountNonZero(const uint8_t* bits, int32_t width, int32_t height, int32_t stride,
                          const uint8_t* table, int32_t wx, int32_t wy, int32_t tiled) {
    return countBits(bits, stride, {width, height, {wx, wy}, tiled != 0, 1}, table);
}

// The margin is up to the caller here; 0 compares up to the edge. The table is read at the value
// of each byte, so it needs an entry for every value in the map.
uint32_t KME_CountNonZero_Grad(const uint8_t* map, int32_t width, int32_t height, int32_t stride,
                               const uint8_t* table, int32_t wx, int32_t wy, int32_t tiled, int32_t margin) {
    return countBytes(map, stride, {width, height, {wx, wy}, tiled != 0, margin},
                      [table](uint8_t signs) { return uint32_t{table[signs]}; });
}
