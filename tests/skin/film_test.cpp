/*
 * Feeds drawn image sequences to the engine's video calls and checks the masks that come back and
 * what the engine remembers between images. A Crowd is both the picture, asked pixel by pixel, and
 * the truth about skin and face rectangles; a Film holds one engine and one mask, passes crowds on
 * in show() and scores the result in share(). The engine carries the previous mask and the history
 * slots from call to call, so the order of calls is part of a test, and a second Film stands for a
 * new start.
 */
#include <gtest/gtest.h>

#include <utility>

#include "skin/engine.h"
#include "skin/people.h"
#include "support/captured_log.h"
#include "support/fail.h"

namespace tov::test {
namespace {

constexpr int kWidth = 720, kHeight = 480;

/// Heads of `people.h`, each moved by an offset, before a blue wall.
struct Crowd {
    // faces() keeps this order, so an index here is also the number of the face in the engine's
    // calls.
    std::vector<__tag_point> offsets;
    int noise = 0;

    // Only the ellipse is taken from a head's picture, so its own background never hides the wall
    // or a neighbour. With the offset {40, 60}, pixel (160, 175) gets the colour of (120, 115),
    // the centre. Where heads overlap, the first offset wins.
    Yuv operator()(int x, int y) const {
        for (const auto& [dx, dy] : offsets) {
            const int px = x - dx, py = y - dy;
            const bool inside = px >= 0 && py >= 0 && px < Head::kSide && py < Head::kSide;
            if (inside && Head::inEllipse({px, py}, 120, 115, 44, 54)) return grained(Head()(px, py), x, y);
        }
        return grained({90, 170, 100}, x, y);
    }
    bool isSkin(int x, int y) const {
        for (const auto& [dx, dy] : offsets)
            if (Head().isSkin(x - dx, y - dy)) return true;
        return false;
    }
    std::vector<__tag_rect> faces() const {
        std::vector<__tag_rect> all;
        for (const auto& [dx, dy] : offsets) {
            const __tag_rect r = Head::kFace;
            all.push_back({r.left + dx, r.top + dy, r.right + dx, r.bottom + dy});
        }
        return all;
    }

  private:
    // Adds 0 to 4 to the luma and leaves the chroma alone. One more in noise moves the pattern by
    // 7 % 5 = 2, so every pixel differs from the image before; values of noise that are a multiple
    // of 5 apart give the same picture.
    Yuv grained(Yuv p, int x, int y) const {
        p.y = static_cast<uint8_t>(p.y + (x * 31 + y * 17 + noise * 7) % 5);
        return p;
    }
};

// Not copyable: two destructors would release the same engine, and a copied mask would still point
// into the first film's pixels.
struct Film {
    KseEngine* engine = nullptr;
    MskdMsk mask{};
    std::vector<uint8_t> pixels;

    Film() { EXPECT_EQ(KSE_Create(nullptr, &engine), 0); }
    ~Film() { KSE_Release(engine); }
    Film(const Film&) = delete;
    Film& operator=(const Film&) = delete;

