// The engine's functions in any order.
#include "support/any_order.h"

#include <array>
#include <random>

#include "support/scene/scene.h"
#include "tovalin/calibration.h"
#include "tovalin/toolkit/engine.h"

namespace tov {
namespace {

// A photographed scene together with the calibration of the rig that took it. The angles have to
// be set before both are made, or the record would not describe the picture.
struct Camera {
    CalibRecordF24 calibration{};
    scene::Shot shot;

    Camera(int width, int height, scene::Vec3 angles) {
        scene::Rig rig = scene::phoneRig(width, height);
        rig.angles = angles;
        shot = photograph(scene::livingRoom(), rig);
        const std::vector<uint8_t> module = scene::moduleCalibration(rig);
        uint8_t container[2048];
        // The record goes through the container format and back, as a host would get it. The
        // checks are EXPECT because GoogleTest's ASSERT macros can't be used in a constructor.
        EXPECT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container, 2048), 0);
        EXPECT_EQ(TOV_GEOMKIT_DecodeF(container, 2048, &calibration), 0);
    }
};

/// Two sizes of one camera, and another camera.
const std::array<Camera, 3>& cameras() {
    // Rendered once, on first use, and then shared by all seeds. Calls keep an index into this
    // array rather than a copy of the pictures.
    static const std::array<Camera, 3> all = {
        Camera(480, 360, {0.25, -0.35, 0.4}), {320, 240, {0.25, -0.35, 0.4}}, {480, 360, {1, -1.5, 2}}};
    return all;
}

using test::Kind;
using test::Result;
using Call = test::AnyOrder<TovZvkContext>::Call;

// Pairs a call's status with the depth map that the context holds afterwards. The status is an
// argument, so the call has already run when the map is read, and the map is read after failures
// too: a failed call must leave the same map whatever came before it.
Result storedDepth(TovZvkContext* c, int32_t status) {
    Result r{status, {}};
    uint32_t size = 0;
    EXPECT_EQ(TOVZVK_GetDispMapSize(c, &size), 0);
    r.bytes.resize(size);
    EXPECT_EQ(TOVZVK_GetDisparityMap(c, r.bytes.data()), 0);
    return r;
}

class EngineInAnyOrder : public testing::TestWithParam<int> {
  protected:
    // Both ends count, so upTo(2) gives 0, 1 or 2. The standard fixes the output of mt19937 but
    // not that of its distributions, so the plain remainder yields the same sequence with every
    // standard library.
    int upTo(int most) { return static_cast<int>(random_() % static_cast<unsigned>(most + 1)); }

    Call setting() {
        // Drawn here and captured by value, not inside the functions, so that playing a Call again
        // repeats exactly the same setting.
        const int a = upTo(1), b = upTo(2), c = upTo(255);
        // A quarter of the draws take the first entry outright, and the others pick evenly among
        // all 18, so the calibration has to stay first.
        const struct {
            const char* name;
            std::function<int32_t(TovZvkContext*)> set;
        } all[] = {
            {"calibration",
             [=](auto* x) {
                 return TOVZVK_SetCaliData(x, &cameras()[b].calibration, sizeof(CalibRecordF24));
             }},
            {"matching", [=](auto* x) { return TOVZVK_SetStereoMatchingMethod(x, 1 + b); }},
            {"depth size", [=](auto* x) { return TOVZVK_SetDispResolution(x, 4, 3, 160 << a, 120 << a); }},
            {"smoothing", [=](auto* x) { return TOVZVK_SetRecPreBlurSize(x, b, b); }},
            {"low light", [=](auto* x) { return TOVZVK_SetNLXMode(x, a); }},
            {"HDR input", [=](auto* x) { return TOVZVK_SetIsHDRInput(x, a); }},
            {"corners", [=](auto* x) { return TOVZVK_SetAntiCornerDistortionParam(x, a, b); }},
            {"distortion",
             [=](auto* x) {
                 float table[11];
                 // b scales the whole table: 0 makes it flat, and 2 lets it end at 0.02 * 10 * 2 =
                 // 0.4.
                 for (int i = 0; i < 11; ++i) table[i] = 0.02f * static_cast<float>(i * b);
                 return TOVZVK_SetDistortionCoef(x, table, table) + TOVZVK_SetEnableDistortionCoef(x, a);
             }},
            {"method", [=](auto* x) { return TOVZVK_SetRefocusMethod(x, b); }},
            {"big bokeh", [=](auto* x) { return TOVZVK_SetbBigBokeh(x, a); }},
            {"full size", [=](auto* x) { return TOVZVK_SetbRefocusNoDownScale(x, a); }},
            {"range", [=](auto* x) { return TOVZVK_SetDOFRangeChangePara(x, a, 100, 20, 5); }},
            {"focus", [=](auto* x) { return TOVZVK_SetFocusDepthVal(x, a ? c : -1); }},
            {"lights", [=](auto* x) { return TOVZVK_SetShineParma(x, b + 1, c); }},
            {"large lights", [=](auto* x) { return TOVZVK_SetRemoveLargeShineArea(x, a); }},
            {"coloured lights", [=](auto* x) { return TOVZVK_SetEnhanceColorSpotLevel(x, b); }},
            {"grain", [=](auto* x) { return TOVZVK_SetAddNoiseMode(x, b); }},
            {"curve", [=](auto* x) { return TOVZVK_SetBokehCurveParam(x, a ? 1.2f : 2.0f); }},
        };
        // Every fourth is the calibration, on which most depends.
        const auto& s = all[upTo(3) == 0 ? 0 : upTo(std::size(all) - 1)];
        // The function is copied into the Call because the table is gone once this method returns.
        // The name can stay a pointer, as it is a string literal.
        return {Kind::setting, s.name, [set = s.set](TovZvkContext* x) { return Result{set(x), {}}; }};
    }

