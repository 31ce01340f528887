// Reads the trained tables. A table of the mirrored detector stores only what the mirror changes and takes
// the rest from the cascade that it mirrors.
#include "face/cascade.h"

#include <bit>

#include "base/numeric.h"
#include "face/memory.h"

static_assert(std::endian::native == std::endian::little, "tables are read as they are stored");

namespace tov {
namespace {

constexpr int64_t kTableHeader = 16;
constexpr int64_t kLutBytes = 2 * kLutBins;

// How many corner offsets a stage takes for one direction and scale: three for each feature and
// more for some types. Ten features, two of them counted in c[6], make 30 + 6 = 36. Both passes of
// loadHaar() rely on the same number.
int64_t haarOffsetWords(const KfdHaarStage& s) {
    const int32_t* const c = s.typeCount;  // of type 1 on
    return 3 * s.featureCount + c[5] + 3 * c[6] + c[7] + c[8] + c[9] + c[10];
}

const uint8_t* readHaarHeader(const uint8_t* at, KfdHaarStage& s) {
    s.featureCount = readTable<int32_t>(at);
    for (int i = 0; i < 11; ++i) s.typeCount[i] = readTable<int32_t>(at, 1 + i);
    s.threshold = readTable<int32_t>(at, 12);
    return at + 52;
}

// The stage's length in the table: 13 header words, four words for each feature, a fifth for those
// of typeCount[4], then the lookup tables. With 10 features, 2 in typeCount[0] and 1 in
// typeCount[4], that is 1176 bytes in a base table and 504 in a mirrored one, which brings 3
// lookup tables instead of 10.
const uint8_t* afterHaarStage(const uint8_t* at, const KfdHaarStage& s, bool isBase) {
    const int64_t own = s.typeCount[0] + s.typeCount[4], all = s.featureCount;
    return at + 52 + 16 * all + 4 * s.typeCount[4] + kLutBytes * (isBase ? all : own);
}

/// Copies what the features say into the cascade's lists and returns what follows them in the table.
const uint8_t* readHaarFeatures(const uint8_t* at, const KfdHaarStage& s, uint32_t* rects, int32_t* terms) {
    for (int type = 0; type < 11; ++type) {
        const int words = type == 4 ? 3 : 2;
        for (int i = 0; i < s.typeCount[type]; ++i, rects += 3, terms += 2) {
            // Three words are kept even where the table has two, so that feature i starts at word
            // 3 * i.
            for (int w = 0; w < 3; ++w) rects[w] = w < words ? readTable<uint32_t>(at, w) : 0;
            // 8192 is half of 1 << 14 and makes the shift in lutBin() round: a stored 3000 becomes
            // 5192.
            terms[0] = 8192 - readTable<int32_t>(at, words);
            terms[1] = readTable<int32_t>(at, words + 1);
            at += 4 * (words + 2);
        }
    }
    return at;
}

// Goes through the table twice: first to add up the sizes, then, with the buffers allocated, to
// hand each stage its share of them. The lookup tables aren't copied, so `table` has to outlive
// the cascade, and so does the table of `base`. A base needs at least as many stages as the
// mirrored cascade.
bool loadHaar(KfdHaarCascade& c, const KfdHaarCascade* base, const uint8_t* table, int32_t scales,
              PlatMemHandle memory) {
    if (!c.readHeader(table, scales, memory)) return false;
    c.stages = Buf<KfdHaarStage>::zeroed(c.stageCount, memory);
    if (!c.stages) return false;
    const uint8_t* at = table + kTableHeader;
    int64_t features = 0;
    for (KfdHaarStage& s : c.stages) {
        readHaarHeader(at, s);
        at = afterHaarStage(at, s, !base);
        features += s.featureCount;
        c.offsetCount += haarOffsetWords(s);
    }
    c.rectWords = Buf<uint32_t>::alloc(3 * features, memory);
    c.terms = Buf<int32_t>::alloc(2 * features, memory);
    c.packedCodes = Buf<uint32_t>::zeroed(kDirections * features, memory);
    c.offsets = Buf<int32_t>::zeroed(kDirections * scales * c.offsetCount, memory);
    c.offsetLists = Buf<const int32_t*>::alloc(int64_t{kDirections} * scales * c.stageCount, memory);
    if (!c.rectWords || !c.terms || !c.packedCodes || !c.offsets || !c.offsetLists) return false;

    at = table + kTableHeader;
    int64_t feature = 0, offset = 0;
    const int32_t** lists = c.offsetLists.data();
    for (int64_t i = 0; i < c.stageCount; ++i) {
        KfdHaarStage& s = c.stages[i];
        s.rectWords = c.rectWords.data() + 3 * feature;
        s.terms = c.terms.data() + 2 * feature;
        s.lutA = readHaarFeatures(at + 52, s, c.rectWords.data() + 3 * feature, c.terms.data() + 2 * feature);
        // The stage's own lookup tables come first, those of typeCount[0] and typeCount[4]; the
        // others follow them in a base table and are borrowed from the base in a mirrored one.
        s.lutB = base ? base->stages[i].lutB : s.lutA + kLutBytes * (s.typeCount[0] + s.typeCount[4]);
        for (int d = 0; d < kDirections; ++d) {
            // Codes lie by direction, then by feature through all stages. Offsets lie by
            // direction, scale and stage: with 5 scales, direction 1 at scale 2 starts at 7 *
            // offsetCount. So offsets[d][scale] leads straight to this stage's list.
            s.packedCodes[d] = c.packedCodes.data() + d * features + feature;
            s.offsets[d] = lists;
            for (int scale = 0; scale < scales; ++scale)
                *lists++ = c.offsets.data() + (d * scales + scale) * c.offsetCount + offset;
        }
        at = afterHaarStage(at, s, !base);
        feature += s.featureCount;
        offset += haarOffsetWords(s);
    }
    return true;
}

bool loadSparse(KfdSparseCascade& c, const KfdSparseCascade* base, const uint8_t* table, int32_t scales,
                PlatMemHandle memory) {
    if (!c.readHeader(table, scales, memory)) return false;
    c.stages = Buf<KfdSparseStage>::zeroed(c.stageCount, memory);
    if (!c.stages) return false;
    const uint8_t* at = table + kTableHeader;
    int64_t points = 0;
    for (int64_t i = 0; i < c.stageCount; ++i) {
        KfdSparseStage& s = c.stages[i];
        s.featureCount = readTable<int32_t>(at);
        s.threshold = readTable<int32_t>(at, 1);
        for (int k = 0; k < 4; ++k) s.featuresPerClass[k] = readTable<int32_t>(at, 2 + k);
        s.points = at + 24;
        at = s.points + 2 * s.pointCount();
        // A mirrored stage ends after its points, two bytes each; terms and lookup tables are the
        // base's. Ten features with 4 points each take 24 + 80 = 104 bytes there, and 1040 more in
        // a base table.
        s.terms = base ? base->stages[i].terms : at;
        s.luts = base ? base->stages[i].luts : at + 8 * int64_t{s.featureCount};
        if (!base) at += (8 + kLutBytes) * s.featureCount;
        points += s.pointCount();
    }
    c.offsetsA = Buf<uint32_t>::zeroed(kDirections * points, memory);
    c.offsetsB = Buf<uint32_t>::zeroed(kDirections * points, memory);
    if (!c.offsetsA || !c.offsetsB) return false;
    int64_t first = 0;
    for (KfdSparseStage& s : c.stages) {
        // Here the four directions of a stage lie side by side, unlike in the Haar cascade, and
        // there is no list for each scale.
        for (int d = 0; d < kDirections; ++d, first += s.pointCount()) {
            s.pointOffsetsA[d] = c.offsetsA.data() + first;
            s.pointOffsetsB[d] = c.offsetsB.data() + first;
        }
    }
    return true;
}

}  // namespace

void InnerCorners::set(const KfdMat& matrix, int64_t elementBytes, int inner, int border) {
    // Bit 0 of i picks the right side, bit 1 the lower one, which is the order that
    // InnerCorners::sum() expects.
    for (int i = 0; i < 4; ++i) {
        const int64_t x = border + (i & 1) * inner, y = border + (i >> 1) * inner;
        at[i] = matrix.data + y * matrix.step + x * elementBytes;
    }
}

bool CascadeBase::readHeader(const uint8_t* table, int32_t scales, PlatMemHandle memory) {
    stageCount = readTable<int32_t>(table, 1);
    windowWidth = readTable<int32_t>(table, 2);
    windowHeight = readTable<int32_t>(table, 3);
    scaleCount = scales;
    innerArea = Buf<int32_t>::alloc(scales, memory);
    if (!innerArea) return false;
    double factor = 1;
    // Filled from the end, as the last scale is the window's own size. For a window of 20 and 5
    // scales the areas are 1369, 961, 676, 484 and 324.
    for (int i = scales - 1; i >= 0; --i, factor *= 1.2) {
        innerArea[i] = truncSat<int32_t>((windowWidth - 2) * factor + 0.5) *
                       truncSat<int32_t>((windowHeight - 2) * factor + 0.5);
    }
    return true;
}

void CascadeBase::setCorners(double scale, int64_t sumBytes) {
    // Without a valid scale or an attached sum image the corners stay as they were.
    if (!(scale > 0) || !sumMat.data) return;
    // The border is one pixel of the unscaled window. At a scale of 1.44 a window of 20 gets a
    // border of 1 and an inner side of 26.
    const int border = truncSat<int32_t>(scale + 0.5);
    const int inner = truncSat<int32_t>((windowWidth - 2) * scale + 0.5);
    sumCorner.set(sumMat, sumBytes, inner, border);
    sqSumCorner.set(sqSumMat, hasWideSquares() ? 8 : 4, inner, border);
    sum16Corner.set(sum16Mat, 2, inner, border);
}

// Stops at the first image that gives no matrix. The corners are addresses within these matrices,
// so setCorners() has to run again after each attach.
bool CascadeBase::attach(const KfdImage* sum, const KfdImage* sqSum, const KfdImage* sum16) {
    return fpkf_kfGetMat(sum, &sumMat, nullptr) && fpkf_kfGetMat(sqSum, &sqSumMat, nullptr) &&
           fpkf_kfGetMat(sum16, &sum16Mat, nullptr);
}

}  // namespace tov

