/*
 * Turns a plane of luma into small maps by which two exposures can be compared. LevelSamples says
 * where the samples of a level lie and Windows which parts of it a map gathers; both kinds of map
 * walk the plane with these two. Bits are made a whole map row at a time in scratch memory and
 * then packed, while gradient signs go straight into the map, window by window. Shapes that don't
 * fit are turned down before a sample is read.
 */
#include "hdr/motion/level_maps.h"

#include <algorithm>
#include <cstring>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kClearStep = 4;  ///< gradients up to this are noise

/// How the windows of a map lie in it and in the level. They are taken from the middle of each tile.
struct Windows {
    // Each window is centred in its tile, with equal margins on both sides. For a level 640 wide
    // and kind 2 the map is 160 wide, a tile 160 and a window 40, which leaves 3/8 of the tile,
    // 60, on either side.
    Windows(const LevelShape& level, const MapShape& map) {
        if (map.kind == 0) {
            count = 1;
            width = map.width;
            height = map.height;
            return;
        }
        count = 4;
        width = map.width / 4;
        height = map.height / 4;
        moreColumns = map.width % 4;
        // The last window takes on the columns left over by the division by four. Spare rows are
        // visited with one byte a pixel only; otherwise the map keeps there what the caller put
        // in.
        moreRows = level.pixelBytes == 1 ? map.height % 4 : 0;
        tileWidth = level.width / 4;
        tileHeight = level.height / 4;
        const int part = map.kind == 2 ? 3 : 7, of = map.kind == 2 ? 8 : 16;
        left = map.kind == 1 ? level.width / 16 : part * tileWidth / of;
        top = map.kind == 1 ? level.height / 16 : part * tileHeight / of;
    }
    int columnsOf(int tile) const { return width + (tile == count - 1 ? moreColumns : 0); }
    int rowsOf(int tile) const { return height + (tile == count - 1 ? moreRows : 0); }

    int count, width, height, moreColumns = 0, moreRows = 0;
    int tileWidth = 0, tileHeight = 0, left = 0, top = 0;
};

// A byte of the map holds 8 samples as bits or 1 as gradient signs. The product is taken in 64
// bits so that a large stride can't overflow.
bool fits(const LevelShape& level, const MapShape& map, int samplesPerByte) {
    return level.pixelBytes >= 1 && level.pixelBytes <= 3 && map.kind >= 0 && map.kind <= 3 &&
           map.width >= 0 && map.height >= 0 && map.width <= int64_t{map.stride} * samplesPerByte;
}

// Leaves exactly 0 or 1 per sample, which pack relies on when it shifts the flags into place. A
// sample equal to the threshold isn't above it.
void compare(const uint8_t* samples, int step, int count, int threshold, uint8_t* above) {
    if (step == 1) {
        for (int x = 0; x < count; ++x) above[x] = samples[x] > threshold;
    } else {
        for (int x = 0; x < count; ++x) above[x] = samples[ptrdiff_t{x} * step] > threshold;
    }
}

/// Eight flags to a byte, the first one lowest.
void pack(const uint8_t* flags, uint8_t* bits, int bytes) {
    for (int i = 0; i < bytes; ++i, flags += 8) {
        unsigned byte = 0;
        for (int k = 0; k < 8; ++k) byte |= static_cast<unsigned>(flags[k]) << k;
        bits[i] = static_cast<uint8_t>(byte);
    }
}

/// The first and last column and row of a window repeat their neighbours; what is too small for gradients has
/// none.
void signsOfWindow(const LevelSamples& from, int x0, int y0, int width, int height, uint8_t* map,
                   int stride) {
    if (width < 3 || height < 3) {
        for (int y = 0; y < height; ++y) std::fill_n(map + ptrdiff_t{y} * stride, width, uint8_t{0});
        return;
    }
    for (int y = 1; y < height - 1; ++y) {
        uint8_t* const out = map + ptrdiff_t{y} * stride;
        const uint8_t* const here = from.row(y0 + y) + ptrdiff_t{x0} * from.step;
        const uint8_t *const above = here - from.rowStep, *const below = here + from.rowStep;
        // With 20 in the row above and 15 below, bit 0 is set, as 20 > 19; with 16 below it isn't.
        const auto signs = [&](ptrdiff_t i, ptrdiff_t step) {
            return static_cast<uint8_t>((above[i] > below[i] + kClearStep) |
                                        (here[i - step] > here[i + step] + kClearStep) << 1);
        };
        if (from.step == 1) {
            for (int x = 1; x < width - 1; ++x) out[x] = signs(x, 1);
        } else {
            for (int x = 1; x < width - 1; ++x) out[x] = signs(ptrdiff_t{x} * from.step, from.step);
        }
        out[0] = out[1];
        out[width - 1] = out[width - 2];
    }
    // The border rows are copied last, when their neighbours already have their end columns, so
    // that the corners are filled too.
    std::copy_n(map + stride, width, map);
    uint8_t* const last = map + ptrdiff_t{height - 1} * stride;
    std::copy_n(last - stride, width, last);
}

}  // namespace