    Call measure() {
        const int camera = upTo(2), degree = 90 * upTo(3);
        const bool anyAngle = upTo(3) == 0;
        const auto calculate = anyAngle ? TOVZVK_CalcDisparityMap_Diagonal : TOVZVK_CalcDisparityMap;
        return {Kind::depth, (anyAngle ? "measure askew " : "measure ") + std::to_string(camera),
                [=](TovZvkContext* x) {
                    DisparityInputInfo info;
                    EXPECT_EQ(TOVZVK_GetDefaultParam(&info), 0);
                    info.imageDegree = degree;
                    // The face and its direction live on the stack of this function, and info
                    // merely points to them, so the measurement has to run before it returns.
                    // Camera 1 alone reports the face; the others pass a count of 0.
                    __tag_rect face{100, 100, 180, 190};
                    int32_t up = 1;
                    info.faces = {&face, &up, camera == 1 ? 1 : 0, 0};
                    const scene::Shot& s = cameras()[camera].shot;
                    return storedDepth(x, calculate(x, &s.main.image, &s.aux.image, &info));
                }};
    }

    Call load() {
        const int width = 80 + upTo(200), height = 60 + upTo(150), slope = 1 + upTo(5);
        return {Kind::map, "load", [=](TovZvkContext* x) {
                    std::vector<uint8_t> levels(static_cast<size_t>(width) * height);
                    // Rows get lighter downwards, by slope levels every six rows, and columns
                    // beyond the first third are 90 levels higher, so there is an edge to blur
                    // across. The size has nothing to do with that of the pictures.
                    for (int i = 0; i < width * height; ++i)
                        levels[i] =
                            static_cast<uint8_t>(40 + i / width * slope / 6 + (i % width > width / 3) * 90);
                    const __tag_PXFR_OFFSCREEN map{TOV_GRAY8, width, height, {levels.data()}, {width}};
                    return storedDepth(x, TOVZVK_LoadDisparityMap(x, &map));
                }};
    }

    Call render() {
        const int picture = upTo(2), strength = 100 - upTo(3) * 30;
        // The point stays within 319 by 239, so it lies inside the smallest picture too. Braces
        // evaluate from left to right, which keeps the random sequence defined.
        const _tag_REFOCUS_PARAM request{upTo(319), upTo(239), strength};
        return {Kind::picture, "render " + std::to_string(picture), [=](TovZvkContext* x) {
                    // The last is another picture of the first one's size.
                    const scene::Frame& source =
                        picture == 2 ? cameras()[0].shot.aux : cameras()[picture].shot.main;
                    // Starts as zeros, so bytes that a call doesn't write compare equal between
                    // runs.
                    Result r{0, std::vector<uint8_t>(source.pixels.size())};
                    // Copies the layout, but the planes still point to the source. The loop moves
                    // them to the same offsets in the result; without it, rendering would draw
                    // over pictures that later calls share.
                    __tag_PXFR_OFFSCREEN to = source.image;
                    for (int i = 0; i < 2; ++i)
                        to.planes[i] = r.bytes.data() + (source.image.planes[i] - source.pixels.data());
                    r.status = TOVZVK_DoRefocus(x, nullptr, 0, &source.image, &request, &to);
                    return r;
                }};
    }

    Call next() {
        // Of twenty throws, 7 change a setting, 3 measure, 2 load, 6 render, 1 resets, and 1
        // prepares or frees.
        const int dice = upTo(19);
        if (dice < 7) return setting();
        if (dice < 10) return measure();
        if (dice < 12) return load();
        if (dice < 18) return render();
        if (dice == 18)
            return {Kind::reset, "reset", [](TovZvkContext* x) { return storedDepth(x, TOVZVK_Reset(x)); }};
        const int a = upTo(1);
        return {Kind::nothing, a ? "free" : "prepare", [=](TovZvkContext* x) {
                    // Preparing reports 0 whatever happens, since its outcome depends on the
                    // settings so far. The size is one that none of the cameras has, so maps left
                    // over from it would fit no later picture.
                    if (!a) (void)TOVZVK_CalCaliData(x, 640, 480, 640, 480);
                    return Result{a ? TOVZVK_FreeMemAfterCalDepth(x) : 0, {}};
                }};
    }

    // Seeded with the test's parameter, so a failing seed replays the same sequence.
    std::mt19937 random_{static_cast<unsigned>(GetParam())};
};

// The end of the range is excluded: the seeds are 1 to 5.
INSTANTIATE_TEST_SUITE_P(Seeds, EngineInAnyOrder, testing::Range(1, 6));

TEST_P(EngineInAnyOrder, ThePastLeavesNoTrace) {
    // Builds a new context whenever it is called. The deleter has its own copy of the pointer,
    // whose address TOVZVK_Uninit() takes.
    test::AnyOrder<TovZvkContext> order([] {
        TovZvkContext* context = nullptr;
        EXPECT_EQ(TOVZVK_Init(&context, 1), 0);
        return std::shared_ptr<TovZvkContext>(context, [](TovZvkContext* c) { TOVZVK_Uninit(&c); });
    });
    for (int i = 0; i < 60; ++i) ASSERT_TRUE(order.play(next()));
    // Calls that fail alike would also count as equal, so enough of them must have worked. Sixty
    // calls hold about 18 renderings and 9 measurements on average, well above these limits.
    EXPECT_GT(order.succeeded("render"), 3) << order.story();
    EXPECT_GT(order.succeeded("measure"), 2) << order.story();
}

}  // namespace
}  // namespace tov
