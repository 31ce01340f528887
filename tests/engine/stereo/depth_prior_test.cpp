// Matching with a depth camera: a pair with a blank wall, and the passes that take disparities back.
#include "engine/stereo/depth_prior.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <tuple>

#include "engine/stereo/prior_planes.h"
#include "engine/stereo/prior_refine.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 320, kHeight = 200;

// Makes an 8-bit image with one value throughout. The size is given as width, height, while
// matCreate takes rows first.
ImageMat plane(int width, int height, int value = 0) {
    ImageMat m;
    matCreate(m, height, width, kU8);
    matSetTo(m, {{static_cast<double>(value)}});
    return m;
}
// Sets the pixels from left and top up to, but not including, right and bottom. Nothing is
// clipped, so the rectangle must lie within the image.
void fill(ImageMat& m, __tag_rect r, int value) {
    for (int y = r.top; y < r.bottom; ++y) std::fill(m.row(y) + r.left, m.row(y) + r.right, uint8_t(value));
}

/// A textured wall, and a nearer blank beam from side to side whose distance the pair can't tell.
struct BlankBeam {
    static constexpr int kWall = 10, kBeam = 24;
    static constexpr __tag_rect kAt{0, 50, kWidth, 150};
    ImageMat main = plane(kWidth, kHeight), aux = plane(kWidth, kHeight);
    ImageMat chroma = plane(kWidth, kHeight / 2, 128);
    ImageMat depth = plane(kWidth / 2, kHeight / 2);

    // The auxiliary view shows at x what the main view has at x + 10, which makes the wall's
    // disparity 10. Its last 10 columns look past the main view and get noise of their own.
    BlankBeam() {
        std::mt19937 random(7);
        const auto noise = [&] { return static_cast<uint8_t>(40 + random() % 120); };
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) main.row(y)[x] = noise();
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                aux.row(y)[x] = x + kWall < kWidth ? main.row(y)[x + kWall] : noise();
        // Drawn over both views after the wall, at the same rows and full width. As it looks the
        // same at any shift, its disparity of 24 is present in the depth plane but not in the
        // pair.
        fill(main, kAt, 200);
        fill(aux, kAt, 200);
        // Depth is stored as distance, the inverse of disparity: 960 / 10 = 96 for the wall and
        // 960 / 24 = 40 for the beam. Both divide evenly, and prior() passes the same 960 as its
        // scale, so the predictions are exact.
        const auto level = [](int disparity) { return 960 / disparity; };
        fill(depth, {0, 0, depth.cols, depth.rows}, level(kWall));
        fill(depth, {kAt.left / 2, kAt.top / 2, kAt.right / 2, kAt.bottom / 2}, level(kBeam));
    }

    // The planes point into this object's images, so it has to outlive the input.
    MatchingStageInput input() const {
        MatchingStageInput in;
        in.mainLuma = main.plane();
        in.auxLuma = aux.plane();
        in.mainChroma = {reinterpret_cast<const ChromaPair*>(chroma.data), kWidth / 2, kHeight / 2, kWidth};
        in.placement = {0, 0, kWidth, kHeight};
        return in;
    }
    /// How many of the beam's visible pixels are found at its disparity.
    double found(const MatcherPriorRecord* prior) const {
        MatchingStageInput in = input();
        in.prior = prior;
        MatcherParams params;
        EXPECT_EQ(stereoMatchParamsInit(params, 4), Status::ok);
        setDisparityRange(params, 0, 60);
        test::Pool workers;
        MatchingStageOutput result;
        EXPECT_EQ(stereoMatcherRun(workers, in, params, result), Status::ok);
        int right = 0;
        // Pixels of the beam left of column 24 have their counterpart outside the auxiliary view,
        // so they don't count.
        for (int y = kAt.top; y < kAt.bottom; ++y)
            for (int x = kBeam; x < kWidth; ++x) {
                // Level 0 means that no disparity was found. Otherwise 255 stands for nextMinD,
                // and lower levels for larger disparities across nextNumD.
                const int l = result.disparity.row(y)[x];
                right += l && std::abs(result.nextMinD + (255 - l) / 255.0 * result.nextNumD - kBeam) <= 1;
            }
        // The beam is 100 rows high, so this is the fraction of its visible pixels.
        return right / (100.0 * (kWidth - kBeam));
    }
    MatcherPriorRecord prior() const {
        MatcherPriorRecord p;
        p.depthPlane = depth.plane();
        p.depthScale = 960;
        return p;
    }
};

