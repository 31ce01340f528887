// Shots of two and three exposures in a room that lies half in the sun, full of things of all sizes and
// shades, about half of which move.
#include <gtest/gtest.h>

#include <random>

#include "pictures/pictures.h"
#include "support/hdr/mosaic.h"
#include "support/hdr/sunlit_room.h"
#include "tovalin/toolkit/hdr_engine.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using test::ManyFrames;
using test::Pictures;

// Makes series of exposures of rendered rooms, merges them in several ways and compares the
// results as pictures. A Shot describes one series, and take renders it with busyRoom or portrait.
// From there TwoFrames goes through fuse, WholeShots through RunHDR with a hook that notes what
// moved, Mosaics through RunHDR with raw frames, and MergedLight through alignment and tone
// mapping as two calls. The seeds are fixed, so a change in the number or order of random draws
// changes the pictures.
constexpr int kWidth = 800, kHeight = 600;

ManyFrames busyRoom(const std::vector<scene::Exposure>& exposures, unsigned seed, int things, int largest) {
    ManyFrames frames = test::sunlitRoom(kWidth, kHeight, exposures);
    std::mt19937 random(seed);
    // Both ends are included, so from(0, 1) is the toss of a coin.
    const auto from = [&](int low, int high) {
        return low + static_cast<int>(random() % unsigned(high - low + 1));
    };
    for (int i = 0; i < things; ++i) {
        // Only the first three things may be as large as the caller allows; the others stay within
        // 50 pixels.
        const int most = i < 3 ? largest : 50, width = from(6, most), height = from(6, most);
        const int left = from(0, kWidth - 100), top = from(0, kHeight - 100);
        // Steps are even, so the colours, which have one sample for 2 x 2 pixels, move by whole
        // samples. A draw of 5 gives a step of 10, and the third frame has the thing 20 pixels on.
        // The steps are drawn even for things that stand still.
        const int moves = from(0, 1), stepX = 2 * moves * from(-12, 12), stepY = 2 * moves * from(-6, 6);
        const int grain = from(2, 20), kind = from(0, 3);
        const auto u = static_cast<uint8_t>(from(90, 160)), v = static_cast<uint8_t>(from(90, 160));
        // From 1/256 to 16 times the usual light, in whole stops.
        const double light = std::exp2(from(-8, 4));
        for (size_t k = 0; k < exposures.size(); ++k) {
            const __tag_PXFR_OFFSCREEN& to = frames.frames[k];
            const int x0 = left + stepX * static_cast<int>(k), y0 = top + stepY * static_cast<int>(k);
            // A thing may start or move beyond the edge, so both loops are cut to the picture.
            for (int y = std::max(y0, 0); y < std::min(y0 + height, kHeight); ++y)
                for (int x = std::max(x0, 0); x < std::min(x0 + width, kWidth); ++x) {
                    // Kind 0 is plain, the others are checked with squares of grain pixels: kind 1
                    // strongly, down to 0.3 of the light, kinds 2 and 3 weakly, down to 0.7.
                    const bool dark = kind > 0 && ((x - x0) / grain + (y - y0) / grain) % 2 == 0;
                    const double seen = light * exposures[k].light * (!dark ? 1 : kind == 1 ? 0.3 : 0.7);
                    // The usual curve for screens: light of 0.25 becomes 135. All from 1 upwards
                    // ends at 255, which is how the longer exposures lose their bright parts.
                    to.planes[0][y * to.pitches[0] + x] =
                        static_cast<uint8_t>(255 * std::min(std::pow(seen, 1 / 2.2), 1.0));
                    // One pair of V and U serves 2 x 2 pixels, so it is written up to four times
                    // with the same values. x / 2 * 2 rounds down to the start of the pair.
                    uint8_t* const vu = to.planes[1] + y / 2 * to.pitches[1] + x / 2 * 2;
                    vu[0] = v, vu[1] = u;
                }
        }
    }
    return frames;
}

/// Somebody who stands still, with the face in the middle.
ManyFrames portrait(const std::vector<scene::Exposure>& exposures) {
    // The room is 80 pixels wider and higher than the frames, which leaves space for exposures
    // that are shifted.
    const scene::Frame room =
        photograph(scene::portraitRoom(), scene::phoneRig(kWidth + 80, kHeight + 80)).main;
    // Starts without exposures and is filled by hand. owners keeps the pixels, and frames holds
    // the images that point to them, so both must grow together.
    ManyFrames frames(64, 64, {});
    for (const scene::Exposure& e : exposures) {
        frames.owners.push_back(scene::expose(room, kWidth, kHeight, e));
        frames.frames.push_back(frames.owners.back().image);
    }
    return frames;
}
constexpr __tag_rect kFace = {350, 240, 440, 330};

