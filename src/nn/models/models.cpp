/*
 * Finds an embedded portrait network by id and device and returns pointers into the embedded data,
 * with nothing copied.
 */
#include "nn/models/models.h"

#include "nn/models/embedded.h"

namespace tov::nn {

LinkedModel linkedModel(uint32_t id, uint32_t device) {
    struct Entry {
        uint32_t id, device;
        const std::span<const uint8_t>& graph;
    };
    static const Entry kModels[] = {
        {60, kNeon, embedded::portrait448_neon},     {60, kHost, embedded::portrait448_host},
        {60, kOpenCl, embedded::portrait448_opencl}, {35, kNeon, embedded::portrait320_neon},
        {35, kHost, embedded::portrait320_host},     {35, kOpenCl, embedded::portrait320_opencl}};
    // The weights don't depend on the id: both picture sizes share them, and only OpenCL has its
    // own set.
    const auto& weights = device == kOpenCl ? embedded::portrait_opencl : embedded::portrait;
    for (const Entry& e : kModels) {
        if (e.id != id || e.device != device) continue;
        return {e.graph.data(), static_cast<int64_t>(e.graph.size()), weights.data(),
                static_cast<int64_t>(weights.size())};
    }
    // All members are null or 0.
    return {};
}

}  // namespace tov::nn
