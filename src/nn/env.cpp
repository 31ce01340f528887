/*
 * Ties each device number to the code that serves it. kBackEnds names the pool class and the
 * function that picks an operator's class; the EnvClass tables hold the calls a net makes on its
 * environment. All four devices end in genOpenv, which asks the back end for a class and creates
 * the operator's state in the net.
 */
#include "nn/env.h"

#include <algorithm>
#include <iterator>

#include "nn/graph/pool.h"
#include "nn/opencl/classes.h"
#include "nn/opencl/env.h"
#include "nn/opencl/pool.h"
#include "nn/portable/classes.h"
#include "nn/vector/classes.h"
#include "nn/vulkan/classes.h"
#include "nn/vulkan/env.h"
#include "nn/vulkan/pool.h"

namespace tov::nn {
namespace {

NetStatus portableClass(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t type, uint32_t* id) {
    return portable::classFor(type, bottom(net, op), top(net, op), id);
}

// Looked up by device, so the order is free. createPool and genOpenv use the result without a null
// test, so a device whose environment calls them needs a row here.
constexpr BackEnd kBackEnds[] = {{kHost, kHostPool, portableClass, false},
                                 {kNeon, kNeonPool, vector::classFor, false},
                                 {kOpenCl, opencl::kOclPool, opencl::classFor, true},
                                 {kVulkan, vulkan::kVulkanPool, vulkan::classFor, true}};

// One static object per table and device: every call returns the same address, and nets on one
// device share it.
template <const EnvClass& kClass, uint32_t kDevice>
TovN_Env_Stru* create() {
    static TovN_Env_Stru env{&kClass, kDevice};
    return &env;
}

// The environment is static and constants are read in place, so these three have nothing to free
// or copy.
void release(TovN_Env_Stru*) {}
NetStatus createConst(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t) { return NetStatus::ok; }
void releaseConst(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t) {}

NetStatus createPool(TovN_Env_Stru* env, TovN_Net_Stru* net, uint32_t* pool) {
    if (const uint32_t made = newPool(net, backEndOf(env->device_type)->pool)) *pool = made;
    return NetStatus::ok;
}

NetStatus genOpenv(TovN_Env_Stru* env, TovN_Net_Stru* net, uint32_t offset) {
    if (!offset) return NetStatus::invalid;
    auto& op = *at<TovN_Op_Stru>(net, offset);
    // State is made once. A second call is refused, as it would lose the first object's offset.
    if (op.openv) return NetStatus::invalid;
    uint32_t id = 0;
    NN_TRY(backEndOf(env->device_type)->classFor(net, op, typeOf(net, offset), &id));
    // On failure openv stays 0, so the call may be repeated.
    op.openv = TovN_NewObject(net, kClassId | id);
    return op.openv ? NetStatus::ok : NetStatus::noMemory;
}

}  // namespace

const BackEnd* backEndOf(uint32_t device) {
    const auto* const b = std::find_if(std::begin(kBackEnds), std::end(kBackEnds),
                                       [&](const BackEnd& e) { return e.device == device; });
    return b == std::end(kBackEnds) ? nullptr : b;
}

// The type is kept in the operator's class, not in the operator itself.
uint32_t typeOf(TovN_Net_Stru* net, uint32_t offset) {
    return classOf<TovN_Op_Stru_VTable>(net, offset)->op_type;
}

}  // namespace tov::nn

using namespace tov::nn;

// Each table is the template argument of its own create, whose static environment points back to
// it. constinit has the tables filled before any dynamic initialisation can use them.
constinit const EnvClass g_TovN_Env_Host_Stru_VTable{
    create<g_TovN_Env_Host_Stru_VTable, kHost>, release, createConst, releaseConst, createPool, genOpenv};
constinit const EnvClass g_TovN_Env_Neon_Stru_VTable{
    create<g_TovN_Env_Neon_Stru_VTable, kNeon>, release, createConst, releaseConst, createPool, genOpenv};
constinit const EnvClass g_TovN_Env_Ocl_Stru_VTable{TovN_Ocl_CreateEnv,       TovN_Ocl_DestroyEnv,
                                                    TovN_Ocl_CreateConstBlob, TovN_Ocl_ReleaseConstBlob,
                                                    TovN_Ocl_CreatePool,      TovN_Ocl_GenOpEnv};

// The address returned is the same each time, yet every call also initialises the context, so each
// needs its own TovN_Ocl_DestroyEnv.
TovN_Env_Stru* TovN_Ocl_CreateEnv(void) {
    // Without a driver, what the net does next fails.
    (void)TovN_Ocl_InitContext();
    return create<g_TovN_Env_Ocl_Stru_VTable, kOpenCl>();
}
void TovN_Ocl_DestroyEnv(TovN_Env_Stru*) { (void)TovN_Ocl_UninitContext(); }
NetStatus TovN_Ocl_GenOpEnv(TovN_Env_Stru* env, TovN_Net_Stru* net, uint32_t op) {
    return genOpenv(env, net, op);
}

// Unlike its OpenCL counterpart this touches no context; it just returns the shared object.
TovN_Env_Stru* TovN_Vulkan_GetEnv() { return create<g_TovN_Env_Vulkan_Stru_VTable, kVulkan>(); }
NetStatus TovN_Vulkan_GenOpEnv(TovN_Env_Stru* env, TovN_Net_Stru* net, uint32_t op) {
    return genOpenv(env, net, op);
}
constinit const EnvClass g_TovN_Env_Vulkan_Stru_VTable{
    TovN_Vulkan_GetEnv,           TovN_Vulkan_ReleaseEnv, TovN_Vulkan_CreateConstBlob,
    TovN_Vulkan_ReleaseConstBlob, TovN_Vulkan_CreatePool, TovN_Vulkan_GenOpEnv};
