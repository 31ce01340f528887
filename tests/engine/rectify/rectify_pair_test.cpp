/*
 * Checks the way from two camera frames to a rectified pair and back, on a rendered room whose
 * depth is known. The suite's fixture renders the shot once, passes the rig's calibration through
 * the encoder and decoder, and makes maps for frames of 800 by 600 and a working size of 400 by
 * 300. Tests then rectify the frames, apply corrections, which read the frames again through the
 * context, and carry results back. A derived fixture repeats much of this for a tilted baseline
 * with the diagonal functions, which have a canvas and masks of their own. A separate test covers
 * the plain homography warp.
 */
#include "engine/rectify/rectify_pair.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "engine/rectify/derectify.h"
#include "engine/rectify/rectify_maps.h"
#include "engine/rectify/warp.h"
#include "mat/image_desc.h"
#include "mat/rotate.h"
#include "mat/smooth.h"
#include "support/guarded_plane.h"
#include "support/pools.h"
#include "support/scene/scene.h"
#include "tovalin/calibration.h"

namespace tov {
namespace {

/// The photographed room at a small size, with a baseline along the rows.
class RoomTest : public testing::Test {
  protected:
    static constexpr int kWidth = 800, kHeight = 600, kWorkWidth = 400, kWorkHeight = 300;

    // GoogleTest calls this once per suite, so TiltedRoomTest, which inherits it, renders its own
    // shot. Both suites share the static pointers; the teardown of one frees them before the other
    // assigns them.
    static void SetUpTestSuite() {
        scene::Rig rig = scene::phoneRig(kWidth, kHeight);
        rig.translation = {-20, 0, 0};
        rig.drift = {};
        shot_ = new scene::Shot(photograph(scene::livingRoom(), rig));
        rig_ = new scene::Rig(rig);
    }
    static void TearDownTestSuite() {
        delete shot_;
        delete rig_;
    }

    void readCameras(const scene::Rig& rig) {
        const std::vector<uint8_t> module = scene::moduleCalibration(rig);
        uint8_t container[2048];
        CalibRecordD24 d;
        ASSERT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container, 2048), 0);
        ASSERT_EQ(TOV_GEOMKIT_DecodeD(container, 2048, &d), 0);
        // Entry i names the value of the decoded record that goes to cameras[i], and -1 stands for
        // 0. The table fills entries 0 to 28: ten for each camera, then the rotation from entry 20
        // and the translation from 26. Entry 10, the auxiliary camera's first, comes from value
        // 20.
        const int from[] = {16, 17, 18, 19, -1, 6, 7, 10, 8,  9,  20, 21, 22, 23, -1,
                            11, 12, 15, 13, 14, 0, 1, 2,  -1, -1, -1, 3,  4,  5};
        for (size_t i = 0; i < std::size(from); ++i)
            input_.cameras[i] = from[i] < 0 ? 0 : static_cast<float>(d.v[from[i]]);
    }

    void SetUp() override {
        readCameras(*rig_);
        // An empty calibration is enough. Its mere presence makes corrections use the maps;
        // without it they only shrink the frames.
        context_.calibration.emplace();
        context_.bandPool = pool_;
        context_.requestMainImage = &shot_->main.image;
        context_.requestAuxImage = &shot_->aux.image;
        input_.mainFrame = input_.auxFrame = {kWidth, kHeight};
        input_.work = {kWorkWidth, kWorkHeight};
        ASSERT_EQ(genRectifyMaps(pool_, input_, context_.maps), Status::ok);
    }

