/*
 * Measures kernels with pairs of GPU timestamps and writes tensors out as text. Profiling reads
 * the timestamps that a network's own run left behind, while tuning builds each variant afresh,
 * runs it alone in the first network's auxiliary command buffer and destroys it. The profile
 * table, the total of tuned times and the number of the next dump are shared by the whole process
 * without a lock.
 */
#include "nn/vulkan/tuning.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <iterator>
#include <map>
#include <string>
#include <vector>

#include "base/file.h"
#include "nn/graph/graph.h"
#include "nn/graph/log.h"
#include "nn/vulkan/layouts.h"

namespace tov::nn::vulkan {
namespace {

using Entry = std::pair<std::string, float>;

std::map<std::string, float>& profile() {
    static std::map<std::string, float> table;
    return table;
}
double tunedTime;
uint32_t dumps;
constexpr uint32_t kFirstNet = 1;

/// Microseconds between two timestamps of a network.
float elapsed(const TovN_Command& commands, uint32_t first) {
    // Zeros, because without a query pool nothing is written here and the difference then comes
    // out as 0. The period is in nanoseconds for each tick: 50000 ticks of 20 ns are 1000
    // microseconds.
    uint64_t ticks[2] = {};
    (void)get_query_results(vkContext->device.device, commands.queries, first, ticks);
    return static_cast<float>(ticks[1] - ticks[0]) * vkContext->device.timestampPeriod / 1000;
}

bool CmpByValue(const Entry& a, const Entry& b) { return a.second > b.second; }

/// Runs a kernel once, alone.
float timeOnce(TovN_Pipeline& kernel, const TovN_Command& commands, VulkanObject* const* objects,
               uint32_t objectCount, const vk_constant_type* push, uint32_t pushCount) {
    begin_command_buffer(commands.auxiliary);
    reset_query_pool(commands.auxiliary, commands.queries, 0, 2);
    write_timestamp(commands.auxiliary, commands.queries, 0);
    recordBarriers(commands.auxiliary, objects, objectCount);
    record_dispatch(commands.auxiliary, kernel, push, pushCount);
    write_timestamp(commands.auxiliary, commands.queries, 1);
    if (end_command_buffer(commands.auxiliary) != VK_SUCCESS) return 1e8f;
    const VkResult done = submit_and_wait(vkContext->device.device, vkContext->device.queue,
                                          commands.auxiliary, commands.fence);
    return done == VK_SUCCESS ? elapsed(commands, 0) : 1e8f;
}

/// f(local) for all sizes of work groups that the device allows and the work fills.
template <class F>
void forLocalSizes(const uint32_t (&global)[3], F f) {
    const TovN_vkDevice_Stru& d = vkContext->device;
    // A group larger than the work would leave invocations idle. For a global size of 6 and a
    // higher device limit, 1, 2 and 4 are tried.
    const auto most = [&](int i) { return std::min(d.maxComputeWorkGroupSize[i], global[i]); };
    for (uint32_t x = 1; x <= most(0); x *= 2) {
        for (uint32_t y = 1; y <= most(1); y *= 2) {
            for (uint32_t z = 1; z <= most(2); z *= 2) {
                // The product has a limit of its own besides those of the axes; it is taken in 64
                // bits so that it can't wrap.
                if (uint64_t{x} * y * z <= d.maxComputeWorkGroupInvocations)
                    f(std::array<uint32_t, 3>{x, y, z});
            }
        }
    }
}

}  // namespace

void TovN_Vk_ProfileKernel(const TovN_Pipeline* kernel, bool print) {
    if (kernel) {
        // Slot n owns the queries 2n and 2n + 1. Times add up under the name, so kernels that
        // share a shader, and repeated runs, end in one entry. The network's run must have ended
        // before this reads its queries.
        profile()[kernel->name] += elapsed(*commandOf(kernel->net), 2 * kernel->timestampSlot);
    }
    if (!print) return;
    std::vector<Entry> entries(profile().begin(), profile().end());
    std::sort(entries.begin(), entries.end(), CmpByValue);
    for (const Entry& e : entries) logMessage("%-32.32s: %8.2f ms\n", e.first.c_str(), e.second);
}

void shrinkWork(std::string_view name, const uint32_t (&work)[3], uint32_t (&global)[3]) {
    constexpr char kAxes[] = {'w', 'h', 'c'};
    for (int i = 0; i < 3; ++i) {
        global[i] = work[i];
        for (const uint32_t items : {2u, 4u}) {
            const char marker[] = {kAxes[i], static_cast<char>('0' + items)};
            // The marker may stand anywhere in the name. With "w2h1" a work of 7 x 5 x 3 becomes 4
            // x 5 x 3: the width is halved and rounded up so that the odd column is still covered,
            // and "h1" matches no marker and changes nothing.
            if (name.find(std::string_view(marker, 2)) != std::string_view::npos) {
                global[i] = (global[i] + items - 1) / items;
            }
        }
    }
}

double TovN_Vk_TuneKernel(const uint32_t* constants, uint32_t constantCount, VulkanObject* const* objects,
                          uint32_t objectCount, const vk_constant_type* push, uint32_t pushCount,
                          const char* const* candidates, uint32_t candidateCount, TunedKernel& best,
                          uint32_t dataType) {
    constexpr float kNever = 1e8f;
    float least = kNever;
    const TovN_Command* const commands = commandOf(kFirstNet);
    if (candidateCount == 0 || !commands) return least;
    // A copy, since best.global is overwritten with the shrunken size as soon as a variant wins,
    // and later candidates must start from the full work.
    const uint32_t work[3] = {best.global[0], best.global[1], best.global[2]};
    for (uint32_t i = 0; i < candidateCount; ++i) {
        KernelWork sizes;
        shrinkWork(candidates[i], work, sizes.global);
        forLocalSizes(sizes.global, [&](const std::array<uint32_t, 3>& local) {
            std::copy(local.begin(), local.end(), sizes.local);
            TovN_Pipeline* const kernel =
                TovN_Vk_CreateKernel(constants, constantCount, objects, objectCount, pushCount, candidates[i],
                                     sizes, dataType, kFirstNet);
            // A variant that can't be created is passed over and the search goes on.
            if (!kernel) return;
            const float time = timeOnce(*kernel, *commands, objects, objectCount, push, pushCount);
            TovN_Vk_DestroyKernel(kernel);
            // On a tie the earlier variant stays. As `least` starts at 1e8, failed runs end here
            // too, and `best` is untouched if nothing succeeds.
            if (time >= least) return;
            least = time;
            best.candidate = i;
            std::copy(local.begin(), local.end(), best.local);
            std::copy(std::begin(sizes.global), std::end(sizes.global), best.global);
        });
    }
    if (least == kNever) return least;
    tunedTime += least;
    logMessage(
        "%-32.32s: global work size : %4d, %4d, %4d; local work size : %3d, %3d, %3d, min_duration_us %8.2f, "
        "tune_total_time %8.2f\n",
        candidates[best.candidate], static_cast<int>(best.global[0]), static_cast<int>(best.global[1]),
        static_cast<int>(best.global[2]), static_cast<int>(best.local[0]), static_cast<int>(best.local[1]),
        static_cast<int>(best.local[2]), double{least}, tunedTime);
    return least;
}

namespace {

/// An image's content in a buffer, or null.
VulkanObject* copyOf(VulkanImage& image) {
    const TovN_Command* const commands = commandOf(kFirstNet);
    VulkanObject* const buffer =
        commands ? newObject(g_TovN_VulkanBuffer_VTable, 1, static_cast<uint32_t>(image.size), 1, 1, 1)
                 : nullptr;
    if (!buffer) return nullptr;
    // Constants were uploaded ready for reading, without a note of it.
    const uint32_t layout = image.layout ? image.layout : uint32_t{VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL};
    mf_TovN_TransferCommandBegin_Vulkan(kFirstNet);
    image_barrier(commands->auxiliary, image.image, layout, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL);
    mf_TovN_CopyImageToBuffer_Vulkan(buffer, &image, image.width, image.height, image.depth, kFirstNet);
    image_barrier(commands->auxiliary, image.image, VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL, layout);
    (void)mf_TovN_TransferCommandEnd_Vulkan(kFirstNet);
    return buffer;
}

/// at(c, y, x) gives the numbers.
template <class F>
void writeText(const char* name, uint32_t w, uint32_t h, uint32_t c, F at) {
    const std::string path = "./tmp/" + std::to_string(dumps) + "_" + name + ".txt";
    File file = openFile(path.c_str(), "wb");
    if (!file) {
        logMessage("open out file error\n");
        return;
    }
    for (size_t i = 0; i < c; ++i) {
        for (size_t y = 0; y < h; ++y) {
            for (size_t x = 0; x < w; ++x) std::fprintf(file.get(), "%.8f ", double{at(i, y, x)});
            std::fputc('\n', file.get());
        }
        std::fputc('\n', file.get());
    }
    finishFile(std::move(file), path.c_str());
    // Only a file that could be opened uses up a number.
    ++dumps;
}

}  // namespace

void TovN_Vk_DumpObject(VulkanObject* object, uint32_t w, uint32_t h, uint32_t c, uint32_t dataType,
                        const char* name) {
    if (!object) return;
    const bool image = isImage(object), halves = dataType == kFloat16;
    const size_t bytes = halves ? 2 : 4;
    // Counted in numbers, not bytes. Images have the driver's pitches; in a buffer, rows of
    // four-channel pixels lie without gaps.
    const size_t row = image ? TovN_Vk_GetRowPitch(object) / bytes : size_t{4} * w;
    const size_t slice = image ? TovN_Vk_GetDepthPitch(object) / bytes : row * h;
    VulkanObject* const source = image ? copyOf(*static_cast<VulkanImage*>(object)) : object;
    if (const void* const memory = source ? TovN_Vk_MapObject(source) : nullptr) {
        writeText(name, w, h, c, [&](size_t i, size_t y, size_t x) {
            // Channels are stored in groups of four, one slice for each group. In a buffer of
            // width 8 and height 4, a row is 32 and a slice 128 numbers, so channel 5 at y = 2, x
            // = 3 is number 1 + 128 + 64 + 12 = 205.
            const size_t at = i % 4 + i / 4 * slice + y * row + 4 * x;
            return halves ? Half2Float(static_cast<const uint16_t*>(memory)[at])
                          : static_cast<const float*>(memory)[at];
        });
        TovN_Vk_UnmapObject(source);
    }
    // Only the copy made for an image is freed; a buffer is the caller's own object.
    if (image) TovN_Vk_FreeObject(source);
}

}  // namespace tov::nn::vulkan
