/*
 * Takes a net from creation through its runs to release. Both ways of creating one store the
 * method table and end in setUp, which sets kReady last; the forward functions refuse a net
 * without it. tearDown goes the other way. The setters and getters by index find the operator
 * first and leave the rest to the functions that take an offset, and methods() gathers all of this
 * into the two tables at the end.
 */
#include "nn/front_end.h"

#include <cstring>

#include "nn/attributes.h"
#include "nn/graph/ops.h"
#include "nn/registry.h"
#include "nn/runtime.h"
#include "platform/log.h"
#include "tovalin/memory.h"

namespace tov::nn {
namespace {

using Net = TovN_Net_Stru;

/// How many bytes before the workspace its allocation begins: in the byte between them.
constexpr uint64_t kWorkspaceAlign = 16;

NetStatus allocateWorkspace(Net* net) {
    // Cleared first, so that neither an empty workspace nor a failed allocation leaves an old
    // address behind.
    net->workspace_base = 0;
    if (net->workspace_size == 0) return NetStatus::ok;
    auto* const block =
        static_cast<uint8_t*>(PlatMemAlloc(nullptr, int64_t{net->workspace_size} + kWorkspaceAlign));
    if (!block) return NetStatus::noMemory;
    const auto start = reinterpret_cast<uint64_t>(block);
    // Rounds up to the next multiple of 16 that is beyond start: 1000 gives 1008, and 1008 gives
    // 1024. The distance is thus 1 to 16, which leaves room for the byte in front and stays within
    // the 16 bytes added.
    const uint64_t aligned = (start + kWorkspaceAlign) / kWorkspaceAlign * kWorkspaceAlign;
    // OpenCL nets find addresses there, or zeros.
    if (net->device_type == kOpenCl) std::memset(reinterpret_cast<void*>(aligned), 0, net->workspace_size);
    block[aligned - start - 1] = static_cast<uint8_t>(aligned - start);
    // TovN_GetWorkspace and freeWorkspace add the 8 again.
    net->workspace_base = aligned - 8;
    net->flags |= kOwnsWorkspace;
    return NetStatus::ok;
}

void freeWorkspace(Net* net) {
    // The flag also vouches for the distance byte, which a caller's own workspace doesn't have in
    // front of it.
    if (!(net->flags & kOwnsWorkspace)) return;
    auto* const workspace = reinterpret_cast<uint8_t*>(net->workspace_base + 8);
    // With the workspace at 1008 and 8 in the byte before it, the block began at 1000.
    PlatMemFree(nullptr, workspace - workspace[-1]);
    net->flags &= ~uint32_t{kOwnsWorkspace};
    net->workspace_base = 0;
}

// The environment is stored before the steps that follow, so that tearDown finds it if one of them
// fails. kReady comes last and therefore means that all steps succeeded.
NetStatus setUp(Net* net) {
    TovN_Env_Stru* env = nullptr;
    NN_TRY(TovN_CreateEnv(&env, net->device_type));
    net->env = reinterpret_cast<uint64_t>(env);
    NN_TRY(TovN_CreateConstBlobs(net));
    NN_TRY(TovN_BindNetMemory(net));
    net->flags |= kReady;
    return NetStatus::ok;
}

template <const NetMethods& kMethods>
NetStatus create(Net** out, const NetBuffers& buffers) {
    // The net is the caller's graph itself, set up in place.
    Net* const net = buffers.graph;
    if (!buffers.workspace && net->workspace_size != 0) {
        *out = nullptr;
        return refuse(NetStatus::invalid, "the graph needs a workspace", "TovN_CreateNet");
    }
    net->net_methods = reinterpret_cast<uint64_t>(&kMethods);
    return setUp(net);
}

template <const NetMethods& kMethods>
NetStatus createWithWorkspace(Net**, const NetBuffers& buffers) {
    Net* const net = buffers.graph;
    net->net_methods = reinterpret_cast<uint64_t>(&kMethods);
    // If setUp fails after this, the workspace stays with the net until tearDown frees it.
    NN_TRY(allocateWorkspace(net));
    return setUp(net);
}

/// Undoes what was done, also after a creation that failed on its way.
NetStatus tearDown(Net* net) {
    net->flags &= ~uint32_t{kReady};
    // Failures are kept and reported at the end, the first one winning, so that the environment
    // and the workspace are released in any case.
    const NetStatus unbound = TovN_UnbindNetMemory(net);
    NetStatus released = NetStatus::ok;
    if (net->env) {
        // Constants go while their environment still exists. Its field is then zeroed, so a second
        // call skips this part.
        released = TovN_ReleaseConstBlobs(net);
        (void)TovN_DestroyEnv(reinterpret_cast<TovN_Env_Stru*>(net->env));
        net->env = 0;
    }
    freeWorkspace(net);
    return unbound != NetStatus::ok ? unbound : released;
}

// Also drops the user data and marks the sizes as stale, so that they are worked out anew if the
// graph is used again.
NetStatus releaseGeneric(Net* net) {
    const NetStatus status = tearDown(net);
    (void)TovN_ClearUserData(net);
    net->flags |= kShapesStale;
    return status;
}

// A net that isn't ready is invalid even if the option's flag is set; a null option is accepted.
NetStatus forwardGeneric(Net* net, const TovN_Option* argument) {
    if (!(net->flags & kReady)) return NetStatus::invalid;
    if (argument && argument->flag) return NetStatus::unsupported;
    return TovN_RunNet(net, argument);
}
NetStatus forwardVector(Net* net, const TovN_Option* argument) {
    return net->flags & kReady ? TovN_RunNet(net, argument) : NetStatus::invalid;
}

/// `kSet` for the operator at input or output i.
template <auto kFind, auto kSet, class T>
void setAt(Net* net, uint32_t i, T value) {
    // An index without an operator is passed over silently. Both functions are template arguments,
    // so that each instance is a plain function that fits a table entry.
    if (const uint32_t op = kFind(net, i)) kSet(net, op, value);
}

// Without such an input the scale is 1 and the zero point 0, which change nothing.
float inputScale(Net* net, uint32_t i) {
    const uint32_t op = TovN_GetInputOp(net, i);
    return op ? at<InputOp>(net, op)->scale : 1;
}
int32_t inputZeroPoint(Net* net, uint32_t i) {
    const uint32_t op = TovN_GetInputOp(net, i);
    return op ? at<InputOp>(net, op)->zero_point : 0;
}
// Scale and zero point of an output are those of the tensor that enters its Output operator,
// unlike an input's, which its operator holds.
const TovN_Blob_Stru* outputBlob(Net* net, uint32_t i) {
    const uint32_t op = TovN_GetOutputOp(net, i);
    return op ? bottom(net, *at<TovN_Op_Stru>(net, op)) : nullptr;
}
float outputScale(Net* net, uint32_t i) {
    const TovN_Blob_Stru* const blob = outputBlob(net, i);
    return blob ? blob->scale : 1;
}
int32_t outputZeroPoint(Net* net, uint32_t i) {
    const TovN_Blob_Stru* const blob = outputBlob(net, i);
    return blob ? blob->zero_point : 0;
}
int32_t inputShape(Net* net, uint32_t i, int32_t* out, int32_t capacity) {
    return TovN_GetInputOpShape(net, TovN_GetInputOp(net, i), out, capacity);
}
int32_t outputShape(Net* net, uint32_t i, int32_t* out, int32_t capacity) {
    return TovN_GetOutputOpShape(net, TovN_GetOutputOp(net, i), out, capacity);
}

NetStatus reserved(Net*, void*) { return NetStatus::unsupported; }

// Reads no more than the graph's header, so the workspace's size in bytes can be asked for before
// creation.
uint32_t query(const Net* graph, uint32_t kind) {
    switch (kind) {
        case 0x80000001:
        case 0x80000002:
        case 0x80000004:
            return 1;
        case 0x40000001:
            return graph->workspace_size;
        default:
            return 0;
    }
}

// kSelf is the very table being filled. That works because create takes just its address. The
// values are matched by position, so their order must follow the fields of NetMethods.
template <const NetMethods& kSelf>
constexpr NetMethods methods(decltype(NetMethods::forward) forward, decltype(NetMethods::release) release,
                             decltype(NetMethods::set_op_param) setOpParam) {
    return {
        create<kSelf>,
        forward,
        release,
        {setAt<TovN_GetInputOp, TovN_SetInputOpData>, setAt<TovN_GetInputOp, TovN_SetInputOpShape>,
         setAt<TovN_GetInputOp, TovN_SetInputOpParam4>, setAt<TovN_GetInputOp, TovN_SetInputOpDataType>,
         setAt<TovN_GetInputOp, TovN_SetInputOpLayout>, inputScale, inputZeroPoint},
        {setAt<TovN_GetOutputOp, TovN_SetOutputOpData>, setAt<TovN_GetOutputOp, TovN_SetOutputOpShape>,
         setAt<TovN_GetOutputOp, TovN_SetOutputOpParam4>, setAt<TovN_GetOutputOp, TovN_SetOutputOpDataType>,
         setAt<TovN_GetOutputOp, TovN_SetOutputOpLayout>, outputScale, outputZeroPoint},
        reserved,
        createWithWorkspace<kSelf>,
        inputShape,
        outputShape,
        query,
        setOpParam};
}

}  // namespace

constinit const NetMethods kGenericMethods =
    methods<kGenericMethods>(forwardGeneric, releaseGeneric, TovN_WriteOpParam);

}  // namespace tov::nn

using namespace tov::nn;

// Release is tearDown alone, which doesn't clear user data or mark sizes. The setter of parameters
// is null, so callers must test it.
constinit const NetMethods g_TovN_Net_Neon_Methods =
    methods<g_TovN_Net_Neon_Methods>(forwardVector, tearDown, nullptr);
