// Nets on the Vulkan device of this machine. Tests that need one begin with NEED_DEVICE.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <optional>
#include <utility>
#include <vector>

#include "nn/graph/lists.h"
#include "nn/vulkan/context.h"
#include "nn/vulkan/pool.h"
#include "nn/vulkan/shaders.h"
#include "support/temp_folder.h"
#include "tools/make_model/graph_writer.h"
#include "tovalin/network.h"

namespace tov::nn::test {

/// Holds the context.
class Device {
  public:
    Device() : status(vulkan::TovN_Vk_AcquireContext(&kNobody)) {}
    ~Device() {
        if (images_) setVendor(vendor_);
        vulkan::TovN_Vk_ReleaseContext();
    }
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    /// From here on the device passes for one whose tensors are images.
    void useImages() {
        vendor_ = vulkan::TovN_Vk_GetVendorId();
        images_ = true;
        setVendor(vulkan::kImageVendor);
    }

    const vulkan::VkResult status;

  private:
    static void setVendor(uint32_t vendor) {
        vulkan::TovN_VkContext& c = *vulkan::vkContext;
        for (vulkan::TovN_Command* n = c.commands; n; n = n->next) {
            vulkan::TovN_Vk_FreeObject(std::exchange(n->nothing, nullptr));
        }
        vulkan::TovN_Vk_DestroyShaderModules(c.device.device, c.shaders, c.shaderCount);
        c.device.vendorID = vendor;
        ASSERT_EQ(vulkan::TovN_Vk_CreateShaderModules(c.device, c.shaderCount, c.shaders), 0);
    }

    static constexpr char kNobody = 0;
    uint32_t vendor_ = 0;
    bool images_ = false;
};

/// Opening the device takes longer than most tests, so it stays open between them. Those about opening reset
/// this.
inline std::optional<Device>& keptDevice() {
    static std::optional<Device> device;
    return device;
}
/// Closes the device before the driver cleans up after itself. It leaves its file in a folder that goes, too.
struct CloseAtTheEnd : testing::Environment {
    void SetUp() override {
        std::filesystem::current_path(folder.path());
        // Mesa's driver for processors loses a few bytes whenever the last instance unloads it. Where it
        // stays, leak checkers still see them.
        (void)dlopen("libvulkan_lvp.so", RTLD_NOW | RTLD_NODELETE);
    }
    void TearDown() override {
        keptDevice().reset();
        std::filesystem::current_path("/");
    }
    const tov::test::TempFolder folder;
};
inline testing::Environment* const closeAtTheEnd = testing::AddGlobalTestEnvironment(new CloseAtTheEnd);

inline bool deviceThere() {
    if (!keptDevice()) keptDevice().emplace();
    return keptDevice()->status == 0;
}

#define NEED_DEVICE                                                                        \
    if (!tov::nn::test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine"; \
    tov::nn::test::Device device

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
        if (vulkan::usesImages()) return;  // the host can't reach those
        const auto& pool = *at<vulkan::VulkanPool>(net(), net()->pool);
        for (uint32_t i = 0; i < pool.records.count; ++i) {
            const auto& record = *at<vulkan::PoolRecord>(net(), entries(net(), pool.records)[i]);
            vulkan::VulkanObject* const object = vulkan::objectOf(record.object);
            void* const memory = vulkan::TovN_Vk_MapObject(object);
            ASSERT_NE(memory, nullptr);
            std::memset(memory, 0xff, static_cast<size_t>(static_cast<vulkan::VulkanBuffer*>(object)->size));
            vulkan::TovN_Vk_UnmapObject(object);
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
