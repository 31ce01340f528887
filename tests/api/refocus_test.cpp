// The whole road through the functions that applications call.
#include "tovalin/refocus.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <thread>

#include "api/handle.h"
#include "api/session.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::Image;
using test::Session;

// Many tests focus on (560, 720), which is 35 % of the width and 60 % of the height. That point
// lies on the near subject, and the tests of the depth map look there by the same fractions.
constexpr int kWidth = 1600, kHeight = 1200;

// Built on first use and then shared by the tests, as is the shot below. The language makes the
// initialization of such statics safe between threads, which the test with two handles on two
// threads relies on.
const scene::Rig& rig() {
    static const scene::Rig once = test::rigOf(kWidth, kHeight);
    return once;
}

const scene::Shot& shot() {
    static const scene::Shot once = test::photographOf(rig());
    return once;
}

// One byte per pixel, stored row after row without padding. Nearer things have smaller levels, and
// at doesn't check its arguments.
struct DepthMap {
    int width = 0, height = 0;
    std::vector<uint8_t> levels;
    int at(int x, int y) const { return levels[y * width + x]; }
};

// Turns stored depth into a plain map in two steps: decoding yields a blob, and the blob yields an
// image whose rows are copied out. Failures are recorded with EXPECT, because ASSERT can't be used
// in a function that returns a value.
DepthMap unpack(const std::vector<uint8_t>& data) {
    uint8_t* blob;
    int32_t size;
    int64_t owned;
    Image image{};
    DepthMap map;
    EXPECT_EQ(TOV_ZVKP_DecodeDepthmap(data.data(), static_cast<int32_t>(data.size()), &blob, &size, &owned),
              0);
    EXPECT_GT(TOV_ZVKP_GetDepthmapPXFR(blob, size, &image), 0);
    map.width = image.width;
    map.height = image.height;
    for (int y = 0; y < image.height; ++y) {
        // The pitch may be larger than the width, so each row is copied by itself and its padding
        // is left behind.
        const uint8_t* const row = image.planes[0] + y * image.pitches[0];
        map.levels.insert(map.levels.end(), row, row + image.width);
    }
    // The blob is the caller's to free only if owned isn't 0. It is freed after the copy, since
    // the image may point into it.
    if (owned) std::free(blob);
    return map;
}

/// The frame pixel under the middle of a map pixel.
size_t framePixel(const DepthMap& map, int x, int y) {
    // One scale serves both axes, so the map needs the proportions of the 1600 x 1200 frame. With
    // a map 800 wide the scale is 2, and map pixel (10, 3) gives column 21 and row 7, thus index 7
    // * 1600 + 21 = 11221.
    const double scale = static_cast<double>(kWidth) / map.width;
    return static_cast<size_t>((y + 0.5) * scale) * kWidth + static_cast<size_t>((x + 0.5) * scale);
}

