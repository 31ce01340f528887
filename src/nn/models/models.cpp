#include "nn/models/models.h"

#include "nn/models/embedded.h"

namespace tov::nn {

LinkedModel linkedModel(uint32_t id, uint32_t device) {
    struct Entry {
        uint32_t id, device;
        const std::span<const uint8_t>& graph;
    };
    static const Entry kModels[] = {{60, kNeon, embedded::portrait448_neon},
                                    {60, kHost, embedded::portrait448_host},
                                    {35, kNeon, embedded::portrait320_neon},
                                    {35, kHost, embedded::portrait320_host}};
    for (const Entry& e : kModels) {
        if (e.id != id || e.device != device) continue;
        return {e.graph.data(), static_cast<int64_t>(e.graph.size()), embedded::portrait.data(),
                static_cast<int64_t>(embedded::portrait.size())};
    }
    return {};
}

}  // namespace tov::nn
