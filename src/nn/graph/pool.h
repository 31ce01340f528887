// The memory pool of both processor back ends. The converter decides which activations share memory: it takes
// and gives back ranges while it goes through the operators, and finalize() keeps the positions. At run time
// the pool is one block of the workspace, and each activation lies at its position in it.
//
// What the workspace has behind the pool's block serves operators as working memory: see scratch.h.
#pragma once

#include "nn/graph/classes.h"
#include "tovalin/export.h"

namespace tov::nn {

#pragma pack(push, 1)

struct TovN_Pool_Stru {
    uint32_t class_ref;
    uint32_t high_water;  ///< bytes of the block
    uint32_t block_base;  ///< 8 less than the block's position in the workspace, also when that is 0, none
    uint32_t plan_heap;   ///< these two only until finalize()
    uint32_t plan_slots;
    TovN_List slots;  ///< positions, in the order of TovN_Blob_Stru::location
};
static_assert(sizeof(TovN_Pool_Stru) == 28);

/// An entry of plan_slots.
struct PlannedSlot {
    uint32_t blob, position, size;
};

#pragma pack(pop)

constexpr uint32_t kHostPool = 9, kNeonPool = 106;

/// The position of an activation in the pool's block; 0 without one.
inline uint32_t slotOf(const TovN_Net_Stru* net, const TovN_Pool_Stru& pool, uint32_t location) {
    if (location == 0) return 0;
    return pool.slots.count == 1 ? pool.slots.value : listAt(net, pool.slots, location - 1);
}

/// Makes a pool of class kHostPool or kNeonPool in the object heap. 0 if that is full.
uint32_t newPool(TovN_Net_Stru* net, uint32_t id);

}  // namespace tov::nn

TOV_C_BEGIN

extern TOV_API const tov::nn::PoolClass g_TovN_Pool_Host_Stru_VTable, g_TovN_Pool_Neon_Stru_VTable;

/// For the converter: ranges of the block.
TOV_API uint32_t TovN_Pool_HostAlloc(tov::nn::TovN_Net_Stru* net, uint32_t pool, uint32_t size);
TOV_API void TovN_Pool_HostFree(tov::nn::TovN_Net_Stru* net, uint32_t pool, uint32_t position, uint32_t size);
TOV_API tov::nn::NetStatus TovN_Pool_HostRelease(tov::nn::TovN_Net_Stru* net, uint32_t pool);
TOV_API uint32_t TovN_Pool_NeonAlloc(tov::nn::TovN_Net_Stru* net, uint32_t pool, uint32_t size);
TOV_API void TovN_Pool_NeonFree(tov::nn::TovN_Net_Stru* net, uint32_t pool, uint32_t position, uint32_t size);
TOV_API tov::nn::NetStatus TovN_Pool_NeonRelease(tov::nn::TovN_Net_Stru* net, uint32_t pool);

TOV_C_END
