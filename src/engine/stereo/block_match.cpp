// Method 1: compares windows of 15 x 15 gradients.
#include <algorithm>
#include <cstdlib>

#include "engine/postproc/gradient.h"
#include "engine/postproc/spans.h"
#include "engine/postproc/speckle.h"
#include "engine/postproc/winner.h"
#include "engine/stereo/match_run.h"

namespace tov {
namespace {

constexpr int kHalf = 7, kWindow = 2 * kHalf + 1;
constexpr int kFlat = 31;          // a gradient of 0
constexpr int kLeastTexture = 10;  // of the whole window
constexpr uint16_t kCertain = 16384;

/// Costs and texture of the window's rows, summed for each column, and of the whole window.
class Window {
  public:
    static int64_t size(int width, int dispCount) { return int64_t{width + 1} * (dispCount + 1); }

    Window(const CostVolume<const uint8_t>& costs, Plane<const uint8_t> gradient, const Region& region,
           uint16_t* memory)
        : costs_(costs),
          gradient_(gradient),
          region_(region),
          count_(costs.dispCount),
          columns_(memory),
          sums_(memory + int64_t{region.width} * count_),
          texture_(sums_ + count_) {}

    /// Rows outside the image are empty.
    void addRow(int y) { changeRow<1>(y); }
    void removeRow(int y) { changeRow<-1>(y); }

    /// Puts the window onto a column, and from there on to the next ones.
    void moveTo(int x) {
        std::fill_n(sums_, count_, uint16_t{0});
        textureSum_ = 0;
        for (int i = std::max(x - kHalf, 0); i <= std::min(x + kHalf, region_.width - 1); ++i)
            changeColumn<1>(i);
    }
    void moveOn(int x) {
        if (x + kHalf < region_.width) changeColumn<1>(x + kHalf);
        if (x - kHalf - 1 >= 0) changeColumn<-1>(x - kHalf - 1);
    }

    const uint16_t* sums() const { return sums_; }
    int texture() const { return textureSum_; }

  private:
    template <int Sign>
    void changeRow(int y) {
        if (y < 0 || y >= region_.height) return;
        const Range span = region_.span(y);
        for (int x = span.begin; x < span.end; ++x) {
            const uint8_t* const cost = costs_.at(x, y);
            uint16_t* const column = columns_ + int64_t{x} * count_;
            for (int i = 0; i < count_; ++i) column[i] = static_cast<uint16_t>(column[i] + Sign * cost[i]);
            texture_[x] = static_cast<uint16_t>(texture_[x] + Sign * std::abs(gradient_.at(x, y) - kFlat));
        }
    }
    template <int Sign>
    void changeColumn(int x) {
        const uint16_t* const column = columns_ + int64_t{x} * count_;
        for (int i = 0; i < count_; ++i) sums_[i] = static_cast<uint16_t>(sums_[i] + Sign * column[i]);
        textureSum_ += Sign * texture_[x];
    }

    CostVolume<const uint8_t> costs_;
    Plane<const uint8_t> gradient_;
    Region region_;
    int count_;
    uint16_t *columns_, *sums_, *texture_;
    int textureSum_ = 0;
};

/// Halves the certainty of pixels whose partner in the right view belongs to a better match.
void blockMatchLeftRightCheck(int16_t* disparity, uint16_t* certainty, const uint16_t* best, Range span,
                              int width, int minD, uint16_t* rightCost, int16_t* rightDisparity) {
    const int lowest = minD * 16, none = invalidCode(minD, Invalid::noMatch);
    std::fill_n(rightCost, width, uint16_t{0xFFFF});
    std::fill_n(rightDisparity, width, static_cast<int16_t>(none));
    for (int x = span.begin; x < span.end; ++x) {
        const int d = disparity[x];
        const int at = x - ((d - lowest + 8) >> 4);
        if (d < lowest || at < 0 || at >= width || rightCost[at] <= best[x]) continue;
        rightCost[at] = best[x];
        rightDisparity[at] = static_cast<int16_t>(d);
    }
    for (int x = span.begin; x < span.end; ++x) {
        const int d = disparity[x];
        if (d < lowest) continue;
        const auto contradicts = [&](int at) {
            return at >= 0 && at < width && rightDisparity[at] > none && std::abs(rightDisparity[at] - d) > 1;
        };
        if (contradicts(x - ((d - lowest) >> 4)) && contradicts(x - ((d - lowest + 15) >> 4)))
            certainty[x] >>= 1;
    }
}

struct RowOutput {
    int16_t *raw, *checked;
    uint16_t* certainty;
    uint8_t* texture;
    uint16_t* best;

