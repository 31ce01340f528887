// The functions that a host can call on a shot, in any order.
#include "support/any_order.h"

#include <array>
#include <random>

#include "support/hdr/mosaic.h"
#include "support/hdr/sunlit_room.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_skin.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Kind;
using test::ManyFrames;
using test::Result;

/// What frames hold before anything has written over them.
struct Exposures {
    // Owns the bytes that the planes of the image with the same index point into.
    std::vector<std::vector<uint8_t>> pixels;
    std::vector<__tag_PXFR_OFFSCREEN> images;

    template <class Frames>
    explicit Exposures(const Frames& frames) {
        for (const auto& f : frames) {
            pixels.push_back(f.pixels);
            images.push_back(f.image);
            // The copied image still points into the source's pixels, so each plane is moved to
            // the same offset in the copy: one that began at byte 76800 does so again. Missing
            // planes stay null. Later growth of the outer vector moves the inner ones without
            // moving their bytes, so earlier planes stay valid.
            for (uint8_t*& plane : images.back().planes)
                if (plane) plane = pixels.back().data() + (plane - f.pixels.data());
        }
    }
    // A memberwise copy would leave the planes pointing into the other object's pixels, and a call
    // that writes to its frames would then change the shared originals in takenShot.
    Exposures(const Exposures& other) : pixels(other.pixels), images(other.images) {
        for (size_t k = 0; k < images.size(); ++k)
            for (uint8_t*& plane : images[k].planes)
                if (plane) plane = pixels[k].data() + (plane - other.pixels[k].data());
    }
    // Memberwise assignment would have the same trouble with the planes, so whole objects are
    // replaced instead.
    Exposures& operator=(const Exposures&) = delete;

    int32_t count() const { return static_cast<int32_t>(images.size()); }
};

/// Three exposures, two, a mosaic, and frames too far apart.
const Exposures& takenShot(int i) {
    static const auto mosaics = [](const ManyFrames& f) {
        std::vector<test::Mosaic> all;
        for (const auto& frame : f.frames) all.emplace_back(frame);
        return all;
    };
    // Built once, at the first call, and handed out as const; callers make their own copies. The
    // order matters to begin(), which picks from the first two when merging into light and from
    // all four when registering.
    static const std::array<Exposures, 4> all = {
        Exposures(test::sunlitRoom(320, 240, test::handHeldExposures()).owners),
        Exposures(ManyFrames(240, 320, {{.light = 2}, {.light = 0.5, .dx = 3}}).owners),
        Exposures(mosaics(test::sunlitRoom(256, 192, test::handHeldExposures()))),
        Exposures(ManyFrames(320, 240, {{}, {.light = 0.5, .dx = 40}, {.light = 2}}).owners)};
    return all[static_cast<size_t>(i)];
}

/// A context, and frames of its own that stay valid while it uses them.
struct Shot {
    test::Context context = test::makeContext();
    // Held by pointer because Exposures can't be assigned: begin() and forget() put a new object
    // in its place.
    std::unique_ptr<Exposures> frames = std::make_unique<Exposures>(takenShot(0));
};
using Call = test::AnyOrder<Shot>::Call;

/// All that later steps and the merge go by.
Result stateOf(const Shot& shot, int32_t status) {
    const KmeExpContext& c = *shot.context;
    Result r{status, {}};
    // Appends the raw bytes of a buffer whatever its element type, which needs elements that lie
    // next to each other.
    const auto add = [&](const auto& buffer) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(buffer.begin());
        r.bytes.insert(r.bytes.end(), bytes, reinterpret_cast<const uint8_t*>(buffer.end()));
    };
    const auto addImage = [&](const OwnedImage& image) {
        // An empty image adds nothing, and the first missing plane ends the loop. Rows are copied
        // up to the width, so whatever lies between width and pitch can't make two equal states
        // differ.
        for (int p = 0; image && p < 3 && image->planes[p]; ++p)
            for (int y = 0; y < image->height; ++y)
                r.bytes.insert(r.bytes.end(), image.plane(p).row(y), image.plane(p).row(y) + image->width);
    };
    for (const OwnedImage& image : c.work.reducedFrames) addImage(image);
    addImage(c.work.fused);
    addImage(c.people.skinMask);
    for (const auto* grids : {&c.cells.weightGrids, &c.cells.deghostGrids, &c.ghosts.deghostWeights})
        for (const auto& grid : *grids) add(grid);
    for (const auto& grid : c.fusion.fusionGrids) add(grid);
    add(c.gain.toneGainMap);
    add(c.corrections.lumaDeltaGrid);
    // The frames' own pixels belong to the state too, since a call that writes into them changes
    // what later calls read.
    for (const std::vector<uint8_t>& pixels : shot.frames->pixels)
        r.bytes.insert(r.bytes.end(), pixels.begin(), pixels.end());
    return r;
}

