// Sums of costs over support regions, a row of pixels at a time, for the passes that average by them or
// choose by them.
//
// Both orders of the region come down to differences of running sums, with one sum for each disparity. The
// sums down the columns are kept only for the rows that vertical arms reach. Each thread goes down a strip of
// columns with its own sums: strips of rows would overlap by just as much, but in all columns.
#pragma once

#include <algorithm>
#include <cstdint>

#include "base/independent.h"
#include "base/numeric.h"
#include "engine/postproc/disparity.h"
#include "engine/postproc/running_rows.h"
#include "imgproc/parallel/bands.h"

namespace tov {

/// How far the longest arms of a region go.
struct Reach {
    int left = 0, right = 0, up = 0, down = 0;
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

/// The strips of columns of one pass.
struct Strips {
    int count;
    int width;  ///< of all together
    Reach reach;

    /// One for each thread, unless most of what each one sums lay in its neighbours.
    Strips(QcvParallelPool* pool, int width, const Reach& reach);

    int cut(int i) const { return static_cast<int>(int64_t{width} * i / count); }
    Range columns(int i) const { return {cut(i), cut(i + 1)}; }
    /// With those that the arms of its pixels reach.
    Range reached(int i) const {
        return {std::max(cut(i) - reach.left, 0), std::min(cut(i + 1) + reach.right, width)};
    }
    /// At least the columns that any strip reaches.
    int widest() const { return std::min((width + count - 1) / count + reach.left + reach.right, width); }
};

/// Where the sums get their costs.
class CostSource {
  public:
    virtual ~CostSource() = default;

    /// Called before any results are written, with memorySize() bytes that last as long as the pass.
    virtual int64_t memorySize(const Strips&) const { return 0; }
    virtual void prepare(QcvParallelPool*, const Strips&, uint8_t* /*memory*/) {}

    /// Of the pixels of row y in `columns`, which are those of its span that a strip reaches, and at least
    /// one. They last until `room`, which has roomSize() bytes, is used again.
    virtual int64_t roomSize(const Strips&) const { return 0; }
    virtual const uint8_t* row(int y, int strip, Range columns, uint8_t* room) const = 0;
};

/// Those of a volume.
class VolumeCosts : public CostSource {
  public:
    /// `overwritten`: the results go back into the volume. Then the columns that a strip reads beyond its own
    /// are copied first.
    VolumeCosts(const CostVolume<const uint8_t>& volume, const Region& region, bool overwritten)
        : volume_(volume), region_(region), overwritten_(overwritten) {}

    int64_t memorySize(const Strips& strips) const override {
        return overwritten_ ? (strips.count - 1) * copySize(strips) : 0;
    }
    void prepare(QcvParallelPool* pool, const Strips& strips, uint8_t* memory) override;
    int64_t roomSize(const Strips& strips) const override {
        return overwritten_ ? int64_t{strips.widest()} * volume_.dispCount : 0;
    }
    const uint8_t* row(int y, int strip, Range columns, uint8_t* room) const override;

  private:
    /// Around each cut between two strips, the columns that either one reaches in the other.
    int64_t copySize(const Strips& strips) const { return region_.height * copyRowSize(strips); }
    int64_t copyRowSize(const Strips& strips) const {
        return int64_t{strips.reach.left + strips.reach.right} * volume_.dispCount;
    }
    uint8_t* copy(int cut, int x, int y) const {
        return copies_ + (cut - 1) * copySize(*strips_) + y * copyRowSize(*strips_) +
               int64_t{x - (strips_->cut(cut) - strips_->reach.left)} * volume_.dispCount;
    }

    CostVolume<const uint8_t> volume_;
    Region region_;
    bool overwritten_;
    const Strips* strips_ = nullptr;
    uint8_t* copies_ = nullptr;
};

/// One strip's share of a pass.
struct SumStrip {
    const CostSource& costs;
    int dispCount;
    const CrossArms& arms;
    const Region& region;
    const Strips& strips;
    int index;
    Range reached;  ///< its columns, and those that their arms reach

    /// What is valid of a row, without and with the neighbours' columns.
    Range span(int y) const { return within(strips.columns(index), y); }
    Range reachedSpan(int y) const { return within(reached, y); }
    /// Where the picture's column x lies in the strip's rows, and its sums in rows of `rowSize()` of them.
    int column(int x) const { return x - reached.begin; }
    int64_t at(int x) const { return int64_t{column(x)} * dispCount; }
    int64_t rowSize() const { return int64_t{reached.length()} * dispCount; }
    /// Rows whose running sums are needed at a time.
    int slots() const { return strips.reach.up + strips.reach.down + 2; }
    int64_t roomSize() const { return costs.roomSize(strips); }

