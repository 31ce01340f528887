// What one HDR run over many frames keeps, from registering the frames to the finished picture. Everything
// but the settings is thrown away as a whole when a run ends.
//
// All decisions are made on frames of an eighth of the input's size, the reduced frames. Frames have roles:
// the largest exposure value belongs to the darkest frame, the middle one to the reference. Arrays [3] count
// by frame or by role, as each says.
#pragma once

#include <array>
#include <cstdint>

#include "base/buf.h"
#include "base/work_block.h"
#include "hdr/align/features.h"
#include "hdr/align/fit_motion.h"
#include "hdr/align/match_table.h"
#include "hdr/align/perspective.h"
#include "hdr/images/image_record.h"
#include "hdr/shot/align_state.h"
#include "tovalin/parallel.h"
#include "tovalin/toolkit/hdr_merge.h"

struct KhdrHandle;

namespace tov {

/// The order of everything that is kept by role.
enum HdrRole { kReference = 0, kDarkest = 1, kBrightest = 2 };
inline constexpr int kHdrRoles = 3;  ///< also of two frames: their reference is the brightest one, too

inline constexpr int kHdrBands = 8;
inline constexpr int32_t kCantMerge = 5;  ///< what a run answers whose frames don't go together

struct HdrRect {
    int32_t left = 0, top = 0, width = 0, height = 0;
};

/// How far a corner of the reference lies off in a frame that has been moved onto it, in reduced pixels.
struct HdrResidual {
    float dx = 0, dy = 0;
    int32_t looks = 0;  ///< distance of the descriptors and 1, up to 45; 0: not found
};

/// What the search for ghosts says about the picture as a whole.
struct GhostFindings {
    int32_t ghostPercent = 0;         ///< of the cells, which differ
    int32_t brightGhostCells = 0;     ///< ghosts of the brightest frame, where it would show more
    int32_t highLumaCells = 0;        ///< nearly white ones among those that differ from the darkest frame
    bool satGhostFlag = false;        ///< something large and white moved
    bool darkGhostFlag = false;       ///< much of what the darkest frame gives is nearly black there
    bool partialBrightFlag = false;   ///< the brightest frame shows only parts of something
    bool brightGhostPresent = false;  ///< any pixel of such a ghost
    bool darkUsePresent = false;      ///< any pixel that differs, and comes from the darkest frame
    bool skinRefFlag = false;         ///< skin is bright, and comes mostly from the reference
    bool restoreReference = false;    ///< a dark face before white: the reference frame stays as it is
};

/// Lines and lists of one merging band. Lines have an element for each column of the frame, with some room.
struct HdrBandBuffers {
    /// Where the weights of the darkest and of the brightest frame turn from zero into something and back.
    std::array<Buf<uint32_t>, 2> runs;
    std::array<int32_t, 2> runCounts{};
    Buf<uint16_t> gainLines;     ///< four matching lines, or the tone gain of a row
    Buf<uint16_t> group;         ///< samples of both other frames side by side, 16 for four columns
    Buf<int16_t> w0, w1, w2, b;  ///< weights of reference, darkest, brightest; of the bright end
    Buf<uint16_t> toneLine, toneWork;
    Buf<int16_t> blendLines;    ///< nine lines of `blendPitch`, of the fusion grids; with `blendMode` only
    Buf<uint16_t> spareChroma;  ///< takes the colours of rows that leave them to the next one
    std::array<Buf<uint16_t>, 3> rings;  ///< rows that wait until the frames below them have been read
};

// ---- what a run makes. Grids are packed rows without gaps. A step takes the records that it reads, as
// constants, and those that it fills. ----

/// The size of the masks, weights and planes that lie over the reduced frames.
struct ReducedSize {
    int width = 0, height = 0;

    int64_t pixels() const { return int64_t{width} * height; }
    template <class T>
    Plane<T> plane(const Buf<T>& buffer) const {
        return buffer.plane(width, height);
    }
};

/// The shot as it came.
struct ShotFrames {
    int32_t frameCount = 0;
    int32_t frameWidth = 0, frameHeight = 0, framePitch = 0;
    uint32_t frameFormat = 0;
    std::array<__tag_PXFR_OFFSCREEN, kHdrRoles> shot{};  ///< the caller's frames, every pitch filled in
    const __tag_PXFR_OFFSCREEN* inputFrames = nullptr;   ///< `shot`, once it is open
    int32_t bayerInput = 0;