TEST(MatcherPriorRecord, DecidesWhereThePairIsBlank) {
    const BlankBeam scene;
    MatcherPriorRecord prior = scene.prior();
    EXPECT_LT(scene.found(nullptr), 0.1);
    EXPECT_GT(scene.found(&prior), 0.85);  // the rest lies near the steps in depth

    // Light that dazzles the camera on the whole beam makes its depth worthless.
    ImageMat infrared = plane(kWidth / 2, kHeight / 2);
    const ImageMat confidence = plane(kWidth / 2, kHeight / 2, 32);
    // The depth plane has half the size, where the beam covers rows 25 to 74. The bright patch
    // lies well inside it, yet the whole beam has to lose its depth for the result to drop below a
    // tenth.
    fill(infrared, {40, 30, 120, 70}, 255);
    prior.secondPlane = infrared.plane();
    prior.confidencePlane = confidence.plane();
    EXPECT_LT(scene.found(&prior), 0.1);
}

TEST(MatcherPriorRecord, IsDroppedWhenItMisleads) {
    BlankBeam scene;
    // The pair shows disparity 10 almost everywhere; a prediction of 20 there can't be right.
    const auto wall = static_cast<int>(960 / BlankBeam::kWall);
    // The wall now predicts 960 / 48 = 20 instead of 10, while the beam keeps its correct 40. The
    // beam must be lost all the same: the prior is rejected as a whole, not just where it
    // contradicts the pair.
    for (int y = 0; y < scene.depth.rows; ++y)
        for (int x = 0; x < scene.depth.cols; ++x)
            scene.depth.row(y)[x] = static_cast<uint8_t>(scene.depth.row(y)[x] == wall ? 48 : 40);
    const MatcherPriorRecord prior = scene.prior();
    EXPECT_LT(scene.found(&prior), 0.1);
}

TEST(MatcherPriorRecord, RefusesPlanesThatDoNotFit) {
    const BlankBeam scene;
    MatchingStageInput in = scene.input();
    MatcherPriorRecord prior = scene.prior();
    in.prior = &prior;
    MatcherParams params;
    MatchingStageOutput result;
    prior.depthPlane.width = 0;
    EXPECT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::invalid);
    // Restored first, so that the next refusal can come from the second plane alone. That one has
    // the size of the frame, twice that of the depth plane.
    prior = scene.prior();
    prior.secondPlane = scene.main.plane();
    EXPECT_EQ(stereoMatcherRun(nullptr, in, params, result), Status::invalid);
}

TEST(MatcherPriorRecord, MarksDepthEdges) {
    // Steps to the right and down: alone, and together.
    const struct {
        int right, down;
        bool edge;
    } cases[] = {{4, 0, false}, {5, 0, true}, {4, 2, true}, {3, 3, false}, {0, 5, true}, {200, 200, true}};
    // Pixel (30, 20) sits at the corner: its right neighbour differs by the first step, the one
    // below by the second. The cases fit a bound on the sum of squares: 4 and 2 give 20 and count,
    // 3 and 3 give 18 and don't, though both pairs add up to 6.
    for (const auto& c : cases) {
        ImageMat depth = plane(60, 40, 20), edges;
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 60; ++x)
                if (x > 30 || y > 20)
                    depth.row(y)[x] = static_cast<uint8_t>(20 + (x > 30 ? c.right : c.down));
        ASSERT_EQ(priorEdgeMask(nullptr, depth.plane(), 20, edges), Status::ok);
        EXPECT_EQ(edges.row(20)[30] == 255, c.edge) << c.right << ", " << c.down;
        // The mask is wider than the step itself. Between columns 30 and 31 it reaches up to
        // column 38, and column 39 stays clear. Row 5 is too far from the lower step to be marked
        // by it.
        EXPECT_EQ(edges.row(5)[38] == 255, c.right >= 5);
        EXPECT_EQ(edges.row(5)[39], 0);
    }
}

