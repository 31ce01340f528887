// The functions that applications call, in any order.
#include "support/any_order.h"

#include <algorithm>
#include <array>
#include <random>

#include "api/session.h"
#include "tovalin/hdr.h"
#include "tovalin/tuning.h"

namespace tov {
namespace {

using test::Image;
using test::Kind;
using test::Result;
using Bytes = std::vector<uint8_t>;
using Handle = _tag_TOV_ZVKP_Handle;
using Call = test::AnyOrder<Handle>::Call;

/// A pair, what belongs to it, and its depth as a host has stored it.
struct Scene {
    // The scene keeps shot because main and aux copy only its image descriptors, plane pointers
    // included.
    scene::Shot shot;
    Image main, aux;
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes;
    Bytes calibration, depth, photoDepth, photoHeader;
    _tagTOV_ZVK_GDepthData photo{};

    /// `odd`: without the last row and column.
    Scene(const scene::World& world, int width, int height, bool odd) {
        const scene::Rig rig = test::rigOf(width, height);
        shot = photograph(world, rig);
        main = shot.main.image;
        aux = shot.aux.image;
        // A bool subtracts as 0 or 1, so an odd scene of 360 by 270 becomes 359 by 269 while its
        // pitches stay as they were. The sizes set next keep the full 360 by 270.
        for (Image* const image : {&main, &aux}) image->width -= odd, image->height -= odd;
        sizes = {width, height, width, height};
        calibration = test::packedCalibration(rig);

        // This session ends with the constructor, so whatever the scene keeps of its results must
        // be copied out before then.
        const test::Session session(rig);
        const _tag_TOV_ZVKP_METADATA metadata{};
        EXPECT_EQ(TOV_ZVKP_CalcDisparityData(session, &main, &aux, &metadata), 0);
        EXPECT_EQ(session.fetch(depth), 0);
        _tagTOV_ZVK_GDepthData record{};
        EXPECT_EQ(TOV_ZVKP_GetGDepthData(session, &record), 0);
        // Whole rows are copied, padding included, so the pitch taken over into photo still fits
        // photoDepth.
        photoDepth.assign(record.image.planes[0],
                          record.image.planes[0] + record.image.pitches[0] * record.image.height);
        photoHeader.assign(record.header, record.header + record.headerSize);
        photo = record;
        // The record copied into photo still points at the memory it was filled with. Both
        // pointers are turned to this scene's own vectors, which must not be resized afterwards.
        photo.image.planes[0] = photoDepth.data();
        photo.header = photoHeader.data();
    }
    // A copy's photo would point into the vectors of the scene it was copied from.
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;
};

// The scenes are built once, on the first call, and then shared by every test in the process.
// Calls can therefore hold references to them for as long as they like. The index must be 0, 1 or
// 2.
const Scene& sceneOf(int i) {
    static const Scene room(scene::livingRoom(), 320, 240, false), odd(scene::livingRoom(), 360, 270, true),
        person(scene::portraitRoom(), 480, 360, false);
    return *std::array{&room, &odd, &person}[static_cast<size_t>(i)];
}

/// An image whose bytes are the call's result.
struct Output {
    // The image's planes point into result.bytes, so the vector must keep its size while a call
    // writes to it.
    Result result;
    Image image;

    // Three bytes for each pixel are enough for every format used here: 320 by 240 gives 230400
    // bytes, of which NV21 fills 115200. The filling of 0x55 gives bytes that a call leaves alone
    // a fixed value, so results can be compared as a whole.
    Output(int width, int height, uint32_t format = TOV_NV21)
        : result{0, Bytes(static_cast<size_t>(3 * width * height), 0x55)} {
        uint8_t* const bytes = result.bytes.data();
        // The second plane follows directly after width * height bytes. The pitches stay zero, and
        // the rows are taken to lie width bytes apart.
        image = {format, width, height, {bytes, bytes + width * height}, {}};
    }
};

// Draws a sequence of calls from a generator seeded with the test's parameter, so each seed
// repeats its sequence. Every method that makes a call draws its values first and captures them,
// and the lambda itself draws nothing. Playing the same call again, on whichever handle, therefore
// makes the same request.
class HandleInAnyOrder : public testing::TestWithParam<int> {
  protected:
    // The bound is included: upTo(3) gives 0, 1, 2 or 3.
    int upTo(int most) { return static_cast<int>(random_() % static_cast<unsigned>(most + 1)); }
    /// Every third handle refocuses stored depth only.
    int32_t mode() const { return GetParam() % 3 == 0 ? 2 : 1; }

