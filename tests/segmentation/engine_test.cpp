/*
 * Runs SegEngine and the KSEG_ functions around it with fake networks, so that each test decides
 * what a network answers and sees what it was given. engineOf() describes an engine in `wanted`,
 * lets the constructor fetch that description through g_init_func_list, swaps in FakeModels and
 * only then calls init(). The tests follow a picture through preparation, the extra inputs for
 * last masks and faces, the networks, and the conversion of scores into masks. Others cover the
 * cleaning of masks, the error codes and the logged reasons.
 */
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "segmentation/seg_engine.h"
#include "support/captured_log.h"

namespace {

// Pixels are numbered row by row in a 4 x 4 image, so pixel 5 is column 1 of row 1.
constexpr int kSide = 4, kPixels = kSide * kSide;
constexpr KSEG_MODEL kFreeNumber = 4000;

using Inputs = std::vector<std::vector<uint8_t>>;

/// A network that a test answers for.
class FakeModel : public Model<unsigned char> {
  public:
    using Answer = std::function<SegStatus(const Inputs&, float* const*)>;
    FakeModel(const ModelEntry& entry, Answer answer) : Model(entry), answer_(std::move(answer)) {}
    SegStatus init() override { return SegStatus::ok; }
    SegStatus uninit() override { return SegStatus::ok; }
    SegStatus forward(const unsigned char* const* images, float* const* outputs, data_format) override {
        // Copies the images, so that a test can keep them after the run; the length comes from the
        // sizes in the model's entry.
        Inputs inputs;
        for (int i = 0; i < entry_.inputCount; ++i)
            inputs.emplace_back(images[i], images[i] + input(i).size());
        return answer_(inputs, outputs);
    }

  private:
    Answer answer_;
};

// The functions put into g_init_func_list capture nothing, so they can reach the description only
// through a global. It keeps the last one, which tests read and alter to build further entries.
EngineSpec wanted;

/// An engine of a type, with networks that take images of the given numbers of channels.
SegEngine* engineOf(EngineType type, std::vector<std::vector<int>> inputs, KSEG_MODEL id,
                    const FakeModel::Answer& answer) {
    // Starts from an empty description, or values from the engine before would remain in the
    // fields that aren't set here.
    wanted = {};
    wanted.type = type;
    wanted.modelCount = static_cast<int32_t>(inputs.size());
    wanted.inputHeight = wanted.inputWidth = wanted.outputHeight = wanted.outputWidth = kSide;
    wanted.outputChannels = 2;
    for (size_t m = 0; m < inputs.size(); ++m) {
        ModelEntry& model = wanted.models[m];
        model.inputCount = static_cast<int32_t>(inputs[m].size());
        // Each network has one output with two planes of scores: the rest of the image comes
        // first, and the person follows from kPixels on.
        model.outputCount = 1;
        for (size_t i = 0; i < inputs[m].size(); ++i)
            model.inputs[i] = {.height = kSide, .width = kSide, .channels = inputs[m][i]};
        model.outputs[0] = {.height = kSide, .width = kSide, .channels = 2};
    }
    g_init_func_list[static_cast<size_t>(id)] = [](EngineSpec* spec) {
        *spec = wanted;
        return spec;
    };
    // The constructor reads the entry for `id`, so the function has to be in place before it and
    // can go right after. The entry is null afterwards, whatever it held. The caller owns the
    // engine.
    auto* const engine = new SegEngine(nullptr, id);
    g_init_func_list[static_cast<size_t>(id)] = nullptr;
    // The fakes have to be in place before init(), which also sets up the networks.
    for (size_t m = 0; m < inputs.size(); ++m)
        engine->models[m] = std::make_unique<FakeModel>(wanted.models[m], answer);
    EXPECT_EQ(engine->init(), SegStatus::ok);
    return engine;
}

const std::vector<uint8_t> kImage(3 * kPixels, 50);

TEST(SegEngine, TellsTheNetworkWhereItSawPeopleLast) {
    // The answer refers to `last` and `fails`, so they are declared before the engine and outlive
    // it.
    std::vector<uint8_t> last;
    bool fails = false;
    const std::unique_ptr<SegEngine> engine(engineOf(EngineType::withLastMask, {{3, 1}}, kFreeNumber,
                                                     [&](const Inputs& inputs, float* const* out) {
                                                         last = inputs[1];
                                                         for (int i = 0; i < kPixels; ++i) {
                                                             out[0][i] = 0;
                                                             // Pixels 0 to 4 are a person, with a score of 1
                                                             // against 0.
                                                             out[0][kPixels + i] = i < 5 ? 1.0f : -1.0f;
                                                         }
                                                         return fails ? SegStatus::invalid : SegStatus::ok;
                                                     }));
    std::vector<float> scores(2 * kPixels);
    ASSERT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::ok);
    // Before the first result there is no last mask, and the network gets zeros.
    EXPECT_EQ(last, std::vector<uint8_t>(kPixels, 0));
    ASSERT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::ok);
    // The mask handed on is a decision and not a soft value: a score of 1 against 0 would be 0.73,
    // or about 186 of 255.
    EXPECT_EQ(last[4], 255);
    EXPECT_EQ(last[5], 0);
    EXPECT_EQ(KSEG_Input_ResetPreFrame(engine.get()), 0);
    fails = true;  // what a failed run left in the buffer isn't a mask
    EXPECT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::invalid);
    EXPECT_EQ(last, std::vector<uint8_t>(kPixels, 0));
    EXPECT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::invalid);
    EXPECT_EQ(last, std::vector<uint8_t>(kPixels, 0));
}

