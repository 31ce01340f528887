/*
 * Runs the KFD_ face detection calls on pictures that contain a portrait and checks the count,
 * place, size and direction code of the faces returned. A test pastes portrait() into a
 * ColorPicture, encodes that in some format and hands it to a Detector, which owns the engine's
 * handle; the answer goes to a Found, which owns the arrays its result list points to. Faces known
 * from a preview go through KFD_FaceDetectionInLocalRegion instead. Later tests cover refused
 * arguments, odd image sizes and failing allocations.
 */
#include "tovalin/faces.h"

#include <array>
#include <cmath>
#include <random>

#include "face/portrait.h"
#include "support/captured_log.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::ColorPicture;
using test::Encoded;
using test::kFaceCentre;
using test::kFaceWidth;
using test::portrait;

constexpr int kMost = 5;

// Storage for one answer. The list points into this object's own arrays, so a copy's list would
// still point at the original's; copying is deleted for that reason. kMost is also the default
// limit of a Detector, which keeps its answers within the arrays.
struct Found {
    int32_t status = 0;
    std::array<__tag_rect, kMost> rects{};
    std::array<int32_t, kMost> codes{};
    KfdFaceResult list{rects.data(), 0, codes.data()};

    Found() = default;
    Found(const Found&) = delete;

    /// The only face, at a place and in a window for about its width: from ear to ear it fills seven tenths.
    ::testing::AssertionResult isOneAt(double x, double y, double width) const {
        if (status != 0 || list.count != 1)
            return ::testing::AssertionFailure() << list.count << " faces, status " << status;
        const __tag_rect& r = rects[0];
        // The edges are inclusive, hence the + 1 in the width below. For a face 40 wide the ideal
        // window is about 57 wide; windows of 43 to 71 pass, and the centre may be just under 10
        // off.
        const double dx = (r.left + r.right) / 2.0 - x, dy = (r.top + r.bottom) / 2.0 - y;
        const double ratio = 0.7 * (r.right - r.left + 1) / width;
        if (std::hypot(dx, dy) < width / 4 && ratio > 0.75 && ratio < 1.25)
            return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure()
               << r.left << ", " << r.top << " to " << r.right << ", " << r.bottom;
    }
};

// Owns one engine from creation to release. It can't be copied, as both copies would release the
// same handle.
class Detector {
  public:
    explicit Detector(int32_t mode = KFD_ALL_DIRECTIONS, int32_t scale = 16, int32_t most = kMost) {
        EXPECT_EQ(KFD_InitialFaceEngine(nullptr, &handle_, mode, scale, most), TOV_OK);
    }
    ~Detector() { KFD_UninitialFaceEngine(nullptr, handle_); }
    Detector(const Detector&) = delete;
    Detector& operator=(const Detector&) = delete;
    // Lets a Detector be passed directly as the handle argument of the KFD_ calls.
    operator KfdFaceHandle*() const { return handle_; }

    void find(const __tag_PXFR_OFFSCREEN& image, Found& found) const {
        // The status is kept, not asserted, so that a test can judge it.
        found.status = KFD_StillImageFaceDetection(nullptr, handle_, &image, &found.list, nullptr, nullptr);
    }

  private:
    KfdFaceHandle* handle_ = nullptr;
};

constexpr uint32_t kFormats[] = {TOV_BGR888, TOV_YUYV, TOV_I420,    TOV_I422H,
                                 TOV_NV12,   TOV_NV21, TOV_LPI422H, TOV_GRAY8};

TEST(Faces, AreFoundInEveryFormatAndDirection) {
    const Detector detector;
    // The codes don't simply count up: two quarter turns, upside down, are code 4, and three are
    // code 3.
    constexpr int kLeft = 180, kTop = 80, kTurns[] = {1, 2, 4, 3};  // code after so many quarter turns
    for (const uint32_t format : kFormats) {
        for (int quarters = 0; quarters < 4; ++quarters) {
            ColorPicture room(400, 240);
            // The same centre is expected after each turn, so the face has to sit in the middle of
            // a square portrait.
            room.paste(portrait().turned(quarters), kLeft, kTop);
            Found found;
            detector.find(Encoded(room, format).image, found);
            EXPECT_TRUE(found.isOneAt(kLeft + kFaceCentre, kTop + kFaceCentre, kFaceWidth))
                << std::hex << format << ", " << quarters;
            EXPECT_EQ(found.codes[0], kTurns[quarters]) << std::hex << format;
        }
    }
}

