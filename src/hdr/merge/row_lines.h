// The lines that a merged row needs: weights of the frames, with where they are zero, corrections at both
// ends, and gains. They lie in the buffers of one band.
#pragma once

#include "hdr/merge/checks.h"
#include "hdr/merge/kernels.h"
#include "hdr/merge/lines.h"

namespace tov {

/// From one of a band's four lines of corrections to the next.
inline int64_t correctionPitch(const KmeExpContext& c) { return int64_t{c.frames.frameWidth} + 64; }

class RowLines {
  public:
    RowLines(KmeExpContext& context, int band, const HdrRect& rect);

    /// False when an earlier step hasn't made what the lines come from, or room for them.
    bool isReady(bool blended) const;

    /// Weights by blocks of 32 x 32 pixels, or in blend mode by the pixels of the reduced frames.
    void blockWeights(int y);
    void fineWeights(int y);

    /// Corrections at the dark end, and those at the bright end if the host wants them.
    void corrections(int y);
    void brightLuma(int y);

    /// 1024 times what luma is multiplied with.
    void gains(int y);
    void noGains();

    const int16_t* correction(int i) const { return corrections_ + i * correctionPitch(c_); }
    int16_t* correction(int i) { return corrections_ + i * correctionPitch(c_); }
    std::array<int16_t*, 2> brightChroma() { return {correction(2), correction(3)}; }
    const int16_t* brightWeight() const { return b_.b.data(); }
    const uint16_t* gain() const { return b_.toneLine.data(); }
    MergeLines lines() const {
        return {b_.w0.data(),  b_.w1.data(),  b_.w2.data(),
                correction(0), correction(1), {correction(2), correction(3)},
                b_.b.data()};
    }
    std::array<RunList, 2> runs() const {
        return {{{b_.runs[0].data(), b_.runCounts[0]}, {b_.runs[1].data(), b_.runCounts[1]}}};
    }

  private:
    void blockLine(const Buf<int16_t>& grid, int y, int16_t* line) const;

    KmeExpContext& c_;
    HdrBandBuffers& b_;
    int x0_, x1_;
    int16_t* corrections_;
};

}  // namespace tov
