/*
 * Lets tensors that aren't needed at the same time share device objects. During planning, PickNode
 * and FreeNode mark nodes busy and free, and nodes grow to the extents asked of them without any
 * device memory. Begin then creates an object for each node, Place hands it to a tensor through
 * the tensor's reference, Discard takes the address away and End deletes the objects. Nodes are
 * known by their index, so new ones are added at the end of the list.
 */
#include "nn/opencl/pool.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <limits>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/graph/log.h"
#include "nn/graph/openv.h"

// Each extent has to fit by itself: {8, 2, 2} doesn't go into {4, 4, 2}, though both have 32
// elements. Types other than the two floats are refused.
bool tov::nn::opencl::nodeHolds(const PoolNode& node, const TovN_Blob_Stru& blob) {
    const bool number = blob.data_type == kFloat32 || blob.data_type == kFloat16;
    return number && blob.data_type == node.blob.data_type && blob.layout == node.blob.layout &&
           std::equal(blob.device_dims, blob.device_dims + 3, node.blob.device_dims,
                      [](uint32_t needed, uint32_t there) { return needed <= there; });
}

using namespace tov::nn;
using namespace tov::nn::opencl;

namespace {

constexpr uint32_t kNodeRoom = 2;

// Those who read plans know where lines come from.
#define INFO(format, ...) logMessage("%s@%d: INFO " format, __func__, __LINE__, __VA_ARGS__)
#define ERR(format, ...) logMessage("%s@%d: ERR " format, __func__, __LINE__, __VA_ARGS__)

// Widened before the first product, so that it isn't computed in 32 bits.
long long elements(const uint32_t (&extent)[3]) { return int64_t{extent[0]} * extent[1] * extent[2]; }

void extentOf(const TovN_Blob_Stru& blob, uint32_t (&extent)[3]) { std::copy_n(blob.device_dims, 3, extent); }

/// Elements that a node would gain, counted generously.
int64_t growth(const TovN_Blob_Stru& node, const uint32_t (&need)[3]) {
    // Starts from the larger extent in each direction. If {64, 64, 8} is needed, a node of {64,
    // 32, 8} gains 32768 - 16384 = 16384 elements.
    int64_t grown = 1;
    uint32_t has[3];
    extentOf(node, has);
    for (int i = 0; i < 3; ++i) grown *= up4(std::max(need[i], has[i]));
    return grown - elements(has);
}

void freeRecords(TovN_Net_Stru* net, TovN_Vec& list, uint32_t size) {
    // The list holds the offsets of the records, so it has to be freed after them.
    for (uint32_t i = 0; i < list.count; ++i) TovN_HeapFree(net, entries(net, list)[i], size);
    TovN_VecFree(net, &list);
}

/// The shared buffer of constants has its address in the workspace's first bytes.
constexpr uint32_t kReserved = 8, kLeastWorkspace = 16;
constexpr uint32_t kWorkspaceHeap = offsetof(TovN_Net_Stru, workspace_heap);

}  // namespace

constinit const PoolClass g_TovN_Pool_Ocl_Stru_VTable{
    {sizeof(OclPool), TovN_OclPool_Cntor, TovN_OclPool_Dtor},
    TovN_OclPool_Report,
    TovN_OclPool_Begin,
    TovN_OclPool_Place,
    TovN_OclPool_Discard,
    TovN_OclPool_End};

void TovN_OclPool_Cntor(TovN_Net_Stru* net, void* object) {
    auto& pool = *static_cast<OclPool*>(object);
    pool.class_ref = kClassId | kOclPool;
    TovN_VecInit(net, &pool.references, kNodeRoom);
    TovN_VecInit(net, &pool.nodes, kNodeRoom);
}

// Frees the records but not the device objects, which End has to delete first.
void TovN_OclPool_Dtor(TovN_Net_Stru* net, void* object) {
    auto& pool = *static_cast<OclPool*>(object);
    freeRecords(net, pool.nodes, sizeof(PoolNode));
    freeRecords(net, pool.references, sizeof(BlobReference));
    TovN_NoOpHook(net, object);
}