TEST(MatcherPriorRecord, TrustsSmoothDepthOnly) {
    ImageMat depth = plane(200, 100, 60), weight;
    std::mt19937 random(3);
    for (int y = 0; y < 100; ++y)
        for (int x = 100; x < 200; ++x) depth.row(y)[x] = random() % 2 ? 50 : 70;  // variance 100
    // A single pixel without depth inside the smooth half, which must get no weight although its
    // surroundings are even.
    depth.row(50)[30] = 0;
    ASSERT_EQ(priorSmoothnessWeight(nullptr, depth.plane(), plane(200, 100, 128), weight), Status::ok);
    EXPECT_EQ(weight.row(20)[60], 255);
    EXPECT_NEAR(weight.row(50)[160], 94, 8);
    EXPECT_EQ(weight.row(50)[30], 0);
}

TEST(MatcherPriorRecord, DistrustsSurfacesThatDazzle) {
    const struct {
        int spot, confidence;
        bool dazzles;
    } cases[] = {{20, 32, true}, {20, 64, false}, {15, 32, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.spot << " pixels, confidence " << c.confidence);
        ImageMat depth = plane(100, 60, 50), infrared = plane(100, 60), usable;
        // The spot lies on depth 50. A difference of 3 still belongs to that surface, a difference
        // of 4 doesn't.
        fill(depth, {0, 40, 60, 60}, 53);   // still the surface with the spot
        fill(depth, {60, 0, 100, 60}, 54);  // behind it
        fill(infrared, {10, 10, 10 + c.spot, 10 + c.spot}, 255);
        ASSERT_EQ(secondMapOcclusionMask(nullptr, depth.plane(), infrared.plane(),
                                         plane(100, 60, c.confidence).plane(), usable),
                  Status::ok);
        // A spot of 20 x 20 pixels with low confidence halves the trust in the whole surface, even
        // at (50, 50), far from the spot. A higher confidence, or a spot of 15 x 15, leaves
        // everything usable.
        EXPECT_EQ(usable.row(20)[20], c.dazzles ? 127 : 255);
        EXPECT_EQ(usable.row(50)[50], c.dazzles ? 127 : 255);
        EXPECT_EQ(usable.row(50)[80], 255);
    }
}

/// What the matcher has at hand when it asks the depth camera: a flat, bright picture at disparity 10 all
/// over, with half the rows.
struct Refined {
    static constexpr int kMinD = -5, kNumD = 64;
    MatchingStageInput in;
    MatcherParams params{.method = 4, .minD = kMinD, .numD = kNumD, .scaleRows = 0.5f};
    MatcherPriorRecord prior;
    ImageMat depth, edges;
    // Has to stay the last member: members are initialised in the order of their declaration, and
    // the initialiser of this one reads the input and the parameters.
    MatchRun run;

    Refined(int width, int height)
        : depth(plane(width, height, 60)),
          edges(plane(width, height)),
          run{.pool = nullptr,
              .in = in,
              .params = params,
              .frame = {width, height},
              .work = {width, height / 2}} {
        EXPECT_EQ(buildResampleIndexTables(run.frame, run.work, run.tables), Status::ok);
        run.mainSmooth = plane(width, height, 150);
        // A view of the smoothed picture, not a copy, so tests that repaint mainSmooth change what
        // is seen here too.
        run.main = run.mainSmooth.plane();
        run.texture = plane(width, height / 2);
        matCreate(run.disparityChecked, height / 2, width, kS16);
        matCreate(run.uniquenessQ14, height / 2, width, kU16);
        matSetTo(run.uniquenessQ14, {{1000}});
        find({0, 0, width, height}, 10);
        // With depth 60 everywhere this predicts 600 / 60 = 10, the disparity that the matcher is
        // said to have found. Tests then disturb one or the other.
        prior.depthScale = 600;
        prior.depthPlane = depth.plane();
    }
    /// In pixels of the frame.
    void find(__tag_rect r, int disparity) {
        // Working rows are half as many, so a rectangle needs an even top and bottom to be hit
        // exactly. Rows 20 to 22 fill working row 10, while rows 20 to 21 would fill none.
        // Disparities are kept in sixteenths.
        for (int y = r.top / 2; y < r.bottom / 2; ++y)
            std::fill(run.disparityChecked.row<int16_t>(y) + r.left,
                      run.disparityChecked.row<int16_t>(y) + r.right, static_cast<int16_t>(disparity * 16));
    }
    int found(int x, int y) const { return run.disparityChecked.row<int16_t>(y / 2)[x]; }
    PriorPlanes planes() const { return {depth.plane(), edges.plane()}; }
};

