/*
 * Runs whole requests on rendered scenes whose true depth is known and checks the disparity map
 * that they leave in the context. A test photographs a world with a rig, sets a calibration if it
 * needs one and asks for a map. Then errors() turns the map's levels into pixels and subtracts the
 * disparity that the true depth implies. Settings and calibration stay in the context between
 * requests, so several tests make a few in a row to see that nothing old spoils the next map.
 * Tests of refused requests look at the returned code and, in several cases, for a map of zeros.
 */
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <memory>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "engine/stereo/matcher.h"
#include "engine/work_images.h"
#include "mat/rotate.h"
#include "room_fixture.h"
#include "segmentation/seg_engine.h"

namespace tov {
namespace {

class DepthPipeline : public test::Room {
  protected:
    void SetUp() override {
        Room::SetUp();
        // No calibration is set here, since some tests need a context without one.
        ASSERT_EQ(TOVZVK_GetDefaultParam(&info_), 0);
    }

    /// How far the disparities are from the truth, in pixels, where both cameras see something near enough.
    std::vector<double> errors(const scene::Shot& shot, float nearerThan = INFINITY) const {
        const ImageMat& map = context_->depth.disparityMap8;
        const int width = shot.main.image.width;
        const double step = static_cast<double>(width) / map.cols;
        // The focal length in pixels of the map times the distance of 20 between the cameras, so
        // that dividing by a depth gives a disparity. It is taken from rig_, so other rigs need
        // the same distance and field of view.
        const double baseline = rig_->main.focal * map.cols / kWidth * 20;
        std::vector<double> errors;
        for (int y = 0; y < map.rows; ++y)
            for (int x = 0; x < map.cols; ++x) {
                // Looks up the truth at the middle of the map's pixel: with a step of 2, column 10
                // reads column 21 of the photograph.
                const auto at =
                    static_cast<size_t>((y + 0.5) * step) * width + static_cast<size_t>((x + 0.5) * step);
                // An infinite depth is left out even with the default limit, because infinity
                // isn't less than itself.
                if (!shot.visible[at] || !(shot.depth[at] < nearerThan)) continue;
                // Level 255 means -disparityOffset, and lower levels mean larger disparities. With
                // a range of 51 and an offset of 3, level 155 is 100 / 255 * 51 - 3 = 17 pixels.
                const double found = (255 - map.row(y)[x]) / 255.0 * context_->depth.disparityRange -
                                     context_->depth.disparityOffset;
                errors.push_back(found - baseline / shot.depth[at]);
            }
        return errors;
    }
    // Without any errors this is 0 / 0, a NaN, which fails the tests' comparisons instead of
    // passing as perfect.
    static double shareWithin(double tolerance, const std::vector<double>& errors, double offset = 0) {
        return static_cast<double>(
                   std::count_if(errors.begin(), errors.end(),
                                 [=](double e) { return std::fabs(e - offset) <= tolerance; })) /
               static_cast<double>(errors.size());
    }
    /// The fraction of pixels seen by both cameras whose disparity is within `tolerance` pixels of the truth.
    /// Cameras that turned together or apart see all disparities changed by one offset, which doesn't count.
    double rightPixels(double tolerance, const scene::Shot& shot = *shot_, bool anyOffset = false) const {
        std::vector<double> all = errors(shot);
        // The median serves as the common offset, since a few wrong matches hardly move it.
        // Finding it reorders the errors, but only their number matters afterwards.
        const auto middle = all.begin() + static_cast<ptrdiff_t>(all.size() / 2);
        std::nth_element(all.begin(), middle, all.end());
        return shareWithin(tolerance, all, anyOffset ? *middle : 0);
    }