// Takes the first free node that fits, else enlarges the one that grows least, else adds one. The
// node is then busy until FreeNode; on failure the index is -1.
NetStatus TovN_OclPool_PickNode(TovN_Net_Stru* net, TovN_Vec* nodes, const TovN_Blob_Stru* blob,
                                int32_t* index) {
    uint32_t need[3];
    extentOf(*blob, need);
    const long long bytes = elements(need) * elementBytes(blob->data_type);
    PoolNode* best = nullptr;
    int64_t least = std::numeric_limits<int64_t>::max();
    for (uint32_t i = 0; i < nodes->count; ++i) {
        PoolNode& node = *at<PoolNode>(net, entries(net, *nodes)[i]);
        // The object's size depends on the type, and its form on the kind.
        if (node.busy || node.blob.data_type != blob->data_type || node.blob.layout != blob->layout) continue;
        const auto* const has = node.blob.device_dims;
        if (need[0] <= has[0] && need[1] <= has[1] && need[2] <= has[2]) {
            uint32_t extent[3];
            extentOf(node.blob, extent);
            INFO("Pool Pick Node [%d] %lld/%lld byte\n", static_cast<int>(i), bytes,
                 elements(extent) * elementBytes(blob->data_type));
            node.busy = 1;
            *index = static_cast<int32_t>(i);
            return NetStatus::ok;
        }
        const int64_t more = growth(node.blob, need);
        // A node that would grow by more elements than the tensor has is passed over in favour of
        // a new one. Growing by 16384 for a tensor of 32768 is accepted. On a tie the later node
        // wins.
        if (more > least || more > elements(need)) continue;
        least = more;
        best = &node;
        *index = static_cast<int32_t>(i);
    }
    if (best) {
        uint32_t extent[3];
        // The larger extent in each direction, so tensors that were given this node earlier still
        // fit. Growing is possible because Begin creates the objects later, from the final
        // extents.
        for (int i = 0; i < 3; ++i) extent[i] = std::max(need[i], uint32_t{best->blob.device_dims[i]});
        std::copy_n(extent, 3, best->blob.device_dims);
        best->busy = 1;
        INFO("POOL Expand Node [%d] up to %lld byte\n", *index,
             elements(extent) * elementBytes(blob->data_type));
        return NetStatus::ok;
    }
    // Copied before anything is allocated; the tensor isn't read after this.
    const TovN_Blob_Stru copy = *blob;
    const uint32_t offset = TovN_HeapAlloc(net, sizeof(PoolNode)), before = nodes->count;
    if (offset) TovN_VecInsert(net, nodes, before, offset);
    // An unchanged count means that either allocation failed. The record, if there is one, goes
    // back to the heap.
    if (nodes->count == before) {
        if (offset) TovN_HeapFree(net, offset, sizeof(PoolNode));
        ERR("%s", "Get Node From PoolList FAIL");
        *index = -1;
        return NetStatus::noMemory;
    }
    *at<PoolNode>(net, offset) = {nullptr, copy, 1, 0};
    *index = static_cast<int32_t>(before);
    INFO("POOL Add Node [%d] %lld byte\n", *index, bytes);
    return NetStatus::ok;
}

// Clears just the mark; the extents stay for the next tensor. An index out of range, such as the
// -1 of a failed pick, is refused.
NetStatus TovN_OclPool_FreeNode(TovN_Net_Stru* net, TovN_Vec* nodes, int32_t node) {
    if (node < 0 || static_cast<uint32_t>(node) >= nodes->count) {
        ERR("Throw Node To PoolList FAIL, %d %d \n", node, static_cast<int>(nodes->count));
        return NetStatus::noMemory;
    }
    at<PoolNode>(net, entries(net, *nodes)[node])->busy = 0;
    INFO("POOL Free Node [%d]\n", node);
    return NetStatus::ok;
}

