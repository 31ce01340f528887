// Sparse cascades: they scan whole images. A weak classifier compares the means of a few blocks of 1, 4, 16
// or 64 pixels, each read as one byte of a level image.
#include "face/sparse.h"

#include <algorithm>
#include <bit>

#include "face/cascade.h"
#include "face/root.h"

namespace tov {
namespace {

// Setting up a cascade turns the packed code of each point into a byte offset from a window's
// corner, once for each direction, so that judging a window only adds offsets to one pointer. A
// window's brightness sums give a factor that evens out contrast; then stages run in order until
// one rejects it. Level set A serves windows listed with packed positions, whose factors must be
// computed beforehand, and set B serves single points, which compute their own. Offsets are stored
// either one or two to an element, and the runner has to match the setup.
struct LevelSet {
    const KfdImage* const* images;

    int64_t planeBytes() const { return int64_t{images[0]->height} * images[0]->rowBytes; }
    const uint8_t* window(int64_t x, int64_t y) const {
        return images[0]->pixels + y * images[0]->rowBytes + x;
    }
};

/// From the window's upper left pixel in level 0 to the block in its own level; the block turns with the
/// window.
int64_t blockOffset(uint16_t code, int direction, const LevelSet& levels) {
    // Bits 0 to 4 hold x, 5 to 9 hold y, 10 and 11 the level. Code 2149 is x 5, y 3, level 2, so
    // the block is 4 pixels wide.
    const int x = code & 31, y = code >> 5 & 31, level = code >> 10 & 3, size = 1 << level;
    // The block's size is subtracted as well, because after a turn another of its corners is the
    // upper left one.
    const int mirroredX = kWindow - x - size, mirroredY = kWindow - y - size;
    // One offset fits windows anywhere only if the levels lie one plane apart in memory and share
    // level 0's row length.
    const int64_t base = level * levels.planeBytes(), pitch = levels.images[level]->rowBytes;
    switch (direction) {
        case 1:
            return base + x + pitch * y;
        case 2:
            // A quarter turn counterclockwise: the window's upper right corner becomes its upper
            // left. Direction 3 turns the other way, and the default is half a turn.
            return base + y + pitch * mirroredX;
        case 3:
            return base + mirroredY + pitch * x;
        default:
            return base + mirroredX + pitch * mirroredY;
    }
}

template <class Write>
void forPoints(const KfdSparseCascade& c, Write write) {
    for (const KfdSparseStage& s : c.stages) {
        for (int i = 0; i < s.pointCount(); ++i) write(s, i, readTable<uint16_t>(s.points, i));
    }
}

template <int half, class Offset>
int32_t difference(const uint8_t* window, int first, Offset offset) {
    int32_t value = 0;
    // The first half of the points counts as positive, the second as negative. With `half` 2,
    // points 0 and 1 are added and 2 and 3 subtracted.
    for (int i = 0; i < half; ++i) value += window[offset(first + i)];
    for (int i = half; i < 2 * half; ++i) value -= window[offset(first + i)];
    return value;
}

/// `offset(i)` gives that of point i of the stage.
template <class Offset>
int32_t stageTotal(const KfdSparseStage& s, int32_t invNorm, const uint8_t* window, Offset offset) {
    const uint8_t *terms = s.terms, *lut = s.luts;
    int32_t total = 0;
    int point = 0;
    const auto addClass = [&]<int half>(std::integral_constant<int, half>) {
        // Terms, tables and points advance together, so a feature's data is found only by passing
        // all those before it. With two features of 2 points and one of 4, the last starts at
        // point 4.
        for (int i = 0; i < s.featuresPerClass[half - 1]; ++i) {
            const int32_t value = difference<half>(window, point, offset);
            total += vote(lut, value, invNorm, readTable<int32_t>(terms), readTable<int32_t>(terms, 1));
            terms += 8;
            lut += 2 * kLutBins;
            point += 2 * half;
        }
    };
    // The order has to stay, since the stage's tables are read straight through from the smallest
    // class to the largest.
    addClass(std::integral_constant<int, 1>{});
    addClass(std::integral_constant<int, 2>{});
    addClass(std::integral_constant<int, 3>{});
    addClass(std::integral_constant<int, 4>{});
    return total;
}

// A window passed only if `result` is above 0: rejection by stage 0 gives -0, which is 0.
struct Verdict {
    int32_t result = 1;   ///< 1, or minus the stage that rejected the window
    int32_t margins = 0;  ///< by which the stages before passed it
};

// `total` computes a stage's sum, so this loop serves both offset formats. An empty range of
// stages passes the window.
template <class Total>
Verdict runStages(const KfdSparseCascade& c, int startStage, int endStage, Total total) {
    Verdict v;
    for (int k = startStage; k < endStage; ++k) {
        const int32_t margin = total(c.stages[k]) - c.stages[k].threshold;
        // A sum equal to the threshold is a rejection.
        if (margin < 1) {
            v.result = -k;
            break;
        }
        // Shifted stage by stage, so fractions are lost each time: margins of 1500 and 1023 add 1
        // + 0.
        v.margins += margin >> 10;
    }
    return v;
}

Verdict runOnLevels(const KfdSparseCascade& c, const KfdWindow& entry, int direction, int startStage,
                    int endStage) {
    // Gives the number of column bits if the width is a power of two. With 1024 columns it is 10,
    // and position 5127 is column 7 of row 5.
    const int shift = std::countr_zero(static_cast<uint32_t>(c.sum16Mat.cols));
    const uint8_t* const window =
        LevelSet{c.levelsA}.window(entry.position & ((1 << shift) - 1), entry.position >> shift);
    return runStages(c, startStage, endStage, [&](const KfdSparseStage& s) {
        // Directions count from 1, the lists from 0.
        const uint32_t* const offsets = s.pointOffsetsA[direction - 1];
        return stageTotal(s, entry.invNorm, window, [=](int i) { return offsets[i]; });
    });
}

/// The sum over the inner window out of a 16-bit integral image. Taken in two parts, each of which fits.
int64_t windowSum(const InnerCorners& at, int64_t position, int64_t half) {
    const auto corner = [&](int i, int64_t where) { return readTable<uint16_t>(at.at[i], where); };
    // `half` has to be a whole number of rows in the units of `position`, so that both parts share
    // the middle row.
    const int64_t middle = position + half;
    // The cast drops overflows of the running sums. Corners 65000, 65200, 65100 and 800 (66336
    // before it wrapped) give -64500, which becomes the true sum 1036. This works while a part's
    // sum stays below 65536.
    const auto top = static_cast<uint16_t>(corner(0, position) - corner(1, position) - corner(0, middle) +
                                           corner(1, middle));
    const auto bottom = static_cast<uint16_t>(corner(0, middle) - corner(1, middle) - corner(2, position) +
                                              corner(3, position));
    return int64_t{top} + bottom;
}

void invNorms(const KfdSparseCascade& c, int32_t scaleIndex, KfdWindow* entries, int32_t count, int64_t half,
              auto square) {
    for (KfdWindow* e = entries; e < entries + count; ++e) {
        const int64_t sum = windowSum(c.sum16Corner, e->position, half);
        // The area squared times the variance, which avoids a division. Pixels 1, 1, 3 and 3 give
        // 4 * 20 - 8 * 8 = 16.
        const int64_t variance = c.squares(square(e->position)) * c.innerArea[scaleIndex] - sum * sum;
        e->invNorm = inverseDeviation(static_cast<uint64_t>(variance));
    }
}

int32_t runAtPoint(const KfdSparseCascade& c, KfdPoint point, int32_t direction, int32_t* confidence,
                   int64_t leastVariance) {
    *confidence = 0;
    // Set B stays unbound if its levels were too large for 16-bit offsets. The 0 returned then
    // looks the same as a rejection by stage 0.
    if (!c.levelsB[0]) return 0;
    const int64_t columns = c.sumMat.cols;
    const int64_t sum = windowSum(c.sumCorner, point.x + columns * point.y, (c.windowHeight >> 1) * columns);
    const int64_t squares = c.squares(point.x + int64_t{c.sqSumMat.cols} * point.y);
    const int64_t variance = squares * c.innerArea[c.scaleCount - 1] - sum * sum;
    // A flat window ends here with 0 whatever the limit. A limit of 1 also stops negative values,
    // while INT64_MIN lets them through.
    if (variance == 0 || variance < leastVariance) return 0;
    const int32_t invNorm = inverseDeviation(static_cast<uint64_t>(variance));
    const uint8_t* const window = LevelSet{c.levelsB}.window(point.x, point.y);
    const Verdict v = runStages(c, 0, c.stageCount, [&](const KfdSparseStage& s) {
        return kfComputeSparseStageSum(&s, s.pointOffsetsB[direction - 1], invNorm, window);
    });
    *confidence = v.margins / c.stageCount;
    return v.result;
}

/// Two 16-bit offsets in each element. A larger set of levels stays unbound.
bool writeShortOffsets(const KfdSparseCascade& c, const LevelSet& levels,
                       uint32_t* const (KfdSparseStage::*lists)[kDirections]) {
    // All four planes together must fit 16 bits: 256 by 64 gives exactly 65536 and passes, 160 by
    // 120 gives 76800 and fails. Nothing has been written by then.
    if (4 * levels.planeBytes() > 0x10000) return false;
    forPoints(c, [&](const KfdSparseStage& s, int i, uint16_t code) {
        for (int d = 0; d < kDirections; ++d) {
            uint32_t& pair = (s.*lists)[d][i / 2];
            const auto offset = static_cast<uint32_t>(blockOffset(code, d + 1, levels));
            // An even point overwrites the whole element and the odd one after it fills the high
            // half, so points must come in rising order. Offsets 0x0102 and 0x0304 give
            // 0x03040102.
            pair = i % 2 ? (pair & 0xffff) | offset << 16 : offset;
        }
    });
    return true;
}

// Copies the pointers only, so the images must live as long as the cascade is used with them.
void take(const KfdImage* (&own)[4], const KfdImage* const* given) { std::copy_n(given, 4, own); }

}  // namespace
}  // namespace tov