    void useOwnMask() {
        pixels.resize(kWidth * kHeight);
        mask = {pixels.data(), kWidth, kWidth, kHeight};
    }
    int64_t show(const Crowd& crowd, MskdPoints* points = nullptr) {
        OwnPicture image(nullptr);
        fillPicture(image, MSKD_NV21, kWidth, kHeight, crowd);
        return show(image, crowd.faces(), points);
    }
    int64_t show(const MskdImg& image, std::vector<__tag_rect> rects, MskdPoints* points = nullptr) {
        const MskdFaceInfo faces{rects.data(), nullptr, points, static_cast<int64_t>(rects.size())};
        return KSE_Video_SkinExtract(engine, &image, &faces, &mask);
    }
    // Scales mask coordinates up to the image, as the engine's own mask may be smaller. It
    // multiplies before dividing: in a mask 360 wide, x = 81 reads column 81 * 720 / 360 = 162.
    double share(const Crowd& crowd) const {
        return overlap(
            mask.width, mask.height, [&](int x, int y) { return mask.data[y * mask.pitch + x] > 128; },
            [&](int x, int y) { return crowd.isSkin(x * kWidth / mask.width, y * kHeight / mask.height); });
    }
};

TEST(Film, FollowsMovingFaces) {
    for (const bool own : {false, true}) {
        Film film;
        if (own) film.useOwnMask();
        for (int i = 0; i < 6; ++i) {
            const Crowd crowd{{{40 + 8 * i, 60}, {380, 100 - 6 * i}}, i};
            ASSERT_EQ(film.show(crowd), 0);
            EXPECT_GT(film.share(crowd), 0.7) << "image " << i;
        }
        EXPECT_TRUE(film.engine->film.slots[1].history.placed);
    }
}

/// The next image starts from a mask of all faces, which mustn't hold where they were.
TEST(Film, LeavesNoTrail) {
    Film film;
    int64_t first = 0, last = 0;
    for (int i = 0; i < 10; ++i) {
        ASSERT_EQ(film.show({{{40 + 12 * i, 60}}, i}), 0);
        const auto before = film.engine->film.previous.plane();
        last = std::count(before.data, before.data + before.height * before.pitch, 255);
        if (i == 0) first = last;
    }
    // The head has moved 9 * 12 = 108 pixels by now. If its old places had stayed at 255, the
    // count would have grown along that path by far more than a tenth.
    EXPECT_LT(last, first * 11 / 10);
}

TEST(Film, StandsStillWhenNothingMoves) {
    auto landmarks = pointsOf(Head());
    for (__tag_point& p : landmarks) p = {p.x + 40, p.y + 60};
    MskdPoints points{landmarks.data(), 95};
    for (MskdPoints* const known : {static_cast<MskdPoints*>(nullptr), &points}) {
        Film film;
        film.useOwnMask();
        for (int i = 0; i < 12; ++i) ASSERT_EQ(film.show({{{40, 60}}, i}, known), 0);
        const auto before = film.pixels;
        // Noise 99 and the 11 of the last image aren't a multiple of 5 apart, so every pixel's
        // luma changes while the face stays. The mask must still be the same byte for byte.
        ASSERT_EQ(film.show({{{40, 60}}, 99}, known), 0);
        EXPECT_EQ(film.pixels, before) << (known ? "with points" : "without");
    }
}

TEST(Film, KnowsFacesAgainWhenTheirOrderChanges) {
    Film film;
    const Crowd two{{{40, 60}, {380, 100}}};
    ASSERT_EQ(film.show(two), 0);
    const int64_t known = film.engine->film.slots[1].history.skinTotal;
    // The first one left; the second one brings along what was known of it.
    ASSERT_EQ(film.show({{{384, 100}}}), 0);
    // A total above one and a half images' worth shows that the history moved from slot 1 to slot
    // 0 along with its face, which is only 4 pixels from where it was.
    EXPECT_GT(film.engine->film.slots[0].history.skinTotal, known * 3 / 2);
    EXPECT_FALSE(film.engine->film.slots[1].history.placed);
    // Somebody far away is new.
    ASSERT_EQ(film.show({{{40, 60}}}), 0);
    EXPECT_LT(film.engine->film.slots[0].history.skinTotal, known * 3 / 2);
}

TEST(Film, TakesOneFaceACall) {
    Film film;
    film.useOwnMask();
    for (int i = 0; i < 3; ++i) {
        const Crowd crowd{{{40, 60}, {380, 100}}, i};
        for (int face = 0; face < 2; ++face) {
            ASSERT_EQ(KSE_SetCurrentFaceNo(film.engine, face), 0);
            ASSERT_EQ(film.show(crowd), 0);
            // All rectangles go in, but the mask is to hold the chosen face alone, so the truth is
            // a crowd of that one head.
            EXPECT_GT(film.share({{crowd.offsets[static_cast<size_t>(face)]}}), 0.7) << i << ", " << face;
            // Slot 1 is empty only until face 1 has had its first turn; after that it must outlast
            // the calls for face 0.
            EXPECT_EQ(film.engine->film.slots[1].history.placed, i > 0 || face == 1);
        }
    }
}

/// What follows an image without faces is what a new film would show, whatever the host's mask holds.
TEST(Film, BeginsAnewWithoutFaces) {
    for (const int face : {-1, 0}) {
        Film film, fresh;
        for (Film* const f : {&film, &fresh}) {
            f->useOwnMask();
            ASSERT_EQ(KSE_SetCurrentFaceNo(f->engine, face), 0);
        }
        for (int i = 0; i < 3; ++i) ASSERT_EQ(film.show({{{40, 60}}, i}), 0);
        const CapturedLog log;
        EXPECT_EQ(film.show({}), MSKD_NO_FACE);
        EXPECT_EQ(log.text(), "");
        EXPECT_FALSE(film.engine->film.slots[0].history.placed);

        std::fill(film.pixels.begin(), film.pixels.end(), uint8_t{200});
        // The head is 2 and 1 pixels from its former place, near enough to pass for the same face
        // if any history were left. The second image also tests what the first one left behind.
        for (int i = 7; i < 9; ++i) {
            ASSERT_EQ(film.show({{{42, 61}}, i}), 0);
            ASSERT_EQ(fresh.show({{{42, 61}}, i}), 0);
            EXPECT_EQ(film.pixels, fresh.pixels) << face << ", image " << i;
        }
    }
}

/// Of one face a call: who has come in somebody else's place isn't mixed with them.
TEST(Film, SomebodyNewBeginsAnew) {
    Film film, fresh;
    for (Film* const f : {&film, &fresh}) {
        f->useOwnMask();
        ASSERT_EQ(KSE_SetCurrentFaceNo(f->engine, 0), 0);
    }
    for (int i = 0; i < 3; ++i) ASSERT_EQ(film.show({{{40, 60}}, i}), 0);
    ASSERT_EQ(film.show({{{400, 180}}}), 0);
    ASSERT_EQ(fresh.show({{{400, 180}}}), 0);
    EXPECT_EQ(film.pixels, fresh.pixels);
}

TEST(Film, AnyMissingMemoryIsSaid) {
    const Crowd crowd{{{40, 60}}};
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV21, kWidth, kHeight, crowd);
    Film film;
    ASSERT_EQ(film.show(image, crowd.faces()), 0);  // what follows starts from this image's mask
    // On each pass the nth allocation fails, until a call gets through without a failure. The film
    // is the same throughout, so a failed call must leave it fit for the next one.
    for (int n = 1;; ++n) {
        FailAllocation fail(n);
        const int64_t status = film.show(image, crowd.faces());
        if (!fail.happened()) {
            EXPECT_GT(n, 30);
            break;
        }
        EXPECT_EQ(status, MSKD_NO_MEMORY) << n;
    }
}

TEST(Film, ColourAloneFadesInAndOut) {
    Film film;
    OwnPicture skin(nullptr), wall(nullptr);
    fillPicture(skin, MSKD_NV21, 64, 48, [](int, int) { return Yuv{128, 108, 152}; });
    fillPicture(wall, MSKD_NV21, 64, 48, [](int, int) { return Yuv{128, 170, 100}; });
    const auto shown = [&](const OwnPicture& image) {
        EXPECT_EQ(KSE_Video_AllSkinExtract(film.engine, &image, &film.mask), 0);
        return film.mask.data[10 * film.mask.pitch + 10];
    };
    // Each value is (3 * smaller + larger) / 4 of the mask before and the new one, rounded down:
    // (0 + 255) / 4 = 63, (189 + 255) / 4 = 111, then falling (0 + 111) / 4 = 27 and rising (81 +
    // 255) / 4 = 84.
    EXPECT_EQ(shown(wall), 0);
    EXPECT_EQ(shown(skin), 63);
    EXPECT_EQ(shown(skin), 111);
    EXPECT_EQ(shown(wall), 27);
    EXPECT_EQ(shown(skin), 84);

    // Images of another size have no part in this.
    const MskdMsk usual = std::exchange(film.mask, {});
    OwnPicture small(nullptr);
    fillPicture(small, MSKD_NV21, 32, 24, [](int, int) { return Yuv{128, 108, 152}; });
    EXPECT_EQ(shown(small), 255);
    film.mask = usual;
    // Blended with the 84 from before, this would be (252 + 255) / 4 = 126; 255 shows that the
    // change of size ended the old sequence.
    EXPECT_EQ(shown(skin), 255);
}

TEST(Film, AnyFacesStayInside) {
    Random random(53);
    for (int i = 0; i < 60; ++i) {
        Film film;
        film.engine->film.byLandmarks = i % 4 == 0;
        for (int frame = 0; frame < 4; ++frame) {
            OwnPicture image(nullptr);
            fillPicture(image, random(0, 1) ? MSKD_NV21 : MSKD_YUYV, random(1, 300), random(1, 300), Head());
            __tag_rect rects[] = {random.rect(200), random.rect(200), random.rect(200)};
            int64_t angles[] = {random(0, 359), random(0, 359), random(0, 359)};
            __tag_point points[100];
            for (__tag_point& p : points) p = random.point(300);
            MskdPoints sets[] = {{points, 95}, {points, 100}, {points, 95}};
            const MskdFaceInfo faces{rects, angles, random(0, 1) ? sets : nullptr, random(0, 3)};
            // The status isn't checked, as a refusal is as good as a mask here.
            KSE_Video_SkinExtract(film.engine, &image, &faces, &film.mask);
        }
    }
}

/// Sanitizers watch the arithmetic.
TEST(Film, FacesMayBeAnywhere) {
    OwnPicture image(nullptr), tall(nullptr);
    fillPicture(image, MSKD_YUYV, 60, 60, Head());
    fillPicture(tall, MSKD_YUYV, 2, 270, Head());
    Film film;
    // The first rectangle is 2^32 - 1 wide, too much for a signed 32-bit difference. The others
    // lie at the ends of the range, where any margin added outwards would overflow.
    for (const __tag_rect& r : {__tag_rect{INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX},
                                {INT32_MIN, 10, INT32_MIN + 40, 50},
                                {10, INT32_MAX - 40, 50, INT32_MAX}}) {
        for (int64_t angle : {0, 30, 90, 180, 270}) {
            __tag_rect rect = r;
            const MskdFaceInfo faces{&rect, &angle, nullptr, 1};
            KSE_Video_SkinExtract(film.engine, &image, &faces, &film.mask);
        }
    }
    ASSERT_TRUE(film.engine->film.previous.create(nullptr, skin::FilmState::kWidth, 10));
    film.show(tall, {{0, 262, 2, 268}});
    EXPECT_FALSE(film.engine->film.slots[0].history.placed);
}

TEST(Film, RowsAreResizedInParts) {
    std::vector<uint8_t> source(36), whole(144, 7), parts(144, 7);
    for (size_t i = 0; i < source.size(); ++i) source[i] = static_cast<uint8_t>(100 + i);
    _ResizeGraySimple(whole.data(), 12, {0, 0}, {12, 12}, source.data(), 6, 6, 6, 0.5f);
    for (int y = 0; y < 12; y += 4) {
        // Three jobs of four rows each share the same pointers, so the row numbers count from the
        // top of the whole picture. The last field is the status; it starts at 9, so the 0 below
        // must come from the call.
        KseResizeParam p{parts.data(), 12, {0, y}, {12, y + 4}, source.data(), 6, 6, 6, 0.5f, 9};
        EXPECT_EQ(_ResizeGraySimple_Thread(&p), 0);
        EXPECT_EQ(p.status, 0);
    }
    EXPECT_EQ(parts, whole);
    EXPECT_EQ(whole[12 * 4 + 4], source[6 * 2 + 2]);
    EXPECT_EQ(whole[11], 7);  // would come from the last column
}

TEST(Film, HostsMayDealWithFacesThemselves) {
    const Crowd crowd{{{40, 60}}};
    OwnPicture image(nullptr);
    fillPicture(image, MSKD_NV21, kWidth, kHeight, crowd);
    Film film;
    const OwnImage pixels(nullptr, kWidth / 2, kHeight / 2);  // the size of a film's working masks
    const MskdMask mask = kfvideomskd_MyImgToMask(pixels.get());
    const MskdMask* const masks[] = {&mask};
    std::vector<__tag_rect> rects = crowd.faces();
    const MskdFaceInfo faces{rects.data(), nullptr, nullptr, 1};
    KseDealFaceParam p{nullptr, film.engine, &faces, masks, &image, 0, 0, 9};
    EXPECT_EQ(_DealFace_Thread(&p), 0);
    EXPECT_EQ(p.status, 0);
    EXPECT_GT(kfvideomskd_GetMskArear(pixels.get(), 255), 100);

    // After an image of the film, and with masks as large as the images.
    ASSERT_EQ(film.show(crowd), 0);
    const OwnImage large(nullptr, kWidth, kHeight);
    const MskdMask whole = kfvideomskd_MyImgToMask(large.get());
    const MskdMask* const larger[] = {&whole};
    p.masks = larger;
    EXPECT_EQ(_DealFace_Thread(&p), 0);
    const double share = overlap(
        kWidth, kHeight, [&](int x, int y) { return whole.data[y * whole.pitch + x] > 128; },
        [&](int x, int y) { return crowd.isSkin(x, y); });
    EXPECT_GT(share, 0.95);
}

TEST(Film, MasksMergeAndFade) {
    uint8_t a[] = {200, 100, 0}, b[] = {100, 200, 9};
    const Plane<uint8_t> before{a, 3, 1, 3}, now{b, 3, 1, 3};
    skin::KSE_MergeMaskMax(before, now);
    EXPECT_TRUE(b[0] == 200 && b[1] == 200 && b[2] == 9);
    // Undoes the merge for this pixel, so that the blend meets a falling value, 200 to 100, beside
    // a rising one, 100 to 200.
    b[0] = 100;
    // Both planes receive the result: (3 * 100 + 200) / 4 = 125 in either direction, and (0 + 9) /
    // 4 = 2.
    skin::KSE_BlendWithPrevMask(before, now);
    EXPECT_TRUE(a[0] == 125 && b[0] == 125 && a[1] == 125 && b[2] == 2);
}

}  // namespace
}  // namespace tov::test
