// Method 1: compares windows of 15 x 15 gradients.
#include <algorithm>
#include <cstdlib>

#include "base/independent.h"
#include "base/order.h"
#include "engine/postproc/gradient.h"
#include "engine/postproc/spans.h"
#include "engine/postproc/speckle.h"
#include "engine/postproc/winner.h"
#include "engine/stereo/match_run.h"

namespace tov {
namespace {

// Two halves and the centre make 15, so the window has as many pixels on one side of its centre as
// on the other.
constexpr int kHalf = 7, kWindowSize = 2 * kHalf + 1;
constexpr int kTextureCentre = 31;      // a gradient of 0
constexpr int kTextureThreshold = 10;   // of the whole window
constexpr int kUniquenessPercent = 25;  // that the second best has to cost more than the best
constexpr int kLrMaxDiff = 1;           // between the views, in 1/16 pixel
// 1 with 14 bits after the point. The check between the views halves it to 8192, and a rejected
// pixel gets 0.
constexpr uint16_t kCertain = 16384;

/// What blocks compare: the gradients of both views.
struct GradientPair {
    ImageMat main{}, aux{};
    int first = 0;  ///< column of `aux` that the first column of `main` meets at the largest disparity

    // Filters both views whole before any band starts, because a band's windows reach seven rows
    // into its neighbours.
    Status prepare(const MatchRun& run) {
        const int minD = run.params.minD, numD = run.params.numD;
        const Candidates candidates(run.aux, run.in.placement, minD, numD);
        // Cost i of column x is found at column first + x + i of `aux` and stands for disparity
        // minD + numD - 1 - i. With left 80, minD 0 and numD 64, `first` is 17: column 0 meets 17
        // for disparity 63 and 80 for disparity 0.
        first = candidates.left - minD - (numD - 1);
        const int height = run.work.height;
        if (!matTryCreate(main, height, run.work.width, kU8) ||
            !matTryCreate(aux, height, candidates.rowSize(), kU8))
            return Status::noMemory;
        const Plane<const uint8_t>& real = candidates.image;
        sobelClipPrefilterMT(run.pool, run.main, main.plane(), run.region, kTextureCentre);
        sobelClipPrefilterMT(run.pool, real, aux.plane().window(candidates.offset(), 0, real.width, height),
                             {real.width, height}, kTextureCentre);
        // The filter wrote only the real picture's part of these wider rows, so the rest has to
        // wait until now.
        for (int y = 0; y < height; ++y) candidates.continueRow(aux.row(y), !run.region.rowSpans);
        return Status::ok;
    }
};

/// Costs and texture of the window's rows, summed for each column, and of the whole window. Costs are found
/// when a row enters and once more when it leaves: on a pool, keeping 15 rows of them for each band would
/// take as long and twice the memory.
class Window {
  public:
    // Room for the sums of each column, those of the window and one texture per column. For 640
    // columns and 64 disparities that is 40960 + 64 + 640, and one to spare.
    static int64_t size(int width, int dispCount) { return int64_t{width + 1} * (dispCount + 1); }

    // `memory` has to be zeroed, since rows are added onto what it holds. The pair is kept by
    // reference and must outlive the window.
    Window(const GradientPair& pair, const Region& region, int dispCount, uint16_t* memory)
        : pair_(pair),
          region_(region),
          count_(dispCount),
          colSad_(memory),
          winSad_(memory + int64_t{region.width} * count_),
          colTexture_(winSad_ + count_) {}

    /// Rows outside the image are empty.
    void addRow(int y) { changeRow<1>(y); }
    // Takes off just what addRow put on, as the same gradients over the same span give the same
    // costs. A row that never came in must not leave.
    void removeRow(int y) { changeRow<-1>(y); }

    /// Puts the window onto a column, and from there on to the next ones.
    void moveTo(int x) {
        // The column sums have changed since the last row, so the window starts afresh. Columns
        // beyond the image are left out: at column 0 it has 8 of its 15.
        std::fill_n(winSad_, count_, uint16_t{0});
        textureSum_ = 0;
        for (int i = std::max(x - kHalf, 0); i <= std::min(x + kHalf, region_.width - 1); ++i)
            changeColumn<1>(i);
    }
    // `x` must be one more than the column before. For 20, column 27 comes in and column 12 drops
    // out.
    void moveOn(int x) {
        if (x + kHalf < region_.width) changeColumn<1>(x + kHalf);
        if (x - kHalf - 1 >= 0) changeColumn<-1>(x - kHalf - 1);
    }