class ShotInAnyOrder : public testing::TestWithParam<int> {
  protected:
    // Both ends are included: upTo(3) gives 0, 1, 2 or 3. A value of -1 would divide by zero.
    int upTo(int most) { return static_cast<int>(random_() % static_cast<unsigned>(most + 1)); }

    // The numbers are drawn here and captured by value, so the call does the same each time it is
    // played and playing it draws nothing from the generator. It returns an empty result; what it
    // changed shows only in the states of later calls.
    Call setting() {
        static const __tag_rect rects[] = {{12, 8, 24, 22}, {1, 1, 6, 6}};
        static const int32_t up[] = {1, 1};
        // Static, because the context is given the address and may be used long after this
        // function has returned.
        static const _tag_TOV_HDR_FACEINFO faces = {2, rects, up};
        const int which = upTo(3), value = upTo(4);
        return {Kind::setting, "setting " + std::to_string(which), [=](Shot* s) {
                    KmeExpContext& c = *s->context;
                    // Odd values set the two faces and even ones take them away, so that later
                    // steps also meet a context whose faces are gone.
                    if (which == 0) c.faceList = value % 2 ? &faces : nullptr;
                    if (which == 1) c.toneParams.toneLevel = 20 * value;
                    if (which == 2) KME_SetSceneMode(nullptr, &c, static_cast<uint16_t>(value));
                    if (which == 3) c.matchSwitch = value % 2;
                    return Result{};
                }};
    }

    Call begin() {
        const bool intoLight = upTo(3) == 0;
        const int taken = upTo(intoLight ? 1 : 3);  // mosaics aren't merged into light
        return {Kind::depth, (intoLight ? "merge into light " : "register ") + std::to_string(taken),
                [=](Shot* s) {
                    // A new copy, as earlier calls may have written over the pixels of the last
                    // one. The reference below must be taken after this, since the old frames are
                    // gone.
                    s->frames = std::make_unique<Exposures>(takenShot(taken));
                    const Exposures& f = *s->frames;
                    KME_TonemapGainLUT(nullptr, s->context.get(), 20);  // holds until it's set again
                    return stateOf(
                        *s, intoLight ? KME_AlignHighDynamicRangeImage(nullptr, s->context.get(),
                                                                       f.images.data(), 0, f.count(), nullptr,
                                                                       0, 0, 0, nullptr, nullptr)
                                      : KME_PostProcessFrames(nullptr, s->context.get(), f.images.data(),
                                                              f.count(), nullptr));
                }};
    }

