// Moves images by a grid of shifts that the caller has measured, and tidies up their edges.
#include <cstring>

#include "base/numeric.h"
#include "hdr/align/warp_rows.h"
#include "tovalin/toolkit/hdr_alignment.h"

using namespace tov;

namespace {

// Cells are at most 16384 pixels wide. The entry points check this before a ShiftGrid shifts by
// the number.
constexpr int kMostCellBits = 14;

/// Shifts at the corners of cells: a pixel less its place in the source.
struct ShiftGrid {
    // Borrowed from the caller, row by row with `cols` nodes each; they must stay valid while the
    // grid is in use.
    const float *x, *y;
    int k, cols;

    // A row has one node more than cells, for the right corners of the last one. With a width of
    // 100 and 5 bits there are (100 + 31) >> 5 = 4 cells and 5 nodes, at 0, 32, 64, 96 and 128.
    ShiftGrid(const float* gridX, const float* gridY, int bits, int width)
        : x(gridX), y(gridY), k(bits), cols(((width + (1 << bits) - 1) >> bits) + 1) {}

    void operator()(WarpCell& cell) const {
        // Corners go top left, top right, bottom left, bottom right.
        for (size_t i = 0; i < 4; ++i) {
            const int column = (cell.x >> k) + static_cast<int>(i % 2),
                      row = (cell.y >> k) + static_cast<int>(i / 2);
            const int64_t node = int64_t{row} * cols + column;
            // The grid holds pixel less source, the cell wants source less pixel in sixteenths,
            // hence the sign: 1.5 becomes -24.
            cell.dx[i] = truncSat<int>(-16 * double{x[node]});
            cell.dy[i] = truncSat<int>(-16 * double{y[node]});
        }
    }
};

void warpI420(const WarpPair& p, const MovedRow& row) {
    KME_WarpRow_Bilinear8(p.from[0], p.to[0], row);
    for (int plane : {1, 2}) warpChroma420(p, plane, 1, false, row);
}

/// Two pixels share the chroma at the even bytes of four; it comes from the nearest two.
void warpPacked422(const WarpPair& p, const MovedRow& row) {
    uint8_t* const out = p.to[0].row(row.y);
    for (int x = row.first; x < row.end; ++x) {
        const MovedRow::Place at = row.at(x);
        const int y = static_cast<int>(at.y);
        // Luma sits at the odd bytes, so neighbours are two bytes apart. Weights are sixteenths
        // both ways, 16 * 16 = 256 in total, which the shift takes out.
        out[2 * x + 1] = static_cast<uint8_t>(
            between(p.from[0].row(y) + 2 * at.x + 1, p.from[0].row(y + 1) + 2 * at.x + 1, 2, at.wx, at.wy) >>
            8);
    }
    forPairs(row, p.width, false, [&](int pair, const MovedRow::Place& at) {
        // Source pixel 5 lies between the chroma of pairs 2 and 3 and takes pair 3. At the right
        // edge the result is held to the last pair: in a width of 8, pixel 7 gives 4 and then 3.
        const int64_t nearest = std::min<int64_t>((at.x + 1) / 2, p.width / 2 - 1);
        // Rounds to the nearer row: a weight of 7 stays on this one, 8 goes to the next.
        const uint8_t* const in = p.from[0].row(static_cast<int>(at.y) + ((at.wy + 8) >> 4)) + 4 * nearest;
        // Both colours come from the same group and keep their places, so UYVY and VYUY need no
        // distinction.
        out[4 * pair] = in[0];
        out[4 * pair + 2] = in[2];
    });
}

// warpBlocks() treats what it doesn't name as a luma plane with paired chroma, so a format with
// another layout that is added here needs a branch there.
bool isBlockWarped(uint32_t format) {
    return format == TOV_NV12 || format == TOV_NV21 || format == TOV_I420 || format == TOV_UYVY ||
           format == TOV_VYUY || format == TOV_I444;
}

bool isPacked(uint32_t format) { return format == TOV_UYVY || format == TOV_VYUY; }

// Dereferences the layout, so the format must have been checked before.
int pitchOf(const __tag_PXFR_OFFSCREEN& image, int plane) {
    return withPitches(image, *layoutOf(image.format)).pitches[plane];
}

/// Copies rows to the front of the same block; no row grows, so none is overwritten before it has moved.
void packRows(uint8_t* to, int toPitch, const uint8_t* from, int fromPitch, int bytes, int rows) {
    // Top to bottom, with `to` not behind `from` and toPitch no larger than fromPitch: each row
    // then lands at or before its old place, ahead of the rows still to be read. Within a row the
    // two may overlap, hence memmove.
    for (int y = 0; y < rows; ++y)
        std::memmove(to + ptrdiff_t{y} * toPitch, from + ptrdiff_t{y} * fromPitch,
                     static_cast<size_t>(bytes));
}

/// Moves a picture by its grid. Returns where everything has a counterpart.
__tag_rect warpBlocks(const WarpPair& p, const ShiftGrid& grid, const __tag_rect* region) {
    const MatSize size{p.width, p.height};
    const __tag_rect whole{0, 0, p.width, p.height};
    __tag_rect part = whole;
    if (region) {
        part = {std::max(region->left, 0), std::max(region->top, 0), std::min(region->right, p.width),
                std::min(region->bottom, p.height)};
    }
    // Nothing is moved for an empty region, and the whole picture is reported.
    if (part.left >= part.right || part.top >= part.bottom) return whole;
    // Generic, because each row function has a type of its own. The null stands where a pool could
    // be given.
    const auto warp = [&](const auto& warpRow) {
        return forCells(nullptr, size, grid.k, part, grid, [&](const MovedRow& row) { warpRow(p, row); });
    };
    return p.format == TOV_I444   ? warp(KME_WarpCell_Planar444)
           : p.format == TOV_I420 ? warp(warpI420)
           : isPacked(p.format)   ? warp(warpPacked422)
                                  : warp(KME_WarpCell_YUV420SP);
}

}  // namespace