    /// The mean difference between the main image and the auxiliary one at the true disparity.
    double mismatch(const RectifiedPair& pair, double shiftRows) const {
        double sum = 0;
        int count = 0;
        // The focal length is halved because the pair has half the size of the frames; 20 is the
        // length of the baseline.
        const double focalTimesBaseline = rig_->main.focal / 2 * 20;
        for (int y = 20; y < kWorkHeight - 20; ++y) {
            for (int x = 60; x < kWorkWidth - 20; ++x) {
                // Depth and visibility are stored at full size: working pixel (100, 50) is found
                // at 100 * 800 + 200 = 80200.
                const size_t at = static_cast<size_t>(2 * y) * kWidth + static_cast<size_t>(2 * x);
                // What the auxiliary camera can't see has no counterpart to compare with.
                if (!shot_->visible[at]) continue;
                const double u = x - focalTimesBaseline / shot_->depth[at];
                const int i = static_cast<int>(u), j = y + static_cast<int>(shiftRows);
                // The true disparity is rarely whole, so the auxiliary value is blended from the
                // two pixels around u.
                const double f = u - i,
                             other = pair.auxLuma.row(j)[i] * (1 - f) + pair.auxLuma.row(j)[i + 1] * f;
                sum += std::fabs(pair.mainLuma.row(y)[x] - other);
                ++count;
            }
        }
        return sum / count;
    }

    /// A request's frames, changed in ways that a rectified pair doesn't show.
    struct Frames {
        std::vector<uint8_t> main = shot_->main.pixels, aux = shot_->aux.pixels;
        __tag_PXFR_OFFSCREEN mainImage = shot_->main.image, auxImage = shot_->aux.image;

        explicit Frames(TovZvkContext& c) {
            for (int i = 0; i < 2; ++i) {
                // The copied descriptors still point into the shared shot. Adding the distance
                // between the two buffers moves each plane to the same offset in this object's own
                // pixels, so changes don't reach the other tests.
                mainImage.planes[i] += main.data() - shot_->main.pixels.data();
                auxImage.planes[i] += aux.data() - shot_->aux.pixels.data();
            }
            // From here on the context refers to members of this object. The helpers that go on
            // using the context point it back at the shot first.
            c.requestMainImage = &mainImage;
            c.requestAuxImage = &auxImage;
        }
        // Swaps both the declared order and the bytes, so the frame shows the same colours as
        // before.
        void swapChroma() {
            mainImage.format = TOV_NV12;
            for (int i = 0; i < kWidth * kHeight / 2; i += 2)
                std::swap(mainImage.planes[1][i], mainImage.planes[1][i + 1]);
        }
        // Leaves 60 percent of the auxiliary brightness: 200 becomes 120.
        void darkenAux() {
            for (int i = 0; i < kWidth * kHeight; ++i)
                auxImage.planes[0][i] = static_cast<uint8_t>(auxImage.planes[0][i] * 6 / 10);
        }
        void blur(int size) {
            // Sizes 1, 2 and 3 stand for 3, 5 and 7 taps. The source is the untouched shot, so no
            // blur reads pixels that it has already written.
            constexpr Status (*blurs[])(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>) = {
                blur3Tap, blur5Tap, blur7Tap};
            for (const auto& [from, to] :
                 {std::pair{&shot_->main.image, &mainImage}, {&shot_->aux.image, &auxImage}})
                ASSERT_EQ(blurs[size - 1](nullptr, lumaPlane(*from), lumaPlane(*to)), Status::ok);
        }
    };

    // Divides by the number of pixels that aren't 0, so that empty areas don't lower the mean: 0,
    // 0, 10 and 20 give 15.
    static double mean(const ImageMat& m) {
        const auto valid = [](uint8_t v) { return v != 0; };
        return std::accumulate(m.data, m.data + m.total(), 0.0) /
               static_cast<double>(std::count_if(m.data, m.data + m.total(), valid));
    }
    static bool same(const ImageMat& a, const ImageMat& b) {
        // The sizes are compared first, because std::equal reads as many bytes from `b` as `a`
        // has.
        return a.total() == b.total() &&
               std::equal(a.data, a.data + a.total() * matElementSize(a.type), b.data);
    }