// Rows fill the fields by position. The first of WholeShots reads: seed 1, 4 things, the largest
// 200, mode 256, scene 4.
struct Shot {
    const char* name;
    std::vector<scene::Exposure> exposures;
    unsigned seed;
    int things, largest;  ///< without things it is a portrait
    int64_t mode = 0;
    uint16_t scene = 0;  ///< 4 leaves pale colours as they are
    int tone = 40;
    bool face = false;  ///< the host tells where one is
};
ManyFrames take(const Shot& s) {
    return s.things > 0 ? busyRoom(s.exposures, s.seed, s.things, s.largest) : portrait(s.exposures);
}

// The first frame is the one the others are measured by: one has a quarter of its light, one four
// times as much, and both are shifted a little, as by a moving hand.
const std::vector<scene::Exposure> kThree = {
    {.light = 1}, {.light = 0.25, .dx = 3, .dy = -2}, {.light = 4, .dx = -2, .dy = 3}};
const std::vector<scene::Exposure> kPair = {{.light = 2}, {.light = 0.5, .dx = 3}};

void fuse(const char* name, const ManyFrames& f, KHDR_FACEREF faces, Pictures& made) {
    // Copying the frame copies the pixels but not where the planes point, so the loop after this
    // moves them into the copy. Otherwise the result would land in the first input.
    scene::Frame fused = f.owners[0];
    for (int i = 0; i < 2; ++i) fused.image.planes[i] += fused.pixels.data() - f.owners[0].pixels.data();
    __tag_KHDR_Param param{};
    param.lToneLength = 20, param.lBrightness = -10, param.lToneSaturation = 10;
    param.lCurveContrast = 30, param.lGhostThreshold = 6;
    KhdrHandle* engine = nullptr;
    ASSERT_EQ(KHDR_EXP_Init(nullptr, &engine), TOV_OK);
    KHDR_SetFaceInfo(engine, &faces);
    // EXPECT instead of ASSERT, so that the engine is released after a failure, too.
    EXPECT_EQ(KHDR2Frame_Run(nullptr, engine, f.frames.data(), 2, &fused.image, &param, nullptr, nullptr),
              TOV_OK);
    KHDR_EXP_Uninit(nullptr, engine);
    made.add(name, fused.image);
}

TEST(HdrPictures, TwoFrames) {
    Pictures made("hdr-two-frames");
    for (const Shot& s : {Shot{"bright-first", {{.light = 4}, {.light = 0.5, .dx = 3}}, 14, 11, 200},
                          Shot{"far-apart", {{.light = 3}, {.light = 0.3, .dx = 3}}, 21, 14, 80},
                          Shot{"dark-first", {{.light = 0.4}, {.light = 2, .dx = 3}}, 16, 12, 200},
                          Shot{"moving-lights", {{.light = 3.5}, {.light = 0.7, .dx = 3}}, 44, 20, 200},
                          Shot{"large-things", {{.light = 3}, {.light = 0.8, .dx = 3}}, 718, 30, 350}})
        fuse(s.name, take(s), {}, made);

    const int32_t up = 1;
    // The only call here that names a face; the shots above pass an empty list.
    fuse("portrait", portrait({{.light = 1.6}, {.light = 0.3}}), {1, &kFace, &up}, made);
    made.compare();
}

/// Notes what a run has decided once it knows what moved.
int32_t noteGhosts(int32_t progress, int32_t, void* user) {
    // The pointer has to be to exactly this type of tuple, as the cast checks nothing. Its
    // references reach the context while the run is still at work.
    const auto& [context, made, name] =
        *static_cast<std::tuple<KmeExpContext&, Pictures&, std::string>*>(user);
    if (progress != 10) return 0;
    made.add(name + "-ghosts", context.atReducedSize(context.ghosts.deghostPlanes[tov::kAllGhosts]));
    made.add(name + "-dark-part", context.atReducedSize(context.ghosts.deghostWeights[kDarkest]));
    made.add(name + "-bright-part", context.atReducedSize(context.ghosts.deghostWeights[kBrightest]));
    return 0;
}

