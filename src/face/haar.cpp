// LUT-Haar cascades on integral images: they look twice at what the scan found.
//
// A feature is kept as the offset of one corner and two steps along the sides of a cell. In the other three
// directions the corner and the steps turn with the window, so one formula serves all; a quarter turn changes
// the sign of each sum.
#include "face/haar.h"
#include "base/numeric.h"
#include "face/cascade.h"
#include "face/haar_features.h"
#include "face/root.h"

namespace tov {
namespace {

struct Corner {
    int x, y;
};

/// The corner of a box that is the upper left one when the head is upright. Scaled features may reach a pixel
/// out of the window, but not above or left of it when the window lies on its side.
Corner turnedCorner(const CellRect& r, int direction, int side) {
    // The upright corner (x, y) lies at (y, side - x) in direction 2, at (side - y, x) in
    // direction 3 and at (side - x, side - y) in direction 4.
    const int right = r.x + r.width, bottom = r.y + r.height;
    switch (direction) {
        case 1:
            return {r.x, r.y};
        case 2:
            // The box may end past the window: with a side of 20, x = 5 and a width of 16, the
            // plain 15 would put its far end at -1, so the corner moves to 16.
            return {std::max(r.y, 0), std::max(side - right, 0) + r.width};
        case 3:
            return {std::max(side - bottom, 0) + r.height, std::max(r.x, 0)};
        default:
            return {side - r.x, side - r.y};
    }
}

/// Steps to the right and down in the upright window, as steps in the image.
struct Steps {
    int32_t u, v;
};
// A step to the right in the upright window goes up in the image for direction 2 and down for
// direction 3. With a = 3, b = 2 and a stride of 256, direction 2 gives u = -768 and v = 2.
constexpr Steps turnedSteps(int a, int b, int direction, int32_t stride) {
    switch (direction) {
        case 1:
            return {a, b * stride};
        case 2:
            return {-a * stride, b};
        case 3:
            return {a * stride, -b};
        default:
            return {-a, -b * stride};
    }
}

// At a quarter turn the first corner is one that counts negatively in a rectangle sum, hence the
// change of sign.
constexpr bool quarterTurn(int direction) { return direction == 2 || direction == 3; }

template <class Visit>
void forFeatures(const KfdHaarStage& s, Visit visit) {
    // Features are sorted by type, and `i` runs on from one type to the next: counts of 2, 0, 1
    // visit (1, 0), (1, 1), (3, 2).
    for (int type = 1, i = 0; type <= 11; ++type) {
        for (const int end = i + s.typeCount[type - 1]; i < end; ++i) visit(type, i);
    }
}

// Writes 3 words for types up to 5, 6 for type 7 and 4 for the other ones, and returns the place
// after them. stageSum() steps through them with offsetWords(), so the two must agree.
int32_t* writeOffsets(int32_t* out, int type, const PlacedFeature& f, int direction, int side,
                      int32_t stride) {
    const auto at = [=](Corner c) { return c.x + c.y * stride; };
    const Steps cell = turnedSteps(f.a, f.b, direction, stride);
    *out++ = at(turnedCorner(f.whole, direction, side));
    *out++ = cell.u;
    *out++ = cell.v;
    if (type >= 6) *out++ = at(turnedCorner(f.part, direction, side));
    if (type == 7) {
        // The second rectangle of type 7 stands where the first one lies, so its sides are
        // swapped.
        const Steps part = turnedSteps(f.b, f.a, direction, stride);
        *out++ = part.u;
        *out++ = part.v;
    }
    return out;
}

uint32_t packed(int type, const PlacedFeature& f, int direction, int side) {
    const Corner p = turnedCorner(f.whole, direction, side);
    const Corner q = type >= 6 ? turnedCorner(f.part, direction, side) : Corner{};
    const int fields[] = {p.x, q.x, p.y, q.y, f.a, f.b};
    uint32_t code = 0;
    // Six fields of 5 bits, the lowest first, so values must stay within 0 to 31. A corner at (3,
    // 5) with a = 4, b = 2 and no part gives 3 | 5 << 10 | 4 << 20 | 2 << 25.
    for (int i = 0; i < 6; ++i) code |= (static_cast<uint32_t>(fields[i]) & 31) << 5 * i;
    return code;
}

/// Walks through a stage; `value(type, i)` gives its features' values.
template <class Value>
int32_t stageTotal(const KfdHaarStage& s, int32_t invNorm, Value value) {
    const uint8_t *lutA = s.lutA, *lutB = s.lutB;
    int32_t total = 0;
    forFeatures(s, [&](int type, int i) {
        // Types 1 and 5 take their tables from one run of bytes, the others from the second. The
        // reference moves just the pointer that was used, and since tables are found by order
        // alone, no feature may be skipped.
        const uint8_t*& lut = type == 1 || type == 5 ? lutA : lutB;
        total += vote(lut, value(type, i), invNorm, s.terms[2 * i], s.terms[2 * i + 1]);
        lut += 2 * kLutBins;
    });
    return total;
}

/// Sums of a wrapping integral image: exact as long as the true sum fits the element.
template <class T, int direction>
auto sumsOf(const T* window) {
    return [window](int32_t corner, int32_t u, int32_t v) {
        const T* const p = window + corner;
        // Unsigned arithmetic lets sums wrap, and the cast to the element type removes the excess.
        // In 16 bits, true corners 65000, 65500, 65400 and 66000 are stored with 464 for the last;
        // the total of -65436 is cut to 100, the true sum.
        const auto sum = static_cast<uint32_t>(p[0]) - static_cast<uint32_t>(p[u]) -
                         static_cast<uint32_t>(p[v]) + static_cast<uint32_t>(p[u + v]);
        return static_cast<int32_t>(static_cast<T>(quarterTurn(direction) ? 0 - sum : sum));
    };
}

template <int direction>
int32_t stageSum(const KfdHaarStage* stage, const int32_t* offsets, int32_t invNorm, const int32_t* window) {
    return stageTotal(*stage, invNorm, [&, sum = sumsOf<int32_t, direction>(window)](int type, int) {
        // Keeps the start of this feature's words, as `offsets` moves on to the next feature
        // before they are read.
        const int32_t* const o = offsets;
        offsets += offsetWords(type);
        const bool ownSides = type == 7;
        return featureValue(type, o[0], type >= 6 ? o[3] : 0, o[1], o[2], ownSides ? o[4] : o[1],
                            ownSides ? o[5] : o[2], sum);
    });
}

template <int direction, int rowShift>
int32_t shortStageSum(const KfdHaarStage* stage, const uint32_t* codes, int32_t invNorm,
                      const uint16_t* window) {
    return stageTotal(*stage, invNorm, [&, sum = sumsOf<uint16_t, direction>(window)](int type, int i) {
        constexpr int32_t stride = 1 << rowShift;
        // Reads the layout of packed(): fields 0 and 2 are the corner of the whole, 1 and 3 that
        // of the part, 4 and 5 the cell.
        const auto field = [code = codes[i]](int n) { return static_cast<int32_t>(code >> 5 * n & 31); };
        const Steps cell = turnedSteps(field(4), field(5), direction, stride);
        const Steps part = type == 7 ? turnedSteps(field(5), field(4), direction, stride) : cell;
        return featureValue(type, field(0) + field(2) * stride, field(1) + field(3) * stride, cell.u, cell.v,
                            part.u, part.v, sum);
    });
}

template <int rowShift>
int32_t runShort(const KfdHaarCascade& c, const KfdWindow& entry, int direction, int32_t* confidence,
                 int startStage) {
    constexpr decltype(&shortStageSum<1, rowShift>) kSums[] = {
        shortStageSum<1, rowShift>, shortStageSum<2, rowShift>, shortStageSum<3, rowShift>,
        shortStageSum<4, rowShift>};
    const auto* const window = reinterpret_cast<const uint16_t*>(c.sum16Mat.data) + entry.position;
    int32_t margins = 0, result = 1;
    // The result is 1 when the stages from `startStage` on pass, otherwise minus the index of the
    // failing stage. A failure at stage 0 gives 0, so callers should compare with 1.
    for (int k = startStage; k < c.stageCount && result == 1; ++k) {
        const KfdHaarStage& s = c.stages[k];
        const int32_t margin =
            kSums[direction - 1](&s, s.packedCodes[direction - 1], entry.invNorm, window) - s.threshold;
        if (margin < 1)
            result = -k;
        else
            margins += margin >> 10;
    }
    *confidence = startStage < c.stageCount ? margins / c.stageCount : 0;
    // The confidence is divided by the full stage count, even when the run began later or ended
    // early.
    return result;
}

/// `square(position)` tells where the window begins among the sums of squares.
template <class Square>
void invNorms(const KfdHaarCascade& c, KfdWindow* entries, int32_t count, Square square) {
    // N times the sum of squares less the squared sum is N * N times the variance, without a
    // division: pixels 1, 1, 3, 3 give 4 * 20 - 64 = 16 for a variance of 1.
    constexpr int64_t kArea = (kWindow - 2) * (kWindow - 2);
    for (KfdWindow* e = entries; e < entries + count; ++e) {
        const int64_t sum = c.sum16Corner.sum<uint16_t>(e->position);
        e->invNorm =
            inverseDeviation(static_cast<uint64_t>(c.squares(square(e->position)) * kArea - sum * sum));
    }
}

}  // namespace
}  // namespace tov

