// Faces and their skin, in rooms full of people of all sizes and of things that look a little like them.
#include <gtest/gtest.h>

#include <random>

#include "face/portrait.h"
#include "pictures/pictures.h"
#include "skin/people.h"
#include "tovalin/faces.h"
#include "tovalin/skin.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_priors.h"

namespace tov {
namespace {

using test::ColorPicture;
using test::Head;
using test::OwnPicture;
using test::Pictures;

constexpr int kWidth = 480, kHeight = 360;

struct Person {
    __tag_rect face;
    int quarters;  ///< by which the person is turned to the left
};

// A room made from a seed alone. Later things cover earlier ones, so the order of the calls and of
// the draws decides the picture; one more draw anywhere changes what follows and with it the
// stored results.
struct Crowd {
    ColorPicture picture{kWidth, kHeight};
    std::vector<Person> people;

    explicit Crowd(unsigned seed) : random_(seed) {
        addThings(from(5, 20));
        const int turns = from(0, 3);
        // About five in six people share one direction, and the others get a direction of their
        // own.
        for (int n = from(1, 6); n > 0; --n) addPerson(from(0, 5) ? turns : from(0, 3));
        // These may cover faces, which stay in the list of people all the same.
        addThings(from(0, 4));
        // The noise is the same for the three channels of a pixel, so it changes brightness and,
        // apart from clamping, no colour.
        for (Bgr& c : picture.pixels) c = lighter(c, from(-3, 3));
    }

  private:
    // Both ends are included: from(5, 20) has 16 results. The high end must not be below the low
    // one.
    int from(int low, int high) {
        return low + static_cast<int>(random_() % static_cast<unsigned>(high - low + 1));
    }
    static Bgr lighter(Bgr c, int by) { return {clampU8(c.b + by), clampU8(c.g + by), clampU8(c.r + by)}; }
    // Things may hang over the edges, so what falls outside is dropped here.
    void put(int x, int y, Bgr c) {
        if (x >= 0 && y >= 0 && x < kWidth && y < kHeight) picture.plane().at(x, y) = c;
    }
    /// Stripes and squares, some of them in the colour of skin.
    void addThings(int count) {
        for (; count > 0; --count) {
            const int left = from(-20, kWidth - 20), top = from(-20, kHeight - 20);
            const int width = from(8, 120), height = from(8, 120), grain = from(2, 24);
            const int light = from(40, 200), warm = from(0, 40), contrast = from(20, 100), kind = from(0, 2);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    // Kind 0 gives lying stripes, kind 2 standing ones, kind 1 squares. With a
                    // grain of 10, the place (25, 13) is in column 2 and row 1; the sum is odd, so
                    // it is darker.
                    const int column = kind == 0 ? 0 : x / grain, row = kind == 2 ? 0 : y / grain;
                    // A light of 40 less a contrast of 100 is negative, hence the clamping below.
                    const int c = light - (column + row) % 2 * contrast;
                    put(left + x, top + y, {clampU8(c - warm), clampU8(c), clampU8(c + warm)});
                }
        }
    }
    void addPerson(int quarters) {
        ColorPicture who = test::portrait().turned(quarters);
        const int size = from(0, 3) ? from(36, 160) : from(160, 440);
        // At most a quarter of the person hangs over an edge. As the face begins at 28 percent and
        // ends at 72, its square stays within the picture.
        const int left = from(-size / 4, kWidth - size * 3 / 4),
                  top = from(-size / 4, kHeight - size * 3 / 4);
        const int mirrored = from(0, 1), light = from(-40, 30);
        // The square lies evenly about the middle, so mirroring doesn't move it.
        const int begin = 28 * size / 100, end = 72 * size / 100;
        people.push_back({{left + begin, top + begin, left + end, top + end}, quarters});
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) {
                const int column = mirrored ? size - 1 - x : x;
                // The portrait is read as 100 by 100 and scaled by taking the nearest lower pixel:
                // at size 440, column 220 reads column 50.
                put(left + x, top + y, lighter(who.plane().at(column * 100 / size, y * 100 / size), light));
            }
    }

    std::mt19937 random_;
};

/// Each face is a square as bright as its direction.
TEST(PeoplePictures, Faces) {
    Pictures made("faces");
    KfdFaceHandle* detector = nullptr;
    // One detector serves all the rooms. The arrays below have six places, the same number as is
    // given here.
    ASSERT_EQ(KFD_InitialFaceEngine(nullptr, &detector, KFD_ALL_DIRECTIONS, 16, 6), TOV_OK);
    for (const unsigned seed : {13, 89, 158, 163, 302, 352, 520}) {
        const test::Encoded image(Crowd(seed).picture, TOV_NV21);
        __tag_rect rects[6];
        int32_t codes[6];
        KfdFaceResult faces{rects, 0, codes};
        EXPECT_EQ(KFD_StillImageFaceDetection(nullptr, detector, &image.image, &faces, nullptr, nullptr),
                  TOV_OK);
        std::vector<uint8_t> map(kWidth * kHeight);
        // Right and bottom belong to the face, hence the + 1 on the pointer. Where faces overlap,
        // the later one shows. Codes 1 to 4 become 60, 120, 180 and 240, which still fit a byte.
        for (int i = 0; i < faces.count; ++i)
            for (int y = rects[i].top; y <= rects[i].bottom; ++y)
                std::fill(&map[static_cast<size_t>(y * kWidth + rects[i].left)],
                          &map[static_cast<size_t>(y * kWidth + rects[i].right)] + 1,
                          static_cast<uint8_t>(60 * codes[i]));
        made.add("room-" + std::to_string(seed), Plane<uint8_t>{map.data(), kWidth, kHeight, kWidth});
    }
    KFD_UninitialFaceEngine(nullptr, detector);
    made.compare();
}

