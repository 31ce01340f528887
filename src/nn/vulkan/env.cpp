/*
 * Ties a net's requests to the Vulkan context and its pool: constants are freed one by one, and
 * the pool is built inside the net's own heap, where offsets stand for addresses.
 */
#include "nn/vulkan/env.h"

#include "nn/graph/heap.h"
#include "nn/vulkan/context.h"
#include "nn/vulkan/pool.h"

using namespace tov::nn;
using namespace tov::nn::vulkan;

void TovN_Vulkan_ReleaseEnv(TovN_Env_Stru*) { TovN_Vk_ReleaseContext(); }

NetStatus TovN_Vulkan_CreateConstBlob(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t) { return NetStatus::ok; }

void TovN_Vulkan_ReleaseConstBlob(TovN_Env_Stru*, TovN_Net_Stru* net, uint32_t offset) {
    auto& blob = *at<TovN_Blob_Stru>(net, offset);
    TovN_Vk_FreeObject(objectOf(blob.data));
    // The blob must not go on naming an object that has been freed.
    blob.data = 0;
}

NetStatus TovN_Vulkan_CreatePool(TovN_Env_Stru*, TovN_Net_Stru* net, uint32_t* pool) {
    const uint32_t offset = TovN_HeapAlloc(net, sizeof(VulkanPool));
    if (!offset) return NetStatus::ok;
    // The heap hands out raw room, so the constructor runs on it before the offset is published.
    g_TovN_Pool_Vulkan_Stru_VTable.ctor(net, at<VulkanPool>(net, offset));
    *pool = offset;
    return NetStatus::ok;
}
