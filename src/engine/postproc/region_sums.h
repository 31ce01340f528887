// Sums of costs over support regions, a row of pixels at a time, for the passes that average by them or
// choose by them.
//
// Both orders of the region come down to differences of running sums, with one sum for each disparity index.
// The sums down the columns are kept only for the rows that a vertical arm reaches, and for a block of
// indices at a time, so that they stay in the cache instead of filling a second and larger volume.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <type_traits>

#include "base/buf.h"
#include "base/independent.h"
#include "base/numeric.h"
#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "engine/postproc/running_rows.h"
#include "engine/postproc/spans.h"

namespace tov {

/// Disparity indices that are summed at a time: all 48 of a usual request. 32 take 11 MB less for 12
/// megapixels, but each pixel's arms are then looked up twice, which makes matching on Arm a tenth dearer.
constexpr int kSumBlock = 64;

/// Calls body(count), with a constant for whole blocks: the compiler then lays the loops over a pixel's
/// indices out as straight vector code.
template <class Body>
inline void withCount(int count, Body&& body) {
    if (count == kSumBlock) {
        body(std::integral_constant<int, kSumBlock>());
    } else {
        body(count);
    }
}

/// How far the longest vertical arms of a region go.
struct Reach {
    int up = 0, down = 0;

    constexpr int slots() const { return up + down + 2; }
};
Reach longestArms(const CrossArms& arms, const Region& region);

/// Hands out parts of a block of memory, each aligned to a cache line.
class Carver {
  public:
    explicit Carver(uint8_t* block) : next_(block) {}

    template <class T>
    T* take(int64_t count) {
        T* const part = reinterpret_cast<T*>(next_);
        next_ += size<T>(count);
        return part;
    }
    template <class T>
    static constexpr int64_t size(int64_t count) {
        return roundUp<int64_t>(count * static_cast<int64_t>(sizeof(T)), 64);
    }

  private:
    uint8_t* next_;
};

/// The costs of the pixels in a row's span: `count` for each, `stride` from one pixel's to the next.
struct CostRow {
    const uint8_t* costs;
    int stride;
};

/// Where the sums get their costs. All rows that the arms of a band reach are asked for once by that band.
class CostSource {
  public:
    virtual ~CostSource() = default;

    /// Called before any results are written, with memorySize() bytes that last as long as the pass.
    virtual int64_t memorySize(const WorkBands&, Reach) const { return 0; }
    virtual void prepare(QcvParallelPool*, const WorkBands&, Reach, uint8_t* /*memory*/) {}

    /// Of a row whose span isn't empty, the indices from `index` on. `scratch` has rowScratch(count) bytes,
    /// and what it holds is read before the next call.
    virtual int64_t rowScratch(int /*count*/) const { return 0; }
    virtual CostRow row(int y, int band, int index, int count, uint8_t* scratch) const = 0;
};

/// Those of a volume.
class VolumeCosts : public CostSource {
  public:
    /// `overwritten`: the results go back into the volume. Then the rows that a band reads beyond its own are
    /// copied first.
    VolumeCosts(const CostVolume<const uint8_t>& volume, const Region& region, bool overwritten)
        : volume_(volume), region_(region), overwritten_(overwritten) {}

    int64_t memorySize(const WorkBands& bands, Reach reach) const override {
        return overwritten_ ? int64_t{bands.count - 1} * (reach.up + reach.down) * rowSize() : 0;
    }
    void prepare(QcvParallelPool* pool, const WorkBands& bands, Reach reach, uint8_t* memory) override;
    CostRow row(int y, int band, int index, int count, uint8_t* scratch) const override;

  private:
    int64_t rowSize() const { return int64_t{region_.width} * volume_.dispCount; }
    /// Around cuts[cut] the rows from reach.up above to reach.down below are kept.
    uint8_t* copy(int y, int cut) const {
        return copies_ + (int64_t{cut - 1} * (reach_.up + reach_.down) + y - (bands_.cuts[cut] - reach_.up)) *
                             rowSize();
    }