LevelSamples::LevelSamples(const uint8_t* plane, const LevelShape& l) {
    const int every = 1 << l.shift, half = every >> 1;
    if (l.pixelBytes == 3) {
        first = plane + 1;
        rowStep = l.pitch3;
        step = 3;
    } else {
        // Starts half a step in, across and down, so that samples come from the middle of the
        // squares they stand for. With shift 2 that is pixel 2 of row 2, then pixels 6, 10 and so
        // on; shift 0 starts at the first pixel.
        first = plane + (l.pixelBytes + ptrdiff_t{l.pitch}) * half;
        rowStep = ptrdiff_t{every} * l.pitch;
        step = l.pixelBytes * every;
    }
}

Status markAbove(const uint8_t* plane, const LevelShape& level, int threshold, uint8_t* map,
                 const MapShape& shape, Scratch& scratch) {
    if (!fits(level, shape, 8)) return Status::invalid;
    const int flags = shape.stride * 8;
    Buf<uint8_t> owner;
    uint8_t* const line = scratch.take(flags, owner);
    if (!line) return Status::noMemory;
    // compare writes the map's own columns only, so clearing the line once keeps the padding bits
    // zero in every row.
    std::memset(line, 0, static_cast<size_t>(flags));
    const LevelSamples from(plane, level);
    const Windows w(level, shape);
    // For a whole level with one byte a pixel, bytes past the last sample stay untouched: 20
    // samples write 3 bytes whatever the stride. Otherwise a row is written to its full stride.
    const int bytes = shape.kind == 0 && level.pixelBytes == 1 ? (shape.width + 7) / 8 : shape.stride;
    for (int row = 0; row < w.count; ++row)
        for (int y = 0; y < w.rowsOf(row); ++y) {
            const uint8_t* const samples = from.row(row * w.tileHeight + w.top + y);
            // The windows of a map row needn't begin at a byte's edge, so the line is completed
            // from all tiles before it is packed.
            for (int tile = 0; tile < w.count; ++tile)
                compare(samples + ptrdiff_t{tile * w.tileWidth + w.left} * from.step, from.step,
                        w.columnsOf(tile), threshold, line + tile * w.width);
            pack(line, map + ptrdiff_t{row * w.height + y} * shape.stride, bytes);
        }
    return Status::ok;
}

Status markGradients(const uint8_t* plane, const LevelShape& level, uint8_t* map, const MapShape& shape) {
    // Three-byte pixels are turned down: they would need pitch3, which the gradient entry points
    // don't pass on.
    if (!fits(level, shape, 1) || level.pixelBytes == 3) return Status::invalid;
    const LevelSamples from(plane, level);
    const Windows w(level, shape);
    // Each window gets its own border, since samples on both sides of a seam in the map lie apart
    // in the level and a gradient across it would mean nothing.
    for (int row = 0; row < w.count; ++row)
        for (int tile = 0; tile < w.count; ++tile)
            signsOfWindow(from, tile * w.tileWidth + w.left, row * w.tileHeight + w.top, w.columnsOf(tile),
                          w.rowsOf(row), map + ptrdiff_t{row * w.height} * shape.stride + tile * w.width,
                          shape.stride);
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_CalBinary(PlatMemHandle memory, const uint8_t* data, int32_t shift, int32_t, int32_t,
                      int32_t pitch, int32_t width, int32_t height, int32_t pitch3, uint8_t* bitmap,
                      int32_t stride, int32_t threshold, int32_t pixelBytes, uint8_t* scratch,
                      int32_t* scratchOffset) {
    const WorkMemory callers(memory);
    Scratch room(scratch, scratchOffset);
    return code(markAbove(data, {shift, pitch, width, height, pitch3, pixelBytes}, threshold, bitmap,
                          {width, height, stride, 0}, room));
}

int32_t KME_CalBinaryInterleave(PlatMemHandle memory, const uint8_t* data, int32_t shift, int32_t, int32_t,
                                int32_t pitch, int32_t width, int32_t height, int32_t pitch3, uint8_t* bitmap,
                                int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride, int32_t threshold,
                                int32_t kind, int32_t pixelBytes, uint8_t* scratch, int32_t* scratchOffset) {
    const WorkMemory callers(memory);
    Scratch room(scratch, scratchOffset);
    return code(markAbove(data, {shift, pitch, width, height, pitch3, pixelBytes}, threshold, bitmap,
                          {bitmapWidth, bitmapHeight, stride, kind}, room));
}

int32_t KME_CalBinary_Grad(PlatMemHandle, const uint8_t* data, int32_t shift, int32_t, int32_t, int32_t pitch,
                           int32_t width, int32_t height, int32_t, uint8_t* map, int32_t stride, int32_t,
                           int32_t pixelBytes) {
    return code(
        markGradients(data, {shift, pitch, width, height, 0, pixelBytes}, map, {width, height, stride, 0}));
}

int32_t KME_CalBinaryInterleave_Grad(PlatMemHandle, const uint8_t* data, int32_t shift, int32_t, int32_t,
                                     int32_t pitch, int32_t width, int32_t height, int32_t, uint8_t* map,
                                     int32_t bitmapWidth, int32_t bitmapHeight, int32_t stride, int32_t,
                                     int32_t kind, int32_t pixelBytes) {
    return code(markGradients(data, {shift, pitch, width, height, 0, pixelBytes}, map,
                              {bitmapWidth, bitmapHeight, stride, kind}));
}