    Call step() {
        using Frames = const __tag_PXFR_OFFSCREEN*;
        // The entries share one signature so that step() can pick any by its index; steps without
        // use for the frames leave that parameter unnamed. Their order matters, because half of
        // the draws take the entry after the last one. Adding or moving an entry also changes what
        // each seed plays.
        static const struct {
            const char* name;
            int32_t (*run)(KmeExpContext*, Frames);
        } all[] = {
            {"adjust", [](auto* c, Frames f) { return KME_AdjustImagesBasedAlignment(nullptr, c, f); }},
            {"blocks", [](auto* c, Frames) { return KME_AdjustImages(nullptr, c); }},
            {"levels", [](auto* c, Frames) { return KME_CalMatchTable(nullptr, c); }},
            {"skin", [](auto* c, Frames) { return KME_GetSkinMaskRearCamera(nullptr, c); }},
            {"shared skin", [](auto* c, Frames) { return KME_FusionWithSkinMask(nullptr, c); }},
            {"skin's blocks", [](auto* c, Frames) { return KME_FusionHardMaskWithSkinMask(nullptr, c); }},
            {"premasks", [](auto* c, Frames) { return CalculatePremask(nullptr, c, nullptr); }},
            {"mosaic's", [](auto* c, Frames) { return CalculatePremaskForBayer(nullptr, c, nullptr); }},
            {"darkest", [](auto* c, Frames) { return Adjust_SmallImg(nullptr, c, nullptr); }},
            {"ghosts", [](auto* c, Frames) { return KME_Deghost_HardMask(nullptr, c); }},
            {"grids", [](auto* c, Frames) { return KME_Creat_Down(nullptr, c, nullptr); }},
            {"fusion", [](auto* c, Frames) { return Cal_SmallImg(nullptr, c, nullptr, nullptr); }},
            {"tone tables", [](auto* c, Frames f) { return KME_TonePreStage(nullptr, c, f, f); }},
            {"gains", [](auto* c, Frames) { return KME_GenerateTonemappingBayer(nullptr, c); }},
            {"luma", [](auto* c, Frames) { return KME_TonemapYScale(nullptr, c); }},
            {"changes", [](auto* c, Frames) { return TonemapSmallAndDelta(nullptr, c, nullptr, nullptr); }},
            {"refined", [](auto* c, Frames) { return Cal_deletaY_Down(nullptr, c); }},
            {"refused", [](auto* c, Frames) { return Fusion3SmallImage8(nullptr, c); }},
            {"scaled", [](auto* c, Frames) { return Fusion3SmallImage_Scale(nullptr, c); }},
            {"check", [](auto* c, Frames) { return CheckDeltaFusion(nullptr, c); }},
            {"scaled check", [](auto* c, Frames) { return CheckDeltaFusion_Scale(nullptr, c); }},
            {"room", [](auto* c, Frames f) { return PrepareForTonemapping(nullptr, c, f, 3, f, 0); }},
            {"colours", [](auto* c, Frames) { return KME_TonemapUVEnhance(nullptr, c); }},
            {"last colours", [](auto* c, Frames) { return KME_ToneUV(nullptr, c); }},
            {"borders", [](auto* c, Frames) { return KME_PrepareBlend(nullptr, c); }},
            {"mosaic", [](auto* c, Frames) { return Fusion(nullptr, c); }},
            {"no corners", [](auto* c, Frames) { return KME_FreeOpticalFlowMemory(nullptr, c); }},
        };
        // Every second one follows the last, or hardly any would find what it needs.
        constexpr int kCount = std::size(all);
        // Half of the time the next entry, otherwise any of the 27. After the last, "no corners",
        // the next is "adjust" again.
        last_ = upTo(1) ? (last_ + 1) % kCount : upTo(kCount - 1);
        const auto& s = all[last_];
        // The frames are looked up when the call is played, so it works on those that the latest
        // begin() or forget() has put in the shot.
        return {Kind::step, s.name, [run = s.run](Shot* shot) {
                    return stateOf(*shot, run(shot->context.get(), shot->frames->images.data()));
                }};
    }

    Call finish() {
        return {Kind::step, "run", [](Shot* s) {
                    return stateOf(*s, RunHDR(nullptr, s->context.get(), s->frames->images.data(), 0,
                                              s->frames->count(), nullptr, 0, 0, 0, nullptr, nullptr));
                }};
    }
    Call forget() {
        return {Kind::reset, "forget", [](Shot* s) {
                    // The same frames a new Shot starts with, so that after the buffers are freed
                    // the shot should match one without a past.
                    s->frames = std::make_unique<Exposures>(takenShot(0));
                    return stateOf(*s, KME_EXP_FreeBuffer(nullptr, s->context.get()));
                }};
    }

    Call next() {
        // Of 30 outcomes, 0 to 2 change a setting, 3 to 6 begin a shot, 7 to 27 run a step, 28
        // finishes and 29 forgets. Steps are the bulk, so that several usually follow one
        // beginning.
        const int dice = upTo(29);
        return dice < 3     ? setting()
               : dice < 7   ? begin()
               : dice < 28  ? step()
               : dice == 28 ? finish()
                            : forget();
    }

    // Seeded with the test's parameter, so a failing seed plays the same calls again.
    std::mt19937 random_{static_cast<unsigned>(GetParam())};
    int last_ = 0;  ///< step
};

// The end of the range is excluded: the seeds are 1 to 12.
INSTANTIATE_TEST_SUITE_P(Seeds, ShotInAnyOrder, testing::Range(1, 13));

TEST_P(ShotInAnyOrder, ThePastLeavesNoTrace) {
    test::AnyOrder<Shot> order([] { return std::make_shared<Shot>(); });
    // Each seed plays 80 calls and stops at the first that fails, as the calls after it would
    // build on a state already known to differ.
    for (int i = 0; i < 80; ++i) ASSERT_TRUE(order.play(next()));
}

}  // namespace
}  // namespace tov
