// Where activations live on the device: a few objects that tensors share one after another. The converter
// plans them while it goes through the operators; a running net makes one object for each node of the plan.
#pragma once

#include "nn/graph/classes.h"
#include "nn/opencl/blobs.h"

namespace tov::nn::opencl {

constexpr uint32_t kOclPool = 130;

#pragma pack(push, 1)

struct OclPool {
    uint32_t class_ref;
    TovN_Vec references, nodes;
};
static_assert(sizeof(OclPool) == 28);

/// Tensors name theirs by TovN_Blob_Stru::location, from 1 on.
struct BlobReference {
    uint32_t node, count;
};

struct PoolNode {
    OclData* data;  ///< run time
    TovN_Blob_Stru blob;
    uint32_t busy;  ///< while planning
    uint32_t unused;
};
static_assert(sizeof(PoolNode) == 128);

#pragma pack(pop)

inline PoolNode& nodeAt(TovN_Net_Stru* net, const OclPool& pool, uint32_t i) {
    return *at<PoolNode>(net, at<uint32_t>(net, pool.nodes.offset)[i]);
}

/// Whether a tensor of numbers may use the node's object.
bool nodeHolds(const PoolNode& node, const TovN_Blob_Stru& blob);

}  // namespace tov::nn::opencl

TOV_C_BEGIN

extern TOV_API const tov::nn::PoolClass g_TovN_Pool_Ocl_Stru_VTable;

TOV_API void TovN_OclPool_Cntor(tov::nn::TovN_Net_Stru* net, void* pool);
TOV_API void TovN_OclPool_Dtor(tov::nn::TovN_Net_Stru* net, void* pool);
/// Ends a plan.
TOV_API void TovN_OclPool_Report(tov::nn::TovN_Net_Stru* net, uint32_t pool);
TOV_API tov::nn::NetStatus TovN_OclPool_Begin(tov::nn::TovN_Net_Stru* net, uint32_t pool);
TOV_API void TovN_OclPool_Place(tov::nn::TovN_Net_Stru* net, uint32_t pool, uint32_t blob);
TOV_API void TovN_OclPool_Discard(tov::nn::TovN_Net_Stru* net, uint32_t pool, uint32_t blob);
TOV_API tov::nn::NetStatus TovN_OclPool_End(tov::nn::TovN_Net_Stru* net, uint32_t pool);

/// A free node for a tensor: one that is large enough, else one that grows by less than the tensor's size,
/// else a new one. -1 and noMemory if the object heap is full.
TOV_API tov::nn::NetStatus TovN_OclPool_PickNode(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* nodes,
                                                 const tov::nn::TovN_Blob_Stru* blob, int32_t* node);
TOV_API tov::nn::NetStatus TovN_OclPool_FreeNode(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* nodes,
                                                 int32_t node);
/// The object of a node of the net's pool; null for -1.
TOV_API tov::nn::opencl::OclData* TovN_OclPool_NodeData(tov::nn::TovN_Net_Stru* net, int32_t node);

TOV_C_END
