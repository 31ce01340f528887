#include "segmentation/model.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "nn/graph/lists.h"
#include "nn/graph/ops.h"
#include "nn/models/models.h"

namespace {

constexpr int kSide = 320, kPixels = kSide * kSide;

NetworkData dataFor(uint32_t device) {
    const tov::nn::LinkedModel m = tov::nn::linkedModel(35, device);
    return {m.graph, m.graphSize, m.weights, m.weightSize};
}

ModelEntry entryWith(const NetworkData& data) {
    ModelEntry entry;
    static_cast<NetworkData&>(entry) = data;
    entry.inputCount = entry.outputCount = 1;
    entry.inputs[0] = {.height = kSide, .width = kSide, .channels = 3, .mean = {}, .scale = {255, 255, 255}};
    entry.outputs[0] = {.height = kSide, .width = kSide, .channels = 2};
    return entry;
}

/// Whether it runs, and finds nobody in a gray picture.
bool findsNobody(BrioModel<unsigned char>& model) {
    const std::vector<uint8_t> image(size_t{3} * kPixels, 90);
    std::vector<float> scores(size_t{2} * kPixels);
    const uint8_t* const in[] = {image.data()};
    float* const out[] = {scores.data()};
    return model.forward(in, out, data_format::planar) == SegStatus::ok && scores[0] > scores[kPixels];
}

/// In a process of its own, which finds no driver. It ends without looking for leaks: leak checkers may trip
/// over what a library leaves behind that was loaded in vain.
TEST(BrioModelDeathTest, RunsOnTheProcessorWithoutADriver) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto live = [] {
        setenv("OCL_ICD_VENDORS", "/nowhere/", 1);
        ModelEntry entry = entryWith(dataFor(tov::nn::kOpenCl));
        BrioModel<unsigned char> refused(entry, nullptr);
        if (refused.init() == SegStatus::ok) std::_Exit(1);
        entry.spare = dataFor(tov::nn::kNeon);
        BrioModel<unsigned char> model(entry, nullptr);
        if (model.init() != SegStatus::ok) std::_Exit(2);
        std::_Exit(findsNobody(model) ? 0 : 3);
    };
    EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

TEST(BrioModel, TurnsToItsSpareWhenTheDeviceRefusesToRun) {
    const NetworkData sound = dataFor(tov::nn::kNeon);
    std::vector<uint8_t> graph(sound.graph, sound.graph + sound.graphSize);
    auto* const net = reinterpret_cast<tov::nn::TovN_Net_Stru*>(graph.data());
    const uint32_t first = tov::nn::entries(net, net->layers)[0];
    tov::nn::at<tov::nn::ConvOp>(net, first)->group = 5;  // which only shows when it runs
    ModelEntry entry = entryWith({graph.data(), sound.graphSize, sound.weights, sound.weightSize});
    for (const NetworkData& spare : {NetworkData{}, sound}) {
        entry.spare = spare;
        BrioModel<unsigned char> model(entry, nullptr);
        ASSERT_EQ(model.init(), SegStatus::ok);
        EXPECT_EQ(findsNobody(model), spare.graph != nullptr);
        EXPECT_EQ(findsNobody(model), spare.graph != nullptr);
    }
}

}  // namespace
