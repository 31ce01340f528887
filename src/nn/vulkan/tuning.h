// For developers of kernels; no network calls these functions. They keep totals for the whole process, and
// want one thread at a time.
#pragma once

#include "nn/vulkan/recording.h"

namespace tov::nn::vulkan {

/// Adds the time between the kernel's two timestamps to the profile, under the kernel's name. With `print`
/// the profile so far goes to the log, the slowest first. The kernel may be null.
void TovN_Vk_ProfileKernel(const TovN_Pipeline* kernel, bool print);

struct TunedKernel {
    uint32_t local[3], global[3];
    uint32_t candidate;
};

/// Times each candidate with all sizes of work groups that are powers of two, and returns the least time in
/// microseconds; `best.global` is the size of the work before, and afterwards what the best candidate needs
/// of it: names such as "w2h1" say how many items one invocation makes. Runs in the commands of the first
/// network. 1e8 if nothing could be timed.
double TovN_Vk_TuneKernel(const uint32_t* constants, uint32_t constantCount, VulkanObject* const* objects,
                          uint32_t objectCount, const vk_constant_type* push, uint32_t pushCount,
                          const char* const* candidates, uint32_t candidateCount, TunedKernel& best,
                          uint32_t dataType);

/// What invocations of a shader of that name leave of a size.
void shrinkWork(std::string_view name, const uint32_t (&work)[3], uint32_t (&global)[3]);

/// Writes a tensor as text to ./tmp/NUMBER_NAME.txt, rows on lines and a blank line behind each channel.
void TovN_Vk_DumpObject(VulkanObject* object, uint32_t w, uint32_t h, uint32_t c, uint32_t dataType,
                        const char* name);

}  // namespace tov::nn::vulkan