    void reject(int x, int16_t code) const {
        checked[x] = code;
        certainty[x] = 0;
    }
};

void blockMatchRow(const MatchRun& run, Window& window, Range span, const RowOutput& out) {
    const int minD = run.params.minD, numD = run.params.numD;
    const int16_t outside = invalidCode(minD, Invalid::outsideRegion);
    const int16_t none = invalidCode(minD, Invalid::noMatch);
    for (int x = 0; x < run.work.width; ++x) {
        if (!span.contains(x)) {
            out.raw[x] = outside;
            out.texture[x] = 0;
            out.reject(x, outside);
            continue;
        }
        if (x == span.begin)
            window.moveTo(x);
        else
            window.moveOn(x);
        const Winner<uint16_t> winner = pickWinner(window.sums(), numD);
        const int whole = (minD + numD - 1 - winner.index) * 16;
        const int offset = winnerOffset(window.sums(), numD, winner.index);
        out.raw[x] = out.checked[x] = static_cast<int16_t>(addSubpixel(whole, offset));
        out.certainty[x] = kCertain;
        out.best[x] = winner.best;
        out.texture[x] =
            static_cast<uint8_t>((window.texture() + kWindow * kWindow / 2) / (kWindow * kWindow));
        const bool ambiguous = winner.runnerUp <= winner.best + winner.best / 4;
        if (ambiguous || window.texture() < kLeastTexture) out.reject(x, none);
    }
}

}  // namespace

Status blockMatchDisparityMT(MatchRun& run) {
    const int width = run.work.width, height = run.work.height, numD = run.params.numD;
    Buf<uint8_t> costMemory;
    Buf<int32_t> rowCostOffsets;
    CostVolume<uint8_t> costs;
    TOV_TRY(run.costs(costMemory, rowCostOffsets, costs));
    ImageMat gradient;
    if (!matTryCreate(gradient, height, width, kU8)) return Status::noMemory;
    sobelClipPrefilterMT(run.pool, run.mainSmooth.plane(), gradient.plane(), run.region, kFlat);

    const WorkBands cut = splitRowsByWork(run.region);
    const int64_t windowSize = Window::size(width, numD), size = windowSize + 3 * int64_t{width};
    const Buf<uint16_t> memory = Buf<uint16_t>::zeroed(cut.count * size);
    if (!memory) return Status::noMemory;
    forBands(run.pool, height, cut, [&](int first, int end, int band) {
        uint16_t* const part = memory.data() + band * size;
        Window window(costs, gradient.plane(), run.region, part);
        uint16_t *const best = part + windowSize, *const rightCost = best + width;
        auto* const rightDisparity = reinterpret_cast<int16_t*>(rightCost + width);
        for (int y = first - kHalf; y < first + kHalf; ++y) window.addRow(y);
        for (int y = first; y < end; ++y) {
            window.addRow(y + kHalf);
            const Range span = run.region.span(y);
            const RowOutput out{run.disparityRaw.row<int16_t>(y), run.disparityChecked.row<int16_t>(y),
                                run.uniquenessQ14.row<uint16_t>(y), run.texture.row(y), best};
            blockMatchRow(run, window, span, out);
            blockMatchLeftRightCheck(out.checked, out.certainty, best, span, width, run.params.minD,
                                     rightCost, rightDisparity);
            window.removeRow(y - kHalf);
        }
    });
    return speckleFilterMT(run.pool, run.memory, run.disparityChecked.plane<int16_t>(), run.region,
                           {run.params.minD});
}

}  // namespace tov