using tov::LevelSet;
using tov::Verdict;

// Writes one 32-bit offset to an element, the form that `runSparseClassifier_32shift` and
// `judgeTogether` read. It shares its lists with the paired form, so the later setup decides which
// runners fit. Set B is left as it was.
void kfInitialSparseCascade_32shift(KfdSparseCascade* cascade, const KfdImage* sum, const KfdImage* sqSum,
                                    const KfdImage* sum16, const KfdImage* const levels[4]) {
    if (!cascade || !levels || !cascade->attach(sum, sqSum, sum16)) return;
    tov::take(cascade->levelsA, levels);
    tov::forPoints(*cascade, [&](const KfdSparseStage& s, int i, uint16_t code) {
        for (int d = 0; d < tov::kDirections; ++d)
            s.pointOffsetsA[d][i] = static_cast<uint32_t>(tov::blockOffset(code, d + 1, {levels}));
    });
}

void fpkf_InitialSparseCascade(KfdSparseCascade* cascade, const KfdImage* sum, const KfdImage* sqSum,
                               const KfdImage* sum16, const KfdImage* const levelsA[4],
                               const KfdImage* const levelsB[4]) {
    if (!cascade || !levelsA || !levelsB || !cascade->attach(sum, sqSum, sum16)) return;
    // Levels are bound only after their offsets are written. Each set succeeds or fails alone, and
    // a failed one keeps its earlier binding.
    if (tov::writeShortOffsets(*cascade, {levelsA}, &KfdSparseStage::pointOffsetsA))
        tov::take(cascade->levelsA, levelsA);
    if (tov::writeShortOffsets(*cascade, {levelsB}, &KfdSparseStage::pointOffsetsB))
        tov::take(cascade->levelsB, levelsB);
}

