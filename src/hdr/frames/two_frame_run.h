// One fusion of two frames: what its stages hand on to each other.
//
// Everything is decided on frames of an eighth of the input's size, the "working" size. Only two steps touch
// full-size pixels: the warp of the dark frame, and the composition of the output.
#pragma once

#include <array>
#include <cstdint>

#include "base/people.h"
#include "mat/image_mat.h"
#include "tovalin/hdr.h"
#include "tovalin/parallel.h"

namespace tov {

inline constexpr int kHdrScale = 8;   ///< input pixels per working pixel, in each direction
inline constexpr int kHdrBlock = 32;  ///< input pixels per block of the mask stage
inline constexpr int kHdrWarpCellBits = 8;
inline constexpr int kHdrWarpCell = 1 << kHdrWarpCellBits;  ///< input pixels between nodes of the warp grid

/// Three 8-bit planes of full resolution.
struct Yuv444 {
    ImageMat y, u, v;

    [[nodiscard]] bool create(int width, int height) {
        return matTryCreate(y, height, width, kU8) && matTryCreate(u, height, width, kU8) &&
               matTryCreate(v, height, width, kU8);
    }
};

/// One of the two inputs at working size.
struct HdrFrame {
    const __tag_PXFR_OFFSCREEN* input = nullptr;
    Yuv444 work;                            ///< of the dark frame, after alignment: moved onto the bright one
    std::array<uint32_t, 256> histogram{};  ///< of the luma of `work`
    double meanLight = 0;                   ///< linear, 0 to 4095
    ImageMat blocks;           ///< kS16: brightness and colourfulness of each 32 x 32 input pixels
    ImageMat blendWeight;      ///< kU8: this frame's part in the fused luma
    ImageMat selectionWeight;  ///< kU8: where the output comes from this frame
    Yuv444 offset;             ///< the output's difference from this frame, 128 for none
};

/// A feature found in both frames.
struct HdrPoint {
    float x = 0, y = 0;    ///< in the bright working frame
    float dx = 0, dy = 0;  ///< where it lies in the dark one, less where the alignment expects it
    bool reliable = false;
};

/// How the alignment moves the dark frame, sampled on a grid over the input: each node less its place in the
/// dark frame, in whole input pixels.
struct HdrWarpGrid {
    ImageMat x, y;  ///< kS32, one node every kHdrWarpCell pixels
};

/// What every step starts from. The steps fill the two frames, and each writes further results into a record
/// of its own; its arguments say which it reads and which it writes.
struct HdrFrames {
    QcvParallelPool* pool = nullptr;
    int width = 0, height = 0;          ///< of the inputs
    int workWidth = 0, workHeight = 0;  ///< 2 (width / 16), 2 (height / 16)
    int blockCols = 0, blockRows = 0;   ///< inner blocks, rounded up
    void setSize(int w, int h) {
        width = w;
        height = h;
        workWidth = w / 16 * 2;
        workHeight = h / 16 * 2;
        blockCols = (w + kHdrBlock - 1) / kHdrBlock;
        blockRows = (h + kHdrBlock - 1) / kHdrBlock;
    }

    __tag_KHDR_Param param{};
    _tag_TOV_HDR_FACEINFO callerFaces{};

    std::array<HdrFrame, 2> frames;
    int bright = 0;  ///< index of the frame whose geometry the output keeps
    HdrFrame& brightFrame() { return frames[bright]; }
    HdrFrame& darkFrame() { return frames[1 - bright]; }
    const HdrFrame& brightFrame() const { return frames[bright]; }
    const HdrFrame& darkFrame() const { return frames[1 - bright]; }
};

struct HdrAlignment {
    bool rejected = false;  ///< the frames can't be aligned: the output is the bright one alone
    std::array<uint8_t, 256> matchTable{};  ///< from dark to bright luma
    Yuv444 matched;                         ///< the aligned dark frame, as bright as the bright one
    __tag_rect valid{};                     ///< where the aligned dark frame has content
    std::array<HdrPoint, 128> points;
    int pointCount = 0;
    HdrWarpGrid grid;
};

/// The dark input moved onto the bright one.
struct HdrWarped {
    ImageMat luma, chroma;  ///< kU8 and kU8C2
};

struct HdrPeople {
    int faceCount = 0;
    Face firstFace{};       ///< in working pixels
    ImageMat softSkin;      ///< kU8: skin, the body below it, and shadows
    ImageMat skinMask;      ///< kU8: 0 or 255
    ImageMat portraitMask;  ///< kU8
};

struct HdrMasks {
    int highlightLevel = 0;                  ///< dark luma from which on the bright frame is white
    ImageMat difference;                     ///< kU8: between the aligned frames
    ImageMat saturationMask, ghostMask;      ///< kU8: 0 or 255
    ImageMat saturationWeight, ghostWeight;  ///< the masks, blurred
    bool ghostPresent = false, saturationPresent = false, ghostWithHighlights = false;
};

struct HdrFusion {
    ImageMat fusedLuma16;    ///< kS16
    Yuv444 fused;            ///< the result at working size
    ImageMat slope, offset;  ///< kS16: the output's luma as a linear function of the dark frame's
};

/// All of it, for whoever calls the steps.
struct TwoFrameRun : HdrFrames {
    HdrAlignment alignment;
    HdrWarped warped;
    HdrPeople people;
    HdrMasks masks;
    HdrFusion fusion;
};

}  // namespace tov