    ReducedSize reducedSize() const { return {frameWidth / 16 * 2, frameHeight / 16 * 2}; }
};

struct ShotExposures {
    std::array<double, 3> frameEvs{};     ///< by frame
    std::array<int32_t, 3> frameEvQ10{};  ///< by frame
    int32_t evLargestIndex = 0;           ///< the darkest frame
    int32_t evSmallestIndex = 0;          ///< the brightest; of two frames also the reference
    int32_t evMiddleIndex = 0;            ///< the reference
    std::array<std::array<HdrHistogram, 3>, 3> frameHistograms{};  ///< [luma, u, v][frame]
    std::array<std::array<uint16_t, 4096>, 3> frameTables{};  ///< by frame: linear light to the reference's
    double exposureMin = 0, exposureMax = 0, exposureCentre = 0;

    int frameOf(HdrRole role) const {
        return role == kReference ? evMiddleIndex : role == kDarkest ? evLargestIndex : evSmallestIndex;
    }
};

/// How the run ends.
struct ShotOutcome {
    int64_t fallbackCode = 0;  ///< not 0: the frames don't go together, and the run answers with this
    int32_t moreTone = 0;      ///< than the host's, where one frame is shown alone
    int32_t progress = 0;
};

/// The reduced frames, planar 4:4:4, by frame.
struct ShotWork {
    std::array<OwnedImage, 3> reducedFrames;  ///< moved onto the reference
    std::array<OwnedImage, 3> workImages;     ///< and as bright as the reference
    OwnedImage fused;                         ///< the picture made of them
    OwnedImage reducedLuma16;                 ///< its luma in `reducedLumaDepth` bits
    int32_t reducedLumaDepth = 12;
};

/// The reduced frames, for steps that only look at them.
struct ShotByRole {
    const ShotWork& work;
    const ShotExposures& exposures;

    /// Plane 0 to 2, moved onto the reference.
    Plane<const uint8_t> reduced(HdrRole role, int plane = 0) const {
        return work.reducedFrames[frameOf(role)].plane(plane);
    }
    /// And as bright as the reference.
    Plane<const uint8_t> matched(HdrRole role, int plane = 0) const {
        return work.workImages[frameOf(role)].plane(plane);
    }
    const HdrHistogram& lumas(HdrRole role) const { return exposures.frameHistograms[0][frameOf(role)]; }
    ReducedSize size() const {
        const Plane<const uint8_t> reference = reduced(kReference);
        return {reference.width, reference.height};
    }

    size_t frameOf(HdrRole role) const { return static_cast<size_t>(exposures.frameOf(role)); }
};

/// Grids of blocks. The first three hold the frames' luma.
inline constexpr int kReferenceU = 3, kReferenceV = 4, kDarkestU = 5, kDarkestV = 6, kBlockGrids = 7;

/// Blocks of 32 x 32 pixels; frame grids have a border of one cell.
struct ShotBlocks {
    int32_t blockWidth = 32, blockHeight = 32, blockCols = 0, blockRows = 0;
    int32_t frameGridCols = 0, frameGridRows = 0;
    Buf<uint16_t> blockGrids;  ///< kBlockGrids of them