void TovN_OclPool_Report(TovN_Net_Stru* net, uint32_t offset) {
    auto& pool = *at<OclPool>(net, offset);
    for (uint32_t i = 0; i < pool.references.count; ++i) {
        const uint32_t count = at<BlobReference>(net, entries(net, pool.references)[i])->count;
        if (count) INFO("Blob List %dth nRefCount = %d \n", static_cast<int>(i), static_cast<int>(count));
    }
    TovN_VecShrink(net, &pool.references);
    long long total = 0;
    for (uint32_t i = 0; i < pool.nodes.count; ++i) {
        const PoolNode& node = nodeAt(net, pool, i);
        uint32_t extent[3];
        extentOf(node.blob, extent);
        total += elements(extent) * elementBytes(node.blob.data_type);
        if (node.busy) {
            INFO("Pool List  %dth/%d is not Free  \n", static_cast<int>(i),
                 static_cast<int>(pool.nodes.count));
        }
    }
    TovN_VecShrink(net, &pool.nodes);
    // One total in three units, each rounded down: 1572864 bytes are 0 GB, 1 MB and 1536 KB.
    INFO("Pool Use Memory %lld GB = %lld MB = %lld KB  \n", total >> 30, total >> 20, total >> 10);
}

NetStatus TovN_OclPool_Begin(TovN_Net_Stru* net, uint32_t offset) {
    const auto& pool = *at<OclPool>(net, offset);
    for (uint32_t i = 0; i < pool.nodes.count; ++i) {
        PoolNode& node = nodeAt(net, pool, i);
        const auto* const extent = node.blob.device_dims;
        node.data =
            TovN_Ocl_NewBlobData(node.blob.layout, node.blob.data_type, extent[0], extent[1], extent[2]);
        if (node.data) continue;
        // Nobody ends a pool that didn't begin.
        for (; i > 0; --i) {
            // If node 2 fails, nodes 1 and 0 lose their objects again, so a failed Begin leaves
            // none behind.
            TovN_Ocl_DeleteData(nodeAt(net, pool, i - 1).data);
            nodeAt(net, pool, i - 1).data = nullptr;
        }
        return NetStatus::noMemory;
    }
    // End frees these bytes under the same condition, so the two have to change together.
    if (net->workspace_size >= kLeastWorkspace) (void)TovN_ParamHeapAlloc(net, kWorkspaceHeap, kReserved);
    return NetStatus::ok;
}

void TovN_OclPool_Place(TovN_Net_Stru* net, uint32_t offset, uint32_t blobOffset) {
    const auto& pool = *at<OclPool>(net, offset);
    auto& blob = *at<TovN_Blob_Stru>(net, blobOffset);
    // Locations count from 1, and 0 means no reference: location 3 is references[2].
    if (!blob.location) return;
    const auto& reference = *at<BlobReference>(net, entries(net, pool.references)[blob.location - 1]);
    const PoolNode& node = nodeAt(net, pool, reference.node);
    // A tensor that doesn't fit stays without memory, and the engine refuses the net.
    if (nodeHolds(node, blob)) blob.data = reinterpret_cast<uint64_t>(node.data);
}

// Only the tensor loses the address; the object stays with its node, which other tensors may
// share.
void TovN_OclPool_Discard(TovN_Net_Stru* net, uint32_t, uint32_t blob) {
    at<TovN_Blob_Stru>(net, blob)->data = 0;
}

NetStatus TovN_OclPool_End(TovN_Net_Stru* net, uint32_t offset) {
    const auto& pool = *at<OclPool>(net, offset);
    for (uint32_t i = 0; i < pool.nodes.count; ++i) {
        PoolNode& node = nodeAt(net, pool, i);
        TovN_Ocl_DeleteData(node.data);
        // From here NodeData() returns null for this node until the next Begin.
        node.data = nullptr;
    }
    if (net->workspace_size >= kLeastWorkspace) TovN_ParamHeapFree(net, kWorkspaceHeap, 8, kReserved);
    return NetStatus::ok;
}

// Null for a negative index such as the initial -1, for one past the end, without a pool, and for
// a node that has no object yet.
OclData* TovN_OclPool_NodeData(TovN_Net_Stru* net, int32_t node) {
    if (node < 0 || !net->pool) return nullptr;
    const auto& pool = *at<OclPool>(net, net->pool);
    return static_cast<uint32_t>(node) < pool.nodes.count
               ? nodeAt(net, pool, static_cast<uint32_t>(node)).data
               : nullptr;
}