/// Blue skin: also how chroma in the wrong order would show.
TEST(Faces, HaveTheColourOfSkin) {
    const Detector detector;
    ColorPicture blue = portrait();
    for (Bgr& c : blue.pixels) std::swap(c.b, c.r);
    ColorPicture room(400, 240);
    room.paste(blue, 180, 80);
    for (const uint32_t format : kFormats) {
        Found found;
        detector.find(Encoded(room, format).image, found);
        // A grey image has no colour that could rule the face out, so one is expected there and
        // none in the other formats.
        EXPECT_EQ(found.list.count, format == TOV_GRAY8) << std::hex << format;
    }
}

TEST(Faces, OfAnEarlierImageAreForgotten) {
    const Detector detector;
    ColorPicture room(400, 240);
    room.paste(portrait(), 180, 80);
    // Separate results, so a face in the second could come just from something the detector kept.
    Found found, none;
    detector.find(Encoded(room, TOV_NV21).image, found);
    EXPECT_EQ(found.list.count, 1);
    detector.find(Encoded(ColorPicture(400, 240), TOV_NV21).image, none);
    EXPECT_EQ(none.list.count, 0);
}

/// Large frames are reduced, and faces come back in their pixels.
TEST(Faces, AreFoundInLargeFrames) {
    ColorPicture room(1600, 1200);
    room.paste(ColorPicture(portrait()).enlarged(5), 900, 500);
    Found found;
    // The temporary detector is released at the end of this statement; the answer lies in found
    // and outlasts it.
    Detector().find(Encoded(room, TOV_NV21).image, found);
    EXPECT_TRUE(found.isOneAt(900 + 5 * kFaceCentre, 500 + 5 * kFaceCentre, 5 * kFaceWidth));
}

/// Somebody stands further away.
TEST(Faces, MayHaveDifferentSizes) {
    ColorPicture room(500, 300);
    room.paste(ColorPicture(portrait()).enlarged(2), 30, 60);
    room.paste(portrait(), 330, 90);
    Found found;
    Detector().find(Encoded(room, TOV_NV21).image, found);
    ASSERT_EQ(found.list.count, 2);
    const auto widthOf = [&](size_t i) { return found.rects[i].right - found.rects[i].left; };
    // This also fixes the order: the larger face comes first.
    EXPECT_NEAR(widthOf(0), 2 * widthOf(1), 20);
}

/// Whoever has a face of less than 0.4 times the largest one's size isn't looked for. Faces of earlier images
/// don't count.
TEST(Faces, OfMuchSmallerPeopleAreLeftOut) {
    const Detector detector(KFD_UP, 32);
    ColorPicture close(640, 620), alone(640, 400);
    close.paste(ColorPicture(portrait()).enlarged(6), 20, 10);
    alone.paste(portrait(), 480, 150);
    // The small face is a third of the size of the one pasted in next, which is below the 0.4
    // limit.
    ColorPicture room = alone;
    room.paste(ColorPicture(portrait()).enlarged(3), 60, 50);
    Found largest, small, both;
    detector.find(Encoded(close, TOV_NV21).image, largest);
    EXPECT_TRUE(largest.isOneAt(20 + 6 * kFaceCentre, 10 + 6 * kFaceCentre, 6 * kFaceWidth));
    // The face in the image before was six times as large, so a limit carried over from it would
    // hide this one.
    detector.find(Encoded(alone, TOV_NV21).image, small);
    EXPECT_TRUE(small.isOneAt(480 + kFaceCentre, 150 + kFaceCentre, kFaceWidth));
    detector.find(Encoded(room, TOV_NV21).image, both);
    EXPECT_TRUE(both.isOneAt(60 + 3 * kFaceCentre, 50 + 3 * kFaceCentre, 3 * kFaceWidth));
}

/// With room for one face, the priority chooses between two of one size.
TEST(Faces, TheOneInTheMiddleCanComeFirst) {
    constexpr int kLeft = 20, kMiddle = 270, kTop = 100;
    // The first detector may report both faces and shows that both can be found; the second has
    // room for one and must choose.
    const Detector both(KFD_UP), one(KFD_UP, 16, 1);
    ASSERT_EQ(KFD_SetFaceOutPriority(one, KFD_CENTRE_FIRST), TOV_OK);
    for (const bool mirrored : {false, true}) {
        // The enlarged portrait is 200 wide in a room of 740, so mirroring leaves the middle one
        // at 270 and moves the other from 20 to 520. A choice that merely favoured the left or the
        // right would fail in one of the two rounds.
        const auto place = [&](int left) { return mirrored ? 740 - 200 - left : left; };
        ColorPicture room(740, 400);
        for (const int left : {kLeft, kMiddle})
            room.paste(ColorPicture(portrait()).enlarged(2), place(left), kTop);
        const Encoded image(room, TOV_NV21);
        Found two, middle;
        both.find(image.image, two);
        EXPECT_EQ(two.list.count, 2);
        one.find(image.image, middle);
        EXPECT_TRUE(middle.isOneAt(place(kMiddle) + 2 * kFaceCentre, kTop + 2 * kFaceCentre, 2 * kFaceWidth));
    }
    EXPECT_EQ(KFD_SetFaceOutPriority(one, 7), TOV_OK);
}

