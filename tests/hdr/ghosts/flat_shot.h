// A shot for tests that say themselves what its frames show.
#pragma once

#include "hdr/ghosts/evidence.h"
#include "support/hdr/many_frames.h"

namespace tov::test {

inline void fill(Plane<uint8_t> plane, int value) {
    combine(plane, [=](int) { return value; });
}

struct Levels {
    int reference, dark, darkMatched, bright, brightMatched;
};

struct Evidence {
    GhostCells cells;
    GhostPixels pixels;
};

/// A registered shot whose frames then show nothing but one level each.
struct FlatShot {
    // Registration runs first because it fills the sizes and planes that the rest uses. Opening
    // the flow ranges to the whole reduced picture and emptying the residuals then removes what
    // registration found out about these frames. A failed EXPECT doesn't stop the constructor.
    explicit FlatShot(int width = 640, int height = 480) {
        const ManyFrames f(width, height, {{}, {.light = 0.5}, {.light = 2}});
        EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
        for (__tag_rect& r : c->alignment.flowRanges) r = {0, 0, c->reducedWidth(), c->reducedHeight()};
        for (auto& frame : c->alignment.residuals) frame = {};
        for (HdrRole role : {kReference, kDarkest, kBrightest})
            for (int p : {1, 2}) {
                fill(c->reduced(role, p), 128);
                fill(c->matched(role, p), 128);
            }
    }
    // The reference gets one level for both of its planes, while the other two frames get separate
    // levels for their own exposure and for the one matched to the reference.
    void show(const Levels& l) const {
        fill(c->matched(kReference), l.reference);
        fill(c->reduced(kReference), l.reference);
        fill(c->reduced(kDarkest), l.dark);
        fill(c->matched(kDarkest), l.darkMatched);
        fill(c->reduced(kBrightest), l.bright);
        fill(c->matched(kBrightest), l.brightMatched);
    }
    // Reads the planes as they are now, so call show() before it.
    Evidence classify() const {
        Evidence e;
        const GhostShot shot(*c);
        EXPECT_EQ(e.cells.create(shot, c->blocks), Status::ok);
        EXPECT_EQ(e.pixels.create(shot.size()), Status::ok);
        EXPECT_EQ(ClassifyGhostBlocks(shot, c->alignment, c->ghosts, e.cells, e.pixels), Status::ok);
        return e;
    }
    // Gives the context's own histogram, not a copy: writing to it changes the shot, even through
    // a const FlatShot.
    std::array<uint32_t, 256>& histogram(HdrRole role) const {
        return c->exposures.frameHistograms[0][static_cast<size_t>(c->frameOf(role))];
    }
    Context c = makeContext();
};

}  // namespace tov::test
