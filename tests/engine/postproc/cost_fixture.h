// Random cost volumes, as full rectangles or packed into the spans of a region.
#pragma once

#include <random>
#include <vector>

#include "engine/postproc/spans.h"

namespace tov::test {

/// Small costs with many equal ones, and now and then the largest of the type.
template <class T>
class RandomCosts {
  public:
    RandomCosts(const Region& region, int dispCount) : rowOffsets_(static_cast<size_t>(region.height)) {
        int64_t size = int64_t{region.width} * region.height * dispCount;
        volume_ = {nullptr, dispCount, ptrdiff_t{region.width} * dispCount};
        if (region.rowSpans) {
            size = packVolumeRows(region.height, region.rowSpans, dispCount, rowOffsets_.data());
            volume_ = {nullptr, dispCount, 0, rowOffsets_.data(), region.rowSpans};
        }
        std::mt19937 next(9);
        for (int64_t i = 0; i < size; ++i) {
            const auto r = next() >> 5;
            costs_.push_back(r % 16 == 0 ? std::numeric_limits<T>::max() : static_cast<T>(r / 16 % 60));
        }
        volume_.data = costs_.data();
    }
    operator CostVolume<const T>() const { return volume_; }

  private:
    std::vector<T> costs_;
    std::vector<int32_t> rowOffsets_;
    CostVolume<const T> volume_;
};

/// Random costs of a region, in the layout that it asks for, to be written to.
struct Volume {
    std::vector<int32_t> offsets;
    std::vector<uint8_t> costs;
    CostVolume<uint8_t> view;

    Volume(const Region& region, int dispCount, unsigned seed) : offsets(static_cast<size_t>(region.height)) {
        int64_t size = int64_t{region.width} * region.height * dispCount;
        if (region.rowSpans) size = packVolumeRows(region.height, region.rowSpans, dispCount, offsets.data());
        std::mt19937 random(seed);
        costs.resize(static_cast<size_t>(size));
        for (uint8_t& c : costs) c = static_cast<uint8_t>(random() >> 8);
        view = {costs.data(), dispCount, ptrdiff_t{region.width} * dispCount,
                region.rowSpans ? offsets.data() : nullptr, region.rowSpans};
    }
    Volume(const Volume&) = delete;
};

}  // namespace tov::test