    /// Matches the pair of the last request once more, as its calibration alone brings it onto equal rows.
    void matchUncorrected(const scene::Shot& shot) {
        TovZvkContext& c = *context_;
        c.requestMainImage = &shot.main.image;
        c.requestAuxImage = &shot.aux.image;
        ASSERT_EQ(zvkPrepareRectifyInput(c, 0), Status::ok);
        MatchingStageInput in;
        in.mainLuma = c.rectifiedMainLuma.plane();
        in.mainChroma = c.rectifiedMainChroma.plane<ChromaPair>();
        in.auxLuma = c.rectifiedAuxLuma.plane();
        in.placement = {0, 0, in.mainLuma.width, in.mainLuma.height};
        MatcherParams params;
        MatchingStageOutput result;
        ASSERT_EQ(stereoMatcherRun(c.bandPool, in, params, result), Status::ok);
        // Puts the result where a request leaves its own, with the sign of the offset turned, so
        // that errors() can read it by the same formula. The request's map is lost, so it has to
        // be judged before.
        c.depth.disparityMap8 = result.disparity;
        c.depth.disparityOffset = -result.nextMinD;
        c.depth.disparityRange = result.nextNumD;
    }

    DisparityInputInfo info_;
};

TEST_F(DepthPipeline, MeasuresTheRoom) {
    calibrate();
    ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info_), 0);
    EXPECT_EQ(context_->depth.disparityMap8.cols, 800);
    EXPECT_EQ(context_->depth.disparityMap8.rows, 600);
    EXPECT_GT(rightPixels(1.5), 0.95);
}

TEST_F(DepthPipeline, WorksAtEvenSizes) {
    calibrate();
    // The 375 rows asked for come out as 374, an even number.
    ASSERT_EQ(TOVZVK_SetDispResolution(context_, 4, 3, 500, 375), 0);
    __tag_PXFR_OFFSCREEN main = shot_->main.image, aux = shot_->aux.image;
    // A pitch of 0 has to be taken for rows without gaps. That is only true of frames whose rows
    // have none, hence this check.
    ASSERT_EQ(main.pitches[0], main.width);
    for (__tag_PXFR_OFFSCREEN* const frame : {&main, &aux}) frame->pitches[0] = frame->pitches[1] = 0;
    ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &main, &aux, &info_), 0);
    EXPECT_EQ(context_->depth.disparityMap8.cols, 500);
    EXPECT_EQ(context_->depth.disparityMap8.rows, 374);
    EXPECT_GT(rightPixels(1.5), 0.95);
}

TEST_F(DepthPipeline, MapsFollowTheFramesAndTheCalibration) {
    scene::Rig half = scene::phoneRig(kWidth / 2, kHeight / 2), crossed = *rig_;
    // errors() counts on the distance between the cameras of rig_, so the smaller rig gets the
    // same translation.
    half.translation = rig_->translation;
    half.drift = {};
    crossed.angles = {1, -1.5, 2};
    const scene::Shot small = photograph(scene::livingRoom(), half),
                      turned = photograph(scene::livingRoom(), crossed);
    const struct {
        const char* name;
        const scene::Rig& rig;
        const scene::Shot& shot;
        bool reset;
    } requests[] = {{"small", half, small, false},
                    {"large", *rig_, *shot_, false},
                    {"small after a reset", half, small, true},
                    {"another module", crossed, turned, false}};
    // The requests share one context, so anything kept from an earlier size or calibration would
    // spoil the next map.
    for (const auto& r : requests) {
        SCOPED_TRACE(r.name);
        calibrate(r.rig);
        if (r.reset) {
            ASSERT_EQ(TOVZVK_Reset(context_), 0);
        }
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &r.shot.main.image, &r.shot.aux.image, &info_), 0);
        EXPECT_GT(rightPixels(1.5, r.shot), 0.95);
    }
}

TEST_F(DepthPipeline, TellsBarsFromABareRoom) {
    scene::World fenced = scene::livingRoom();
    // Thin bars at a depth of 800, 90 apart from -225 to 225.
    for (int i = 0; i < 6; ++i)
        fenced.addBox({90.0 * i - 225, 1100, 800}, {25, 3000, 10}, 0, {0.5f, 0.8f, 0.4f});
    const scene::Shot behindBars = photograph(fenced, *rig_);
    calibrate();
    // The bars come first, so the bare room also shows that the flag is taken back.
    for (const scene::Shot* shot : {&behindBars, static_cast<const scene::Shot*>(shot_)}) {
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot->main.image, &shot->aux.image, &info_), 0);
        EXPECT_EQ(context_->depth.faceRegionFlag, shot == &behindBars);
        EXPECT_FALSE(context_->depth.largeRegionFlag);
        EXPECT_GT(rightPixels(1.5, *shot), 0.95);
    }
}