    CostVolume<const uint8_t> volume_;
    Region region_;
    bool overwritten_;
    WorkBands bands_;
    Reach reach_;
    uint8_t* copies_ = nullptr;
};

/// What the sums of one band and one block of disparity indices are made from.
struct SumBlock {
    const CostSource& costs;
    const CrossArms& arms;
    const Region& region;
    Reach reach;
    int band;
    int firstRow;
    int index;  ///< the block's first disparity index
    int count;  ///< and how many it has

    int64_t rowSize() const { return int64_t{region.width} * count; }
    CostRow row(int y, uint8_t* scratch) const { return costs.row(y, band, index, count, scratch); }
    /// Before the first row that an arm of the band reaches.
    int rowBefore() const { return std::max(firstRow - reach.up, 0) - 1; }
};

/// The sum over a pixel's region is high[i] - low[i], for index i of the block.
struct RegionSum {
    const uint32_t* high;
    const uint32_t* low;
    uint32_t pixels;
};

/// out[i] = (sum[i] + pixels / 2) / pixels, rounded down.
template <class Count>
inline void writeMeans(const RegionSum& sum, Count count, uint8_t* out) {
    const uint32_t *const high = sum.high, *const low = sum.low;
    // Multiplying half a unit above the whole number by a float reciprocal truncates to the exact quotient
    // for every divisor up to 67 x 67. Larger regions need other arms than the usual ones.
    constexpr uint32_t kExact = 67 * 67;
    if (sum.pixels > kExact) {
        for (int i = 0; i < count; ++i) {
            out[i] = static_cast<uint8_t>((high[i] - low[i] + sum.pixels / 2) / sum.pixels);
        }
        return;
    }
    const float reciprocal = 1.0f / static_cast<float>(sum.pixels);
    const float half = static_cast<float>(sum.pixels / 2) + 0.5f;
    TOV_INDEPENDENT
    for (int i = 0, n = count; i < n; ++i) {
        const auto total = static_cast<float>(static_cast<int32_t>(high[i] - low[i]));
        out[i] = static_cast<uint8_t>(static_cast<int32_t>((total + half) * reciprocal));
    }
}

/// Regions made of the vertical arms of the pixels on a horizontal arm.
class VerticalFirst {
  public:
    static int64_t scratchSize(const CostSource& costs, int width, int count, Reach reach) {
        return Carver::size<uint16_t>(int64_t{reach.slots()} * width * count) +
               Carver::size<uint32_t>((int64_t{width} + 1) * count) +
               Carver::size<uint32_t>(int64_t{width} + 1) + Carver::size<uint8_t>(costs.rowScratch(count));
    }
    VerticalFirst(const SumBlock& block, Carver scratch);

    /// Sums up row y. Rows come in order.
    void moveTo(int y);
    RegionSum at(int x, int y) const {
        const int begin = x - block_.arms.left.at(x, y), end = x + block_.arms.right.at(x, y) + 1;
        return {along_ + int64_t{end} * block_.count, along_ + int64_t{begin} * block_.count,
                pixels_[end] - pixels_[begin]};
    }

  private:
    template <class Count>
    void addRow(int y, Count count);
    template <class Count>
    void sumAlong(int y, Count count);

    SumBlock block_;
    int next_;                    ///< the row that `down_` lacks
    RunningRows<uint16_t> down_;  ///< wraps; the difference over an arm is right up to 257 costs
    uint32_t* along_;             ///< sums of the vertical arms left of a column
    uint32_t* pixels_;            ///< and the pixels on them
    uint8_t* costs_;              ///< of the row that is added
};

/// Regions made of the horizontal arms of the pixels on a vertical arm.
class HorizontalFirst {
  public:
    static int64_t scratchSize(const CostSource& costs, int width, int count, Reach reach) {
        return Carver::size<uint32_t>(int64_t{reach.slots()} * width * count) +
               Carver::size<uint32_t>(int64_t{reach.slots()} * width) +
               Carver::size<uint16_t>((int64_t{width} + 1) * count) +
               Carver::size<uint8_t>(costs.rowScratch(count));
    }
    HorizontalFirst(const SumBlock& block, Carver scratch);

    void moveTo(int y);
    RegionSum at(int x, int y) const {
        const int high = y + block_.arms.down.at(x, y), low = y - block_.arms.up.at(x, y) - 1;
        return {down_[high] + int64_t{x} * block_.count, down_[low] + int64_t{x} * block_.count,
                pixels_[high][x] - pixels_[low][x]};
    }

