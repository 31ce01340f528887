/*
 * Keeps a caller's settings inside the graph and reads them back. Objects are named by their
 * offset from the net, 0 for none; setters of inputs and outputs go through change or changeSizes,
 * which mark the net when a stored value changes. Parameters use two lists in the extension that
 * belong together by position: an id, and the offset of the number it stands for.
 */
#include "nn/attributes.h"

#include <cstring>

#include "nn/graph/lists.h"
#include "nn/graph/net_methods.h"
#include "nn/graph/ops.h"
#include "nn/registry.h"
#include "nn/runtime.h"

using namespace tov::nn;

namespace {

// A null net and an index past the list both give 0, which the setters and getters take as no
// operator.
uint32_t opAt(TovN_Net_Stru* net, TovN_Vec TovN_Net_Stru::*list, uint32_t i) {
    return net && i < (net->*list).count ? entries(net, net->*list)[i] : 0;
}

// An equal value returns before the flag is raised, so passing the same address before each run
// costs no new preparation.
template <class Op, class T>
void change(TovN_Net_Stru* net, uint32_t op, T Op::*field, T value, NetFlag changed) {
    if (!op) return;
    T& stored = at<Op>(net, op)->*field;
    if (stored == value) return;
    stored = value;
    net->flags |= changed;
}

// A null `given` leaves the stored sizes and the flag alone.
void changeSizes(TovN_Net_Stru* net, uint32_t op, const int32_t* given, int count, int32_t* stored,
                 NetFlag changed) {
    if (op && given && storeSizes(given, count, stored)) net->flags |= changed;
}

// The extension lies directly behind the net's header, and kExtended tells whether it is there.
TovN_NetExtension* extension(TovN_Net_Stru* net) {
    return net->flags & kExtended ? at<TovN_NetExtension>(net, sizeof(TovN_Net_Stru)) : nullptr;
}

// A binary search, which is why ids must be in ascending order; ~0u if the id is absent.
uint32_t paramIndex(TovN_Net_Stru* net, const TovN_NetExtension& e, uint32_t id) {
    return TovN_BinarySearchU32(entries(net, e.param_ids), static_cast<int32_t>(e.param_ids.count), id);
}

}  // namespace

uint32_t TovN_GetInputOp(TovN_Net_Stru* net, uint32_t i) { return opAt(net, &TovN_Net_Stru::inputs, i); }
uint32_t TovN_GetOutputOp(TovN_Net_Stru* net, uint32_t i) { return opAt(net, &TovN_Net_Stru::outputs, i); }

void TovN_SetInputOpData(TovN_Net_Stru* net, uint32_t op, uint64_t address) {
    change(net, op, &InputOp::user_data, address, kInputsChanged);
}
void TovN_SetInputOpDataType(TovN_Net_Stru* net, uint32_t op, uint32_t type) {
    change(net, op, &InputOp::user_data_type, type, kInputsChanged);
}
void TovN_SetInputOpLayout(TovN_Net_Stru* net, uint32_t op, uint32_t layout) {
    change(net, op, &InputOp::user_layout, layout, kInputsChanged);
}
void TovN_SetInputOpShape(TovN_Net_Stru* net, uint32_t op, const int32_t* dims) {
    changeSizes(net, op, dims, 5, at<InputOp>(net, op)->dims, kInputsChanged);
}
void TovN_SetInputOpParam4(TovN_Net_Stru* net, uint32_t op, const int32_t* align) {
    changeSizes(net, op, align, 4, at<InputOp>(net, op)->align, kInputsChanged);
}
uint64_t TovN_GetInputOpData(TovN_Net_Stru* net, uint32_t op) {
    return op ? at<InputOp>(net, op)->user_data : 0;
}
uint64_t TovN_GetInputData(TovN_Net_Stru* net, uint32_t i) {
    return TovN_GetInputOpData(net, TovN_GetInputOp(net, i));
}