/// A near block with thorns along the frame's upper edge, in pixels of the depth map. Their tips look like
/// the wall behind, and the lower part is plain: nothing there can be matched.
class ThornyBlock {
  public:
    // Thorns can be seen from row 50 on and merge into the block at row 100.
    static constexpr int kTips = 50, kTop = 100;

    explicit ThornyBlock(int thorns) : thorns_(thorns) {
        // The fixed seed gives each run the same texture. Only the upper 150 rows have one, with
        // values from 20 to 109.
        std::mt19937 random(7);
        for (int i = 0; i < kSize * kSize; ++i)
            luma_[static_cast<size_t>(i)] = static_cast<uint8_t>(i < 150 * kSize ? 20 + random() % 90 : 65);
        // The mask has one bit for each pixel, all of them set. Then part() keeps the block from
        // row 100 to 329 and the thorns above it.
        const scene::Photo whole{kSize, luma_.data(), grey_.data(),
                                 std::vector<uint8_t>(kSize * kSize / 8, 255)};
        photo_ = whole.part([this](int x, int y) { return y >= kTop ? y < 330 : isThorn(x, y); });
    }
    // The photo is made from pointers into luma_ and grey_, and a copy would have these buffers at
    // other addresses.
    ThornyBlock(const ThornyBlock&) = delete;

    // The column of the map in the middle of a thorn, counted from 0. Five thorns are 300 / 5 = 60
    // apart, so the first is at 136 + 74 + 30 = 240 and the next at 300.
    int middleOf(int thorn) const { return kLeft + kFirst + apart() / 2 + thorn * apart(); }
    /// Before a bare wall. `focal` is that of the map.
    scene::Shot photograph(const scene::Rig& rig, double focal) const {
        constexpr double kDistance = 700;
        // What one pixel of the map covers at this distance. Scaled by it, each pixel of the photo
        // falls on one of the map.
        const double pixel = kDistance / focal;
        scene::World w = scene::livingRoom();
        w.panels.resize(2);
        // The map's middle is (400, 300), so the photo's middle goes 136 + 224 - 400 = -40 columns
        // and 224 - 300 = -76 rows from there. Its first row then lies on the frame's upper edge,
        // and its rows are those of the map.
        w.addPhoto(photo_, {(kLeft + kSize / 2 - 400) * pixel, (kSize / 2 - 300) * pixel, kDistance},
                   kSize * pixel);
        return scene::photograph(w, rig);
    }

  private:
    static constexpr int kSize = 448, kLeft = 136, kFirst = 74;

    int apart() const { return 300 / thorns_; }
    bool isThorn(int x, int y) const {
        const int from = x - kFirst;
        // Half the width grows from 12 - 0.165 * 50 = 3.75 at row 50 to nearly 12 at row 99.
        // Columns left of the first thorn are ruled out first, as their remainder would be
        // negative.
        return y >= kTips && from >= 0 && from < thorns_ * apart() &&
               std::fabs(from % apart() + 0.5 - apart() / 2.0) < 12 - 0.165 * (kTop - y);
    }

    int thorns_;
    std::vector<uint8_t> luma_ = std::vector<uint8_t>(kSize * kSize);
    std::vector<uint8_t> grey_ = std::vector<uint8_t>(kSize * kSize / 2, 128);
    scene::Photo photo_;
};

/// A network that sees people everywhere, but so faintly that the picture's edges refute it.
struct FaintNetwork : Model<unsigned char> {
    explicit FaintNetwork(const ModelEntry& entry) : Model(entry) { entry_.outputs[0].probability = true; }
    SegStatus init() override { return SegStatus::ok; }
    SegStatus uninit() override { return SegStatus::ok; }
    SegStatus forward(const unsigned char* const*, float* const* outputs, data_format) override {
        // About 0.069 for each pixel, whatever the input is.
        std::fill_n(outputs[0], output(0).size(), 17.5f / 255);
        return SegStatus::ok;
    }
};

