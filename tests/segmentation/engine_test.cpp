#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "segmentation/seg_engine.h"

namespace {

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
        Inputs inputs;
        for (int i = 0; i < entry_.inputCount; ++i)
            inputs.emplace_back(images[i], images[i] + input(i).size());
        return answer_(inputs, outputs);
    }

  private:
    Answer answer_;
};

EngineSpec wanted;

/// An engine of a type, with networks that take images of the given numbers of channels.
SegEngine* engineOf(EngineType type, std::vector<std::vector<int>> inputs, KSEG_MODEL id,
                    const FakeModel::Answer& answer) {
    wanted = {};
    wanted.type = type;
    wanted.modelCount = static_cast<int32_t>(inputs.size());
    wanted.inputHeight = wanted.inputWidth = wanted.outputHeight = wanted.outputWidth = kSide;
    wanted.outputChannels = 2;
    for (size_t m = 0; m < inputs.size(); ++m) {
        ModelEntry& model = wanted.models[m];
        model.inputCount = static_cast<int32_t>(inputs[m].size());
        model.outputCount = 1;
        for (size_t i = 0; i < inputs[m].size(); ++i)
            model.inputs[i] = {.height = kSide, .width = kSide, .channels = inputs[m][i]};
        model.outputs[0] = {.height = kSide, .width = kSide, .channels = 2};
    }
    g_init_func_list[static_cast<size_t>(id)] = [](EngineSpec* spec) {
        *spec = wanted;
        return spec;
    };
    auto* const engine = new SegEngine(nullptr, id);
    g_init_func_list[static_cast<size_t>(id)] = nullptr;
    for (size_t m = 0; m < inputs.size(); ++m)
        engine->models[m] = std::make_unique<FakeModel>(wanted.models[m], answer);
    EXPECT_EQ(engine->init(), SegStatus::ok);
    return engine;
}

const std::vector<uint8_t> kImage(3 * kPixels, 50);

TEST(SegEngine, TellsTheNetworkWhereItSawPeopleLast) {
    std::vector<uint8_t> last;
    bool fails = false;
    const std::unique_ptr<SegEngine> engine(engineOf(EngineType::withLastMask, {{3, 1}}, kFreeNumber,
                                                     [&](const Inputs& inputs, float* const* out) {
                                                         last = inputs[1];
                                                         for (int i = 0; i < kPixels; ++i) {
                                                             out[0][i] = 0;
                                                             out[0][kPixels + i] = i < 5 ? 1.0f : -1.0f;
                                                         }
                                                         return fails ? SegStatus::invalid : SegStatus::ok;
                                                     }));
    std::vector<float> scores(2 * kPixels);
    ASSERT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::ok);
    EXPECT_EQ(last, std::vector<uint8_t>(kPixels, 0));
    ASSERT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::ok);
    EXPECT_EQ(last[4], 255);
    EXPECT_EQ(last[5], 0);
    EXPECT_EQ(KSEG_Input_ResetPreFrame(engine.get()), 0);
    fails = true;  // what a failed run left in the buffer isn't a mask
    EXPECT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::invalid);
    EXPECT_EQ(last, std::vector<uint8_t>(kPixels, 0));
    EXPECT_EQ(engine->segment(kImage.data(), scores.data()), SegStatus::invalid);
    EXPECT_EQ(last, std::vector<uint8_t>(kPixels, 0));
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
    EXPECT_EQ(std::vector<uint8_t>(seen[0].begin(), seen[0].begin() + 4),
              (std::vector<uint8_t>{50, 50, 50, 255}));
    EXPECT_EQ(seen[0].back(), 0);
}

TEST(SegEngine, MattingTakesTheBandFromTheSecondNetwork) {
    int runs = 0;
    bool secondFails = false;
    const std::unique_ptr<SegEngine> engine(engineOf(
        EngineType::matting, {{3}, {1, 3}}, kFreeNumber, [&](const Inputs& inputs, float* const* out) {
            ++runs;
            if (inputs.size() == 2 && secondFails) return SegStatus::unsupported;
            for (int i = 0; i < kPixels; ++i) {
                if (inputs.size() == 2) {
                    out[0][i] = 0.4f;
                } else {  // the left half is a person, as far as the first one can tell
                    out[0][i] = 0;
                    out[0][kPixels + i] = i % kSide < 2 ? 0.5f : -9.0f;
                }
            }
            return SegStatus::ok;
        }));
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
    EXPECT_EQ(alpha[0], 102);
    secondFails = true;
    EXPECT_EQ(KSEG_DoSegment(engine.get(), kImage.data(), alpha.data()), 3);
}

TEST(SegEngine, ArgumentsThatCantBeUsed) {
    SegEngine* engine = nullptr;
    EXPECT_EQ(KSEG_Init(nullptr, 0, &engine), 2);
    EXPECT_EQ(KSEG_Init(nullptr, 10000, &engine), 2);
    EXPECT_EQ(engine, nullptr);
    EXPECT_EQ(KSEG_Init(nullptr, 12, &engine), 12);  // a number without a model
    ASSERT_NE(engine, nullptr);
    EXPECT_EQ(KSEG_Init(nullptr, 60, &engine), 2);  // the variable is taken
    std::vector<uint8_t> mask(kPixels);
    EXPECT_EQ(KSEG_DoSegment(engine, kImage.data(), mask.data()), 2);
    EXPECT_EQ(KSEG_DoSegment(engine, kImage.data(), nullptr), 2);
    KSEG_Uninit(&engine);
    EXPECT_EQ(engine, nullptr);
    KSEG_Uninit(&engine);
    EXPECT_EQ(KSEG_DoSegment(nullptr, kImage.data(), mask.data()), 2);
}

}  // namespace
