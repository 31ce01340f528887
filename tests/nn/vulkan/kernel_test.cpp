// Sizes of work groups, and the tools for developers of kernels.
#include "nn/vulkan/kernel.h"

#include <gmock/gmock.h>

#include <bit>
#include <filesystem>
#include <numeric>
#include <set>
#include <string>

#include "device.h"
#include "nn/vulkan/tuning.h"
#include "nn/vulkan/uploads.h"
#include "support/captured_log.h"
#include "support/temp_folder.h"

namespace tov::nn::vulkan {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatNear;
using testing::HasSubstr;

// Fixture for tests that change the limits recorded in the shared context. The device stays open
// between tests, so whatever one of them writes there would reach the next unless TearDown put the
// saved copy back.
class VulkanKernel : public testing::Test {
  protected:
    // The copy is taken after deviceThere has opened the device, since the context holds nothing
    // to save before that.
    void SetUp() override {
        if (!test::deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
        limits_ = vkContext->device;
    }
    // GoogleTest calls TearDown after a skipped SetUp as well, so the pointer is checked before
    // the limits go back.
    void TearDown() override {
        if (vkContext) vkContext->device = limits_;
    }
    // Overwrites the limits in the context itself, so the code under test sees a device of this
    // size until TearDown.
    void setLimits(uint32_t invocations, uint32_t x, uint32_t y, uint32_t z) {
        TovN_vkDevice_Stru& d = vkContext->device;
        d.maxComputeWorkGroupInvocations = invocations;
        d.maxComputeWorkGroupSize[0] = x, d.maxComputeWorkGroupSize[1] = y, d.maxComputeWorkGroupSize[2] = z;
    }

    TovN_vkDevice_Stru limits_{};
};

// Each expected size multiplies to 1024, the limit set below. The hint 32 x 32 x 4 asks for 4096
// and is cut to 16 x 16 x 4, while 64 x 16 x 1 fits exactly and stays. A zero leaves that side
// open: {0, 8, 1} becomes 128 x 8 x 1.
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
        // The third side stays at 64 even where 1024 invocations are allowed. The count 96 is
        // there because it is no power of two, so a choice made by doubling or halving has to stay
        // below it.
        setLimits(invocations, invocations, invocations, std::min(invocations, 64u));
        // Each side runs through 0, 1, 4, 13, 40, 121 and 364, which mixes open sides, odd sizes
        // and sizes beyond the limits.
        for (int32_t x = 0; x <= 512; x = 3 * x + 1) {
            for (int32_t y = 0; y <= 512; y = 3 * y + 1) {
                for (int32_t z = 0; z <= 512; z = 3 * z + 1) {
                    uint32_t local[3];
                    TovN_Vk_ChooseLocalSize(x, y, z, local);
                    // Zero items would be as wrong as too many, so both ends are checked.
                    const uint32_t items = local[0] * local[1] * local[2];
                    ASSERT_TRUE(items >= 1 && items <= invocations) << x << ", " << y << ", " << z;
                }
            }
        }
    }
}

// Objects of exactly the largest size must be made, and those one step larger must come back as
// null.
TEST_F(VulkanKernel, ObjectsEndWhereTheDeviceCanReach) {
    VkPhysicalDeviceProperties p;
    vkGetPhysicalDeviceProperties(vkContext->device.physicalDevice, &p);
    for (const uint32_t kind : {1u, 2u, 3u}) {
        for (const uint32_t beyond : {0u, 1u}) {
            // The limit is picked by kind - 1, so kind 2 is measured against the second entry.
            // Only the width grows; the other sides stay at 1.
            VulkanObject* const image = newObject(g_TovN_VulkanImage_VTable, kind,
                                                  p.limits.maxImageDimension[kind - 1] + beyond, 1, 1, 2);
            EXPECT_EQ(image == nullptr, beyond == 1) << kind;
            // In the refused case this hands over a null pointer.
            TovN_Vk_FreeObject(image);
        }
    }
    // The range is in bytes and a float takes four, so one float more than the quotient no longer
    // fits. The check is left out from 2^28 floats, a range of 1 GiB, upwards.
    const uint32_t floats = p.limits.maxStorageBufferRange / 4;
    if (floats < (1u << 28)) {
        EXPECT_EQ(TovN_Vk_NewLinearBuffer(floats + 1, kFloat32), nullptr);
    }
}

