// How lists take memory from a storage.
#pragma once

#include "tovalin/faces.h"

namespace tov {

/// The largest piece that a storage can give.
int32_t usableBytes(const KfdMemStorage& storage);
/// Where the next piece would begin; only with a current block.
uint8_t* freeStart(const KfdMemStorage& storage);
/// A piece aligned to 8 bytes, or null.
uint8_t* takeFrom(KfdMemStorage& storage, int32_t size, PlatMemHandle memory);

}  // namespace tov
