// Nets on the OpenCL device of this machine. Tests that need one begin with NEED_DEVICE.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "nn/opencl/pool.h"
#include "tools/make_model/graph_writer.h"
#include "tovalin/network.h"

namespace tov::nn::test {

/// The driver's loader loses a few bytes. Where it stays, leak checkers still see that they are its own:
/// kernels would lie in its place.
struct KeepLoader : testing::Environment {
    void SetUp() override {
        for (const char* const name : {"libOpenCL.so", "libOpenCL.so.1"})
            (void)dlopen(name, RTLD_NOW | RTLD_NODELETE);
    }
};
inline testing::Environment* const keepLoader = testing::AddGlobalTestEnvironment(new KeepLoader);

/// Keeps the context, so that programs are built once for all tests.
inline bool deviceThere() {
    static const bool there = TovN_Ocl_InitContext();
    return there;
}

#define NEED_DEVICE \
    if (!tov::nn::test::deviceThere()) GTEST_SKIP() << "no OpenCL driver on this machine"

/// Makes the context store tensors as phones with certain GPUs want them.
class Images {
  public:
    Images() { opencl::OclContext::Global().images = 1; }
    ~Images() { opencl::OclContext::Global().images = 0; }
};

/// A net whose inputs and outputs are floats.
class DeviceNet {
  public:
    explicit DeviceNet(const Model& model) : graph_(model.graph), weights_(model.weights) {
        graph_.resize(TovN_GetModelMemSize(graph_.data(), TOVN_GRAPH_SIZE));
        created = TovN_CreateNetNoWorkspace(&handle, graph_.data(), static_cast<int64_t>(graph_.size()),
                                            weights_.data(), static_cast<int64_t>(weights_.size()), nullptr);
    }
    ~DeviceNet() { TovN_ReleaseNet(handle); }
    DeviceNet(const DeviceNet&) = delete;
    DeviceNet& operator=(const DeviceNet&) = delete;

    TovN_Net_Stru* net() { return reinterpret_cast<TovN_Net_Stru*>(graph_.data()); }

    /// Elements that nobody writes show as NaN.
    void spoilMemory() {
        if (net()->device_type != kOpenCl) return;
        const auto& pool = *at<opencl::OclPool>(net(), net()->pool);
        for (uint32_t i = 0; i < pool.nodes.count; ++i) {
            opencl::OclData* const data = opencl::nodeAt(net(), pool, i).data;
            uint8_t* const start = data->Map();
            if (start) std::memset(start, 0xff, data->GetSize());
            (void)data->Unmap();
        }
    }

    std::vector<std::vector<float>> run(const std::vector<std::vector<float>>& inputs) {
        for (uint32_t i = 0; i < inputs.size(); ++i) TovN_SetInputData(handle, i, inputs[i].data());
        std::vector<std::vector<float>> outputs(net()->outputs.count);
        for (uint32_t i = 0; i < outputs.size(); ++i) {
            int32_t dims[5] = {1, 1, 1, 1, 1};
            TovN_GetOutputShape(handle, i, dims, 5);
            size_t count = 1;
            for (const int32_t d : dims) count *= static_cast<size_t>(d > 0 ? d : 1);
            outputs[i].assign(count, -77);
            TovN_SetOutputData(handle, i, outputs[i].data());
        }
        status = TovN_Forward(handle, nullptr);
        return outputs;
    }

    TovN_NetHandle* handle = nullptr;
    uint32_t created = 0, status = 0;

  private:
    std::vector<uint8_t> graph_, weights_;
};

}  // namespace tov::nn::test