/// What a host knows of a crowd, seen from (x, y) on.
struct KnownFaces {
    std::vector<__tag_rect> rects;
    std::vector<int64_t> angles;
    std::vector<std::vector<__tag_point>> points;
    std::vector<MskdPoints> sets;
    MskdFaceInfo info{};

    // With x = 27 a face that begins at 100 is given as 73. Nothing is clipped, so a face may
    // reach beyond the part that is seen.
    KnownFaces(const Crowd& crowd, int pointCount, int x = 0, int y = 0) {
        for (const Person& p : crowd.people) {
            const __tag_rect r{p.face.left - x, p.face.top - y, p.face.right - x, p.face.bottom - y};
            rects.push_back(r);
            angles.push_back(90 * p.quarters);
            points.push_back(pointsIn(r, Head{p.quarters}, pointCount));
        }
        for (auto& p : points) sets.push_back({p.data(), pointCount});
        // The record points into the vectors, so it is filled last, when they have stopped
        // growing. For a count of 0 the points exist but aren't handed over.
        info = {rects.data(), angles.data(), pointCount ? sets.data() : nullptr,
                static_cast<int64_t>(rects.size())};
    }
    // A copy would still point into the vectors of the first object.
    KnownFaces(const KnownFaces&) = delete;

  private:
    static std::vector<__tag_point> pointsIn(const __tag_rect& r, const Head& head, int count) {
        const __tag_rect from = head.face();
        auto all = test::pointsOf(head);
        // Points move in proportion from the head's own face to this one. Multiplying before
        // dividing keeps the precision: 22 of 44 becomes 44 of 88.
        for (__tag_point& p : all)
            p = {r.left + (p.x - from.left) * (r.right - r.left) / (from.right - from.left),
                 r.top + (p.y - from.top) * (r.bottom - r.top) / (from.bottom - from.top)};
        if (count == 4) return {all[39], all[57], all[75], all[78]};
        std::vector<__tag_point> points(all.begin(), all.end());
        // The vector keeps the length of the full set, which leaves room for the 16; the count in
        // the set tells how many are meant.
        if (count == 16) kfvideomskd_Trans95ptsTo16pts(all.data(), points.data(), 10000, 10000);
        return points;
    }
};

/// The part of a picture from (x, y) on, as cameras give it.
void photograph(ColorPicture picture, int x, int y, int width, int height, OwnPicture& out) {
    // The part isn't copied out: the record starts at (x, y) and keeps the stride of the whole
    // picture. So x + width must not pass 480, nor y + height 360.
    const MskdImg bgr{
        MSKD_BGR, width, height, {reinterpret_cast<uint8_t*>(&picture.plane().at(x, y))}, {3 * kWidth}};
    ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &out, MSKD_NV21, width, height), 0);
    ASSERT_EQ(kfvideomskd_ImgTrans(&bgr, &out), 0);
}

// Ties an engine to a scope. Copying is forbidden because two owners would release the same
// engine.
struct SkinEngine {
    KseEngine* engine = nullptr;
    SkinEngine() { KSE_Create(nullptr, &engine); }
    ~SkinEngine() { KSE_Release(engine); }
    SkinEngine(const SkinEngine&) = delete;
};

TEST(PeoplePictures, Skin) {
    Pictures made("skin");
    for (const unsigned seed : {0, 3}) {
        const Crowd crowd(seed);
        OwnPicture image(nullptr);
        photograph(crowd.picture, 0, 0, kWidth, kHeight, image);
        for (const int points : {0, 4, 16, 95}) {
            const KnownFaces faces(crowd, points);
            // The mask has half the width and half the height, thus a quarter of the pixels.
            std::vector<uint8_t> pixels(kWidth * kHeight / 4);
            MskdMsk mask{pixels.data(), kWidth / 2, kWidth / 2, kHeight / 2};
            // The temporary engine lives until the call is over, so no image can profit from an
            // earlier one.
            EXPECT_EQ(KSE_Image_SkinExtract(SkinEngine().engine, &image, &faces.info, &mask), 0);
            made.add("room-" + std::to_string(seed) + "-points-" + std::to_string(points),
                     skin::bytesOf(mask));
        }
    }
    made.compare();
}

/// The camera moves, and so do all faces.
TEST(PeoplePictures, FilmedSkin) {
    constexpr int kPartWidth = 440, kPartHeight = 330;
    Pictures made("filmed-skin");
    for (const unsigned seed : {2, 9, 27}) {
        const Crowd crowd(seed);
        // One engine sees the five images of a film in order, and the next film gets a new one.
        const SkinEngine film;
        for (int i = 0; i < 5; ++i) {
            // Offsets reach at most 30 and 16, so the part of 440 by 330 fits. Seed 2 moves
            // slowly, 0, 2, 4, 6, 8, while seed 27 jumps from 0 to 27 and back to 23.
            const int x = i * static_cast<int>(seed) % 31, y = i * static_cast<int>(seed) % 17;
            // Odd seeds go without points, so both kinds of input are filmed.
            const KnownFaces faces(crowd, seed % 2 ? 0 : 95, x, y);
            OwnPicture image(nullptr);
            photograph(crowd.picture, x, y, kPartWidth, kPartHeight, image);
            std::vector<uint8_t> pixels(kPartWidth * kPartHeight / 4);
            MskdMsk mask{pixels.data(), kPartWidth / 2, kPartWidth / 2, kPartHeight / 2};
            EXPECT_EQ(KSE_Video_SkinExtract(film.engine, &image, &faces.info, &mask), 0);
            made.add("room-" + std::to_string(seed) + "-image-" + std::to_string(i), skin::bytesOf(mask));
        }
    }
    made.compare();
}

}  // namespace
}  // namespace tov
