// The portrait network on the Vulkan device: what a run takes, by how many pixels one invocation of a
// convolution makes, and what it takes to make the network ready.
#include <benchmark/benchmark.h>

#include <fstream>
#include <iterator>
#include <map>
#include <utility>

#include "nn/graph/lists.h"
#include "nn/vulkan/conv.h"
#include "tools/make_model/op_list.h"
#include "tovalin/network.h"

namespace tov::nn::bench {
namespace {

constexpr int kSide = 320;

// The first call reads the list and the weights and builds the graph; later calls get the same
// model, which stays as it is.
const Model& portrait() {
    static const Model model = [] {
        const std::string folder = TOV_MODELS;
        std::ifstream file(folder + "/portrait.bin", std::ios::binary);
        GraphWriter writer(kVulkan, 1);
        readList(writer, folder + "/portrait320.txt", {std::istreambuf_iterator<char>(file), {}});
        return writer.finish();
    }();
    return model;
}

// A network on its own copy of the model, since the variant is written into the graph. The
// destructor's body runs before the vectors go, so the handle is released while its graph and
// weights still exist.
struct Net {
    explicit Net(uint32_t variant) : graph(portrait().graph), weights(portrait().weights) {
        // Comes before `net` is taken, because growing the vector may move its bytes.
        graph.resize(TovN_GetModelMemSize(graph.data(), TOVN_GRAPH_SIZE));
        auto* const net = reinterpret_cast<TovN_Net_Stru*>(graph.data());
        for (uint32_t i = 0; i < net->layers.count; ++i) {
            const uint32_t openv = at<TovN_Op_Stru>(net, entries(net, net->layers)[i])->openv;
            // The state begins with its class id, and the cast to ConvState holds for this id, so
            // the test has to come first. The variant is written ahead of
            // TovN_CreateNetNoWorkspace, so the network is created with it.
            if (*at<uint32_t>(net, openv) == (kClassId | 0x256))
                at<vulkan::ConvState>(net, openv)->variant = variant;
        }
        status = TovN_CreateNetNoWorkspace(&handle, graph.data(), static_cast<int64_t>(graph.size()),
                                           weights.data(), static_cast<int64_t>(weights.size()), nullptr);
    }
    ~Net() { TovN_ReleaseNet(handle); }

    std::vector<uint8_t> graph, weights;
    TovN_NetHandle* handle = nullptr;
    uint32_t status;
};

void run(benchmark::State& state) {
    const Net net(static_cast<uint32_t>(state.range(0)));
    if (net.status) return state.SkipWithError("no device");
    const std::vector<float> in(3 * kSide * kSide, 0.5f);
    std::vector<float> out(2 * kSide * kSide);
    TovN_SetInputData(net.handle, 0, in.data());
    TovN_SetOutputData(net.handle, 0, out.data());
    for (auto _ : state) {
        if (TovN_Forward(net.handle, nullptr) != 0) state.SkipWithError("refused");
    }
}
// DenseRange includes its end, so this makes four rows. The wall clock counts, as work on the
// device isn't processor time of this thread.
BENCHMARK(run)->ArgName("variant")->DenseRange(0, 3)->Unit(benchmark::kMillisecond)->UseRealTime();

/// The device's commands with a stop watch around each kernel, by the name of its shader.
struct Watch {
    // Kept from one variant to the next; a handle value that comes back gets its new name in
    // onCreate.
    static inline std::map<vulkan::VkPipeline, std::string> names;
    static inline std::vector<std::string> dispatched;
    // Name of the pipeline bound last, which is the one that the next dispatch runs.
    static inline std::string bound;
    static inline vulkan::VkQueryPool queries;
    static inline decltype(vulkan::vkCmdDispatch) dispatch;
    static inline decltype(vulkan::vkCmdBindPipeline) bind;
    static inline decltype(vulkan::vkCreateComputePipelines) create;

    static vulkan::VkResult onCreate(vulkan::VkDevice device, vulkan::VkPipelineCache cache, uint32_t count,
                                     const vulkan::VkComputePipelineCreateInfo* info,
                                     const vulkan::VkAllocationCallbacks* memory, vulkan::VkPipeline* made) {
        const vulkan::VkResult result = create(device, cache, count, info, memory, made);
        // Names the first pipeline of the call, so it counts on pipelines being created one at a
        // time.
        names[*made] = info->stage.pName;
        return result;
    }
    static void onBind(vulkan::VkCommandBuffer commands, uint32_t point, vulkan::VkPipeline pipeline) {
        bound = names[pipeline];
        bind(commands, point, pipeline);
    }
    static void onDispatch(vulkan::VkCommandBuffer commands, uint32_t x, uint32_t y, uint32_t z) {
        // Dispatch i has the queries 2i and 2i + 1, so the third one writes 4 and 5. The pool has
        // to hold two for each dispatch recorded.
        const auto query = static_cast<uint32_t>(2 * dispatched.size());
        vulkan::write_timestamp(commands, queries, query);
        dispatch(commands, x, y, z);
        vulkan::write_timestamp(commands, queries, query + 1);
        dispatched.push_back(bound);
    }
};

/// Milliseconds of each shader in one run.
void shaders(benchmark::State& state) {
    int nobody = 0;
    // The context has to be open first, as the query pool and the commands exchanged below come
    // with it.
    if (vulkan::TovN_Vk_AcquireContext(&nobody)) return state.SkipWithError("no device");
    Watch::queries = vulkan::commandOf(1)->queries;
    Watch::dispatched.clear();
    // std::exchange keeps the device's command for Watch to call and puts the watching one in its
    // place. This has to happen before Net is made, or its pipelines would have no names.
    Watch::create = std::exchange(vulkan::vkCreateComputePipelines, Watch::onCreate);
    Watch::bind = std::exchange(vulkan::vkCmdBindPipeline, Watch::onBind);
    Watch::dispatch = std::exchange(vulkan::vkCmdDispatch, Watch::onDispatch);
    {
        // In a block of its own, so that the network is gone before the context is released.
        const Net net(static_cast<uint32_t>(state.range(0)));
        const std::vector<float> in(3 * kSide * kSide, 0.5f);
        std::vector<float> out(2 * kSide * kSide);
        TovN_SetInputData(net.handle, 0, in.data());
        TovN_SetOutputData(net.handle, 0, out.data());
        for (auto _ : state) (void)TovN_Forward(net.handle, nullptr);
        for (uint32_t i = 0; i < Watch::dispatched.size(); ++i) {
            uint64_t ticks[2] = {};
            (void)vulkan::get_query_results(vulkan::vkContext->device.device, Watch::queries, 2 * i, ticks);
            // Ticks times timestampPeriod are nanoseconds: 50000 ticks of 20 ns make 1 ms.
            // Dispatches of the same shader add up in one counter.
            state.counters[Watch::dispatched[i]] += static_cast<double>(ticks[1] - ticks[0]) *
                                                    double{vulkan::vkContext->device.timestampPeriod} / 1e6;
        }
    }
    vulkan::TovN_Vk_ReleaseContext();  // the next one has the device's own commands again
}
BENCHMARK(shaders)
    ->ArgName("variant")
    ->DenseRange(0, 3)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->Iterations(5);

void create(benchmark::State& state) {
    const Net first(0);  // the device stays open
    for (auto _ : state) {
        // The temporary is gone at the end of the condition, so a round holds creation and
        // release, and the copying of graph and weights as well. The model's files were read for
        // `first`, outside the loop.
        if (Net(0).status) state.SkipWithError("no device");
    }
}
BENCHMARK(create)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tov::nn::bench
