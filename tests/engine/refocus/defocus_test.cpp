/*
 * Runs the three defocus renderers on a textured portrait and checks what stays sharp, how far the
 * blur spreads and where lights appear. The Rendering constructor fills the RefocusObject up to
 * its blur levels and points its destination at two images of its own. A test then overwrites
 * single maps or working images and calls finish(), which must use the same method as the
 * constructor. The results are compared with the source, with the working images or with a
 * smoothing done separately.
 */
#include "engine/refocus/defocus.h"

#include <cstdlib>
#include <cstring>
#include <random>

#include "engine/refocus/kernel_setup.h"
#include "engine/refocus/level_map.h"
#include "engine/refocus/portrait_fixture.h"
#include "mat/image_desc.h"
#include "mat/smooth.h"

namespace tov {
namespace {

using test::filled;
using test::paint;
using test::Portrait;

/// A portrait with fine texture everywhere, up to its blur levels.
struct Rendering {
    Rendering(int refocusMethod, bool bigBokeh, int shineMode = 0) : method(refocusMethod) {
        // The fixed seed gives every Rendering the same texture. It is added before prepare(), so
        // whatever is derived from the portrait carries it too.
        std::mt19937 random(3);
        for (int i = 0; i < p.luma.total(); ++i) p.luma.data[i] += random() % 60;
        for (int i = 0; i < 2 * p.chroma.total(); ++i) p.chroma.data[i] += random() % 60;
        matCreate(luma, p.luma.rows, p.luma.cols, kU8);
        matCreate(chroma, p.chroma.rows, p.chroma.cols, kU8C2);
        r.pool = pool;
        r.settings.refocusMethod = method;
        r.settings.bigBokeh = bigBokeh;
        r.settings.shineMode = shineMode;
        r.faces = {&p.face, 1};
        EXPECT_EQ(p.prepare(r), Status::ok);
        EXPECT_EQ(setupKernels(r, 101), Status::ok);
        // The focus is the normalized depth at one point of the portrait, so depthNorm has to be
        // filled before the blur map is built around it.
        const uint8_t focus = r.depthNorm.row(200)[160];
        EXPECT_EQ((method == 0   ? buildBlurMapDefault
                   : method == 1 ? buildBlurMapDS
                                 : buildBlurMapTP)(r, focus),
                  Status::ok);
        r.dstImage = twoPlaneAsImageNv21(luma.plane(), chroma.plane<ChromaPair>());
    }
    Status finish() {
        return (method == 0 ? renderDefocusDefault : method == 1 ? renderDefocusDS : renderDefocusTP)(r);
    }

