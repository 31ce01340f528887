#include "nn/graph/scratch.h"

namespace tov::nn {
namespace {

/// Behind the pool's block lies the handle, and behind that what it manages.
PlatMemHandle* handlePlace(const TovN_Net_Stru* net, uint64_t* left) {
    const auto& pool = *at<TovN_Pool_Stru>(net, net->pool);
    // Positions count from 8.
    uint64_t used = uint64_t{pool.block_base} + pool.high_water;
    used = (used + sizeof(PlatMemHandle) - 1) / sizeof(PlatMemHandle) * sizeof(PlatMemHandle);
    *left = used + sizeof(PlatMemHandle) < net->workspace_size
                ? net->workspace_size - used - sizeof(PlatMemHandle)
                : 0;
    return reinterpret_cast<PlatMemHandle*>(net->workspace_base + 8 + used);
}

}  // namespace

MemorySource scratch(const TovN_Net_Stru* net) {
    uint64_t left;
    return {net->flags & kHasScratch ? *handlePlace(net, &left) : nullptr, true};
}

ScratchForRun::ScratchForRun(TovN_Net_Stru* net) : net_(net) {
    if (!net->pool || !net->workspace_base) return;
    uint64_t left;
    PlatMemHandle* const place = handlePlace(net, &left);
    const PlatMemHandle handle = left ? PlatMemMgrCreate(place + 1, static_cast<int64_t>(left)) : nullptr;
    if (!handle) return;
    *place = handle;
    net->flags |= kHasScratch;
}

ScratchForRun::~ScratchForRun() {
    PlatMemMgrDestroy(scratch(net_).handle);
    net_->flags &= ~uint32_t{kHasScratch};
}

}  // namespace tov::nn