/// In the form that each network knows from its training, between the image and the place of faces.
TEST(SegEngine, ShowsEachNetworkItsLastMaskInItsOwnWay) {
    // `person` and `rest` are the bytes that the second input must hold for pixels 4 and 5 after a
    // first run. They depend on the number as well as the type: a last mask may be inverted, use
    // 127 in place of 255 or be left empty.
    const struct {
        EngineType type;
        KSEG_MODEL id;
        int person, rest;
    } cases[] = {{EngineType::withLastMask, kFreeNumber, 255, 0},
                 {EngineType::withLastMask, 8000, 0, 255},
                 {EngineType::withLastMask, 8001, 0, 255},
                 {EngineType::withLastMask, 44, 255, 0},
                 {EngineType::withLastMask, 1003, 127, 0},
                 {EngineType::withLastMaskAndPrior, 957, 127, 0},
                 {EngineType::withLastMaskAndPrior, kFreeNumber, 0, 0}};
    // Covers pixel 5, which is not part of the person, so the place of the face can't be mistaken
    // for the last mask.
    const __tag_rect face{0, 0, 3, 3};
    const _tag_SEG_FACE_PARAM faces{1, &face};
    for (const auto& c : cases) {
        const bool prior = c.type == EngineType::withLastMaskAndPrior;
        Inputs seen;
        const std::unique_ptr<SegEngine> engine(engineOf(c.type,
                                                         {prior ? std::vector{3, 1, 1} : std::vector{3, 1}},
                                                         c.id, [&](const Inputs& inputs, float* const* out) {
                                                             seen = inputs;
                                                             for (int i = 0; i < kPixels; ++i) {
                                                                 out[0][i] = 0;
                                                                 out[0][kPixels + i] = i < 5 ? 1.0f : -1.0f;
                                                             }
                                                             return SegStatus::ok;
                                                         }));
        EXPECT_EQ(KSEG_Input_SetFace(engine.get(), &faces), 0) << "also where no network asks for them";
        std::vector<float> scores(2 * kPixels);
        // The first run only produces the mask; the second is the one that shows it, and `seen`
        // keeps the inputs of that run.
        for (int run = 0; run < 2; ++run)
            ASSERT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::ok);
        EXPECT_EQ(seen[1][4], c.person) << c.id;
        EXPECT_EQ(seen[1][5], c.rest) << c.id;
        if (prior) {
            EXPECT_EQ(seen[2][5], 255) << c.id;
        }
    }
}

