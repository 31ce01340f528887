// Opening the device: what happens without one, who shares it, and the file with compiled kernels.
#include "nn/vulkan/context.h"

#include <cstdlib>
#include <filesystem>

#include "device.h"
#include "nn/vulkan/pipeline_cache.h"
#include "support/fail.h"
#include "support/nn/operator_net.h"
#include "support/temp_folder.h"

namespace tov::nn::vulkan {
namespace {

// The same graph for either device: two inputs of 3 * 2 * 2 = 12 values and one operator that adds
// them.
Model sumOfTwo(uint32_t device) {
    GraphWriter w(device, 1);
    const uint32_t a = w.input({1, 3, 2, 2, 1}), b = w.input({1, 3, 2, 2, 1});
    w.output(w.top(w.op(15, {a, b})));
    return w.finish();
}

// Hands the status of creating the net back in created. If that failed there is nothing to run and
// the result is empty.
std::vector<float> run(const Model& model, uint32_t& created) {
    test::DeviceNet net(model);
    created = net.created;
    if (created) return {};
    return net.run({std::vector<float>(12, 1), std::vector<float>(12, 2)})[0];
}

/// The context closed, and a folder of its own for the program.
class VulkanContext : public testing::Test {
  protected:
    void SetUp() override {
        // A device may have been kept open by an earlier test; these tests count users of the
        // context and so have to start without one.
        test::keptDevice().reset();
        ASSERT_EQ(vkContext, nullptr);
        // The cache file is named relative to the current folder, so the tests write into a folder
        // of their own.
        std::filesystem::current_path(folder_.path());
    }
    void TearDown() override {
        // Closing can write the cache file, so it comes before the way back. The old folder is
        // restored before folder_ goes away as a member.
        test::keptDevice().reset();
        std::filesystem::current_path(before_);
    }