    Call setting() {
        // All three are drawn whichever setting is chosen below, so the choice doesn't change how
        // many numbers this line takes from the generator.
        const int on = upTo(1), few = upTo(3), many = upTo(255);
        const struct {
            const char* name;
            std::function<int32_t(Handle*)> set;
        } all[] = {
            {"cameras",
             [=](Handle* h) {
                 const Scene& s = sceneOf(few % 3);
                 // One time in two the calibration is announced as 100 bytes long instead of 2048.
                 // The two statuses are added because a call has just one to report.
                 const _tagTOV_ZV_CALDATA calibration{s.calibration.data(), on ? 2048 : 100};
                 return TOV_ZVKP_SetCameraImageInfo(h, &s.sizes) + TOV_ZVKP_SetCaliData(h, &calibration);
             }},
            {"distortion",
             [=](Handle* h) {
                 float table[11];
                 // The table rises in a straight line: with few at 3 its last entry is 0.02 * 30 =
                 // 0.6, and with few at 0 it is zero throughout.
                 for (int i = 0; i < 11; ++i) table[i] = 0.02f * static_cast<float>(i * few);
                 return TOV_ZVKP_SetDistortionCoef(h, table, table);
             }},
            {"roll", [=](Handle* h) { return TOV_ZVKP_SetCameraRoll(h, static_cast<uint32_t>(few)); }},
            {"sensitivity", [=](Handle* h) { return TOV_ZVKP_SetCurrentISO(h, many); }},
            {"look", [=](Handle* h) { return TOV_ZVKP_SetFilterMode(h, static_cast<uint32_t>(many % 14)); }},
            {"intensity", [=](Handle* h) { return TOV_ZVKP_SetFilterIntensity(h, many); }},
            {"grain", [=](Handle* h) { return TOV_ZVKP_SetNoiseOnOff(h, static_cast<uint32_t>(on)); }},
            {"grain level", [=](Handle* h) { return TOV_ZVKP_SetNoiseLevel(h, static_cast<uint32_t>(few)); }},
            {"highlights",
             [=](Handle* h) {
                 return TOV_ZVKP_SetShineParam(h, static_cast<uint32_t>(few), static_cast<uint32_t>(many));
             }},
            {"their shape",
             [=](Handle* h) {
                 Bytes shape(71 * 71);
                 // Horizontal stripes that repeat every 8 rows: with few at 3, rows 0 to 2 and 8
                 // to 10 are white, and with few at 0 the mask is black.
                 for (size_t i = 0; i < shape.size(); ++i)
                     shape[i] = i / 71 % 8 < static_cast<size_t>(few) ? 255 : 0;
                 const Image mask{TOV_GRAY8, 71, 71, {shape.data()}, {71}};
                 return TOV_ZVKP_SetVyrBokehMask(h, &mask) +
                        TOV_ZVKP_SetVyrBokehDegree(h, static_cast<uint32_t>(few));
             }},
        };
        // The cameras get a quarter of the draws to themselves and a tenth of the rest, about one
        // in three altogether. A change of cameras is thus far more frequent than each other
        // setting.
        const auto& s = all[upTo(3) == 0 ? 0 : upTo(std::size(all) - 1)];
        // The function is copied into the lambda because s refers to an array that ends with this
        // method.
        return {Kind::setting, s.name, [set = s.set](Handle* h) { return Result{set(h), {}}; }};
    }

    // Joins the status of the call just made with the depth that the handle now holds. It reads
    // the depth even after a failure, so whatever a refused call leaves behind becomes part of the
    // result.
    static Result storedDepth(Handle* h, int32_t status) {
        Result r{status, {}};
        uint32_t size = 0;
        EXPECT_EQ(TOV_ZVKP_GetDisparityDataSize(h, &size), 0);
        r.bytes.resize(size);
        // The status of the fetch itself becomes the last byte, so the bytes are not empty even
        // when the size is 0.
        r.bytes.push_back(static_cast<uint8_t>(TOV_ZVKP_GetDisparityData(h, r.bytes.data())));
        return r;
    }

