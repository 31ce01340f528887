#include "face/sparse_batch.h"

#include <algorithm>
#include <bit>

#include "face/cascade.h"

#define KFD_UNROLL _Pragma("GCC unroll 8")

namespace tov {
namespace {

/// The windows that no stage has rejected yet.
struct Batch {
    int count = 0;
    int32_t number[kBatch];  ///< of the window among those given
    int32_t at[kBatch];      ///< its upper left pixel in level 0
    int32_t invNorm[kBatch];
    int32_t margins[kBatch];
    int32_t total[kBatch];
    int32_t value[3][kBatch];  ///< of features that are looked at together; then their bins

    /// What vectors cover; behind the last window is nothing that matters.
    int covered() const { return (count + 7) & ~7; }
};

/// Weak classifiers with the same number of points, `half` on either side.
template <int half, int kCount>
struct Features {
    const uint8_t* points[kCount][2 * half];  ///< of the first window
    int32_t offset[kCount], scale[kCount];
    const uint8_t* lut[kCount];
};

template <class Body>
[[gnu::always_inline]] inline void forWindows(int count, Body body) {
    int first = 0;
    for (; first + 8 <= count; first += 8) {
        KFD_UNROLL for (int i = 0; i < 8; ++i) body(first + i);
    }
    for (; first < count; ++first) body(first);
}

/// One loop for each kind of work: that in the middle is all arithmetic and becomes vectors.
template <int half, int kCount>
void addVotes(const Features<half, kCount> f, Batch& b) {
    forWindows(b.count, [&](int i) {
        const int32_t at = b.at[i];
        KFD_UNROLL for (int k = 0; k < kCount; ++k) {
            int32_t v = 0;
            KFD_UNROLL for (int p = 0; p < half; ++p) v += f.points[k][p][at] - f.points[k][half + p][at];
            b.value[k][i] = v;
        }
    });
    for (int k = 0, covered = b.covered(); k < kCount; ++k) {
        for (int i = 0; i < covered; ++i)
            b.value[k][i] = lutBin(b.value[k][i], b.invNorm[i], f.offset[k], f.scale[k]);
    }
    forWindows(b.count, [&](int i) {
        int32_t sum = 0;
        KFD_UNROLL for (int k = 0; k < kCount; ++k) sum += readTable<int16_t>(f.lut[k], b.value[k][i]);
        b.total[i] += sum;
    });
}

void addStage(const KfdSparseStage& s, const uint32_t* offsets, const uint8_t* pixels, Batch& b) {
    std::fill_n(b.total, b.count, 0);
    const uint8_t *terms = s.terms, *lut = s.luts;
    const auto add = [&]<int half, int kCount>() {
        Features<half, kCount> f;
        for (int k = 0; k < kCount; ++k, terms += 8, lut += 2 * kLutBins) {
            for (int p = 0; p < 2 * half; ++p) f.points[k][p] = pixels + *offsets++;
            f.offset[k] = readTable<int32_t>(terms);
            f.scale[k] = readTable<int32_t>(terms, 1);
            f.lut[k] = lut;
        }
        addVotes(f, b);
    };
    const auto addClass = [&]<int half>(std::integral_constant<int, half>) {
        constexpr int kTogether = half == 1 ? 3 : 1;  // as many as have room in the registers
        int left = s.featuresPerClass[half - 1];
        for (; left >= kTogether; left -= kTogether) add.template operator()<half, kTogether>();
        for (; left > 0; --left) add.template operator()<half, 1>();
    };
    addClass(std::integral_constant<int, 1>{});
    addClass(std::integral_constant<int, 2>{});
    addClass(std::integral_constant<int, 3>{});
    addClass(std::integral_constant<int, 4>{});
}

/// Takes out what a stage rejects, which leaves its number behind.
void reject(Batch& b, int stage, int32_t threshold, Judgement* out) {
    int kept = 0;
    for (int i = 0; i < b.count; ++i) {
        const int32_t margin = b.total[i] - threshold, number = b.number[i];
        out[number].result = -stage;
        b.number[kept] = number;
        b.at[kept] = b.at[i];
        b.invNorm[kept] = b.invNorm[i];
        b.margins[kept] = b.margins[i] + (margin >> 10);
        kept += margin >= 1;
    }
    b.count = kept;
}

}  // namespace

void judgeTogether(const KfdSparseCascade& c, const KfdWindow* windows, int count, int direction, int start,
                   int end, Judgement* out) {
    const int shift = std::countr_zero(static_cast<uint32_t>(c.sum16Mat.cols));
    const KfdImage& level = *c.levelsA[0];
    Batch b;
    b.count = count;
    for (int i = 0; i < count; ++i) {
        const int32_t position = windows[i].position;
        b.number[i] = i;
        b.at[i] = (position >> shift) * level.rowBytes + (position & ((1 << shift) - 1));
        b.invNorm[i] = windows[i].invNorm;
        b.margins[i] = 0;
        out[i] = {};
    }
    std::fill(b.invNorm + count, b.invNorm + b.covered(), 0);
    for (int32_t* const value : b.value) std::fill_n(value, b.covered(), 0);
    for (int k = start; k < end && b.count > 0; ++k) {
        const KfdSparseStage& s = c.stages[k];
        addStage(s, s.pointOffsetsA[direction - 1], level.pixels, b);
        reject(b, k, s.threshold, out);
    }
    for (int i = 0; i < b.count; ++i) out[b.number[i]] = {1, start < end ? b.margins[i] / (end - start) : 0};
}

}  // namespace tov