    const uint16_t* sums() const { return winSad_; }
    int texture() const { return textureSum_; }

  private:
    template <int Sign>
    void changeRow(int y) {
        if (y < 0 || y >= region_.height) return;
        const uint8_t* const main = pair_.main.row(y);
        const Range span = region_.span(y);
        for (int x = span.begin; x < span.end; ++x) {
            const uint8_t own = main[x];
            const uint8_t* const other = pair_.aux.row(y) + pair_.first + x;
            uint16_t* const column = colSad_ + int64_t{x} * count_;
            TOV_INDEPENDENT
            for (int i = 0; i < count_; ++i) {
                // The absolute difference, found in 8 bits without going below 0.
                const uint8_t cost = higher(own, other[i]) - lower(own, other[i]);
                column[i] = static_cast<uint16_t>(column[i] + Sign * cost);
            }
            colTexture_[x] = static_cast<uint16_t>(colTexture_[x] + Sign * std::abs(own - kTextureCentre));
        }
    }
    template <int Sign>
    void changeColumn(int x) {
        const uint16_t* const column = colSad_ + int64_t{x} * count_;
        // Sixteen bits suffice: moveOn adds a column before it takes one off, so at most 16
        // columns of 15 rows count at once, and 16 * 15 * 255 is 61200.
        for (int i = 0; i < count_; ++i) winSad_[i] = static_cast<uint16_t>(winSad_[i] + Sign * column[i]);
        textureSum_ += Sign * colTexture_[x];
    }

    const GradientPair& pair_;
    Region region_;
    int count_;
    uint16_t *colSad_, *winSad_, *colTexture_;
    int textureSum_ = 0;
};

/// Halves the certainty of pixels whose partner in the right view belongs to a better match.
void blockMatchLeftRightCheck(int16_t* disparityFiltered, uint16_t* matchConfidence, const uint16_t* minSad,
                              Range span, int width, int minD, uint16_t* lrCost, int16_t* lrDisp) {
    // The codes of rejected pixels lie below the smallest disparity; both loops rely on that to
    // pass them over.
    const int lowest = minD * 16, none = invalidCode(minD, Invalid::noMatch);
    std::fill_n(lrCost, width, uint16_t{0xFFFF});
    std::fill_n(lrDisp, width, static_cast<int16_t>(none));
    for (int x = span.begin; x < span.end; ++x) {
        const int d = disparityFiltered[x];
        // Columns are counted as if minD were 0, and the disparity is rounded to whole pixels: at
        // x = 100, 40 sixteenths above the lowest lead to column 97, 39 to column 98.
        const int at = x - ((d - lowest + 8) >> 4);
        // Of several pixels that claim one column the cheapest keeps it, on a tie the leftmost.
        if (d < lowest || at < 0 || at >= width || lrCost[at] <= minSad[x]) continue;
        lrCost[at] = minSad[x];
        lrDisp[at] = static_cast<int16_t>(d);
    }
    for (int x = span.begin; x < span.end; ++x) {
        const int d = disparityFiltered[x];
        if (d < lowest) continue;
        const auto contradicts = [&](int at) {
            // A partner outside the row, or one that no pixel claimed, is no contradiction.
            return at >= 0 && at < width && lrDisp[at] > none && std::abs(lrDisp[at] - d) > kLrMaxDiff;
        };
        // A disparity between two whole ones has two possible partners, and both must disagree. A
        // pixel that holds its column finds its own disparity in one of them and so keeps its
        // certainty.
        if (contradicts(x - ((d - lowest) >> 4)) && contradicts(x - ((d - lowest + 15) >> 4)))
            matchConfidence[x] >>= 1;
    }
}

struct RowOutput {
    int16_t *disparityRaw, *disparityFiltered;
    uint16_t* matchConfidence;
    uint8_t* textureMean;
    uint16_t* minSad;

