/*
 * Keeps copies of images in a doubly linked list, each with an optional side plane and two tags,
 * and a cursor that can walk it either way. Inserting clones the data into a node the list owns.
 * Reading hands out the node's own pointers and then moves the cursor, so those pointers last only
 * until the node is removed. Place the cursor at the first or last image before a walk in that
 * direction.
 */
#include "tovalin/toolkit/hdr_image_list.h"

#include <algorithm>

#include "base/buf.h"

using namespace tov;

namespace {

// Also used by append for a node that fillNode left half done, whose unset pointers are still null
// from the zeroed allocation. The node goes last because its members are read first.
void freeNode(KmeImageNodeAOD* node, PlatMemHandle memory) {
    PlatMemFree(memory, node->side);
    KME_FreeImage_AOD(&node->image, memory);
    PlatMemFree(memory, node);
}

int32_t fillNode(KmeImageNodeAOD& node, const __tag_PXFR_OFFSCREEN& image, const uint8_t* side,
                 const __tag_rect* rect, PlatMemHandle memory) {
    const int32_t status = KME_CloneImageROI_AOD(&node.image, &image, rect, memory);
    if (status != TOV_OK || !side) return status;
    // The side plane is read as packed bytes of the whole image, even when a rectangle is given
    // for the clone: 640 by 480 copies 307200 bytes.
    const int64_t pixels = int64_t{image.width} * image.height;
    // The node takes ownership here, so a later failure or removal frees the plane through
    // freeNode.
    node.side = Buf<uint8_t>::alloc(pixels, memory).release();
    if (!node.side) return TOV_NO_MEMORY;
    std::copy_n(side, pixels, node.side);
    return TOV_OK;
}

int32_t append(KmeImageLinkAOD& list, const __tag_PXFR_OFFSCREEN& image, const uint8_t* side,
               const __tag_rect* rect, uint32_t tag0, uint32_t tag1, PlatMemHandle memory) {
    KmeImageNodeAOD* const node = Buf<KmeImageNodeAOD>::zeroed(1, memory).release();
    if (!node) return TOV_NO_MEMORY;
    // The list is untouched until the node is complete, so a failure leaves it as it was. The test
    // relies on TOV_OK being 0.
    if (const int32_t status = fillNode(*node, image, side, rect, memory)) {
        freeNode(node, memory);
        return status;
    }
    node->tag0 = tag0;
    node->tag1 = tag1;
    // The old last node must be read for both links before list.last is replaced; in an empty list
    // the new node becomes the first as well.
    node->previous = list.last;
    (list.last ? list.last->next : list.first) = node;
    list.last = node;
    ++list.count;
    return TOV_OK;
}

// The member pointer chooses the direction, next or previous. At the end of a walk the cursor is
// null, so the call returns 0 and leaves the outputs unwritten.
int32_t takeCurrent(KmeImageLinkAOD* list, KmeImageAOD** image, uint8_t** side, uint32_t* tags,
                    KmeImageNodeAOD* KmeImageNodeAOD::*onward) {
    if (!list || !list->current) return 0;
    const KmeImageNodeAOD& node = *list->current;
    *image = node.image;
    *side = node.side;
    tags[0] = node.tag0;
    tags[1] = node.tag1;
    list->current = node.*onward;
    return 1;
}

}  // namespace

// Doesn't move the cursor, even for the first image, so set it before reading.
int32_t KME_InsertImageToLink_AOD(KmeImageLinkAOD* list, const __tag_PXFR_OFFSCREEN* image,
                                  const uint8_t* side, uint32_t tag0, uint32_t tag1, PlatMemHandle memory) {
    return list && image ? append(*list, *image, side, nullptr, tag0, tag1, memory) : TOV_INVALID;
}

int32_t KME_InsertImageToLinkROI_AOD(KmeImageLinkAOD* list, const __tag_PXFR_OFFSCREEN* image,
                                     const uint8_t* side, const __tag_rect* rect, uint32_t tag0,
                                     uint32_t tag1, PlatMemHandle memory) {
    if (!list || !image || !rect) return TOV_INVALID;
    const int32_t status = append(*list, *image, side, rect, tag0, tag1, memory);
    // Only an insertion into an empty list places the cursor; later ones leave a walk in progress
    // alone.
    if (status == TOV_OK && list->count == 1) list->current = list->first;
    return status;
}

void SetCurrentImageToFirstOne_AOD(KmeImageLinkAOD* list) {
    if (list) list->current = list->first;
}
void SetCurrentImageToLastOne_AOD(KmeImageLinkAOD* list) {
    if (list) list->current = list->last;
}

int32_t GetCurrentImage_AOD(KmeImageLinkAOD* list, KmeImageAOD** image, uint8_t** side, uint32_t tags[2]) {
    return takeCurrent(list, image, side, tags, &KmeImageNodeAOD::next);
}
int32_t GetCurrentImageINV_AOD(KmeImageLinkAOD* list, KmeImageAOD** image, uint8_t** side, uint32_t tags[2]) {
    return takeCurrent(list, image, side, tags, &KmeImageNodeAOD::previous);
}

int32_t RemoveFirstImage_AOD(KmeImageLinkAOD* list, PlatMemHandle memory) {
    if (!list || !list->first) return TOV_OK;
    KmeImageNodeAOD* const old = list->first;
    // The cursor goes to the new first node wherever it stood, or to null when the list becomes
    // empty.
    list->first = list->current = old->next;
    (old->next ? old->next->previous : list->last) = nullptr;
    --list->count;
    freeNode(old, memory);
    return TOV_OK;
}

int32_t RemoveLastImage_AOD(KmeImageLinkAOD* list, PlatMemHandle memory) {
    if (!list || !list->last) return TOV_OK;
    KmeImageNodeAOD* const old = list->last;
    list->last = old->previous;
    (old->previous ? old->previous->next : list->first) = nullptr;
    // Unlike removal at the front, the cursor moves only if it stood on the node about to be
    // freed.
    if (list->current == old) list->current = nullptr;
    --list->count;
    freeNode(old, memory);
    return TOV_OK;
}

// Frees the nodes but not the list structure, which ends up empty with its pointers null.
void KME_FreeImageLink_AOD(KmeImageLinkAOD* list, PlatMemHandle memory) {
    while (list && list->first) RemoveFirstImage_AOD(list, memory);
}
