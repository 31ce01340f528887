#include "nn/vulkan/pipeline_cache.h"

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

/// Drivers trust what they are given, and a file may have been cut or changed. So it ends with a checksum.
uint64_t checksum(const uint8_t* data, int64_t size) {
    uint64_t sum = 0xcbf29ce484222325;
    for (int64_t i = 0; i < size; ++i) sum = (sum ^ data[i]) * 0x100000001b3;
    return sum;
}

struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Close>;

}  // namespace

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
    const bool written = std::fwrite(data, 1, size, file.get()) == size;
    return std::fclose(file.release()) == 0 && written;
}

int mf_TovN_CheckHeader_Vulkan(const TovN_vkDevice_Stru& device, const void* data, size_t size) {
    Header h;
    if (size < sizeof h) return 1;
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

bool openPipelineCache(const TovN_vkDevice_Stru& device, VkPipelineCache& cache) {
    Buf<uint8_t> file;
    uint64_t sum = 0;
    const bool read = LoadFileBuffer(kPipelineCacheFile, file) == 1 && file.size() > int64_t{sizeof sum};
    const int64_t size = read ? file.size() - int64_t{sizeof sum} : 0;
    if (read) std::memcpy(&sum, file.data() + size, sizeof sum);
    const bool valid = read && sum == checksum(file.data(), size) &&
                       mf_TovN_CheckHeader_Vulkan(device, file.data(), static_cast<size_t>(size)) == 0;
    // Without a cache kernels are compiled each time.
    (void)TovN_Vk_CreatePipelineCache(device.device, cache, valid ? static_cast<size_t>(size) : 0,
                                      valid ? file.data() : nullptr);
    return valid;
}

void savePipelineCache(const TovN_vkDevice_Stru& device, VkPipelineCache cache) {
    Buf<uint8_t> data;
    if (!cache || TovN_Vk_GetPipelineCacheData(device.device, cache, data) != VK_SUCCESS || !data) return;
    const uint64_t sum = checksum(data.data(), data.size());
    const auto file = Buf<uint8_t>::alloc(data.size() + int64_t{sizeof sum});
    if (!file) return;
    std::copy(data.begin(), data.end(), file.begin());
    std::memcpy(file.data() + data.size(), &sum, sizeof sum);
    (void)SaveFileBuffer(kPipelineCacheFile, file.data(), static_cast<size_t>(file.size()));
}

}  // namespace tov::nn::vulkan