    // The raw disparity and the texture stay as they are.
    void reject(int x, int16_t code) const {
        disparityFiltered[x] = code;
        matchConfidence[x] = 0;
    }
};

// The window's columns must already hold the 15 rows around this one. `minSad` is written only
// inside the span, so nothing may read it elsewhere.
void blockMatchRow(const MatchRun& run, Window& window, Range span, const RowOutput& out) {
    const int minD = run.params.minD, numD = run.params.numD;
    const int16_t outside = invalidCode(minD, Invalid::outsideRegion);
    const int16_t none = invalidCode(minD, Invalid::noMatch);
    for (int x = 0; x < run.work.width; ++x) {
        if (!span.contains(x)) {
            out.disparityRaw[x] = outside;
            out.textureMean[x] = 0;
            out.reject(x, outside);
            continue;
        }
        if (x == span.begin)
            window.moveTo(x);
        else
            window.moveOn(x);
        const Winner<uint16_t> winner = pickWinner(window.sums(), numD);
        // The costs run from the largest disparity down: with minD 0 and numD 64, index 60 is
        // disparity 3, stored as 48.
        const int whole = (minD + numD - 1 - winner.index) * 16;
        const int offset = winnerOffset(window.sums(), numD, winner.index);
        out.disparityRaw[x] = out.disparityFiltered[x] = static_cast<int16_t>(addSubpixel(whole, offset));
        out.matchConfidence[x] = kCertain;
        out.minSad[x] = winner.best;
        // Rounded to the nearest: a sum of 1000 over 225 pixels gives 4. Since no pixel adds more
        // than 224, the mean fits a byte.
        out.textureMean[x] = static_cast<uint8_t>((window.texture() + kWindowSize * kWindowSize / 2) /
                                                  (kWindowSize * kWindowSize));
        // For a best cost of 200 the second has to be above 250; at 250 the pixel is rejected.
        const bool ambiguous = winner.runnerUp <= winner.best + winner.best * kUniquenessPercent / 100;
        if (ambiguous || window.texture() < kTextureThreshold) out.reject(x, none);
    }
}

}  // namespace

Status blockMatchDisparityMT(MatchRun& run) {
    const int width = run.work.width, height = run.work.height, numD = run.params.numD;
    GradientPair gradients;
    TOV_TRY(gradients.prepare(run));
    TOV_TRY(run.makeWinners());

    const WorkBands cut = splitRowsByWork(run.region);
    // Each band has its own part, so that bands share no sums: the window's memory, then three
    // rows for the check between the views.
    const int64_t windowSize = Window::size(width, numD), size = windowSize + 3 * int64_t{width};
    const Buf<uint16_t> memory = Buf<uint16_t>::zeroed(cut.count * size);
    if (!memory) return Status::noMemory;
    forBands(run.pool, height, cut, [&](int first, int end, int band) {
        uint16_t* const part = memory.data() + band * size;
        Window window(gradients, run.region, numD, part);
        uint16_t *const minSad = part + windowSize, *const lrCost = minSad + width;
        auto* const lrDisp = reinterpret_cast<int16_t*>(lrCost + width);
        // Only 14 rows, as the loop adds the last one itself. For a band from row 100 these are 93
        // to 106; then 107 comes in, and 93 leaves once row 100 is done.
        for (int y = first - kHalf; y < first + kHalf; ++y) window.addRow(y);
        for (int y = first; y < end; ++y) {
            window.addRow(y + kHalf);
            const Range span = run.region.span(y);
            const RowOutput out{run.disparityRaw.row<int16_t>(y), run.disparityChecked.row<int16_t>(y),
                                run.uniquenessQ14.row<uint16_t>(y), run.texture.row(y), minSad};
            blockMatchRow(run, window, span, out);
            // Needs the finished row, since a pixel further right may claim the same partner at a
            // lower cost.
            blockMatchLeftRightCheck(out.disparityFiltered, out.matchConfidence, minSad, span, width,
                                     run.params.minD, lrCost, lrDisp);
            window.removeRow(y - kHalf);
        }
    });
    // Waits for all bands, as a patch of equal disparities may cross their edges.
    return speckleFilterMT(run.pool, run.disparityChecked.plane<int16_t>(), run.region, {run.params.minD});
}

}  // namespace tov
