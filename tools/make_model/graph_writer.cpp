#include "tools/make_model/graph_writer.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/graph/op_classes.h"
#include "nn/graph/pool.h"
#include "nn/registry.h"
#include "nn/runtime.h"
#include "tools/make_model/device_plan.h"
#include "tools/make_model/vulkan_plan.h"

namespace tov::nn {
namespace {

constexpr uint32_t kVersion[] = {1, 2, 0, 38};
constexpr uint32_t kCapacity = 1u << 19;
constexpr uint32_t kFirstConstant = 128, kAlign = 64;
/// Free bytes that a net has for objects it makes while it runs.
constexpr uint32_t kRoom = 1024;
constexpr uint32_t kOutputType = 0, kInputType = 1;

[[noreturn]] void stop(const char* what, uint32_t number = 0) {
    std::fprintf(stderr, "graph: %s (%u)\n", what, number);
    std::exit(1);
}
void check(NetStatus status, const char* what) {
    if (status != NetStatus::ok) stop(what, static_cast<uint32_t>(status));
}

uint32_t classOfType(uint32_t type) {
    const ClassList list = opClasses();
    for (int i = 0; i < list.count; ++i) {
        const auto& c = *static_cast<const TovN_Op_Stru_VTable*>(list.classes[i].record);
        if (c.compute_dims && c.op_type == type) return list.classes[i].id;
    }
    stop("no operator of this type", type);
}

void fill(TovN_Net_Stru* net, TovN_List& list, const std::vector<uint32_t>& values) {
    TovN_CompactListInit(net, &list, static_cast<uint32_t>(values.size()));
    for (uint32_t i = 0; i < values.size(); ++i) *entry(net, list, i) = values[i];
}

void append(TovN_Net_Stru* net, TovN_Vec& vec, uint32_t value) {
    const uint32_t before = vec.count;
    TovN_VecInsert(net, &vec, before, value);
    if (vec.count == before) stop("no room left");
}

}  // namespace

GraphWriter::GraphWriter(uint32_t device, uint64_t modelId, std::vector<uint8_t> weights)
    : buffer_(kCapacity / 8), net_(TovN_HeapInit(buffer_.data(), kCapacity)), weights_(std::move(weights)) {
    // The heap's first 8 bytes are the header's as well.
    constexpr uint32_t kHeader = sizeof(TovN_Net_Stru) + sizeof(TovN_NetExtension) - 8;
    if (TovN_HeapAlloc(net_, kHeader) != 8) stop("the header isn't first");
    std::copy(std::begin(kVersion), std::end(kVersion), net_->version);
    net_->model_id = modelId;
    net_->device_type = device;
    net_->flags = kInputsChanged | kOutputsChanged | kShapesStale | kExtended;
    weights_.resize(std::max<size_t>(weights_.size(), kFirstConstant));
    std::memcpy(weights_.data(), kVersion, sizeof kVersion);
    std::memcpy(weights_.data() + sizeof kVersion, &modelId, sizeof modelId);

    env_ = {TovN_FindEnvClass(device), device};
    if (!env_.methods) stop("no such device", device);
    net_->env = reinterpret_cast<uint64_t>(&env_);
}

uint32_t GraphWriter::place(const Constant& c) {
    const auto begin = weights_.begin() + kFirstConstant;
    // Constants start at multiples of 4. For a device each is converted by itself.
    for (auto found = begin; !onDevice(); ++found) {
        found = std::search(found, weights_.end(), c.bytes.begin(), c.bytes.end());
        if (found == weights_.end()) break;
        if ((found - begin) % 4 == 0) return static_cast<uint32_t>(found - weights_.begin()) + 8;
    }
    const size_t start = (weights_.size() + 3) / 4 * 4;
    weights_.resize(start);
    weights_.insert(weights_.end(), c.bytes.begin(), c.bytes.end());
    return static_cast<uint32_t>(start) + 8;
}

uint32_t GraphWriter::op(uint32_t type, const std::vector<uint32_t>& inputs,
                         const std::vector<Constant>& constants, uint32_t outputs, uint32_t dataType) {
    const uint32_t offset = TovN_NewObject(net_, kClassId | classOfType(type));
    if (!offset) stop("no room left");
    std::vector<uint32_t> tops, consts;
    for (uint32_t i = 0; i < outputs; ++i) {
        tops.push_back(TovN_NewBlob(net_));
        TovN_Blob_Stru& blob = tensor(tops.back());
        blob.data_type = dataType;
        blob.role = 0x101;
        blob.use_count = 1;
        append(net_, net_->blobs, tops.back());
    }
    for (const Constant& c : constants) {
        consts.push_back(TovN_NewBlob(net_));
        TovN_Blob_Stru& blob = tensor(consts.back());
        blob.data_type = c.type;
        blob.location = place(c);
        blob.scale = c.scale;
        blob.zero_point = c.zeroPoint;
        blob.layout = c.layout;
        std::copy(c.dims.begin(), c.dims.end(), blob.dims);
    }
    for (const uint32_t in : inputs) ++tensor(in).use_count;
    auto& op = record<TovN_Op_Stru>(offset);
    fill(net_, op.tops, tops);
    fill(net_, op.bottoms, inputs);
    fill(net_, op.consts, consts);
    TovN_Vec& list = type == kInputType ? net_->inputs : type == kOutputType ? net_->outputs : net_->layers;
    append(net_, list, offset);
    return offset;
}

uint32_t GraphWriter::input(const Shape& dims, uint32_t dataType) {
    const uint32_t offset = op(kInputType, {}, {}, 1, dataType);
    auto& in = record<InputOp>(offset);
    std::copy(dims.begin(), dims.end(), in.dims);
    in.user_data_type = dataType;
    tensor(top(offset)).role = 0x103;
    return top(offset);
}

uint32_t GraphWriter::output(uint32_t blob) {
    const uint32_t offset = op(kOutputType, {blob}, {}, 0);
    record<OutputOp>(offset).user_data_type = tensor(blob).data_type;
    tensor(blob).role = 0x105;
    return offset;
}

/// A tensor has its memory from the operator that writes it to the last one that reads it.
void GraphWriter::planMemory() {
    uint32_t pool = 0;
    check(env_.methods->create_pool(&env_, net_, &pool), "no pool");
    net_->pool = pool;
    std::map<uint32_t, uint32_t> usesLeft;
    check(forOps(net_,
                 [&](uint32_t op) {
                     const TovN_List& list = record<TovN_Op_Stru>(op).bottoms;
                     for (uint32_t i = 0; i < list.count; ++i) ++usesLeft[listAt(net_, list, i)];
                     return NetStatus::ok;
                 }),
          "uses");

    // Whole cache lines, so that every tensor starts at one in an aligned workspace.
    const auto bytesOf = [&](uint32_t blob) {
        const int64_t bytes = tensor(blob).data_type == kNone ? 1 : storedBytes(tensor(blob));
        if (bytes < 0) stop("a tensor without a size", blob);
        return (static_cast<uint32_t>(bytes) + kAlign - 1) / kAlign * kAlign;
    };
    auto& slots = *at<TovN_Vec>(net_, at<TovN_Pool_Stru>(net_, pool)->plan_slots);
    const auto giveBack = [&](uint32_t blob) {
        const uint32_t slot = entries(net_, slots)[tensor(blob).location - 1];
        const PlannedSlot& s = *at<PlannedSlot>(net_, slot);
        TovN_Pool_HostFree(net_, pool, s.position, s.size);
    };
    check(forOps(net_,
                 [&](uint32_t offset) {
                     const auto& op = record<TovN_Op_Stru>(offset);
                     for (uint32_t i = 0; i < op.tops.count; ++i) {
                         const uint32_t blob = listAt(net_, op.tops, i), size = bytesOf(blob);
                         const uint32_t slot = TovN_HeapAlloc(net_, sizeof(PlannedSlot));
                         *at<PlannedSlot>(net_, slot) = {blob, TovN_Pool_HostAlloc(net_, pool, size), size};
                         append(net_, slots, slot);
                         tensor(blob).location = slots.count;
                     }
                     for (uint32_t i = 0; i < op.bottoms.count; ++i) {
                         const uint32_t blob = listAt(net_, op.bottoms, i);
                         if (--usesLeft[blob] == 0) giveBack(blob);
                     }
                     return NetStatus::ok;
                 }),
          "plan");
    classOf<PoolClass>(net_, pool)->finalize(net_, pool);
}

/// Files name classes by id, and have no addresses.
void GraphWriter::forgetRun() {
    const auto byId = [&](uint32_t object) {
        uint32_t& reference = *at<uint32_t>(net_, object);
        reference = kClassId | idOf(reference);
    };
    check(forOps(net_,
                 [&](uint32_t op) {
                     byId(record<TovN_Op_Stru>(op).openv);
                     byId(op);
                     return NetStatus::ok;
                 }),
          "classes");
    byId(net_->pool);
    net_->env = 0;
}

Model GraphWriter::finish(uint32_t scratch) {
    check(TovN_InferShapes(net_), "sizes don't fit");
    return finishAsSized(scratch);
}

Model GraphWriter::finishAsSized(uint32_t scratch) {
    // First the classes: they decide how tensors lie in memory.
    check(TovN_GenerateOpEnvs(net_), "an operator that the device doesn't have");
    for (const auto& [op, classId] : chosen_) {
        TovN_DeleteObject(net_, record<TovN_Op_Stru>(op).openv);
        record<TovN_Op_Stru>(op).openv = TovN_NewObject(net_, kClassId | classId);
    }
    if (onDevice()) {
        const auto plan = net_->device_type == kVulkan ? planOnVulkan : planOnDevice;
        check(plan(net_, &env_, weights_), "an operator that the device refuses");
    } else {
        planMemory();
    }
    forgetRun();

    constexpr uint32_t kAnyPosition = 0xc0000000;
    if (!TovN_ParamHeapInit(net_, offsetof(TovN_Net_Stru, workspace_heap), 8, kAnyPosition))
        stop("no room left");
    net_->workspace_size = net_->device_type == kVulkan ? 0
                           : onDevice()                 ? kDeviceWorkspace
                                        : at<TovN_Pool_Stru>(net_, net_->pool)->high_water + scratch;
    net_->weight_size = static_cast<uint32_t>(weights_.size());
    // Holes that planning left stay unused: a stored graph has one free block.
    net_->used_end = at<uint32_t>(net_, net_->working_size - 8 * net_->free_count)[0];
    net_->free_count = 1;
    net_->working_size = net_->used_end + kRoom;
    const auto* const bytes = reinterpret_cast<const uint8_t*>(net_);
    return {{bytes, bytes + net_->used_end}, weights_};
}

}  // namespace tov::nn
