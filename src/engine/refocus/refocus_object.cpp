/*
 * Frees the first plane of both converted images on destruction.
 */
#include "engine/refocus/refocus_object.h"

namespace tov {

RefocusObject::~RefocusObject() {
    PlatMemFree(nullptr, ownedSrc.planes[0]);
    PlatMemFree(nullptr, ownedDst.planes[0]);
}

}  // namespace tov
