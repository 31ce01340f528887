/*
 * Checks the steps that follow points from one gray picture to another: slopes and half-size
 * pictures, corners picked from the slopes, a track that keeps reference points and matches them
 * in later pictures, single block matches and binary descriptors. Most inputs are guarded planes
 * wrapped in small image structs that point at the same pixels, so repainting a plane changes what
 * an existing struct shows. The function paint makes a texture with a known shift, which gives the
 * expected places.
 */
#include "hdr/align/features.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "hdr/align/corners.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Only the pointer and pitch are handed over, so the plane must outlive the returned image.
KmeImageU8 imageOf(GuardedPlane<uint8_t>& p) {
    return {p.plane().width, p.plane().height, static_cast<int32_t>(p.plane().pitch), p.plane().data};
}
KmeImageS8 imageOf(GuardedPlane<int8_t>& p) {
    return {p.plane().width, p.plane().height, static_cast<int32_t>(p.plane().pitch), p.plane().data};
}
// The result borrows the plane's pixels, and some tests rely on that by repainting the plane
// between two matches.
__tag_PXFR_OFFSCREEN grayImage(GuardedPlane<uint8_t>& p) {
    return {TOV_GRAY8,
            p.plane().width,
            p.plane().height,
            {p.plane().data},
            {static_cast<int32_t>(p.plane().pitch)}};
}

TEST(HdrPyramid, FollowsItsFormulasAtTheEdges) {
    // Odd sizes make the halves round down, 13 to 6 and 7 to 3, and leave a last row and column
    // without a pixel of their own in the half picture.
    GuardedPlane<uint8_t> src(13, 7, 3), half(6, 3, 4);
    GuardedPlane<int8_t> dx(13, 7, 5), dy(13, 7, 6);
    std::vector<int32_t> wide(13 * 7), wideDx(13 * 7), wideDy(13 * 7), wideHalf(6 * 3);
    // The steepest steps in both directions reach both ends of a signed byte.
    for (int y = 0; y < 7; ++y)
        for (int x = 4; x < 10; ++x) src.plane().at(x, y) = x < 7 ? 255 : 0;
    // The wide picture is the same one times 100000, so that its results can be compared without
    // any rounding: 100000 / 8 = 12500 for slopes and 100000 / 16 = 6250 for the half picture.
    for (int i = 0; i < 13 * 7; ++i) wide[static_cast<size_t>(i)] = 100000 * src.plane().at(i % 13, i / 13);
    const KmeImageU8 from = imageOf(src);
    KmeImageU8 to = imageOf(half);
    KmeImageS8 right8 = imageOf(dx), down8 = imageOf(dy);
    // These images have no pitch, so their rows follow each other without gaps, which the index 13
    // * y + x below counts on.
    const KmeImageS32 from32{13, 7, wide.data()};
    KmeImageS32 right32{13, 7, wideDx.data()}, down32{13, 7, wideDy.data()}, to32{6, 3, wideHalf.data()};
    uint32_t scratch = 0;
    ASSERT_EQ(KME_CalcDownSampleAndDxDy(&scratch, &from, &right8, &down8, &to), 0);
    ASSERT_EQ(KME_CalcDownSampleAndDxDy32(&scratch, &from32, &right32, &down32, &to32), 0);
    const auto at = [&](int x, int y) {
        // Beyond the edges the nearest edge pixel is repeated.
        return int{src.plane().at(std::clamp(x, 0, 12), std::clamp(y, 0, 6))};
    };
    // The weights smooth across the direction of a slope and, multiplied in both directions, sum
    // to 16 for the half picture.
    constexpr int kWeights[] = {1, 2, 1};
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 13; ++x) {
            int sum = 0, right = 0, down = 0;
            for (int i = -1; i <= 1; ++i) {
                const int w = kWeights[i + 1];
                right += w * (at(x + 1, y + i) - at(x - 1, y + i));
                down += w * (at(x + i, y + 1) - at(x + i, y - 1));
                // A half-size pixel is centred on (2x, 2y). The sum is formed for every x and y
                // but compared only where the half picture has a pixel.
                for (int j = -1; j <= 1; ++j) sum += w * kWeights[j + 1] * at(2 * x + i, 2 * y + j);
            }
            const auto i = static_cast<size_t>(13 * y + x);
            // Slopes round down, not towards zero: -1 / 8 becomes -1. The steepest sums are 4 *
            // 255 = 1020 either way, and 127.5 and -127.5 go to 127 and -128, which just fit.
            // Column 6 has the negative one, between 255 at column 5 and 0 at column 7.
            ASSERT_EQ(dx.plane().at(x, y), static_cast<int>(std::floor(right / 8.0))) << x << ", " << y;
            ASSERT_EQ(dy.plane().at(x, y), static_cast<int>(std::floor(down / 8.0))) << x << ", " << y;
            ASSERT_EQ(wideDx[i], 12500 * right) << x << ", " << y;
            ASSERT_EQ(wideDy[i], 12500 * down) << x << ", " << y;
            if (x < 6 && y < 3) {
                ASSERT_EQ(half.plane().at(x, y), sum / 16) << x << ", " << y;
                ASSERT_EQ(wideHalf[static_cast<size_t>(6 * y + x)], 6250 * sum) << x << ", " << y;
            }
        }
    }
    to.width = 7;
    EXPECT_EQ(KME_CalcDownSample(&scratch, &from, &to), TOV_INVALID) << "more than half";
    // Only this one pitch changes, so the slope images no longer agree. The missing half picture
    // is no reason to refuse, as the corner test below passes null too.
    right8.pitch += 4;
    EXPECT_EQ(KME_CalcDownSampleAndDxDy(&scratch, &from, &right8, &down8, nullptr), TOV_INVALID);
}

