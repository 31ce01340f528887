/*
 * Runs a graph through the class tables that its own objects name: an operator's class works out
 * sizes, and the class of its state object, `openv`, does the binding, reshaping and running.
 * States have to be generated before memory is bound or the net is run, because an operator
 * without one makes those steps fail. The flags in the net carry the rest between calls: changes
 * at the ends make the shapes stale, and kHasMemory tells whether there is something to unbind.
 */
#include "nn/runtime.h"

#include <algorithm>
#include <optional>

#include "nn/env.h"
#include "nn/graph/lists.h"
#include "nn/graph/log.h"
#include "nn/graph/op_classes.h"
#include "nn/graph/ops.h"
#include "nn/graph/scratch.h"
#include "nn/opencl/blobs.h"
#include "nn/registry.h"

using namespace tov::nn;

namespace {

constexpr uint32_t kInput = 1;

TovN_Env_Stru* envOf(const TovN_Net_Stru* net) { return reinterpret_cast<TovN_Env_Stru*>(net->env); }

// 0 stands for an operator that has no state yet. Callers that need the state turn the null into
// NetStatus::invalid.
const TovN_OpEnv_Stru_VTable* stateClass(TovN_Net_Stru* net, uint32_t openv) {
    return openv ? classOf<TovN_OpEnv_Stru_VTable>(net, openv) : nullptr;
}

/// f(class, state, op) for all operators.
template <class F>
NetStatus forStates(TovN_Net_Stru* net, F f) {
    return forOps(net, [&](uint32_t op) {
        const uint32_t openv = at<TovN_Op_Stru>(net, op)->openv;
        const TovN_OpEnv_Stru_VTable* const c = stateClass(net, openv);
        return c ? f(*c, openv, op) : NetStatus::invalid;
    });
}

// A blob that several operators list comes up once for each of them, so `f` has to bear repeated
// calls.
template <class F>
NetStatus forConstants(TovN_Net_Stru* net, F f) {
    return forOps(net, [&](uint32_t offset) {
        const TovN_List& list = at<TovN_Op_Stru>(net, offset)->consts;
        for (uint32_t i = 0; i < list.count; ++i) NN_TRY(f(listAt(net, list, i)));
        return NetStatus::ok;
    });
}

/// Tells the operators at one end that the caller's description changed.
void update(TovN_Net_Stru* net, const TovN_Vec& ends, NetFlag changed) {
    // One flag stands for the whole end, so all its operators are told, even if only one
    // description changed.
    if (!(net->flags & changed)) return;
    for (uint32_t i = 0; i < ends.count; ++i) {
        const uint32_t op = entries(net, ends)[i], openv = at<TovN_Op_Stru>(net, op)->openv;
        // The cast holds only for operators of the two ends, so `ends` must never be the layers.
        const auto* const c = static_cast<const BoundaryClass*>(stateClass(net, openv));
        if (c) (void)c->update(net, openv, op);  // nothing depends on what it says
    }
    // Marking the shapes stale here is what makes TovN_PrepareNet go on to infer them.
    net->flags = (net->flags & ~uint32_t{changed}) | kShapesStale;
}

/// Whether no operator reads elements of this tensor, or computes some: then its sizes may be anything.
bool isWindow(TovN_Net_Stru* net, uint32_t blob) {
    const bool onProcessor = net->device_type == kHost || net->device_type == kNeon;
    if (!onProcessor) return false;
    const auto has = [&](const TovN_List& list, uint32_t i) { return listAt(net, list, i) == blob; };
    // `invalid` is no error here; it only says that some operator touches the elements.
    const NetStatus onlySizes = forOps(net, [&](uint32_t offset) {
        const auto& op = *at<TovN_Op_Stru>(net, offset);
        const uint32_t type = typeOf(net, offset);
        for (uint32_t i = 0; i < op.bottoms.count; ++i)
            if (has(op.bottoms, i) && !takesSizesOnly(type, i)) return NetStatus::invalid;
        // An Input among the producers doesn't count, but any other operator that has the blob as
        // a result does.
        for (uint32_t i = 0; i < op.tops.count; ++i)
            if (has(op.tops, i) && type != kInput) return NetStatus::invalid;
        return NetStatus::ok;
    });
    return onlySizes == NetStatus::ok;
}

bool fits(TovN_Net_Stru* net, uint32_t offset) {
    const auto& blob = *at<TovN_Blob_Stru>(net, offset);
    const int64_t bytes = storedBytes(blob);
    // A blob without a location has no planned room to exceed. One planned for 4096 bytes may
    // shrink to 3072 but not grow to 5000, unless it's a window. That test comes last because it
    // walks all operators.
    return (bytes >= 0 && (blob.location == 0 || bytes <= blob.planned_size)) || isWindow(net, offset);
}

/// Whether an Input fills as many elements as the caller's buffer has: an operator that works in place gives
/// the tensor its own size.
bool readsWhatIsThere(TovN_Net_Stru* net, uint32_t offset) {
    const auto& op = *at<InputOp>(net, offset);
    const TovN_Blob_Stru* const blob = top(net, op);
    if (!blob) return true;
    // Both blobs are zero but for their sizes, so type and layout are the same and only the sizes
    // decide.
    TovN_Blob_Stru given{};
    std::copy_n(op.dims, 5, given.dims);
    TovN_Blob_Stru taken{};
    std::copy_n(blob->dims, 5, taken.dims);
    return storedBytes(given) == storedBytes(taken);
}

/// The part of a run that a cursor stands for.
class Runner {
  public:
    Runner(TovN_Net_Stru* net, RunCursor* cursor, const ProgressHook* hook)
        : net_(net), cursor_(cursor), hook_(hook) {}