    /// What the matcher gets depends neither on the order of chroma nor on the second camera's exposure.
    void expectAlikeInAnyLight(decltype(rectifyImagePair) rectify,
                               decltype(applyEpipolarCorrection) correct) {
        RectifiedPair expected, found;
        ASSERT_EQ(rectify(context_, expected, true), Status::ok);
        Frames changed(context_);
        changed.swapChroma();
        changed.darkenAux();
        ASSERT_EQ(rectify(context_, found, true), Status::ok);
        const auto compare = [&] {
            EXPECT_TRUE(same(expected.mainLuma, found.mainLuma));
            EXPECT_TRUE(same(expected.mainChroma, found.mainChroma));
            // The auxiliary luma can't be identical after darkening and rounding, but its mean has
            // to come back to within 6 percent, although the frame lost 40.
            EXPECT_NEAR(mean(found.auxLuma), mean(expected.auxLuma), 0.06 * mean(expected.auxLuma));
        };
        compare();
        // The context still refers to the changed frames here. It is set back before `expected`
        // gets the same correction from the original ones.
        ASSERT_EQ(correct(context_, pool_, {}, {}, 0, found), Status::ok);
        context_.requestMainImage = &shot_->main.image;
        context_.requestAuxImage = &shot_->aux.image;
        ASSERT_EQ(correct(context_, pool_, {}, {}, 0, expected), Status::ok);
        compare();
    }

    /// `widest` is the largest blur on offer.
    void expectBlurredFrames(decltype(rectifyImagePair) rectify, decltype(applyEpipolarCorrection) correct,
                             int widest) {
        RectifiedPair expected, found;
        ASSERT_EQ(rectify(context_, expected, true), Status::ok);
        ASSERT_EQ(rectify(context_, found, true), Status::ok);
        for (int size = 1; size <= 3; ++size) {
            // First the correction blurs by itself; then the same correction, with the setting at
            // 0, reads frames that were blurred beforehand. Both must give the same bytes.
            context_.recPreBlurSizeMain = context_.recPreBlurSizeAux = size;
            ASSERT_EQ(correct(context_, pool_, {}, {}, 0, found), Status::ok);
            context_.recPreBlurSizeMain = context_.recPreBlurSizeAux = 0;
            Frames blurred(context_);
            // A size beyond the widest leaves the frames alone, so such a setting has to act like
            // no blur.
            if (size <= widest) blurred.blur(size);
            ASSERT_EQ(correct(context_, pool_, {}, {}, 0, expected), Status::ok);
            // `blurred` ends with this round, so the context must not keep pointing at its images.
            context_.requestMainImage = &shot_->main.image;
            context_.requestAuxImage = &shot_->aux.image;
            EXPECT_TRUE(same(expected.mainLuma, found.mainLuma)) << size;
            EXPECT_TRUE(same(expected.auxLuma, found.auxLuma)) << size;
        }
    }

    static inline scene::Shot* shot_;
    static inline scene::Rig* rig_;
    test::Pool pool_;
    TovZvkContext context_;
    MapsInput input_;
};

TEST_F(RoomTest, TheViewsAgreeAtTheTrueDisparity) {
    RectifiedPair pair;
    ASSERT_EQ(rectifyImagePair(context_, pair), Status::ok);
    const double aligned = mismatch(pair, 0);
    // Being off by one row, up or down, must raise the difference by more than a third; otherwise
    // the rows wouldn't be aligned.
    EXPECT_LT(aligned, 0.75 * mismatch(pair, 1));
    EXPECT_LT(aligned, 0.75 * mismatch(pair, -1));

    RectifiedPair again = pair;
    ASSERT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, 0, again), Status::ok);
    EXPECT_LT(mismatch(again, 0), 0.75 * mismatch(again, 1));
}

TEST_F(RoomTest, ThePairIsAlikeInAnyLight) {
    expectAlikeInAnyLight(rectifyImagePair, applyEpipolarCorrection);
}

TEST_F(RoomTest, CorrectionsBlurOnRequest) {
    expectBlurredFrames(rectifyImagePair, applyEpipolarCorrection, 3);
}

