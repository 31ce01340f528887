/*
 * Copies a constant version record to the caller; null is ignored.
 */
#include "tovalin/toolkit/engine.h"

void TOVZVK_GetVersion(TovZvkVersion* out) {
    static constexpr TovZvkVersion kVersion = {
        1, 0, 1, 0, "TOVZVK_1.0.0.0", "12/22/2026", "All rights reserved.",
    };
    if (out) *out = kVersion;
}