TEST(RefocusApi, DepthAgreesWithTheTruth) {
    const Session handle(rig());
    std::vector<uint8_t> data;
    ASSERT_EQ(handle.measure(shot(), data), 0);
    const DepthMap map = unpack(data);

    // Levels are linear in 1 / depth: fit the line through near and far, then ask everybody.
    const auto inverse = [&](int x, int y) { return 1000.0 / shot().depth[framePixel(map, x, y)]; };
    // Sums for a least-squares line through the pairs of inverse depth and level. Pixels that
    // aren't marked visible are left out, both here and when the results are counted.
    double n = 0, sx = 0, sy = 0, sxx = 0, sxy = 0;
    const auto forVisible = [&](auto&& body) {
        for (int y = 0; y < map.height; ++y)
            for (int x = 0; x < map.width; ++x)
                if (shot().visible[framePixel(map, x, y)]) body(inverse(x, y), map.at(x, y));
    };
    forVisible([&](double i, int level) { n += 1, sx += i, sy += level, sxx += i * i, sxy += i * level; });
    // The usual formula for a line of best fit. For the points (1, 10) and (2, 8) the sums are n =
    // 2, sx = 3, sy = 18, sxx = 5 and sxy = 26, so slope = (52 - 54) / (10 - 9) = -2 and base =
    // (18 + 6) / 2 = 12.
    const double slope = (n * sxy - sx * sy) / (n * sxx - sx * sx), base = (sy - slope * sx) / n;
    EXPECT_LT(slope, 0) << "nearer must be smaller";
    // Disparity is focal length times baseline divided by depth. The focal length is first scaled
    // to map pixels; 20 is the baseline, and the division by 1000 makes up for the 1000 in
    // inverse. Dividing the slope by this product gives the levels that one pixel of disparity is
    // worth.
    const double focalTimesBaseline = rig().main.focal * map.width / kWidth * 20 / 1000;
    const double levelsPerPixel = -slope / focalTimesBaseline;
    double right = 0;
    // A pixel is right if its level lies within one and a half pixels of disparity of the line,
    // however many levels that is.
    forVisible(
        [&](double i, int level) { right += std::fabs(base + slope * i - level) <= 1.5 * levelsPerPixel; });
    EXPECT_GT(right / n, 0.95);
}

TEST(RefocusApi, TheSubjectHasItsOutline) {
    const Session handle(rig());
    std::vector<uint8_t> data;
    ASSERT_EQ(handle.measure(shot(), data), 0);
    const DepthMap map = unpack(data);
    // The near subject is the only thing closer than 1.3 m above the floor.
    const auto isSubject = [&](int x, int y) { return shot().depth[framePixel(map, x, y)] < 1300; };
    // The level at a point well inside the subject is the reference for finding its edge in the
    // map.
    const int onSubject = map.at(map.width * 35 / 100, map.height * 6 / 10);
    int rows = 0, right = 0;
    for (int y = map.height * 4 / 10; y < map.height * 6 / 10; ++y) {
        // Starts 20 pixels right of a quarter of the width, where the truth must show the subject,
        // and walks left to its true edge.
        int left = map.width / 4;
        ASSERT_TRUE(isSubject(left + 20, y));
        left += 20;
        while (isSubject(left - 1, y)) --left;
        // Looks for the first pixel in the map that is about as near as the subject, from 12
        // pixels left of the true edge to 12 right of it. If none is found, the search ends at
        // left + 12, which is more than 3 away and counts as wrong.
        int found = left - 12;
        while (found < left + 12 && map.at(found, y) > onSubject + 12) ++found;
        ++rows;
        right += std::abs(found - left) <= 3;
    }
    EXPECT_GE(right, 0.9 * rows);
}

TEST(RefocusApi, TheImageDegreeDoesNotChangeTheDepth) {
    const Session handle(rig());
    std::vector<uint8_t> data;
    ASSERT_EQ(handle.measure(shot(), data), 0);
    const DepthMap upright = unpack(data);
    // Only the stated degree changes while the frames stay the same, so the map must keep its size
    // and, but for small differences, its levels.
    for (const int degree : {90, 180, 270}) {
        SCOPED_TRACE(degree);
        ASSERT_EQ(handle.measure(shot(), data, degree), 0);
        const DepthMap turned = unpack(data);
        ASSERT_EQ(turned.width, upright.width);
        ASSERT_EQ(turned.height, upright.height);
        int same = 0;
        for (size_t i = 0; i < upright.levels.size(); ++i)
            same += std::abs(turned.levels[i] - upright.levels[i]) <= 3;
        EXPECT_GT(same, 0.98 * static_cast<double>(upright.levels.size()));
    }
}

