// Which tensors share an object, as the converter plans it.
#include "nn/vulkan/pool.h"

#include <gtest/gtest.h>

#include <vector>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"

namespace tov::nn::vulkan {
namespace {

class VulkanPoolTest : public testing::Test {
  protected:
    VulkanPoolTest() : buffer_(1024), net_(TovN_HeapInit(buffer_.data(), 8192)) {
        (void)TovN_HeapAlloc(net_, sizeof *net_);
        pool_ = TovN_HeapAlloc(net_, sizeof(VulkanPool));
        g_TovN_Pool_Vulkan_Stru_VTable.ctor(net_, at<VulkanPool>(net_, pool_));
    }

    /// The record that a tensor gets, from 1.
    uint32_t assign(int32_t w, int32_t h, int32_t c, uint32_t type = kFloat32) {
        TovN_Blob_Stru blob{};
        const int32_t dims[] = {1, c, h, w, 1};
        std::copy_n(dims, 5, blob.dims);
        blob.data_type = type;
        EXPECT_EQ(TovN_Pool_VulkanAssign(net_, pool_, blob), NetStatus::ok);
        return blob.location;
    }
    void giveBack(uint32_t record) {
        EXPECT_EQ(TovN_Pool_VulkanUnassign(net_, pool_, record - 1), NetStatus::ok);
    }
    const PoolRecord& record(uint32_t i) {
        return *at<PoolRecord>(net_, entries(net_, at<VulkanPool>(net_, pool_)->records)[i - 1]);
    }

    std::vector<uint64_t> buffer_;
    TovN_Net_Stru* net_;
    uint32_t pool_;
};

TEST_F(VulkanPoolTest, TensorsShareWhatIsFreeAndGrowsLittle) {
    ASSERT_EQ(assign(8, 8, 4), 1u);
    ASSERT_EQ(assign(8, 8, 4), 2u);
    EXPECT_EQ(assign(4, 4, 4), 3u);  // both are in use
    giveBack(1);
    giveBack(2);
    EXPECT_EQ(assign(4, 16, 2), 4u);  // together 8 x 16 x 4: more than the tensor itself
    EXPECT_EQ(assign(8, 9, 3, kFloat16), 5u);
    EXPECT_EQ(assign(8, 9, 3), 2u);  // the later of two that would do
    EXPECT_EQ(record(2).h, 9);
    EXPECT_EQ(record(2).c, 4);
    EXPECT_EQ(assign(1, 1, 1), 1u);
}

}  // namespace
}  // namespace tov::nn::vulkan
