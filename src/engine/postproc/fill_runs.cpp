/*
 * Fills hidden pixels in disparity rows with the background beside them, where the width of the
 * gap fits the disparity step. A row is handled in place from left to right: first the run before
 * its first disparity, then each gap between two stretches of disparities. Marks are written
 * together with the values. The filler itself doesn't change, so all bands share one.
 */
#include "engine/postproc/fill_runs.h"

#include <cmath>

#include "engine/postproc/spans.h"

namespace tov {
namespace {

class RunFiller {
  public:
    RunFiller(int minDisp, uint16_t markValue, float factor, bool wholeWidths)
        : lowest_(16 * minDisp),
          hidden_(invalidCode(minDisp, Invalid::hidden)),
          markValue_(markValue),
          factor_(factor),
          wholeWidths_(wholeWidths) {}

    void fillRow(int16_t* row, uint16_t* mark, Range span) const {
        if (span.empty()) return;
        int x = nextValid(row, span.begin, span.end);
        if (x == span.end) return;
        // The length counts all pixels without a disparity, whatever their code, though only
        // hidden ones are filled. With a first disparity of 160, which is 10 pixels, and factor 1,
        // lengths 9 to 11 pass.
        const int length = x - span.begin;
        const auto expected = static_cast<float>(row[x] >> 4) * factor_;
        if (std::abs(expected - static_cast<float>(length)) < 2.0f) {
            fill(row, mark, {span.begin, x}, row[x], kLeadingMark);
        }
        for (;;) {
            while (x + 1 < span.end && valid(row[x + 1])) ++x;
            const int next = nextValid(row, x + 1, span.end);
            if (next == span.end) return;
            fillGap(row, mark, x, next);
            // Going on from the right end keeps values just filled in from being taken for
            // measured ones.
            x = next;
        }
    }

  private:
    static constexpr uint16_t kLeadingMark = 2048;

    bool valid(int value) const { return value > lowest_; }
    int nextValid(const int16_t* row, int x, int end) const {
        while (x < end && !valid(row[x])) ++x;
        return x;
    }

    void fill(int16_t* row, uint16_t* mark, Range run, int16_t value, uint16_t markValue) const {
        for (int x = run.begin; x < run.end; ++x) {
            if (row[x] != hidden_) continue;
            row[x] = value;
            mark[x] = markValue;
        }
    }

    /// Fills the hidden runs between the disparities at `left` and `right`, if they lie before a nearer
    /// object.
    void fillGap(int16_t* row, uint16_t* mark, int left, int right) const {
        // Only a rise of 3 or more whole pixels counts: the right side must be nearer, so that the
        // left one is background.
        const int step = (row[right] >> 4) - (row[left] >> 4);
        if (step < 3) return;
        auto expected = static_cast<float>(step);
        for (int x = left + 1; x < right;) {
            if (row[x] != hidden_) {
                ++x;
                continue;
            }
            const int begin = x;
            while (x < right && row[x] == hidden_) ++x;
            expected *= factor_;
            // With a step of 10 and factor 1.25, the first hidden run is expected to have 12.5
            // pixels and passes with 10 to 15. Cut to 12, it passes with 10 to 14.
            if (wholeWidths_) expected = std::trunc(expected);
            if (std::abs(expected - static_cast<float>(x - begin)) < 3.0f) {
                fill(row, mark, {begin, x}, row[left], markValue_);
            }
        }
    }

    int lowest_;
    int16_t hidden_;
    uint16_t markValue_;
    float factor_;
    bool wholeWidths_;
};

}  // namespace

void fillInvalidRunsMT(QcvParallelPool* pool, DisparityMap16 disparity, Plane<uint16_t> mark,
                       const Region& region, int minDisp, uint16_t markValue, float factor) {
    // The full rectangle counts in whole pixels.
    const RunFiller filler(minDisp, markValue, factor, !region.rowSpans);
    forBands(pool, region.height, splitRowsByWork(region), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) filler.fillRow(disparity.row(y), mark.row(y), region.span(y));
    });
}

}  // namespace tov