// The last argument of rectifyImagePair asks for chroma at the working size, which is also the
// default, or at half of it. Half-size chroma has to equal every second pixel of every second row
// of the full one.
TEST_F(RoomTest, ChromaOfHalfTheSizeOnRequest) {
    RectifiedPair full, half;
    ASSERT_EQ(rectifyImagePair(context_, full), Status::ok);
    ASSERT_EQ(rectifyImagePair(context_, half, false), Status::ok);
    const auto expectSame = [&] {
        ASSERT_EQ(half.mainChroma.rows, kWorkHeight / 2);
        ASSERT_EQ(half.mainChroma.cols, kWorkWidth / 2);
        for (int y = 0; y < kWorkHeight / 2; ++y) {
            for (int x = 0; x < kWorkWidth / 2; ++x) {
                const ChromaPair a = half.mainChroma.row<ChromaPair>(y)[x],
                                 b = full.mainChroma.row<ChromaPair>(2 * y)[2 * x];
                ASSERT_TRUE(a.v == b.v && a.u == b.u) << x << ", " << y;
            }
        }
    };
    expectSame();
    for (RectifiedPair* pair : {&full, &half}) {
        // Shifts by 3 and 1 are no whole pixels at half the size, so a correction that rounded
        // them there would break the match. No flag is passed here; the pair's own chroma differs
        // in size.
        ASSERT_EQ(applyEpipolarCorrection(context_, pool_, Mat3::translation(3, 1), {}, 0, *pair),
                  Status::ok);
    }
    expectSame();
}

TEST_F(RoomTest, CorrectionsTurnWithTheRequest) {
    RectifiedPair upright;
    ASSERT_EQ(rectifyImagePair(context_, upright), Status::ok);
    ASSERT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, 0, upright), Status::ok);
    for (const int degree : {90, 180, 270}) {
        RectifiedPair turned;
        const bool quarter = degree != 180;
        const int rows = quarter ? kWorkWidth : kWorkHeight, cols = quarter ? kWorkHeight : kWorkWidth;
        // Only the sizes are prepared. The correction fills the pictures from the frames, already
        // turned, and must match the upright result turned afterwards.
        matCreate(turned.mainLuma, rows, cols, kU8);
        matCreate(turned.mainChroma, rows, cols, kU8C2);
        matCreate(turned.auxLuma, rows, cols, kU8);
        ASSERT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, degree, turned), Status::ok);
        ImageMat expected;
        ASSERT_EQ(rotateMat(pool_, degree, upright.mainLuma, expected), Status::ok);
        EXPECT_TRUE(std::equal(expected.data, expected.data + expected.total(), turned.mainLuma.data))
            << degree;
    }
    // A correction by whole pixels moves the picture by as much.
    RectifiedPair moved = upright;
    // A buffer of its own, so that writing the moved picture can't touch the upright one, which is
    // compared with it below.
    moved.mainLuma = {};
    matCreate(moved.mainLuma, kWorkHeight, kWorkWidth, kU8);
    ASSERT_EQ(applyEpipolarCorrection(context_, pool_, Mat3::translation(7, -3), {}, 0, moved), Status::ok);
    int differing = 0;
    for (int y = 50; y < 250; ++y) {
        for (int x = 50; x < 350; ++x)
            differing += std::abs(moved.mainLuma.row(y - 3)[x + 7] - upright.mainLuma.row(y)[x]) > 1;
    }
    // Less than one in a thousand of the 200 * 300 compared pixels may be off by more than 1.
    EXPECT_LT(differing, 60);
    EXPECT_EQ(applyEpipolarCorrection(context_, pool_, Mat3::translation(700, 0), {}, 0, moved),
              Status::ok);  // clamped maps
    EXPECT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, 45, moved), Status::invalid);
}