using tov::shortStageSum;
using tov::stageSum;

void fpkf_kfInitialCascade(KfdHaarCascade* cascade, const KfdImage* sum, const KfdImage* sqSum,
                           const KfdImage* sum16) {
    if (!cascade || !cascade->attach(sum, sqSum, sum16)) return;
    KfdHaarCascade& c = *cascade;
    const int64_t features = c.packedCodes.size() / tov::kDirections;
    double scale = 1;
    // The last index holds scale 1 and the first the largest: with three scales, indices 2, 1, 0
    // get 1, 1.2 and 1.44.
    for (int i = c.scaleCount - 1; i >= 0; --i, scale *= 1.2) {
        const int scale10 = tov::truncSat<int32_t>(1024 * scale);
        const int side = tov::truncSat<int32_t>(c.windowWidth * scale + 0.5);
        int32_t* out[tov::kDirections];
        for (int d = 0; d < tov::kDirections; ++d)
            out[d] = c.offsets.data() + (d * c.scaleCount + i) * c.offsetCount;
        uint32_t* code = c.packedCodes.data();
        for (const KfdHaarStage& s : c.stages) {
            tov::forFeatures(s, [&](int type, int f) {
                const tov::PlacedFeature placed = tov::placeFeature(type, s.rectWords + 3 * f, scale10);
                for (int d = 0; d < tov::kDirections; ++d) {
                    // The row length is built into the offsets, so they fit integral images of
                    // this width and no other.
                    out[d] = tov::writeOffsets(out[d], type, placed, d + 1, side, sum->width);
                    // Packed codes have no index for the scale, so just scale 1 is stored; the
                    // codes of one direction lie `features` apart from those of the next.
                    if (i == c.scaleCount - 1) code[d * features] = tov::packed(type, placed, d + 1, side);
                }
                ++code;
            });
        }
    }
}