TEST(SegEngine, PacksThePlaceOfFacesBehindEveryPixel) {
    Inputs seen;
    const std::unique_ptr<SegEngine> engine(
        engineOf(EngineType::withPrior, {{4}}, kFreeNumber, [&](const Inputs& inputs, float* const*) {
            seen = inputs;
            return SegStatus::ok;
        }));
    const __tag_rect face{0, 0, 3, 3};
    const _tag_SEG_FACE_PARAM faces{1, &face};
    ASSERT_EQ(KSEG_Input_SetFace(engine.get(), &faces), 0);
    std::vector<float> scores(2 * kPixels);
    ASSERT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::ok);
    // The first pixel is inside the face and gets 255 behind its three image bytes; the last
    // pixel, at (3, 3), is outside and gets 0.
    EXPECT_EQ(std::vector<uint8_t>(seen[0].begin(), seen[0].begin() + 4),
              (std::vector<uint8_t>{50, 50, 50, 255}));
    EXPECT_EQ(seen[0].back(), 0);
}

TEST(SegEngine, MattingTakesTheBandFromTheSecondNetwork) {
    int runs = 0;
    bool secondFails = false, nobody = false;
    const std::unique_ptr<SegEngine> engine(engineOf(
        EngineType::matting, {{3}, {1, 3}}, kFreeNumber, [&](const Inputs& inputs, float* const* out) {
            ++runs;
            if (inputs.size() == 2 && secondFails) return SegStatus::unsupported;
            for (int i = 0; i < kPixels; ++i) {
                if (inputs.size() == 2) {
                    out[0][i] = 0.4f;
                } else {  // the left half is a person, as far as the first one can tell
                    out[0][i] = 0;
                    // 0.5 against 0 is a probability of 0.62, which leaves the left half in doubt;
                    // -9 makes the right half practically certain not to be a person.
                    out[0][kPixels + i] = i % kSide < 2 && !nobody ? 0.5f : -9.0f;
                }
            }
            return SegStatus::ok;
        }));
    // Gives the second network an answer of its own: one plane with 0.4 everywhere, and a failure
    // on demand. It still adds to `runs`, so the count covers both networks.
    engine->models[1] = std::make_unique<FakeModel>(
        [] {
            ModelEntry entry = wanted.models[1];
            entry.inputs[0].channels = 1;
            return entry;
        }(),
        [&](const Inputs&, float* const* out) {
            ++runs;
            std::fill_n(out[0], kPixels, 0.4f);
            return secondFails ? SegStatus::unsupported : SegStatus::ok;
        });
    std::vector<uint8_t> alpha(kPixels);
    ASSERT_EQ(KSEG_DoSegment(engine.get(), kImage.data(), alpha.data()), 0);
    EXPECT_EQ(runs, 2);
    // 0.4 * 255 = 102 is the second network's answer; the first one's 0.62 would have given about
    // 159.
    EXPECT_EQ(alpha[0], 102);
    nobody = true;
    ASSERT_EQ(KSEG_DoSegment(engine.get(), kImage.data(), alpha.data()), 0);
    EXPECT_EQ(alpha, std::vector<uint8_t>(kPixels, 0)) << "the last person has gone";
    nobody = false;
    secondFails = true;
    // The failure of the second network fails the whole call, and SegStatus::unsupported reaches
    // the caller as 3.
    EXPECT_EQ(KSEG_DoSegment(engine.get(), kImage.data(), alpha.data()), 3);
    // init() has to compare the engine's size with that of its networks, which still expect images
    // 4 pixels wide.
    engine->inputWidth = kSide / 2;  // its pictures would be too small
    EXPECT_EQ(engine->init(), SegStatus::invalid);
}