    const std::filesystem::path before_ = std::filesystem::current_path();
    const tov::test::TempFolder folder_;
};

TEST_F(VulkanContext, WithoutALoaderNothingIsTouched) {
    const char* const missing[] = {"libnothing.so", "libnothing.so.1"};
    EXPECT_EQ(loadLibrary(missing, 2), 0xffffffffu);
    // One that isn't a loader is as good as none.
    const char* const other[] = {"libm.so.6"};
    EXPECT_EQ(loadLibrary(other, 1), 0xffffffffu);
}

TEST_F(VulkanContext, WithoutADriverNetsFailAndOthersWork) {
    // The loader looks for drivers where these say.
    constexpr const char* kNames[] = {"VK_ICD_FILENAMES", "VK_DRIVER_FILES"};
    std::vector<std::optional<std::string>> before;
    for (const char* const name : kNames) {
        const char* const value = std::getenv(name);
        // Copied at once, as setenv may invalidate the pointer from getenv. An empty optional
        // keeps an unset variable apart from an empty one.
        before.push_back(value ? std::optional<std::string>(value) : std::nullopt);
        setenv(name, "/nowhere.json", 1);
    }
    uint32_t created = 0;
    (void)run(sumOfTwo(kVulkan), created);
    EXPECT_NE(created, 0u);
    // The failed attempt leaves no half-open context behind, and a net for the processor still
    // adds 1 and 2.
    EXPECT_EQ(vkContext, nullptr);
    EXPECT_EQ(run(sumOfTwo(kNeon), created), std::vector<float>(12, 3));
    // Has to happen before the part below, which needs the driver to be found again.
    for (size_t i = 0; i < before.size(); ++i) {
        before[i] ? setenv(kNames[i], before[i]->c_str(), 1) : unsetenv(kNames[i]);
    }

    NEED_DEVICE;  // a driver that is there later is found
    EXPECT_EQ(run(sumOfTwo(kVulkan), created), std::vector<float>(12, 3));
}

TEST_F(VulkanContext, LastsUntilItsLastNet) {
    // Only the addresses matter: they identify nets to the context.
    int a = 0, b = 0, c = 0;
    if (TovN_Vk_AcquireContext(&a)) GTEST_SKIP() << "no Vulkan driver on this machine";
    ASSERT_EQ(TovN_Vk_AcquireContext(&b), 0);
    // Acquiring for a again counts as a third use but gives it no new number. The context
    // therefore outlasts two releases and closes with the third.
    ASSERT_EQ(TovN_Vk_AcquireContext(&a), 0);
    EXPECT_EQ(TovN_Vk_GetNetIndex(&a), 1u);
    EXPECT_EQ(TovN_Vk_GetNetIndex(&b), 2u);
    EXPECT_EQ(TovN_Vk_GetNetIndex(&c), kNoNet);
    TovN_Vk_ReleaseContext();
    TovN_Vk_ReleaseContext();
    EXPECT_EQ(TovN_Vk_GetNetIndex(&b), 2u);
    TovN_Vk_ReleaseContext();
    EXPECT_EQ(vkContext, nullptr);
    TovN_Vk_ReleaseContext();  // one too many

    // A reopened context numbers from 1 again: b, which was 2, is now 1.
    ASSERT_EQ(TovN_Vk_AcquireContext(&b), 0);
    EXPECT_EQ(TovN_Vk_GetNetIndex(&b), 1u);
    TovN_Vk_ReleaseContext();
}

TEST_F(VulkanContext, KeepsWhatTheDriverGivesInItsFile) {
    if (!test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
    uint32_t created = 1;
    run(sumOfTwo(kVulkan), created);
    ASSERT_EQ(created, 0u);
    Buf<uint8_t> data;
    // Fetched before closing, because the cache goes with the context.
    ASSERT_EQ(TovN_Vk_GetPipelineCacheData(vkContext->device.device, vkContext->cache, data), 0);
    // Marks the file as out of date, so that closing writes it.
    vkContext->cacheFileValid = false;
    test::keptDevice().reset();
    EXPECT_EQ(folder_.read(kPipelineCacheFile), std::string(data.begin(), data.end()));
    const std::filesystem::directory_iterator files(".");
    // One file means that writing left no temporary one beside it.
    EXPECT_EQ(std::distance(begin(files), end(files)), 1);
}

TEST_F(VulkanContext, ReplacesCacheFilesThatArentItsOwn) {
    // Tells whether the file found on opening was accepted. The context is looked at only after a
    // successful open, since it is null otherwise.
    const auto openAndClose = [] {
        int net = 0;
        const VkResult result = TovN_Vk_AcquireContext(&net);
        const bool valid = result == 0 && vkContext->cacheFileValid;
        TovN_Vk_ReleaseContext();
        return valid;
    };
    if (!test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
    test::keptDevice().reset();
    const std::string file = folder_.read(kPipelineCacheFile);
    ASSERT_GE(file.size(), 32u);
    EXPECT_TRUE(openAndClose());

    std::string otherDevice = file;
    // Byte 12 is in the device number, the fourth word of the header. The rest of the file stays
    // plausible.
    otherDevice[12] ^= 1;
    for (const std::string& foreign : {otherDevice, std::string("?"), std::string()}) {
        folder_.write(kPipelineCacheFile, foreign);
        EXPECT_FALSE(openAndClose()) << foreign.size();
        // Closing has put a good file in place of the foreign one, with the same bytes as the
        // first, since no kernels were added in between.
        EXPECT_EQ(folder_.read(kPipelineCacheFile), file);
    }
}

TEST_F(VulkanContext, DoesWithoutACacheFileThatTheDriverRefuses) {
    if (!test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
    test::keptDevice().reset();  // which leaves a file
    ASSERT_TRUE(test::deviceThere());
    // Static, so that the lambda can use it without a capture and still turn into a function
    // pointer.
    static auto* const create = vkCreatePipelineCache;
    vkCreatePipelineCache = [](VkDevice device, const VkPipelineCacheCreateInfo* info,
                               const VkAllocationCallbacks* memory, VkPipelineCache* cache) {
        // Refuses stored data only; an empty cache can still be made.
        return info->initialDataSize ? VK_ERROR_INITIALIZATION_FAILED : create(device, info, memory, cache);
    };
    VkPipelineCache cache = nullptr;
    // False says that the file wasn't used, yet there is a cache to work with. The caller owns it
    // and destroys it below.
    EXPECT_FALSE(openPipelineCache(vkContext->device, cache));
    EXPECT_NE(cache, nullptr);
    vkCreatePipelineCache = create;
    TovN_Vk_DestroyPipelineCache(vkContext->device.device, cache);
}

TEST(PipelineCache, KnowsWhatItsDriverWrote) {
    TovN_vkDevice_Stru device{};
    device.vendorID = 7;
    device.deviceID = 9;
    device.pipelineCacheUUID[15] = 1;
    // Length, version, vendor, device and the 16 bytes of the UUID. Its last byte is the top one
    // of the last word on a little-endian machine, hence the shift by 24.
    uint32_t header[8] = {32, 1, 7, 9, 0, 0, 0, 1u << 24};
    EXPECT_EQ(mf_TovN_CheckHeader_Vulkan(device, header, sizeof header), 0);
    EXPECT_EQ(mf_TovN_CheckHeader_Vulkan(device, header, sizeof header - 1), 1);
    for (uint32_t& word : header) {
        const uint32_t before = word;
        word = 0x55;
        // Drivers may have longer headers.
        EXPECT_EQ(mf_TovN_CheckHeader_Vulkan(device, header, sizeof header), &word != header);
        word = before;
    }
}

TEST_F(VulkanContext, SurvivesMissingMemory) {
    if (!test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
    test::keptDevice().reset();
    const Model model = sumOfTwo(kVulkan);
    const int failures = tov::test::failEachAllocation(
        [&](auto fromHere) {
            // Fresh copies for each round, so that a failed attempt can't leave its traces in the
            // next. The graph's buffer grows to the size the engine asks for.
            std::vector<uint8_t> graph(model.graph), weights(model.weights);
            graph.resize(TovN_GetModelMemSize(graph.data(), TOVN_GRAPH_SIZE));
            TovN_NetHandle* net = nullptr;
            // With the file gone, each round takes the same path.
            std::filesystem::remove(kPipelineCacheFile);
            // Failures begin here, after the test's own copies have been made.
            fromHere();
            const uint32_t status = TovN_CreateNetNoWorkspace(
                &net, graph.data(), int64_t(graph.size()), weights.data(), int64_t(weights.size()), nullptr);
            if (vkContext) vkContext->cacheFileValid = true;  // writing one may fail quietly
            TovN_ReleaseNet(net);
            // Whatever failed, releasing the net must also close the context.
            EXPECT_EQ(vkContext, nullptr);
            return status != 0;
        },
        1);
    // Guards against a test that passes because hardly any allocation was reached.
    EXPECT_GT(failures, 10);
}

}  // namespace
}  // namespace tov::nn::vulkan
