/*
 * Runs BrioModel on real and handmade networks to see how it feeds inputs and when it falls back
 * to the spare network. A ModelEntry describes the network, its sizes and the spare, and is
 * complete before a model is built from it; init then has to succeed before forward is called. The
 * failures are provoked by hiding the OpenCL drivers, by damaging a copy of the graph, or by
 * refusing memory.
 */
#include "segmentation/model.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "nn/graph/lists.h"
#include "nn/graph/ops.h"
#include "nn/models/models.h"
#include "support/fail.h"
#include "tools/make_model/graph_writer.h"

namespace {

constexpr int kSide = 320, kPixels = kSide * kSide;

NetworkData dataFor(uint32_t device) {
    const tov::nn::LinkedModel m = tov::nn::linkedModel(35, device);
    return {m.graph, m.graphSize, m.weights, m.weightSize};
}

ModelEntry entryWith(const NetworkData& data) {
    ModelEntry entry;
    // Assigns just the NetworkData part of the entry, so the spare stays empty until a test sets
    // it.
    static_cast<NetworkData&>(entry) = data;
    entry.inputCount = entry.outputCount = 1;
    entry.inputs[0] = {.height = kSide, .width = kSide, .channels = 3, .mean = {}, .scale = {255, 255, 255}};
    entry.outputs[0] = {.height = kSide, .width = kSide, .channels = 2};
    return entry;
}

/// Runs it on a gray picture, in which it mustn't find anybody.
SegStatus findNobody(BrioModel<unsigned char>& model) {
    static const std::vector<uint8_t> image(size_t{3} * kPixels, 90);
    static std::vector<float> scores(size_t{2} * kPixels);
    const uint8_t* const in[] = {image.data()};
    float* const out[] = {scores.data()};
    // Set to the opposite of the expected answer, as the buffer is static and may hold an earlier
    // run's scores. The first class can thus lead only if this run has written its result, which a
    // failed one mustn't do.
    scores[0] = 0, scores[kPixels] = 1;
    const SegStatus status = model.forward(in, out, data_format::planar);
    EXPECT_EQ(scores[0] > scores[kPixels], status == SegStatus::ok);
    return status;
}

/// In a process of its own, which finds no driver. It ends without looking for leaks: leak checkers may trip
/// over what a library leaves behind that was loaded in vain.
TEST(BrioModelDeathTest, RunsOnTheProcessorWithoutADriver) {
    // This style starts the program anew for the child, so no OpenCL library is loaded there yet
    // when the variable hides its drivers.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto live = [] {
        setenv("OCL_ICD_VENDORS", "/nowhere/", 1);
        ModelEntry entry = entryWith(dataFor(tov::nn::kOpenCl));
        BrioModel<unsigned char> refused(entry, nullptr);
        if (refused.init() == SegStatus::ok) std::_Exit(1);
        entry.spare = dataFor(tov::nn::kNeon);
        BrioModel<unsigned char> model(entry, nullptr);
        if (model.init() != SegStatus::ok) std::_Exit(2);
        // Failed expectations in the child don't reach the parent, hence HasFailure goes into the
        // exit code. A 1 means that init succeeded without a driver or spare, 2 that the spare
        // didn't help, 3 a wrong result.
        std::_Exit(findNobody(model) == SegStatus::ok && !testing::Test::HasFailure() ? 0 : 3);
    };
    EXPECT_EXIT(live(), testing::ExitedWithCode(0), "");
}