TEST_F(RoomTest, FramesWithoutACalibrationOnlyShrink) {
    // The maps made in SetUp are still there but must have no effect: each pixel becomes the mean
    // of the 2 by 2 block of the frame at its place.
    context_.calibration.reset();
    RectifiedPair pair;
    matCreate(pair.mainLuma, kWorkHeight, kWorkWidth, kU8);
    matCreate(pair.mainChroma, kWorkHeight, kWorkWidth, kU8C2);
    matCreate(pair.auxLuma, kWorkHeight, kWorkWidth, kU8);
    ASSERT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, 0, pair), Status::ok);
    const Plane<const uint8_t> frame = lumaPlane(shot_->main.image);
    for (int y = 0; y < kWorkHeight; ++y)
        for (int x = 0; x < kWorkWidth; ++x) {
            const int sum = frame.at(2 * x, 2 * y) + frame.at(2 * x + 1, 2 * y) + frame.at(2 * x, 2 * y + 1) +
                            frame.at(2 * x + 1, 2 * y + 1);
            ASSERT_NEAR(pair.mainLuma.row(y)[x], sum / 4.0, 1) << x << ", " << y;
        }
}

TEST_F(RoomTest, ResultsComeBackToTheirPlace) {
    for (const int degree : {0, 90, 180, 270}) {
        // With the main camera's orientation kept, only its lens moves pixels: a value and its target stay
        // near.
        ImageMat map[4], turned[4];
        for (int i = 0; i < 4; ++i) {
            matCreate(map[i], kWorkHeight, kWorkWidth, i == 1 ? kS32 : kU8);
            for (int y = 0; y < kWorkHeight; ++y) {
                for (int x = 0; x < kWorkWidth; ++x) {
                    // The values run from 1 to 174, so they fit a byte and none of them is 0. They
                    // change by one every 4 pixels, so the tolerance of 3 below allows a shift of
                    // roughly 12 along a row or column.
                    const int value = 1 + x / 4 + y / 4;
                    if (i == 1) {
                        map[i].row<int32_t>(y)[x] = value;
                    } else {
                        map[i].row(y)[x] = static_cast<uint8_t>(value);
                    }
                }
            }
            ASSERT_EQ(rotateMat(pool_, degree, map[i], turned[i]), Status::ok);
        }
        // The maps are changed in place and keep the turned orientation, so the result is turned
        // back before the comparison.
        ASSERT_EQ(derectifyResult(pool_, context_.maps, turned[0], turned[1], turned[2], turned[3], degree),
                  Status::ok);
        ImageMat back;
        ASSERT_EQ(rotateMat(pool_, (360 - degree) % 360, turned[0], back), Status::ok);
        // Near the edges a pixel may have had its source outside the rectified picture.
        for (int y = 10; y < kWorkHeight - 10; ++y) {
            for (int x = 10; x < kWorkWidth - 10; ++x)
                ASSERT_NEAR(back.row(y)[x], 1 + x / 4 + y / 4, 3) << degree << ": " << x << ", " << y;
        }
    }
}

/// Maps for an auxiliary camera that lies 30 degrees below the row. The main frame stays the same.
class TiltedRoomTest : public RoomTest {
  protected:
    void SetUp() override {
        // The base fixture comes first, as it sets the frames and sizes that the new maps need.
        // Then the cameras are read again with the tilted baseline, which keeps its length of
        // about 20 and goes with an image angle of 360 - 30.
        RoomTest::SetUp();
        scene::Rig tilted = *rig_;
        tilted.translation = {-17.3, -10, 0};
        readCameras(tilted);
        input_.imageDegree = 330;
        ASSERT_EQ(genRectifyMapsDiagonal(pool_, input_, context_.maps), Status::ok);
        ASSERT_EQ(rectifyImagePairDiagonal(context_, pair_), Status::ok);
    }

    RectifiedPair pair_;
};