// The digits in the name divide the work, rounding up: w4 turns a width of 17 into 5, c2 turns 9
// into 5, and the height of 5 has no digit and stays.
TEST_F(VulkanKernel, NamesSayHowMuchAnInvocationDoes) {
    uint32_t global[3];
    shrinkWork("convolution_w4c2", {17, 5, 9}, global);
    EXPECT_THAT(global, ElementsAre(5, 5, 5));
}

// Needs no device, because the lists are chosen by vendor number alone. Names are gathered in a
// set, so one that is listed twice counts once towards the 87 or 50.
TEST(VulkanShaders, AreCompleteForBothKindsOfStorage) {
    const struct {
        uint32_t vendor;
        size_t count;
        std::string storage;
    } kSets[] = {{kImageVendor, 87, "_image"}, {0, 50, "_buffer"}};
    for (const auto& s : kSets) {
        std::set<std::string> names;
        for (const Shader& shader : shadersFor(s.vendor)) {
            // Asserted first, because building a std::string from a null pointer is undefined.
            ASSERT_NE(shader.name, nullptr);
            EXPECT_NE(std::string(shader.name).find(s.storage), std::string::npos);
            names.insert(shader.name);
        }
        EXPECT_EQ(names.size(), s.count);
    }
}

// The folder must hold at least one entry, since the iterator is dereferenced without a check. The
// order of entries is unspecified, so the answer is only definite when there is a single file.
std::string firstIn(const std::string& folder) {
    return std::filesystem::directory_iterator(folder)->path().filename();
}

/// Runs one kernel in the commands of the first net.
void runKernel(const char* name, const std::vector<uint32_t>& constants,
               const std::vector<VulkanObject*>& objects, const std::vector<uint32_t>& push,
               const uint32_t (&global)[3]) {
    const auto count = [](const auto& v) { return static_cast<uint32_t>(v.size()); };
    // The first triple is the global size from the caller, the second a local size of 2 x 2 x 1
    // that is the same for all callers. Callers also set the access of each object beforehand, as
    // nothing here does that.
    const KernelWork work{{global[0], global[1], global[2]}, {2, 2, 1}};
    TovN_Pipeline* const kernel = TovN_Vk_CreateKernel(constants.data(), count(constants), objects.data(),
                                                       count(objects), count(push), name, work, kFloat32, 1);
    // A fatal failure returns from this helper only; the calling test carries on with its next
    // line.
    ASSERT_NE(kernel, nullptr) << name;
    TovN_Vk_BeginNetCommands(1);
    TovN_Vk_RecordKernelChecked(*kernel, objects.data(), count(objects), push.data(), count(push));
    TovN_Vk_EndNetCommands(1);
    EXPECT_EQ(TovN_Vk_SubmitNetCommands(1), 0);
    // The pipeline has to outlive the recording and the submission that use it, so it goes last.
    TovN_Vk_DestroyKernel(kernel);
}

// Binds one tensor as both inputs, with weights 2 and 0.5, so every element is multiplied by 2.5:
// 1, 2 and 3 give 2.5, 5 and 7.5. The last, -4, would give -10 and is expected as 0.
TEST_F(VulkanKernel, AddsWeightedTensors) {
    VulkanObject* const from = TovN_Vk_NewPoolObject(3, 2, 1, 2, kFloat32);
    VulkanObject* const to = TovN_Vk_NewPoolObject(3, 2, 1, 2, kFloat32);
    const float planes[] = {1, 2, 3, -4};
    ASSERT_EQ(TovN_Vk_UploadTensor(from, planes, 2, 1, 2, kFloat32), NetStatus::ok);
    TovN_Vk_SetAccess(from, 7);  // as good as reading
    TovN_Vk_SetAccess(to, kWritten);
    const auto bits = [](float x) { return std::bit_cast<uint32_t>(x); };
    // Push constants travel as 32-bit words, so the two weights are passed by their bits rather
    // than converted to integers. The global size is two pixels by one row by one group, as two
    // channels fit in a group of four.
    runKernel("float_add", {1}, {from, from, to}, {3, 2, 1, 1, 2, bits(2), bits(0.5f)}, {2, 1, 1});
    float sums[4];
    ASSERT_EQ(TovN_Vk_DownloadTensor(to, sums, 2, 1, 2, kFloat32), NetStatus::ok);
    EXPECT_THAT(sums, ElementsAre(2.5f, 5, 7.5f, 0));
    // The tensor is 2 wide; asking for a width of 3 must be refused.
    EXPECT_EQ(TovN_Vk_DownloadTensor(to, sums, 3, 1, 2, kFloat32), NetStatus::invalid);
    TovN_Vk_FreeObject(from);
    TovN_Vk_FreeObject(to);
}