  private:
    template <class Count>
    void addRow(int y, Count count);

    SumBlock block_;
    int next_;
    RunningRows<uint32_t> down_;    ///< sums of the horizontal arms above
    RunningRows<uint32_t> pixels_;  ///< and the pixels on them
    uint16_t* along_;               ///< sums of the costs left of a column; wraps like VerticalFirst's
    uint8_t* costs_;
};

/// For SumPass: writes every region's mean costs.
inline auto meansInto(const CostVolume<uint8_t>& out, const Region& region) {
    return [&out, &region](const auto& sums, int y, int index, int count) {
        withCount(count, [&](auto n) {
            const Range span = region.span(y);
            for (int x = span.begin; x < span.end; ++x) writeMeans(sums.at(x, y), n, out.at(x, y) + index);
        });
    };
}

/// Parts of a block of memory for as many threads as can work at a time.
class ScratchSlots {
  public:
    ScratchSlots(uint8_t* block, int count, int64_t size) : block_(block), count_(count), size_(size) {}

    static int count(QcvParallelPool* pool, int jobs) {
        return pool ? std::min(static_cast<int>(qcvParallelEngineCores(pool)) + 1, jobs) : 1;
    }

    /// Runs job(scratch) with a slot that nobody else has.
    template <class Job>
    void use(Job&& job) {
        int slot = 0;
        while (taken_.fetch_or(1u << slot) >> slot & 1) slot = (slot + 1) % count_;
        job(Carver(block_ + slot * size_));
        taken_.fetch_and(~(1u << slot));
    }

  private:
    uint8_t* block_;
    int count_;
    int64_t size_;
    std::atomic<uint32_t> taken_{0};
};

/// One pass over the sums of all support regions. Its memory comes from the caller, who may want to be sure
/// of that of several passes before the first one writes.
template <class Sums>
class SumPass {
  public:
    /// Works on at most `blockSize` of `dispCount` disparity indices at a time. All arguments outlive the
    /// pass.
    SumPass(QcvParallelPool* pool, CostSource& costs, int dispCount, const CrossArms& arms,
            const Region& region, int blockSize)
        : pool_(pool),
          costs_(costs),
          dispCount_(dispCount),
          arms_(arms),
          region_(region),
          reach_(longestArms(arms, region)),
          blockSize_(std::min(blockSize, dispCount)),
          // As few bands as keep the threads busy: what the arms of two of them reach is summed twice.
          bands_(splitRowsByWork(region, !pool                   ? 1
                                         : dispCount > blockSize ? 4
                                                                 : 8)),
          jobs_(bands_.count * ((dispCount + blockSize - 1) / blockSize)),
          sharedSize_(roundUp<int64_t>(costs.memorySize(bands_, reach_), 64)),
          slots_(ScratchSlots::count(pool, jobs_)),
          slotSize_(Sums::scratchSize(costs, region.width, blockSize_, reach_)) {}

    int64_t memorySize() const { return sharedSize_ + slots_ * slotSize_; }

    /// Calls body(sums, y, index, count) for every row and every block of indices, with Sums at that row.
    template <class Body>
    void run(uint8_t* memory, Body&& body) {
        costs_.prepare(pool_, bands_, reach_, memory);
        ScratchSlots scratch(memory + sharedSize_, slots_, slotSize_);
        forBands(pool_, jobs_, {jobs_}, [&](int job, int, int) {
            const int band = job % bands_.count, index = job / bands_.count * blockSize_;
            const int first = bands_.cuts[band], end = bands_.cuts[band + 1];
            const int count = std::min(blockSize_, dispCount_ - index);
            scratch.use([&](Carver part) {
                Sums sums({costs_, arms_, region_, reach_, band, first, index, count}, part);
                for (int y = first; y < end; ++y) {
                    sums.moveTo(y);
                    body(sums, y, index, count);
                }
            });
        });
    }

  private:
    QcvParallelPool* pool_;
    CostSource& costs_;
    int dispCount_;
    const CrossArms& arms_;
    const Region& region_;
    Reach reach_;
    int blockSize_;
    WorkBands bands_;
    int jobs_;
    int64_t sharedSize_;
    int slots_;
    int64_t slotSize_;
};

}  // namespace tov
