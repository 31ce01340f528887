#include "nn/graph/openv.h"

using namespace tov::nn;

void TovN_NoOpHook(TovN_Net_Stru*, void*) {}
NetStatus TovN_ReturnZero(TovN_Net_Stru*, uint32_t, uint32_t) { return NetStatus::ok; }
NetStatus TovN_DefaultSlot(TovN_Net_Stru*, uint32_t, uint32_t, uint32_t) { return NetStatus::ok; }
