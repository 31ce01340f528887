// Where merged rows wait. The run's merged rows may lie over the frames that are still being read, so
// each of two bands keeps its last 128 rows in rings of its own; what the lower one would write where the
// upper one still reads goes into the seam rows. Without rows split by parity everything that is kept is
// written at once.
#pragma once

#include <algorithm>

#include "hdr/merge/rows.h"
#include "hdr/shot/context.h"

namespace tov {

inline constexpr int kRingRows = 128;

template <class L>
class MergedStore {
  public:
    MergedStore(const ShotMerged& merged, const KmeBandRange& band)
        : merged_(merged),
          band_(merged.bands[static_cast<size_t>(band.bandIndex)]),
          first_(band.rowOffset),
          rows_(band.rowEnd - band.rowBegin),
          lower_(band.bandIndex > 0) {}

    bool isReady() const {
        if (!merged_.mergedEvenRows) return false;
        if (L::kChromaShift && !fits(band_.spareChroma, 1, 1)) return false;
        if (!merged_.mergedOddRows) return true;
        for (size_t p = 0; p < L::kPlanes; ++p)
            if (!fits(band_.rings[p], p, kRingRows) || (lower_ && !fits(merged_.seamRows[p], p, kRingRows)))
                return false;
        return true;
    }

    /// Room for a row, counted from the rectangle's top. Rows are opened one after the other.
    SampleRow<uint16_t> open(int row) {
        const bool waits = merged_.mergedOddRows;
        if (waits && row >= first_ + kRingRows) leave(row - kRingRows);
        return rowIn([&](size_t p) {
            return !hasOwn(p, row) ? band_.spareChroma.data() : waits ? ringRow(p, row) : finalRow(p, row);
        });
    }

    /// After the bands: their last rows, and those of the seam.
    void finish() const {
        if (!merged_.mergedOddRows) return;
        for (int row = std::max(first_, first_ + rows_ - kRingRows); row < first_ + rows_; ++row)
            copyRow(row, [&](size_t p) { return ringRow(p, row); });
        if (!lower_) return;
        for (int row = first_; row < first_ + seamRows(); ++row)
            copyRow(row, [&](size_t p) { return seamRow(p, row); });
    }

  private:
    /// Rows of the lower band that have left its rings, but had to wait.
    int seamRows() const { return std::clamp(rows_ - kRingRows, 0, kRingRows); }

    void leave(int row) {
        if (lower_ && row < first_ + kRingRows) {
            for (size_t p = 0; p < L::kPlanes; ++p)
                if (hasOwn(p, row)) std::copy_n(ringRow(p, row), pitch(p), seamRow(p, row));
        } else {
            copyRow(row, [&](size_t p) { return ringRow(p, row); });
        }
    }
    template <class Place>
    void copyRow(int row, const Place& place) const {
        for (size_t p = 0; p < L::kPlanes; ++p)
            if (hasOwn(p, row)) std::copy_n(place(p), pitch(p), finalRow(p, row));
    }

    /// Of two rows that share chroma, the second one's is kept. An odd last row has none.
    static bool hasOwn(size_t plane, int row) { return plane == 0 || !L::kChromaShift || row % 2 == 1; }
    static int shared(size_t plane, int row) { return plane == 0 ? row : row >> L::kChromaShift; }

    int64_t pitch(size_t plane) const {
        const int64_t columns = merged_.mergedLumaPitch;
        return plane == 0 ? columns * L::kLuma : columns / 2 * L::kPair;
    }
    bool fits(const Buf<uint16_t>& rows, size_t plane, int count) const {
        return rows && rows.size() >= count * pitch(plane);
    }

    uint16_t* ringRow(size_t p, int row) const {
        return band_.rings[p].data() + shared(p, row & (kRingRows - 1)) * pitch(p);
    }
    uint16_t* seamRow(size_t p, int row) const {
        return merged_.seamRows[p].data() + shared(p, row - first_) * pitch(p);
    }
    uint16_t* finalRow(size_t p, int row) const {
        const int r = shared(p, row);
        uint16_t* const even = p == 0 ? merged_.mergedEvenRows : merged_.mergedEvenChroma[p - 1];
        if (!merged_.mergedOddRows) return even + r * pitch(p);
        uint16_t* const odd = p == 0 ? merged_.mergedOddRows : merged_.mergedOddChroma[p - 1];
        return (r % 2 ? odd : even) + r / 2 * pitch(p);
    }

    template <class Place>
    static SampleRow<uint16_t> rowIn(const Place& place) {
        uint16_t* const luma = place(0);
        if constexpr (L::kPlanes == 1) return {luma, {luma + 1, luma + 3}};
        uint16_t* const first = place(1);
        if constexpr (L::kPlanes == 2) return {luma, {first, first + 1}};
        return {luma, {first, place(2)}};
    }

    const ShotMerged& merged_;
    const HdrBandBuffers& band_;
    int first_, rows_;
    bool lower_;
};

/// What both bands of a merge in light hold back. They meet `split` rows below the rectangle's top.
template <class L>
void finishBands(const ShotMerged& merged, const HdrRect& rect, int split) {
    const int middle = rect.top + split;
    MergedStore<L>(merged, {0, rect.top, middle, 0}).finish();
    MergedStore<L>(merged, {1, middle, rect.top + rect.height, split}).finish();
}

}  // namespace tov
