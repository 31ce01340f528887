// The classes of the operators themselves, apart from the back ends that run them: how large a record is, how
// a new one starts, and which size its output has. op_classes.def lists them all.
#pragma once

#include "nn/graph/classes.h"
#include "tovalin/export.h"

namespace tov::nn {

/// All operator classes, by ascending id.
ClassList opClasses();

/// Whether an operator has as many inputs and outputs as its shape rule works on. Some rules only leave sizes
/// alone otherwise, and nobody would have looked at the record before the operator runs.
bool hasItsTensors(uint32_t type, const TovN_Op_Stru& op);

/// Whether an operator only asks for the sizes of its input `i`: the picture that boxes lie in, or a window
/// to cut out, whose first column and row, height and width come as N, C, H and W.
bool takesSizesOnly(uint32_t type, uint32_t i);

}  // namespace tov::nn

TOV_C_BEGIN

/// The name of operator types 0 to 70; "unknown" for later ones.
TOV_API const char* DQ_opType2Name(uint32_t type);

/// The constructor and the shape rule of Pooling, which back ends call by name.
TOV_API void mf_TovN_PoolingOp_cntor(tov::nn::TovN_Net_Stru* net, void* object);
TOV_API tov::nn::NetStatus mf_TovN_PoolingOp_compute_dims(tov::nn::TovN_Net_Stru* net, uint32_t op);

/// A new tensor record: one float. 0 if the object heap is full.
TOV_API uint32_t TovN_NewBlob(tov::nn::TovN_Net_Stru* net);
TOV_API void TovN_FreeBlob(tov::nn::TovN_Net_Stru* net, uint32_t blob);

TOV_C_END