TEST(HdrPictures, WholeShots) {
    // The face is given at an eighth of the frame's size: 350, 240, 440, 330 becomes 43, 30, 55,
    // 41.
    const __tag_rect face = {kFace.left / 8, kFace.top / 8, kFace.right / 8, kFace.bottom / 8};
    const int32_t up = 1;
    const _tag_TOV_HDR_FACEINFO faces = {1, &face, &up};
    Pictures made("hdr-shots");
    for (const Shot& s :
         {Shot{"few-things", kThree, 1, 4, 200, 256, 4},
          Shot{"some-things", kThree, 35, 21, 200, 0, 0, 40, true}, Shot{"many-things", kThree, 134, 27, 450},
          Shot{"night", kThree, 15, 11, 80, 1024}, Shot{"busy-night", kThree, 21, 14, 80, 1024},
          Shot{"pair", kPair, 29, 18, 200}, Shot{"large-things", kThree, 117, 16, 450},
          Shot{"portrait", kThree, 0, 0, 0, 0, 4, 40, true}}) {
        const ManyFrames f = take(s);
        const test::Context context = test::makeContext(s.mode);
        context->toneParams.toneLevel = s.tone;
        // The context keeps only the pointer, so faces stands outside the loop and outlives each
        // context.
        if (s.face) context->faceList = &faces;
        ASSERT_EQ(KME_SetSceneMode(nullptr, context.get(), s.scene), TOV_OK);
        const auto count = static_cast<int32_t>(f.count());
        ASSERT_EQ(KME_PostProcessFrames(nullptr, context.get(), f.frames.data(), count, nullptr), TOV_OK);
        std::tuple<KmeExpContext&, Pictures&, std::string> note(*context, made, s.name);
        EXPECT_EQ(
            RunHDR(nullptr, context.get(), f.frames.data(), 0, count, nullptr, 0, 0, 0, noteGhosts, &note),
            TOV_OK);
        // No separate output was passed to the run; its result is read from the first frame.
        made.add(s.name, f.frames[0]);
    }
    made.compare();
}

TEST(HdrPictures, Mosaics) {
    Pictures made("hdr-mosaics");
    for (const Shot& s : {Shot{"few-things", kThree, 10, 14, 200}, Shot{"some-things", kThree, 28, 11, 200},
                          Shot{"many-things", kThree, 38, 14, 200}}) {
        const ManyFrames f = take(s);
        // The mosaics own the raw pixels and must live until the result is added, since the array
        // below has only their images.
        const test::Mosaic mosaics[] = {test::Mosaic(f.frames[0]), test::Mosaic(f.frames[1]),
                                        test::Mosaic(f.frames[2])};
        const __tag_PXFR_OFFSCREEN frames[] = {mosaics[0].image, mosaics[1].image, mosaics[2].image};
        const test::Context context = test::makeContext();
        context->toneParams.toneLevel = 40;
        ASSERT_EQ(KME_SetRawBlack(context.get(), 64), TOV_OK);
        ASSERT_EQ(KME_PostProcessFrames(nullptr, context.get(), frames, 3, nullptr), TOV_OK);
        EXPECT_EQ(RunHDR(nullptr, context.get(), frames, 0, 3, nullptr, 0, 0, 0, nullptr, nullptr), TOV_OK);
        // The result is read from the first mosaic, as 16-bit values and before any colour is made
        // of them.
        made.add(s.name, Plane<uint16_t>{&mosaics[0].at(0, 0), kWidth, kHeight, frames[0].pitches[0]});
    }
    made.compare();
}

TEST(HdrPictures, MergedLight) {
    Pictures made("hdr-merged-light");
    // Less light than in kThree and larger shifts, up to 15 pixels, for the alignment to find.
    const std::vector<scene::Exposure> dark = {
        {.light = 0.3}, {.light = 0.1, .dx = 15, .dy = -8}, {.light = 1.2, .dx = -8, .dy = 15}};
    for (const Shot& s : {Shot{"day", kThree, 1, 4, 200}, Shot{"dim", dark, 25, 14, 100, 0, 0, 60},
                          Shot{"night", kThree, 313, 19, 200, 1024}}) {
        const ManyFrames f = take(s);
        const test::Context context = test::makeContext(s.mode);
        ASSERT_EQ(KME_AlignHighDynamicRangeImage(nullptr, context.get(), f.frames.data(), 0, 3, nullptr, 0, 0,
                                                 0, nullptr, nullptr),
                  TOV_OK);
        // The grids are read between the two calls, so they show the state after the alignment and
        // before the tone mapping.
        for (const HdrRole role : {kReference, kDarkest, kBrightest})
            made.add(s.name + ("-part-" + std::to_string(role)),
                     context->cells.weightGrids[role].plane(context->blocks.frameGridCols,
                                                            context->blocks.frameGridRows));
        made.add(s.name + std::string("-colour-correction"),
                 context->corrections.brightUGrid.plane(context->blocks.frameGridCols,
                                                        context->blocks.frameGridRows));
        // Copies the description only, not the pixels: the tone mapping writes into the first
        // frame's own memory.
        __tag_PXFR_OFFSCREEN toned = f.frames[0];
        ASSERT_EQ(KME_TonemapHighDynamicRangeImage(nullptr, context.get(), f.frames.data(), 0, &toned, s.tone,
                                                   0, nullptr, nullptr),
                  TOV_OK);
        made.add(s.name, toned);
    }
    made.compare();
}

}  // namespace
}  // namespace tov
