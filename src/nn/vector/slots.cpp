// What class records hold beside the function that runs. Objects keep nothing from one run to the next, and
// operators take their working memory from scratch.h, so sizes and memory need no preparation.
#include "nn/vector/slots.h"

#include "nn/graph/openv.h"

using namespace tov::nn;

TOV_C_BEGIN

#define NAMED(functions, record, Class)                                                                     \
    extern const Class g_TovN_##record##_OpEnv_Neon_Stru_VTable;                                            \
    TOV_API void mf_TovN_##functions##_OpEnv_Neon_cntor(TovN_Net_Stru* net, void* object) {                 \
        g_TovN_##record##_OpEnv_Neon_Stru_VTable.ctor(net, object);                                         \
    }                                                                                                       \
    TOV_API NetStatus mf_TovN_##functions##_OpEnv_Neon_bind(TovN_Net_Stru*, uint32_t, uint32_t, uint32_t) { \
        return NetStatus::ok;                                                                               \
    }                                                                                                       \
    TOV_API NetStatus mf_TovN_##functions##_OpEnv_Neon_reshape(TovN_Net_Stru*, uint32_t, uint32_t) {        \
        return NetStatus::ok;                                                                               \
    }
#define SLOTS(functions, record) NAMED(functions, record, TovN_OpEnv_Stru_VTable)
#include "nn/vector/slots.def"
NAMED(Input, Input, BoundaryClass)
NAMED(Output, Output, BoundaryClass)
#undef SLOTS
#undef NAMED

TOV_API NetStatus mf_TovN_Input_OpEnv_Neon_update_io(TovN_Net_Stru*, uint32_t, uint32_t) {
    return NetStatus::ok;
}
TOV_API NetStatus mf_TovN_Output_OpEnv_Neon_update_io(TovN_Net_Stru*, uint32_t, uint32_t) {
    return NetStatus::ok;
}

TOV_C_END
