// Class records: the engine's objects lie in a buffer that comes from a file, so they name their class by
// number, and a table of functions stands in for virtual ones. Records are packed like everything in the
// format.
//
// A back end lists its classes once, in classes.def of its folder, one line each; nn/registry.cpp joins the
// lists. Operators of a back end are functions of type Run.
#pragma once

#include "nn/graph/graph.h"

namespace tov::nn {

/// Objects of a class begin with a reference: this bit and the class's id. The first use replaces it by the
/// index in the registry.
inline constexpr uint32_t kClassId = 0x80000000u;

using Construct = void (*)(TovN_Net_Stru*, void* object);
using Run = NetStatus (*)(TovN_Net_Stru*, uint32_t openv, uint32_t op);
using Bind = NetStatus (*)(TovN_Net_Stru*, uint32_t openv, uint32_t op, uint32_t pool);
using PoolStep = NetStatus (*)(TovN_Net_Stru*, uint32_t pool);
using PoolBlob = void (*)(TovN_Net_Stru*, uint32_t pool, uint32_t blob);

#pragma pack(push, 1)

struct ClassRecord {
    uint32_t object_size;
    Construct ctor, dtor;
};

struct TovN_Op_Stru_VTable : ClassRecord {
    uint32_t op_type;
    uint32_t (*can_inplace)();
    NetStatus (*compute_dims)(TovN_Net_Stru*, uint32_t op);
};
static_assert(sizeof(TovN_Op_Stru_VTable) == 40);

struct TovN_OpEnv_Stru_VTable : ClassRecord {
    Bind bind, unbind;
    Run reshape, run;
};
static_assert(sizeof(TovN_OpEnv_Stru_VTable) == 52);

/// Of the operators at the network's ends, which hear of changes that the caller makes.
struct BoundaryClass : TovN_OpEnv_Stru_VTable {
    Run update;
};
static_assert(sizeof(BoundaryClass) == 60);

struct PoolClass : ClassRecord {
    void (*finalize)(TovN_Net_Stru*, uint32_t pool);
    PoolStep begin;
    PoolBlob bind_blob, unbind_blob;
    PoolStep end;
};
static_assert(sizeof(PoolClass) == 60);

#pragma pack(pop)

/// An entry of a folder's list.
struct ListedClass {
    uint32_t id;
    const ClassRecord* record;
};

/// What back ends answer to an operator that they don't have.
inline constexpr NetStatus kNoClass = NetStatus::noMemory;

struct ClassList {
    const ListedClass* classes;
    int count;
};

}  // namespace tov::nn