TEST(RefocusApi, LensesMayLieAtAnyAngle) {
    scene::Rig tilted = rig();
    // The shift is about 20 long, as sqrt(17.3² + 10²) = 19.98, and lies 30 degrees off the
    // horizontal. A degree of 330, which is 360 - 30, makes up for it, while 60 must be refused.
    tilted.translation = {-17.3, -10, 0};
    const Session handle(tilted);
    std::vector<uint8_t> data;
    const scene::Shot pair = test::photographOf(tilted);
    EXPECT_EQ(handle.measure(pair, data, 60), TOV_FAILED) << "no calibration for this angle";
    ASSERT_EQ(handle.measure(pair, data, 330), 0);
    const DepthMap map = unpack(data);
    const int subject = map.at(map.width * 35 / 100, map.height * 6 / 10);
    // Counts the pixels where map and truth agree on near or not near. A map that called
    // everything near would therefore fail as well.
    int right = 0;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x)
            right += (map.at(x, y) <= subject + 3) == (pair.depth[framePixel(map, x, y)] < 1300);
    EXPECT_GT(right, 0.95 * map.width * map.height);
}

// Holds its own copy of the main photograph, so a test can write to it, or use it as the source
// too, without changing the shared shot.
struct Picture : test::Picture {
    Picture() : test::Picture(shot().main) {}
};

// Renders the shared main photograph with the given depth and focus point. Source and third
// request value are fixed, so pictures from different calls differ only by handle, depth,
// destination and point.
int32_t process(const Session& handle, const std::vector<uint8_t>& depth, const Image& out, int x, int y) {
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {x, y, 80};
    return TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(depth.size()), &shot().main.image,
                            &request, &out);
}

TEST(RefocusApi, AUsedHandleEqualsANewOne) {
    std::vector<uint8_t> first, second;
    Picture fromUsed, fromNew;
    {
        const Session handle(rig());
        // The first round focuses elsewhere to leave something behind in the handle. After the
        // reset, the second round must match a handle that has never been used, byte for byte.
        ASSERT_EQ(handle.measure(shot(), first), 0);
        ASSERT_EQ(process(handle, first, fromUsed.image, 100, 100), 0);
        ASSERT_EQ(TOV_ZVKP_Reset(handle), 0);
        ASSERT_EQ(handle.measure(shot(), first), 0);
        ASSERT_EQ(process(handle, first, fromUsed.image, 560, 720), 0);
    }
    const Session handle(rig());
    ASSERT_EQ(handle.measure(shot(), second), 0);
    ASSERT_EQ(process(handle, second, fromNew.image, 560, 720), 0);
    EXPECT_EQ(first, second);
    EXPECT_EQ(fromUsed.pixels, fromNew.pixels);
    // Two untouched copies of the photograph would be equal too, so the result must also differ
    // from the source.
    EXPECT_NE(fromNew.pixels, shot().main.pixels);
}

TEST(RefocusApi, ScalesAndCropsIntoOtherSizes) {
    const Session handle(rig());
    std::vector<uint8_t> depth;
    ASSERT_EQ(handle.measure(shot(), depth), 0);
    // The format has a full plane of brightness and one of interleaved colour with half the rows:
    // 800 * 600 + 800 * 300 = 720000 bytes. Both planes have a pitch of 800, as 400 colour pairs
    // take two bytes each.
    std::vector<uint8_t> pixels(800 * 600 * 3 / 2);
    Image half{};
    half.format = TOV_NV21;
    half.width = half.pitches[0] = half.pitches[1] = 800;
    half.height = 600;
    half.planes[0] = pixels.data();
    half.planes[1] = pixels.data() + 800 * 600;
    ASSERT_EQ(process(handle, depth, half, 560, 720), 0);
    // Pixel (280, 360) of the half-sized picture shows the same spot as (560, 720) in the frame.
    // That is the focus point, so its brightness should stay close to the source.
    EXPECT_NEAR(pixels[360 * 800 + 280], shot().main.image.planes[0][720 * kWidth + 560], 60);

    // Right and bottom belong to the crop: 400 to 1199 is 800 columns and 300 to 899 is 600 rows,
    // exactly the size of half, so nothing is scaled. The other rectangle ends at column 1600, one
    // past the last.
    const __tag_rect crop = {400, 300, 1199, 899}, outside = {0, 0, kWidth, 10};
    // Setting a rectangle that doesn't fit succeeds; the refusal comes with the picture that would
    // use it.
    ASSERT_EQ(TOV_ZVKP_SetCropRect(handle, &outside), 0);
    EXPECT_EQ(process(handle, depth, half, 560, 720), TOV_INVALID);
    Picture whole;
    ASSERT_EQ(TOV_ZVKP_SetCropRect(handle, &crop), 0);
    EXPECT_EQ(process(handle, depth, half, 560, 720), 0);
    EXPECT_EQ(process(handle, depth, whole.image, 560, 720), 0) << "a crop serves one picture";
    for (int p = 0; p < 2; ++p)
        for (int y = 0; y < half.height >> p; ++y) {
            // The colour plane has half the rows, so top is halved for it. Left stays as it is,
            // because two bytes of colour stand for two pixels; it has to be even for that.
            const uint8_t* const cropped = half.planes[p] + y * half.pitches[p];
            ASSERT_TRUE(std::equal(
                cropped, cropped + half.width,
                whole.image.planes[p] + ((crop.top >> p) + y) * whole.image.pitches[p] + crop.left))
                << p << ", " << y;
        }
}

