// The sliding-window mean filters.
#include <algorithm>

#include "base/buf.h"
#include "imgproc/filter/window_sums.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

// Filters the rows from first up to, but not including, end. The window sums are built afresh for
// each band, so bands don't depend on each other. Leaving rows are read from src again after dst
// rows have been written, so the two must not overlap.
void qcvBoxFilterBand(Plane<const uint8_t> src, Plane<uint8_t> dst, int first, int end, int radius,
                      uint32_t* sums) {
    const auto row = [&](int y) { return src.row(std::clamp(y, 0, src.height - 1)); };
    std::fill_n(sums, windowSumsSize(src.width, radius), 0u);
    // Rows outside the image repeat the nearest one: with radius 1 and first = 0, row 0 enters
    // twice and row 1 once.
    for (int y = first - radius; y <= first + radius; ++y) enterWindow(row(y), src.width, radius, sums);
    for (int y = first;; ++y) {
        writeMeans<22, true>(sums, src.width, radius, dst.row(y));
        if (y + 1 >= end) return;
        moveWindow(row(y + radius + 1), row(y - radius), src.width, radius, sums);
    }
}

/// A filter that may write over its source: the rows that the window still has to lose are kept aside. Works
/// on every Stride-th byte. `scratch` holds (4 + 2 k) width bytes.
template <int Stride>
class InPlaceMean {
  public:
    // Divides scratch into the column sums, one row for gathered samples and radius + 1 kept rows.
    // The sums come first, so scratch must be aligned for uint32_t.
    InPlaceMean(Plane<const uint8_t> src, Plane<uint8_t> dst, int k, void* scratch)
        : src_(src),
          dst_(dst),
          radius_(k / 2),
          sums_(static_cast<uint32_t*>(scratch)),
          entering_(reinterpret_cast<uint8_t*>(sums_ + windowSumsSize(src.width, radius_))),
          kept_(entering_ + src.width) {}

    void run() {
        const int last = src_.height - 1;
        std::fill_n(sums_, windowSumsSize(src_.width, radius_), 0u);
        for (int y = -radius_; y <= radius_; ++y) {
            enterWindow(samples(std::clamp(y, 0, last), entering_), src_.width, radius_, sums_);
        }
        for (int y = 0; y <= last; ++y) {
            // Must come before writeMeans, which may overwrite this very row when source and
            // destination are one.
            std::copy_n(samples(y, entering_), src_.width, kept(y));
            writeMeans<23, false, Stride>(sums_, src_.width, radius_, dst_.row(y));
            if (y == last) return;
            // The entering row lies below y, so it hasn't been overwritten yet. The leaving row
            // may have been, so it comes from the kept ones. Row 0 entered radius + 1 times at the
            // start and leaves as often, for y = 0 to radius; its slot is reused only at y =
            // radius + 1.
            moveWindow(samples(std::min(y + radius_ + 1, last), entering_), kept(std::max(y - radius_, 0)),
                       src_.width, radius_, sums_);
        }
    }

  private:
    // With a stride of 1 this is the image row itself and `room` stays untouched. Otherwise the
    // result lives in `room` and lasts until the next call with the same buffer.
    const uint8_t* samples(int y, uint8_t* room) const {
        const uint8_t* const row = src_.row(y);
        if (Stride == 1) return row;
        for (int x = 0; x < src_.width; ++x) room[x] = row[Stride * x];
        return room;
    }
    // A ring: with radius 1, row 3 goes to slot 1 while row 2, the next to leave, is still in slot
    // 0.
    uint8_t* kept(int y) const { return kept_ + ptrdiff_t{y % (radius_ + 1)} * src_.width; }

    Plane<const uint8_t> src_;
    Plane<uint8_t> dst_;
    int radius_;
    uint32_t* sums_;
    uint8_t* entering_;
    uint8_t* kept_;  // the last radius + 1 source rows
};

/// Beyond 257 the truncated reciprocal would darken the image visibly.
constexpr bool windowFits(uint32_t k) { return k >= 3 && k <= 257 && k % 2 == 1; }

Plane<uint8_t> plane(uint8_t* data, uint32_t width, uint32_t height, uint32_t pitch) {
    return {data, static_cast<int>(width), static_cast<int>(height), static_cast<ptrdiff_t>(pitch)};
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvBoxFilterU8(QcvParallelPool* pool, const uint8_t* src, uint8_t* dst, int32_t width, int32_t height,
                       int32_t srcPitch, int32_t dstPitch, int32_t radius) {
    if (!src || !dst) return -1;
    if (width < 1 || height < 1 || radius < 0) return -2;
    // The largest odd number not above the width: a radius of 20 becomes 9 for widths 9 and 10. It
    // must precede the sizing of the sums, which depends on the radius.
    if (radius > width) radius = (width - 1) | 1;
    const BandRule rule = pool ? bandsForRadius(height, radius) : bands(1);
    const int64_t perBand = windowSumsSize(width, radius);
    // One allocation holds a separate stretch of sums for each band, so bands running at once
    // don't share any.
    const Buf<uint32_t> sums = Buf<uint32_t>::alloc(rule.count * perBand);
    if (!sums) return -5;
    forBands(pool, height, rule, [&](int first, int end, int band) {
        qcvBoxFilterBand({src, width, height, srcPitch}, {dst, width, height, dstPitch}, first, end, radius,
                         sums.data() + band * perBand);
    });
    return 0;
}

int32_t qcvFilterBoxu8(const uint8_t* src, uint8_t* dst, void* scratch, uint32_t k, uint32_t width,
                       uint32_t height, uint32_t pitch) {
    if (!src || !dst || !scratch) return -1;
    if (width < 4 || height < 4 || !windowFits(k)) return -2;
    // Keeps the window odd and no wider than the image: k = 15 becomes 7 for a width of 8. As k
    // only shrinks, scratch sized for the caller's k is enough.
    if (width < k) k = (width - 1) | 1;
    InPlaceMean<1>(plane(const_cast<uint8_t*>(src), width, height, pitch), plane(dst, width, height, pitch),
                   static_cast<int>(k), scratch)
        .run();
    return 0;
}

// Filters bytes 0, 2, 4 and so on of each row in place. `width` counts pixels, so a row spans 2 *
// width bytes.
int32_t qcvFilterBoxYUYVInplaceLuma(uint8_t* image, void* scratch, uint32_t k, uint32_t width,
                                    uint32_t height, uint32_t pitch) {
    if (!image || !scratch) return -1;
    if (width < 4 || height < 4 || width % 2 != 0 || !windowFits(k)) return -2;
    const Plane<uint8_t> luma = plane(image, width, height, pitch);
    // The width is even here, so width - 1 is odd and the window keeps a centre.
    InPlaceMean<2>(luma, luma, static_cast<int>(std::min(k, width - 1)), scratch).run();
    return 0;
}
