/*
 * Shrinks a frame to an eighth of its sides by averaging a few samples out of each 8 x 8 block.
 * reduceFrame picks one of two sampling rules from the layout and hands out the output rows, which
 * don't depend on one another, to the pool. For Y, U and V in turn, the row pointers of a block
 * are found, the spacing of the samples selects a compiled variant, and that one adds the rows in
 * chunks before it picks columns. The exported function passes its images on to KME_ScaleCropImage
 * with the same factor.
 */
#include "hdr/images/reduce.h"

#include <algorithm>

#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

/// Which rows and columns of a block count, and what becomes of their sum.
struct Sixteen {
    static constexpr int count = 4, gap = 2;
    static uint32_t mean(uint32_t sum) { return (sum + 8) >> 4; }
};
struct Nine {
    static constexpr int count = 3, gap = 3;
    // Nine samples sum to 2295 at most, and 2295 * kNinth still fits 32 bits.
    static uint32_t mean(uint32_t sum) { return sum * kNinth >> 20; }
};

template <int count>
void addRows(const uint8_t* const (&rows)[count], int first, int length, uint16_t* __restrict sums) {
    // With three rows, d repeats the third, so that rows[3] is never named; the sum below leaves
    // it out.
    const uint8_t *const a = rows[0] + first, *const b = rows[1] + first, *const c = rows[2] + first,
                         *const d = rows[count - 1] + first;
    for (int i = 0; i < length; ++i)
        sums[i] = static_cast<uint16_t>(a[i] + b[i] + c[i] + (count == 4 ? d[i] : 0));
}

/// Adding whole rows first, though not every column counts, leaves few numbers to be picked one by one. The
/// steps are known when this is compiled, or that would take four times as long.
template <class Rule, int step, int shiftX>
void reduceRow(const uint8_t* const (&rows)[Rule::count], uint8_t* out, int width) {
    // block is the distance in bytes between output pixels. Half-width chroma in byte pairs has (8
    // >> 1) * 2 = 8, and Sixteen then takes bytes 0, 2, 4 and 6.
    constexpr int kChunk = 64, block = (kReduction >> shiftX) * step;
    constexpr auto column = [](int i) { return (Rule::gap * i >> shiftX) * step; };
    uint16_t sums[kChunk * block];
    for (int first = 0; first < width; first += kChunk) {
        const int count = std::min(width - first, kChunk);
        // Ends at the last sample that counts, not at the end of its block: 64 plain luma pixels
        // under Sixteen read 63 * 8 + 6 + 1 = 511 bytes.
        addRows(rows, first * block, (count - 1) * block + column(Rule::count - 1) + 1, sums);
        for (int x = 0; x < count; ++x) {
            uint32_t sum = 0;
            for (int i = 0; i < Rule::count; ++i) sum += sums[x * block + column(i)];
            out[first + x] = static_cast<uint8_t>(Rule::mean(sum));
        }
    }
}

template <class Rule>
void reduceSamples(const Plane<uint8_t>& plane, const Samples& s, __tag_point first, uint8_t* out,
                   int width) {
    const uint8_t* rows[Rule::count];
    for (int i = 0; i < Rule::count; ++i)
        rows[i] = plane.row(s.row(first.y + Rule::gap * i)) + s.column(first.x);
    // One number for step and shift: 5 is step 2 with halved columns, 9 is step 4 with halved
    // columns. Other spacings leave the output unwritten.
    switch (s.step * 2 + s.shiftX) {
        case 2:
            return reduceRow<Rule, 1, 0>(rows, out, width);
        case 3:
            return reduceRow<Rule, 1, 1>(rows, out, width);
        case 4:
            return reduceRow<Rule, 2, 0>(rows, out, width);
        case 5:
            return reduceRow<Rule, 2, 1>(rows, out, width);
        case 9:
            return reduceRow<Rule, 4, 1>(rows, out, width);
        default:
            return;
    }
}

}  // namespace

Status reduceFrame(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame,
                   const __tag_PXFR_OFFSCREEN& reduced, __tag_point first) {
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(frame, planes));
    const Layout& layout = *layoutOf(frame.format);
    if (!layout.u || layout.bytes != 1 || layout.u.shiftX > 1 || layout.y.step > 2)
        return Status::unsupported;
    // Blocks that would reach beyond the frame are dropped, so with first.x = 4 a frame 100 wide
    // gives 12 pixels.
    const int width = std::min(reduced.width, (frame.width - first.x) / kReduction),
              height = std::min(reduced.height, (frame.height - first.y) / kReduction);
    const bool even = layout.planes == 1 || (layout.planes == 2 && layout.u.shiftY == 1);
    forEachRow(pool, height, [&](int y) {
        const __tag_point at = {first.x, first.y + kReduction * y};
        int p = 0;
        for (const Samples* s : {&layout.y, &layout.u, &layout.v}) {
            uint8_t* const out = reduced.planes[p] + int64_t{y} * reduced.pitches[p];
            (even ? reduceSamples<Sixteen> : reduceSamples<Nine>)(planes[s->plane], *s, at, out, width);
            ++p;
        }
    });
    return Status::ok;
}

}  // namespace tov

int32_t KME_ThreadDownSamlple(const KmeDownSample* images) {
    if (!images || !images->source || !images->destination) return TOV_INVALID;
    return KME_ScaleCropImage(images->source, images->destination, nullptr, tov::kReduction, nullptr);
}