    NetStatus from(uint32_t list, uint32_t index) {
        // This order is the order of a run, and a cursor's list_index counts in it: 0 inputs, 1
        // layers, 2 outputs.
        const TovN_Vec* const lists[] = {&net_->inputs, &net_->layers, &net_->outputs};
        // `index` goes back to 0 only on moving to the next list. Resumed at list 1, index 5, the
        // run starts with layer 5 and later with output 0.
        for (; list < 3; ++list, index = 0) {
            for (; index < lists[list]->count; ++index) {
                const NetStatus status = runOp(entries(net_, *lists[list])[index]);
                // The operator didn't finish, so its own index is kept and it runs again on
                // resuming.
                if (status == NetStatus::interrupted) return interrupt(list, index);
                if (status != NetStatus::ok) {
                    // With state 0 the next run with this cursor starts from the beginning.
                    if (cursor_) cursor_->op_index = cursor_->list_index = cursor_->state = 0;
                    return status;
                }
                if (!cursor_ || !hook_) continue;
                hook_->call(cursor_);
                // This operator is done, so the run resumes after it. After the last of 7 layers
                // the index is 7, which ends that list at once and leads on to the outputs.
                if (cursor_->stop) return interrupt(list, index + 1);
            }
        }
        return NetStatus::ok;
    }

  private:
    NetStatus runOp(uint32_t op) {
        const uint32_t openv = at<TovN_Op_Stru>(net_, op)->openv;
        const TovN_OpEnv_Stru_VTable* const c = stateClass(net_, openv);
        return c ? c->run(net_, openv, op) : NetStatus::invalid;
    }
    NetStatus interrupt(uint32_t list, uint32_t index) {
        // Without a cursor the caller still learns of the interruption, but the place is lost.
        if (cursor_) {
            cursor_->op_index = index;
            cursor_->list_index = list;
            cursor_->state = 1;
        }
        return NetStatus::interrupted;
    }

    TovN_Net_Stru* net_;
    RunCursor* cursor_;
    const ProgressHook* hook_;
};

}  // namespace

