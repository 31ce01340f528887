// Entries that hosts link against, without a clock or a log behind them.
#include "tovalin/toolkit/bitmap.h"

int32_t getPerformanceCounter(uint64_t*) { return 0; }
int32_t getPerformanceFrequency(uint64_t*) { return 0; }
int32_t getTickCount() { return 0; }
int32_t logger(const char*) { return 0; }