KfdHaarCascade* kfSetImagesForHaarClassifierCascade(KfdHaarCascade* cascade, int32_t, double scale) {
    if (cascade) cascade->setCorners(scale, 4);
    return cascade;
}

int32_t kfRunLUTHaarClassifierCascade(const KfdHaarCascade* cascade, KfdPoint point, int32_t direction,
                                      int32_t scaleIndex, int32_t* confidence) {
    constexpr decltype(&stageSum<1>) kSums[] = {stageSum<1>, stageSum<2>, stageSum<3>, stageSum<4>};
    const KfdHaarCascade& c = *cascade;
    const int64_t at = point.x + int64_t{c.sumMat.cols} * point.y;
    const int64_t sum = c.sumCorner.sum<int32_t>(at);
    const int64_t variance =
        c.squares(point.x + int64_t{c.sqSumMat.cols} * point.y) * c.innerArea[scaleIndex] - sum * sum;
    // A flat window has no contrast to normalise by, and a negative value would turn huge as
    // unsigned. The 0 is the same as for a failure at stage 0.
    if (variance < 1) {
        *confidence = 0;
        return 0;
    }
    const int32_t invNorm = tov::inverseDeviation(static_cast<uint64_t>(variance));
    const int32_t* const window = reinterpret_cast<const int32_t*>(c.sumMat.data) + at;
    int32_t margins = 0;
    for (int k = 0; k < c.stageCount; ++k) {
        const KfdHaarStage& s = c.stages[k];
        const int32_t margin =
            kSums[direction - 1](&s, s.offsets[direction - 1][scaleIndex], invNorm, window) - s.threshold;
        if (margin < 1) return -k;
        margins += margin >> 10;
    }
    *confidence = margins / c.stageCount;
    return 1;
}