// Pixel i has the scores (0, i - 6.5): the second half of the image is more likely a person than not.
TEST(SegEngine, AnswersInEveryForm) {
    std::unique_ptr<SegEngine> engine(
        engineOf(EngineType::plain, {{3}}, kFreeNumber, [](const Inputs&, float* const* out) {
            for (int i = 0; i < kPixels; ++i) {
                out[0][i] = 0;
                out[0][kPixels + i] = static_cast<float>(i) - 6.5f;
            }
            return SegStatus::ok;
        }));
    int32_t width = 0, height = 0, channels = 0;
    ASSERT_EQ(KSEG_GetSegWHC(engine.get(), &width, &height, &channels), 0);
    // The size is reported as width, height and channels, in this order.
    EXPECT_EQ(std::vector({width, height, channels}), std::vector({kSide, kSide, 2}));
    for (const auto scoresOf : {KSEG_DoSegment_RawOut, KSEG_DoSegment_Floatout}) {
        std::vector<float> scores(2 * kPixels);
        ASSERT_EQ(scoresOf(engine.get(), kImage.data(), scores.data()), 0);
        // The person's plane starts at kPixels, and 9 - 6.5 = 2.5 must come through unchanged from
        // both functions.
        EXPECT_EQ(scores[kPixels + 9], 2.5f);
    }
    std::vector<uint8_t> soft(kPixels), classes(kPixels);
    ASSERT_EQ(KSEG_DoSegment_SoftMaskOut(engine.get(), kImage.data(), soft.data()), 0);
    ASSERT_EQ(KSEG_DoSegment_HardMaskOut(engine.get(), kImage.data(), classes.data()), 0);
    for (size_t i = 0; i < kPixels; ++i) {
        // Pixel 6 has -0.5 and pixel 7 has 0.5, so the classes change between them. The soft mask
        // has to cross its middle at the same place, with about 96 and 159.
        EXPECT_EQ(classes[i], i >= 7) << i;
        EXPECT_EQ(soft[i] > 127, i >= 7) << i;
    }

    ModelEntry sure = wanted.models[0];
    // Marks the output as finished probabilities, which must not be turned into probabilities a
    // second time: 0.8 * 255 = 204, where another softmax over 0.2 and 0.8 would give about 165.
    sure.outputs[0].probability = true;
    engine->models[0] = std::make_unique<FakeModel>(sure, [](const Inputs&, float* const* out) {
        std::fill_n(out[0], kPixels, 0.2f);
        std::fill_n(out[0] + kPixels, kPixels, 0.8f);
        return SegStatus::ok;
    });
    ASSERT_EQ(KSEG_DoSegment_SoftMaskOut(engine.get(), kImage.data(), soft.data()), 0);
    EXPECT_EQ(soft, std::vector<uint8_t>(kPixels, 204));
}