TEST(HdrSmallImages, HavePitchesOfFourAndProducts) {
    // Widths round up to a multiple of four: 5 becomes 8, while 8 stays. Each image therefore owns
    // 16 bytes, which the fills below cover together with the padding.
    KmeImageU8 *const a = KME_CreateImageU8(nullptr, 5, 2), *const b = KME_CreateImageU8(nullptr, 8, 2);
    ASSERT_TRUE(a && b);
    EXPECT_EQ(a->pitch, 8);
    EXPECT_EQ(b->pitch, 8);
    std::fill_n(a->data, 16, 255);
    std::fill_n(b->data, 16, 200);
    EXPECT_EQ(KME_CreateWeightImage32(nullptr, a, b), nullptr) << "the first is smaller";
    // The product takes the size of the second image, and the first must cover it. Its rows are
    // packed, so index 9 is the last of 5 * 2 values, and 200 * 255 = 51000 needs more than 16
    // signed bits.
    KmeImageS32* const product = KME_CreateWeightImage32(nullptr, b, a);
    ASSERT_TRUE(product);
    EXPECT_EQ(product->width, 5);
    EXPECT_EQ(product->data[9], 51000);
    KME__FreeImageS32(nullptr, product);
    KME__FreeImageU8(nullptr, a);
    KME__FreeImageU8(nullptr, b);
}

/// Random spots of several sizes, moved by (dx, dy).
void paint(Plane<uint8_t> plane, double dx, double dy) {
    // Kept between calls, so that each picture shows the same texture and differs only by its
    // shift.
    static const std::vector<uint8_t> spots = GuardedPlane<uint8_t>(64, 64, 8).pixels();
    const auto spot = [&](double u, double v) {
        const int i = static_cast<int>(u), j = static_cast<int>(v);
        // The weight 3t² - 2t³ is flat at both ends, so the slopes of neighbouring cells join
        // without a kink.
        const double fx = (u - i) * (u - i) * (3 - 2 * (u - i)), fy = (v - j) * (v - j) * (3 - 2 * (v - j));
        const auto at = [&](int x, int y) {
            return static_cast<double>(spots[static_cast<size_t>(y % 64 * 64 + x % 64)]);
        };
        return (at(i, j) * (1 - fx) + at(i + 1, j) * fx) * (1 - fy) +
               (at(i, j + 1) * (1 - fx) + at(i + 1, j + 1) * fx) * fy;
    };
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; ++x) {
            // Subtracting the shift moves the content by plus (dx, dy). The 50 keeps the
            // coordinates positive for shifts up to the 24 used here, since the cast to int and
            // the % would misplace negative ones.
            const double u = x - dx + 50, v = y - dy + 50;
            plane.at(x, y) =
                static_cast<uint8_t>((spot(u / 7, v / 7) + spot(u / 19, v / 19) + spot(u / 60, v / 60)) / 3);
        }
    }
}

/// How many of 100 features are where they went, to within `limit` pixels.
int partFound(const FeatureTrack& track, double dx, double dy, double limit) {
    int good = 0;
    for (int i = 0; i < track.count(); ++i) {
        const Feature f = track[i];
        good += f.foundWithin(44) && std::abs(f.foundX - f.x - dx) < limit &&
                std::abs(f.foundY - f.y - dy) < limit;
    }
    return 100 * good / track.count();
}

