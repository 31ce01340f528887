/*
 * Keeps arrays of offsets in the object heap, in two forms: vectors with spare capacity that grow
 * on insertion, and lists of a fixed length that hold a single entry in place. The heap needs the
 * size back when an array is freed, so a vector's `capacity` and a list's `count` must match what
 * was allocated. Inserting and shrinking may move a vector's array, which ends the use of pointers
 * into it.
 */
#include "nn/graph/lists.h"

#include <algorithm>

#include "nn/graph/heap.h"

using namespace tov::nn;

namespace {

/// Moves the entries into an array of another size. False if there is no room for it.
bool reallocate(TovN_Net_Stru* net, TovN_Vec& vec, uint32_t capacity) {
    const uint32_t array = capacity ? TovN_HeapAlloc(net, capacity * 4) : 0;
    if (capacity && !array) return false;
    if (vec.count) std::copy_n(entries(net, vec), vec.count, at<uint32_t>(net, array));
    // Frees by the old capacity, so this comes before the fields change.
    TovN_HeapFree(net, vec.offset, vec.capacity * 4);
    vec.offset = array;
    vec.capacity = capacity;
    return true;
}

}  // namespace

void TovN_VecInit(TovN_Net_Stru* net, TovN_Vec* vec, uint32_t n) {
    vec->count = vec->offset = 0;
    if (n == 0) return;
    vec->offset = TovN_HeapAlloc(net, n * 4);
    vec->capacity = vec->offset ? n : 0;
}

void TovN_VecFree(TovN_Net_Stru* net, TovN_Vec* vec) {
    TovN_HeapFree(net, vec->offset, vec->capacity * 4);
    *vec = {};
}

void TovN_VecInsert(TovN_Net_Stru* net, TovN_Vec* vec, uint32_t position, uint32_t value) {
    if (position > vec->count) return;
    if (vec->count >= vec->capacity && !reallocate(net, *vec, vec->capacity + vec->capacity / 2 + 1)) return;
    // 0 means no record and isn't stored, though the array may have grown by now.
    if (value == 0) return;
    uint32_t* const e = entries(net, *vec);
    std::copy_backward(e + position, e + vec->count, e + vec->count + 1);
    e[position] = value;
    ++vec->count;
}

void TovN_VecRemoveAt(TovN_Net_Stru* net, TovN_Vec* vec, uint32_t position) {
    if (position >= vec->count) return;
    uint32_t* const e = entries(net, *vec);
    std::copy(e + position + 1, e + vec->count, e + position);
    --vec->count;
}

void TovN_VecShrink(TovN_Net_Stru* net, TovN_Vec* vec) {
    // An empty vector gives its array back entirely.
    if (vec->count < vec->capacity) (void)reallocate(net, *vec, vec->count);
}

void TovN_CompactListInit(TovN_Net_Stru* net, TovN_List* list, uint32_t n) {
    *list = {0, n};
    if (n < 2) return;
    list->value = TovN_HeapAlloc(net, n * 4);
    if (list->value) {
        // The heap doesn't clear memory, and unset entries have to read as none.
        std::fill_n(at<uint32_t>(net, list->value), n, 0u);
    } else {
        // Keeps listAt() from reading an array at offset 0.
        list->count = 0;
    }
}

void TovN_CompactListFree(TovN_Net_Stru* net, TovN_List* list) {
    // A single entry is the value itself, not an array to free.
    if (list->count < 2) return;
    TovN_HeapFree(net, list->value, list->count * 4);
    *list = {};
}
