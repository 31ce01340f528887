// Graphs for the signal processor through the public functions. This program stands in for the system's
// library that calls it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "nn/graph/lists.h"
#include "nn/remote/driver.h"
#include "support/nn/network.h"

namespace {
// Stays empty as long as no create call arrives, which is how a refused graph is recognised.
std::vector<uint8_t> sent;  ///< the last graph
}

extern "C" {
int remote_handle_open(const char*, uint32_t* handle) {
    *handle = 1;
    return 0;
}
int remote_handle_close(uint32_t) { return 0; }
int remote_handle_invoke(uint32_t, uint32_t scalars, tov::nn::remote::Buffer* buffers) {
    // Other calls succeed without a trace, and no output buffer is ever filled.
    if (scalars != static_cast<uint32_t>(tov::nn::remote::Method::create)) return 0;
    const auto* const graph = static_cast<const uint8_t*>(buffers[1].data);
    // The buffer is the caller's, so its bytes are copied while the call lasts.
    sent.assign(graph, graph + buffers[1].size);
    return 0;
}
void* rpcmem_alloc(int, uint32_t, int size) { return std::malloc(static_cast<size_t>(size)); }
void rpcmem_free(void* block) { std::free(block); }
}

namespace tov::nn {
namespace {

/// A graph as the processor has them: the operators' states are of classes that only its engine knows.
Model graphForProcessor() {
    GraphWriter w(kHost, 7);
    const uint32_t conv = w.op(2, {w.input({1, 1, 2, 3, 1})}, {Constant::floats({1, 1, 1, 1, 1}, {1})});
    w.output(w.top(conv));
    Model m = w.finish();
    auto* const net = reinterpret_cast<TovN_Net_Stru*>(m.graph.data());
    // Set only after finish, so the writer builds the graph as one for the host.
    net->device_type = kDsp;
    // Each of the three lists has one operator, so its first entry is enough. The class reference
    // is the first word of an operator's state.
    for (const TovN_Vec& list : {net->inputs, net->layers, net->outputs}) {
        const uint32_t op = entries(net, list)[0];
        *at<uint32_t>(net, at<TovN_Op_Stru>(net, op)->openv) = 0x80000000 | 900;
    }
    // Constants lie as it wants them.
    constant(net, *at<TovN_Op_Stru>(net, entries(net, net->layers)[0]))->device_dims[1] = 128;
    return m;
}

TEST(SignalProcessor, GetsGraphsAsTheyAreStored) {
    const Model m = graphForProcessor();
    test::Network net(m, [](test::Network& n) { n.ownWorkspace = true; });
    ASSERT_EQ(net.created, 0u);
    // The header is left out of the comparison; everything behind it has to arrive byte for byte.
    constexpr size_t kHeader = sizeof(TovN_Net_Stru);
    const size_t end = net.header().used_end;
    // What was sent may be longer, but the comparison must not read past it.
    ASSERT_GE(sent.size(), end);
    EXPECT_EQ(std::memcmp(&sent[kHeader], &m.graph[kHeader], end - kHeader), 0);
}

TEST(SignalProcessor, NeverSeesGraphsWithoutTheirEnds) {
    // 4 points into the header, 0x7ffffff8 far past the end, and 0xfffffff8 wraps to 0 once 8 is
    // added in 32 bits.
    for (const uint32_t offset : {4u, 0x7ffffff8u, 0xfffffff8u}) {
        for (int damage = 0; damage < 4; ++damage) {
            // Built anew each time, so that only one thing is broken.
            Model m = graphForProcessor();
            auto* const net = reinterpret_cast<TovN_Net_Stru*>(m.graph.data());
            const uint32_t output = entries(net, net->outputs)[0];
            // A list of one holds the blob's offset itself, a longer one the offset of an array of
            // offsets. Damage 2 and 3 break one form each.
            TovN_List& source = at<TovN_Op_Stru>(net, output)->bottoms;
            if (damage == 0) net->inputs.offset = offset;
            if (damage == 1) entries(net, net->outputs)[0] = offset;
            if (damage == 2) source.value = offset;
            if (damage == 3) source = {offset, 3};
            sent.clear();
            const test::Network refused(m, [](test::Network& n) { n.ownWorkspace = true; });
            EXPECT_EQ(refused.created, 2u) << offset << " at " << damage;
            // The status alone would not show whether the processor had been asked first.
            EXPECT_TRUE(sent.empty());
        }
    }
}

}  // namespace
}  // namespace tov::nn