TEST(HdrFeatures, AreFoundWhereTheyWent) {
    test::Pool pool;
    GuardedPlane<uint8_t> reference(320, 240, 1), picture(320, 240, 2);
    paint(reference, 0, 0);
    FeatureTrack track;
    ASSERT_EQ(track.create(reference), Status::ok);
    ASSERT_GT(track.count(), 40);
    const struct {
        double dx, dy;
        int least;
    } moves[] = {{0, 0, 100}, {3, 0, 90}, {3.25, -1.5, 90}, {-2.5, 1.25, 90}, {7, -9, 80}, {-14, 3, 80}};
    // The track is used again for all moves, and each shift counts from the reference picture, not
    // from the one matched before.
    for (const auto& m : moves) {
        paint(picture, m.dx, m.dy);
        ASSERT_EQ(track.match(pool, picture), Status::ok);
        EXPECT_GE(partFound(track, m.dx, m.dy, 0.125), m.least) << m.dx << ", " << m.dy;
    }
    // One column more than the reference is enough to be refused.
    GuardedPlane<uint8_t> larger(321, 240, 1);
    EXPECT_EQ(track.match(pool, larger), Status::invalid);
}

TEST(HdrFeatures, KeepTheirDistanceAndShunTheEdges) {
    GuardedPlane<uint8_t> noise(320, 240, 9);
    FeatureTrack track;
    ASSERT_EQ(track.create(noise), Status::ok);
    EXPECT_GT(track.count(), 60);
    int close = 0;
    std::array<int, 20> cells{};
    for (int i = 0; i < track.count(); ++i) {
        const Feature f = track[i];
        EXPECT_TRUE(f.x >= 10 && f.x < 310 && f.y >= 10 && f.y < 230);
        // Places from 10 to 309 and 10 to 229 fall into 5 columns of 60 and 4 rows of 55. A
        // feature at (130, 120) counts in column 2 and row 2, cell 2 + 5 * 2 = 12.
        ++cells[static_cast<size_t>((f.x - 10) / 60) + 5 * static_cast<size_t>((f.y - 10) / 55)];
        for (int j = 0; j < i; ++j) close += std::hypot(f.x - track[j].x, f.y - track[j].y) < 16;
    }
    EXPECT_EQ(close, 0);
    EXPECT_GE(*std::min_element(cells.begin(), cells.end()), 1);
    EXPECT_LE(*std::max_element(cells.begin(), cells.end()), 5);
}

// Frees a track also when a failed assertion leaves the test early.
struct FreeTrack {
    void operator()(KmeFeatureTrack* track) const { KME__FreeTrack(nullptr, track); }
};
using Track = std::unique_ptr<KmeFeatureTrack, FreeTrack>;

TEST(HdrTrack, TakesAnyGridAndUpToEightThreads) {
    GuardedPlane<uint8_t> noise(240, 320, 9), narrow(20, 64, 1);
    const __tag_PXFR_OFFSCREEN tall = grayImage(noise), thin = grayImage(narrow);
    for (const int threads : {0, 9}) {
        EXPECT_FALSE(Track(KME_CreateTrackMT(nullptr, &tall, 5, 4, 5, 128, threads, nullptr, nullptr)));
    }
    float x[256], y[256];
    // The buffers hold 256 places because that is the most points asked for. For this picture the
    // 7 comes out as rows and the 3 as columns.
    const Track track(KME_CreateTrackMT(nullptr, &tall, 7, 3, 9, 256, 8, x, y));
    ASSERT_TRUE(track);
    EXPECT_EQ(track->gridCols, 3);
    EXPECT_EQ(track->gridRows, 7);
    EXPECT_GT(track->pointCount, 100);
    EXPECT_EQ(KME_GetRefPoints(track.get(), nullptr, y), 0);
    // Threads number their result lists from 0, so 7 is the last of eight and 8 below matches
    // nothing.
    EXPECT_EQ(KME_GlobalMatchMT(track.get(), &tall, x, y, 7, 0), track->pointCount);
    EXPECT_TRUE(std::equal(x, x + track->pointCount, track->refX)) << "nothing moved";
    EXPECT_EQ(std::count(track->results[7], track->results[7] + track->pointCount, 0), track->pointCount);
    EXPECT_EQ(KME_GlobalMatchMT(track.get(), &tall, x, y, 8, 0), 0);

    // A width of 20 leaves no column once ten are shunned at each side. The track is still
    // created, just without points, and matching it returns 0.
    const Track empty(KME_CreateTrack(nullptr, &thin, 4, 5, 5, 128, nullptr, nullptr));
    ASSERT_TRUE(empty);
    EXPECT_EQ(empty->pointCount, 0);
    EXPECT_EQ(KME_GlobalMatch(empty.get(), &thin, nullptr, nullptr, 0), 0);
}

