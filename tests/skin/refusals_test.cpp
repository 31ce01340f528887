// What a host's arguments can do wrong, and what the system's log says about it.
#include <gtest/gtest.h>

#include <functional>
#include <span>
#include <string>

#include "skin/people.h"
#include "support/captured_log.h"
#include "tovalin/skin.h"

namespace tov::test {
namespace {

// Starts from arguments that succeed, spoils one thing at a time and checks both the status that
// comes back and the line that reaches the log. Each row of the table pairs a change with the
// entry points that must answer it alike. For every such pair a new Arguments is built, changed,
// called through a member pointer and compared with the log text taken right after the call. A
// last case has valid arguments but a picture without usable colour.
constexpr int kSide = 60;

/// The arguments of a call that succeeds, until they are changed.
struct Arguments {
    // There are 21 equal rectangles although the list counts one, so that a case can raise the
    // count to 21 without the list running past its memory.
    std::vector<__tag_rect> rects{21, {10, 10, 40, 40}};
    std::vector<uint8_t> pixels = std::vector<uint8_t>(kSide * kSide);
    MskdImg picture;
    MskdFaceInfo list{rects.data(), nullptr, nullptr, 1};
    MskdMsk own{pixels.data(), kSide, kSide, kSide};
    const MskdImg* image = &picture;
    const MskdFaceInfo* faces = &list;
    MskdMsk* mask = &own;
    // This is the handle that the calls use, and a case may set it to null. The destructor
    // releases made_ instead, so the engine is still given back.
    KseEngine* engine = nullptr;

    explicit Arguments(const MskdImg& p) : picture(p) {
        EXPECT_EQ(KSE_Create(nullptr, &made_), 0);
        engine = made_;
    }
    ~Arguments() { KSE_Release(made_); }
    // The list, the own mask and the image pointer refer to members of this same object, and the
    // destructor releases the engine. A copy would point into the original and release the engine
    // a second time.
    Arguments(const Arguments&) = delete;

    int64_t still() { return KSE_Image_SkinExtract(engine, image, faces, mask); }
    int64_t film() { return KSE_Video_SkinExtract(engine, image, faces, mask); }
    int64_t byColour() { return KSE_Image_AllSkinExtract(engine, image, mask); }
    int64_t filmByColour() { return KSE_Video_AllSkinExtract(engine, image, mask); }
    // Wraps the same members in the record that _DealFace_Thread takes. The mask is described
    // afresh from pixels, so a change to own has no effect here; only a null mask gets through, as
    // a null entry in the array.
    int64_t step() {
        const MskdMask record{pixels.data(), kSide, kSide, kSide, 0, 0, 0, 0};
        const MskdMask* const masks[] = {mask ? &record : nullptr};
        KseDealFaceParam p{nullptr, engine, faces, masks, image, 0, 0, 0};
        return _DealFace_Thread(&p);
    }