TEST(SegEngine, GivesEachPersonAMask) {
    // One cell of the grid is sure, and its mask is the left half, with half the rows.
    constexpr int kSmall = kPixels / 2;
    // engineOf() can't be used here, because the network needs two outputs of different shapes.
    wanted = {};
    wanted.type = EngineType::instances;
    wanted.modelCount = 1;
    wanted.inputHeight = wanted.inputWidth = wanted.outputHeight = wanted.outputWidth = kSide;
    wanted.outputChannels = 1;
    wanted.models[0].inputCount = 1, wanted.models[0].outputCount = 2;
    wanted.models[0].inputs[0] = {.height = kSide, .width = kSide, .channels = 3};
    // The first output holds one score for each of the 2 x 2 cells, and the second holds a plane
    // for each cell, which is why it has 4 channels.
    wanted.models[0].outputs[0] = {.height = 2, .width = 2, .channels = 1};
    wanted.models[0].outputs[1] = {.height = kSide / 2, .width = kSide, .channels = 4};
    g_init_func_list[kFreeNumber] = [](EngineSpec* spec) {
        *spec = wanted;
        return spec;
    };
    SegEngine engine(nullptr, kFreeNumber);
    g_init_func_list[kFreeNumber] = nullptr;
    engine.models[0] = std::make_unique<FakeModel>(wanted.models[0], [](const Inputs&, float* const* out) {
        std::fill_n(out[0], 4, 0.0f);
        std::fill_n(out[1], 4 * kSmall, 0.0f);
        // Cell 2 is the sure one, so its mask is plane 2, which starts at 2 * kSmall = 16. The
        // other planes stay empty, and taking a wrong one would give an empty mask.
        out[0][2] = 0.9f;
        for (int i = 0; i < kSmall; ++i) out[1][2 * kSmall + i] = i % kSide < 2 ? 1.0f : 0.0f;
        return SegStatus::ok;
    });
    ASSERT_EQ(engine.init(), SegStatus::ok);
    // There is room for ten masks, though only the first is filled here. The count starts at -1,
    // so a call that doesn't set it is noticed.
    std::vector<uint8_t> masks(10 * kPixels);
    int32_t count = -1;
    ASSERT_EQ(KSEG_DoInstSeg_SoftMaskOut(&engine, kImage.data(), masks.data(), &count), 0);
    EXPECT_EQ(count, 1);
    // The mask has 2 rows and the result has 4, so its rows are stretched while the columns stay
    // as they are.
    for (size_t i = 0; i < kPixels; ++i) EXPECT_EQ(masks[i], i % kSide < 2 ? 255 : 0) << i;
}

TEST(SegEngine, BringsFramesToTheNetworkAndMasksBack) {
    const std::unique_ptr<SegEngine> engine(engineOf(
        EngineType::plain, {{3}}, kFreeNumber, [](const Inputs&, float* const*) { return SegStatus::ok; }));
    std::vector<uint8_t> frame(3 * kPixels), input(3 * kPixels), mask(kPixels), back(kPixels);
    // Values up to 5 * 47 = 235 don't wrap, so each byte is unique and a misplaced pixel is
    // noticed.
    for (size_t i = 0; i < frame.size(); ++i) frame[i] = static_cast<uint8_t>(5 * i);
    const __tag_PXFR_OFFSCREEN image{TOV_BGR888, kSide, kSide, {frame.data()}, {3 * kSide}};
    ASSERT_EQ(KSEG_PreProcess(engine.get(), &image, nullptr, 180, input.data()), 0);
    // Uses the first channel of the prepared picture as if it were the network's mask, so
    // PostProcess has to undo exactly what PreProcess did.
    for (size_t i = 0; i < kPixels; ++i) mask[i] = input[3 * i];
    ASSERT_EQ(KSEG_PostProcess(engine.get(), mask.data(), nullptr, 180, back.data(), kSide, kSide), 0);
    for (size_t i = 0; i < kPixels; ++i) {
        // Half a turn puts pixel i at 15 - i.
        EXPECT_EQ(mask[i], frame[3 * (kPixels - 1 - i)]) << i;
        EXPECT_EQ(back[i], frame[3 * i]) << i;
    }

    // A wide frame for a network that takes upright ones.
    engine->inputWidth = engine->outputWidth = kSide / 2;
    const __tag_PXFR_OFFSCREEN wide{TOV_BGR888, kSide, kSide / 2, {frame.data()}, {3 * kSide}};
    for (const int rotation : {90, 270}) {
        ASSERT_EQ(KSEG_PreProcess(engine.get(), &wide, nullptr, rotation, input.data()), 0);
        for (size_t i = 0; i < kPixels / 2; ++i) mask[i] = input[3 * i];
        ASSERT_EQ(
            KSEG_PostProcess(engine.get(), mask.data(), nullptr, rotation, back.data(), kSide / 2, kSide), 0);
        // At 90 degrees the frame's bottom left pixel, number 4, comes first, which is a clockwise
        // turn; at 270 it is the top right one, number 3.
        EXPECT_EQ(mask[0], frame[3 * (rotation == 90 ? kSide : kSide - 1)]);
        for (size_t i = 0; i < kPixels / 2; ++i) EXPECT_EQ(back[i], frame[3 * i]) << rotation << ' ' << i;
    }
}

