// Lists of offsets inside a network's buffer: growing vectors, and the compact lists of operators. Where the
// object heap is full, a list stays as it was.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// An empty vector with room for n entries; with n = 0 its capacity is left as found.
TOV_API void TovN_VecInit(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* vec, uint32_t n);
TOV_API void TovN_VecFree(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* vec);
/// Offsets are never 0, so a value of 0 isn't stored, though room for it is made.
TOV_API void TovN_VecInsert(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* vec, uint32_t position,
                            uint32_t value);
TOV_API void TovN_VecRemoveAt(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* vec, uint32_t position);
/// Gives back the room behind the last entry.
TOV_API void TovN_VecShrink(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_Vec* vec);

/// A list of n entries, all 0.
TOV_API void TovN_CompactListInit(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_List* list, uint32_t n);
/// Frees the array of a list that has one; shorter lists keep their entry.
TOV_API void TovN_CompactListFree(tov::nn::TovN_Net_Stru* net, tov::nn::TovN_List* list);

TOV_C_END

namespace tov::nn {

inline uint32_t* entries(TovN_Net_Stru* net, const TovN_Vec& vec) { return at<uint32_t>(net, vec.offset); }

/// Where entry i of a list is stored.
inline uint32_t* entry(TovN_Net_Stru* net, TovN_List& list, uint32_t i) {
    return list.count == 1 ? &list.value : at<uint32_t>(net, list.value) + i;
}

}  // namespace tov::nn