  private:
    Range within(Range columns, int y) const {
        const Range valid = region.span(y);
        const Range r{std::max(columns.begin, valid.begin), std::min(columns.end, valid.end)};
        return r.empty() ? Range{columns.begin, columns.begin} : r;
    }
};

/// The sum over a pixel's region is high[i] - low[i], for disparity index i.
struct RegionSum {
    const uint32_t* high;
    const uint32_t* low;
    uint32_t pixels;
};

/// out[i] = (sum[i] + pixels / 2) / pixels, rounded down.
inline void writeMeans(const RegionSum& sum, int count, uint8_t* out) {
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
    for (int i = 0; i < count; ++i) {
        const auto total = static_cast<float>(static_cast<int32_t>(high[i] - low[i]));
        out[i] = static_cast<uint8_t>(static_cast<int32_t>((total + half) * reciprocal));
    }
}

/// Regions made of the vertical arms of the pixels on a horizontal arm.
class VerticalFirst {
  public:
    static int64_t scratchSize(const SumStrip& s) {
        return Carver::size<uint16_t>(s.slots() * s.rowSize()) +
               Carver::size<uint32_t>(s.rowSize() + s.dispCount) +
               Carver::size<uint32_t>(int64_t{s.reached.length()} + 1) + Carver::size<uint8_t>(s.roomSize());
    }
    VerticalFirst(const SumStrip& strip, Carver scratch);

    /// Sums up row y. Rows come in order.
    void moveTo(int y);
    RegionSum at(int x, int y) const {
        const int begin = x - strip_.arms.left.at(x, y), end = x + strip_.arms.right.at(x, y) + 1;
        return {along_ + strip_.at(end), along_ + strip_.at(begin),
                pixels_[strip_.column(end)] - pixels_[strip_.column(begin)]};
    }

  private:
    void addRow(int y);
    void sumAlong(int y);

    SumStrip strip_;
    int next_ = 0;                ///< the row that `down_` lacks
    RunningRows<uint16_t> down_;  ///< wraps; the difference over an arm is right up to 257 costs
    uint32_t* along_;             ///< sums of the vertical arms left of a column
    uint32_t* pixels_;            ///< and the pixels on them
    uint8_t* costs_;              ///< of the row that is added
};

/// Regions made of the horizontal arms of the pixels on a vertical arm.
class HorizontalFirst {
  public:
    static int64_t scratchSize(const SumStrip& s) {
        return Carver::size<uint32_t>(s.slots() * s.rowSize()) +
               Carver::size<uint32_t>(int64_t{s.slots()} * s.reached.length()) +
               Carver::size<uint16_t>(s.rowSize() + s.dispCount) + Carver::size<uint8_t>(s.roomSize());
    }
    HorizontalFirst(const SumStrip& strip, Carver scratch);

    void moveTo(int y);
    RegionSum at(int x, int y) const {
        const int high = y + strip_.arms.down.at(x, y), low = y - strip_.arms.up.at(x, y) - 1;
        return {down_[high] + strip_.at(x), down_[low] + strip_.at(x),
                pixels_[high][strip_.column(x)] - pixels_[low][strip_.column(x)]};
    }

  private:
    void addRow(int y);

    SumStrip strip_;
    int next_ = 0;
    RunningRows<uint32_t> down_;    ///< sums of the horizontal arms above
    RunningRows<uint32_t> pixels_;  ///< and the pixels on them
    uint16_t* along_;               ///< sums of the costs left of a column; wraps like VerticalFirst's
    uint8_t* costs_;
};

/// One pass over the sums of all support regions. Its memory comes from the caller, who may want to be sure
/// of that of several passes before the first one writes.
template <class Sums>
class SumPass {
  public:
    /// All arguments outlive the pass.
    SumPass(QcvParallelPool* pool, CostSource& costs, int dispCount, const CrossArms& arms,
            const Region& region)
        : pool_(pool),
          costs_(costs),
          dispCount_(dispCount),
          arms_(arms),
          region_(region),
          strips_(pool, region.width, longestArms(arms, region)),
          sharedSize_(roundUp<int64_t>(costs.memorySize(strips_), 64)) {
        for (int i = 0; i < strips_.count; ++i)
            stripSize_ = std::max(stripSize_, Sums::scratchSize(strip(i)));
    }

    int64_t memorySize() const { return sharedSize_ + strips_.count * stripSize_; }

    /// Calls body(sums, y, columns) for each strip's valid columns of every row, with Sums at that row.
    template <class Body>
    void run(uint8_t* memory, Body&& body) {
        costs_.prepare(pool_, strips_, memory);
        forBands(pool_, strips_.count, {strips_.count}, [&](int i, int, int) {
            const SumStrip own = strip(i);
            Sums sums(own, Carver(memory + sharedSize_ + i * stripSize_));
            for (int y = 0; y < region_.height; ++y) {
                sums.moveTo(y);
                body(sums, y, own.span(y));
            }
        });
    }

  private:
    SumStrip strip(int i) const {
        return {costs_, dispCount_, arms_, region_, strips_, i, strips_.reached(i)};
    }

    QcvParallelPool* pool_;
    CostSource& costs_;
    int dispCount_;
    const CrossArms& arms_;
    const Region& region_;
    Strips strips_;
    int64_t sharedSize_;
    int64_t stripSize_ = 0;
};

/// For SumPass: writes every region's mean costs.
inline auto meansInto(const CostVolume<uint8_t>& out) {
    return [&out](const auto& sums, int y, Range columns) {
        for (int x = columns.begin; x < columns.end; ++x)
            writeMeans(sums.at(x, y), out.dispCount, out.at(x, y));
    };
}

}  // namespace tov
