// A run of the HDR engine over two exposures of a made-up room, ready for hdrAlign.
#pragma once

#include "hdr/frames/two_frame_run.h"
#include "support/scene/exposure.h"

namespace tov::test {

/// The room with a margin on every side for frames that move.
inline scene::Frame roomAround(int width, int height, uint32_t format = TOV_NV21) {
    const int margin = width / 20 / 2 * 2;
    return scene::photograph(scene::livingRoom(), scene::phoneRig(width + 2 * margin, height + 2 * margin),
                             format)
        .main;
}

struct TwoFrames {
    TwoFrames(int width, int height, const scene::Exposure& first, const scene::Exposure& second,
              uint32_t format = TOV_NV21)
        : TwoFrames(roomAround(width, height, format), width, height, first, second) {}

    TwoFrames(const scene::Frame& room, int width, int height, const scene::Exposure& first,
              const scene::Exposure& second)
        : inputs{scene::expose(room, width, height, first), scene::expose(room, width, height, second)} {
        run.setSize(width, height);
        for (size_t i = 0; i < 2; ++i) run.frames[i].input = &inputs[i].image;
    }
    TwoFrames(const TwoFrames&) = delete;
    TwoFrames& operator=(const TwoFrames&) = delete;

    std::array<scene::Frame, 2> inputs;
    TwoFrameRun run;
};

}  // namespace tov::test
