// Short runs of 255: strands of hair, rims of ears, collars.
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_regions.h"

namespace {

using namespace tov::skin;

/// Clears each run of 255 in a line of `count` pixels that has a first pixel after it and for which
/// drop(start, length) holds. Whether runs at the end count as well, `last` says.
template <class Drop>
void eraseRuns(uint8_t* line, int64_t step, int count, bool last, Drop drop) {
    // The loop goes one step past the end, so that a run reaching the last pixel is closed too;
    // `set` tests x first and so doesn't read there. In 0 255 255 0 the run starts at 1, and at x
    // = 3 drop(1, 2) is asked.
    for (int x = 0, start = -1; x <= count; ++x) {
        const bool set = x < count && line[x * step] == 255;
        if (set && start < 0) start = x;
        if (set || start < 0) continue;
        if ((x < count || last) && drop(start, x - start))
            for (int i = start; i < x; ++i) line[i * step] = 0;
        start = -1;
    }
}

}  // namespace

// Goes along the rows and then along the columns, so the second pass judges only what the first
// has left. `band` holds x0, y0 and x1: runs that touch these columns are spared, in the row pass
// only from row y0 down. Single pixels go even there.
int32_t kfvideomskd_Line_Erase(const MskdMyImg* mask, const int32_t* band, int32_t minLength) {
    if (!mask || !band) return MSKD_INVALID;
    const auto m = bytesOf(*mask);
    const int x0 = band[0], y0 = band[1], x1 = band[2];
    for (int y = 0; y < m.height; ++y)
        eraseRuns(m.row(y), 1, m.width, false, [=](int start, int length) {
            // start + length is the first column after the run, so a run that ends directly left
            // of x0 is kept as well: with x0 = 5, one from 3 of length 2.
            const bool kept = start <= x1 && y >= y0 && start + length >= x0;
            return length == 1 || (length < minLength && !kept);
        });
    for (int x = 0; x < m.width; ++x)
        eraseRuns(m.data + x, m.pitch, m.height, false, [=](int, int length) {
            return length == 1 || (length < minLength && !(x0 <= x && x <= x1));
        });
    return 0;
}

// Here a run of exactly maxLength goes too, while Line_Erase keeps one of exactly minLength.
int32_t kfvideomskd_Line_Erase2(const MskdMyImg* mask, int32_t maxLength) {
    if (!mask) return MSKD_NULL;
    const auto m = bytesOf(*mask);
    const auto drop = [=](int, int length) { return length <= maxLength; };
    for (int y = 0; y < m.height; ++y) eraseRuns(m.row(y), 1, m.width, false, drop);
    for (int x = 0; x < m.width; ++x) eraseRuns(m.data + x, m.pitch, m.height, false, drop);
    return 0;
}

int32_t kfvideomskd_Line_Erase_X(const MskdMyImg* mask, const __tag_rect* face, int32_t minLength) {
    if (!mask || !face) return MSKD_NULL;
    const auto m = bytesOf(*mask);
    for (int y = 0; y < m.height; ++y)
        eraseRuns(m.row(y), 1, m.width, true, [=](int, int length) { return length < minLength; });
    return 0;
}

int32_t kfvideomskd_LineFilterByFeaturePts(const MskdMyImg* source, const __tag_rect* face, int32_t mode,
                                           const __tag_point* points, const MskdMyImg* destination) {
    if (!source || !face || !destination || source->size != destination->size) return MSKD_INVALID;
    if ((mode == 1 || mode == 2) && !points) return MSKD_INVALID;
    // Line_Erase works in place, so the destination has to hold the source's pixels first.
    if (source->data != destination->data) copyPixels(*source, *destination);
    const auto erase = [&](int32_t x0, int32_t y0, int32_t x1, int32_t minLength) {
        const int32_t band[] = {x0, std::max(y0, 0), x1};
        return kfvideomskd_Line_Erase(destination, band, minLength);
    };
    // The band begins a fifth of the rectangle's height above it: for top 100 and bottom 200 at
    // row 80.
    if (mode == 0) return erase(face->left, face->top - (face->bottom - face->top) / 5, face->right, 4);
    // The row is that of point 14 mirrored at point 2: for y = 130 and 100 it is 70. Mode 2 does
    // the same with points 9 and 21.
    if (mode == 1) return erase(points[12].x, 2 * points[2].y - points[14].y, points[13].x, 5);
    if (mode == 2) return erase(points[1].x, 2 * points[21].y - points[9].y, points[17].x, 5);
    return 0;
}