    Call measure() {
        const Scene& s = sceneOf(upTo(2));
        // One in six draws gives 60 degrees, which is no quarter turn. The others give 0, 90, 180
        // or 270.
        const int degree = upTo(5) == 0 ? 60 : 90 * upTo(3);
        const bool unlike = upTo(7) == 0;
        // In mode 2 the call is still made, but its kind is nothing instead of depth.
        return {mode() == 2 ? Kind::nothing : Kind::depth, "measure", [&s, degree, unlike](Handle* h) {
                    Image aux = s.aux;
                    // Only the label changes, in a copy of the descriptor; the shared scene and
                    // its pixels stay as they are.
                    if (unlike) aux.format = TOV_NV12;
                    const _tag_TOV_ZVKP_METADATA metadata{degree, nullptr, nullptr, 0};
                    return storedDepth(h, TOV_ZVKP_CalcDisparityData(h, &s.main, &aux, &metadata));
                }};
    }

    Call render() {
        // Picture and stored depth are drawn separately, so a picture of 320 by 240 may meet depth
        // measured for one of 480 by 360.
        const Scene &s = sceneOf(upTo(2)), &stored = sceneOf(upTo(2));
        // The first two values stay within 320 by 240, the smallest picture. The third is 100, 70,
        // 40 or 10.
        const _tag_TOV_ZVKP_REFOCUS_PARAM request{upTo(319), upTo(239), 100 - upTo(3) * 30};
        // Of the six ways, 0 renders by photo, 1 in place, and 2 with a crop; 3 to 5 are plain
        // renders, which makes these the most frequent.
        const int scale = upTo(2), way = upTo(5);
        const uint32_t format = std::array{TOV_NV21, TOV_NV21, TOV_NV12, TOV_BGR888}[upTo(3)];
        const __tag_rect crop{20 + upTo(9), 30, 220, 160};
        const Kind kind = mode() == 2 ? Kind::loader : Kind::picture;
        if (way == 0)
            return {kind, "render by photo", [&s, &stored, request](Handle* h) {
                        Output out(s.main.width, s.main.height);
                        out.result.status = TOV_ZVKP_ProcessWithGDepth(h, &s.main, &stored.photo, &request,
                                                                       nullptr, &out.image);
                        return out.result;
                    }};
        if (way == 1)
            return {kind, "render in place", [&s, &stored, request](Handle* h) {
                        Output out(s.main.width, s.main.height);
                        // The picture is first copied into the output, rows packed to the width,
                        // because the call below gets the same image as source and target. For a
                        // height of 240 the first plane takes 240 rows and the second 120.
                        for (int y = 0; y < s.main.height; ++y)
                            for (const int plane : {0, 1})
                                if (y < s.main.height / (1 + plane))
                                    std::copy_n(s.main.planes[plane] + y * s.main.pitches[plane],
                                                s.main.width, out.image.planes[plane] + y * s.main.width);
                        out.result.status = TOV_ZVKP_Process(h, stored.depth.data(),
                                                             static_cast<int32_t>(stored.depth.size()),
                                                             &out.image, &request, &out.image);
                        return out.result;
                    }};
        return {kind, "render", [=, &s, &stored](Handle* h) {
                    // Scales of 0, 1 and 2 give 1, 1.5 and 2 times the size: a width of 320
                    // becomes 320, 480 or 640, and 359 becomes 538 at the middle one, rounded
                    // down.
                    Output out(s.main.width * (2 + scale) / 2, s.main.height * (2 + scale) / 2, format);
                    if (way == 2) TOV_ZVKP_SetCropRect(h, &crop);
                    out.result.status =
                        TOV_ZVKP_Process(h, stored.depth.data(), static_cast<int32_t>(stored.depth.size()),
                                         &s.main, &request, &out.image);
                    constexpr __tag_rect kNone{};
                    TOV_ZVKP_SetCropRect(h, &kNone);  // a refused request leaves it
                    return out.result;
                }};
    }

