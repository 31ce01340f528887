// What the log says of calls that a host's arguments make impossible.
#include <gtest/gtest.h>

#include <functional>

#include "support/captured_log.h"
#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Frames = std::vector<__tag_PXFR_OFFSCREEN>;

// Registers the frames, which run() needs to have happened on the same context with the same
// frames.
int32_t take(KmeExpContext* c, const Frames& f) {
    return KME_PostProcessFrames(nullptr, c, f.data(), std::ssize(f), nullptr);
}
int32_t run(KmeExpContext* c, const Frames& f) {
    return RunHDR(nullptr, c, f.data(), 0, static_cast<int32_t>(f.size()), nullptr, 0, 0, 0, nullptr,
                  nullptr);
}
// Without a light of its own, the call gets null for it; two cases below pass one to have it
// refused.
int32_t mergeLight(KmeExpContext* c, const Frames& f, const __tag_PXFR_OFFSCREEN* light = nullptr) {
    return KME_AlignHighDynamicRangeImage(nullptr, c, f.data(), 0, static_cast<int32_t>(f.size()), light, 0,
                                          0, 0, nullptr, nullptr);
}
int32_t fuseTwo(KmeExpContext* c, Frames& f, const __tag_KHDR_Param* param) {
    // Copies the description and not the pixels, so the output shares the planes of the first
    // frame. The cases that come here are all refused.
    __tag_PXFR_OFFSCREEN out = f[0];
    return KME_RunAlignHighDynamicRangeImage(nullptr, c, f.data(), static_cast<int32_t>(f.size()), &out, 0,
                                             param, 0, nullptr, nullptr, nullptr, 0);
}
/// Merges the frames and sets the tone, after `change` has made the output or the frames others.
template <class Change>
int32_t toneLight(KmeExpContext* c, Frames& f, const Change& change) {
    // The merge comes before the change, so it sees frames that fit and the refusal can only come
    // from setting the tone. An assertion that returns can't be used in a function with a result,
    // hence the expectation.
    EXPECT_EQ(mergeLight(c, f), TOV_OK);
    __tag_PXFR_OFFSCREEN out = f[0];
    // Gets the output, but may alter the frames instead through its own captures, as the case with
    // the narrower first frame does.
    change(out);
    return KME_TonemapHighDynamicRangeImage(nullptr, c, f.data(), 0, &out, 20, 0, nullptr, nullptr);
}

