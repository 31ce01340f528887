#include "face/sparse_batch.h"

#include <algorithm>
#include <bit>

#include "face/cascade.h"

#define KFD_UNROLL _Pragma("GCC unroll 8")

namespace tov {
namespace {

constexpr int kLanes = 8;  // numbers of windows are rounded up to them

/// The windows that no stage has rejected yet. The arrays are longer than `count`, up to whole lanes.
struct Batch {
    int count = 0;
    int32_t number[kBatch];  ///< of the window among those given
    int32_t at[kBatch];      ///< its upper left pixel in level 0
    int32_t invNorm[kBatch];
    int32_t margins[kBatch];
    int32_t total[kBatch];

    int lanes() const { return (count + kLanes - 1) / kLanes * kLanes; }

    /// Lanes behind the last window repeat it.
    void fillUp() {
        if (count == 0) return;
        for (int i = count; i < lanes(); ++i) {
            at[i] = at[count - 1];
            invNorm[i] = invNorm[count - 1];
        }
    }
};

/// Weak classifiers with the same number of points, `half` on either side.
template <int half, int kCount>
struct Features {
    const uint8_t* points[kCount][2 * half];  ///< of the first window
    int32_t offset[kCount], scale[kCount];
    const uint8_t* lut[kCount];
};

template <class Body>
[[gnu::always_inline]] inline void forLanes(int lanes, Body body) {
    for (int first = 0; first < lanes; first += kLanes) {
        KFD_UNROLL for (int i = 0; i < kLanes; ++i) body(first + i);
    }
}

/// One loop for each kind of work: that in the middle is all arithmetic and becomes vectors.
template <int half, int kCount>
void addVotes(const Features<half, kCount> f, Batch& b) {
    const int lanes = b.lanes();
    alignas(32) int32_t value[kCount][kBatch];
    forLanes(lanes, [&](int i) {
        const int32_t at = b.at[i];
        KFD_UNROLL for (int k = 0; k < kCount; ++k) {
            int32_t v = 0;
            KFD_UNROLL for (int p = 0; p < half; ++p) v += f.points[k][p][at] - f.points[k][half + p][at];
            value[k][i] = v;
        }
    });
    for (int k = 0; k < kCount; ++k) {
        for (int i = 0; i < lanes; ++i)
            value[k][i] = lutBin(value[k][i], b.invNorm[i], f.offset[k], f.scale[k]);
    }
    forLanes(lanes, [&](int i) {
        int32_t sum = 0;
        KFD_UNROLL for (int k = 0; k < kCount; ++k) sum += readTable<int16_t>(f.lut[k], value[k][i]);
        b.total[i] += sum;
    });
}

void addStage(const KfdSparseStage& s, const uint32_t* offsets, const uint8_t* pixels, Batch& b) {
    std::fill_n(b.total, b.lanes(), 0);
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
    b.fillUp();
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
    b.fillUp();
    for (int k = start; k < end && b.count > 0; ++k) {
        const KfdSparseStage& s = c.stages[k];
        addStage(s, s.pointOffsetsA[direction - 1], level.pixels, b);
        reject(b, k, s.threshold, out);
    }
    for (int i = 0; i < b.count; ++i) out[b.number[i]] = {1, start < end ? b.margins[i] / (end - start) : 0};
}

}  // namespace tov
