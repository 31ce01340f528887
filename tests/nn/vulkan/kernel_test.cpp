// Sizes of work groups, and the tools for developers of kernels.
#include "nn/vulkan/kernel.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "device.h"
#include "nn/vulkan/tuning.h"
#include "nn/vulkan/uploads.h"
#include "support/temp_folder.h"

namespace tov::nn::vulkan {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;

class VulkanKernel : public testing::Test {
  protected:
    void SetUp() override {
        if (!test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
        limits_ = vkContext->device;
    }
    void TearDown() override {
        if (vkContext) vkContext->device = limits_;
    }
    void setLimits(uint32_t invocations, uint32_t x, uint32_t y, uint32_t z) {
        TovN_vkDevice_Stru& d = vkContext->device;
        d.maxComputeWorkGroupInvocations = invocations;
        d.maxComputeWorkGroupSize[0] = x, d.maxComputeWorkGroupSize[1] = y, d.maxComputeWorkGroupSize[2] = z;
    }

    TovN_vkDevice_Stru limits_{};
};

TEST_F(VulkanKernel, WorkGroupsFollowTheHints) {
    const struct {
        int32_t hint[3];
        uint32_t local[3];
    } kCases[] = {{{32, 32, 4}, {16, 16, 4}}, {{0, 0, 0}, {4, 4, 64}},  {{64, 16, 1}, {64, 16, 1}},
                  {{16, 64, 1}, {16, 64, 1}}, {{0, 8, 1}, {128, 8, 1}}, {{8, 0, 1}, {8, 128, 1}}};
    setLimits(1024, 1024, 1024, 64);
    for (const auto& c : kCases) {
        uint32_t local[3];
        TovN_Vk_ChooseLocalSize(c.hint[0], c.hint[1], c.hint[2], local);
        EXPECT_THAT(local, ElementsAreArray(c.local)) << c.hint[0] << ", " << c.hint[1] << ", " << c.hint[2];
    }
    // Whatever is asked for, a device can run it.
    for (const uint32_t invocations : {1u, 96u, 128u, 1024u}) {
        setLimits(invocations, invocations, invocations, std::min(invocations, 64u));
        for (int32_t x = 0; x <= 512; x = 3 * x + 1) {
            for (int32_t y = 0; y <= 512; y = 3 * y + 1) {
                for (int32_t z = 0; z <= 512; z = 3 * z + 1) {
                    uint32_t local[3];
                    TovN_Vk_ChooseLocalSize(x, y, z, local);
                    const uint32_t items = local[0] * local[1] * local[2];
                    ASSERT_TRUE(items >= 1 && items <= invocations) << x << ", " << y << ", " << z;
                }
            }
        }
    }
}

TEST_F(VulkanKernel, NamesSayHowMuchAnInvocationDoes) {
    uint32_t global[3];
    shrinkWork("convolution_w4c2", {17, 5, 9}, global);
    EXPECT_THAT(global, ElementsAre(5, 5, 5));
}

/// Kernels run in the commands of the first net, which is the one that keeps the device.
TEST_F(VulkanKernel, IsTunedProfiledAndDumped) {
    VulkanObject* const from = TovN_Vk_NewPoolObject(3, 2, 1, 5, kFloat32);
    VulkanObject* const to = TovN_Vk_NewPoolObject(3, 2, 1, 5, kFloat32);
    ASSERT_TRUE(from && to);
    const float planes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    ASSERT_EQ(TovN_Vk_UploadTensor(from, planes, 2, 1, 5, kFloat32), NetStatus::ok);
    VulkanObject* const objects[] = {from, from, to};
    TovN_Vk_SetAccess(from, kRead);
    TovN_Vk_SetAccess(to, kWritten);
    const uint32_t sum[] = {1, 0, 5}, push[] = {3, 2, 1, 2, 2, 2, 1, 2, 2, 0, 0};
    const char* const candidates[] = {"nothing", "eltwise"};
    TunedKernel best{{}, {2, 1, 2}, 7};
    testing::internal::CaptureStdout();
    const double time = TovN_Vk_TuneKernel(sum, 3, objects, 3, push, 11, candidates, 2, best, kFloat32);
    EXPECT_THAT(
        testing::internal::GetCapturedStdout(),
        HasSubstr(
            "eltwise                         : global work size :    2,    1,    2; local work size :"));
    EXPECT_LT(time, 1e8);
    EXPECT_EQ(best.candidate, 1u);
    EXPECT_THAT(best.global, ElementsAre(2, 1, 2));
    EXPECT_EQ(TovN_Vk_TuneKernel(sum, 3, objects, 3, push, 11, candidates, 0, best, kFloat32), 1e8);

    // The last measurement's timestamps are still there.
    TovN_Pipeline kernel{};
    kernel.net = 1;
    std::snprintf(kernel.name, sizeof kernel.name, "sum");
    TovN_Vk_ProfileKernel(&kernel, false);
    testing::internal::CaptureStdout();
    TovN_Vk_ProfileKernel(nullptr, true);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("sum                             : "));

    const std::filesystem::path before = std::filesystem::current_path();
    const tov::test::TempFolder folder;
    std::filesystem::current_path(folder.path());
    testing::internal::CaptureStdout();
    TovN_Vk_DumpObject(to, 2, 1, 5, kFloat32, "sum");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "open out file error\n");
    std::filesystem::create_directory("tmp");
    TovN_Vk_DumpObject(to, 2, 1, 5, kFloat32, "sum");
    EXPECT_EQ(folder.read("tmp/0_sum.txt"),
              "2.00000000 4.00000000 \n\n6.00000000 8.00000000 \n\n10.00000000 12.00000000 \n\n"
              "14.00000000 16.00000000 \n\n18.00000000 20.00000000 \n\n");
    std::filesystem::current_path(before);
    TovN_Vk_FreeObject(from);
    TovN_Vk_FreeObject(to);
}

}  // namespace
}  // namespace tov::nn::vulkan
