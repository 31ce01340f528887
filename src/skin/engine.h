// What a skin engine keeps between calls.
#pragma once

#include "skin/toolkit/records.h"
#include "tovalin/skin.h"

/// A mask that the engine made for a caller.
struct KseGivenMask {
    uint8_t* pixels;
    KseGivenMask* next;
};

struct KseEngine {
    PlatMemHandle memory;
    KseGivenMask* given = nullptr;

    explicit KseEngine(PlatMemHandle m) : memory(m) {}
    ~KseEngine();
    KseEngine(const KseEngine&) = delete;
    KseEngine& operator=(const KseEngine&) = delete;

    /// A cleared mask, which the engine frees at its end.
    int32_t give(MskdMsk& mask, int64_t width, int64_t height);
};

namespace tov::skin {

bool isAccepted(const MskdImg& image);
/// Whether a caller's mask has the proportions of the image.
bool fits(const MskdMsk& mask, const MskdImg& image);

}  // namespace tov::skin