/// The map has the thorns' tips wherever the frame's upper edge lies while the images are turned, and whether
/// the scene's top or the surroundings of the face tell of thin things. Parts of people aren't completed, and
/// a plain face takes all of it back if the network doesn't see anybody there.
TEST_F(DepthPipeline, CompletesThornsAlongTheTop) {
    ASSERT_EQ(TOVZVK_InitDeepPortraitSegmentationEngine(context_, 60), 0);
    std::unique_ptr<Model<unsigned char>>& network = context_->segEngine->models[0];
    // The old network's entry is read before the assignment destroys that network.
    network = std::make_unique<FaintNetwork>(network->entry());
    calibrate();
    const struct {
        int thorns, faces;
        __tag_rect face;
        bool largeRegionFlag;
    } cases[] = {{5, 0, {}, false}, {5, 1, {660, 440, 780, 540}, false}, {7, 1, {600, 240, 840, 460}, true}};
    for (const auto& c : cases) {
        const ThornyBlock block(c.thorns);
        const scene::Shot shot = block.photograph(*rig_, rig_->main.focal / 2);
        // The face and its direction have to outlive the four requests below, because info_ only
        // points to them.
        __tag_rect face = c.face;
        int32_t up = 1;
        info_.faces = {&face, &up, c.faces, 0};
        for (const int degree : {0, 90, 180, 270}) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", " << degree);
            info_.imageDegree = degree;
            ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot.main.image, &shot.aux.image, &info_), 0);
            EXPECT_EQ(context_->depth.largeRegionFlag, c.largeRegionFlag);
            EXPECT_EQ(context_->depth.faceRegionFlag, !c.largeRegionFlag);
            // The map keeps the orientation of the frame whatever the degree is, so the same
            // places are looked at each time.
            const ImageMat& map = context_->depth.disparityMap8;
            int completed = 0;
            for (int i = 0; i < c.thorns; ++i) {
                const int x = block.middleOf(i);
                // Six rows above the visible part of a thorn, the photograph shows the wall. Lower
                // levels are nearer, so a level there that is less than 20 above the block's means
                // that the thorn was carried on upwards.
                completed += map.row(ThornyBlock::kTips - 6)[x] < map.row(ThornyBlock::kTop + 20)[x] + 20;
            }
            // The division drops the half, so at least 3 of 5 or 4 of 7 thorns are needed.
            EXPECT_GT(completed, c.thorns / 2);
        }
    }
}

/// Too few matches tell which disparities there are. What is small has to lie in the range that all of them
/// suggested.
TEST_F(DepthPipeline, KeepsSmallNearThingsInABareRoom) {
    scene::World w = scene::livingRoom();
    w.panels.resize(2);
    w.lights.clear();
    for (scene::Panel& p : w.panels) p.contrast = 0;
    for (int i = 0; i < 6; ++i) {
        // Both sets of boxes span the same part of the view, as 2000 / 5000 and 1000 / 2500 are
        // both 0.4, but they do so at two different disparities.
        w.addBox({-2000 + 800.0 * i, -900 + 300.0 * (i % 3), 5000}, {200, 200, 10}, 0, {0.9f, 0.5f, 0.4f});
        w.addBox({-1000 + 400.0 * i, 300 - 200.0 * (i % 3), 2500}, {100, 100, 10}, 0, {0.5f, 0.9f, 0.4f});
    }
    // Its depth of 700 is within the limit of 900 that errors() gets below. Its disparity is about
    // 2500 / 700 = 3.6 times that of the nearer boxes above.
    w.addBox({100, -50, 700}, {60, 60, 10}, 0, {1, 0.8f, 0.5f});
    const scene::Shot shot = photograph(w, *rig_);
    calibrate();
    ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot.main.image, &shot.aux.image, &info_), 0);
    EXPECT_GT(shareWithin(1.5, errors(shot, 900)), 0.9);
}

