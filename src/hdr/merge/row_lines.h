// The lines that a merged row needs: weights of the frames, with where they are zero, corrections at both
// ends, and gains. They lie in the buffers of one band.
#pragma once

#include "hdr/merge/checks.h"
#include "hdr/merge/kernels.h"
#include "hdr/merge/lines.h"
#include "hdr/shot/tone_gain.h"

namespace tov {

/// From one of a band's four lines of corrections to the next.
inline int64_t correctionPitch(int frameWidth) { return int64_t{frameWidth} + 64; }

/// What lines are made of by blocks of 32 x 32 pixels.
struct BlockGrids {
    const ShotBlockWeights& weights;
    const ShotCorrections& corrections;
    int cols;             ///< of each grid, with its border
    bool correctsBright;  ///< the host wants corrections at the bright end, too

    /// False when an earlier step hasn't made them.
    bool areReady() const;
};

class RowLines {
  public:
    RowLines(HdrBandBuffers& band, const HdrRect& rect, int frameWidth);

    bool haveRoom() const;

    /// Weights by blocks, or in blend mode by the pixels of the reduced frames.
    void blockWeights(const BlockGrids& grids, int y);
    void fineWeights(const ShotGhosts& ghosts, ReducedSize size, int y);

    /// Corrections at the dark end, and those at the bright end if the host wants them.
    void corrections(const BlockGrids& grids, int y);
    void brightLuma(const BlockGrids& grids, int y);

    /// 1024 times what luma is multiplied with.
    void gains(const ToneGains& gains, int y);
    void noGains();

    const int16_t* correction(int i) const { return corrections_ + i * pitch_; }
    int16_t* correction(int i) { return corrections_ + i * pitch_; }
    std::array<int16_t*, 2> brightChroma() { return {correction(2), correction(3)}; }
    const int16_t* brightWeight() const { return b_.b.data(); }
    MergeLines lines() const {
        return {b_.w0.data(),  b_.w1.data(),  b_.w2.data(),
                correction(0), correction(1), {correction(2), correction(3)},
                b_.b.data()};
    }
    std::array<RunList, 2> runs() const {
        return {{{b_.runs[0].data(), b_.runCounts[0]}, {b_.runs[1].data(), b_.runCounts[1]}}};
    }

  private:
    void blockLine(const Buf<int16_t>& grid, int cols, int y, int16_t* line) const;

    HdrBandBuffers& b_;
    int x0_, x1_;
    int64_t pitch_;
    int16_t* corrections_;
};

}  // namespace tov