void TovN_SetOutputOpData(TovN_Net_Stru* net, uint32_t op, uint64_t address) {
    change(net, op, &OutputOp::user_data, address, kOutputsChanged);
}
void TovN_SetOutputOpDataType(TovN_Net_Stru* net, uint32_t op, uint32_t type) {
    change(net, op, &OutputOp::user_data_type, type, kOutputsChanged);
}
void TovN_SetOutputOpLayout(TovN_Net_Stru* net, uint32_t op, uint32_t layout) {
    change(net, op, &OutputOp::user_layout, layout, kOutputsChanged);
}
void TovN_SetOutputOpShape(TovN_Net_Stru* net, uint32_t op, const int32_t* dims) {
    changeSizes(net, op, dims, 5, at<OutputOp>(net, op)->dims, kOutputsChanged);
}
void TovN_SetOutputOpParam4(TovN_Net_Stru* net, uint32_t op, const int32_t* align) {
    changeSizes(net, op, align, 4, at<OutputOp>(net, op)->align, kOutputsChanged);
}
uint64_t TovN_GetOutputOpData(TovN_Net_Stru* net, uint32_t op) {
    return op ? at<OutputOp>(net, op)->user_data : 0;
}
uint64_t TovN_GetOutputData(TovN_Net_Stru* net, uint32_t i) {
    return TovN_GetOutputOpData(net, TovN_GetOutputOp(net, i));
}

int32_t TovN_GetInputOpShape(TovN_Net_Stru* net, uint32_t op, int32_t* out, int32_t capacity) {
    return op ? reportSizes(at<InputOp>(net, op)->dims, out, capacity) : 0;
}
int32_t TovN_GetOutputOpShape(TovN_Net_Stru* net, uint32_t op, int32_t* out, int32_t capacity) {
    // Tested first, so that offset 0 doesn't set off a preparation of the whole net.
    if (!op) return 0;
    (void)TovN_PrepareNet(net);  // on failure the caller gets what is known
    return reportSizes(at<OutputOp>(net, op)->dims, out, capacity);
}

// The bases are stored 8 bytes below the memory they stand for; allocateWorkspace, for one,
// subtracts the 8 that is added here.
uint64_t TovN_GetWeightBuffer(TovN_Net_Stru* net) { return net->weight_base + 8; }
uint64_t TovN_GetWorkspace(TovN_Net_Stru* net) {
    return net->device_type == kNeon ? 0 : net->workspace_base + 8;
}

// The id goes to the end of the list without a check of the order, so a smaller id after a larger
// one would break the search. A known id is invalid; a net without the extension reports ok and
// stores nothing.
NetStatus TovN_RegisterOpParamId(TovN_Net_Stru* net, uint32_t id) {
    TovN_NetExtension* const e = extension(net);
    if (!e) return NetStatus::ok;
    if (paramIndex(net, *e, id) != ~0u) return NetStatus::invalid;
    TovN_VecInsert(net, &e->param_ids, e->param_ids.count, id);
    return NetStatus::ok;
}

// Must follow the registration of its id, one value for each, or all later ids get the wrong
// offsets.
void TovN_AppendOpParamValue(TovN_Net_Stru* net, uint32_t value) {
    if (TovN_NetExtension* const e = extension(net)) {
        TovN_VecInsert(net, &e->param_values, e->param_values.count, value);
    }
}

uint32_t TovN_GetOpParamOffset(TovN_Net_Stru* net, uint32_t id) {
    TovN_NetExtension* const e = extension(net);
    if (!e) return 0;
    const uint32_t i = paramIndex(net, *e, id);
    // One test covers two cases: ~0u for an unknown id is below no count, and an id may still lack
    // its value. With 3 ids and 2 values, the third id gives 0.
    return i < e->param_values.count ? entries(net, e->param_values)[i] : 0;
}

void TovN_WriteOpParam(TovN_Net_Stru* net, uint32_t id, const void* value, uint32_t type) {
    const uint32_t offset = TovN_GetOpParamOffset(net, id);
    const bool known = type == kFloat32 || type == kU8 || type == kI32 || type == kU16;
    if (!offset || !value || !known) return;
    uint8_t* const stored = at<uint8_t>(net, offset);
    // Compared as bytes for all four types, so a float -0 over 0 counts as a change. Equal bytes
    // leave the net's sizes valid.
    if (std::memcmp(stored, value, elementBytes(type)) == 0) return;
    std::memcpy(stored, value, elementBytes(type));
    net->flags |= kShapesStale;
}