TEST(Faces, AreReportedWhileTheSearchGoesOn) {
    ColorPicture room(800, 480);
    room.paste(ColorPicture(portrait()).enlarged(2), 300, 100);
    const Encoded image(room, TOV_NV21);
    const Detector detector;
    // Starts at zero, so the checks at the end fail if the callback isn't called.
    __tag_rect seen{};
    Found found;
    // Having no captures, the lambda converts to a plain function pointer, and its target arrives
    // through user. The rectangle is copied during the call, and a later report overwrites an
    // earlier one.
    const auto keep = [](const KfdFaceResult* faces, void* user) {
        *static_cast<__tag_rect*>(user) = faces->rects[0];
        return 0;
    };
    ASSERT_EQ(KFD_StillImageFaceDetection(nullptr, detector, &image.image, &found.list, keep, &seen), TOV_OK);
    EXPECT_NEAR((seen.left + seen.right) / 2, 300 + 2 * kFaceCentre, 25);
    EXPECT_NEAR((seen.top + seen.bottom) / 2, 100 + 2 * kFaceCentre, 25);
}

/// A preview of half the size knows the face, upright or lying on its side.
TEST(Faces, KnownFacesAreLookedAtAgain) {
    constexpr int kLeft = 180, kTop = 80;
    ColorPicture room(400, 240);
    room.paste(portrait(), kLeft, kTop);
    const Detector detector;
    Found before;
    // An empty picture of another size goes first, so the searches below also show that its
    // reduction doesn't linger in the detector.
    detector.find(Encoded(ColorPicture(1600, 1200), TOV_NV21).image, before);  // reduced by much
    // Rectangles are in preview pixels: {100, 50, 132, 82} of 200 x 120 is {200, 100, 264, 164} in
    // the 400 x 240 room. Mirrored, its columns become 199 - 132 = 67 and 199 - 100 = 99. The code
    // is the direction known so far, and the last number is how many faces must be found.
    struct {
        int quarters, refWidth, refHeight;
        __tag_rect known;
        int32_t code;
        int faces;
    } const cases[] = {
        {0, 200, 120, {100, 50, 132, 82}, 1, 1},  // the face
        {0, 200, 120, {67, 50, 99, 82}, 1, 1},    // as a mirrored preview shows it
        {0, 200, 120, {20, 10, 44, 34}, 1, 0},    // wall
        {0, 200, 120, {100, 50, 132, 82}, 4, 0},  // upside down
        {0, 200, 120, {-9, 54, 15, 78}, 1, 0},    // partly outside
        {1, 200, 120, {100, 50, 132, 82}, 1, 1},  // the image was turned since
        {0, 200, 120, {104, 54, 104, 54}, 1, 0},  // nothing
    };
    for (const auto& c : cases) {
        const Encoded image(room.turned(c.quarters), TOV_NV21);
        // The result structure points to data that can be changed, so the constant case is copied
        // first.
        __tag_rect rect = c.known;
        int32_t code = c.code;
        const KfdFaceResult known{&rect, 1, &code};
        Found found;
        ASSERT_EQ(KFD_FaceDetectionInLocalRegion(nullptr, detector, &image.image, &found.list, &known,
                                                 c.refWidth, c.refHeight),
                  TOV_OK);
        // The pointer difference is the index of the case that failed.
        EXPECT_EQ(found.list.count, c.faces) << &c - cases;
        // The expected place is that of the unturned room, so the turned image is checked by its
        // count alone.
        if (c.faces > 0 && c.quarters == 0) {
            EXPECT_TRUE(found.isOneAt(kLeft + kFaceCentre, kTop + kFaceCentre, kFaceWidth));
            EXPECT_NEAR(found.rects[0].right - found.rects[0].left, 60, 8);  // about as wide as given
        }
    }
    const Encoded image(room, TOV_NV21);
    Found found;
    const KfdFaceResult none{};
    const auto look = [&](const KfdFaceResult* known, int side) {
        return KFD_FaceDetectionInLocalRegion(nullptr, detector, &image.image, &found.list, known, side,
                                              side);
    };
    // Knowing no faces is no error, whether it is said with a null pointer or with an empty list.
    EXPECT_EQ(look(nullptr, 9), TOV_OK);
    EXPECT_EQ(look(&none, 9), TOV_OK);
}

