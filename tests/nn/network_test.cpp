// Whole nets through the public functions.
#include "tovalin/network.h"

#include <gmock/gmock.h>

#include <numeric>
#include <vector>

#include "nn/attributes.h"
#include "nn/graph/lists.h"
#include "nn/graph/ops.h"
#include "nn/runtime.h"
#include "support/captured_log.h"
#include "support/fail.h"
#include "support/nn/network.h"

namespace tov::nn {
namespace {

using test::Network;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::Pointwise;

// The operators' type numbers, as they stand in their records.
enum : uint32_t {
    kConv = 2,
    kRelu = 4,
    kConcat = 9,
    kEltwise = 15,
    kUpsample = 19,
    kPriorbox = 20,
    kResizeNearest = 33,
    kCrop = 69
};

/// out = relu(a) + a, of 1 x 1 x 2 x 3 floats.
Model reluPlus(const Shape& dims = {1, 1, 2, 3, 1}) {
    GraphWriter w(kHost, 7);
    const uint32_t in = w.input(dims);
    const uint32_t relu = w.op(kRelu, {in});
    // The input is read again after relu, so its memory must not be reused for relu's result. For
    // -1 the sum is 0 + -1 = -1; with an overwritten input it would be 0.
    w.output(w.top(w.op(kEltwise, {w.top(relu), in})));
    return w.finish(256);
}

TEST(Network, RunsAndRunsAgainWithOtherSizes) {
    Network net(reluPlus());
    ASSERT_EQ(net.created, 0u);
    EXPECT_THAT(net.run({-1, 2, -3, 4, -5, 6}), ElementsAre(-1, 4, -3, 8, -5, 12));

    // Smaller inputs have room, larger ones don't.
    const int32_t small[] = {1, 1, 1, 2, 1}, large[] = {1, 1, 3, 3, 1};
    TovN_SetInputShape(net.handle, 0, small);
    EXPECT_THAT(net.run({-1, 2}), ElementsAre(-1, 4));
    int32_t dims[5] = {};
    // Returns how many sizes were written. There is room for five, but the fifth stays 0.
    EXPECT_EQ(TovN_GetOutputShape(net.handle, 0, dims, 5), 4);
    EXPECT_THAT(dims, ElementsAre(1, 1, 1, 2, 0));
    // Nine floats where memory was planned for six. Setting the shape reports nothing; the next
    // run does.
    TovN_SetInputShape(net.handle, 0, large);
    net.run(std::vector<float>(9));
    EXPECT_EQ(net.status, 4u);
    // It stays refused until the sizes fit again.
    net.run(std::vector<float>(9));
    EXPECT_EQ(net.status, 4u);
    // The refusal isn't final: sizes that fit make the same net usable again without creating it
    // anew.
    TovN_SetInputShape(net.handle, 0, small);
    EXPECT_THAT(net.run({-1, 3}), ElementsAre(-1, 6));
}

TEST(Network, NeedsNoMemoryForTheNextRun) {
    Network net(reluPlus());
    const std::vector<float> first = net.run({-1, 2, -3, 4, -5, 6});
    // The first allocation from here on would fail. The net keeps the data pointers of the run
    // before, so Forward can be called by itself.
    const tov::test::FailAllocation fail(1);
    EXPECT_EQ(TovN_Forward(net.handle, nullptr), 0u);
    EXPECT_FALSE(fail.happened());
    EXPECT_EQ(net.output, first);
}

TEST(Network, LeavesItsWorkspaceToOthersBetweenRuns) {
    for (const uint32_t device : {kHost, kNeon}) {
        GraphWriter w(device, 7);
        const uint32_t resize = w.op(kResizeNearest, {w.input({1, 1, 2, 2, 1})});  // works with a table
        auto& op = w.record<ResizeNearestOp>(resize);
        // The sizes are given directly, so two columns become four and each value appears twice.
        op.out_h = 2, op.out_w = 4;
        w.output(w.top(resize));
        Network net(w.finish(4096));
        ASSERT_EQ(net.created, 0u);
        for (int run = 0; run < 2; ++run) {
            EXPECT_THAT(net.run({1, 2, 3, 4}), ElementsAre(1, 1, 2, 2, 3, 3, 4, 4));
            EXPECT_EQ(net.status, 0u);
            // Overwrites everything that the first run left in the workspace. The second run has
            // to build its table again instead of relying on the old one.
            std::fill(net.workspace.begin(), net.workspace.end(), uint8_t{0xA5});
        }
    }
}

/// By device and the type of the tensor whose sizes are the window.
class NetworkWindow : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {};

TEST_P(NetworkWindow, NeedsNoElements) {
    const auto [device, type] = GetParam();
    // From its first column and row on, also one whose numbers would make a huge tensor.
    for (const Shape& window : {Shape{1, 1, 2, 3, 1}, Shape{0, 1, 2, 3, 1}, Shape{1, 0, 2, 3, 1},
                                Shape{0, 0, 2, 3, 1}, Shape{100, 200, 300, 400, 1}}) {
        GraphWriter w(device, 7);
        // The large window takes columns 100 to 499 and rows 200 to 499, which just fits 500 x
        // 500. Read as a tensor's sizes, its numbers make 2.4 billion elements.
        const bool large = window[0] == 100;
        const Shape picture = large ? Shape{1, 1, 500, 500, 1} : Shape{1, 1, 4, 5, 1};
        const uint32_t source = w.input(picture);
        // Only the window's height and width are given to the writer. The first column and row are
        // patched in afterwards, where sizes of 0 stand for positions.
        const uint32_t place = w.input({1, 1, window[2], window[3], 1}, type);
        w.output(w.top(w.op(kCrop, {source, place})));
        Model model = w.finish();
        // The writer plans memory for a tensor, which a window needn't be.
        auto* const graph = reinterpret_cast<TovN_Net_Stru*>(model.graph.data());
        // The window is the second input. Its sizes are kept both in the input's record and in its
        // tensor, and the two have to agree.
        auto& input = *at<InputOp>(graph, entries(graph, graph->inputs)[1]);
        std::copy(window.begin(), window.end(), input.dims);
        std::copy(window.begin(), window.end(), top(graph, input)->dims);
        Network net(model);
        ASSERT_EQ(net.created, 0u) << window[0] << " " << window[1];
        // Only the picture gets data. The window's input is never given any, whatever its type.
        std::vector<float> in(static_cast<size_t>(picture[2] * picture[3]));
        // Each element holds its own index, so an output value tells where it was taken from.
        std::iota(in.begin(), in.end(), 0.0f);
        const auto out = net.run(in);
        ASSERT_EQ(net.status, 0u);
        ASSERT_EQ(out.size(), static_cast<size_t>(window[2] * window[3]));
        // The window's first size is its first column and the second its first row. In a picture 5
        // wide, {1, 1, 2, 3} starts at 1 * 5 + 1 = 6 and ends at 6 + 1 * 5 + 2 = 13.
        const int first = window[1] * picture[3] + window[0];
        EXPECT_EQ(out.front(), static_cast<float>(first));
        EXPECT_EQ(out.back(), static_cast<float>(first + (window[2] - 1) * picture[3] + window[3] - 1));
    }
}
// Both devices with each of three types, one of them no type at all.
INSTANTIATE_TEST_SUITE_P(Typed, NetworkWindow,
                         testing::Combine(testing::Values(kHost, kNeon),
                                          testing::Values(kNone, kFloat32, kU8)));

/// A damaged network may lack the input that gives the window. Nothing has checked its sizes then.
TEST(Network, ReadsNoElementsOfWindowsThatNobodyGives) {
    for (const uint32_t device : {kHost, kNeon}) {
        GraphWriter w(device, 7);
        const uint32_t source = w.input({1, 1, 4, 5, 1}), place = w.input({1, 1, 2, 3, 1}, kFloat32);
        w.output(w.top(w.op(kCrop, {source, place})));
        // The callback changes the finished buffers before the net is created from them.
        Network net(w.finish(), [](Network& n) {
            auto& graph = n.header();
            TovN_Blob_Stru& window = *top(&graph, *at<InputOp>(&graph, entries(&graph, graph.inputs)[1]));
            // 2 x 3 x 2^30 elements, far more than there is memory for, so a run that tried to
            // convert or copy them could not succeed.
            window.dims[4] = 1 << 30;
            window.device_dims[3] = 16;  // as if its rows had gaps
            // Removes the window from the list of inputs, while the crop still refers to its
            // tensor.
            graph.inputs.count = 1;
        });
        EXPECT_EQ(net.created, 0u);
        net.run(std::vector<float>(20, 1.0f));
        EXPECT_EQ(net.status, 0u);
    }
}

TEST(Network, NeedsNoElementsOfThePictureThatBoxesLieIn) {
    for (const uint32_t device : {kHost, kNeon}) {
        GraphWriter w(device, 7);
        const uint32_t map = w.input({1, 2, 1, 1, 1}), picture = w.input({1, 3, 20, 40, 1}, kU8);
        const uint32_t boxes = w.op(kPriorbox, {map, picture});
        auto& op = w.record<PriorboxOp>(boxes);
        // One square of 10 pixels for the single cell of the map, and one variance, which is used
        // for all four sides.
        op.min_size_count = op.num_priors = op.variance_count = 1, op.min_sizes[0] = 10,
        op.variance[0] = 0.5f;
        w.output(w.top(boxes));
        Network net(w.finish());
        ASSERT_EQ(net.created, 0u);
        // The contents don't matter: the boxes depend only on the picture's height and width.
        const std::vector<uint8_t> pixels(3 * 20 * 40);
        TovN_SetInputData(net.handle, 1, pixels.data());
        // The cell's centre is column 20 and row 10 of a picture 40 wide and 20 high. The box
        // spans (20 - 5) / 40 = 0.375 to 0.625 across and (10 - 5) / 20 = 0.25 to 0.75 down; the
        // variances follow.
        EXPECT_THAT(net.run({0, 0}), ElementsAre(0.375f, 0.25f, 0.625f, 0.75f, 0.5f, 0.5f, 0.5f, 0.5f));
    }
}

/// Converters give back what only they needed. That clears an offset, not what the list says that it holds.
TEST(Network, RunsWithListsThatWereReleased) {
    for (const uint32_t device : {kHost, kNeon}) {
        GraphWriter w(device, 7);
        // The input is the output as well. No operator lies between them, so an empty list of
        // layers is all that this net needs.
        w.output(w.input({1, 1, 1, 2, 1}));
        Network net(w.finish(), [](Network& n) {
            n.header().weight_heap = {2, 1, 0};
            n.header().layers = {4, 0, 0};
        });
        ASSERT_EQ(net.created, 0u);
        EXPECT_THAT(net.run({-1, 2}), ElementsAre(-1, 2));
    }
}

TEST(Network, NeedsMemoryForWhatOperatorsWrite) {
    GraphWriter w(kHost, 7);
    const uint32_t in = w.input({1, 1, 1, 2, 1});
    w.op(kUpsample, {in});  // nobody reads the result
    w.output(in);
    Network net(w.finish(), [](Network& n) {
        TovN_Net_Stru* const header = &n.header();
        // The upsampling is the first entry in the list of layers.
        auto& op = *at<UpsampleOp>(header, at<uint32_t>(header, header->layers.offset)[0]);
        // Both sides grow by 65536, so 1 x 2 elements become 2^33.
        op.stride = 1 << 16;
        // Without an element type the tensor seems to need no bytes, yet the operator writes to it
        // all the same.
        top(header, op)->data_type = kNone;
    });
    ASSERT_EQ(net.created, 0u);
    // Creation succeeds, and the lack of room shows at the run, even though the net's output
    // doesn't depend on the upsampling.
    net.run({1, 2});
    EXPECT_EQ(net.status, 4u);
}

/// An operator enlarges the input's own tensor, which would be filled from a smaller picture then.
TEST(Network, ReadsNoMoreThanTheCallerGives) {
    GraphWriter w(kHost, 7);
    const uint32_t in = w.input({1, 1, 4, 4, 1});
    const uint32_t resize = w.op(kResizeNearest, {in});
    auto& op = w.record<ResizeNearestOp>(resize);
    op.out_h = op.out_w = 4;
    // The list has one entry, so it holds the tensor's offset directly. Now the operator writes
    // into the tensor that it reads.
    w.record<TovN_Op_Stru>(resize).tops.value = in;
    w.output(in);
    Network net(w.finish(4096));
    ASSERT_EQ(net.created, 0u);
    // At 4 x 4 the operator leaves the sizes as they are, so the caller's 16 floats suffice.
    net.run(std::vector<float>(16));
    EXPECT_EQ(net.status, 0u);
    const int32_t small[] = {1, 1, 2, 2, 1};
    TovN_SetInputShape(net.handle, 0, small);
    // The caller gives 4 floats, but the operator sets its tensor, which is also the input's, back
    // to 4 x 4. Filling that would read 16.
    net.run(std::vector<float>(4));
    EXPECT_EQ(net.status, 4u);
}

TEST(Network, TakesComputedWeightsAsTheyLie) {
    // 2 maps to 3. One plane for each pair of maps is the shape that both devices take.
    const struct {
        uint32_t device;
        Shape weights;
    } cases[] = {{kHost, {3, 2, 1, 1, 1}}, {kHost, {6, 1, 1, 1, 1}}, {kNeon, {6, 1, 1, 1, 1}}};
    for (const auto& c : cases) {
        GraphWriter w(c.device, 7);
        // The weights are an input of the net instead of part of its weight buffer.
        const uint32_t conv = w.op(kConv, {w.input({1, 2, 1, 2, 1}), w.input(c.weights)});
        w.record<ConvOp>(conv).num_output = 3;
        w.output(w.top(conv));
        Network net(w.finish(4096));
        ASSERT_EQ(net.created, 0u);
        const std::vector<float> weights{1, 2, 3, 4, 5, 6};
        // Input 1 has to be set separately, since run() passes only the picture. The vector must
        // live until the run is over.
        TovN_SetInputData(net.handle, 1, weights.data());
        // The maps are {1, 10} and {2, 20}. The first result is 1 * 1 + 2 * 2 = 5 and 1 * 10 + 2 *
        // 20 = 50, the second uses the weights 3 and 4, the third 5 and 6. Both layouts hold the
        // weights in this order.
        EXPECT_THAT(net.run({1, 10, 2, 20}), ElementsAre(5, 50, 11, 110, 17, 170)) << c.device;
    }
}

TEST(Network, RefusesBuffersThatDoNotFitTogether) {
    const Model good = reluPlus();
    struct Case {
        const char* name;
        // A plain function pointer is enough, as none of the damages captures anything.
        void (*damage)(Network&);
        uint32_t status;
        const char* why;  ///< a word of it
    };
    // Each case damages one thing in an otherwise good net. The one with status 0 shows that the
    // fourth number of the version isn't compared, while the second is.
    const Case cases[] = {
        {"small graph buffer", [](Network& n) { n.graph.resize(n.graph.size() - 8); }, 1, "too small"},
        {"small weights", [](Network& n) { n.weights.resize(n.weights.size() - 1); }, 1, "too small"},
        {"small workspace", [](Network& n) { n.workspace.resize(n.workspace.size() - 1); }, 1, "workspace"},
        {"no workspace", [](Network& n) { n.workspace.clear(); }, 2, "workspace"},
        {"another version", [](Network& n) { n.header().version[1] = 3; }, 5, "version"},
        {"another build", [](Network& n) { n.header().version[3] = 9; }, 0, ""},
        {"weights of another graph", [](Network& n) { n.weights[16] ^= 1; }, 5, "weights"},
        {"a device without a front end", [](Network& n) { n.header().device_type = 5; }, 3, "device"},
        {"a device that isn't here", [](Network& n) { n.header().device_type = kVulkan; }, 2, "damaged"},
        {"two free blocks", [](Network& n) { n.header().free_count = 2; }, 2, "damaged"},
        {"a tensor beyond the buffer",
         [](Network& n) { at<uint32_t>(&n.header(), n.header().blobs.offset)[0] = 1 << 20; }, 2, "damaged"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // Has to exist before the net, because creation is what writes the message.
        CapturedLog log;
        Network net(good, c.damage);
        EXPECT_EQ(net.created, c.status);
        // Something is logged exactly when creation fails.
        EXPECT_EQ(log.text().empty(), c.status == 0);
        EXPECT_NE(log.text().find(c.why), std::string::npos) << log.text();
        if (net.created) {
            // Nothing may crash on a net that isn't one.
            EXPECT_NE(TovN_Forward(net.handle, nullptr), 0u);
            // The remaining calls have no status to check here; they only have to return.
            TovN_SetInputData(net.handle, 0, nullptr);
            (void)TovN_GetOutputShape(net.handle, 0, nullptr, 0);
        }
    }
}

TEST(Network, SurvivesMissingMemory) {
    // With a workspace of its own the net has to allocate, so there are requests that can fail.
    Network net(reluPlus(), [](Network& m) { m.ownWorkspace = true; });
    const std::vector<float> wanted = net.run({-1, 2, -3, 4, -5, 6});
    int refused = 0;
    // Round n lets the n-th allocation fail. The loop ends with the first n that is larger than
    // the number of allocations in creation and the first run together.
    for (int n = 1;; ++n) {
        // Releases the net of the round before, also when its creation was refused, before
        // failures are switched on.
        TovN_ReleaseNet(net.handle);
        // Clears the last result, so that a run which writes nothing can't pass for a good one.
        std::fill(net.output.begin(), net.output.end(), 0.0f);
        const tov::test::FailAnyAllocation fail(n);
        net.create();
        // The failure hit creation, which has to say so with status 1. There is no net to run in
        // this round.
        if (net.created != 0) {
            EXPECT_EQ(net.created, 1u) << n;
            ++refused;
            continue;
        }
        TovN_SetInputData(net.handle, 0, net.input.data());
        TovN_SetOutputData(net.handle, 0, net.output.data());
        const uint32_t status = TovN_Forward(net.handle, nullptr);
        // No allocation was refused, so every one of them has had its turn.
        if (!fail.happened()) break;
        // Creation went well, so the failure hit this run and must show in its status. Only one
        // allocation fails, and the same net has to succeed at the next attempt.
        EXPECT_NE(status, 0u) << n;
        EXPECT_EQ(TovN_Forward(net.handle, nullptr), 0u) << n;
        EXPECT_EQ(net.output, wanted);
    }
    // Makes sure that the loop reached failures in creation at all, not just in runs.
    EXPECT_GT(refused, 0);
    EXPECT_EQ(net.output, wanted);
}

TEST(Network, RefusesOptionsThatItCannotHonour) {
    alignas(8) uint8_t block[64];
    // An option takes 64 bytes, and a buffer one byte short is refused.
    EXPECT_EQ(TovN_InitOption(block, 63), nullptr);
    TovN_Option* const option = TovN_InitOption(block, 64);
    ASSERT_NE(option, nullptr);
    EXPECT_EQ(option->device, 2u);
    EXPECT_EQ(TovN_SetOptionDevice(option, kHost), 0u);
    EXPECT_EQ(option->device, uint32_t{kHost});
    EXPECT_EQ(TovN_SetOptionDevice(nullptr, kHost), 2u);
    EXPECT_EQ(TovN_EnableOpBit(option, 255), 0u);
    // Bit 255 is bit 7 of byte 31 of the operators' bits. It lands in the option's last byte, so
    // the bits fill its second half and 256 is the first number out of range.
    EXPECT_EQ(block[63], 0x80);
    EXPECT_EQ(TovN_DisableOpBit(option, 256), 2u);

    Network net(reluPlus());
    net.run({1, 2, 3, 4, 5, 6});
    // Switching off an operator's bit or choosing a device doesn't make the option unacceptable;
    // the flag that is set next does.
    EXPECT_EQ(TovN_Forward(net.handle, option), 0u);
    TovN_EnableFlag(option);
    CapturedLog log;
    EXPECT_EQ(TovN_Forward(net.handle, option), 101u);
    // take() also empties the log, so the next comparison sees only its own message.
    EXPECT_EQ(log.take(), "TovN_Forward: status 101, the net doesn't know this option, type or layout");
    EXPECT_EQ(TovN_Forward(nullptr, option), 2u);
    EXPECT_EQ(log.take(), "TovN_Forward: status 2, there is no net");
    TovN_DisableFlag(option);
    // The flag is off again, but a net that isn't marked as extended refuses even this option.
    Network plain(reluPlus(), [](Network& n) { n.header().flags &= ~uint32_t{kExtended}; });
    EXPECT_EQ(TovN_Forward(plain.handle, option), 101u);
}

TEST(Network, ChangesMarkTheNetOnlyWhenTheyAreReal) {
    Network net(reluPlus());
    // Running first clears the marks that creation leaves, so the flags checked below come from
    // the setters alone.
    net.run({1, 2, 3, 4, 5, 6});
    TovN_Net_Stru& header = net.header();
    // The first are the sizes that the net has already; the second have a height of 0, which no
    // tensor can have.
    const int32_t same[] = {1, 1, 2, 3, 1}, cut[] = {1, 1, 0, 7, 7};
    TovN_SetInputShape(net.handle, 0, same);
    TovN_SetInputShape(net.handle, 0, cut);
    TovN_SetInputShape(net.handle, 1, same);  // there is no second input
    // The three calls were without effect: equal sizes, impossible sizes and an input that doesn't
    // exist.
    EXPECT_EQ(header.flags & 7, 0u);
    const int32_t align[] = {4, 1, 1, 1};
    TovN_SetOutputParam4(net.handle, 0, align);
    EXPECT_EQ(header.flags & 7, uint32_t{kOutputsChanged});
    int32_t dims[8] = {};
    // Without a buffer the number of sizes is returned. With room for two, only two are written
    // and counted.
    EXPECT_EQ(TovN_GetInputShape(net.handle, 0, nullptr, 0), 4);
    EXPECT_EQ(TovN_GetInputShape(net.handle, 0, dims, 2), 2);
    // An input that doesn't exist has the neutral scale of 1.
    EXPECT_EQ(TovN_GetInputScale(net.handle, 5), 1.0f);
}

TEST(Network, TellsWhatItWasGiven) {
    Network net(reluPlus());
    net.run({1, 2, 3, 4, 5, 6});
    TovN_Net_Stru* const header = &net.header();
    // The header at the start of the graph buffer serves as the handle here.
    EXPECT_EQ(TovN_GetInputData(header, 0), reinterpret_cast<uint64_t>(net.input.data()));
    EXPECT_EQ(TovN_GetOutputData(header, 0), reinterpret_cast<uint64_t>(net.output.data()));
    EXPECT_EQ(TovN_GetOutputData(header, 1), 0u);
    EXPECT_EQ(TovN_GetWeightBuffer(header), reinterpret_cast<uint64_t>(net.weights.data()));
    EXPECT_EQ(TovN_GetWorkspace(header), reinterpret_cast<uint64_t>(net.workspace.data()));

    auto& in = *at<InputOp>(header, TovN_GetInputOp(header, 0));
    // An input's scale is kept in its operator's record, an output's in the tensor that its
    // operator reads.
    TovN_Blob_Stru& out = *bottom(header, *at<TovN_Op_Stru>(header, TovN_GetOutputOp(header, 0)));
    in.scale = 0.25f, in.zero_point = 3, out.scale = 0.5f, out.zero_point = 7;
    EXPECT_EQ(TovN_GetInputScale(net.handle, 0), 0.25f);
    EXPECT_EQ(TovN_GetInputZeroPoint(net.handle, 0), 3);
    EXPECT_EQ(TovN_GetOutputScale(net.handle, 0), 0.5f);
    EXPECT_EQ(TovN_GetOutputZeroPoint(net.handle, 0), 7);
    EXPECT_EQ(TovN_GetOutputScale(net.handle, 1), 1.0f);

    // An output's sizes follow from the input's, whatever callers say.
    const int32_t other[] = {1, 1, 3, 2, 1};
    // The call marks the outputs as changed, but the sizes reported afterwards are still 2 x 3.
    TovN_SetOutputShape(net.handle, 0, other);
    EXPECT_EQ(header->flags & kOutputsChanged, uint32_t{kOutputsChanged});
    int32_t dims[4] = {};
    EXPECT_EQ(TovN_GetOutputShape(net.handle, 0, dims, 4), 4);
    EXPECT_THAT(dims, ElementsAre(1, 1, 2, 3));

    uint32_t version[4] = {};
    EXPECT_EQ(TovN_GetVersion(version), version);
    // Only the first two numbers have to match those in the graph.
    EXPECT_THAT(std::vector(version, version + 2), ElementsAreArray(header->version, 2));
    EXPECT_EQ(TovN_ReservedOp(net.handle, nullptr), 101u);
}

TEST(Network, GoesOnWhereAHookStoppedIt) {
    Network net(reluPlus());
    const std::vector<float> whole = net.run({-1, 2, -3, 4, -5, 6});
    std::fill(net.output.begin(), net.output.end(), 0.0f);
    // Asks for a stop each time it is called, so that the run is broken up at every operator.
    const ProgressHook hook{[](RunCursor* cursor) { cursor->stop = 1; }};
    RunCursor cursor{};
    int stops = 0;
    while (TovN_RunOps(&net.header(), nullptr, &cursor, &hook) == NetStatus::interrupted) {
        // The cursor keeps the request as well as the position. It has to be cleared, or the
        // request would still stand when the run goes on.
        cursor.stop = 0;
        if (stops++ == 0) {
            // The cursor already names the next operator: after the first one, at index 0, it
            // stands at 1.
            EXPECT_EQ(cursor.op_index, 1u);
            EXPECT_EQ(cursor.list_index, 0u);
        }
    }
    // One stop for each of input, relu, sum and output. The last comes after the final operator,
    // and the call after it ends the loop.
    EXPECT_EQ(stops, 4);
    EXPECT_EQ(net.output, whole);
}

TEST(Network, LetsCallersSetRegisteredNumbers) {
    GraphWriter w(kHost, 7);
    const uint32_t relu = w.op(kRelu, {w.input({1, 1, 1, 2, 1})});
    w.output(w.top(relu));
    // The same id can't be registered twice. The call that appends a place takes no id, so it has
    // to follow its registration.
    EXPECT_EQ(TovN_RegisterOpParamId(w.net(), 3), NetStatus::ok);
    EXPECT_EQ(TovN_RegisterOpParamId(w.net(), 3), NetStatus::invalid);
    // The place is counted from the net's start: the record's offset plus the common header,
    // behind which the operator's own fields begin.
    TovN_AppendOpParamValue(w.net(), relu + sizeof(TovN_Op_Stru));  // negative_slope
    Network net(w.finish());
    ASSERT_EQ(net.created, 0u);
    EXPECT_THAT(net.run({-2, 1}), ElementsAre(0, 1));
    const float slope = 0.5f;
    EXPECT_EQ(TovN_SetOpParam(net.handle, 3, &slope, kFloat32), 0u);
    // Has no effect: the slope stays 0.5, and -2 gives -1.
    TovN_SetOpParam(net.handle, 4, &slope, kFloat32);  // not registered
    EXPECT_THAT(net.run({-2, 1}), ElementsAre(-1, 1));
}

TEST(Network, TakesRegisteredNumbersThatChangeSizes) {
    GraphWriter w(kHost, 7);
    const uint32_t resize = w.op(kResizeNearest, {w.input({1, 1, 2, 2, 1})});
    auto& op = w.record<ResizeNearestOp>(resize);
    op.out_h = 2, op.out_w = 4;
    // The distance of out_w from the start of its record, to which the record's own offset is
    // added below.
    const auto place =
        static_cast<uint32_t>(reinterpret_cast<uint8_t*>(&op.out_w) - reinterpret_cast<uint8_t*>(&op));
    w.output(w.top(resize));
    EXPECT_EQ(TovN_RegisterOpParamId(w.net(), 3), NetStatus::ok);
    TovN_AppendOpParamValue(w.net(), resize + place);
    Network net(w.finish(4096));
    ASSERT_EQ(net.created, 0u);
    EXPECT_THAT(net.run({1, 2, 3, 4}), ElementsAre(1, 1, 2, 2, 3, 3, 4, 4));
    const int32_t narrow = 2;
    // Sets the width to 2. The next run has to work out the sizes again, and 2 x 2 to 2 x 2
    // returns the input unchanged.
    EXPECT_EQ(TovN_SetOpParam(net.handle, 3, &narrow, kI32), 0u);
    EXPECT_THAT(net.run({1, 2, 3, 4}), ElementsAre(1, 2, 3, 4));
}

TEST(Network, CanBeMadeAgainFromTheSameBuffers) {
    Network net(reluPlus());
    const std::vector<float> first = net.run({-1, 2, -3, 4, -5, 6});
    EXPECT_EQ(TovN_ReleaseNet(net.handle), 0u);
    // The buffer still belongs to the caller and can be read, but the released net in it is
    // refused.
    EXPECT_EQ(TovN_Forward(net.handle, nullptr), 2u);
    // Starts from the graph as the first net left it, not from a fresh copy.
    net.create();
    ASSERT_EQ(net.created, 0u);
    EXPECT_EQ(net.run({-1, 2, -3, 4, -5, 6}), first);
}

}  // namespace
}  // namespace tov::nn
