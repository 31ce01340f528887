// Histograms that share each colour among the counters around it, so that a small change moves little.
#pragma once

#include <bit>

#include "skin/toolkit/colours.h"

namespace tov::skin {

class SharedCounters {
  public:
    /// Adds nothing unless the numbers of bins divide 256.
    SharedCounters(int64_t* counters, const int64_t* bins) : counters_(counters) {
        for (int i = 0; i < 3; ++i) {
            if (bins[i] < 1 || bins[i] > 256) return;
            const auto width = static_cast<uint64_t>(256 / bins[i]);
            if (!std::has_single_bit(width)) return;
            sides_[i] = {bins[i], std::countr_zero(width)};
        }
        shift_ = sides_[0].shift + sides_[1].shift + sides_[2].shift;
        works_ = true;
    }

    /// Returns the largest counter that was changed.
    int64_t add(Colour p, int64_t weight) const {
        if (!works_) return 0;
        const Share a(p.a, sides_[0]), b(p.b, sides_[1]), c(p.c, sides_[2]);
        int64_t largest = 0;
        for (int i = 0; i < a.count; ++i)
            for (int j = 0; j < b.count; ++j)
                for (int k = 0; k < c.count; ++k) {
                    int64_t& counter =
                        counters_[(a.bin[i] * sides_[1].bins + b.bin[j]) * sides_[2].bins + c.bin[k]];
                    counter += weight * a.weight[i] * b.weight[j] * c.weight[k] >> shift_;
                    largest = std::max(largest, counter);
                }
        return largest;
    }

  private:
    struct Side {
        int64_t bins;
        int shift;  ///< of a bin's width
    };
    /// Where one component goes: up to two counters with their weights.
    struct Share {
        int64_t bin[2], weight[2];
        int count = 0;

        Share(int64_t value, const Side& side) {
            const int64_t width = int64_t{1} << side.shift, half = width / 2;
            const int64_t below = ((value + half) >> side.shift << side.shift) - half, above = below + width;
            if (below > 0) add(below * side.bins >> 8, above - value);
            if (above < 256) add(above * side.bins >> 8, value - below);
        }
        void add(int64_t at, int64_t w) {
            bin[count] = at;
            weight[count++] = w;
        }
    };

    int64_t* counters_;
    Side sides_[3] = {};
    int shift_ = 0;
    bool works_ = false;
};

/// Counts an image's colours, each with the weight that `weightOf` gives its value in the map.
template <class WeightOf>
void countShared(const MskdImg& image, const MskdMyImg& map, MskdHist& h, WeightOf weightOf) {
    const int64_t bins[] = {h.bins0, h.bins1, h.bins2};
    std::fill_n(h.data, std::max<int64_t>(bins[0] * bins[1] * bins[2], 0), 0);
    h.peak = 0;
    const SharedCounters counters(h.data, bins);
    const auto values = bytesOf(map);
    forColours(image, [&](int x, int y, Colour p) {
        const int64_t weight = weightOf(values.at(x, y));
        if (weight != 0) h.peak = std::max(h.peak, counters.add(p, weight));
    });
}

}  // namespace tov::skin