NetStatus TovN_InferShapes(TovN_Net_Stru* net) {
    const bool openCl = net->device_type == kOpenCl;
    const NetStatus status = forOps(net, [&](uint32_t offset) {
        NN_TRY(classOf<TovN_Op_Stru_VTable>(net, offset)->compute_dims(net, offset));
        const auto& op = *at<TovN_Op_Stru>(net, offset);
        for (uint32_t i = 0; i < op.tops.count; ++i) {
            const TovN_Blob_Stru& blob = *top(net, op, i);
            // Checked operator by operator, so a shape that doesn't fit stops the walk before
            // later sizes are built on it. For OpenCL a blob with a location must also keep within
            // the device's extents.
            if (!fits(net, listAt(net, op.tops, i)) ||
                (openCl && blob.location && !opencl::withinExtents(blob)))
                return NetStatus::badShape;
        }
        return NetStatus::ok;
    });
    if (status != NetStatus::ok) return status;
    // Only after the whole walk, since a later operator that works in place may have changed the
    // sizes of an Input's tensor.
    const uint32_t* const inputs = entries(net, net->inputs);
    const bool sound = std::all_of(inputs, inputs + net->inputs.count,
                                   [&](uint32_t op) { return readsWhatIsThere(net, op); });
    return sound ? NetStatus::ok : NetStatus::badShape;
}

NetStatus TovN_PrepareNet(TovN_Net_Stru* net) {
    // Both ends come before the test below, as either may set kShapesStale. Each clears its own
    // flag, so after a failure it's the stale flag alone that brings the next run back here.
    update(net, net->inputs, kInputsChanged);
    update(net, net->outputs, kOutputsChanged);
    if (!(net->flags & kShapesStale)) return NetStatus::ok;
    NN_TRY(TovN_InferShapes(net));
    // Has to follow the inference: states adapt to sizes that are already in the blobs.
    NN_TRY(forStates(net, [&](const TovN_OpEnv_Stru_VTable& c, uint32_t openv, uint32_t op) {
        return c.reshape(net, openv, op);
    }));
    // Only now: a run after a failure has to try again.
    net->flags &= ~uint32_t{kShapesStale};
    return NetStatus::ok;
}

NetStatus TovN_RunOps(TovN_Net_Stru* net, const TovN_Option* argument, RunCursor* cursor,
                      const ProgressHook* hook) {
    // Above 1 there is nothing to start or resume.
    if (cursor && cursor->state > 1) return NetStatus::ok;
    // Held until this function returns, for resumed runs as well. A remote back end goes without
    // it.
    std::optional<ScratchForRun> scratch;
    if (!backEndOf(net->device_type)->remote) scratch.emplace(net);
    Runner runner(net, cursor, hook);
    // A resumed run skips the preparation, so it goes on with the sizes it began with, and it
    // doesn't look at `argument`.
    if (cursor && cursor->state == 1) return runner.from(cursor->list_index, cursor->op_index);
    if (net->flags & kExtended) {
        // The extension lies right behind the net's header. A null is stored too, so that the
        // argument of an earlier run doesn't stay.
        at<TovN_NetExtension>(net, sizeof *net)->forward_arg = reinterpret_cast<uint64_t>(argument);
    } else if (argument) {
        // A net without the extension has no place to keep an argument.
        return NetStatus::unsupported;
    }
    NN_TRY(TovN_PrepareNet(net));
    return runner.from(0, 0);
}

NetStatus TovN_RunNet(TovN_Net_Stru* net, const TovN_Option* argument) {
    return TovN_RunOps(net, argument, nullptr, nullptr);
}

// Nothing is undone on failure: constants made before it stay until TovN_ReleaseConstBlobs.
NetStatus TovN_CreateConstBlobs(TovN_Net_Stru* net) {
    TovN_Env_Stru* const env = envOf(net);
    return forConstants(net, [&](uint32_t blob) { return env->methods->create_const(env, net, blob); });
}

NetStatus TovN_ReleaseConstBlobs(TovN_Net_Stru* net) {
    TovN_Env_Stru* const env = envOf(net);
    return forConstants(net, [&](uint32_t blob) {
        env->methods->release_const(env, net, blob);
        return NetStatus::ok;
    });
}

