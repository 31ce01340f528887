// Matching costs: how unlike each pixel of the main view is to every candidate in the auxiliary view.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "engine/postproc/disparity.h"
#include "engine/postproc/region_sums.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

/// What a cost compares.
enum class CostKind : int {
    census = 1,          ///< 24 comparisons with the 5 x 5 neighbours
    dualCensus = 2,      ///< 62 comparisons with the 9 x 7 neighbours
    gradient = 3,        ///< clipped horizontal gradients
    gradientCensus = 7,  ///< gradients and, four times as important, the census
    signCensus = 8,      ///< 48 comparisons, half of them of gradients
};

constexpr bool isCostKind(int kind) { return (kind >= 1 && kind <= 3) || kind == 7 || kind == 8; }

/// What semi-global matching adds for a step of one disparity, and for a larger one. No cost is above
/// `maxCost`.
struct CostScale {
    int p1, p2, maxCost;
};
constexpr CostScale costScale(CostKind kind) {
    switch (kind) {
        case CostKind::census:
            return {4, 12, 24};
        case CostKind::dualCensus:
            return {10, 40, 62};
        case CostKind::gradient:
            return {8, 36, 62};
        case CostKind::gradientCensus:
            return {20, 80, 158};
        case CostKind::signCensus:
            return {8, 24, 48};
    }
    return {};
}

struct CostInput {
    Plane<const uint8_t> main;
    Plane<const uint8_t> aux;
    __tag_rect placement;            ///< of the main frame in `aux`
    const int16_t* rows;             ///< frame row of each working row
    const int16_t* columns;          ///< frame column of each working column
    const RowSpan* spans = nullptr;  ///< valid columns of the frame's rows; null: all
    bool mirrored = true;  ///< candidates beyond the auxiliary view; false: they count as black and flat
};

/// The part of the auxiliary view that the main frame is compared with.
struct Candidates {
    int left = 0, right = 0;     ///< columns beyond the frame's first and last that disparities reach
    int realLeft = 0;            ///< how many of `left` the view has
    Plane<const uint8_t> image;  ///< the real ones, in the frame's rows

    Candidates() = default;
    Candidates(Plane<const uint8_t> aux, const __tag_rect& placement, int minDisp, int dispCount);

    int rowSize() const { return left + frameWidth_ + right; }
    /// Of the first real column, in a row of rowSize().
    int offset() const { return left - realLeft; }
    /// Completes a row that holds what belongs to the real columns: mirrored, or with 0.
    void continueRow(uint8_t* row, bool mirrored) const;

  private:
    int frameWidth_ = 0;
};

/// What a view's pixels are compared by: up to two codes, whose bit 0 is unused, and an intensity.
struct Features {
    Buf<uint32_t> codeMemory[2];
    Buf<uint8_t> intensityMemory;
    Plane<uint32_t> codes[2];
    Plane<uint8_t> intensity;
};

/// Costs a row at a time, for sums that need them only once and a volume that nobody has to keep.
class CostRows final : public CostSource {
  public:
    /// `work` is the region at the working size; disparities count frame columns. Invalid: no such kind.
    /// `in` holds what outlives the object, as does `work`.
    Status describe(QcvParallelPool* pool, const CostInput& in, CostKind kind, int minDisp, int dispCount,
                    const Region& work);

    /// The costs of the pixels of row y in `columns`. `scratch` has scratchSize() bytes.
    void find(int y, Range columns, uint8_t* scratch, uint8_t* costs) const {
        find_(*this, y, columns, scratch, costs);
    }
    int64_t scratchSize() const { return int64_t{planes_} * candidates_.rowSize(); }

    int64_t roomSize(const Strips& strips) const override {
        return scratchSize() + int64_t{strips.widest()} * dispCount_;
    }
    const uint8_t* row(int y, int, Range columns, uint8_t* room) const override {
        uint8_t* const costs = room + scratchSize();
        find(y, columns, room, costs);
        return costs;
    }

  private:
    template <int bytes, bool intensity>
    static void findRow(const CostRows& rows, int y, Range columns, uint8_t* scratch, uint8_t* costs);
    template <int bytes, bool intensity>
    void use() {
        planes_ = bytes + intensity;
        find_ = findRow<bytes, intensity>;
    }

    Features views_[2];  ///< main, auxiliary
    Candidates candidates_;
    const int16_t* columns_ = nullptr;
    int minDisp_ = 0, dispCount_ = 0, planes_ = 0;
    bool mirrored_ = true;
    decltype(&findRow<0, true>) find_ = nullptr;
};

/// Fills `costs` inside `work`, the region at the working size. Disparities count frame columns.
template <CostKind kind>
Status costVolume(QcvParallelPool* pool, const CostInput& in, int minDisp, const Region& work,
                  const CostVolume<uint8_t>& costs);

/// By region: the whole frame (`Volume`), or spans.
inline constexpr auto& censusCostVolumeMT = costVolume<CostKind::census>;
inline constexpr auto& censusDualCostVolumeMT = costVolume<CostKind::dualCensus>;
inline constexpr auto& adCostVolumeMT = costVolume<CostKind::gradient>;
inline constexpr auto& adCensusCostVolumeMT = costVolume<CostKind::gradientCensus>;
inline constexpr auto& censusCostSpansMT = costVolume<CostKind::census>;
inline constexpr auto& censusDualCostSpansMT = costVolume<CostKind::dualCensus>;
inline constexpr auto& adCostSpansMT = costVolume<CostKind::gradient>;
inline constexpr auto& adCensusCostSpansMT = costVolume<CostKind::gradientCensus>;

/// The same for a kind that is only known at run time. invalid: it is none.
Status matchCostFullDriver(QcvParallelPool* pool, const CostInput& in, CostKind kind, int minDisp,
                           const Region& work, const CostVolume<uint8_t>& costs);
inline constexpr auto& matchCostSpansDriver = matchCostFullDriver;  ///< of a region with spans

}  // namespace tov
