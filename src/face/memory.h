// What the detector's sources need besides tovalin/faces.h to get along with its C records.
#pragma once

#include <new>

#include "base/plane.h"
#include "tovalin/faces.h"

namespace tov {

/// Enough room in a KfdMemManager for one image of a single channel.
int64_t managedImageBytes(KfdSize size, uint32_t depth);

template <class T = uint8_t>
Plane<T> planeOf(const KfdImage& image) {
    return {reinterpret_cast<T*>(image.pixels), image.width, image.height, image.rowBytes};
}

/// An object in the caller's memory; null without any.
template <class T>
T* createIn(PlatMemHandle memory) {
    void* const block = PlatMemAlloc(memory, sizeof(T));
    return block ? new (block) T() : nullptr;
}
template <class T>
void destroyIn(PlatMemHandle memory, T* object) {
    if (!object) return;
    object->~T();
    PlatMemFree(memory, object);
}

}  // namespace tov