/// A null object binds the sampler by itself.
TEST_F(VulkanKernel, ReadsImagesThroughASamplerOfItsOwn) {
    // This second holder of the context puts the vendor back when the test ends. It must outlive
    // the objects made below, which are freed on the last line of the test.
    test::Device device;
    device.useImages();
    // Three channels fill a group of four lanes, so 1 x 2 pixels need 8 floats rather than 6.
    VulkanObject* const planes = TovN_Vk_NewLinearBuffer(8, kFloat32);
    VulkanObject* const from = TovN_Vk_NewPoolObject(3, 1, 2, 3, kFloat32);
    VulkanObject* const to = TovN_Vk_NewPoolObject(3, 1, 2, 3, kFloat32);
    ASSERT_TRUE(planes && from && to);
    // Stored channel by channel, so the first pixel has 0 in all three channels and the second has
    // 1 in all three. Equal channels share evenly under softmax, hence 1/3 everywhere.
    const float values[] = {0, 1, 0, 1, 0, 1};
    ASSERT_EQ(TovN_Vk_UploadTensor(planes, values, 1, 2, 3, kFloat32), NetStatus::ok);
    const std::vector<uint32_t> sizes{3, 1, 2, 1, 2, 3, 1, 2, 1, 2};
    // Before each kernel its source is marked as read and its target as written. The roles change
    // along the way: planes is the source of the first kernel and the target of the last, so that
    // the result ends in a buffer the host can map.
    TovN_Vk_SetAccess(planes, kRead);
    TovN_Vk_SetAccess(from, kWritten);
    runKernel("buffer_to_image", {}, {planes, from}, {1, 2, 1, 2, 3, 1}, {1, 2, 1});
    TovN_Vk_SetAccess(from, kRead);
    TovN_Vk_SetAccess(to, kWritten);
    runKernel("softmax_sampler", {1, 3}, {from, to, nullptr}, sizes, {1, 1, 1});
    TovN_Vk_SetAccess(to, kRead);
    TovN_Vk_SetAccess(planes, kWritten);
    runKernel("image_to_buffer", {}, {to, planes}, {1, 2, 1, 2, 3}, {1, 2, 1});
    float shares[6];
    ASSERT_EQ(TovN_Vk_DownloadTensor(planes, shares, 1, 2, 3, kFloat32), NetStatus::ok);
    EXPECT_THAT(shares, Each(FloatNear(1.0f / 3, 1e-6f)));
    for (VulkanObject* const object : {planes, from, to}) TovN_Vk_FreeObject(object);
}