// Else a later picture, which nobody asked to crop, would be cropped.
TEST(RefocusApi, ARefusedDepthUsesUpTheCrop) {
    const Session handle(rig());
    std::vector<uint8_t> depth;
    ASSERT_EQ(handle.measure(shot(), depth), 0);
    Picture whole, next;
    ASSERT_EQ(process(handle, depth, whole.image, 560, 720), 0);

    const __tag_rect crop = {400, 300, 1199, 899};
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {560, 720, 80};
    const Image& source = shot().main.image;
    // Only the stated size shrinks, the buffer stays whole. A negative size and a cut one are
    // refused with different statuses, and both must use up the crop.
    const auto cut = static_cast<int32_t>(depth.size() - 5000);
    for (const auto& [size, status] : {std::pair(-1, TOV_FAILED), std::pair(cut, TOV_BAD_DISPARITY)}) {
        ASSERT_EQ(TOV_ZVKP_SetCropRect(handle, &crop), 0);
        EXPECT_EQ(TOV_ZVKP_Process(handle, depth.data(), size, &source, &request, &next.image), status);
        // No crop is set before this call, so the picture must equal whole. If the refused call
        // had left the crop in place, a scaled cut-out would appear here.
        EXPECT_EQ(process(handle, depth, next.image, 560, 720), 0);
        EXPECT_TRUE(next.pixels == whole.pixels) << size;
    }
}

TEST(RefocusApi, HandlesOnTwoThreadsDoNotMeet) {
    std::vector<uint8_t> depth[2];
    std::thread threads[2];
    for (int i = 0; i < 2; ++i)
        threads[i] = std::thread([&, i] {
            const Session handle(rig());
            EXPECT_EQ(handle.measure(shot(), depth[i]), 0);
        });
    for (std::thread& t : threads) t.join();
    EXPECT_EQ(depth[0], depth[1]);
}