namespace {
constexpr int32_t kMostScales = 32;  // keeps the areas within 32 bits
}

// Null for a missing table, a scale count outside 1 to kMostScales or a lack of memory. Without a
// base, the table is read as a complete one.
KfdHaarCascade* fpkf_LoadLUTHidCascade(PlatMemHandle memory, const KfdHaarCascade* base, const void* table,
                                       int32_t scaleCount) {
    if (!table || scaleCount < 1 || scaleCount > kMostScales) return nullptr;
    auto* cascade = tov::createIn<KfdHaarCascade>(memory);
    // A cascade that was loaded in part is destroyed here, so the caller gets a whole one or none.
    if (cascade && !tov::loadHaar(*cascade, base, static_cast<const uint8_t*>(table), scaleCount, memory)) {
        tov::destroyIn(memory, cascade);
        cascade = nullptr;
    }
    return cascade;
}

// Follows the same rules as the Haar loader, and here too the cascade keeps pointing into the
// table.
KfdSparseCascade* fpkf_LoadLUTHidSparseCascade(PlatMemHandle memory, const KfdSparseCascade* base,
                                               const void* table, int32_t scaleCount) {
    if (!table || scaleCount < 1 || scaleCount > kMostScales) return nullptr;
    auto* cascade = tov::createIn<KfdSparseCascade>(memory);
    if (cascade && !tov::loadSparse(*cascade, base, static_cast<const uint8_t*>(table), scaleCount, memory)) {
        tov::destroyIn(memory, cascade);
        cascade = nullptr;
    }
    return cascade;
}