KfdSparseCascade* kfSetImagesForSparseClassifierCascade(KfdSparseCascade* cascade, double scale) {
    if (cascade) cascade->setCorners(scale, 2);
    return cascade;
}

void fpkf_ComputeSparseInvVar_32shift(const KfdSparseCascade* cascade, int32_t scaleIndex, KfdWindow* entries,
                                      int32_t count) {
    // Positions count pixels of the 16-bit sum image here, so the same number also indexes the
    // squares.
    const int64_t half = int64_t{cascade->windowHeight >> 1} * cascade->sum16Mat.cols;
    tov::invNorms(*cascade, scaleIndex, entries, count, half,
                  [](int32_t position) { return int64_t{position}; });
}
void fpkf_ComputeSparseInvVar(const KfdSparseCascade* cascade, int32_t scaleIndex, KfdWindow* entries,
                              int32_t count) {
    // Here a position has its column in the low 8 bits, which puts rows 256 apart.
    const int64_t half = int64_t{cascade->windowHeight >> 1} << 8;
    tov::invNorms(*cascade, scaleIndex, entries, count, half,
                  [columns = int64_t{cascade->sqSumMat.cols}](int32_t position) {
                      // The squares have their own row length, so the position is taken apart:
                      // 1285 is row 5, column 5.
                      return (position >> 8) * columns + (position & 255);
                  });
}