// Blobs get their addresses first, and only then do the states bind. A net without a pool has
// nothing to bind, and that counts as success.
NetStatus TovN_BindNetMemory(TovN_Net_Stru* net) {
    if (!net->pool) return NetStatus::ok;
    const auto& pool = *classOf<PoolClass>(net, net->pool);
    NN_TRY(pool.begin(net, net->pool));
    // Set as soon as the pool has begun, so that TovN_UnbindNetMemory also cleans up after a
    // failure further down.
    net->flags |= kHasMemory;
    for (uint32_t i = 0; i < net->blobs.count; ++i) {
        const uint32_t offset = entries(net, net->blobs)[i];
        pool.bind_blob(net, net->pool, offset);
        auto& blob = *at<TovN_Blob_Stru>(net, offset);
        if (isWindow(net, offset)) {
            blob.data = 0;  // what is planned there isn't for its sizes
        } else if (blob.location && !blob.data) {
            return NetStatus::invalid;
        }
    }
    // There binding records a whole run, with the sizes that it finds.
    if (net->device_type == kVulkan) NN_TRY(TovN_InferShapes(net));
    return forStates(net, [&](const TovN_OpEnv_Stru_VTable& c, uint32_t openv, uint32_t op) {
        return c.bind(net, openv, op, net->pool);
    });
}

// Without kHasMemory this does nothing, so a second call does no harm.
NetStatus TovN_UnbindNetMemory(TovN_Net_Stru* net) {
    if (!(net->flags & kHasMemory)) return NetStatus::ok;
    const auto& pool = *classOf<PoolClass>(net, net->pool);
    for (uint32_t i = 0; i < net->blobs.count; ++i) {
        pool.unbind_blob(net, net->pool, entries(net, net->blobs)[i]);
    }
    (void)forStates(net, [&](const TovN_OpEnv_Stru_VTable& c, uint32_t openv, uint32_t op) {
        (void)c.unbind(net, openv, op, net->pool);
        // One state's failure to unbind doesn't keep the next from its turn.
        return NetStatus::ok;
    });
    // Cleared before the pool ends, so even if that fails the unbinding isn't done twice.
    net->flags &= ~uint32_t{kHasMemory};
    return pool.end(net, net->pool);
}

// Only forgets the addresses; the buffers stay the caller's to free.
NetStatus TovN_ClearUserData(TovN_Net_Stru* net) {
    for (uint32_t i = 0; i < net->inputs.count; ++i) {
        at<InputOp>(net, entries(net, net->inputs)[i])->user_data = 0;
    }
    for (uint32_t i = 0; i < net->outputs.count; ++i) {
        at<OutputOp>(net, entries(net, net->outputs)[i])->user_data = 0;
    }
    return NetStatus::ok;
}

// Inserting at the count puts `op` last. Layers run in the order of this list, so whatever
// computes its inputs must have been appended before.
void TovN_AppendLayer(TovN_Net_Stru* net, uint32_t op) {
    TovN_VecInsert(net, &net->layers, net->layers.count, op);
}

// The device's environment chooses the state for each operator. A failure is logged with the
// operator's type and handed on to the caller.
NetStatus TovN_GenerateOpEnvs(TovN_Net_Stru* net) {
    TovN_Env_Stru* const env = envOf(net);
    return forOps(net, [&](uint32_t op) {
        const NetStatus status = env->methods->gen_openv(env, net, op);
        if (status != NetStatus::ok) {
            logMessage("Generate OpEnv for Op Type : %d failed!\n", static_cast<int>(typeOf(net, op)));
        }
        return status;
    });
}

NetStatus TovN_DestroyGraphObjects(TovN_Net_Stru* net) {
    (void)forOps(net, [&](uint32_t op) {
        // Operators go before the lists, because the walk finds them through those.
        TovN_DeleteObject(net, op);
        return NetStatus::ok;
    });
    for (TovN_Vec* const list : {&net->inputs, &net->layers, &net->outputs}) TovN_VecFree(net, list);
    // Here too the entries go first: the list that names the blobs is freed after them.
    for (uint32_t i = 0; i < net->blobs.count; ++i) TovN_FreeBlob(net, entries(net, net->blobs)[i]);
    TovN_VecFree(net, &net->blobs);
    return NetStatus::ok;
}
