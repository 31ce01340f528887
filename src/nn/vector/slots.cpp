// What class records hold beside the function that runs. Objects keep nothing from one run to the next, and
// operators take their working memory from scratch.h, so sizes and memory need no preparation.
#include "nn/vector/slots.h"

using namespace tov::nn;

TOV_C_BEGIN

#define BIND(bind) \
    TOV_API NetStatus bind(TovN_Net_Stru*, uint32_t, uint32_t, uint32_t) { return NetStatus::ok; }
#define SLOTS(record, run, cntor, reshape)                                             \
    TOV_API void cntor(TovN_Net_Stru* net, void* object) { record.ctor(net, object); } \
    TOV_API NetStatus reshape(TovN_Net_Stru*, uint32_t, uint32_t) { return NetStatus::ok; }
#include "nn/vector/slots.def"
SLOTS(g_TovN_Input_OpEnv_Neon_Stru_VTable, mf_TovN_Input_OpEnv_Neon_run, mf_TovN_Input_OpEnv_Neon_cntor,
      mf_TovN_Input_OpEnv_Neon_reshape)
SLOTS(g_TovN_Output_OpEnv_Neon_Stru_VTable, mf_TovN_Output_OpEnv_Neon_run, mf_TovN_Output_OpEnv_Neon_cntor,
      mf_TovN_Output_OpEnv_Neon_reshape)
#undef SLOTS
#undef BIND

TOV_API NetStatus mf_TovN_Input_OpEnv_Neon_update_io(TovN_Net_Stru*, uint32_t, uint32_t) {
    return NetStatus::ok;
}
TOV_API NetStatus mf_TovN_Output_OpEnv_Neon_update_io(TovN_Net_Stru*, uint32_t, uint32_t) {
    return NetStatus::ok;
}

TOV_C_END
