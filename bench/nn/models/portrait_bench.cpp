// Where the time of the portrait network goes: for each type of operator the sum of its shortest runs, in
// microseconds.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <string>
#include <vector>

#include "nn/models/models.h"
#include "nn/registry.h"
#include "nn/runtime.h"
#include "tovalin/network.h"

namespace tov::nn::bench {
namespace {

const char* nameOf(uint32_t type) {
    switch (type) {
        case 0:
            return "Output";
        case 1:
            return "Input";
        case 2:
            return "Conv";
        case 3:
            return "Pooling";
        case 11:
            return "Sigmoid";
        case 15:
            return "Eltwise";
        case 21:
            return "DeConv";
        case 23:
            return "ResizeBilinear";
        case 52:
            return "HardSwish";
        // Types without a name share one counter, so their time still shows.
        default:
            return "other";
    }
}

void portrait(benchmark::State& state) {
    constexpr int64_t kSide = 448;
    const LinkedModel m = linkedModel(60, static_cast<uint32_t>(state.range(0)));
    // The library tells the size, and the copy fills the front of the buffer; whatever lies beyond
    // m.graphSize stays zero. `net` and the handle both refer to this buffer, so it has to stay in
    // place until TovN_ReleaseNet.
    std::vector<uint8_t> graph(static_cast<size_t>(TovN_GetModelMemSize(m.graph, TOVN_GRAPH_SIZE)));
    std::copy_n(m.graph, m.graphSize, graph.begin());
    auto* const net = reinterpret_cast<TovN_Net_Stru*>(graph.data());
    TovN_NetHandle* handle = nullptr;
    const std::vector<float> in(3 * kSide * kSide, 0.5f);
    std::vector<float> out(2 * kSide * kSide);
    if (TovN_CreateNetNoWorkspace(&handle, graph.data(), static_cast<int64_t>(graph.size()), m.weights,
                                  m.weightSize, nullptr) != 0) {
        return state.SkipWithError("no network");
    }
    // One whole run comes before the loop, so that what happens just once isn't in the times
    // below.
    TovN_SetInputData(handle, 0, in.data());
    TovN_SetOutputData(handle, 0, out.data());
    (void)TovN_Forward(handle, nullptr);

    // The shortest time of each operator, kept by operator and not by type. Two convolutions with
    // 30 and 50 at best add 80 to Conv, even if those came from different rounds.
    std::map<uint32_t, double> best;
    for (auto _ : state) {
        const NetStatus status = forOps(net, [&](uint32_t op) {
            const uint32_t openv = at<TovN_Op_Stru>(net, op)->openv;
            const auto start = std::chrono::steady_clock::now();
            NN_TRY(classOf<TovN_OpEnv_Stru_VTable>(net, openv)->run(net, openv, op));
            const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
            // Since C++17 the right side is evaluated before best[op] makes an entry, so `count`
            // still recognises a first run. Without that test the new entry's 0 would win each
            // minimum.
            best[op] = best.count(op) ? std::min(best[op], time.count()) : time.count();
            return NetStatus::ok;
        });
        if (status != NetStatus::ok) state.SkipWithError("refused");
    }
    for (const auto& [op, time] : best) {
        // A counter starts at 0 and isn't divided by the iterations. It is in microseconds, though
        // the row's own time is in milliseconds.
        state.counters[nameOf(classOf<TovN_Op_Stru_VTable>(net, op)->op_type)] += time;
    }
    TovN_ReleaseNet(handle);
}
BENCHMARK(portrait)->ArgName("device")->Arg(kHost)->Arg(kNeon)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tov::nn::bench