    uint16_t* blockGrid(int i) const { return blockGrids.data() + int64_t{i} * gridCells(); }
    int32_t gridCells() const { return frameGridCols * frameGridRows; }
};

/// What merged levels are corrected by, block by block.
struct ShotCorrections {
    Buf<int16_t> lumaDeltaGrid, lumaDeltaRefGrid;           ///< at the dark end, and what they start from
    Buf<int16_t> brightLumaGrid, brightUGrid, brightVGrid;  ///< at the bright end
    Buf<int16_t> brightWeightGrid;                          ///< how far those count, 0 to 256
};

/// How much each frame counts in a block.
struct ShotBlockWeights {
    std::array<Buf<int16_t>, 3> weightGrids;   ///< reference, darkest, brightest; sum 255
    std::array<Buf<int16_t>, 3> deghostGrids;  ///< the same order
    std::array<Buf<uint8_t>, 4> ghostGrids;    ///< ghosts, use of dark, ghosts of bright, use of bright
};

/// How the frames have moved as a whole.
struct ShotAlignment {
    std::array<Perspective, 3> motions;  ///< by role: from a pixel of the reduced reference to the frame's
    FeatureTrack track;                  ///< corners of the reduced reference
    std::array<std::array<HdrResidual, kMostMatches>, 3> residuals{};  ///< of those corners, by frame
    std::array<HdrShift, 3> alignOffsets{};                            ///< by role
    std::array<__tag_rect, 3> flowRanges{};  ///< by frame: where the moved reduced frame has content
    std::array<int32_t, 3> misaligned{};     ///< by frame: 1 when it couldn't be aligned
    std::array<int32_t, 4> alignmentSummary{};
};

/// Where each place of the reference lies in the other frames.
struct ShotShifts {
    int32_t localGridCols = 0, localGridRows = 0;
    /// By role: a pixel less its place in that frame. Node (i, j) stands at pixel ((i - 0.5) * 256, (j - 0.5)
    /// * 256). Absent: the frame hasn't moved.
    std::array<Buf<int32_t>, 3> localDxGrids, localDyGrids;
    std::array<std::array<Buf<int32_t>, 3>, 2> offsetDiffGrids;  ///< [dx, dy][role]: growth to the next node
    /// Cell, half, mask, log2, shifts.
    static constexpr std::array<int32_t, 7> blendConstants{
        kHdrWarpCell, kHdrWarpCell / 2, kHdrWarpCell / 2 - 1, kHdrWarpCellBits, 12, 16, kHdrWarpCellBits};
};

/// Parts of the picture.
struct ShotExtent {
    HdrRect mergeRect, validRect;  ///< what is merged; what every frame covers
    __tag_rect cropBox{};          ///< what is left of the picture in the end
    int32_t toneSplitRow = 0;
};

/// How levels of one frame become those of another.
struct ShotMatching {
    int32_t mergeShiftA = 0, mergeShift = 2;
    int32_t gammaFlag = 0, targetRuleFlag = 0;
    std::array<int32_t, 2> matchOffsets{};  ///< of both ends; small ones allow more colour
    std::array<uint8_t, 256> brightMatchTable{};
    /// 256 entries each for darkest, brightest, reference; weights; reciprocals.
    Buf<uint16_t> mergeTable, mergeTableTone;
    std::array<int16_t, 256> darkestColours{};  ///< how they grow in merged light: in 1/256, by level
    static constexpr int kMergeTableSize = 6016;
};

/// Masks at reduced size, rows without gaps.
struct ShotPremasks {
    Buf<uint8_t> premaskBright, premaskDark, premaskMid, premaskTexture;
};

enum GhostPlane : uint8_t { kDarkGhosts, kDarkUse, kBrightGhosts, kBrightUse, kAllGhosts, kGhostPlanes };

/// What the search for ghosts leaves for the fusion; planes at reduced size.
struct ShotGhosts {
    int32_t twoFrameMarker =
        0;  ///< what can't be used: 1 the darkest frame, 2 the brightest; 2 of two frames
    std::array<Buf<uint8_t>, kGhostPlanes> deghostPlanes;
    std::array<Buf<uint8_t>, 3> ghostMasks;        ///< use of dark, use of bright, all ghosts, softened
    std::array<Buf<int16_t>, 3> deghostWeights;    ///< by role, 0 to 256
    Buf<uint8_t> deghostExtraPlane;                ///< how far the fused luma returns to the reference's
    std::array<Buf<uint8_t>, 2> deghostSoftMasks;  ///< how far the darkest and the brightest frame differ
    Buf<uint8_t> deghostRegionMask;                ///< around small lights
    int32_t deghostRegionCount = 0;                ///< of them
    int32_t deghostLumaLevel = 0;                  ///< of the reference, between shadows and the rest
    GhostFindings found;
};

/// The people in the picture.
struct ShotPeople {
    OwnedImage skinMask, faceMask;
    int32_t skinFaceCount = 0;  ///< faces behind `skinMask`, which is there when it isn't 0
    int32_t faceLuma = 0;
};

/// What the merge draws over the full-size frames.
struct ShotFusion {
    int32_t brightShadowLevel = 0, darkHighlightLevel = 0;
    int32_t gridWidth = 0, gridHeight = 0, gridPitch = 0;  ///< of the fusion grids: one cell for 8 x 8 pixels
    std::array<Buf<int16_t>, 9> fusionGrids;  ///< luma, u and v by role, with room for a border of one cell
    Buf<int16_t> guideSlope;  ///< luma of the darkest frame to its fusion grid, in 1/1024, with a border
    Buf<int32_t> guideOffset;
    std::array<uint16_t, 256> refGammaTable{}, darkGammaTable{};
    int32_t blendMode = 0;  ///< 1: the tone stage weighs each pixel by the fusion grids
    int32_t blendPitch = 0;
};

/// The merged picture, and what its rows are merged with.
struct ShotMerged {
    Buf<uint16_t> mergedLight;  ///< where they lie when they aren't the host's
    std::array<HdrBandBuffers, kHdrBands> bands;
    std::array<Buf<uint16_t>, 3> seamRows;
    uint16_t *mergedOddRows = nullptr, *mergedEvenRows = nullptr;
    std::array<uint16_t*, 2> mergedOddChroma{}, mergedEvenChroma{};
    int32_t mergedLumaPitch = 0;  ///< in elements; rows of chroma have no gaps either
    std::array<uint8_t*, 3> refOutputPlanes{};
};

/// How much brighter each place becomes.
struct ShotToneGain {
    Buf<int16_t> toneGainMap;
    int32_t toneGainMapWidth = 0, toneGainMapHeight = 0;
};

/// All of it. What an exported step gets whole, it hands on in parts.
struct HdrRunState {
    ShotFrames frames;
    ShotExposures exposures;
    ShotOutcome outcome;
    ShotWork work;
    ShotBlocks blocks;
    ShotCorrections corrections;
    ShotBlockWeights cells;
    ShotAlignment alignment;
    AlignState align;
    ShotShifts shifts;
    ShotExtent extent;
    ShotMatching matching;
    ShotPremasks premasks;
    ShotGhosts ghosts;
    ShotPeople people;
    ShotFusion fusion;
    ShotMerged merged;
    ShotToneGain gain;