/// Method 1 compares gradients, and so do the others after it.
TEST_F(DepthPipeline, GoesOnComparingGradientsAfterMethod1) {
    calibrate();
    ImageMat maps[2];
    // Each round measures with method 3 and then merely selects method 1, without a request. That
    // alone has to change the second map, though method 3 is selected again before it.
    for (ImageMat& map : maps) {
        ASSERT_EQ(TOVZVK_SetStereoMatchingMethod(context_, 3), 0);
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info_), 0);
        EXPECT_GT(rightPixels(1.5), 0.95);
        ASSERT_EQ(matCopyTo(context_->depth.disparityMap8, map), Status::ok);
        ASSERT_EQ(TOVZVK_SetStereoMatchingMethod(context_, 1), 0);
    }
    EXPECT_FALSE(std::equal(maps[0].data, maps[0].data + maps[0].total(), maps[1].data));
}

TEST_F(DepthPipeline, FillsCornersFromTheMiddleWhenAsked) {
    calibrate();
    ImageMat maps[2];
    for (const int asked : {0, 1}) {
        ASSERT_EQ(TOVZVK_SetAntiCornerDistortionParam(context_, asked, 0), 0);
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info_), 0);
        EXPECT_EQ(matCopyTo(context_->depth.disparityMap8, maps[asked]), Status::ok);
        EXPECT_GT(rightPixels(1.5), 0.95);
    }
    // The two outer strips have 200 columns together and the middle has 600, yet the strips have
    // to hold more of the differences.
    const auto differences = [&](int left, int right) {
        int count = 0;
        for (int y = 0; y < 600; ++y)
            for (int x = left; x < right; ++x) count += maps[0].row(y)[x] != maps[1].row(y)[x];
        return count;
    };
    // The solver spreads a little of it everywhere.
    EXPECT_GT(differences(0, 100) + differences(700, 800), differences(100, 700));
}

TEST_F(DepthPipeline, GivesUpWhenTheTimeIsOver) {
    calibrate();
    const auto measure = [&] {
        return TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info_);
    };
    // Turns the check on with a budget of 0, so the time is over at once.
    ASSERT_EQ(TOVZVK_SetCheckTimePara(context_, 1, 0), 0);
    EXPECT_EQ(measure(), TOV_OVER_TIME);
    const ImageMat& map = context_->depth.disparityMap8;
    EXPECT_TRUE(std::all_of(map.data, map.data + map.total(), [](uint8_t level) { return level == 0; }));

    // With the check off, the same context has to measure properly again after the request that
    // was broken off.
    ASSERT_EQ(TOVZVK_SetCheckTimePara(context_, 0, 0), 0);
    EXPECT_EQ(measure(), 0);
    EXPECT_GT(rightPixels(1.5), 0.95);
}

TEST_F(DepthPipeline, MatchesRectifiedPairsWithoutACalibration) {
    scene::Rig plain = *rig_;
    // Nothing will rectify these frames, so they have to be taken that way: without distortion, by
    // equal cameras with no angle between them.
    plain.main.k1 = plain.main.k2 = plain.main.k3 = 0;
    plain.aux = plain.main;
    plain.angles = {};
    const scene::Shot pair = photograph(scene::livingRoom(), plain);
    ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &pair.main.image, &pair.aux.image, &info_), 0);
    EXPECT_GT(rightPixels(2.5), 0.9);  // the truth is that of the distorted camera

    // This kind of request takes quarter turns, and 45 degrees isn't one.
    info_.imageDegree = 45;
    EXPECT_EQ(TOVZVK_CalcDisparityMap(context_, &pair.main.image, &pair.aux.image, &info_), TOV_INVALID);
}

