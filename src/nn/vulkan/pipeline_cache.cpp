/*
 * Keeps the driver's compiled kernels in a file between runs. Opening reads the whole file,
 * compares its header with the device and hands the bytes to the driver; if a step fails, an empty
 * cache takes its place. Saving goes the other way: the driver's bytes go to a file of this
 * process, which is then renamed over the shared one. The cache handle stays with the caller.
 */
#include "nn/vulkan/pipeline_cache.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>

namespace tov::nn::vulkan {
namespace {

/// What drivers put before their data.
struct Header {
    uint32_t size, version, vendorID, deviceID;
    uint8_t uuid[16];
};
static_assert(sizeof(Header) == 32);

struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Close>;

}  // namespace

// Measures the file by seeking to its end and back. A short read returns 0 but leaves `data`
// allocated, so go by the result and not by the buffer.
int LoadFileBuffer(const char* path, Buf<uint8_t>& data) {
    const File file(std::fopen(path, "rb"));
    if (!file || std::fseek(file.get(), 0, SEEK_END) != 0) return 0;
    const long size = std::ftell(file.get());
    constexpr long kMost = 1l << 28;
    if (size < 0 || size > kMost || std::fseek(file.get(), 0, SEEK_SET) != 0) return 0;
    data = Buf<uint8_t>::alloc(size);
    const auto count = static_cast<size_t>(size);
    return data && std::fread(data.data(), 1, count, file.get()) == count;
}

int SaveFileBuffer(const char* path, const void* data, size_t size) {
    File file(std::fopen(path, "wb"));
    if (!file) return 0;
    // On the disk before anybody sees it: a phone may lose its power meanwhile.
    const bool written = std::fwrite(data, 1, size, file.get()) == size && std::fflush(file.get()) == 0 &&
                         fsync(fileno(file.get())) == 0;
    // release() keeps Close from closing the file a second time. fclose comes first in the
    // condition so that it runs even after a failed write, and its own error counts too.
    return std::fclose(file.release()) == 0 && written;
}

int mf_TovN_CheckHeader_Vulkan(const TovN_vkDevice_Stru& device, const void* data, size_t size) {
    Header h;
    if (size < sizeof h) return 1;
    // Copied out because `data` need not be aligned for a Header.
    std::memcpy(&h, data, sizeof h);
    const bool same = h.size != 0 && h.version == 1 && h.vendorID == device.vendorID &&
                      h.deviceID == device.deviceID &&
                      std::equal(std::begin(h.uuid), std::end(h.uuid), device.pipelineCacheUUID);
    return same ? 0 : 1;
}

VkResult TovN_Vk_CreatePipelineCache(VkDevice device, VkPipelineCache& cache, size_t size, const void* data) {
    const VkPipelineCacheCreateInfo info{{}, 0, size, data};
    return vkCreatePipelineCache(device, &info, nullptr, &cache);
}

// The first call asks for the size, the second fills the buffer. An empty cache gives success with
// `data` untouched, so callers have to look at both.
VkResult TovN_Vk_GetPipelineCacheData(VkDevice device, VkPipelineCache cache, Buf<uint8_t>& data) {
    size_t size = 0;
    const VkResult result = vkGetPipelineCacheData(device, cache, &size, nullptr);
    if (result || size == 0) return result;
    data = Buf<uint8_t>::alloc(static_cast<int64_t>(size));
    return data ? vkGetPipelineCacheData(device, cache, &size, data.data()) : VK_ERROR_OUT_OF_HOST_MEMORY;
}

void TovN_Vk_DestroyPipelineCache(VkDevice device, VkPipelineCache cache) {
    if (cache) vkDestroyPipelineCache(device, cache, nullptr);
}

// The result tells about the file alone: after false, `cache` may still be an empty but usable
// cache, or null if that failed too.
bool openPipelineCache(const TovN_vkDevice_Stru& device, VkPipelineCache& cache) {
    Buf<uint8_t> file;
    const bool read = LoadFileBuffer(kPipelineCacheFile, file) == 1;
    const size_t size = read ? static_cast<size_t>(file.size()) : 0;
    // The header says nothing about damage behind it, which drivers may notice.
    if (read && mf_TovN_CheckHeader_Vulkan(device, file.data(), size) == 0 &&
        TovN_Vk_CreatePipelineCache(device.device, cache, size, file.data()) == VK_SUCCESS) {
        return true;
    }
    // Without a cache kernels are compiled each time.
    if (TovN_Vk_CreatePipelineCache(device.device, cache, 0, nullptr) != VK_SUCCESS) cache = nullptr;
    return false;
}

void savePipelineCache(const TovN_vkDevice_Stru& device, VkPipelineCache cache) {
    Buf<uint8_t> data;
    if (!cache || TovN_Vk_GetPipelineCacheData(device.device, cache, data) != VK_SUCCESS || !data) return;
    // Drivers trust what they are given, so nobody may find half a file; and another process may be writing
    // one.
    char name[64];
    // For process 1234 this is vulkan_pipeline_cache.bin.1234. It lies in the same folder, so
    // rename can replace the old file in one step.
    std::snprintf(name, sizeof name, "%s.%d", kPipelineCacheFile, static_cast<int>(getpid()));
    const bool whole = SaveFileBuffer(name, data.data(), static_cast<size_t>(data.size())) == 1;
    if (!whole || std::rename(name, kPipelineCacheFile) != 0) (void)std::remove(name);
}

}  // namespace tov::nn::vulkan
