// Runs over frames without camera motion, as hdrAlign and hdrPrepareLuma would leave them.
#pragma once

#include <gtest/gtest.h>

#include <numeric>

#include "hdr/align/work_frames.h"
#include "support/hdr/two_frames.h"

namespace tov::test {

/// The first level from the top that has more pixels above it in the dark frame than the bright one has
/// white.
inline int highlightLevel(TwoFrameRun& run) {
    const auto& bright = run.brightFrame().histogram;
    const auto& dark = run.darkFrame().histogram;
    const uint32_t white = std::accumulate(bright.begin() + 240, bright.end(), 0u);
    uint32_t sum = 0;
    for (int level = 255; level > 0; --level) {
        sum += dark[static_cast<size_t>(level)];
        if (sum > white) return level;
    }
    return 0;
}

/// Measures the frames and makes the dark one as bright as the bright one, by the mean luma that pixels of a
/// level have there.
inline void prepareStill(TwoFrameRun& run) {
    ASSERT_EQ(hdrOpenFrames(run), Status::ok);
    run.param.ghostThreshold = 6;
    run.valid = {0, 0, run.workWidth, run.workHeight};
    const Yuv444 &bright = run.brightFrame().work, &dark = run.darkFrame().work;
    std::array<double, 256> sums{}, counts{};
    for (int y = 0; y < run.workHeight; ++y) {
        for (int x = 0; x < run.workWidth; ++x) {
            sums[dark.y.row(y)[x]] += bright.y.row(y)[x];
            ++counts[dark.y.row(y)[x]];
        }
    }
    ASSERT_TRUE(run.matched.create(run.workWidth, run.workHeight));
    matCopyTo(dark.u, run.matched.u);
    matCopyTo(dark.v, run.matched.v);
    for (int y = 0; y < run.workHeight; ++y) {
        for (int x = 0; x < run.workWidth; ++x) {
            const uint8_t level = dark.y.row(y)[x];
            run.matched.y.row(y)[x] = static_cast<uint8_t>(sums[level] / counts[level] + 0.5);
        }
    }
    run.highlightLevel = highlightLevel(run);
}

}  // namespace tov::test
