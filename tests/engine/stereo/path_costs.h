// Costs for the paths of semi-global matching, with what the paths add up to.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "engine/postproc/spans.h"
#include "engine/stereo/sgm.h"

namespace tov::test {

/// Random costs of a region, and the sums of their four paths in plain whole numbers.
struct PathCosts {
    // 70 columns and 14 rows, fixed so that tests can size their span arrays and loops from them.
    static constexpr int kWidth = 70, kHeight = 14;

    PathCosts(const RowSpan* spans, int count, const CostScale& scale) : region{kWidth, kHeight, spans} {
        // The seed is the count, so a failure repeats with the same costs.
        std::mt19937 random(static_cast<unsigned>(count));
        costs.resize(static_cast<size_t>(kWidth * kHeight * count));
        for (auto& c : costs) c = static_cast<uint8_t>(random() % static_cast<unsigned>(scale.maxCost + 1));
        // Values below 30 give steps from 0 to 29, enough to reach each of the four penalties in
        // walk.
        for (auto& g : guide) g = static_cast<uint8_t>(random() % 30);
        if (spans) {
            offsets.resize(kHeight);
            packVolumeRows(kHeight, spans, count, offsets.data());
        }
        // The view points into this object's own vectors, so they must have their final size by
        // now. It must also be set before the first walk, which reads dispCount and at from it.
        view = {costs.data(), count, ptrdiff_t{kWidth} * count, spans ? offsets.data() : nullptr, spans};
        expected.resize(costs.size());
        // Each column is walked down and up, each row right and left, so a pixel of the region
        // gets exactly four sums added.
        for (int x = 0; x < kWidth; ++x) {
            walk(x, 0, 0, 1, scale);
            walk(x, kHeight - 1, 0, -1, scale);
        }
        for (int y = 0; y < kHeight; ++y) {
            walk(0, y, 1, 0, scale);
            walk(kWidth - 1, y, -1, 0, scale);
        }
    }

    // Index of a pixel's first cost. The expected sums share the layout of the costs, so it also
    // holds for packed rows.
    int64_t place(int x, int y) const { return view.at(x, y) - view.data; }

    /// A path that leaves the region goes on where it enters it again.
    void walk(int x, int y, int dx, int dy, const CostScale& scale) {
        const int count = view.dispCount;
        // All zeros make the first pixel's path equal to its own costs, as least and best are both
        // 0 there.
        std::vector<int> before(static_cast<size_t>(count)), path = before;
        for (; x >= 0 && y >= 0 && x < kWidth && y < kHeight; x += dx, y += dy) {
            const Range span = region.span(y);
            // Skipped pixels leave before as it was, which carries the path over a gap.
            if (!span.contains(x)) continue;
            // Where the row has no pixel before this one, or there is no row before it, the pixel
            // is compared with itself: step 0, the full p2.
            const int px = span.contains(x - dx) ? x - dx : x, py = std::clamp(y - dy, 0, kHeight - 1);
            const int step = std::abs(guide[y * kWidth + x] - guide[py * kWidth + px]);
            const int more = scale.p2 - scale.p1;
            // With p1 = 10 and p2 = 50, the steps 0, 3, 8 and 20 give 50, 40, 30 and 20.
            const int large = scale.p1 + (step < 3    ? more
                                          : step < 8  ? 3 * more / 4
                                          : step < 20 ? more / 2
                                                      : more / 4);
            const int least = *std::min_element(before.begin(), before.end());
            for (int i = 0; i < count; ++i) {
                int best = std::min(before[i], least + large);
                if (i > 0) best = std::min(best, before[i - 1] + scale.p1);
                if (i + 1 < count) best = std::min(best, before[i + 1] + scale.p1);
                // Since best lies between least and least + large, the path stays within the cost
                // and the cost + large, however long it gets.
                path[i] = view.at(x, y)[i] + best - least;
                expected[place(x, y) + i] += path[i];
            }
            std::swap(before, path);
        }
    }

    Region region;
    std::vector<uint8_t> costs, guide = std::vector<uint8_t>(kWidth * kHeight);
    std::vector<int32_t> offsets;
    CostVolume<const uint8_t> view;
    std::vector<int> expected;
};

}  // namespace tov::test