    Call fail() {
        const Scene& s = sceneOf(upTo(2));
        // In mode 2 only the first two reasons for a refusal are drawn.
        const int what = mode() == 2 ? upTo(1) : upTo(3);
        return {Kind::picture, "refused", [&s, what](Handle* h) {
                    Output out(s.main.width, s.main.height);
                    Bytes depth = s.depth;
                    // The stored depth is damaged in a copy, since the scene is shared with later
                    // calls.
                    if (what == 0) depth[17] ^= 0x40;
                    // Anything but reason 1 sets the effect mode to 0, so the refusal then comes
                    // from the one fault chosen.
                    TOV_ZVKP_SetRefocusEffectMode(h, what == 1 ? 101 : 0);
                    if (what == 2) out.image.format = TOV_I420;
                    if (what == 3) out.image.planes[1] = nullptr;
                    const _tag_TOV_ZVKP_REFOCUS_PARAM request{100, 100, 80};
                    out.result.status = TOV_ZVKP_Process(h, depth.data(), static_cast<int32_t>(depth.size()),
                                                         &s.main, &request, &out.image);
                    EXPECT_NE(out.result.status, 0);
                    // The mode outlasts the request, so it must go back to 0 or later renders
                    // would be refused as well.
                    TOV_ZVKP_SetRefocusEffectMode(h, 0);
                    return out.result;
                }};
    }

    Call fuse() {
        // Gives 0 or 2 and so leaves out the scene with odd sizes.
        const Scene& s = sceneOf(2 * upTo(1));
        return {Kind::picture, "HDR", [&s](Handle* h) {
                    Output out(s.main.width, s.main.height);
                    _tag_TOV_ZVKP_HDR_PARAM param;
                    EXPECT_EQ(TOV_ZVKP_GetDefaultParam_HDR(h, &param), 0);
                    const _tag_TOV_ZVKP_EHINPUTINFO frames{2, {&s.main, &s.aux}};
                    out.result.status =
                        TOV_ZVKP_HDRProcess(h, &frames, s.depth.data(), static_cast<int32_t>(s.depth.size()),
                                            &param, nullptr, &out.image, nullptr);
                    return out.result;
                }};
    }

    Call next() {
        // Of 20 equal chances, settings take 6, measuring 4, rendering 7, and a refusal, HDR and a
        // reset 1 each.
        const int dice = upTo(19);
        if (dice < 6) return setting();
        if (dice < 10) return measure();
        if (dice < 17) return render();
        if (dice == 17) return fail();
        if (dice == 18) return fuse();
        return {Kind::reset, "reset", [](Handle* h) { return storedDepth(h, TOV_ZVKP_Reset(h)); }};
    }

    /// Knows the first scene's cameras. Every fourth has been told how large its depth shall be.
    std::shared_ptr<Handle> make() const {
        auto tuning = std::make_unique<Zorvane_Image_IQTuning>();
        // Among the seeds 1 to 4 this holds for 4 alone. Its depth size of 300 by 225 has the same
        // 4:3 shape as the scenes.
        tuning->useDisparitySize = GetParam() % 4 == 0;
        tuning->disparityWidth = 300;
        tuning->disparityHeight = 225;
        Handle* handle = nullptr;
        EXPECT_EQ(TOV_ZVKP_Init_Inter(&handle, mode(), tuning.get()), 0);
        const Scene& s = sceneOf(0);
        const _tagTOV_ZV_CALDATA calibration{s.calibration.data(), 2048};
        EXPECT_EQ(TOV_ZVKP_SetCameraImageInfo(handle, &s.sizes), 0);
        EXPECT_EQ(TOV_ZVKP_SetCaliData(handle, &calibration), 0);
        // TOV_ZVKP_Uninit takes the address of a handle, so the deleter passes that of its own
        // parameter. The handle ends with its last shared_ptr.
        return {handle, [](Handle* h) { TOV_ZVKP_Uninit(&h); }};
    }

    std::mt19937 random_{static_cast<unsigned>(GetParam())};
};

// The end is excluded, so the seeds are 1 to 4. Seed 3 is the one that runs in mode 2.
INSTANTIATE_TEST_SUITE_P(Seeds, HandleInAnyOrder, testing::Range(1, 5));

TEST_P(HandleInAnyOrder, ThePastLeavesNoTrace) {
    test::AnyOrder<Handle> order([this] { return make(); });
    // The first call that play rejects ends the test.
    for (int i = 0; i < 40; ++i) ASSERT_TRUE(order.play(next()));
    // Without at least two successful renders, a sequence of mere refusals could pass for a good
    // one.
    EXPECT_GT(order.succeeded("render"), 1) << order.story();
}

}  // namespace
}  // namespace tov
