// A net with one input and one output of floats, on buffers of exactly the size that it needs.
#pragma once

#include <cstdint>
#include <vector>

#include "tools/make_model/graph_writer.h"
#include "tovalin/network.h"

namespace tov::nn::test {

class Network {
  public:
    /// `change` sees the buffers before the net is made.
    explicit Network(const Model& model, void (*change)(Network&) = nullptr)
        : graph(model.graph), weights(model.weights) {
        graph.resize(TovN_GetModelMemSize(graph.data(), TOVN_GRAPH_SIZE));
        workspace.resize(TovN_GetModelMemSize(graph.data(), TOVN_WORKSPACE_SIZE) + 16);
        // Vector nets lose up to 15 bytes to alignment.
        if (header().device_type != kNeon) workspace.resize(workspace.size() - 16);
        if (change) change(*this);
        create();
    }
    ~Network() { TovN_ReleaseNet(handle); }
    Network(const Network&) = delete;
    Network& operator=(const Network&) = delete;

    void create() {
        const auto graphSize = static_cast<int64_t>(graph.size());
        const auto weightSize = static_cast<int64_t>(weights.size());
        created = ownWorkspace ? TovN_CreateNetNoWorkspace(&handle, graph.data(), graphSize, weights.data(),
                                                           weightSize, nullptr)
                               : TovN_CreateNet(&handle, graph.data(), graphSize, weights.data(), weightSize,
                                                workspace.empty() ? nullptr : workspace.data(),
                                                static_cast<int64_t>(workspace.size()), nullptr);
    }

    /// Runs it and returns what it wrote, in `status` how that went.
    std::vector<float> run(const std::vector<float>& in) {
        input = in;
        TovN_SetInputData(handle, 0, input.data());
        int32_t dims[5] = {1, 1, 1, 1, 1};
        TovN_GetOutputShape(handle, 0, dims, 5);
        size_t count = 1;
        for (const int32_t d : dims) count *= d > 0 ? static_cast<size_t>(d) : 1;
        output.assign(count, 0);
        TovN_SetOutputData(handle, 0, output.data());
        status = TovN_Forward(handle, nullptr);
        return output;
    }

    TovN_Net_Stru& header() { return *reinterpret_cast<TovN_Net_Stru*>(graph.data()); }

    std::vector<uint8_t> graph, weights, workspace;
    bool ownWorkspace = false;
    TovN_NetHandle* handle = nullptr;
    uint32_t created = 0, status = 0;
    std::vector<float> input, output;
};

}  // namespace tov::nn::test