/// One in the middle stays where it is when the preview is mirrored, and is still one face.
TEST(Faces, KnownFacesInTheMiddleAreOneEach) {
    ColorPicture room(400, 240);
    room.paste(portrait(), 200 - kFaceCentre, 80);
    const Encoded image(room, TOV_NV21);
    // Mirrored within 200 columns this rectangle is itself, as 199 - 115 = 84 and 199 - 84 = 115.
    // Both places to look are therefore the same, and the face must not be reported twice.
    __tag_rect rect{84, 50, 115, 82};
    int32_t code = 1;
    const KfdFaceResult known{&rect, 1, &code};
    Found found;
    ASSERT_EQ(
        KFD_FaceDetectionInLocalRegion(nullptr, Detector(), &image.image, &found.list, &known, 200, 120),
        TOV_OK);
    EXPECT_TRUE(found.isOneAt(200, 80 + kFaceCentre, kFaceWidth));
}

/// What goes wrong comes from a host's arguments, and the system's log says which.
TEST(Faces, RefusalsAreExplained) {
    const Detector detector;
    const Encoded picture(ColorPicture(64, 64), TOV_NV21);
    // The arguments of a good call, gathered so that a case can spoil one of them. side serves as
    // both width and height of the preview.
    struct Call {
        KfdFaceHandle* detector;
        __tag_PXFR_OFFSCREEN image;
        KfdFaceResult known;
        KfdFaceResult* result;
        int side = 64;
    };
    // Cases marked kBoth are tried through both detection calls, the others just through the one
    // that takes known faces.
    constexpr bool kBoth = true, kKnown = false;  // ways in
    const struct {
        bool both;
        void (*change)(Call&);
        const char* word;  ///< of the reason
    } cases[] = {
        {kBoth, [](Call& c) { c.image.format = TOV_RGBA8888; }, "format"},
        {kBoth, [](Call& c) { c.image.planes[1] = nullptr; }, "plane"},
        {kBoth, [](Call& c) { c.image.pitches[0] = 63; }, "pitch"},
        {kBoth, [](Call& c) { c.image.width = 0; }, "no pixels"},
        {kBoth, [](Call& c) { c.detector = nullptr; }, "detector"},
        {kBoth, [](Call& c) { c.result = nullptr; }, "result"},
        {kBoth, [](Call& c) { c.result->rects = nullptr; }, "result"},
        {kBoth, [](Call& c) { c.result->codes = nullptr; }, "result"},
        {kKnown, [](Call& c) { c.known.codes = nullptr; }, "directions"},
        {kKnown, [](Call& c) { c.side = 0; }, "no size"},
    };
    CapturedLog log;
    // Takes what the call just made has logged. The call must have been refused, and its line must
    // carry the status and the word that names the reason.
    const auto explained = [&](int32_t status, const char* word) {
        const std::string line = log.take();
        return status == TOV_INVALID && line.starts_with("Faces: status 2, ") && line.find(word) != line.npos;
    };
    for (const auto& c : cases) {
        Found found;
        // Made anew for each case together with found, because a change may clear pointers inside
        // found.list. known has its own copies of those pointers and stays whole when that
        // happens.
        Call call{detector, picture.image, {found.rects.data(), 1, found.codes.data()}, &found.list};
        c.change(call);
        EXPECT_TRUE(explained(KFD_FaceDetectionInLocalRegion(nullptr, call.detector, &call.image, call.result,
                                                             &call.known, call.side, call.side),
                              c.word))
            << c.word;
        // The second call reuses the same spoiled arguments.
        if (!c.both) continue;
        EXPECT_TRUE(explained(
            KFD_StillImageFaceDetection(nullptr, call.detector, &call.image, call.result, nullptr, nullptr),
            c.word))
            << c.word;
    }
    KfdFaceHandle* handle = nullptr;
    // Room for no faces and a scale of 1001 are refused at creation already, and the handle must
    // stay null.
    EXPECT_TRUE(explained(KFD_InitialFaceEngine(nullptr, &handle, 2, 16, 0), "faces"));
    EXPECT_TRUE(explained(KFD_InitialFaceEngine(nullptr, &handle, 2, 1001, 1), "scale"));
    EXPECT_EQ(handle, nullptr);
    EXPECT_TRUE(explained(KFD_SetFaceOutPriority(nullptr, 0), "detector"));
}

