/*
 * Builds the operator classes by including op_classes.def several times, each time with another
 * meaning of OP. One pass makes a shape function and a class record per entry, the next gathers
 * the records in a table sorted by id, and later ones answer questions about tensor counts and
 * names. Through a class record, memory is first constructed, then sized by the shape function,
 * and in the end destroyed. Tensor records are made and freed here too, as offsets into the net's
 * object heap.
 */
#include "nn/graph/op_classes.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <new>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/graph/log.h"
#include "nn/graph/shapes.h"

namespace tov::nn {
namespace {

using namespace shapes;

/// How many inputs or outputs an operator may have.
struct Counts {
    // Both bounds are included; ~0u as `most` sets no limit.
    uint32_t least, most;
    constexpr bool hold(const TovN_List& list) const { return list.count >= least && list.count <= most; }
};
constexpr Counts kAny{0, ~0u}, kSome{1, ~0u}, kOne{1, 1}, kTwo{2, 2}, kThree{3, 3}, kOneOrTwo{1, 2},
    kTwoOrThree{2, 3};

enum Refusal { kIgnore, kInvalid, kBadShape, kReport };

// With kIgnore the caller sees success although no size was computed, so the outputs keep the
// sizes they had. kReport differs from kBadShape only by the message.
NetStatus refused(Refusal refusal, const char* name) {
    switch (refusal) {
        case kIgnore:
            return NetStatus::ok;
        case kInvalid:
            return NetStatus::invalid;
        case kReport:
            logMessage("Wrong input or output shape in %s op.\n", name);
            [[fallthrough]];
        default:
            return NetStatus::badShape;
    }
}

// The parentheses in Op() matter: they zero all fields without a start value. Without them, those
// fields would keep whatever the memory held before.
template <uint32_t kId, class Op>
void construct(TovN_Net_Stru*, void* object) {
    (new (object) Op())->class_ref = kClassId | kId;
}

void destroy(TovN_Net_Stru* net, void* object) {
    auto& op = *static_cast<TovN_Op_Stru*>(object);
    // Constants belong to the operator and go first, because their offsets are read from the list
    // freed below. For tops and bottoms only the lists are freed, not the tensors.
    for (uint32_t i = 0; i < op.consts.count; ++i) TovN_FreeBlob(net, listAt(net, op.consts, i));
    for (TovN_List* const list : {&op.tops, &op.bottoms, &op.consts}) TovN_CompactListFree(net, list);
}

template <bool kYes>
uint32_t inPlace() {
    return kYes;
}

/// An entry of op_classes.def.
template <class Op>
struct Rule {
    const char* name;
    Counts inputs, outputs;
    Refusal refusal;
    NetStatus (*shape)(TovN_Net_Stru*, Op&);

    NetStatus operator()(TovN_Net_Stru* net, uint32_t offset) const {
        if (!offset) return refused(refusal, name);
        auto& op = *at<Op>(net, offset);
        // Counts are checked before the rule runs, so a rule may index its tensors without
        // checking again.
        if (!inputs.hold(op.bottoms) || !outputs.hold(op.tops)) return refused(refusal, name);
        return shape(net, op);
    }
};

#define OP(type, id, name, record, place, inputs, outputs, refusal, shape)        \
    NetStatus computeDims##type(TovN_Net_Stru* net, uint32_t offset) {            \
        return Rule<record>{#name, inputs, outputs, refusal, shape}(net, offset); \
    }                                                                             \
    constexpr TovN_Op_Stru_VTable kClass##type{                                   \
        {sizeof(record), construct<id, record>, destroy}, type, inPlace<place>, computeDims##type};
#include "nn/graph/op_classes.def"
#undef OP

/// What all operators begin with. No graph holds one.
constexpr TovN_Op_Stru_VTable kBase{
    {sizeof(TovN_Op_Stru), construct<1, TovN_Op_Stru>, destroy}, 0, nullptr, nullptr};

#define OP(type, id, ...) ListedClass{id, &kClass##type},
constexpr auto kClasses = [] {
    std::array classes{
        ListedClass{1, &kBase},
#include "nn/graph/op_classes.def"
    };
    // Runs at compile time, so entries may stand in op_classes.def in any order and the table
    // still ascends by id.
    std::sort(classes.begin(), classes.end(),
              [](const ListedClass& a, const ListedClass& b) { return a.id < b.id; });
    return classes;
}();
#undef OP

}  // namespace

// Each type becomes a case label, so two entries with the same type number wouldn't compile.
bool hasItsTensors(uint32_t type, const TovN_Op_Stru& op) {
    switch (type) {
#define OP(number, id, name, record, place, inputs, outputs, refusal, shape) \
    case number:                                                             \
        return inputs.hold(op.bottoms) && outputs.hold(op.tops);
#include "nn/graph/op_classes.def"
#undef OP
        default:
            return false;
    }
}

bool takesSizesOnly(uint32_t type, uint32_t i) {
    constexpr uint32_t kTypes[] = {20, 69, 73, 74, 83};  // Priorbox, and those that cut
    return i == 1 && std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

ClassList opClasses() { return {kClasses.data(), static_cast<int>(kClasses.size())}; }

namespace {

/// By type. Later types have no name.
constexpr auto c_opNameDQ = [] {
    // Starts with null pointers; a type below 71 that gets no entry here would keep one.
    std::array<const char*, 71> names{};
#define OP(type, id, name, ...) \
    if constexpr (type < names.size()) names[type] = #name;
#include "nn/graph/op_classes.def"
#undef OP
    names[22] = "ReshapePermute";  // known to converters only
    return names;
}();

}  // namespace
}  // namespace tov::nn

using namespace tov::nn;

const char* DQ_opType2Name(uint32_t type) { return type < c_opNameDQ.size() ? c_opNameDQ[type] : "unknown"; }

// The 3 in kClass3 is the operator's type, not its class id.
void mf_TovN_PoolingOp_cntor(TovN_Net_Stru* net, void* object) { kClass3.ctor(net, object); }
NetStatus mf_TovN_PoolingOp_compute_dims(TovN_Net_Stru* net, uint32_t op) {
    return kClass3.compute_dims(net, op);
}

uint32_t TovN_NewBlob(TovN_Net_Stru* net) {
    const uint32_t offset = TovN_HeapAlloc(net, sizeof(TovN_Blob_Stru));
    if (!offset) return 0;
    // Fields not set below are 0, whatever the heap's memory held.
    TovN_Blob_Stru blob{};
    blob.data_type = kFloat32;
    blob.scale = 1;
    std::fill(std::begin(blob.device_dims), std::end(blob.device_dims), 1u);
    std::fill(std::begin(blob.dims), std::end(blob.dims), 1);
    *at<TovN_Blob_Stru>(net, offset) = blob;
    return offset;
}

void TovN_FreeBlob(TovN_Net_Stru* net, uint32_t blob) { TovN_HeapFree(net, blob, sizeof(TovN_Blob_Stru)); }