// Codes for invalid pixels depend on the smallest disparity of the range, so these hold for runs
// made by Refined.
constexpr int16_t kShadow = invalidCode(Refined::kMinD, Invalid::depthShadow);
constexpr int16_t kConflict = invalidCode(Refined::kMinD, Invalid::priorConflict);

TEST(MatcherPriorRecord, FindsWhatTheDepthCameraCannotSee) {
    // An upright post with disparity 30 before a wall with disparity 10, both turned with the camera. The
    // depth camera, to the right of the main one, misses 20 pixels of the wall on the post's left side. There
    // the matcher has found the post.
    for (int degree = 0; degree < 360; degree += 90) {
        SCOPED_TRACE(degree);
        const bool upright = degree % 180 == 0;
        Refined r(upright ? 200 : 120, upright ? 120 : 200);
        const auto turned = [&](__tag_rect a) {
            // Makes a quarter turn per step and swaps the sides for the next one. After one turn
            // the post {100, 0, 140, 120} is {0, 100, 120, 140}, a bar from side to side in a
            // frame 120 wide.
            for (int i = 0, height = 120, width = 200; i < degree; i += 90, std::swap(width, height))
                a = {height - a.bottom, a.left, height - a.top, a.right};
            return a;
        };
        const __tag_rect post = turned({100, 0, 140, 120}), gap = turned({80, 0, 100, 120});
        r.prior.focal = 100;
        // The direction to the depth camera turns along with the scene. Without that, the gap
        // would be on the wrong side of the post to be its shadow.
        const std::pair<float, float> baselines[] = {{192, 0}, {0, 192}, {-192, 0}, {0, -192}};
        std::tie(r.prior.baselineX, r.prior.baselineY) = baselines[degree / 90];
        // Depth 20 predicts 600 / 20 = 30 for the post, and 0 marks the gap as unseen. The
        // matcher's 30 in the gap is the post's disparity spread onto the wall.
        fill(r.depth, post, 20);
        fill(r.depth, gap, 0);
        r.find(post, 30);
        r.find(gap, 30);
        ASSERT_EQ(depthShadowInvalidate(r.run, r.prior, r.planes()), Status::ok);
        for (int y = 0; y < r.run.frame.height; ++y)
            for (int x = 0; x < r.run.frame.width; ++x) {
                const auto in = [&](__tag_rect a, int rim) {
                    return x >= a.left + rim && x < a.right - rim && y >= a.top + rim && y < a.bottom - rim;
                };
                // Within 5 pixels of the gap's border either outcome is accepted. Outside the gap
                // nothing may be invalidated, so at least the wall's 10 * 16 = 160 must remain.
                if (in(gap, 5)) {
                    ASSERT_EQ(r.found(x, y), kShadow) << x << ", " << y;
                } else if (!in(gap, 0)) {
                    ASSERT_GE(r.found(x, y), 160) << x << ", " << y;
                }
            }
    }
}

TEST(MatcherPriorRecord, KeepsWhatNoShadowExplains) {
    // A gap beside the post as wide as the step of 20 in disparity, and below it one that is too wide.
    Refined r(200, 120);
    r.prior.focal = 100;
    r.prior.baselineX = 192;
    fill(r.depth, {100, 0, 140, 120}, 20);
    fill(r.depth, {80, 0, 100, 60}, 0);
    fill(r.depth, {70, 60, 100, 120}, 0);
    r.find({70, 0, 140, 120}, 30);
    // Working row 10 is row 20 of the frame. This makes a single pixel in the gap textured enough
    // for the matcher's result to be believed.
    r.run.texture.row(10)[85] = kFlatTexture + 1;
    r.find({92, 20, 93, 22}, 29);
    ASSERT_EQ(depthShadowInvalidate(r.run, r.prior, r.planes()), Status::ok);
    EXPECT_EQ(r.found(95, 20), kShadow);
    EXPECT_EQ(r.found(85, 20), 30 * 16);  // the picture shows something there
    EXPECT_EQ(r.found(92, 20), 29 * 16);  // behind the post
    // The lower gap is 30 pixels wide, more than the step in disparity from 10 to 30 can hide, so
    // it is left alone.
    EXPECT_EQ(r.found(90, 90), 30 * 16);
}

