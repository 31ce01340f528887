// Nets for the signal processor. This program stands in for the system's library and the processor.
#include "nn/remote/front_end.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "nn/remote/driver.h"
#include "tools/make_model/graph_writer.h"

using tov::nn::remote::Buffer;

namespace {

// Counted over the whole program and never reset. Atomic, since two threads open at once.
std::atomic<int> opened{0}, closed{0};
// Set before the second thread starts and never cleared, so the later tests depend on the one that
// sets it.
bool opens = false;
// Blocks handed out and not yet given back, over all tests so far.
int shared = 0;

// What one invocation carried: its packed scalars, the size of each buffer, and the first buffer
// as 32-bit words.
struct Call {
    uint32_t scalars;
    std::vector<uint64_t> sizes;
    std::vector<uint32_t> message;
};
std::vector<Call> calls;
// The answer to every invocation once the connection opens.
int result = 0;

// Wider than 32 bits, so that a message that drops the upper half is noticed.
constexpr uint64_t kRemoteNet = 0x1234567890;

}  // namespace

extern "C" {
/// Holds back the first callers until there are two.
int remote_handle_open(const char* name, uint32_t* handle) {
    EXPECT_STREQ(name, "brio_1_1");
    *handle = 0;
    // The handle is already 0 here, so a caller that ignores the status holds no usable one.
    if (!opens) return -1;
    *handle = static_cast<uint32_t>(++opened);
    while (opened < 2) std::this_thread::yield();
    // Reached only when both threads have a handle of their own, which forces the case where one
    // handle is surplus.
    return 0;
}
int remote_handle_close(uint32_t) {
    ++closed;
    return 0;
}
// Plays the processor. The top byte of the scalars is the method, the next two count the buffers
// going in and coming out, and those coming out follow the others in the array.
int remote_handle_invoke(uint32_t handle, uint32_t scalars, Buffer* buffers) {
    EXPECT_EQ(handle == 0xffffffff, !opens);
    if (!opens) return -1;
    // A spin lock: both threads may create nets at once, and calls is an ordinary vector.
    static std::atomic_flag busy;
    while (busy.test_and_set()) std::this_thread::yield();
    // The message is copied by its size in bytes into size / 4 words, so it has to be a multiple
    // of four long.
    Call call{scalars, {}, std::vector<uint32_t>(buffers[0].size / 4)};
    const uint32_t ins = scalars >> 16 & 255, outs = scalars >> 8 & 255;
    for (uint32_t i = 0; i < ins + outs; ++i) call.sizes.push_back(buffers[i].size);
    std::memcpy(call.message.data(), buffers[0].data, buffers[0].size);
    // Method 1 has three buffers going in, so the fourth is the first one coming back; it receives
    // the net's number.
    if (scalars >> 24 == 1) std::memcpy(buffers[3].data, &kRemoteNet, 8);
    if (scalars >> 24 == 6) {
        // Descriptor 1 is the output when there is one input. A width of 9, where the graph says
        // 5, shows that the answer came from here.
        static_cast<tov::nn::remote::TensorDescriptor*>(buffers[3].data)[1].dims[3] = 9;
    }
    calls.push_back(call);
    busy.clear();
    // The buffers are filled even when this is a failure.
    return result;
}
void* rpcmem_alloc(int heap, uint32_t flags, int size) {
    EXPECT_EQ(heap, 25);
    EXPECT_EQ(flags, 1u);
    ++shared;
    return std::malloc(static_cast<size_t>(size));
}
void rpcmem_free(void* block) {
    --shared;
    std::free(block);
}
}

