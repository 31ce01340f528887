// Class records for operators of the processor back ends. Nobody writes to their objects, and only the
// bilinear resizes read what stored networks have behind the reference: see resize_table.h. So all classes
// differ only in id, size and the function that runs:
//
//     constinit const TovN_OpEnv_Stru_VTable g_TovN_ReLU_OpEnv_Host_Stru_VTable = openvClass<18,
//     36>(runRelu);
#pragma once

#include <cstring>

#include "nn/graph/classes.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// The destructor of objects that own nothing.
TOV_API void TovN_NoOpHook(tov::nn::TovN_Net_Stru* net, void* object);
/// Places in class records where there is nothing to do.
TOV_API tov::nn::NetStatus TovN_ReturnZero(tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op);
TOV_API tov::nn::NetStatus TovN_DefaultSlot(tov::nn::TovN_Net_Stru* net, uint32_t openv, uint32_t op,
                                            uint32_t pool);

TOV_C_END

namespace tov::nn {

template <uint32_t kId, uint32_t kSize>
void constructOpenv(TovN_Net_Stru*, void* object) {
    std::memset(object, 0, kSize);
    static_cast<TovN_OpEnv_Stru*>(object)->class_ref = kClassId | kId;
}

template <uint32_t kId, uint32_t kSize>
constexpr TovN_OpEnv_Stru_VTable openvClass(Run run) {
    return {{kSize, constructOpenv<kId, kSize>, TovN_NoOpHook},
            TovN_DefaultSlot,
            TovN_DefaultSlot,
            TovN_ReturnZero,
            run};
}

/// Of Input and Output operators.
template <uint32_t kId>
constexpr BoundaryClass boundaryClass(Run run) {
    return {openvClass<kId, 36>(run), TovN_ReturnZero};
}

}  // namespace tov::nn