TEST(HdrShot, SaysWhyItIsRefused) {
    // Each case starts with the first three; the fourth is there for the case with too many.
    const test::ManyFrames taken(256, 192, {{}, {.light = 0.5}, {.light = 2}, {}});
    const __tag_KHDR_Param param{};
    const struct {
        std::function<int32_t(KmeExpContext*, Frames&)> call;
        int32_t status;
        const char* why;
    } cases[] = {
        {[](auto*, Frames& f) { return take(nullptr, f); }, TOV_INVALID, "there is no context"},
        {[](auto* c, Frames&) { return KME_PostProcessFrames(nullptr, c, nullptr, 3, nullptr); }, TOV_INVALID,
         "there are no frames"},
        {[&](auto* c, Frames&) { return take(c, taken.frames); }, TOV_INVALID,
         "two or three frames are needed"},
        {[](auto* c, Frames& f) {
             // All frames change alike here, or the refusal would be for differing formats
             // instead.
             for (auto& frame : f) frame.format = TOV_UYVY;
             return take(c, f);
         },
         TOV_UNSUPPORTED, "frames of this format can't be merged"},
        {[](auto* c, Frames& f) {
             for (auto& frame : f) frame.format = TOV_LPI422H_VU;
             return take(c, f);
         },
         TOV_UNSUPPORTED, "frames of this format can't be merged"},
        {[](auto* c, Frames& f) {
             f[1].format = TOV_NV12;
             return take(c, f);
         },
         TOV_INVALID, "the frames differ in format"},
        {[](auto* c, Frames& f) {
             f[2].width -= 2;
             return take(c, f);
         },
         TOV_INVALID, "the frames differ in size"},
        {[](auto* c, Frames& f) {
             // The height alone falls short of 64, and it does so in all frames, so that they
             // still agree in size.
             for (auto& frame : f) frame.height = 62;
             return take(c, f);
         },
         TOV_INVALID, "frames need 64 x 64 pixels at least"},
        {[](auto* c, Frames& f) {
             f[1].planes[1] = nullptr;
             return take(c, f);
         },
         TOV_INVALID, "a plane is missing, or its pitch shorter than its rows"},
        {[](auto* c, Frames& f) {
             // Far shorter than a row of 256 pixels, though the plane itself is there.
             f[0].pitches[0] = 10;
             return take(c, f);
         },
         TOV_INVALID, "a plane is missing, or its pitch shorter than its rows"},
        {[](auto* c, Frames& f) {
             // At half the width, a second pitch of 128 still holds a row and passes the check for
             // short ones. What remains to refuse is that it differs from the other frames.
             for (auto& frame : f) frame.width = 128;
             f[2].pitches[1] = 128;
             return take(c, f);
         },
         TOV_INVALID, "the frames differ in pitch"},
        {[](auto* c, Frames& f) { return run(c, f); }, TOV_INVALID, "no frames are registered"},
        {[](auto* c, Frames& f) {
             EXPECT_EQ(take(c, f), TOV_OK);
             // Two frames are a number that could be merged, so only the comparison with the three
             // registered ones can refuse them.
             f.pop_back();
             return run(c, f);
         },
         TOV_INVALID, "these aren't the frames that were registered"},
        {[](auto* c, Frames& f) {
             // The frames must first be registered as they were: what is tested is a change
             // between the two calls.
             EXPECT_EQ(take(c, f), TOV_OK);
             for (auto& frame : f) frame.format = TOV_NV12;
             return run(c, f);
         },
         TOV_INVALID, "these aren't the frames that were registered"},
        {[](auto* c, Frames& f) {
             EXPECT_EQ(take(c, f), TOV_OK);
             f[0].planes[1] = nullptr;
             return run(c, f);
         },
         TOV_INVALID, "these aren't the frames that were registered"},
        {[](auto* c, Frames& f) {
             EXPECT_EQ(take(c, f), TOV_OK);
             EXPECT_EQ(run(c, f), TOV_OK);
             return run(c, f);  // the first one has used them up
         },
         TOV_INVALID, "no frames are registered"},
        {[](auto* c, Frames& f) {
             f.resize(1);
             return mergeLight(c, f);
         },
         TOV_INVALID, "two or three frames are needed"},
        {[](auto* c, Frames& f) {
             for (auto& frame : f) frame.format = TOV_BAYER_RGGB;
             return mergeLight(c, f);
         },
         TOV_UNSUPPORTED, "frames of this format can't be merged into light"},
        {[](auto* c, Frames& f) {
             Frames light{f[0]};
             // Only the description of the light loses its plane; the frames stay whole, so the
             // missing room for the light is the one reason left.
             light[0].planes[1] = nullptr;
             return mergeLight(c, f, light.data());
         },
         TOV_NO_MEMORY, "a plane for the light is missing"},
        {[](auto* c, Frames& f) { return mergeLight(c, f, f.data()); }, TOV_INVALID,
         "the frames have no room for their light"},
        {[&](auto* c, Frames& f) { return fuseTwo(c, f, &param); }, TOV_INVALID, "two frames are needed"},
        {[&](auto* c, Frames& f) {
             // Down to two frames first, as three would be refused for their number before their
             // sizes mattered.
             f.pop_back();
             f[1].height -= 2;
             return fuseTwo(c, f, &param);
         },
         TOV_INVALID, "the frames differ in size or format"},
        {[](auto* c, Frames& f) { return fuseTwo(c, f, nullptr); }, TOV_INVALID,
         "a context, outputs and settings are needed"},
        {[](auto* c, Frames& f) { return toneLight(c, f, [](auto& out) { out.format = TOV_GRAY8; }); },
         TOV_INVALID, "the output has another format than the frames"},
        {[](auto* c, Frames& f) { return toneLight(c, f, [](auto& out) { out.height += 2; }); }, TOV_INVALID,
         "the output is larger than the frames"},
        {[](auto* c, Frames& f) { return toneLight(c, f, [](auto& out) { out.planes[1] = nullptr; }); },
         TOV_INVALID, "the output lacks pixels"},
        {[](auto* c, Frames& f) { return toneLight(c, f, [&](auto&) { f[0].width -= 2; }); }, TOV_INVALID,
         "these aren't the frames that were merged into light"},
        {[](auto*, Frames&) { return KME_SetRawBlack(nullptr, 64); }, TOV_NO_MEMORY, "there is no context"},
    };
    // A context and frame descriptions of its own for each case keep the changes of one out of the
    // next. The pixels are shared, since copying a description copies only its plane pointers.
    for (const auto& e : cases) {
        const test::Context c = test::makeContext();
        Frames frames(taken.frames.begin(), taken.frames.begin() + 3);
        CapturedLog log;
        EXPECT_EQ(e.call(c.get(), frames), e.status) << e.why;
        // The whole log must equal this one message, so the calls that a case makes before the
        // refused one have to succeed without logging.
        EXPECT_EQ(log.text(), "HDR shot: status " + std::to_string(e.status) + ", " + e.why);
    }
}

/// The host has put none in place of one that was there.
TEST(HdrShot, NeedsTheTablesOfItsSettings) {
    // Three frames that agree in size and format, so that nothing but the missing table stands in
    // the way.
    const test::ManyFrames taken(256, 192, {{}, {.light = 0.5}, {.light = 2}});
    void (*const kTakeAway[])(KmeExpContext&) = {
        [](KmeExpContext& c) { c.lumWeightTable = nullptr; },
        [](KmeExpContext& c) { c.lumWeightTable10 = nullptr; },
        [](KmeExpContext& c) { c.gammaTable8 = nullptr; },
        [](KmeExpContext& c) { c.mergeWeightTable = nullptr; },
        [](KmeExpContext& c) { c.weightRecipTable = nullptr; },
    };
    for (const auto takeAway : kTakeAway) {
        // Made anew for each round, so that exactly one table is missing at a time and each is
        // shown to be needed by itself.
        const test::Context c = test::makeContext();
        takeAway(*c);
        const CapturedLog log;
        EXPECT_EQ(take(c.get(), taken.frames), TOV_NO_MEMORY);
        // The 4 is the number of TOV_NO_MEMORY, written out here so that a change of the value
        // shows.
        EXPECT_EQ(log.text(), "HDR shot: status 4, a table of the settings is missing");
    }
}

}  // namespace
}  // namespace tov