int32_t KME_AlignImageWithBlock(const __tag_PXFR_OFFSCREEN* source, __tag_PXFR_OFFSCREEN* destination,
                                const float* gridX, const float* gridY, int32_t k, const __tag_rect* region,
                                __tag_rect* validRect) {
    if (!source || !destination || !gridX || !gridY || k < 0 || k > kMostCellBits ||
        source->width != destination->width || source->height != destination->height) {
        return TOV_INVALID;
    }
    // Has to come before pitchOf(), which relies on a known layout.
    if (source->format != destination->format || !isBlockWarped(source->format)) return TOV_UNSUPPORTED;
    WarpPair p;
    if (!p.open(*source, *destination)) return TOV_INVALID;
    if (p.format == TOV_I420 && pitchOf(*source, 1) != pitchOf(*source, 2)) return TOV_INVALID;
    const __tag_rect valid = warpBlocks(p, ShiftGrid(gridX, gridY, k, p.width), region);
    if (validRect) *validRect = valid;
    return TOV_OK;
}

// Finds the same rectangle as a warp of the whole picture but moves no pixels. Missing grids, a
// bad `k` or an empty size give the full frame.
__tag_rect KME_GetAlignImageCropRect(int32_t width, int32_t height, const float* gridX, const float* gridY,
                                     int32_t k, __tag_rect* rectOut) {
    __tag_rect valid{0, 0, width, height};
    if (gridX && gridY && k >= 0 && k <= kMostCellBits && width > 0 && height > 0) {
        // The row function is empty: only the rectangle that forCells() returns is wanted.
        valid = forCells(nullptr, {width, height}, k, valid, ShiftGrid(gridX, gridY, k, width),
                         [](const MovedRow&) {});
    }
    if (rectOut) *rectOut = valid;
    return valid;
}

// left, right and rowBytes count bytes, not pixels, and both planes share one pitch. It needs 0 <=
// left <= right <= rowBytes.
void KME_CopyOutsideRect(const uint8_t* fromPlane, uint8_t* toPlane, int32_t pitch, int32_t rowBytes,
                         int32_t rows, int32_t left, int32_t top, int32_t right, int32_t bottom) {
    for (int32_t y = 0; y < rows; ++y) {
        const uint8_t* const from = fromPlane + ptrdiff_t{y} * pitch;
        uint8_t* const to = toPlane + ptrdiff_t{y} * pitch;
        const bool beside = y >= top && y < bottom;
        // Rows beside the rectangle get their two ends, others everything: with 100 bytes, left 10
        // and right 90, ten bytes at each end are copied.
        std::copy_n(from, beside ? left : rowBytes, to);
        if (beside) std::copy_n(from + right, rowBytes - right, to + right);
    }
}