/// The difference of two pictures, one of them as it is.
TEST(BrioModel, TakesEachInputInItsWay) {
    using namespace tov::nn;
    constexpr uint32_t kEltwise = 15;
    constexpr int kWidth = 8, kHeight = 4, kPlanes = 2;
    GraphWriter writer(kHost, 1);
    const uint32_t first = writer.input({1, kPlanes, kHeight, kWidth, 1}),
                   second = writer.input({1, kPlanes, kHeight, kWidth, 1});
    const uint32_t difference = writer.op(kEltwise, {first, second});
    writer.record<EltwiseOp>(difference).operation = kEltwiseDifference;
    writer.output(writer.top(difference));
    // The entry below points into this, so it has to outlive the model.
    const auto made = writer.finish(1 << 16);

    ModelEntry entry;
    static_cast<NetworkData&>(entry) = {made.graph.data(), std::ssize(made.graph), made.weights.data(),
                                        std::ssize(made.weights)};
    entry.inputCount = 2, entry.outputCount = 1;
    entry.inputs[0] = {
        .height = kHeight, .width = kWidth, .channels = kPlanes, .mean = {10, 30}, .scale = {2, 4}};
    entry.inputs[1] = entry.inputs[0];
    entry.inputs[1].raw = true;
    BrioModel<unsigned char> model(entry, nullptr);
    ASSERT_EQ(model.init(), SegStatus::ok);
    std::vector<uint8_t> a(kPlanes * kWidth * kHeight), b(a.size());
    for (size_t i = 0; i < a.size(); ++i)
        a[i] = static_cast<uint8_t>(7 * i), b[i] = static_cast<uint8_t>(90 - i);
    std::vector<float> out(a.size());
    const uint8_t* const in[] = {a.data(), b.data()};
    float* const to[] = {out.data()};
    for (const data_format layout : {data_format::planar, data_format::interleaved}) {
        ASSERT_EQ(model.forward(in, to, layout), SegStatus::ok);
        for (size_t i = 0; i < a.size(); ++i) {
            const size_t plane = i / (kWidth * kHeight), pixel = i % (kWidth * kHeight);
            // The output is planar for both layouts. For i = 33, plane 1 and pixel 1, interleaved
            // input is read at 2 * 1 + 1 = 3: a is 21 and b is 87, so (21 - 30) / 4 - 87 = -89.25
            // is expected.
            const size_t from = layout == data_format::planar ? i : kPlanes * pixel + plane;
            const float seen = plane ? (a[from] - 30) / 4.0f : (a[from] - 10) / 2.0f;
            EXPECT_FLOAT_EQ(out[i], seen - b[from]) << i;
        }
    }
}

/// A network whose first run fails, as some drivers refuse theirs.
class RefusedNetwork : public testing::Test {
  protected:
    RefusedNetwork() {
        auto* const net = reinterpret_cast<tov::nn::TovN_Net_Stru*>(graph_.data());
        const uint32_t first = tov::nn::entries(net, net->layers)[0];
        // The sound graph is copied first, so this damages just the copy, into which entry_
        // already points. The weights are shared. init still succeeds with such a group count, and
        // forward is what fails.
        tov::nn::at<tov::nn::ConvOp>(net, first)->group = 5;
    }

    const NetworkData sound_ = dataFor(tov::nn::kNeon);
    std::vector<uint8_t> graph_{sound_.graph, sound_.graph + sound_.graphSize};
    ModelEntry entry_ = entryWith({graph_.data(), sound_.graphSize, sound_.weights, sound_.weightSize});
};

TEST_F(RefusedNetwork, GivesWayToItsSpare) {
    for (const NetworkData& spare : {NetworkData{}, sound_}) {
        entry_.spare = spare;
        BrioModel<unsigned char> model(entry_, nullptr);
        ASSERT_EQ(model.init(), SegStatus::ok);
        for (int run = 0; run < 2; ++run) {
            // With a spare even the first run succeeds, so the change happens within forward.
            // Without one the second run fails like the first.
            EXPECT_EQ(findNobody(model), spare.graph ? SegStatus::ok : SegStatus::invalid);
        }
    }
}

TEST_F(RefusedNetwork, GivesWayLaterWhereMemoryIsShort) {
    entry_.spare = sound_;
    const int allocations = tov::test::failEachAllocation([&](auto fromHere) {
        BrioModel<unsigned char> model(entry_, nullptr);
        EXPECT_EQ(model.init(), SegStatus::ok);
        fromHere();
        const SegStatus status = findNobody(model);
        if (status != SegStatus::ok) {
            // Running short of memory during the change mustn't spoil the model: the next run has
            // to find the spare again.
            EXPECT_EQ(findNobody(model), SegStatus::ok);
        }
        return statusOf(code(status));
    });
    EXPECT_GE(allocations, 3);  // the input, and the spare's two blocks
}

}  // namespace
