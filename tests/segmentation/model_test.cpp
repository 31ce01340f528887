#include "segmentation/model.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "nn/models/models.h"

namespace {

/// In a process of its own, which finds no driver. It ends without looking for leaks: leak checkers may trip
/// over what a library leaves behind that was loaded in vain.
TEST(BrioModelDeathTest, RunsOnTheProcessorWithoutADriver) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto live = [] {
        setenv("OCL_ICD_VENDORS", "/nowhere/", 1);
        const auto data = [](uint32_t device) {
            const tov::nn::LinkedModel m = tov::nn::linkedModel(35, device);
            return NetworkData{m.graph, m.graphSize, m.weights, m.weightSize};
        };
        constexpr int kSide = 320;
        ModelEntry entry;
        static_cast<NetworkData&>(entry) = data(tov::nn::kOpenCl);
        entry.inputCount = entry.outputCount = 1;
        entry.inputs[0] = {
            .height = kSide, .width = kSide, .channels = 3, .mean = {}, .scale = {255, 255, 255}};
        entry.outputs[0] = {.height = kSide, .width = kSide, .channels = 2};
        BrioModel<unsigned char> refused(entry, nullptr);
        if (refused.init() == SegStatus::ok) std::_Exit(1);
        entry.spare = data(tov::nn::kNeon);
        BrioModel<unsigned char> model(entry, nullptr);
        if (model.init() != SegStatus::ok) std::_Exit(2);
        const std::vector<uint8_t> image(size_t{3} * kSide * kSide, 90);
        std::vector<float> scores(size_t{2} * kSide * kSide);
        const uint8_t* const in[] = {image.data()};
        float* const out[] = {scores.data()};
        if (model.forward(in, out, data_format::planar) != SegStatus::ok) std::_Exit(3);
        std::_Exit(scores[0] > scores[size_t{kSide} * kSide] ? 0 : 4);
    };
    EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

}  // namespace
