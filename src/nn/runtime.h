// What happens to a graph between its creation and its release: constants and memory are prepared, sizes
// worked out when something changed, operators run in order. All functions stop at the first failure and
// return it.
#pragma once

#include <initializer_list>

#include "nn/graph/net_methods.h"
#include "tovalin/export.h"

namespace tov::nn {

/// Where a run was interrupted. Start with zeros.
struct RunCursor {
    uint32_t op_index, list_index;  ///< list 0 inputs, 1 layers, 2 outputs
    uint32_t state;                 ///< 0 not started, 1 in progress
    uint32_t stop;  ///< a hook sets it to interrupt the run, and clears it before the next call
};

/// Called after every operator.
struct ProgressHook {
    void (*call)(RunCursor*);
};

/// f(offset) for all operators in the order of a run, until one fails.
template <class F>
NetStatus forOps(TovN_Net_Stru* net, F f) {
    for (const TovN_Vec* const list : {&net->inputs, &net->layers, &net->outputs}) {
        for (uint32_t i = 0; i < list->count; ++i) NN_TRY(f(at<uint32_t>(net, list->offset)[i]));
    }
    return NetStatus::ok;
}

}  // namespace tov::nn

TOV_C_BEGIN

/// Sets the sizes of all tensors. One that outgrows the memory planned for it is badShape.
TOV_API tov::nn::NetStatus TovN_InferShapes(tov::nn::TovN_Net_Stru* net);
/// Does what the caller's changes since the last run ask for.
TOV_API tov::nn::NetStatus TovN_PrepareNet(tov::nn::TovN_Net_Stru* net);
/// Runs everything. `cursor` and `hook` may be null; with a cursor, `interrupted` means: call again to go on.
TOV_API tov::nn::NetStatus TovN_RunOps(tov::nn::TovN_Net_Stru* net, const TovN_Option* argument,
                                       tov::nn::RunCursor* cursor, const tov::nn::ProgressHook* hook);
TOV_API tov::nn::NetStatus TovN_RunNet(tov::nn::TovN_Net_Stru* net, const TovN_Option* argument);

TOV_API tov::nn::NetStatus TovN_CreateConstBlobs(tov::nn::TovN_Net_Stru* net);
TOV_API tov::nn::NetStatus TovN_ReleaseConstBlobs(tov::nn::TovN_Net_Stru* net);
/// Gives all tensors their place in the workspace.
TOV_API tov::nn::NetStatus TovN_BindNetMemory(tov::nn::TovN_Net_Stru* net);
TOV_API tov::nn::NetStatus TovN_UnbindNetMemory(tov::nn::TovN_Net_Stru* net);
TOV_API tov::nn::NetStatus TovN_ClearUserData(tov::nn::TovN_Net_Stru* net);

/// For the converter.
TOV_API void TovN_AppendLayer(tov::nn::TovN_Net_Stru* net, uint32_t op);
TOV_API tov::nn::NetStatus TovN_GenerateOpEnvs(tov::nn::TovN_Net_Stru* net);
TOV_API tov::nn::NetStatus TovN_DestroyGraphObjects(tov::nn::TovN_Net_Stru* net);

TOV_C_END
