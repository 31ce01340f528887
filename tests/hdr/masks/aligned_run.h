// What the masks start from: aligned frames and the level of the dark one at which the bright one is white.
#pragma once

#include <gtest/gtest.h>

#include <numeric>

#include "hdr/align/align.h"
#include "support/hdr/two_frames.h"

namespace tov::test {

inline void alignForMasks(TwoFrameRun& run) {
    ASSERT_EQ(hdrAlign(run, run.alignment), Status::ok);
    ASSERT_FALSE(run.alignment.rejected);
    run.param.lGhostThreshold = 6;
    const auto& bright = run.brightFrame().histogram;
    const auto& dark = run.darkFrame().histogram;
    const uint32_t white = std::accumulate(bright.begin() + 240, bright.end(), 0u);
    uint32_t sum = 0;
    run.masks.highlightLevel = 256;
    while (run.masks.highlightLevel > 0 && sum <= white)
        sum += dark[static_cast<size_t>(--run.masks.highlightLevel)];
}

}  // namespace tov::test