/// From a buffer into an image, and back by a transfer.
TEST_F(VulkanKernel, MovesWeightsToImagesAndBack) {
    test::Device device;
    device.useImages();
    std::vector<float> weights(512), back(weights.size());
    std::iota(weights.begin(), weights.end(), 0.0f);
    VulkanObject* const buffer = TovN_Vk_NewLinearBuffer(512, kFloat32);
    // 64 x 2 texels of four lanes hold 512 floats, the same number as the buffer.
    VulkanObject* const image = newObject(g_TovN_VulkanImage_VTable, 2, 64, 2, 1, 4);
    ASSERT_TRUE(buffer && image);
    EXPECT_EQ(TovN_Vk_GetImageWidth(image) * TovN_Vk_GetImageHeight(image), 128u);
    std::memcpy(TovN_Vk_MapObject(buffer), weights.data(), 2048);
    TovN_Vk_UnmapObject(buffer);
    TovN_Vk_SetAccess(buffer, kRead);
    TovN_Vk_SetAccess(image, kWritten);
    runKernel("winograd_filter_buffer_to_image_2x2", {1, 2}, {buffer, image}, {}, {64, 2, 1});

    void* const memory = TovN_Vk_MapObject(buffer);
    // Clears the weights out of the buffer, so the comparison below can only succeed with what the
    // transfer brings back.
    std::memset(memory, 0, 2048);
    mf_TovN_TransferCommandBegin_Vulkan(1);
    // The copy reads the image in the transfer layout, so one barrier goes before it and another
    // after it returns the image to the general layout, which it needs for the dump below.
    image_barrier(commandOf(1)->auxiliary, static_cast<VulkanImage*>(image)->image, VK_IMAGE_LAYOUT_GENERAL,
                  VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    mf_TovN_CopyImageToBuffer_Vulkan(buffer, image, 64, 2, 1, 1);
    image_barrier(commandOf(1)->auxiliary, static_cast<VulkanImage*>(image)->image,
                  VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL, VK_IMAGE_LAYOUT_GENERAL);
    EXPECT_EQ(mf_TovN_TransferCommandEnd_Vulkan(1), 0);
    // The host reads only after the transfer commands have ended without an error.
    std::memcpy(back.data(), memory, 2048);
    TovN_Vk_UnmapObject(buffer);
    EXPECT_EQ(back, weights);

    // Dumps go to the folder tmp below the working directory. The test moves into a folder of its
    // own and leaves it again before that folder is removed.
    const std::filesystem::path before = std::filesystem::current_path();
    const tov::test::TempFolder folder;
    std::filesystem::current_path(folder.path());
    std::filesystem::create_directory("tmp");
    TovN_Vk_DumpObject(image, 2, 2, 1, kFloat32, "image");
    const std::string dump = folder.read("tmp/" + firstIn(folder / "tmp"));
    // Shows the first lane of each texel: texel 0 holds 0 to 3, texel 1 starts at 4, and the
    // second row starts after 64 texels of four floats, at 256.
    EXPECT_EQ(dump, "0.00000000 4.00000000 \n256.00000000 260.00000000 \n\n");
    std::filesystem::current_path(before);
    TovN_Vk_FreeObject(buffer);
    TovN_Vk_FreeObject(image);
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
    // Both inputs are the same tensor, so the sums are the doubled planes.
    const uint32_t sum[] = {1, 0, 5}, push[] = {3, 2, 1, 2, 2, 2, 1, 2, 2, 0, 0};
    const char* const candidates[] = {"nothing", "eltwise"};
    // The candidate starts at 7, an index outside the list, so finding 1 afterwards proves that
    // tuning wrote it. The global size covers two pixels, one row and the two groups that five
    // channels need.
    TunedKernel best{{}, {2, 1, 2}, 7};
    CapturedLog captured;
    const double time = TovN_Vk_TuneKernel(sum, 3, objects, 3, push, 11, candidates, 2, best, kFloat32);
    // The match stops before the local size, whose value is left open.
    EXPECT_THAT(
        captured.take(),
        HasSubstr(
            "eltwise                         : global work size :    2,    1,    2; local work size :"));
    // 1e8 is what comes back when nothing was measured, as the call with no candidates below
    // shows.
    EXPECT_LT(time, 1e8);
    EXPECT_EQ(best.candidate, 1u);
    EXPECT_THAT(best.global, ElementsAre(2, 1, 2));
    EXPECT_EQ(TovN_Vk_TuneKernel(sum, 3, objects, 3, push, 11, candidates, 0, best, kFloat32), 1e8);

    // The last measurement's timestamps are still there.
    TovN_Pipeline kernel{};
    // Only the net and the name are filled in; the rest of the pipeline stays zero.
    kernel.net = 1;
    std::snprintf(kernel.name, sizeof kernel.name, "sum");
    TovN_Vk_ProfileKernel(&kernel, false);
    TovN_Vk_ProfileKernel(nullptr, true);
    EXPECT_THAT(captured.take(), HasSubstr("sum                             : "));

    const std::filesystem::path before = std::filesystem::current_path();
    const tov::test::TempFolder folder;
    std::filesystem::current_path(folder.path());
    TovN_Vk_DumpObject(to, 2, 1, 5, kFloat32, "sum");
    // Without a folder tmp the dump reports an error. Once the folder exists, the same call writes
    // the file.
    EXPECT_EQ(captured.take(), "open out file error\n");
    std::filesystem::create_directory("tmp");
    TovN_Vk_DumpObject(to, 2, 1, 5, kFloat32, "sum");
    // One block for each of the five channels, two pixels in a row: the first channel held 1 and 2
    // and shows 2 and 4.
    EXPECT_EQ(folder.read("tmp/" + firstIn(folder / "tmp")),
              "2.00000000 4.00000000 \n\n6.00000000 8.00000000 \n\n10.00000000 12.00000000 \n\n"
              "14.00000000 16.00000000 \n\n18.00000000 20.00000000 \n\n");
    std::filesystem::current_path(before);
    TovN_Vk_FreeObject(from);
    TovN_Vk_FreeObject(to);
}

}  // namespace
}  // namespace tov::nn::vulkan