int32_t KME_FillAlignedImageEdge(const __tag_PXFR_OFFSCREEN* reference, __tag_PXFR_OFFSCREEN* aligned,
                                 const __tag_rect* rect) {
    if (!reference || !aligned || !rect || reference->format != aligned->format) return TOV_INVALID;
    const __tag_rect r = *rect;
    const int width = reference->width, height = reference->height;
    // Guarantees the ranges that KME_CopyOutsideRect() relies on, as that one checks nothing
    // itself.
    if (r.left < 0 || r.top < 0 || r.left >= r.right || r.top >= r.bottom || r.right > width ||
        r.bottom > height) {
        return TOV_INVALID;
    }
    if (!isBlockWarped(reference->format) || reference->format == TOV_I444) return TOV_UNSUPPORTED;
    WarpPair p;
    if (!p.open(*reference, *aligned)) return TOV_INVALID;
    const int planes = layoutOf(p.format)->planes;
    for (int i = 0; i < planes; ++i) {
        // The copy steps through both pictures with a single pitch, so they have to match plane by
        // plane.
        if (pitchOf(*reference, i) != pitchOf(*aligned, i)) return TOV_INVALID;
    }
    if (p.format == TOV_I420 && pitchOf(*reference, 1) != pitchOf(*reference, 2)) return TOV_INVALID;

    const auto fill = [&](int plane, int rowBytes, int rows, const __tag_rect& inside) {
        KME_CopyOutsideRect(p.from[plane].data, p.to[plane].data, pitchOf(*reference, plane), rowBytes, rows,
                            inside.left, inside.top, inside.right, inside.bottom);
    };
    if (isPacked(p.format)) {
        // Two bytes for each pixel, so columns double while rows stay.
        fill(0, 2 * width, height, {2 * r.left, r.top, 2 * r.right, r.bottom});
        return TOV_OK;
    }
    fill(0, width, height, r);
    // Chroma that also belongs to a pixel outside counts as outside.
    const __tag_rect half{(r.left + 1) / 2, (r.top + 1) / 2, r.right / 2, r.bottom / 2};
    // With two planes, U and V sit side by side and a chroma column takes two bytes.
    const int bytes = planes == 2 ? 2 : 1;
    for (int i = 1; i < planes; ++i) {
        fill(i, width / 2 * bytes, height / 2,
             {half.left * bytes, half.top, half.right * bytes, half.bottom});
    }
    return TOV_OK;
}

// The block at planes[0] must hold the whole even-sized frame, 3/2 bytes for each pixel, even if
// the crop is small: the frame is warped in full and then packed within the block. The rest of
// `destination` is overwritten.
int32_t KME_AlignAndCropImage(const __tag_PXFR_OFFSCREEN* source, __tag_PXFR_OFFSCREEN* destination,
                              const float* gridX, const float* gridY, int32_t k, const __tag_rect* crop,
                              int32_t align) {
    if (!source || !destination || !destination->planes[0] || !gridX || !gridY || k < 0 ||
        k > kMostCellBits) {
        return TOV_INVALID;
    }
    if (source->format != TOV_NV12 && source->format != TOV_NV21) return TOV_UNSUPPORTED;
    const int width = source->width & ~1, height = source->height & ~1;
    // At least two pixels each way, so rounding down to even sides can't leave an empty picture.
    if (crop && (crop->left < 0 || crop->top < 0 || crop->right > width || crop->bottom > height ||
                 crop->right - crop->left < 2 || crop->bottom - crop->top < 2)) {
        return TOV_INVALID;
    }
    __tag_PXFR_OFFSCREEN from = withPitches(*source, *layoutOf(source->format));
    from.width = width;
    from.height = height;
    uint8_t* const block = destination->planes[0];
    *destination = {
        source->format, width, height, {block, block + ptrdiff_t{width} * height}, {width, width}};
    WarpPair p;
    if (!p.open(from, *destination)) return TOV_INVALID;
    // The grid is laid out for the full width, not the even one. With cells of 64, a width of 65
    // has 3 nodes in a row but 64 only 2, and later rows would be read from the wrong place.
    warpBlocks(p, ShiftGrid(gridX, gridY, k, source->width), nullptr);
    if (!crop) return TOV_OK;
    const int cropWidth = (crop->right - crop->left) & ~1, cropHeight = (crop->bottom - crop->top) & ~1;
    if (cropWidth == width && cropHeight == height) return TOV_OK;

    // Powers of two up to 64 pass; anything else falls back to 4.
    const bool usable = align >= 1 && align <= 127 && (align & (align - 1)) == 0;
    const int pitch = std::min(roundUp(cropWidth, usable ? align : 4), width);  // the block has no more room
    // The old chroma address is saved before the description of the picture is replaced.
    uint8_t *const chroma = block + ptrdiff_t{pitch} * cropHeight, *const oldChroma = destination->planes[1];
    // Luma goes first, since the new chroma may land on old luma that has yet to be moved.
    packRows(block, pitch, block + ptrdiff_t{crop->top} * width + crop->left, width, cropWidth, cropHeight);
    // Starts at a whole pair: a crop at left 5 and top 3 reads from byte 4 of chroma row 1.
    packRows(chroma, pitch, oldChroma + ptrdiff_t{crop->top / 2} * width + (crop->left & ~1), width,
             cropWidth, cropHeight / 2);
    *destination = {source->format, cropWidth, cropHeight, {block, chroma}, {pitch, pitch}};
    return TOV_OK;
}