    // ---- views ----
    ShotByRole byRole() const { return {work, exposures}; }
    int frameOf(HdrRole role) const { return exposures.frameOf(role); }
    int reducedWidth() const { return frames.reducedSize().width; }
    int reducedHeight() const { return frames.reducedSize().height; }
    /// Plane 0 to 2 of the moved reduced frame.
    Plane<uint8_t> reduced(HdrRole role, int plane = 0) const {
        return work.reducedFrames[static_cast<size_t>(frameOf(role))].plane(plane);
    }
    Plane<uint8_t> matched(HdrRole role, int plane = 0) const {
        return work.workImages[static_cast<size_t>(frameOf(role))].plane(plane);
    }
    /// A mask, weight or fusion grid.
    template <class T>
    Plane<T> atReducedSize(const Buf<T>& buffer) const {
        return frames.reducedSize().plane(buffer);
    }
};

/// Tables that outlive a run. A key says what the table was made for.
struct HdrToneTables {
    static constexpr int32_t kNone = INT32_MIN;
    int32_t contrastKey = kNone, saturationKey = kNone;
    std::array<uint16_t, 4096> toneCurve{};
    std::array<uint8_t, 4096> toneTable{};                             ///< 12-bit luma to 8 bits
    std::array<uint8_t, 4096> saturationTableA{}, saturationTableB{};  ///< 12-bit chroma to 8 bits
    std::array<uint16_t, 65536> toneGainTable{};                       ///< hdrFillLight
};

/// Where a shot's buffers lie, which it outlives: in the host's manager, or in a block of their own.
struct ShotMemory {
    MemorySource memory = nullptr;
    std::optional<WorkBlock> block;

    Status takeBlock(int64_t size) {
        if (memory) return Status::ok;
        if (!block.emplace(size)) return Status::noMemory;
        memory = block->source();
        return Status::ok;
    }
    void dropBlock() {
        if (block) memory = nullptr;
        block.reset();
    }
};

}  // namespace tov

struct KmeExpContext : KmeExpSettings, tov::ShotMemory, tov::HdrRunState {
    QcvParallelPool* pool = nullptr;
    KhdrHandle* engineHandle = nullptr;
    int32_t modeValue = 0;
    int32_t backlightPortrait = 0;
    int32_t rawBlackLevel = 0;
    uint16_t chromaMode = 0;    ///< 4: pale colours stay as they are
    uint16_t sceneSubMode = 0;  ///< which frame is shown when they cannot be merged
    int64_t ghostLevel = 6;     ///< of the two-frame engine
    int32_t faceCount = 0;
    tov::HdrToneTables tone;

    bool atNight() const { return modeValue == 1024; }
    KmeToneParams shotTone() const {
        KmeToneParams shots = toneParams;
        shots.toneLevel += outcome.moreTone;
        return shots;
    }
};
