// Exposures of a made-up room in a context of the HDR run over many frames.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "hdr/shot/context.h"
#include "support/hdr/two_frames.h"

namespace tov::test {

struct EndContext {
    void operator()(KmeExpContext* context) const { KME_EXP_Uninit(nullptr, context); }
};
using Context = std::unique_ptr<KmeExpContext, EndContext>;

inline Context makeContext(int64_t mode = 0) {
    KmeExpContext* context = nullptr;
    EXPECT_EQ(KME_EXP_Init(nullptr, mode, &context), TOV_OK);
    return Context(context);
}

struct ManyFrames {
    ManyFrames(int width, int height, const std::vector<scene::Exposure>& exposures) {
        const scene::Frame room = roomAround(width, height);
        for (const scene::Exposure& e : exposures) {
            owners.push_back(scene::expose(room, width, height, e));
            frames.push_back(owners.back().image);
        }
    }
    int64_t count() const { return static_cast<int64_t>(frames.size()); }

    std::vector<scene::Frame> owners;
    std::vector<__tag_PXFR_OFFSCREEN> frames;
};

/// Normal, short and long, by a hand that moves.
inline std::vector<scene::Exposure> handHeldExposures() {
    return {
        {.light = 1}, {.light = 0.25, .degrees = 0.3, .dx = 7, .dy = -4}, {.light = 4, .dx = -5, .dy = 6}};
}

}  // namespace tov::test