TEST(Faces, ThinImagesAreLeftAlone) {
    const Detector detector;
    Found found;
    // A marker: for an image of 100 x 800 the call succeeds without writing a result, so the
    // caller's count survives.
    found.list.count = 3;
    detector.find(Encoded(ColorPicture(100, 800), TOV_GRAY8).image, found);
    EXPECT_EQ(found.status, TOV_OK);
    EXPECT_EQ(found.list.count, 3);
}

/// Noise keeps many windows alive; sizes at which images are padded, reduced or hardly there.
TEST(Faces, AnyImageGetsAnAnswer) {
    // A fixed seed gives the same noise in each run, so a failure can be repeated.
    std::mt19937 random(7);
    constexpr struct {
        int width, height;
    } kSizes[] = {{1, 1},   {2, 2},    {3, 21},   {20, 20},   {24, 24},
                  {41, 25}, {160, 23}, {322, 46}, {700, 100}, {99, 690}};
    for (const int32_t scale : {1, 2, 9, 32}) {
        const Detector detector(KFD_ALL_DIRECTIONS, scale);
        for (const auto& size : kSizes) {
            ColorPicture noise(size.width, size.height);
            // The generator yields 32 bits, and the shift keeps the top eight, 0 to 255. Equal
            // channels make the noise grey.
            for (Bgr& c : noise.pixels) c.b = c.g = c.r = static_cast<uint8_t>(random() >> 24);
            const Encoded image(noise, TOV_BGR888);
            __tag_PXFR_OFFSCREEN tight = image.image;
            // A pitch of 0 is accepted too and must lead to the same faces as the stated one.
            tight.pitches[0] = 0;
            Found found, again;
            detector.find(image.image, found);
            detector.find(tight, again);
            EXPECT_EQ(found.status, TOV_OK) << size.width << " x " << size.height;
            // Asserted, since the loop below reads both lists by the same index.
            ASSERT_EQ(again.list.count, found.list.count);
            for (int i = 0; i < found.list.count; ++i) {
                const __tag_rect& r = found.rects[static_cast<size_t>(i)];
                // Right and bottom are inclusive, so they have to stay below the image's size.
                EXPECT_TRUE(r.left >= 0 && r.top >= 0 && r.right < size.width && r.bottom < size.height);
                EXPECT_EQ(r.left, again.rects[static_cast<size_t>(i)].left);
            }
        }
    }
}

TEST(Faces, SaysWhenMemoryIsShort) {
    ColorPicture room(400, 240);
    room.paste(portrait(), 180, 80);
    const Encoded image(room, TOV_NV21);
    // Lets the first allocation fail, then the second, and so on, until a whole run gets through
    // without reaching the nth. That run is the loop's way out.
    for (int n = 1;; ++n) {
        const test::FailAnyAllocation fail(n);
        KfdFaceHandle* handle = nullptr;
        // Called directly, because a Detector expects its creation to succeed.
        const int32_t made = KFD_InitialFaceEngine(nullptr, &handle, KFD_ALL_DIRECTIONS, 16, kMost);
        if (made != TOV_OK) {
            EXPECT_TRUE(made == TOV_NO_MEMORY || made == KFD_BAD_MODEL) << n;
            EXPECT_EQ(handle, nullptr);
            // No engine was made, so there is nothing to release.
            continue;
        }
        const auto find = [&](Found& f) {
            f.status = KFD_StillImageFaceDetection(nullptr, handle, &image.image, &f.list, nullptr, nullptr);
        };
        Found found, next;
        find(found);
        // Read before the second search and the release, so it covers creation and the first
        // search alone.
        const bool happened = fail.happened();
        // The same engine must recover: once a search has failed, the next one finds the face.
        if (happened) find(next);
        KFD_UninitialFaceEngine(nullptr, handle);
        if (!happened) {
            EXPECT_EQ(found.list.count, 1);
            break;
        }
        EXPECT_EQ(next.list.count, 1) << n;
        // Creation went well, so the failure is expected to belong to the first search, which must
        // report it.
        EXPECT_EQ(found.status, TOV_NO_MEMORY) << n;
    }
}

}  // namespace
}  // namespace tov
