// Loaded cascades. A cascade is a row of stages, each a sum of weak classifiers against a threshold; a weak
// classifier looks its vote up in a table of 48 entries. LUT-Haar cascades compare sums of rectangles, sparse
// ones a few block means. Both are tried in four directions, by turning the features instead of the image.
#pragma once

#include <cstdint>
#include <cstring>

#include "base/buf.h"
#include "tovalin/faces.h"

namespace tov {

constexpr int kWindow = 20;  // pixels, in every table
constexpr int kLutBins = 48;
constexpr int kDirections = 4;  // 1 up, 2 left, 3 right, 4 down; arrays count from 0

/// Tables may begin at any address.
template <class T>
T readTable(const void* table, int64_t index = 0) {
    T value;
    std::memcpy(&value, static_cast<const uint8_t*>(table) + index * static_cast<int64_t>(sizeof(T)),
                sizeof(T));
    return value;
}

/// Where a weak classifier finds its vote. Products wrap, which trained tables reckon with.
inline int32_t lutBin(int32_t value, int32_t invNorm, int32_t offset, int32_t scale) {
    const auto t = static_cast<int32_t>(static_cast<uint32_t>(value) * static_cast<uint32_t>(invNorm) +
                                        static_cast<uint32_t>(offset)) >>
                   14;
    auto u = static_cast<int32_t>(static_cast<uint32_t>(t) * static_cast<uint32_t>(scale));
    constexpr int32_t last = (kLutBins - 1) << 21;
    u = u < 0 ? 0 : u > last ? last : u;
    return (u + (1 << 20)) >> 21;
}
inline int32_t vote(const uint8_t* lut, int32_t value, int32_t invNorm, int32_t offset, int32_t scale) {
    return readTable<int16_t>(lut, lutBin(value, invNorm, offset, scale));
}

/// Where the corners of the window's inner part lie in an integral image; the window's border isn't counted.
struct InnerCorners {
    const uint8_t* at[4] = {};  ///< upper left, upper right, lower left, lower right

    void set(const KfdMat& matrix, int64_t elementBytes, int inner, int border);

    /// Of the window whose upper left element is number `index`.
    template <class T>
    T sum(int64_t index) const {
        return static_cast<T>(readTable<T>(at[0], index) - readTable<T>(at[1], index) -
                              readTable<T>(at[2], index) + readTable<T>(at[3], index));
    }
};

/// What both kinds have in common.
struct CascadeBase {
    int32_t stageCount = 0;
    int32_t scaleCount = 0;
    int32_t windowWidth = 0, windowHeight = 0;
    Buf<int32_t> innerArea;  ///< pixels of the inner window at each scale, the largest first
    KfdMat sumMat{}, sqSumMat{}, sum16Mat{};
    InnerCorners sumCorner, sqSumCorner, sum16Corner;

    bool hasWideSquares() const { return (sqSumMat.type & 31) == 6; }
    int64_t squares(int64_t index) const {
        return hasWideSquares() ? sqSumCorner.sum<int64_t>(index) : sqSumCorner.sum<uint32_t>(index);
    }
    bool readHeader(const uint8_t* table, int32_t scales, PlatMemHandle memory);
    void setCorners(double scale, int64_t sumBytes);
    bool attach(const KfdImage* sum, const KfdImage* sqSum, const KfdImage* sum16);
};

}  // namespace tov

struct KfdHaarStage {
    int32_t threshold;
    int32_t featureCount;
    int32_t typeCount[11];
    const uint32_t* rectWords;                        ///< three for each feature: A, B, D, as in the table
    const int32_t* const* offsets[tov::kDirections];  ///< for each scale the corners, see haar_features.h
    const uint32_t* packedCodes[tov::kDirections];    ///< one for each feature, at scale 1
    const int32_t* terms;                             ///< offset and scale of each feature
    const uint8_t* lutA;                              ///< of types 1 and 5
    const uint8_t* lutB;                              ///< of all others
};

struct KfdHaarCascade : tov::CascadeBase {
    tov::Buf<KfdHaarStage> stages;
    tov::Buf<uint32_t> rectWords, packedCodes;
    tov::Buf<int32_t> terms, offsets;
    tov::Buf<const int32_t*> offsetLists;
    int64_t offsetCount = 0;  ///< of one direction and scale
};

struct KfdSparseStage {
    int32_t threshold;
    int32_t featureCount;
    const uint8_t* points;                      ///< codes: x in bits 0 to 4, y in 5 to 9, level above
    int32_t featuresPerClass[4];                ///< with 2, 4, 6 and 8 points
    uint32_t* pointOffsetsA[tov::kDirections];  ///< of 32 bits, or two of 16 in each
    uint32_t* pointOffsetsB[tov::kDirections];
    const uint8_t* terms;
    const uint8_t* luts;

    int32_t pointCount() const {
        return 2 * featuresPerClass[0] + 4 * featuresPerClass[1] + 6 * featuresPerClass[2] +
               8 * featuresPerClass[3];
    }
};

struct KfdSparseCascade : tov::CascadeBase {
    tov::Buf<KfdSparseStage> stages;
    tov::Buf<uint32_t> offsetsA, offsetsB;
    const KfdImage* levelsA[4] = {};
    const KfdImage* levelsB[4] = {};
};