TEST(SegEngine, CleansMasksWithTheLimitsInTheirOrder) {
    // No network is needed for this, so an engine without a model will do.
    SegEngine engine(nullptr, kFreeNumber);
    constexpr int kWidth = 30;
    // A sure hand on the left, and beside it 30 loose pixels of the body.
    std::vector<uint8_t> body(kWidth * kWidth), hand(100);
    for (size_t i = 0; i < hand.size(); ++i) hand[i] = i % 10 < 5 ? 200 : 10;
    // 6 rows of 5 pixels lie between the limits 20 and 150 used below, so exchanging the limits
    // can change the outcome.
    for (size_t y = 14; y < 20; ++y) std::fill_n(&body[y * kWidth + 20], 5, uint8_t{180});
    const uint8_t* const hands[] = {hand.data()};
    // 10 x 10 pixels, the size of the hand's mask. Its sure left half falls on columns 15 to 19,
    // right beside the loose pixels.
    const __tag_rect place{15, 12, 25, 22};
    std::vector<uint8_t> merged = body, expected = body;
    // The KSEG_ function takes the two limits in the opposite order to Merge_Hands2bodyv2: 20, 150
    // here stands for 150, 20 there.
    ASSERT_EQ(KSEG_Output_MergeHand2Body(&engine, hands, &place, 1, merged.data(), kWidth, kWidth, 20, 150),
              0);
    ASSERT_EQ(Merge_Hands2bodyv2(nullptr, hands, &place, 1, expected.data(), kWidth, kWidth, 150, 20), 0);
    EXPECT_EQ(merged, expected);
    // The same order as in the KSEG_ call gives another mask, which proves that the limits are
    // really exchanged. `body` itself is changed, so the copies had to be made before.
    ASSERT_EQ(Merge_Hands2bodyv2(nullptr, hands, &place, 1, body.data(), kWidth, kWidth, 20, 150), 0);
    EXPECT_NE(merged, body);

    __tag_PXFR_OFFSCREEN image{TOV_GRAY8, kWidth, kWidth, {merged.data()}, {kWidth}};
    const __tag_rect face{16, 13, 24, 21};
    const _tag_SEG_FACE_PARAM faces{1, &face};
    // A stray pixel far from the face has to go, while the hand, which overlaps the face at (17,
    // 17), keeps its 200. The image points at `merged`, so the cleaning happens in place.
    merged[0] = 255;
    ASSERT_EQ(KSEG_Output_Remove_Noportrait_Area(&engine, &image, &faces, 100), 0);
    EXPECT_EQ(merged[0], 0);
    EXPECT_EQ(merged[17 * kWidth + 17], 200);

    // 3 is the code of SegStatus::unsupported, as in the matting test.
    EXPECT_EQ(KSEG_ROIMatting(), 3);
    EXPECT_EQ(KSEG_Input_SetDepth(), 3);
    EXPECT_EQ(KSEG_SetThreadNum(), 0);
}