    int method;
    test::Pool pool;
    Portrait p;
    ImageMat luma, chroma;
    RefocusObject r;
};

// Only method 1 is also run with big bokeh, which works at a quarter of the picture's size instead
// of half.
constexpr struct {
    int method;
    bool big;
} kForms[] = {{0, false}, {1, false}, {1, true}, {2, false}};

/// How many pixels of an area differ.
template <class Pixel>
int changed(const ImageMat& a, const ImageMat& b, __tag_rect area) {
    // Whole pixels are compared, so a chroma pair counts once even if both of its bytes differ.
    // The right and bottom edges are excluded.
    int count = 0;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x)
            count += std::memcmp(a.row<Pixel>(y) + x, b.row<Pixel>(y) + x, sizeof(Pixel)) != 0;
    return count;
}

TEST(Defocus, KeepsWhatBelongsToTheSubject) {
    for (const auto& form : kForms) {
        SCOPED_TRACE(testing::Message() << "method " << form.method << (form.big ? ", big" : ""));
        Rendering d(form.method, form.big);
        // The refinement has given a piece of the wall to the person. Its lower half is full of depth edges.
        const int scale = form.big ? 1 : 2;  // from the depth map to the working size
        // In the full picture, four times the depth map, this patch covers columns 80 to 280 and
        // rows 80 to 320, with depth edges from row 200 on. The areas compared below keep 10
        // pixels or more away from these limits.
        paint(d.r.subjectWeight, {20, 20, 70, 80}, 255);
        paint(d.r.refinedArea, {scale * 20, scale * 20, scale * 70, scale * 80}, 255);
        paint(d.r.depthEdgeMap, {scale * 20, scale * 50, scale * 70, scale * 80}, 255);
        ASSERT_EQ(d.finish(), Status::ok);
        EXPECT_EQ(changed<uint8_t>(d.luma, d.p.luma, {100, 100, 260, 190}), 0);
        // At half size these rows stand for 100 to 300, so colours must survive in both halves of
        // the patch.
        EXPECT_EQ(changed<ChromaPair>(d.chroma, d.p.chroma, {50, 50, 130, 150}), 0);
        // Without lights to paint, what the edges leave rough is smoothed on the subject, too, and colours
        // come back before the picture is enlarged.
        const bool plain = form.method == 0;
        // The area has 160 * 90 = 14400 pixels. Method 0 must change more than 10000 of them, the
        // others may not.
        EXPECT_EQ(changed<uint8_t>(d.luma, d.p.luma, {100, 210, 260, 300}) > 10000, plain);
        EXPECT_EQ(changed<ChromaPair>(d.r.blurChroma, d.r.workChroma, {25, 25, 33, 37}) == 0, plain);
    }
}

/// One blur makes a line an even disk, the second one a hill that reaches as far.
TEST(Defocus, BlursAgainWhatItHasBlurredOnce) {
    for (const int method : {0, 1, 2}) {
        Rendering d(method, false);
        // The working picture is replaced after the blur map was built, so the levels still come
        // from the portrait.
        matSetTo(d.r.workLuma, {{50}});
        paint(d.r.workLuma, {60, 20, 64, 80}, 250);
        ASSERT_EQ(d.finish(), Status::ok);
        // The second point lies 40 columns left of the line's middle. Both must be brighter than
        // the ground of 50, but only method 2 may show a clear slope between them.
        const int middle = d.r.blurLuma.row(50)[62], aside = d.r.blurLuma.row(50)[22];
        EXPECT_GT(middle, 54);
        EXPECT_GT(aside, 51);
        EXPECT_EQ(middle - aside > 4, method == 2) << method;
    }
}

TEST(Defocus, LeavesNoFringeAroundSharpThings) {
    for (const auto& form : kForms) {
        Rendering d(form.method, form.big, 1);
        ASSERT_EQ(d.finish(), Status::ok);
        // Sums the steps between neighbouring rows in three columns. Surviving texture makes them
        // large, while background smeared over the edge of the body would make them small or
        // uneven.
        const auto roughness = [&](int left) {
            int sum = 0;
            for (int y = 700; y < 900; ++y)
                for (int x = left; x < left + 3; ++x)
                    sum += std::abs(d.luma.row(y)[x] - d.luma.row(y + 1)[x]);
            return sum;
        };
        EXPECT_LT(roughness(361), roughness(400) / 4)
            << form.method << " " << form.big;  // the body begins at 360
    }
}

TEST(Defocus, PaintsLightsUnlessTheBlurItselfSpreadsThem) {
    for (const auto& form : kForms) {
        Rendering d(form.method, form.big);
        if (form.method != 0) paint(d.r.lightGains, {36, 36, 48, 48}, 90);
        ASSERT_EQ(d.finish(), Status::ok);
        // The patch of gains is centred on 42 in the working size: 4 * 42 = 168 in the full
        // picture for big bokeh, 2 * 42 = 84 otherwise.
        const int at = form.big ? 168 : 84;
        EXPECT_EQ(d.luma.row(at)[at] > 200, form.method != 0) << form.method << " " << form.big;
    }
}

TEST(Defocus, SmoothsPicturesBlurredAtAQuarterOfTheirSize) {
    for (const int shineMode : {0, 1}) {
        Rendering d(1, true, shineMode);
        matSetTo(d.r.blurLevelMap, {{1}});  // nothing but that
        ASSERT_EQ(d.finish(), Status::ok);
        ImageMat smooth = filled(d.r.workLuma.rows, d.r.workLuma.cols, kU8, 0);
        // The shine mode chooses between three and five taps. The match must be exact over the
        // whole picture, borders included.
        ASSERT_EQ((shineMode ? blur3Tap : blur5Tap)(nullptr, d.r.workLuma.plane(), smooth.plane()),
                  Status::ok);
        EXPECT_EQ(changed<uint8_t>(d.r.blurLuma, smooth, {0, 0, smooth.cols, smooth.rows}), 0);
    }
}

}  // namespace
}  // namespace tov