TEST(RefocusApi, RefusesWhatItCannotUse) {
    const Session handle(rig());
    std::vector<uint8_t> depth;
    const _tag_TOV_ZVKP_METADATA metadata = {};
    const Image& main = shot().main.image;
    Image other = shot().aux.image;
    // Only the stated format differs from that of the main frame; the pixels are unchanged.
    other.format = TOV_NV12;
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(handle, &main, &other, &metadata), TOV_INVALID);
    ASSERT_EQ(handle.measure(shot(), depth), 0);

    // A call without a picture leaves the last one's depth alone.
    std::vector<uint8_t> still;
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(handle, &main, nullptr, &metadata), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(handle, nullptr, &main, &metadata), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(handle, &main, &main, nullptr), TOV_INVALID);
    // Fetches without measuring again, which shows that the three calls with a null argument
    // didn't touch the stored result. Requests that got as far as having both pictures behave
    // differently, as a later test shows.
    ASSERT_EQ(handle.fetch(still), 0);
    EXPECT_TRUE(still == depth);

    Picture out;
    // The vector itself is 5000 bytes shorter, so reading to the original end would leave the
    // buffer.
    std::vector<uint8_t> cut(depth.begin(), depth.end() - 5000);
    EXPECT_EQ(process(handle, cut, out.image, 5, 5), TOV_BAD_DISPARITY);
    std::vector<uint8_t> damaged = depth;
    damaged[16] ^= 0x40;  // the size of what is inside
    EXPECT_EQ(process(handle, damaged, out.image, 5, 5), TOV_BAD_DISPARITY);
    // The refused depths must leave the handle usable for the good one.
    EXPECT_EQ(process(handle, depth, out.image, 5, 5), 0);

    // A handle for stored depth measures nothing, and keeps what it has.
    const Session viewer(rig(), 2);
    ASSERT_EQ(process(viewer, depth, out.image, 5, 5), 0);
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(viewer, &main, &shot().aux.image, &metadata), TOV_INVALID);
    // Kept from before the second rendering into the same picture, to prove that the refused
    // measurement changed nothing in the handle.
    const std::vector<uint8_t> blurred = out.pixels;
    EXPECT_EQ(process(viewer, depth, out.image, 5, 5), 0);
    EXPECT_TRUE(out.pixels == blurred);

    // This handle gets neither calibration nor camera sizes, which is a failure and not an invalid
    // argument. No Session owns it, so it is released by hand.
    _tag_TOV_ZVKP_Handle* bare;
    ASSERT_EQ(TOV_ZVKP_Init(&bare, 1), 0);
    EXPECT_EQ(TOV_ZVKP_CalcDisparityData(bare, &main, &shot().aux.image, &metadata), TOV_FAILED);
    TOV_ZVKP_Uninit(&bare);
}

/// Whatever the reason, the last scene's depth must be gone, and the next picture comes back as it is.
TEST(RefocusApi, AFailedRequestForgetsTheLastDepth) {
    const scene::Rig camera = test::rigOf(800, 600);
    const scene::Shot shot = test::photographOf(camera);
    const Image &main = shot.main.image, &aux = shot.aux.image;
    test::Picture blank(shot.main);
    std::fill(blank.pixels.begin(), blank.pixels.end(), uint8_t{128});
    Image otherFormat = aux, empty = aux;
    otherFormat.format = TOV_NV12;
    empty.width = 0;
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM none{}, sizes{800, 600, 800, 600};

    const Session handle(camera);
    std::vector<uint8_t> depth;
    // The entries hold references to images and sizes declared above, which therefore have to
    // outlive the loop.
    const struct {
        const char* name;
        int32_t expected;
        const Image &main, &aux;
        int32_t degree;
        const _tagTOV_REFOCUSCAMERAIMAGE_PARAM& sizes;
    } cases[] = {{"no sizes of the cameras", TOV_FAILED, main, aux, 0, none},
                 {"no calibration for this angle", TOV_FAILED, main, aux, 60, sizes},
                 {"two formats", TOV_INVALID, main, otherFormat, 0, sizes},
                 {"an empty frame", TOV_INVALID, main, empty, 0, sizes},
                 {"nothing to see", TOV_BAD_DISPARITY, blank.image, blank.image, 0, sizes}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Each case begins with a good measurement, so there is a depth to forget.
        ASSERT_EQ(handle.measure(shot, depth), 0);
        ASSERT_EQ(TOV_ZVKP_SetCameraImageInfo(handle, &c.sizes), 0);
        const _tag_TOV_ZVKP_METADATA metadata = {c.degree, nullptr, nullptr, 0};
        ASSERT_EQ(TOV_ZVKP_CalcDisparityData(handle, &c.main, &c.aux, &metadata), c.expected);
        // The sizes are put back before rendering; the picture must come back unblurred because of
        // the lost depth and not for want of sizes.
        ASSERT_EQ(TOV_ZVKP_SetCameraImageInfo(handle, &sizes), 0);

        // Starts with the other camera's pixels, so it can equal the main photograph only if the
        // call has written it.
        test::Picture out(shot.aux);
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {280, 360, 80};
        // The bytes passed in still hold the good scene, yet no blur may appear: the handle's own
        // forgotten result has to win over them.
        EXPECT_EQ(TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(depth.size()), &main, &request,
                                   &out.image),
                  0);
        EXPECT_TRUE(out.pixels == shot.main.pixels);
        ASSERT_EQ(handle.fetch(depth), 0);
        const DepthMap map = unpack(depth);
        EXPECT_EQ(map.width, 800);
        // The forgotten depth can still be fetched, as a map of full size whose 480000 levels are
        // all 0.
        EXPECT_EQ(std::count(map.levels.begin(), map.levels.end(), 0), 800 * 600);

        // Without blur, too, what can't take the picture is refused.
        Image gray = out.image, planar = out.image, half = out.image;
        gray.format = TOV_GRAY8;
        planar.format = TOV_I420;
        half.planes[1] = nullptr;
        for (const Image* const wrong : {&gray, &planar, &half})
            EXPECT_NE(TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(depth.size()), &main,
                                       &request, wrong),
                      0);
    }
}