  private:
    KseEngine* made_ = nullptr;
};
using Call = int64_t (Arguments::*)();
// The step stands apart from the whole-mask calls because it answers differently: a width of 0 is
// MSKD_INVALID for it and MSKD_NO_SCALE for them. The calls by colour take no faces.
constexpr Call kWithFaces[] = {&Arguments::still, &Arguments::film, &Arguments::step},
               kWholeMask[] = {&Arguments::still, &Arguments::film, &Arguments::byColour,
                               &Arguments::filmByColour},
               kAll[] = {&Arguments::still, &Arguments::film, &Arguments::byColour, &Arguments::filmByColour,
                         &Arguments::step},
               kStill[] = {&Arguments::still}, kFilm[] = {&Arguments::film}, kStep[] = {&Arguments::step},
               kByColour[] = {&Arguments::byColour};

TEST(SkinRefusals, AreExplained) {
    const struct {
        std::span<const Call> calls;
        std::function<void(Arguments&)> change;
        int64_t status;
        const char* word;  ///< of the reason
    } cases[] = {
        {kAll, [](Arguments& a) { a.picture.format = MSKD_BGR; }, MSKD_UNSUPPORTED, "NV21"},
        {kWholeMask, [](Arguments& a) { a.picture.width = 0; }, MSKD_NO_SCALE, "no pixels"},
        {kStep, [](Arguments& a) { a.picture.width = 0; }, MSKD_INVALID, "no pixels"},
        {kAll, [](Arguments& a) { a.picture.plane[0] = nullptr; }, MSKD_INVALID, "plane"},
        {kAll, [](Arguments& a) { a.picture.plane[1] = nullptr; }, MSKD_INVALID, "plane"},
        {kAll, [](Arguments& a) { a.picture.pitch[0] = kSide - 1; }, MSKD_INVALID, "pitch"},
        {kAll, [](Arguments& a) { a.picture.pitch[1] = -kSide; }, MSKD_INVALID, "pitch"},
        {kWholeMask, [](Arguments& a) { a.image = nullptr; }, MSKD_NULL, "image"},
        {kWholeMask, [](Arguments& a) { a.mask = nullptr; }, MSKD_NULL, "mask"},
        {kWholeMask, [](Arguments& a) { a.engine = nullptr; }, MSKD_NULL, "engine"},
        {kWholeMask, [](Arguments& a) { a.own.pitch = kSide - 1; }, MSKD_BAD_MASK, "pitch"},
        {kWholeMask, [](Arguments& a) { a.own.height = 10; }, MSKD_BAD_MASK, "proportions"},
        {kByColour, [](Arguments& a) { a.own.pitch = kSide + 4; }, MSKD_BAD_MASK, "multiple of 4"},
        {kWithFaces, [](Arguments& a) { a.rects[0].right = 10; }, MSKD_BAD_BLOCK, "no size"},
        {kStill, [](Arguments& a) { a.faces = nullptr; }, MSKD_NULL, "faces"},
        {kStill, [](Arguments& a) { a.list.count = 0; }, MSKD_NO_FACE, "empty"},
        {kFilm, [](Arguments& a) { a.faces = nullptr; }, MSKD_NULL, "faces"},
        {kFilm, [](Arguments& a) { a.list.count = 21; }, MSKD_MANY_FACES, "20 faces"},
        {kFilm,
         [](Arguments& a) {
             // One row of 361 bytes still fits into the 3600 bytes of luma that the 60 by 60
             // picture has, so only the shape is out of bounds.
             a.picture.height = 1, a.picture.width = 361, a.picture.pitch[0] = 361, a.picture.pitch[1] = 360;
         },
         MSKD_NO_SCALE, "as wide"},
        {kFilm, [](Arguments& a) { KSE_SetCurrentFaceNo(a.engine, 1); }, MSKD_INVALID, "number"},
        {kStep, [](Arguments& a) { a.mask = nullptr; }, MSKD_NULL, "no mask"},
        {kStep, [](Arguments& a) { a.image = nullptr; }, MSKD_INVALID, "complete"},
    };
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV21, kSide, kSide, Head());
    CapturedLog log;
    for (const auto& c : cases) {
        for (const Call call : c.calls) {
            // A new engine and new arguments for each call keep one refusal from changing the
            // next.
            Arguments a(image);
            c.change(a);
            EXPECT_EQ((a.*call)(), c.status);
            const std::string line = log.take();
            EXPECT_TRUE(line.starts_with("Skin: status " + std::to_string(c.status) + ", ") &&
                        line.find(c.word) != line.npos)
                << c.word << ": " << line;
        }
    }
}

TEST(SkinRefusals, FacesInTheDarkShowNoColour) {
    constexpr int kLarge = 240;
    // Luma is 0 throughout and both chroma values are 130, close to the neutral 128.
    std::vector<uint8_t> luma(kLarge * kLarge), chroma(kLarge * kLarge / 2, 130);
    const MskdImg picture{MSKD_NV21, kLarge, kLarge, {luma.data(), chroma.data()}, {kLarge, kLarge}};
    Arguments a(picture);
    a.rects[0] = {40, 40, 160, 160};
    a.own = {luma.data(), kLarge, kLarge, kLarge};
    CapturedLog log;
    EXPECT_EQ(a.film(), MSKD_NO_SCALE);
    EXPECT_EQ(log.text(), "Skin: status -4001, a face shows no colour to tell its skin by");
}

}  // namespace
}  // namespace tov::test