TEST_F(DepthPipeline, CorrectsAModuleThatDrifted) {
    // The calibration is that of rig_ and stays so, while the shots below come from cameras that
    // have drifted and zoomed since.
    calibrate();
    const struct {
        scene::Vec3 drift;
        double zoom;
        int degree;
    } cases[] = {{{0.5, 0.5, 0.5}, 1.01, 0},
                 {{-0.4, 0.3, -0.5}, 0.99, 90},
                 {{0.3, -0.5, 0.4}, 0.99, 180},
                 {{-0.5, -0.4, 0.3}, 1.01, 270}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.degree);
        // A new copy for each case, or the zooms would multiply.
        scene::Rig rig = *rig_;
        rig.drift = c.drift;
        rig.aux.focal *= c.zoom;
        const scene::Shot shot = photograph(scene::livingRoom(), rig);
        info_.imageDegree = c.degree;
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot.main.image, &shot.aux.image, &info_), 0);
        EXPECT_GT(rightPixels(1, shot, true), 0.98);
        const __tag_rect& people = context_->depth.segMaskRect;
        EXPECT_TRUE(people.left == 0 && people.top == 0 && people.right == 0 && people.bottom == 0);
        // Proves that the correction did the work: by the calibration alone, fewer than half of
        // the same shot's pixels may be right. It comes last because it replaces the map.
        matchUncorrected(shot);
        EXPECT_LT(rightPixels(1, shot, true), 0.5) << "nothing had to be corrected";
    }
}

TEST_F(DepthPipeline, AlignsPairsWithoutACalibration) {
    scene::Rig rig = *rig_;
    rig.main.k1 = rig.main.k2 = rig.main.k3 = 0;
    rig.aux = rig.main;
    // Has to follow the copy above, so that only the auxiliary camera is zoomed.
    rig.aux.focal *= 1.03;
    rig.angles = {};
    for (const scene::Vec3 turned : {scene::Vec3{0.5, 0.5, 0.5}, scene::Vec3{0, 0, 2}}) {
        rig.drift = turned;
        const scene::Shot shot = photograph(scene::livingRoom(), rig);
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot.main.image, &shot.aux.image, &info_), 0);
        EXPECT_GT(rightPixels(1.5, shot, true), 0.95);
    }
}

TEST_F(DepthPipeline, RefusesPairsThatShowNothingAndSaysWhy) {
    calibrate();
    scene::Frame blank = shot_->main;
    std::fill(blank.pixels.begin(), blank.pixels.end(), uint8_t{128});
    // The copied frame still points to the pixels of shot_, so its planes are moved to its own.
    // The second plane keeps its distance from the first pixel.
    blank.image.planes[0] = blank.pixels.data();
    blank.image.planes[1] = blank.pixels.data() + (shot_->main.image.planes[1] - shot_->main.pixels.data());
    // The logger is a plain function pointer, so the lambda can't capture anything, but it can
    // reach a static. That outlives the test and is cleared in case the test runs again.
    static std::string logged;
    logged.clear();
    ASSERT_EQ(TOVZVK_SetPrintf(context_,
                               [](const char*, const char* format, va_list arguments) {
                                   char line[256];
                                   vsnprintf(line, sizeof line, format, arguments);
                                   logged += line;
                                   return 0;
                               }),
              0);
    EXPECT_EQ(TOVZVK_CalcDisparityMap(context_, &blank.image, &blank.image, &info_), TOV_BAD_DISPARITY);
    ASSERT_EQ(TOVZVK_SetPrintf(context_, nullptr), 0);
    // A blank pair gives no matches where nine are needed, and the log has to say so in exactly
    // these words.
    EXPECT_NE(logged.find("EPRT matches = 0, kept = 0, needed = 9, residual = -1.00 \n"), std::string::npos)
        << logged;
    const ImageMat& map = context_->depth.disparityMap8;
    EXPECT_EQ(map.total(), 800 * 600);
    EXPECT_TRUE(std::all_of(map.data, map.data + map.total(), [](uint8_t level) { return level == 0; }));
}

/// The rig with its auxiliary camera in another direction, in degrees down from the right.
scene::Rig tilted(scene::Rig rig, double degrees) {
    const double angle = degrees * std::numbers::pi / 180;
    // The length stays 20, as errors() expects. 0 degrees give (-20, 0), and 30 degrees give about
    // (-17.3, -10).
    rig.translation = {-20 * std::cos(angle), -20 * std::sin(angle), 0};
    return rig;
}