namespace tov::nn {
namespace {

using remote::TensorDescriptor;
using testing::ElementsAre;

/// A graph with as many inputs, joined into one output, that is given out `outputs` times.
Model graph(int inputs, int outputs = 1) {
    GraphWriter w(kHost, 3);
    std::vector<uint32_t> all;
    for (int i = 0; i < inputs; ++i) all.push_back(w.input({1, 3, 4, 5, 1}));
    // With several outputs, each one gives out this same blob.
    const uint32_t joined = w.top(w.op(9, all));
    for (int i = 0; i < outputs; ++i) w.output(joined);
    return w.finish();
}

class RemoteTest : public testing::Test {
  protected:
    // Keeps a failure set by one test from reaching the next.
    ~RemoteTest() override { result = 0; }
    // Points into the model without copying it, so the model has to outlive the use of these
    // buffers.
    static NetBuffers buffers(Model& m, void* workspace = nullptr) {
        return {reinterpret_cast<TovN_Net_Stru*>(m.graph.data()),
                static_cast<int64_t>(m.graph.size()),
                m.weights.data(),
                static_cast<int64_t>(m.weights.size()),
                workspace,
                0};
    }
    static TovN_Net_Stru* create(Model& m) {
        TovN_Net_Stru* net = nullptr;
        EXPECT_EQ(kRemoteMethods.create(&net, buffers(m)), NetStatus::ok);
        return net;
    }
};

// These two come first: the connection stays open.
TEST_F(RemoteTest, FailsWhileNothingAnswers) {
    Model m = graph(1);
    TovN_Net_Stru* net = nullptr;
    EXPECT_EQ(kRemoteMethods.create(&net, buffers(m)), static_cast<NetStatus>(-1));
    EXPECT_EQ(net, nullptr);
}
TEST_F(RemoteTest, ThreadsAgreeOnOneConnection) {
    opens = true;
    Model a = graph(1), b = graph(1);
    TovN_Net_Stru* first = nullptr;
    // The thread writes first, which is read only after the join.
    std::thread other([&] { first = create(a); });
    TovN_Net_Stru* const second = create(b);
    other.join();
    EXPECT_EQ(opened, 2);
    // Both threads opened a handle, one was kept and the other closed at once.
    EXPECT_EQ(closed, 1);
    EXPECT_EQ(kRemoteMethods.release(first), NetStatus::ok);
    EXPECT_EQ(kRemoteMethods.release(second), NetStatus::ok);
    // Releasing nets does not make anyone open again.
    EXPECT_EQ(opened, 2);
}

TEST_F(RemoteTest, SendsDescriptionsAndBuffers) {
    Model m = graph(1);
    TovN_Net_Stru* const net = create(m);
    ASSERT_NE(net, nullptr);
    // Only rows are padded; the zeros leave the other sizes alone.
    const int32_t align[] = {8, 0, 0, 0};
    kRemoteMethods.input.set_param4(net, 0, align);
    kRemoteMethods.input.set_layout(net, 1, 99);  // there is no second input
    // Forgets what create sent, so that calls[0] is the forward call.
    calls.clear();
    EXPECT_EQ(kRemoteMethods.forward(net, nullptr), NetStatus::ok);
    ASSERT_EQ(calls.size(), 1u);
    // Method 2 with three buffers in and two out, hence five sizes.
    EXPECT_EQ(calls[0].scalars, 0x2030200u);
    // Rows of 5 floats are padded to 8.
    EXPECT_THAT(calls[0].sizes, ElementsAre(24, 128, 4 * 3 * 4 * 8, 4, 4 * 3 * 4 * 5));
    // The net's number comes first, low word before high.
    EXPECT_THAT(calls[0].message, ElementsAre(0x34567890, 0x12, 2, 4 * 3 * 4 * 8, 4 * 3 * 4 * 5, 0));

    int32_t dims[5] = {};
    // Returns how many sizes were written: four, though there is room for five.
    EXPECT_EQ(kRemoteMethods.output_shape(net, 0, dims, 5), 4);
    EXPECT_EQ(dims[3], 9);
    result = 7;
    // A failure counts as no sizes, while forward and release pass the processor's code on.
    EXPECT_EQ(kRemoteMethods.output_shape(net, 0, dims, 5), 0);
    EXPECT_EQ(kRemoteMethods.forward(net, nullptr), static_cast<NetStatus>(7));
    EXPECT_EQ(kRemoteMethods.release(net), static_cast<NetStatus>(7));
}

// The larger of the two counts decides. It is rounded up to k = 1, 4 or 8 slots, which gives 2 + k
// buffers in, 1 + k out and a message of 4 + 2k words. Five inputs need k = 8: 10 in, 9 out, 20
// words.
TEST_F(RemoteTest, ChoosesTheMethodByTheNumberOfTensors) {
    struct Case {
        int inputs, outputs;
        uint32_t scalars;
        size_t message;
    };
    for (const Case& c :
         {Case{2, 1, 0x3060500, 12}, {1, 4, 0x3060500, 12}, {5, 1, 0x40a0900, 20}, {9, 1, 0, 0}}) {
        Model m = graph(c.inputs, c.outputs);
        TovN_Net_Stru* const net = create(m);
        calls.clear();
        // Nine inputs exceed the largest method and are refused before anything is sent.
        EXPECT_EQ(kRemoteMethods.forward(net, nullptr), c.scalars ? NetStatus::ok : NetStatus::unsupported);
        if (c.scalars) {
            EXPECT_EQ(calls.at(0).scalars, c.scalars);
            EXPECT_EQ(calls.at(0).message.size(), c.message);
        }
        EXPECT_EQ(calls.size(), c.scalars ? 1u : 0u);
        (void)kRemoteMethods.release(net);
    }
}

TEST_F(RemoteTest, LeavesNothingBehindAfterAFailure) {
    Model m = graph(1);
    uint8_t workspace[8];
    TovN_Net_Stru* net = nullptr;
    // The processor would still answer 0 here, so the refusal of a caller's workspace is create's
    // own.
    EXPECT_EQ(kRemoteMethods.create(&net, buffers(m, workspace)), NetStatus::invalid);
    result = 9;
    EXPECT_EQ(kRemoteMethods.create(&net, buffers(m)), static_cast<NetStatus>(9));
    EXPECT_EQ(kRemoteMethods.create_with_workspace(&net, buffers(m)), static_cast<NetStatus>(9));
    EXPECT_EQ(net, nullptr);
    // Covers the earlier tests too: even a net whose release reported 7 must have returned its
    // blocks.
    EXPECT_EQ(shared, 0);
}

TEST(RemoteBuffer, CountsBytesByLayout) {
    TensorDescriptor t{0, {1, 3, 320, 321, 1}, {16, 1, 1, 1}, kFloat32, TOVN_LAYOUT_NCHW, 1, 0, 0};
    // Rows of 321 are padded to 336, the next multiple of 16.
    EXPECT_EQ(remote::bufferBytes(t), 4u * 3 * 320 * 336);
    t.layout = TOVN_LAYOUT_NHWC;
    t.align[1] = 1024;
    // With channels last, a row holds 3 * 321 = 963 values and is padded to 1024.
    EXPECT_EQ(remote::bufferBytes(t), 4u * 320 * 1024);
    t.layout = 22;
    // This layout takes 128 values for each element and ignores the alignments.
    EXPECT_EQ(remote::bufferBytes(t), 4u * 128 * 3 * 320 * 321);
    t.layout = TOVN_LAYOUT_NV21;
    EXPECT_EQ(remote::bufferBytes(t), 0u);
    t = {0, {1 << 30, 1 << 30, 1 << 30, 1 << 30, 1}, {1, 1, 1, 1}, kFloat32, TOVN_LAYOUT_NCHW, 1, 0, 0};
    // Sizes too large to count give 0, as layouts without a size do.
    EXPECT_EQ(remote::bufferBytes(t), 0u);
}

}  // namespace
}  // namespace tov::nn