TEST_F(TiltedRoomTest, EveryPixelComesBackToItsPlace) {
    // Each value names the place that it was taken from, as 1000 rows + columns.
    const MatSize canvas = context_.maps.mainMapSize;
    ImageMat places;
    matCreateSize(places, canvas, kS32);
    for (int i = 0; i < canvas.width * canvas.height; ++i) {
        // The maps give positions in the frame, which is twice the working size. Adding 1 keeps
        // the first pixel apart from an empty 0: frame position (200, 100) becomes (100, 50) and
        // is stored as 51101, which the checks below take apart again.
        const float x = context_.maps.mainMapX[i] / 2, y = context_.maps.mainMapY[i] / 2;
        reinterpret_cast<int32_t*>(places.data)[i] = 1000 * static_cast<int>(y + 1) + static_cast<int>(x + 1);
    }
    for (const int degree : {0, 90, 180, 270}) {
        SCOPED_TRACE(degree);
        ImageMat map[4], back;
        for (int i = 0; i < 4; ++i)
            ASSERT_EQ(rotateMat(pool_, degree, i == 1 ? places : pair_.mainLuma, map[i]), Status::ok);
        ASSERT_EQ(derectifyResultDiagonal(pool_, context_.maps, map[0], map[1], map[2], map[3], degree),
                  Status::ok);
        ASSERT_EQ(rotateMat(pool_, (360 - degree) % 360, map[1], back), Status::ok);
        // The maps go in with the size of the canvas and come back with the working size.
        ASSERT_EQ(back.cols, kWorkWidth);
        ASSERT_EQ(back.rows, kWorkHeight);
        for (int y = 0; y < kWorkHeight; ++y)
            for (int x = 0; x < kWorkWidth; ++x) {
                const int place = back.row<int32_t>(y)[x];
                ASSERT_NEAR(place % 1000 - 1, x, 2) << x << ", " << y;
                ASSERT_NEAR(place / 1000 - 1, y, 2) << x << ", " << y;
            }
    }
}

TEST_F(TiltedRoomTest, ThePairIsAlikeInAnyLight) {
    expectAlikeInAnyLight(rectifyImagePairDiagonal, applyEpipolarCorrectionDiagonal);
}

TEST_F(TiltedRoomTest, CorrectionsBlurOnRequest) {
    // The diagonal functions offer sizes 1 and 2; a setting of 3 must give the result of frames
    // without a blur.
    expectBlurredFrames(rectifyImagePairDiagonal, applyEpipolarCorrectionDiagonal, 2);
}

TEST_F(TiltedRoomTest, CorrectionsMoveTheValidPart) {
    const auto copy = [](const ImageMat& from) {
        ImageMat to;
        EXPECT_EQ(matCopyTo(from, to), Status::ok);
        return to;
    };
    // The correction writes into pair_, so the state before it has to be kept in copies of its
    // own.
    const ImageMat luma = copy(pair_.mainLuma), mask = copy(pair_.mainMask), other = copy(pair_.auxMask);
    ASSERT_EQ(applyEpipolarCorrectionDiagonal(context_, pool_, Mat3::translation(7, -3), {}, 0, pair_),
              Status::ok);
    int valid = 0, differing = 0, wrongMask = 0;
    // The limits keep the moved position (x + 7, y - 3) inside the canvas.
    for (int y = 3; y < mask.rows; ++y)
        for (int x = 0; x < mask.cols - 7; ++x) {
            const bool inside = pair_.mainMask.row(y - 3)[x + 7] != 0;
            wrongMask += inside != (mask.row(y)[x] != 0);
            if (inside) {
                ++valid;
                differing += std::abs(pair_.mainLuma.row(y - 3)[x + 7] - luma.row(y)[x]) > 40;
            } else {
                // Outside the mask the luma has to be 0.
                ASSERT_EQ(pair_.mainLuma.row(y - 3)[x + 7], 0);
            }
        }
    EXPECT_EQ(wrongMask, 0);
    EXPECT_GT(valid, 0.95 * kWorkWidth * kWorkHeight);
    EXPECT_LT(differing, valid / 100);
    // The second matrix is the identity, so the auxiliary mask must not change.
    EXPECT_TRUE(std::equal(other.data, other.data + other.total(), pair_.auxMask.data));

    // Maps made for the diagonal functions are refused by the plain ones, and a diagonal pair
    // needs both masks.
    EXPECT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, 0, pair_), Status::invalid);
    EXPECT_EQ(rectifyImagePair(context_, pair_), Status::invalid);
    pair_.auxMask = {};
    EXPECT_EQ(applyEpipolarCorrectionDiagonal(context_, pool_, {}, {}, 0, pair_), Status::invalid);
}