/// Hosts save memory that way.
TEST(RefocusApi, OneImageMayBeSourceAndDestination) {
    const Session handle(rig());
    std::vector<uint8_t> depth;
    ASSERT_EQ(handle.measure(shot(), depth), 0);
    // The second picture is source and destination at once. A blur reads neighbouring pixels, so
    // what is already written must not be read again as source; comparing with the picture
    // rendered apart would show it.
    Picture apart, inPlace;
    ASSERT_EQ(process(handle, depth, apart.image, 560, 720), 0);
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {560, 720, 80};
    ASSERT_EQ(TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(depth.size()), &inPlace.image,
                               &request, &inPlace.image),
              0);
    EXPECT_TRUE(inPlace.pixels == apart.pixels);
}

TEST(RefocusApi, FramesMayChangeTheirSize) {
    const scene::Rig camera = test::rigOf(800, 600);
    const scene::Shot large = test::photographOf(camera), small = test::photographOf(test::rigOf(400, 300));
    // Both handles are set up for 800 x 600, but only one has measured frames of that size. Equal
    // results for the small pair show that nothing of the large one is left in its buffers.
    const Session used(camera), fresh(camera);
    std::vector<uint8_t> first, depth, expected;
    ASSERT_EQ(used.measure(large, first), 0);
    ASSERT_EQ(used.measure(small, depth), 0);
    ASSERT_EQ(fresh.measure(small, expected), 0);
    EXPECT_TRUE(depth == expected);
}

struct Scene {
    const char* name;
    int32_t degree;
    bool person;
};
class FailedAllocations : public testing::TestWithParam<Scene> {};
INSTANTIATE_TEST_SUITE_P(RefocusApi, FailedAllocations,
                         testing::Values(Scene{"Person", 0, true}, Scene{"AtAnyAngle", 330, false}),
                         [](const auto& scene) { return scene.param.name; });