TEST(HdrTrack, GoesOnFromTheLastPictureOrFromAnother) {
    GuardedPlane<uint8_t> picture(320, 240, 1);
    paint(picture, 0, 0);
    const __tag_PXFR_OFFSCREEN image = grayImage(picture);
    const Track track(KME_CreateTrack(nullptr, &image, 5, 4, 5, 128, nullptr, nullptr));
    ASSERT_TRUE(track);
    const int count = track->pointCount;
    // A copy, since the matches below overwrite the track's reference places.
    const std::vector<float> first(track->refX, track->refX + count);
    for (int step = 1; step <= 4; ++step) {  // farther in all than one match could follow
        paint(picture, 6 * step, 0);
        // The last argument 1 makes the found places the reference for the next match. Each step
        // is then only 6 pixels, and after four of them a point should lie 24 from where it began.
        EXPECT_GT(KME_GlobalMatch(track.get(), &image, nullptr, nullptr, 1), count * 7 / 10);
    }
    int good = 0;
    for (int i = 0; i < count; ++i)
        good += std::abs(track->refX[i] - first[static_cast<size_t>(i)] - 24) < 0.5;
    EXPECT_GT(good, count * 7 / 10);

    const std::vector<float> places(129, 100.5f);
    // The track was made for 128 points. One more is refused as a whole and leaves the old points
    // in place, while two replace them, with 100.5 rounded to 101. Without a list the track looks
    // for corners itself.
    EXPECT_EQ(KME_ResetTrack(nullptr, track.get(), &image, places.data(), places.data(), 129), 0);
    EXPECT_EQ(track->pointCount, count);
    EXPECT_EQ(KME_ResetTrack(nullptr, track.get(), &image, places.data(), places.data(), 2), 2);
    EXPECT_EQ(track->refX[1], 101);
    EXPECT_GT(KME_ResetTrack(nullptr, track.get(), &image, nullptr, nullptr, 0), 40);
}

TEST(HdrTrack, SaysWhenMemoryIsMissing) {
    GuardedPlane<uint8_t> picture(64, 48, 1);
    const __tag_PXFR_OFFSCREEN image = grayImage(picture);
    // The callback answers 4 when the call failed for want of memory and 0 when it succeeded.
    test::failEachAllocation(
        [&] { return Track(KME_CreateTrackMT(nullptr, &image, 5, 4, 5, 128, 2, nullptr, nullptr)) ? 0 : 4; });
    float x = 30, y = 20, toX, toY;
    int32_t det;
    test::failEachAllocation([&] {
        // A zero that is still there afterwards means that nothing was written. The return value
        // would not do, as 0 also stands for a point that was not found, and such a point gets its
        // own place, here 30.
        toX = 0;
        KME_BlockMatch(nullptr, &image, &image, &x, &y, &toX, &toY, nullptr, &det, 1);
        return toX == 0 ? 4 : 0;
    });
}

