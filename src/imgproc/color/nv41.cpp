#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "imgproc/color/layouts.h"
#include "tovalin/toolkit/color.h"

namespace {

using tov::Image;

int32_t check(const Image* src, uint32_t from, const Image* dst, uint32_t to) {
    if (!src || !dst) return -1;
    const bool good = src->format == from && dst->format == to && src->width >= 4 && src->height >= 4 &&
                      src->width % 4 == 0 && src->height % 4 == 0 && dst->width == src->width &&
                      dst->height == src->height && src->planes[0] && src->planes[1] && dst->planes[0] &&
                      dst->planes[1];
    return good ? 0 : -2;
}

/// Both have room for the chroma of NV21, whatever they hold, so pitches of 0 stand for the same.
Image pitched(const Image* image) { return withPitches(*image, *tov::layoutOf(TOV_NV21)); }

void copyLuma(const Image& src, const Image& dst) {
    if (src.planes[0] == dst.planes[0]) return;
    for (int y = 0; y < src.height; ++y)
        std::memcpy(tov::rowOf(dst, 0, y), tov::rowOf(src, 0, y), static_cast<size_t>(src.width));
}

/// Means of 2 x 2 pairs. Rows are written after they were read, so both images may be one.
void shrinkChroma(const Image& src, const Image& dst) {
    for (int i = 0; i < src.height / 4; ++i) {
        const uint8_t *const a = tov::rowOf(src, 1, 2 * i), *const b = tov::rowOf(src, 1, 2 * i + 1);
        uint8_t* const out = tov::rowOf(dst, 1, i);
        for (int j = 0; j < src.width / 4; ++j)
            for (int c = 0; c < 2; ++c)
                out[2 * j + c] = static_cast<uint8_t>(
                    (a[4 * j + c] + a[4 * j + 2 + c] + b[4 * j + c] + b[4 * j + 2 + c] + 2) >> 2);
    }
}

/// Doubles a row of pairs each way. `beside` leads to the neighbour that the new pairs lie towards: 1 or -1.
/// Pairs of `near` itself come out in the column and in the row on that side's far end.
struct Enlarged {
    const uint8_t *near, *other;  // the row itself and the one that the new row lies towards
    int pairs, beside;

    int at(const uint8_t* row, int j, int c) const { return row[2 * std::clamp(j, 0, pairs - 1) + c]; }
    void kept(uint8_t* out) const {
        write(
            out, [&](int j, int c) { return at(near, j, c); },
            [&](int j, int c) { return (at(near, j, c) + at(near, j + beside, c) + 1) >> 1; });
    }
    void between(uint8_t* out) const {
        write(
            out, [&](int j, int c) { return (at(near, j, c) + at(other, j, c) + 1) >> 1; },
            [&](int j, int c) {
                return (at(near, j, c) + at(near, j + beside, c) + at(other, j, c) +
                        at(other, j + beside, c) + 2) >>
                       2;
            });
    }

  private:
    template <class Own, class Mixed>
    void write(uint8_t* out, Own own, Mixed mixed) const {
        const int ownColumn = beside > 0 ? 0 : 1;
        for (int j = 0; j < pairs; ++j)
            for (int c = 0; c < 2; ++c) {
                out[2 * (2 * j + ownColumn) + c] = static_cast<uint8_t>(own(j, c));
                out[2 * (2 * j + 1 - ownColumn) + c] = static_cast<uint8_t>(mixed(j, c));
            }
    }
};

}  // namespace

int32_t qcvColorNV21toNV41(const Image* source, const Image* destination) {
    if (const int32_t status = check(source, TOV_NV21, destination, TOV_NV41)) return status;
    const Image src = pitched(source), dst = pitched(destination);
    copyLuma(src, dst);
    shrinkChroma(src, dst);
    return 0;
}

int32_t qcvColorNV21toNV41_2(const Image* source, const Image* destination) {
    if (const int32_t status = qcvColorNV21toNV41(source, destination)) return status;
    const Image dst = pitched(destination);
    const int used = dst.width / 2, rows = dst.height / 4;
    for (int y = 0; y < dst.height / 2; ++y) {
        uint8_t* const row = tov::rowOf(dst, 1, y);
        std::fill(row + (y < rows ? used : 0), row + dst.pitches[1], uint8_t{0});
    }
    return 0;
}

int32_t qcvColorNV41toNV21(const Image* source, const Image* destination) {
    if (const int32_t status = check(source, TOV_NV41, destination, TOV_NV21)) return status;
    const Image src = pitched(source), dst = pitched(destination);
    copyLuma(src, dst);
    for (int i = 0; i < src.height / 4; ++i) {
        const uint8_t* const here = tov::rowOf(src, 1, i);
        const uint8_t* const above = tov::rowOf(src, 1, std::max(i - 1, 0));
        const int pairs = src.width / 4;
        Enlarged{above, here, pairs, -1}.kept(tov::rowOf(dst, 1, 2 * i));
        Enlarged{above, here, pairs, -1}.between(tov::rowOf(dst, 1, 2 * i + 1));
    }
    return 0;
}

int32_t qcvColorNV41toNV21_2(const Image* source, const Image* destination) {
    if (const int32_t status = check(source, TOV_NV41, destination, TOV_NV21)) return status;
    const Image src = pitched(source), dst = pitched(destination);
    copyLuma(src, dst);
    // From the bottom up, and through rows of our own, so that both images may be one.
    const int pairs = src.width / 4, bytes = src.width;
    const auto rows = tov::Buf<uint8_t>::alloc(int64_t{2} * bytes);
    if (!rows) return 4;
    for (int i = src.height / 4 - 1; i >= 0; --i) {
        const uint8_t* const here = tov::rowOf(src, 1, i);
        const Enlarged enlarged{here, tov::rowOf(src, 1, std::max(i - 1, 0)), pairs, 1};
        enlarged.between(rows.data());
        enlarged.kept(rows.data() + bytes);
        std::copy_n(rows.data(), bytes, tov::rowOf(dst, 1, 2 * i));
        std::copy_n(rows.data() + bytes, bytes, tov::rowOf(dst, 1, 2 * i + 1));
    }
    return 0;
}