int32_t runClassifier_8(const KfdHaarCascade* cascade, const KfdWindow* entry, int32_t, int32_t direction,
                        int32_t* confidence, int32_t startStage) {
    return tov::runShort<8>(*cascade, *entry, direction, confidence, startStage);
}
int32_t runClassifier_9(const KfdHaarCascade* cascade, const KfdWindow* entry, int32_t, int32_t direction,
                        int32_t* confidence, int32_t startStage) {
    return tov::runShort<9>(*cascade, *entry, direction, confidence, startStage);
}

void ComputeInvVar_FD(const KfdHaarCascade* cascade, int32_t, KfdWindow* entries, int32_t count) {
    tov::invNorms(*cascade, entries, count, [](int32_t position) { return int64_t{position}; });
}
void ComputeInvVar_FT(const KfdHaarCascade* cascade, int32_t, KfdWindow* entries, int32_t count) {
    tov::invNorms(*cascade, entries, count, [columns = int64_t{cascade->sqSumMat.cols}](int32_t position) {
        // The row sits above the low 8 bits: position 770 is row 3, column 2, and with 100 columns
        // the squares begin at 302.
        return (position >> 8) * columns + (position & 255);
    });
}

#define TOV_STAGE_SUM(name, direction)                                               \
    int32_t name(const KfdHaarStage* stage, const int32_t* offsets, int32_t invNorm, \
                 const int32_t* window) {                                            \
        return stageSum<direction>(stage, offsets, invNorm, window);                 \
    }
#define TOV_SHORT_STAGE_SUM(name, direction, rowShift)                              \
    int32_t name(const KfdHaarStage* stage, const uint32_t* codes, int32_t invNorm, \
                 const uint16_t* window) {                                          \
        return shortStageSum<direction, rowShift>(stage, codes, invNorm, window);   \
    }
TOV_STAGE_SUM(kfComputeStageSum, 1)
TOV_STAGE_SUM(kfComputeStageSum2, 2)
TOV_STAGE_SUM(kfComputeStageSum3, 3)
TOV_STAGE_SUM(kfComputeStageSum4, 4)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum_8, 1, 8)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum2_8, 2, 8)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum3_8, 3, 8)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum4_8, 4, 8)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum_9, 1, 9)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum2_9, 2, 9)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum3_9, 3, 9)
TOV_SHORT_STAGE_SUM(kfComputeShortStageSum4_9, 4, 9)
