/*
 * Runs whole shots of synthetic exposures through the HDR entry points and judges the pixels that
 * come back, mostly against an untouched twin of the scene. One route prepares frames with
 * KME_PostProcessFrames and then calls RunHDR, which `shoot` joins. The other merges into light
 * with KME_AlignHighDynamicRangeImage and renders that with KME_TonemapHighDynamicRangeImage on
 * the same context. Image structs are views whose plane pointers lead into pixels owned elsewhere,
 * so owners must outlive the calls, and many calls write over their input. The measuring helpers
 * read NV21, so other layouts are converted back first.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "imgproc/image/layout.h"
#include "support/fail.h"
#include "support/hdr/mosaic.h"
#include "support/hdr/sunlit_room.h"
#include "support/tight_image.h"
#include "tovalin/toolkit/hdr_images.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::Context;
using test::ManyFrames;

// The vector is const, but the planes it points to are not: the picture lands in the frames
// themselves. A caller that needs the input afterwards has to build or copy it beforehand.
int32_t shoot(KmeExpContext* c, const std::vector<__tag_PXFR_OFFSCREEN>& frames,
              KmeProgressCallback progress = nullptr, void* userData = nullptr) {
    // RunHDR depends on what the preparation leaves in the context and answers TOV_INVALID without
    // it. A failed preparation is returned as it is, so a caller can't tell from the status alone
    // which of the two calls refused.
    const auto count = static_cast<int32_t>(frames.size());
    const int32_t status = KME_PostProcessFrames(nullptr, c, frames.data(), count, nullptr);
    return status != TOV_OK
               ? status
               : RunHDR(nullptr, c, frames.data(), 0, count, nullptr, 0, 0, 0, progress, userData);
}

// Fits layouts whose plane 0 holds one byte of luma per pixel. In packed ones such as YUYV the
// index would hit chroma, which is why those go through Converted first.
int lumaAt(const __tag_PXFR_OFFSCREEN& f, int x, int y) { return f.planes[0][y * f.pitches[0] + x]; }

using test::Mosaic;
using test::Part;

// Has two meanings: with `from` 0 it is the mean level, otherwise the share of pixels at or above
// `from`, between 0 and 1. Levels 255, 251, 100 and 0 give 151.5, but 0.5 with `from` 250. Right
// and bottom are exclusive, and an empty part divides zero by zero.
double meanOf(const __tag_PXFR_OFFSCREEN& f, Part p, int from = 0) {
    double sum = 0;
    for (int y = p.top; y < p.bottom; ++y)
        for (int x = p.left; x < p.right; ++x) sum += from ? lumaAt(f, x, y) >= from : lumaAt(f, x, y);
    return sum / ((p.right - p.left) * (p.bottom - p.top));
}

TEST(RunHdr, ShowsShadowAndSunInOnePicture) {
    // The same arguments give the same pixels, so `before` still shows the input once the run has
    // written over `f`.
    const ManyFrames f = test::sunlitRoom(1200, 900, test::handHeldExposures()),
                     before = test::sunlitRoom(1200, 900, test::handHeldExposures());
    const Context c = test::makeContext();
    c->toneParams.toneLevel = 40;
    ASSERT_EQ(shoot(c.get(), f.frames), TOV_OK);
    constexpr Part shadow = {100, 500, 500, 800}, sun = {900, 20, 1180, 300};
    EXPECT_GT(meanOf(before.frames[0], sun, 250), 0.1) << "the reference has lost much there";
    // With 250 as the last argument both sides are shares of nearly white pixels: if 0.3 of the
    // reference's sun was lost, less than 0.03 may be in the picture.
    EXPECT_LT(meanOf(f.frames[0], sun, 250), 0.1 * meanOf(before.frames[0], sun, 250));
    EXPECT_GT(meanOf(f.frames[0], shadow), 1.15 * meanOf(before.frames[0], shadow));
    EXPECT_EQ(f.owners[1].pixels, before.owners[1].pixels) << "the darkest frame stays";
    // The picture goes into the third frame as well, byte for byte as into the reference.
    EXPECT_EQ(f.owners[2].pixels, f.owners[0].pixels);
}

/// How far chroma is from grey.
double colourOf(const __tag_PXFR_OFFSCREEN& f, Part p) {
    // Plane 1 is read as interleaved chroma at half height: `y / 2` picks the row, and even and
    // odd `x` take the two colours in turn. Their order doesn't matter to the sum, so NV12 would
    // give the same result. Each chroma row counts twice, which the division by the full area
    // evens out.
    double colour = 0;
    for (int y = p.top; y < p.bottom; ++y)
        for (int x = p.left; x < p.right; ++x)
            colour += std::abs(f.planes[1][y / 2 * f.pitches[1] + x] - 128);
    return colour / ((p.right - p.left) * (p.bottom - p.top));
}

TEST(RunHdr, KeepsTheColoursOfShadows) {
    const std::vector<scene::Exposure> dim = {
        {.light = 0.4}, {.light = 0.1, .dx = 6}, {.light = 1.6, .dx = -4}};
    const ManyFrames f = test::sunlitRoom(1200, 900, dim), before = test::sunlitRoom(1200, 900, dim);
    const Context c = test::makeContext();
    ASSERT_EQ(shoot(c.get(), f.frames), TOV_OK);
    constexpr Part shadow = {100, 500, 500, 800};
    // Chroma grows with luma when a shadow is merely lifted. Dividing one by the other leaves how
    // strong the colour looks, so the limits below don't depend on how much lighter the picture
    // got.
    const auto strength = [&](const ManyFrames& g) {
        return colourOf(g.frames[0], shadow) / meanOf(g.frames[0], shadow);
    };
    const double stronger = strength(f) / strength(before);
    EXPECT_GT(stronger, 0.8);
    EXPECT_LT(stronger, 2.5) << "shadows get darker, and the brightest frame's colours stay as they are";
}

/// Everything in `part` has this light; what is too much for a sensor is cut off in each colour.
void paint(const __tag_PXFR_OFFSCREEN& f, Part part, const std::array<double, 3>& light, double exposure) {
    std::array<double, 3> rgb;
    // Light is linear, and it is cut off at 1 before the gamma and for each colour by itself. So
    // {0.9, 0.5, 0.25} at exposure 4 becomes 3.6, 2 and 1, all of which end at 255: the colour is
    // gone and only white is left.
    for (size_t i = 0; i < 3; ++i) rgb[i] = 255 * std::pow(std::min(light[i] * exposure, 1.0), 1 / 2.2);
    const double luma = 0.299 * rgb[0] + 0.587 * rgb[1] + 0.114 * rgb[2];
    // The factors are about 0.5 / (1 - 0.114) and 0.5 / (1 - 0.299), which keeps both values
    // between 0 and 256 for any colour. The casts below therefore cut off fractions but don't wrap
    // around.
    const double u = 128 + 0.564 * (rgb[2] - luma), v = 128 + 0.713 * (rgb[0] - luma);
    for (int y = part.top; y < part.bottom; ++y)
        for (int x = part.left; x < part.right; ++x) {
            f.planes[0][y * f.pitches[0] + x] = static_cast<uint8_t>(luma);
            // V lies at even and U at odd columns, as NV21 has it. Two luma rows share a chroma
            // row, so it is written twice with the same values.
            f.planes[1][y / 2 * f.pitches[1] + x] = static_cast<uint8_t>(x % 2 ? u : v);
        }
}

TEST(RunHdr, KeepsDarkThingsGreyBeforeABrightSky) {
    const std::vector<scene::Exposure> still = {{.light = 1}, {.light = 0.25}, {.light = 4}};
    const ManyFrames f(1200, 900, still);
    constexpr Part sky = {0, 0, 1200, 600}, tower = {450, 200, 750, 600};
    // The tower lies inside the sky and has to be painted after it. In the brightest frame the sky
    // is plain white, while the tower, at 0.03 * 4 = 0.12, is cut off in none of them.
    for (size_t k = 0; k < 3; ++k) {
        paint(f.frames[k], sky, {0.9, 0.5, 0.25}, still[k].light);
        paint(f.frames[k], tower, {0.03, 0.03, 0.03}, still[k].light);
    }
    ASSERT_EQ(shoot(test::makeContext().get(), f.frames), TOV_OK);
    // This part keeps 20 pixels away from each edge of the tower, so that a soft transition to the
    // coloured sky doesn't count as a tint. The next one shows that the sky itself has kept its
    // colour.
    EXPECT_LT(colourOf(f.frames[0], {470, 220, 730, 580}), 3);
    EXPECT_GT(colourOf(f.frames[0], {0, 0, 400, 580}), 20);
}

TEST(RunHdr, LeavesNoGhostOfWhoWalksThrough) {
    const test::Walker walker = {400, 300, 90, 450, 70};
    // Both scenes differ in the walker alone and run with the same tone, so what differs between
    // the pictures behind him was left by him.
    const ManyFrames with = test::sunlitRoom(1200, 900, test::handHeldExposures(), walker),
                     without = test::sunlitRoom(1200, 900, test::handHeldExposures());
    const Context c = test::makeContext();
    c->toneParams.toneLevel = 40;
    ASSERT_EQ(shoot(c.get(), with.frames), TOV_OK);
    ASSERT_EQ(shoot(c.get(), without.frames), TOV_OK);
    // Where the walker stands in the other frames only, there is the room.
    for (const Part& behind : {Part{500, 330, 540, 700}, {570, 330, 590, 700}})
        EXPECT_NEAR(meanOf(with.frames[0], behind), meanOf(without.frames[0], behind), 8) << behind.left;
}

/// The frame in another layout. Rows of 4:2:2 chroma are there twice, and an odd last row or column takes the
/// chroma beside it.
struct Converted {
    // Goes pixel by pixel through the sample positions of both layouts. Where several pixels share
    // a chroma sample, the last one visited stays. The source needs at least two columns and two
    // rows, as the chroma position would otherwise become -1.
    Converted(const __tag_PXFR_OFFSCREEN& from, uint32_t format) {
        image.format = format;
        image.width = from.width;
        image.height = from.height;
        // Format and size must be set before this: layOut works out how many bytes they take with
        // an alignment of 16, and only then is there memory for placePlanes to point into.
        pixels.resize(static_cast<size_t>(layOut(image, 16)));
        placePlanes(image, pixels.data());
        const Layout &a = *layoutOf(from.format), &b = *layoutOf(format);
        const auto at = [](const __tag_PXFR_OFFSCREEN& i, const Samples& s, int x, int y) -> uint8_t& {
            return i.planes[s.plane][s.row(y) * i.pitches[s.plane] + s.column(x)];
        };
        for (int y = 0; y < from.height; ++y)
            for (int x = 0; x < from.width; ++x) {
                at(image, b.y, x, y) = at(from, a.y, x, y);
                // Clearing the lowest bit leaves the last column that belongs to a whole pair.
                // With width 639 that is 638 - 1 = 637, so column 638 takes the chroma of 637;
                // with 640 the limit is 639 and changes nothing.
                const int column = std::min(x, (from.width & ~1) - 1),
                          row = std::min(y, (from.height & ~1) - 1);
                at(image, b.u, x, y) = at(from, a.u, column, row);
                at(image, b.v, x, y) = at(from, a.v, column, row);
            }
    }
    // Its planes point into `pixels`. Moving a Converted keeps that buffer, so a vector of them
    // may grow while views of their images are in use. A copy would still point at the pixels of
    // the one it was copied from.
    __tag_PXFR_OFFSCREEN image{};
    std::vector<uint8_t> pixels;
};

/// How alike the blocks of two pictures are, whatever their light, where every exposure shows something. 1 at
/// most.
double likeness(const __tag_PXFR_OFFSCREEN& picture, const __tag_PXFR_OFFSCREEN& wanted, int size,
                const std::vector<__tag_PXFR_OFFSCREEN>& exposures) {
    // The sums for a correlation over block means. `size` has to divide the picture's width and
    // height, since the last block would otherwise reach over the edge. `wanted` may be larger
    // than `picture`, whose size rules the loops.
    double count = 0, a = 0, b = 0, ab = 0, aa = 0, bb = 0;
    for (int y = 0; y < picture.height; y += size)
        for (int x = 0; x < picture.width; x += size) {
            const Part block = {x, y, x + size, y + size};
            const auto isLost = [&](const __tag_PXFR_OFFSCREEN& f) {
                return meanOf(f, block) < 5 || meanOf(f, block) > 250;
            };
            // A block that is nearly black or white in any exposure is left out, because there the
            // frames don't agree on what is to be seen. With an empty list nothing is lost and
            // every block counts.
            if (std::any_of(exposures.begin(), exposures.end(), isLost)) continue;
            const double p = meanOf(picture, block), q = meanOf(wanted, block);
            ++count, a += p, b += q, ab += p * q, aa += p * p, bb += q * q;
        }
    // Covariance over the root of both variances, so a gain and an offset cancel out. Means 10,
    // 20, 30 against 30, 50, 70 give (3400 - 3000) / sqrt(200 * 800) = 1. Without blocks, or with
    // a flat picture, it is not a number, and the EXPECT_GT on it fails.
    return (ab - a * b / count) / std::sqrt((aa - a * a / count) * (bb - b * b / count));
}

/// Layouts differ in which pixels their reduced frames stand for, and therefore a little in how they are
/// moved.
TEST(RunHdr, GivesOnePictureInEveryLayout) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    const Context c = test::makeContext(256);  // in which all get the contrast
    std::vector<Converted> first;
    // Layouts within one inner list have to give almost the same pixels; between the lists only a
    // likeness of blocks is asked for.
    for (const auto& alike :
         {std::vector{TOV_NV21, TOV_NV12, TOV_YUYV}, {TOV_I420, TOV_YV12}, {TOV_LPI422H, TOV_I422H}}) {
        for (uint32_t format : alike) {
            std::vector<Converted> frames;
            std::vector<__tag_PXFR_OFFSCREEN> images;
            for (const auto& frame : f.frames) frames.emplace_back(frame, format);
            for (const Converted& frame : frames) images.push_back(frame.image);
            ASSERT_EQ(shoot(c.get(), images), TOV_OK) << std::hex << format;
            const Converted back(images[0], TOV_NV21);
            // The first layout of each list becomes the measure for the others and is compared
            // with itself. `wanted` is taken after `first` has grown, as growing would leave the
            // reference dangling.
            if (format == alike[0]) first.emplace_back(images[0], TOV_NV21);
            const __tag_PXFR_OFFSCREEN& wanted = first.back().image;
            double luma = 0, chroma = 0;
            for (int y = 0; y < 480; ++y)
                for (int x = 0; x < 640; ++x) {
                    luma += std::abs(lumaAt(back.image, x, y) - lumaAt(wanted, x, y));
                    const int i = y / 2 * back.image.pitches[1] + x;
                    chroma += std::abs(back.image.planes[1][i] - wanted.planes[1][i]);
                }
            // A mean of 0.05 lets no more than one pixel in twenty be off by one level.
            EXPECT_LT(luma / (640 * 480), 0.05) << std::hex << format;
            EXPECT_LT(chroma / (640 * 480), 2) << std::hex << format;  // enlarged without interpolation
        }
    }
    // `first` holds one picture per list, and the first is also compared with itself.
    for (const Converted& other : first) EXPECT_GT(likeness(first[0].image, other.image, 20, {}), 0.9);
}

TEST(RunHdr, AddsTheContrastThatTheHostSets) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    constexpr Part sun = {340, 20, 600, 460}, shadow = {40, 20, 300, 460};
    // Whether the contrast is applied depends on the layout and on the mode of the context: YUYV
    // and NV12 get it here with modes 1024 and 256, and NV21 with mode 0 doesn't.
    const struct {
        uint32_t format;
        int64_t mode;
        double gain;
    } cases[] = {{TOV_I420, 0, 25},    {TOV_LPI422H, 0, 25}, {TOV_I422H, 0, 25},
                 {TOV_YUYV, 1024, 25}, {TOV_NV12, 256, 25},  {TOV_NV21, 0, 0}};
    for (const auto& e : cases) {
        double apart[2];
        for (const int contrast : {0, 60}) {
            std::vector<Converted> frames;
            std::vector<__tag_PXFR_OFFSCREEN> images;
            for (const auto& frame : f.frames) frames.emplace_back(frame, e.format);
            for (const Converted& frame : frames) images.push_back(frame.image);
            const Context c = test::makeContext(e.mode);
            c->sceneValueB = contrast;
            ASSERT_EQ(shoot(c.get(), images), TOV_OK);
            const Converted picture(images[0], TOV_NV21);
            // `apart` is how much lighter the sun is than the shadow, at index 0 without contrast
            // and at 1 with 60.
            apart[contrast > 0] = meanOf(picture.image, sun) - meanOf(picture.image, shadow);
        }
        // The tolerance is half of the gain: 25 allows 12.5 to 37.5 levels. For NV21 both are 0,
        // so the setting may not change the distance at all.
        EXPECT_NEAR(apart[1] - apart[0], e.gain, e.gain / 2) << std::hex << e.format;
    }
}

/// How much lighter the tone makes a dark room, above which a part of the picture is lit.
double lightenedBy(int litRows) {
    // The lit rows have light 8, which gives 0.8 in the reference, 0.2 in the darkest frame and
    // 3.2, cut off at 1, in the brightest. They are lost in one frame alone.
    const std::vector<scene::Exposure> still = {{.light = 0.1}, {.light = 0.025}, {.light = 0.4}};
    const ManyFrames f(640, 480, still);
    for (size_t k = 0; k < 3; ++k) paint(f.frames[k], {0, 0, 640, litRows}, {8, 8, 8}, still[k].light);
    double lights[2];
    for (const uint32_t format : {TOV_NV21, TOV_I420}) {  // the first one stays as the fusion leaves it
        std::vector<Converted> frames;
        std::vector<__tag_PXFR_OFFSCREEN> images;
        for (const auto& frame : f.frames) frames.emplace_back(frame, format);
        for (const Converted& frame : frames) images.push_back(frame.image);
        // Fatal assertions of GoogleTest return without a value and don't compile in a function
        // that returns a double, so a failure is noted here and the measuring goes on.
        EXPECT_EQ(shoot(test::makeContext().get(), images), TOV_OK);
        // The measured part starts at row 160, well below the largest lit strip of 96 rows, so the
        // lamps' own light isn't in the mean. NV21 fills index 0 and I420 index 1.
        lights[format == TOV_I420] = meanOf(Converted(images[0], TOV_NV21).image, {0, 160, 640, 480});
    }
    return lights[1] / lights[0];
}

TEST(RunHdr, LightensDarkRoomsWithAFewLamps) {
    // 32 of 480 rows are about 7 percent of the picture and still leave it a dark room; 96 rows
    // are 20 percent, and then the tone has to stay nearly as it was.
    EXPECT_GT(lightenedBy(32), 1.1);
    EXPECT_LT(lightenedBy(96), 1.05);
}

TEST(RunHdr, TakesRowsWithoutGaps) {
    const Context c = test::makeContext();
    for (uint32_t format : {TOV_NV21, TOV_I420, TOV_YUYV}) {
        const ManyFrames f(640, 480, test::handHeldExposures());
        std::vector<Converted> frames;
        std::vector<test::TightImage> tight;
        std::vector<__tag_PXFR_OFFSCREEN> images, tightImages;
        frames.reserve(3);
        for (const auto& frame : f.frames) {
            frames.emplace_back(frame, format);
            __tag_PXFR_OFFSCREEN& image = frames.back().image;
            // The pitches stay those of 640 columns, so these rows have a gap at their end. The
            // width must change before the tight copy is made, or the two shots would differ in
            // size.
            image.width = 639;  // its last column has no chroma of its own
            tight.emplace_back(image);
            images.push_back(image);
        }
        for (const auto& frame : tight) tightImages.push_back(frame.image);
        ASSERT_EQ(shoot(c.get(), images), TOV_OK);
        ASSERT_EQ(shoot(c.get(), tightImages), TOV_OK);
        for (size_t k = 0; k < 3; ++k) {
            // The result with gaps is copied into the same tight form, so the pixels are compared
            // and not what lies between the rows. All three frames are checked, which also shows a
            // write past a row's end in a frame that should stay.
            const test::TightImage wanted(images[k]);
            for (size_t p = 0; p < 4; ++p)
                EXPECT_EQ(tight[k].planes[p], wanted.planes[p]) << std::hex << format << ' ' << k << ' ' << p;
        }
    }
}

TEST(RunHdr, TellsTheDarkFramesOfANightApart) {
    const ManyFrames f(640, 480, {{.light = 0.04}, {.light = 0.01}, {.light = 0.16}});
    // Both routes sort the exposures themselves, so each gets a context of its own; in a shared
    // one the indices of the first pass could stand in for those of the second.
    for (const bool intoLight : {false, true}) {
        const Context c = test::makeContext();
        ASSERT_EQ(intoLight ? KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 3, nullptr,
                                                             0, 0, 0, nullptr, nullptr)
                            : KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr),
                  TOV_OK);
        EXPECT_EQ(c->exposures.evMiddleIndex, 0) << intoLight;
        // This index names the darkest frame, with light 0.01, and not the one with the most
        // light.
        EXPECT_EQ(c->exposures.evLargestIndex, 1) << intoLight;
    }
}

TEST(RunHdr, MergesMosaics) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    const std::array<Mosaic, 3> frames = {Mosaic(f.frames[0]), Mosaic(f.frames[1]), Mosaic(f.frames[2])};
    // A second mosaic of the reference, since the run writes the picture into `frames[0]`.
    const Mosaic before(f.frames[0]);
    const Context c = test::makeContext();
    c->toneParams.toneLevel = 40;
    // The black level has to be in the context before the shot is run.
    ASSERT_EQ(KME_SetRawBlack(c.get(), 64), TOV_OK);
    ASSERT_EQ(shoot(c.get(), {frames[0].image, frames[1].image, frames[2].image}), TOV_OK);
    constexpr Part sun = {480, 40, 600, 160}, shadow = {60, 270, 260, 420};
    int white = 0, whiteBefore = 0;
    for (int y = sun.top; y < sun.bottom; ++y)
        for (int x = sun.left; x < sun.right; ++x) {
            white += frames[0].at(x, y) > 1000;
            whiteBefore += before.at(x, y) > 1000;
        }
    EXPECT_GT(whiteBefore, 1000);
    // The division is of integers: with 1234 white samples before, fewer than 123 may be left.
    EXPECT_LT(white, whiteBefore / 10);
    const double lift = frames[0].light(shadow, 0, 0) / before.light(shadow, 0, 0);
    EXPECT_GT(lift, 1.3);
    // The lift at offset 0, 0 is the measure for two of the other places in the pattern. If it is
    // 1.6, each of them has to lie between 1.2 and 2.
    for (const auto& [column, row] : {std::pair{1, 0}, {0, 1}})
        EXPECT_NEAR(frames[0].light(shadow, column, row) / before.light(shadow, column, row), lift,
                    0.25 * lift)
            << "mixed up they would be off by factors";
}

TEST(RunHdr, ShowsWhoWalksThroughAMosaicAsBrightAsWhoStands) {
    const Context c = test::makeContext();
    c->toneParams.toneLevel = 40;
    ASSERT_EQ(KME_SetRawBlack(c.get(), 64), TOV_OK);
    double lights[2];
    // Step 0 is the one who stands and 70 the one who walks; all else is the same in both shots.
    // The first result goes to index 0 and is the measure for the second.
    for (int step : {0, 70}) {
        const ManyFrames f =
            test::sunlitRoom(1200, 900, test::handHeldExposures(), {400, 300, 90, 450, step});
        const std::array<Mosaic, 3> frames = {Mosaic(f.frames[0]), Mosaic(f.frames[1]), Mosaic(f.frames[2])};
        ASSERT_EQ(shoot(c.get(), {frames[0].image, frames[1].image, frames[2].image}), TOV_OK);
        lights[step > 0] = frames[0].light({430, 390, 460, 660}, 0, 0);
    }
    EXPECT_NEAR(lights[1], lights[0], 0.35 * lights[0]);
}

/// One merged picture, several tones, in layouts that keep their rows differently.
TEST(MergeLight, LeavesTheToneToTheHost) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    constexpr Part sun = {480, 10, 620, 160}, shadow = {60, 270, 260, 420};
    const Context c = test::makeContext();
    std::vector<int> reported;
    // Has no captures, so that it converts to a plain callback; the list comes in through the user
    // data. Returning 0 lets the merge go on.
    const auto note = [](int32_t progress, int32_t, void* list) {
        static_cast<std::vector<int>*>(list)->push_back(progress);
        return 0;
    };
    std::vector<Converted> first;
    for (uint32_t format : {TOV_NV21, TOV_YUYV, TOV_I422H, TOV_I420, TOV_YV12, TOV_LPI422H}) {
        std::vector<Converted> frames;
        std::vector<__tag_PXFR_OFFSCREEN> images;
        for (const auto& frame : f.frames) frames.emplace_back(frame, format);
        for (const Converted& frame : frames) images.push_back(frame.image);
        reported.clear();
        ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, 3, nullptr, 0, 0, 0,
                                                 note, &reported),
                  TOV_OK);
        // The exact steps a host sees, the same for every layout. The list is cleared before each
        // merge, as it would otherwise hold the steps of the layouts before.
        EXPECT_EQ(reported, (std::vector<int>{0, 1, 2, 8, 13, 23, 37, 49}));
        double last = 0;
        // One merge serves both tones. The first picture is written over the reference, so the
        // light for the second can't come from there.
        for (int tone : {10, 40}) {
            ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, &images[0], tone,
                                                       0, nullptr, nullptr),
                      TOV_OK);
            const Converted out(images[0], TOV_NV21);
            EXPECT_LT(meanOf(out.image, sun, 250), 0.2 * meanOf(f.frames[0], sun, 250)) << std::hex << format;
            // `last` is 0 in the first round, which asks for little; in the second the shadow in
            // tone 40 has to be more than 1.2 times as light as in tone 10.
            EXPECT_GT(meanOf(out.image, shadow), 1.2 * last);
            last = meanOf(out.image, shadow);
        }
        // The NV21 picture in tone 40 is the measure for the shadows of all layouts, to half a
        // level.
        if (first.empty()) first.emplace_back(images[0], TOV_NV21);
        EXPECT_NEAR(last, meanOf(first[0].image, shadow), 0.5) << std::hex << format;
    }
    // Any answer but 0 ends the merge and becomes its status.
    const auto stop = [](int32_t progress, int32_t, void*) { return progress == 23 ? 6 : 0; };
    EXPECT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 3, nullptr, 0, 0, 0, stop,
                                             nullptr),
              6);
    // The merges before left light in this context, but the stopped one must not let it be used:
    // the tone finds none and says TOV_NO_MEMORY.
    __tag_PXFR_OFFSCREEN out = f.frames[0];
    EXPECT_EQ(
        KME_TonemapHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, &out, 40, 0, nullptr, nullptr),
        TOV_NO_MEMORY);
    EXPECT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 1, nullptr, 0, 0, 0,
                                             nullptr, nullptr),
              TOV_INVALID);
}

/// How much neighbours differ.
double detailOf(const __tag_PXFR_OFFSCREEN& f, Part p) {
    // Reads one column to the right of the part, so `p.right` has to be less than the width.
    double sum = 0;
    for (int y = p.top; y < p.bottom; ++y)
        for (int x = p.left; x < p.right; ++x) sum += std::abs(lumaAt(f, x + 1, y) - lumaAt(f, x, y));
    return sum / ((p.right - p.left) * (p.bottom - p.top));
}

TEST(MergeLight, IsAsSharpFromAHandAsFromATripod) {
    constexpr Part shadow = {40, 400, 560, 860};
    const Context c = test::makeContext();
    double details[2];
    for (const bool moves : {false, true}) {
        auto exposures = test::handHeldExposures();
        // Takes out turn and shift but keeps the light, so the two shots differ in movement alone.
        if (!moves)
            for (scene::Exposure& e : exposures) e.degrees = e.dx = e.dy = 0;
        ManyFrames f = test::sunlitRoom(1200, 900, exposures);
        ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 3, nullptr, 0, 0, 0,
                                                 nullptr, nullptr),
                  TOV_OK);
        ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, &f.frames[0], 10, 0,
                                                   nullptr, nullptr),
                  TOV_OK);
        details[moves] = detailOf(f.frames[0], shadow);
    }
    // Softening by moving the frames into place would lower the difference between neighbours; at
    // most a tenth of it may get lost.
    EXPECT_GT(details[1], 0.9 * details[0]);
}

TEST(MergeLight, CorrectsBrightColoursWhereTheyAre) {
    const ManyFrames f(1280, 960, {{.light = 0.3}, {.light = 0.15}, {.light = 0.6}});
    constexpr Part bright = {704, 320, 1024, 640};
    // All frames get the same luma of 230 here, although their lights differ by factors of two.
    for (const auto& frame : f.frames)
        for (int y = bright.top; y < bright.bottom; ++y)
            std::fill_n(frame.planes[0] + y * frame.pitches[0] + bright.left, bright.right - bright.left,
                        uint8_t{230});
    const Context c = test::makeContext();
    c->matchSwitch = 1;
    ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 3, nullptr, 0, 0, 0,
                                             nullptr, nullptr),
              TOV_OK);
    for (int row = 1; row < c->blocks.frameGridRows - 1; ++row)
        for (int col = 1; col < c->blocks.frameGridCols - 1; ++col) {
            // The grid has a border of one block, which the loops leave out: column 1 stands for x
            // = 16, the middle of the first 32 pixels, and column 0 would be at -16.
            const int x = 32 * col - 16, y = 32 * row - 16;
            const auto within = [&](int margin) {
                return x >= bright.left - margin && x < bright.right + margin && y >= bright.top - margin &&
                       y < bright.bottom + margin;
            };
            const int weight = c->corrections.brightWeightGrid[int64_t{row} * c->blocks.frameGridCols + col];
            // Blocks just outside are not judged, as the weight may fall off there. Column 23 is
            // at x = 720 and needs 255 in the bright rows; column 22, at 688, is within 64 pixels
            // of the edge and is skipped; column 20, at 624, needs 0.
            if (within(0) || !within(64)) {
                ASSERT_EQ(weight, within(0) ? 255 : 0) << x << ", " << y;
            }
        }
}

TEST(MergeLight, RefusesOtherFormatsBeforeAnyWork) {
    const ManyFrames f(128, 96, {{}, {.light = 0.5}, {.light = 2}});
    const Context c = test::makeContext();
    int calls = 0;
    // Counts over all the layouts, so that a single report of progress in any of them shows at the
    // end.
    const auto count = [](int32_t, int32_t, void* n) { return ++*static_cast<int*>(n); };
    for (uint32_t format : {TOV_UYVY, TOV_YVYU, TOV_LPI422H_VU, TOV_I444}) {
        std::vector<Converted> frames;
        std::vector<__tag_PXFR_OFFSCREEN> images;
        for (const auto& frame : f.frames) frames.emplace_back(frame, format);
        for (const Converted& frame : frames) images.push_back(frame.image);
        EXPECT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, 3, nullptr, 0, 0, 0,
                                                 count, &calls),
                  TOV_UNSUPPORTED)
            << std::hex << format;
        EXPECT_NE(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), images.data(), 0, &images[0], 40, 0,
                                                   nullptr, nullptr),
                  TOV_OK);
        // A fresh conversion is the measure: neither the refused merge nor the tone may have
        // written into the reference.
        EXPECT_EQ(frames[0].pixels, Converted(f.frames[0], format).pixels);
    }
    EXPECT_EQ(calls, 0);
}

/// The picture of a shot that was merged into light.
std::vector<uint8_t> toned(KmeExpContext* c, const ManyFrames& f) {
    // The picture goes into a copy, so the frames stay as they are and the same shot can be toned
    // again with this function.
    const auto count = static_cast<int32_t>(f.frames.size());
    EXPECT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c, f.frames.data(), 0, count, nullptr, 0, 0, 0, nullptr,
                                             nullptr),
              TOV_OK);
    scene::Frame out = f.owners[0];
    // The copied planes still point into the original's pixels. They are set to the copy's own
    // buffer, with plane 1 as far from plane 0 as in the original; without this the tone would
    // overwrite the input.
    out.image.planes[0] = out.pixels.data();
    out.image.planes[1] = out.pixels.data() + (f.owners[0].image.planes[1] - f.owners[0].image.planes[0]);
    EXPECT_EQ(
        KME_TonemapHighDynamicRangeImage(nullptr, c, f.frames.data(), 0, &out.image, 40, 0, nullptr, nullptr),
        TOV_OK);
    return out.pixels;
}

/// In the context, in the host's planes, with even and odd rows apart, or over the frames. No plane has room
/// for more.
TEST(MergeLight, LiesWhereTheHostWants) {
    // The order counts: the first place fills `wanted`, one entry per plane, and the other three
    // are compared with it. The values also index `places`.
    enum { kContext, kWhole, kHalves, kFrames };
    const ManyFrames f = test::sunlitRoom(328, 600, test::handHeldExposures());
    const Context c = test::makeContext();
    for (uint32_t format : {TOV_NV21, TOV_I420, TOV_LPI422H, TOV_I422H, TOV_YUYV})
        for (const auto& [width, height] : {std::pair{323, 600}, {328, 598}, {327, 599}}) {
            std::vector<uint8_t> wanted[4];
            for (const int place : {kContext, kWhole, kHalves, kFrames}) {
                SCOPED_TRACE(testing::Message() << std::hex << format << std::dec << ", " << width << " x "
                                                << height << ", place " << place);
                std::vector<test::TightImage> frames;
                std::vector<__tag_PXFR_OFFSCREEN> images;
                for (const auto& frame : f.frames) {
                    Converted converted(frame, format);
                    converted.image.width = width;
                    converted.image.height = height;
                    images.push_back(frames.emplace_back(converted.image).image);
                }
                test::TightImage picture(images[0]);
                Plane<uint8_t> planes[4];
                ASSERT_EQ(planesOf(images[0], planes), Status::ok);
                std::vector<uint16_t> light[2][4];
                __tag_PXFR_OFFSCREEN own[2] = {};
                bool odd = false;
                for (int half : {0, 1})
                    for (int p = 0; p < 4 && planes[p]; ++p) {
                        // Even rows are one more where the height is odd: 599 rows make 300 for
                        // half 0 and 299 for half 1. Light takes 16 bits a sample, and each buffer
                        // has exactly that much, so a write past its end leaves the vector.
                        const int all = planes[p].height, rows = place == kWhole ? all : (all + 1 - half) / 2;
                        light[half][p].resize(static_cast<size_t>(planes[p].width * rows));
                        own[half].planes[p] = reinterpret_cast<uint8_t*>(light[half][p].data());
                        odd |= all % 2;
                    }
                const __tag_PXFR_OFFSCREEN* const places[] = {nullptr, own, own, images.data()};
                // Option 2 keeps even and odd rows in separate images, 0 keeps them together.
                // Merge and tone have to get the same one.
                const int option = place < kHalves ? 0 : 2;
                const int32_t status = KME_AlignHighDynamicRangeImage(
                    nullptr, c.get(), images.data(), 0, 3, places[place], option, 0, 0, nullptr, nullptr);
                // Half of the rows at two bytes a sample just fill a tight plane of one byte a
                // sample. With 599 rows the even ones would need 300 * 2 = 600 rows of room, so
                // the merge has to refuse.
                if (place == kFrames && odd) {  // more than half of the rows are even ones
                    EXPECT_EQ(status, TOV_INVALID);
                    continue;
                }
                ASSERT_EQ(status, TOV_OK);
                ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), images.data(), option,
                                                           &picture.image, 40, 0, nullptr, nullptr),
                          TOV_OK);
                for (int p = 0; p < 4; ++p) {
                    if (place == kContext) wanted[p] = picture.planes[p];
                    EXPECT_TRUE(picture.planes[p] == wanted[p]) << "plane " << p;
                }
            }
        }
}

// It has no gaps itself, so that of the lower half lies over rows of the upper one.
TEST(MergeLight, LiesOverFramesWithGaps) {
    const Context c = test::makeContext();
    ManyFrames f = test::sunlitRoom(640, 1200, test::handHeldExposures());
    // The pitch stays that of 640 columns, so at least half of every row is now gap.
    for (auto& frame : f.frames) frame.width = 320;
    std::vector<uint8_t> pictures[2];
    // The context comes first, since with option 2 the light is laid over the frames and they
    // can't be merged a second time. The picture goes into a buffer of its own, which leaves them
    // whole after the first round.
    for (const int option : {0, 2}) {
        ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 3,
                                                 option ? f.frames.data() : nullptr, option, 0, 0, nullptr,
                                                 nullptr),
                  TOV_OK);
        std::vector<uint8_t>& picture = pictures[option / 2];
        // 1200 rows of luma and 600 of interleaved chroma, at 320 bytes each.
        picture.resize(320 * 1800);
        __tag_PXFR_OFFSCREEN out = {
            TOV_NV21, 320, 1200, {picture.data(), picture.data() + 320 * 1200}, {320, 320}};
        ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), option, &out, 40, 0,
                                                   nullptr, nullptr),
                  TOV_OK);
    }
    EXPECT_TRUE(pictures[0] == pictures[1]);
}

TEST(MergeLight, ReachesTheEndOfEachRow) {
    // 636 is 79 * 8 + 4, so work done in eights would leave columns 632 to 635 for a separate end
    // of the row.
    constexpr int kWidth = 636, kHeight = 480;
    const Context c = test::makeContext();
    ManyFrames f = test::sunlitRoom(kWidth, kHeight, test::handHeldExposures());
    const auto picture = toned(c.get(), f);
    // The mean jump between a column and the one to its left. It takes the rows as `kWidth` bytes
    // apart.
    const auto step = [&](int x) {
        double sum = 0;
        for (int y = 0; y < kHeight; ++y)
            sum += std::abs(picture[static_cast<size_t>(y * kWidth + x)] -
                            picture[static_cast<size_t>(y * kWidth + x - 1)]);
        return sum / kHeight;
    };
    // A row end that is handled differently shows as a vertical edge at 632. Column 628 gives what
    // the scene itself does nearby: if its jump is 1.5, up to 5 is allowed.
    EXPECT_LT(step(632), 2 * step(628) + 2);
}

TEST(MergeLight, TakesRowsWithoutGaps) {
    const Context c = test::makeContext();
    const ManyFrames f(640, 480, test::handHeldExposures());
    std::vector<Converted> frames;
    std::vector<test::TightImage> tight;
    std::vector<__tag_PXFR_OFFSCREEN> shots[2];
    for (const auto& frame : f.frames) {
        frames.emplace_back(frame, TOV_I420);
        __tag_PXFR_OFFSCREEN& image = frames.back().image;
        image.width = 633;   // one more than a multiple of 8, as the height: colours are counted in every
        image.height = 473;  // eighth column and row, but the last ones have none of their own
        tight.emplace_back(image);
    }
    for (size_t k = 0; k < 3; ++k) {
        shots[0].push_back(frames[k].image);
        shots[1].push_back(tight[k].image);
    }
    // The picture is written over the reference of each shot, so afterwards the tight one and a
    // tight copy of the other can be compared plane by plane.
    for (auto& shot : shots) {
        ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, c.get(), shot.data(), 0, 3, nullptr, 0, 0, 0,
                                                 nullptr, nullptr),
                  TOV_OK);
        ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, c.get(), shot.data(), 0, &shot[0], 40, 0, nullptr,
                                                   nullptr),
                  TOV_OK);
    }
    const test::TightImage wanted(shots[0][0]);
    for (size_t p = 0; p < 3; ++p) EXPECT_EQ(tight[0].planes[p], wanted.planes[p]) << p;
}

TEST(MergeLight, LeavesTheToneOfWholeRunsAlone) {
    const std::vector<scene::Exposure> shot = test::handHeldExposures();
    const Context c = test::makeContext();
    c->toneParams.toneLevel = 30;
    const ManyFrames first = test::sunlitRoom(640, 480, shot);
    ASSERT_EQ(shoot(c.get(), first.frames), TOV_OK);

    ManyFrames f = test::sunlitRoom(640, 480, shot);
    // Renders with tone 40, which must not replace the 30 that the host has set in the context.
    toned(c.get(), f);
    // Frames that turn out not to go together are answered with one of them, in a brighter tone.
    const auto dontGoTogether = [](int32_t, int32_t, void* context) {
        // Set at each report of progress, so that the run takes the way of frames that don't match
        // although these do. Its status isn't looked at; what counts is the run after it.
        static_cast<KmeExpContext*>(context)->outcome.fallbackCode = 5;
        return 0;
    };
    shoot(c.get(), f.frames, dontGoTogether, c.get());

    const ManyFrames again = test::sunlitRoom(640, 480, shot);
    ASSERT_EQ(shoot(c.get(), again.frames), TOV_OK);
    // Neither the other tone nor the brighter one of the fallback may stay behind, down to the
    // last byte.
    EXPECT_TRUE(again.owners[0].pixels == first.owners[0].pixels);
}

TEST(MergeLight, TakesTwoFramesToo) {
    const Context c = test::makeContext();
    constexpr Part sun = {480, 10, 600, 160};
    ManyFrames f = test::sunlitRoom(640, 480, {{.light = 1}, {.light = 0.25, .dx = 6}});
    const double whiteBefore = meanOf(f.frames[0], sun, 250);
    auto pixels = toned(c.get(), f);
    // A view of the new luma with the reference's size and pitch. Its chroma still points at the
    // old frame, which does no harm as meanOf reads plane 0.
    __tag_PXFR_OFFSCREEN out = f.frames[0];
    out.planes[0] = pixels.data();
    EXPECT_GT(whiteBefore, 0.1);
    EXPECT_LT(meanOf(out, sun, 250), 0.2 * whiteBefore);
}

TEST(MergeLight, SaysWhenMemoryRunsOut) {
    ManyFrames f(320, 256, test::handHeldExposures());
    const Context c = test::makeContext();
    const auto merge = [&] {
        return KME_AlignHighDynamicRangeImage(nullptr, c.get(), f.frames.data(), 0, 3, nullptr, 0, 0, 0,
                                              nullptr, nullptr);
    };
    ASSERT_EQ(merge(), TOV_OK);  // the pool has its queue; without one it would do without
    const auto wanted = toned(c.get(), f);
    // The number is a lower limit for how many allocations were made to fail, so the check can't
    // pass by hardly reaching any.
    EXPECT_GT(test::failEachAllocation<test::FailAnyAllocation>(merge), 30);
    // After all those failed merges the context must still give the same picture. This relies on
    // `toned` leaving the frames alone.
    EXPECT_EQ(toned(c.get(), f), wanted);
}

/// Shots of other sizes, layouts and lights, one after the other: nothing of one may show in the next.
TEST(RunHdr, ForgetsEveryShot) {
    const Context used = test::makeContext();
    const struct {
        int width, height;
        uint32_t format;
        std::vector<scene::Exposure> exposures;
    } shots[] = {{640, 480, TOV_NV21, test::handHeldExposures()},
                 {480, 640, TOV_I420, {{.light = 2}, {.light = 0.5, .dx = 3}}},
                 {512, 384, TOV_BAYER_GRBG, test::handHeldExposures()},
                 {640, 480, TOV_YUYV, {{.light = 0.25}, {.light = 1, .dx = -4}, {.light = 3}}},
                 {640, 480, TOV_NV21, test::handHeldExposures()}};
    for (const auto& shot : shots) {
        const ManyFrames f = test::sunlitRoom(shot.width, shot.height, shot.exposures);
        std::vector<std::vector<uint8_t>> results;
        const Context fresh = test::makeContext();
        // The images are built anew for each context, as the first run writes into its own.
        for (KmeExpContext* c : {used.get(), fresh.get()}) {
            c->toneParams.toneLevel = 30;
            KME_SetRawBlack(c, 64);
            std::vector<Converted> frames;
            std::vector<Mosaic> mosaics;
            std::vector<__tag_PXFR_OFFSCREEN> images;
            for (const auto& frame : f.frames) {
                if (shot.format == TOV_BAYER_GRBG) {
                    mosaics.emplace_back(frame);
                    images.push_back(mosaics.back().image);
                } else {
                    frames.emplace_back(frame, shot.format);
                    images.push_back(frames.back().image);
                }
            }
            ASSERT_EQ(shoot(c, images), TOV_OK) << std::hex << shot.format;
            const auto reference =
                static_cast<size_t>(std::find_if(shot.exposures.begin(), shot.exposures.end(),
                                                 [](const scene::Exposure& e) { return e.light == 1; }) -
                                    shot.exposures.begin());
            // The picture is looked up in the frame with light 1. {0.25, 1, 3} gives index 1; {2,
            // 0.5} has none, so the search ends at the size, 2, and frame 0 is taken.
            const size_t shown = reference < images.size() ? reference : 0;
            results.push_back(mosaics.empty() ? frames[shown].pixels : mosaics[shown].pixels);
        }
        EXPECT_EQ(results[0], results[1]) << std::hex << shot.format << " of " << std::dec << shot.width;
    }
}

TEST(RunHdr, TakesAllItsMemoryFromItsHost) {
    const ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    // 32 MiB, which has to last for the context and both calls. The block must outlive the manager
    // that hands it out.
    std::vector<char> block(32 << 20);
    const PlatMemHandle memory = PlatMemMgrCreate(block.data(), std::ssize(block));
    KmeExpContext* c = nullptr;
    ASSERT_EQ(KME_EXP_Init(memory, 0, &c), TOV_OK);
    const int before = test::heapBlocks();
    // `shoot` passes no memory handle, so both steps are called directly here. The heap is counted
    // after the context exists, which leaves just these two calls between the readings.
    EXPECT_EQ(KME_PostProcessFrames(memory, c, f.frames.data(), 3, nullptr), TOV_OK);
    EXPECT_EQ(RunHDR(memory, c, f.frames.data(), 0, 3, nullptr, 0, 0, 0, nullptr, nullptr), TOV_OK);
    EXPECT_EQ(test::heapBlocks(), before);
    // The context was made from the manager's memory and has to go before the manager does.
    EXPECT_EQ(KME_EXP_Uninit(memory, c), TOV_OK);
    PlatMemMgrDestroy(memory);
}

TEST(RunHdr, TakesTwoFramesToo) {
    const ManyFrames f(640, 480, {{.light = 4}, {.light = 0.5, .dx = 3}});
    const ManyFrames before(640, 480, {{.light = 4}, {.light = 0.5, .dx = 3}});
    const Context c = test::makeContext();
    ASSERT_EQ(shoot(c.get(), f.frames), TOV_OK);
    EXPECT_NE(f.owners[0].pixels, before.owners[0].pixels);
    // With two frames the darker one gets the picture too, whereas in a shot of three the darkest
    // is left as it was.
    EXPECT_EQ(f.owners[1].pixels, f.owners[0].pixels);
}

TEST(RunHdr, LeavesAStillSceneWhereItIs) {
    const ManyFrames f(640, 480, {{}, {.light = 0.2}, {.light = 4}});
    const Context c = test::makeContext();
    for (uint32_t format : {TOV_NV21, TOV_NV12, TOV_I420, TOV_YV12, TOV_LPI422H, TOV_I422H, TOV_YUYV})
        for (const int missing : {0, 1}) {
            std::vector<test::TightImage> frames;
            std::vector<__tag_PXFR_OFFSCREEN> images;
            for (const auto& frame : f.frames) {
                Converted converted(frame, format);
                // Made smaller after the conversion, so that the tight copy ends in the middle of
                // a chroma pair and can hold nothing beyond it.
                converted.image.width -= missing;
                converted.image.height -= missing;
                frames.emplace_back(converted.image);
            }
            for (const auto& frame : frames) images.push_back(frame.image);
            ASSERT_EQ(shoot(c.get(), images), TOV_OK) << std::hex << format;
            const Converted picture(withPitches(images[0], *layoutOf(format)), TOV_NV21);
            // Blocks of a single pixel make this sensitive to a small shift. The original frames
            // are untouched, as the runs worked on copies, and also tell which pixels to leave
            // out.
            EXPECT_GT(likeness(picture.image, f.frames[0], 1, f.frames), 0.98)
                << std::hex << format << ' ' << missing;
        }
}

TEST(RunHdr, ShowsAllThatEveryFrameCovers) {
    const std::vector<scene::Exposure> exposures = {{}, {.light = 0.5, .dx = 20, .dy = 12}, {.light = 1.5}};
    const ManyFrames f(640, 480, exposures), before(640, 480, exposures), enlarged(640, 480, exposures);
    const Context c = test::makeContext();
    ASSERT_EQ(shoot(c.get(), f.frames), TOV_OK);
    // One frame is shifted by 20 and 12 pixels, so what all of them show is 640 - 20 = 620 wide
    // and 468 high. The picture is expected to be that part enlarged to the full size.
    __tag_rect covered = {0, 0, 620, 468};
    ASSERT_EQ(KME_ImageResizeBasedRect(nullptr, &before.frames[0], &enlarged.frames[0], &covered), TOV_OK);
    EXPECT_GT(likeness(f.frames[0], enlarged.frames[0], 10, {}), 0.97);
}

TEST(RunHdr, SaysWhyThereIsNoPicture) {
    const Context c = test::makeContext();
    ManyFrames f(640, 480, {{}, {.light = 0.5}, {.light = 2}});
    const auto before = f.owners[0].pixels;
    // Called without the preparation that `shoot` would do, which has to be refused.
    EXPECT_EQ(RunHDR(nullptr, c.get(), f.frames.data(), 0, 3, nullptr, 0, 0, 0, nullptr, nullptr),
              TOV_INVALID);

    int calls = 0;
    // Lets the first report pass and stops at the second. That the count is still 2 afterwards
    // shows that no report follows a stop.
    const auto stop = [](int32_t, int32_t, void* count) { return ++*static_cast<int*>(count) == 2 ? 6 : 0; };
    EXPECT_EQ(shoot(c.get(), f.frames, stop, &calls), 6);
    EXPECT_EQ(calls, 2);

    ManyFrames apart(640, 480, {{}, {.light = 0.5, .dx = 40}, {.light = 2}});
    EXPECT_EQ(shoot(c.get(), apart.frames), 5);
    // `before` comes from the other shot, but both have the same first exposure and so the same
    // reference. Frames 40 pixels apart are answered with 5, and the reference stays.
    EXPECT_EQ(apart.owners[0].pixels, before);
}

TEST(RunHdr, SaysWhenMemoryRunsOut) {
    const ManyFrames f(128, 96, {{}, {.light = 0.5}});
    const Context c = test::makeContext();
    const int allocations = test::failEachAllocation<test::FailAnyAllocation>([&](auto fromHere) {
        EXPECT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 2, nullptr), TOV_OK);
        // A failed attempt may leave its code in the context, so it is cleared before each new
        // one. The preparation runs before `fromHere`, so that it can succeed and the failures
        // fall into RunHDR.
        c->outcome.fallbackCode = 0;
        fromHere();
        return RunHDR(nullptr, c.get(), f.frames.data(), 0, 2, nullptr, 0, 0, 0, nullptr, nullptr);
    });
    EXPECT_GT(allocations, 50);
}

/// Still exposures of a white window, and something before it that the darkest one shows with this light.
ManyFrames beforeWhite(const Part& window, const Part& face, int light) {
    ManyFrames f(640, 480, {{}, {.light = 0.25}, {.light = 4}});
    const auto paintLuma = [&](size_t frame, const Part& p, int level) {
        const __tag_PXFR_OFFSCREEN& image = f.frames[frame];
        for (int y = p.top; y < p.bottom; ++y)
            std::fill_n(image.planes[0] + y * image.pitches[0] + p.left, p.right - p.left,
                        static_cast<uint8_t>(level));
    };
    // The window is pure white in the reference and the brightest frame; the darkest one still
    // shows it at 200. The face is painted afterwards, into the darkest frame alone, as the window
    // would cover it.
    for (size_t k : {0u, 1u, 2u}) paintLuma(k, window, k == 1 ? 200 : 255);
    paintLuma(1, face, light);
    return f;
}

/// Whether the reference is as it was once the shot has been run with these faces, at an eighth of its size.
bool keepsReference(const ManyFrames& f, const std::vector<__tag_rect>& rects) {
    const std::vector<int32_t> upright(rects.size(), 1);
    // Holds pointers to both lists, and the context in turn points to this struct, so all of them
    // have to live until the shot is done.
    const _tag_TOV_HDR_FACEINFO faces = {static_cast<int32_t>(rects.size()), rects.data(), upright.data()};
    const auto before = f.owners[0].pixels;
    const Context c = test::makeContext();
    c->faceList = &faces;
    EXPECT_EQ(shoot(c.get(), f.frames), TOV_OK);
    return f.owners[0].pixels == before;
}

/// Of such a face the darkest frame has nothing: the reference stays, and the picture goes into the brightest
/// frame alone.
TEST(RunHdr, ReturnsTheReferenceForADarkFaceInWhite) {
    for (const int light : {8, 30}) {
        const ManyFrames f = beforeWhite({128, 48, 512, 432}, {272, 192, 368, 288}, light);
        // The second one is light enough; the darkest decides.
        EXPECT_EQ(keepsReference(f, {{34, 24, 46, 36}, {18, 8, 26, 16}}), light < 17) << light;
        // Looks at the same frames after the run above. A merge puts one picture into both, while
        // for a dark face the brightest frame differs from the reference that was kept.
        EXPECT_EQ(f.owners[2].pixels == f.owners[0].pixels, light >= 17) << light;
    }
}

TEST(RunHdr, MarksFacesInsideThePictureOnly) {
    const struct {
        __tag_rect face;
        bool counts;
    } cases[] = {{{-12, 24, 12, 36}, true}, {{-24, 24, 0, 36}, false}, {{80, 24, 92, 36}, false}};
    for (const auto& e : cases)
        EXPECT_EQ(keepsReference(beforeWhite({0, 48, 384, 432}, {0, 192, 96, 288}, 8), {e.face}), e.counts)
            << e.face.left;
}

}  // namespace
}  // namespace tov
