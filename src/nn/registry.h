// All classes by their number, and what is made from them.
#pragma once

#include "nn/graph/classes.h"
#include "nn/graph/net_methods.h"
#include "tovalin/export.h"

namespace tov::nn {

inline constexpr uint32_t kClassCount = 316;

/// What an object of a class is.
enum class Kind : uint8_t { unknown, op, state, pool };

/// By a reference as objects have it.
Kind kindOf(uint32_t reference);
/// The id behind a reference; 0 if there is no such class.
uint32_t idOf(uint32_t reference);

struct EnvClass;

/// A device, as nets see it. It has no state for each net.
struct TovN_Env_Stru {
    const EnvClass* methods;
    uint32_t device_type;
};

struct EnvClass {
    TovN_Env_Stru* (*create)();
    void (*release)(TovN_Env_Stru*);
    NetStatus (*create_const)(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t blob);
    void (*release_const)(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t blob);
    NetStatus (*create_pool)(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t* pool);
    NetStatus (*gen_openv)(TovN_Env_Stru*, TovN_Net_Stru*, uint32_t op);
};

}  // namespace tov::nn

TOV_C_BEGIN

/// Records by index, filled when the library loads. Those of devices that it doesn't serve are null, so that
/// indices stay the same.
extern TOV_API const tov::nn::ClassRecord* g_v_table_array[tov::nn::kClassCount];

/// The place of `value` in an ascending array, or 0xffffffff.
TOV_API uint32_t TovN_BinarySearchU32(const uint32_t* array, int32_t count, uint32_t value);

/// The class that a reference names, or null. A class id is replaced by its index.
TOV_API const tov::nn::ClassRecord* TovN_ResolveClass(tov::nn::TovN_Net_Stru* net, uint32_t* reference);
/// A new object in the object heap, 0 for an unknown class or a full heap.
TOV_API uint32_t TovN_NewObject(tov::nn::TovN_Net_Stru* net, uint32_t reference);
TOV_API void TovN_DeleteObject(tov::nn::TovN_Net_Stru* net, uint32_t object);

/// Null for a device that nothing here serves.
TOV_API const tov::nn::EnvClass* TovN_FindEnvClass(uint32_t device);
TOV_API const tov::nn::NetMethods* TovN_FindNetClass(uint32_t device);
TOV_API tov::nn::NetStatus TovN_CreateEnv(tov::nn::TovN_Env_Stru** env, uint32_t device);
TOV_API tov::nn::NetStatus TovN_DestroyEnv(tov::nn::TovN_Env_Stru* env);

TOV_C_END

namespace tov::nn {

/// The class of the object at `offset`, whose kind must be known to be that of T.
template <class T>
const T* classOf(TovN_Net_Stru* net, uint32_t offset) {
    return static_cast<const T*>(TovN_ResolveClass(net, at<uint32_t>(net, offset)));
}

}  // namespace tov::nn