TEST(MatcherPriorRecord, TakesBrightHolesForFar) {
    Refined r(400, 300);
    fill(r.depth, {0, 0, 400, 150}, 0);  // the sky
    r.find({0, 0, 100, 300}, 40);        // near, on both sides of the horizon
    fill(r.run.mainSmooth, {0, 0, 50, 300}, 80);
    fill(r.run.mainSmooth, {60, 0, 100, 300}, 255);
    // Rectangles may reach far outside the frame or be inside out, as the last one is. None of
    // them covers a pixel checked below.
    const __tag_rect people[] = {{-50, -50, 1000, 20}, {380, 290, 5000, 5000}, {90, 90, 80, 80}};
    r.prior.people = people;
    r.prior.peopleCount = 3;
    ASSERT_EQ(disparityRefineChain(r.run, r.prior, r.planes()), Status::ok);
    // Brightness 150, no depth, and a disparity of 40: too bright a hole to be something near.
    EXPECT_EQ(r.found(55, 50), kConflict);
    EXPECT_EQ(r.found(20, 50), 640);  // too dark to be sure
    // The disparity at a dark pixel is kept, but its uniqueness is halved from 1000.
    EXPECT_EQ(r.run.uniquenessQ14.row<uint16_t>(25)[20], 500);
    EXPECT_EQ(r.found(55, 250), 640);  // has a depth
    EXPECT_EQ(r.found(200, 50), 160);  // isn't near

    // Only where both regions meet; they may reach beyond the camera's frame.
    Refined part(400, 300);
    fill(part.depth, {0, 0, 400, 150}, 0);
    part.find({0, 0, 100, 300}, 40);
    // They meet from column 20 and row 40 on. Of the pixels checked below, the first lies in both
    // regions and the other two in one each.
    const __tag_rect regions[] = {{-10, 40, 5000, 5000}, {20, -10, 5000, 5000}};
    part.prior.regionRects = regions;
    ASSERT_EQ(disparityRefineChain2(part.run, part.prior, part.planes()), Status::ok);
    EXPECT_EQ(part.found(50, 50), kConflict);
    EXPECT_EQ(part.found(10, 50), 640);
    EXPECT_EQ(part.found(50, 30), 640);
}

TEST(MatcherPriorRecord, FlattensFlatScenes) {
    const struct {
        int depth, other;  // of a quarter of the frame
        bool flat;
    } cases[] = {{60, 62, true}, {60, 80, false}, {100, 100, false}, {60, 0, false}};
    for (const auto& c : cases) {
        Refined r(200, 100);
        r.prior.depthScale = 600;
        fill(r.depth, {0, 0, 200, 100}, c.depth);
        fill(r.depth, {0, 0, 50, 100}, c.other);
        r.find({0, 0, 50, 100}, 14);
        // Disparity -50 lies below the range, which starts at -5, so these rows count as invalid.
        // They must neither enter the average nor be filled by it.
        r.find({0, 0, 200, 10}, -50);
        ASSERT_EQ(flatSceneCollapse(r.run, r.prior, 0, r.planes()), Status::ok);
        // A flat scene gets the average of its valid disparities: a quarter at 14 and the rest at
        // 10 make 11, or 176 in sixteenths. Otherwise the 14 * 16 = 224 and 10 * 16 = 160 stay.
        EXPECT_EQ(r.found(10, 50), c.flat ? 176 : 224) << c.depth << ", " << c.other;
        EXPECT_EQ(r.found(100, 50), c.flat ? 176 : 160);
        EXPECT_EQ(r.found(10, 5), -800);
    }

    // A depth camera that covers less of the frame.
    Refined half(200, 100);
    fill(half.depth, {100, 0, 200, 100}, 0);
    half.find({0, 0, 50, 100}, 14);
    // The regions meet in the left half of the frame, the part that still has a depth.
    const __tag_rect regions[] = {{0, 0, 100, 100}, {-5, 0, 100, 200}};
    half.prior.regionRects = regions;
    ASSERT_EQ(flatSceneCollapse(half.run, half.prior, 0, half.planes()), Status::ok);
    EXPECT_EQ(half.found(10, 50), 224);
    ASSERT_EQ(flatSceneCollapseInRects(half.run, half.prior, 0, half.planes()), Status::ok);
    // The average still runs over the whole frame. The left half alone, with as many pixels at 14
    // as at 10, would give 12 * 16 = 192.
    EXPECT_EQ(half.found(10, 50), 176);
}

}  // namespace
}  // namespace tov