TEST_F(DepthPipeline, MeasuresAtAnyAngle) {
    const struct {
        double tilt;
        int degree, quarter;
        scene::Vec3 drift;
    } cases[] = {{30, 330, 0, {}},
                 {65, 295, 270, {}},
                 {-150, 330, 0, {}},
                 {-150, 150, 180, {}},
                 {30, 330, 0, {0.4, -0.4, 0.4}}};
    // The turn makes up for the tilt: 30 + 330 is a full circle. At -150, both 150 and 330 lay the
    // baseline along the rows, in opposite directions. The expected quarter is the degree rounded
    // to a quarter turn: 295 gives 270, and 330 gives 0.
    for (const auto& [tilt, degree, quarter, drift] : cases) {
        SCOPED_TRACE(testing::Message() << tilt << ", " << degree);
        scene::Rig rig = tilted(*rig_, tilt);
        rig.drift = drift;
        const scene::Shot shot = photograph(scene::livingRoom(), rig);
        calibrate(rig);
        info_.imageDegree = degree;
        ASSERT_EQ(TOVZVK_FreeMemAfterCalDepth(context_), 0);
        ASSERT_EQ(TOVZVK_CalcDisparityMap_Diagonal(context_, &shot.main.image, &shot.aux.image, &info_), 0);
        EXPECT_EQ(context_->maps.rectifiedRotation, quarter);
        EXPECT_EQ(context_->depth.disparityMap8.cols, 800);
        EXPECT_EQ(context_->depth.disparityMap8.rows, 600);
        // A drift may shift all disparities by one offset, so only the case that has one is
        // allowed it.
        EXPECT_GT(rightPixels(1.5, shot, drift != scene::Vec3{}), 0.95);
    }
}

TEST_F(DepthPipeline, SmallFramesMayLieAskew) {
    // Turned, they need maps that are larger than they are.
    const scene::Rig rig = tilted(scene::phoneRig(640, 360), 44);
    const scene::Shot shot = photograph(scene::livingRoom(), rig);
    calibrate(rig);
    info_.imageDegree = 316;
    EXPECT_EQ(TOVZVK_CalcDisparityMap_Diagonal(context_, &shot.main.image, &shot.aux.image, &info_), 0);
    // At 44 degrees the frame spans about 640 * 0.695 + 360 * 0.719 = 704 rows, more than its
    // longer side.
    EXPECT_GT(context_->maps.mainMapSize.height, 640);
    // The result keeps the size of the frame, even though the maps on the way to it are larger.
    EXPECT_EQ(context_->depth.disparityMap8.rows, 360);
}

TEST_F(DepthPipeline, AnyAngleNeedsACalibrationThatAgrees) {
    const auto measure = [&](int degree) {
        info_.imageDegree = degree;
        return TOVZVK_CalcDisparityMap_Diagonal(context_, &shot_->main.image, &shot_->aux.image, &info_);
    };
    EXPECT_EQ(measure(10), TOV_INVALID);
    calibrate();
    // The cameras lie side by side, so these turns take the baseline too far from the rows. The 10
    // degrees below are still accepted.
    EXPECT_EQ(measure(45), tov::code(Status::outOfRange));
    EXPECT_EQ(measure(90), tov::code(Status::outOfRange)) << "the baseline lies along the rows";
    const ImageMat& map = context_->depth.disparityMap8;
    EXPECT_EQ(map.total(), 800 * 600);
    EXPECT_TRUE(std::all_of(map.data, map.data + map.total(), [](uint8_t level) { return level == 0; }));

    // The time budget is for upright pictures, and each kind of request makes its own maps.
    ASSERT_EQ(TOVZVK_SetCheckTimePara(context_, 1, 0), 0);
    info_.imageDegree = 0;
    EXPECT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info_),
              TOV_OVER_TIME);
    // The budget of 0 still applies, and this request has to ignore it.
    EXPECT_EQ(measure(10), 0);
    EXPECT_GT(rightPixels(1.5), 0.95);
    ASSERT_EQ(TOVZVK_SetCheckTimePara(context_, 0, 0), 0);
    info_.imageDegree = 0;
    // Upright and diagonal requests take turns from here on. Each has to be right straight after
    // the other, which fails if it goes on with the other's maps.
    EXPECT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info_), 0);
    EXPECT_GT(rightPixels(1.5), 0.95);
    EXPECT_EQ(measure(10), 0);
    EXPECT_GT(rightPixels(1.5), 0.95);
}

}  // namespace
}  // namespace tov