TEST(SegEngine, ArgumentsThatCantBeUsed) {
    SegEngine* engine = nullptr;
    EXPECT_EQ(KSEG_Init(nullptr, 0, &engine), 2);
    EXPECT_EQ(KSEG_Init(nullptr, 10000, &engine), 2);
    EXPECT_EQ(engine, nullptr);
    // Unlike a number out of range, this one leaves an engine behind in spite of the error, so the
    // caller still has to release it with KSEG_Uninit.
    EXPECT_EQ(KSEG_Init(nullptr, 12, &engine), 12);  // a number without a model
    ASSERT_NE(engine, nullptr);
    EXPECT_EQ(KSEG_Init(nullptr, 60, &engine), 2);  // the variable is taken
    std::vector<uint8_t> mask(kPixels);
    EXPECT_EQ(KSEG_DoSegment(engine, kImage.data(), mask.data()), 2);
    EXPECT_EQ(KSEG_DoSegment(engine, kImage.data(), nullptr), 2);
    KSEG_Uninit(&engine);
    EXPECT_EQ(engine, nullptr);
    // KSEG_Uninit has set the variable to null, and calling it again on that must do no harm.
    KSEG_Uninit(&engine);
    EXPECT_EQ(KSEG_DoSegment(nullptr, kImage.data(), mask.data()), 2);
}

TEST(SegEngine, SaysWhyArgumentsCantBeUsed) {
    const std::unique_ptr<SegEngine> made(engineOf(
        EngineType::plain, {{3}}, kFreeNumber, [](const Inputs&, float* const*) { return SegStatus::ok; }));
    SegEngine* const engine = made.get();
    // engineOf() has just set the entry of this number to null, so this engine finds no model.
    SegEngine empty(nullptr, kFreeNumber);
    std::vector<uint8_t> pixels(3 * kPixels), out(3 * kPixels);
    const __tag_PXFR_OFFSCREEN frame{TOV_BGR888, kSide, kSide, {pixels.data()}, {3 * kSide}};
    const __tag_rect beside{90, 90, 95, 95};
    // Each case alters its own copy of a valid frame, so one fault at a time is tested and the
    // cases don't affect each other.
    const auto prepare = [&](SegEngine* by, auto change, const __tag_rect* crop = nullptr) {
        __tag_PXFR_OFFSCREEN changed = frame;
        change(changed);
        return KSEG_PreProcess(by, &changed, crop, 0, out.data());
    };
    const auto asItIs = [](auto&) {};
    const struct {
        // The arrays in the calls are temporaries that give KSEG_Init the address of a pointer,
        // null or not; they live until the call has returned.
        std::function<int32_t()> call;
        const char* reason;
    } cases[] = {
        {[] { return KSEG_Init(nullptr, 60, nullptr); }, "null"},
        {[&] { return KSEG_Init(nullptr, 60, std::array{engine}.data()); }, "isn't null"},
        {[] { return KSEG_Init(nullptr, 0, std::array<SegEngine*, 1>{}.data()); }, "1 to 9999"},
        {[&] { return prepare(&empty, asItIs); }, "no model"},
        {[&] { return prepare(engine, [](auto& f) { f.format = TOV_GRAY8; }); }, "TOV_NV12"},
        {[&] { return prepare(engine, [](auto& f) { f.pitches[0] = 1; }); }, "lacks pixels"},
        {[&] { return prepare(engine, asItIs, &beside); }, "beside the frame"},
        {[&] { return KSEG_PostProcess(engine, out.data(), &beside, 0, pixels.data(), 4, 4); }, "beside"},
        {[&] { return KSEG_DoSegment(&empty, pixels.data(), out.data()); }, "made to its end"},
        {[&] { return KSEG_Output_MergeHand2Body(engine, nullptr, nullptr, 1, out.data(), 4, 4, 1, 1); },
         "hands"},
    };
    for (const auto& c : cases) {
        // A new log for each case, so the message of one can't satisfy the check of the next.
        tov::CapturedLog log;
        EXPECT_EQ(c.call(), 2) << c.reason;
        // The text has to begin with the prefix of the public functions, so that a reader of the
        // log knows which interface refused the call.
        EXPECT_TRUE(log.text().starts_with("KSEG_")) << log.text();
        EXPECT_NE(log.text().find(c.reason), std::string::npos) << log.text();
    }
}

}  // namespace