TEST_F(RoomTest, RefusesForeignFramesAndMaps) {
    RectifiedPair pair;
    __tag_PXFR_OFFSCREEN small = shot_->main.image;
    // The context's frame no longer has the size that the maps were made for.
    small.width = small.height = 100;
    context_.requestMainImage = &small;
    EXPECT_EQ(rectifyImagePair(context_, pair), Status::outOfRange);
    context_.requestMainImage = &shot_->main.image;
    std::fill(context_.maps.auxMapX.begin(), context_.maps.auxMapX.end(), NAN);
    EXPECT_EQ(rectifyImagePair(context_, pair), Status::ok);  // whatever it shows, it stays in the frame
    // Besides the NANs, a block of 100 by 100 positions far beyond any integer has to be survived.
    for (int y = 100; y < 200; ++y) std::fill_n(&context_.maps.auxMapX[y * kWorkWidth + 100], 100, 1e30f);
    EXPECT_EQ(applyEpipolarCorrection(context_, pool_, {}, {}, 0, pair), Status::ok);
    EXPECT_EQ(rectifyImagePairDiagonal(context_, pair), Status::invalid);
    context_.maps.mapsReady = false;
    EXPECT_EQ(rectifyImagePair(context_, pair), Status::invalid);
}

TEST_F(RoomTest, RefusesMapsThatOnlyADamagedRecordAsksFor) {
    MapsInput folded = input_;
    folded.imageDegree = 0;
    // In radians, about 137 degrees.
    folded.cameras[21] = 2.4f;  // one camera looks almost behind the other
    EXPECT_EQ(genRectifyMapsDiagonal(pool_, folded, context_.maps), Status::outOfRange);

    // `folded` was a copy, so input_ is still good. Succeeding first sets mapsReady, so the last
    // check shows that the failure clears it.
    ASSERT_EQ(genRectifyMapsLargeFov(pool_, input_, context_.maps), Status::ok);
    EXPECT_GT(context_.maps.auxCanvasSize.width, kWorkWidth);
    // At 15 pixels the 400 to each side of the middle span atan(400 / 15), about 88 degrees.
    input_.cameras[0] = input_.cameras[1] = 15;  // a focal length that shows nearly half the world
    EXPECT_EQ(genRectifyMapsLargeFov(pool_, input_, context_.maps), Status::outOfRange);
    EXPECT_FALSE(context_.maps.mapsReady);
}

TEST(Warp, FollowsTheHomography) {
    test::Pool pool;
    test::GuardedPlane<uint8_t> src(120, 90), dst(120, 90, 2);
    for (int y = 0; y < 90; ++y) {
        for (int x = 0; x < 120; ++x) src.plane().at(x, y) = static_cast<uint8_t>(x + y);
    }
    const double c = std::cos(0.09), s = std::sin(0.09);
    // This warp takes the matrix from target to source, so the test applies it without inverting.
    // The third row makes the divisor p[2] vary over the picture.
    const Mat3 turn{{c, -s, 6, s, c, -4, 0.0002, -0.0001, 1}};
    warpDisparityToView(pool, src, dst, turn, Filter::bilinear);
    int inside = 0;
    for (int y = 0; y < 90; ++y) {
        for (int x = 0; x < 120; ++x) {
            const Vec3 p = turn * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
            const double u = p[0] / p[2], v = p[1] / p[2];
            // Blending also needs the pixel to the right and the one below, so positions from
            // column 119 or row 89 on count as outside and give 0.
            if (u < 0 || v < 0 || u >= 119 || v >= 89) {
                ASSERT_EQ(dst.plane().at(x, y), 0);
            } else {
                ASSERT_NEAR(dst.plane().at(x, y), u + v, 1);
                ++inside;
            }
        }
    }
    // Makes sure that most of the 10800 pixels took part in the comparison.
    EXPECT_GT(inside, 7000);
    warpDisparityToView(pool, src, dst, {}, Filter::nearest);
    EXPECT_EQ(dst.pixels(), src.pixels());
}

}  // namespace
}  // namespace tov
