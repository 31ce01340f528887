#include "nn/opencl/env.h"

#include "nn/graph/heap.h"
#include "nn/opencl/pool.h"

using namespace tov::nn;
using namespace tov::nn::opencl;

namespace {

/// Constants begin behind a header of 128 bytes, and count from 8 bytes before it.
constexpr uint32_t kHeader = 128, kFirstConstant = kHeader + 8;

/// Where the workspace has the address of the one buffer with all constants. Null if the net does without.
struct [[gnu::packed]] Shared {
    OclData* data;
};
Shared* sharedConstants(const TovN_Net_Stru* net) {
    constexpr uint32_t kLeastWorkspace = 16;
    if (net->workspace_size < kLeastWorkspace || !net->workspace_base || !TovN_Ocl_IsBufferMode())
        return nullptr;
    return reinterpret_cast<Shared*>(net->workspace_base + 8);
}

OclData* upload(const TovN_Net_Stru* net) {
    const uint32_t bytes = net->weight_size;
    if (bytes <= kHeader) return nullptr;
    OclData* const all = TovN_Ocl_NewBuffer(kU8, bytes, 1, 1, 1, 1, 1);
    const auto* const first = reinterpret_cast<const void*>(net->weight_base + kFirstConstant);
    if (!all || all->WriteData(first, 1, 1, 1, bytes - kHeader)) return all;
    delete all;
    return nullptr;
}

NetStatus uploadOne(const TovN_Net_Stru* net, const TovN_Blob_Stru& blob, uint32_t w, uint32_t h,
                    uint32_t n) {
    const auto up = [](uint64_t x, uint32_t unit) { return (x + unit - 1) / unit * unit; };
    const uint64_t row = up(w, blob.device_dims[0]), plane = up(row * h, blob.device_dims[1]);
    const uint64_t slice = TovN_Ocl_BlobSlicePitch(&blob);
    const HostBox box{elementBytes(blob.data_type), w, h, 1, n};
    const Pitches from{row, plane, plane}, to{TovN_Ocl_BlobRowPitch(&blob), slice, slice};
    const auto* const values = reinterpret_cast<const void*>(net->weight_base + blob.location);
    return TovN_Ocl_UploadPadded(&box, values, &from, dataOf(blob), &to) == 0 ? NetStatus::ok
                                                                              : NetStatus::noMemory;
}

}  // namespace

NetStatus TovN_Ocl_CreateConstBlob(TovN_Env_Stru*, TovN_Net_Stru* net, uint32_t offset) {
    Shared* const shared = sharedConstants(net);
    if (shared && !shared->data && !(shared->data = upload(net))) return NetStatus::noMemory;
    auto& blob = *at<TovN_Blob_Stru>(net, offset);
    // Operators may share a constant.
    if (!net->pool || blob.data) return NetStatus::ok;
    const auto size = [&](int i) { return static_cast<uint32_t>(blob.dims[i]); };
    const uint32_t w = size(2) * size(3) * size(4), h = size(1), n = size(0);
    OclData* data = nullptr;
    if (shared && blob.location >= kFirstConstant) {
        data = TovN_Ocl_NewBlobDataIn(shared->data, blob.location - kFirstConstant, blob.layout,
                                      blob.data_type, w, h, n);
    }
    const bool own = !data;
    // The device may want parts of a buffer to begin elsewhere.
    if (own) data = TovN_Ocl_NewBlobData(blob.layout, blob.data_type, w, h, n);
    if (!data) return NetStatus::noMemory;
    blob.data = reinterpret_cast<uint64_t>(data);
    return own ? uploadOne(net, blob, w, h, n) : NetStatus::ok;
}

void TovN_Ocl_ReleaseConstBlob(TovN_Env_Stru*, TovN_Net_Stru* net, uint32_t offset) {
    if (Shared* const shared = sharedConstants(net)) {
        // Its parts keep the memory.
        TovN_Ocl_DeleteData(shared->data);
        shared->data = nullptr;
    }
    auto& blob = *at<TovN_Blob_Stru>(net, offset);
    TovN_Ocl_DeleteData(dataOf(blob));
    blob.data = 0;
}

NetStatus TovN_Ocl_CreatePool(TovN_Env_Stru*, TovN_Net_Stru* net, uint32_t* pool) {
    const uint32_t offset = TovN_HeapAlloc(net, sizeof(OclPool));
    if (!offset) return NetStatus::noMemory;
    TovN_OclPool_Cntor(net, at<OclPool>(net, offset));
    *pool = offset;
    return NetStatus::ok;
}