TEST_P(FailedAllocations, EveryOneIsSurvived) {
    const int32_t degree = GetParam().degree;
    const bool person = GetParam().person;
    // Small frames keep the test quick, as each request is repeated many times. The tilt is the
    // one that a degree of 330 makes up for.
    scene::Rig small = person ? test::rigOf(400, 300) : test::rigOf(320, 240);
    if (degree == 330) small.translation = {-17.3, -10, 0};
    const scene::Shot tiny = photograph(person ? scene::portraitRoom() : scene::livingRoom(), small);
    test::Picture out(tiny.main);
    const auto measure = [&](_tag_TOV_ZVKP_Handle* handle) {
        const _tag_TOV_ZVKP_METADATA metadata = {degree, nullptr, nullptr, 0};
        return TOV_ZVKP_CalcDisparityData(handle, &tiny.main.image, &tiny.aux.image, &metadata);
    };
    const auto render = [&](_tag_TOV_ZVKP_Handle* handle, std::vector<uint8_t>& depth) {
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {100, 100, 80};
        return TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(depth.size()), &tiny.main.image,
                                &request, &out.image);
    };
    std::vector<uint8_t> wanted, depth;
    std::vector<uint8_t> picture;
    {
        // A separate handle makes the reference depth and picture without any failure, and is gone
        // before the failures begin.
        const Session fresh(small);
        ASSERT_EQ(measure(fresh), 0);
        ASSERT_EQ(fresh.fetch(wanted), 0);
        // Makes sure that the scene with a person really takes the path that finds a face, and the
        // other one doesn't.
        ASSERT_EQ(static_cast<_tag_TOV_ZVKP_Handle*>(fresh)->faceRects[0].right > 0, person);
        ASSERT_EQ(TOV_ZVKP_SetFilterMode(fresh, 3), 0);
        ASSERT_EQ(render(fresh, wanted), 0);
        picture = out.pixels;
    }
    const Session handle(small);
    // The same look as for the reference picture, or the pictures could not be equal.
    ASSERT_EQ(TOV_ZVKP_SetFilterMode(handle, 3), 0);
    struct Outcomes {
        int failed, finished;
    };
    // What a request can do without may cost it some detail, but the next one has everything again.
    const auto failAll = [&](auto request, auto isClose, auto isRight) {
        int failed = 0, finished = 0;
        // Of the hundreds that a request makes, some, and all at the end, where results change hands.
        const int count = test::countAllocations(request);
        // Steps grow by an eighth of n but never jump past count - 12. With 400 allocations, n =
        // 80 is followed by 91, and 350 by 388 instead of 394; from there on, 388 to 400 are all
        // tried.
        for (int n = 1; n <= count; n = std::max(n + 1, std::min(n + 1 + n / 8, count - 12))) {
            SCOPED_TRACE(n);
            int32_t status;
            {
                // The braces end the failing before the request is repeated below, so that the
                // second run gets all its memory.
                const test::FailAnyAllocation fail(n);
                status = request();
            }
            // Picks the counter by status and raises it: any status but 0 counts as failed.
            ++(status ? failed : finished);
            EXPECT_TRUE(status == TOV_NO_MEMORY || (status == 0 && isClose())) << status;
            EXPECT_TRUE(request() == 0 && isRight());
        }
        return Outcomes{failed, finished};
    };
    const auto isSameDepth = [&] { return handle.fetch(depth) == 0 && depth == wanted; };
    const auto isCloseDepth = [&] {
        if (handle.fetch(depth) != 0) return false;
        const DepthMap now = unpack(depth), usual = unpack(wanted);
        if (now.levels.size() != usual.levels.size()) return false;
        int off = 0;
        // A level may be off by up to 8, and fewer than 2 % of the pixels may be off by more. This
        // is the detail that a measurement short of memory may lose.
        for (size_t i = 0; i < now.levels.size(); ++i) off += std::abs(now.levels[i] - usual.levels[i]) > 8;
        return off < 0.02 * static_cast<double>(usual.levels.size());
    };
    const auto isSamePicture = [&] { return out.pixels == picture; };
    // The last request of each round succeeds, so the handle ends with the full depth that the
    // rendering below needs.
    const Outcomes depths = failAll([&] { return measure(handle); }, isCloseDepth, isSameDepth);
    EXPECT_GT(depths.failed, 10);
    EXPECT_GT(depths.finished, 5) << "people and corrections can be done without";
    // Rendering gets no such allowance: if it reports success despite a failed allocation, the
    // picture must be the exact one.
    EXPECT_GT(failAll([&] { return render(handle, wanted); }, isSamePicture, isSamePicture).failed, 0);
}

}  // namespace
}  // namespace tov