int32_t runSparseClassifier_32shift(const KfdSparseCascade* cascade, const KfdWindow* entry,
                                    int32_t direction, int32_t* confidence, int32_t startStage) {
    // The confidence is averaged over the stages from `startStage` on. If there are none, the
    // window passes with confidence 0.
    const int32_t stages = cascade->stageCount;
    const Verdict v = tov::runOnLevels(*cascade, *entry, direction, startStage, stages);
    *confidence = startStage < stages ? v.margins / (stages - startStage) : 0;
    return v.result;
}

int32_t fpkf_runSparseClassifier(const KfdSparseCascade* cascade, const KfdWindow* entry, int32_t direction,
                                 int32_t* confidence, int32_t startStage) {
    *confidence = 0;
    if (!cascade->levelsA[0]) return 0;
    const uint8_t* const window =
        LevelSet{cascade->levelsA}.window(entry->position & 255, entry->position >> 8);
    // Unlike in the 32-bit variant, the margins are then divided by the count of all stages, even
    // if `startStage` skips some.
    const Verdict v = tov::runStages(*cascade, startStage, cascade->stageCount, [&](const KfdSparseStage& s) {
        return kfComputeSparseStageSum(&s, s.pointOffsetsA[direction - 1], entry->invNorm, window);
    });
    *confidence = v.margins / cascade->stageCount;
    return v.result;
}

int32_t fpkf_kfRunLUTSparseClassifierCascade(const KfdSparseCascade* cascade, KfdPoint point,
                                             int32_t direction, int32_t* confidence) {
    return tov::runAtPoint(*cascade, point, direction, confidence, 1);
}
int32_t fpkf_kfRunLUTSparseClassifierCascade_32shift(const KfdSparseCascade* cascade, KfdPoint point,
                                                     int32_t direction, int32_t* confidence) {
    return tov::runAtPoint(*cascade, point, direction, confidence, INT64_MIN);
}

int32_t kfComputeSparseStageSum(const KfdSparseStage* stage, const uint32_t* offsets, int32_t invNorm,
                                const uint8_t* window) {
    // Point 5 is in the high half of element 2, point 4 in its low half.
    return tov::stageTotal(*stage, invNorm, window,
                           [=](int i) { return offsets[i / 2] >> (i % 2 * 16) & 0xffff; });
}