TEST(HdrCorners, MakeRoomForStrongerOnes) {
    // Dots of growing contrast, a cell each.
    GuardedPlane<uint8_t> picture(90, 30, 1);
    GuardedPlane<int8_t> dx(90, 30, 2), dy(90, 30, 3);
    picture.fill(0);
    // The dots lie at x = 15, 45 and 75 with values 100, 150 and 200, so x / 30 tells which one
    // was found.
    for (int i = 0; i < 3; ++i) picture.plane().at(15 + 30 * i, 15) = static_cast<uint8_t>(100 + 50 * i);
    KmeImageU8 gray = imageOf(picture);
    KmeImageS8 right = imageOf(dx), down = imageOf(dy);
    uint32_t scratch = 0;
    ASSERT_EQ(KME_CalcDownSampleAndDxDy(&scratch, &gray, &right, &down, nullptr), 0);
    KmeImageU8* const levels[] = {&gray};
    KmeImageS8 *const rights[] = {&right}, *const downs[] = {&down};
    int32_t x[4], y[4];
    const auto find = [&](int distance, int most, const __tag_rect* part, int perCell = 1) {
        return KME_CalcHarrisPoints(nullptr, levels, rights, downs, distance, 3, 1, perCell, most, x, y,
                                    part);
    };
    EXPECT_EQ(find(20, 4, nullptr), 3);
    EXPECT_EQ(find(20, 2, nullptr), 2);
    EXPECT_EQ(x[0] / 30, 2) << "the weakest went";
    EXPECT_EQ(x[1] / 30, 1);
    // The dot of 150 takes the place of the one of 100, then that of 200 takes its place. The
    // first does not come back, although it is 60 from the last and only 50 are asked for.
    EXPECT_EQ(find(50, 4, nullptr), 1) << "each stronger neighbour takes the place";
    EXPECT_EQ(x[0] / 30, 2);
    const __tag_rect left{0, 0, 30, 30};
    EXPECT_EQ(find(20, 4, &left), 1);
    ASSERT_EQ(find(0, 2, &left, 2), 2);
    EXPECT_TRUE(x[0] != x[1] || y[0] != y[1]) << "neighbours, not the same pixel";
    // A grid with no columns gives no points.
    EXPECT_EQ(KME_CalcHarrisPoints(nullptr, levels, rights, downs, 5, 0, 1, 1, 4, x, y, nullptr), 0);
}

TEST(HdrBlockMatch, FollowsPointsAndSaysWhy) {
    GuardedPlane<uint8_t> first(160, 120, 1), second(160, 120, 2);
    paint(first, 0, 0);
    paint(second, 3, 0);
    for (GuardedPlane<uint8_t>* p : {&first, &second}) {
        // This must follow the painting, which would cover it. It leaves columns 110 to 159 flat
        // in both pictures, so the point at x = 140 has nothing to hold on to.
        for (int y = 0; y < 120; ++y) std::fill_n(p->plane().row(y) + 110, 50, 90);
    }
    const __tag_PXFR_OFFSCREEN a = grayImage(first), b = grayImage(second);
    const struct {
        const char* what;
        float x, y;
        bool found;
    } cases[] = {{"textured", 60, 60, true},
                 {"between pixels", 60.25f, 60, true},
                 {"at the left edge", 1.4f, 60, false},
                 {"at the lower edge", 60, 119, false},
                 {"flat", 140, 60, false}};
    for (const auto& c : cases) {
        float x, y;
        int32_t result, det;
        EXPECT_EQ(KME_BlockMatch(nullptr, &a, &b, &c.x, &c.y, &x, &y, &result, &det, 1), c.found) << c.what;
        // A point that is not found gets its own place back exactly. The start at 60.25 must end
        // near 63.25, so its fraction may not be lost on the way.
        EXPECT_NEAR(x, c.found ? c.x + 3 : c.x, c.found ? 1 / 16.0 : 0) << c.what;
        EXPECT_EQ(det >= 108, c.found) << c.what;
        EXPECT_EQ(result >= 0 && result <= 44, c.found) << c.what;
    }
}

TEST(HdrDescriptor, TellsPlacesApartAtAnyBrightness) {
    GuardedPlane<uint8_t> picture(64, 64, 3), darker(64, 64, 4);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) darker.plane().at(x, y) = picture.plane().at(x, y) / 2;
    const __tag_PXFR_OFFSCREEN a = grayImage(picture), b = grayImage(darker);
    for (const auto& [x, y] : {std::pair{30, 30}, {0, 0}, {63, 5}}) {
        EXPECT_EQ(KME_GetImageBriefDist(&a, &a, x, y, x, y), 0);
        // Halving keeps the order of two pixels but can make neighbours equal, as 7 and 6 both
        // become 3, so a few of the 256 bits may change.
        EXPECT_LT(KME_GetImageBriefDist(&a, &b, x, y, x, y), 12);
        EXPECT_GT(KME_GetImageBriefDist(&a, &a, x, y, 15, 48), 60);
    }
    // A missing picture counts as the greatest distance there is, all 256 bits.
    EXPECT_EQ(KME_GetImageBriefDist(&a, nullptr, 1, 1, 1, 1), 256);
    darker.fill(7);
    uint8_t look[32];
    EXPECT_EQ(KME_ExtractBriefDescriptor(b.planes[0], b.pitches[0], 64, 64, 20, 20, look), look);
    // On a flat picture no pixel differs from another, so no comparison sets a bit.
    EXPECT_EQ(std::count(look, look + 32, 0), 32);
}

}  // namespace
}  // namespace tov
