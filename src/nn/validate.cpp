/*
 * Walks through a graph's records from the header on and claims their bytes in a map with one
 * entry for 8 bytes, so that two records can't overlap and an offset can be asked what it leads
 * to. validHeader() has to pass first, as validate() sizes the map by used_end. The Validator
 * takes the parts in an order that lets later ones rely on earlier ones: the pool before the
 * tensors placed in it, tensors before the operators that name them, operators before the offsets
 * into their parameters. It clears run-time fields on the way, so the graph may be changed even if
 * the result is invalid.
 */
#include "nn/validate.h"

#include <algorithm>
#include <iterator>

#include "base/buf.h"
#include "nn/env.h"
#include "nn/graph/lists.h"
#include "nn/graph/op_classes.h"
#include "nn/graph/ops.h"
#include "nn/graph/pool.h"
#include "nn/opencl/classes.h"
#include "nn/opencl/pool.h"
#include "nn/registry.h"
#include "nn/vector/classes.h"
#include "nn/vulkan/classes.h"
#include "nn/vulkan/pool.h"

namespace tov::nn {
namespace {

constexpr uint32_t kUnit = 8;  ///< records begin at its multiples

// The extension lies directly behind the header, and only with kExtended; params() finds it there
// by the same rule.
uint32_t headerSize(const TovN_Net_Stru* graph) {
    return sizeof(TovN_Net_Stru) + (graph->flags & kExtended ? sizeof(TovN_NetExtension) : 0);
}

/// What a piece of the buffer is used for. Nothing may be two things: the engine writes sizes into records,
/// and they mustn't end up in another record's offsets.
enum class Use : uint8_t { none, taken, parameters, tensor, constant };

/// Operators that read one type and write another. All others take it that elements of all their tensors have
/// one size.
bool converts(uint32_t type) {
    switch (type) {
        case 12:  // Merge
        case 13:  // Dequant
        case 37:  // Normalize
        case 38:  // NV21ToRGB
        case 41:  // Unnormalize
        case 42:  // RGBToNV21
        case 66:  // FixPoint
        case 67:  // UnfixPoint
        case 70:  // DataTypeConvert
        case 72:  // Quantize
            return true;
        default:
            return false;
    }
}

// Holds the map for a single pass. A second run() would fail at once, because the header's units
// are already claimed.
class Validator {
  public:
    Validator(TovN_Net_Stru* net, int64_t weightSize, Buf<Use> uses)
        : net_(net), weightSize_(weightSize), uses_(std::move(uses)), backEnd_(backEndOf(net->device_type)) {}

    bool run() {
        // The chain stops at the first part that fails, so later parts don't follow offsets that
        // an earlier one refused. The type tests keep inputs and outputs out of the layers, and
        // other operators out of those two lists.
        return take(0, headerSize(net_), Use::taken) && vectors() && pool() && tensors() &&
               ops(net_->inputs, [](uint32_t type) { return type == kInput; }) &&
               ops(net_->layers, [](uint32_t type) { return type != kInput && type != kOutput; }) &&
               ops(net_->outputs, [](uint32_t type) { return type == kOutput; }) && params();
    }

  private:
    static constexpr uint32_t kOutput = 0, kInput = 1;

    /// Claims bytes for one use; the first piece says for which.
    bool take(uint32_t offset, uint64_t size, Use use) {
        // The sum is taken in 64 bits and can't wrap. Offset 16 with 12 bytes passes if used_end
        // is at least 28, and claims units 2 and 3, since the end is rounded up: (16 + 12 + 7) / 8
        // = 4.
        if (offset % kUnit || offset + size > net_->used_end) return false;
        const auto begin = uses_.begin() + offset / kUnit;
        const auto end = uses_.begin() + (offset + size + kUnit - 1) / kUnit;
        if (std::any_of(begin, end, [](Use u) { return u != Use::none; })) return false;
        std::fill(begin, end, Use::taken);
        // The first unit alone gets the tag, so is() refuses an offset into the middle of a
        // record. A size of 0 claims nothing and must not write a tag, as begin may then be the
        // end of the map.
        if (begin != end) *begin = use;
        return true;
    }
    bool is(uint32_t offset, Use use) const {
        return offset % kUnit == 0 && offset < net_->used_end && uses_[offset / kUnit] == use;
    }

    // Claims the whole capacity and not just the entries in use, so nothing else can lie in the
    // room where the list may grow. The product needs 64 bits: 0x40000000 entries of 4 bytes would
    // wrap to 0 in 32.
    bool vector(TovN_Vec& v, uint32_t entryBytes) {
        if (v.count > v.capacity) return false;
        // An empty list without an array may still speak of the room that it had.
        if (v.count == 0 && v.offset == 0) v.capacity = 0;
        return v.capacity == 0 || take(v.offset, uint64_t{v.capacity} * entryBytes, Use::taken);
    }
    bool vectors() {
        // Converters release this heap, which even keeps its count then.
        if (net_->weight_heap.offset == 0) net_->weight_heap = {};
        return vector(net_->weight_heap, 8) && vector(net_->workspace_heap, 8) && vector(net_->blobs, 4) &&
               vector(net_->inputs, 4) && vector(net_->layers, 4) && vector(net_->outputs, 4);
    }

    /// A list whose entries are all `use`.
    bool list(const TovN_List& l, Use use) {
        // An array is claimed from two entries on; a list of one has none of its own. This must
        // come before the loop, which reads the entries.
        if (l.count > 1 && !take(l.value, uint64_t{l.count} * 4, Use::taken)) return false;
        for (uint32_t i = 0; i < l.count; ++i) {
            if (!is(listAt(net_, l, i), use)) return false;
        }
        return true;
    }

    /// The nodes and references of a pool on the device.
    bool devicePool(opencl::OclPool& pool) {
        // Both arrays are claimed before their entries are read, and each entry is claimed before
        // it is written to. Pointers from an earlier process mean nothing here, hence the null in
        // each node.
        if (!vector(pool.references, 4) || !vector(pool.nodes, 4)) return false;
        for (uint32_t i = 0; i < pool.nodes.count; ++i) {
            const uint32_t offset = entries(net_, pool.nodes)[i];
            if (!take(offset, sizeof(opencl::PoolNode), Use::taken)) return false;
            at<opencl::PoolNode>(net_, offset)->data = nullptr;
        }
        for (uint32_t i = 0; i < pool.references.count; ++i) {
            const uint32_t offset = entries(net_, pool.references)[i];
            if (!take(offset, sizeof(opencl::BlobReference), Use::taken)) return false;
            // References name nodes by index, not by offset: with 3 nodes, 0 to 2 are valid.
            if (at<opencl::BlobReference>(net_, offset)->node >= pool.nodes.count) return false;
        }
        return true;
    }

    /// Recording begins with the first input and ends with the last output.
    bool vulkanPool() {
        if (net_->inputs.count == 0 || net_->outputs.count == 0) return false;
        // Unlike the other devices, this one can't do without a pool.
        if (!net_->pool || !take(net_->pool, sizeof(vulkan::VulkanPool), Use::taken)) return false;
        auto& pool = *at<vulkan::VulkanPool>(net_, net_->pool);
        if (idOf(pool.class_ref) != backEnd_->pool || !vector(pool.records, 4)) return false;
        for (uint32_t i = 0; i < pool.records.count; ++i) {
            const uint32_t offset = entries(net_, pool.records)[i];
            if (!take(offset, sizeof(vulkan::PoolRecord), Use::taken)) return false;
            at<vulkan::PoolRecord>(net_, offset)->object = 0;
        }
        return true;
    }

    // The device decides which structure lies at net_->pool, so the class reference is compared
    // with the one of the back end before the lists inside are followed.
    bool pool() {
        if (net_->device_type == kVulkan) return vulkanPool();
        if (!net_->pool) return true;
        if (!take(net_->pool, sizeof(TovN_Pool_Stru), Use::taken)) return false;
        if (backEnd_->remote) {
            auto& own = *at<opencl::OclPool>(net_, net_->pool);
            return idOf(own.class_ref) == backEnd_->pool && devicePool(own);
        }
        auto& pool = *at<TovN_Pool_Stru>(net_, net_->pool);
        if (idOf(pool.class_ref) != backEnd_->pool) return false;
        // An address of the process that stored the graph; it has no meaning in this one.
        pool.block_base = 0;
        return pool.slots.count < 2 || take(pool.slots.value, uint64_t{pool.slots.count} * 4, Use::taken);
    }

    bool tensors() {
        for (uint32_t i = 0; i < net_->blobs.count; ++i) {
            const uint32_t offset = entries(net_, net_->blobs)[i];
            if (!take(offset, sizeof(TovN_Blob_Stru), Use::tensor)) return false;
            auto& blob = *at<TovN_Blob_Stru>(net_, offset);
            if (net_->device_type == kNeon) vector::setStorage(blob);
            // Negative if the sizes give no valid amount. It then counts as 0 below and
            // planned_size stays as stored. Otherwise the larger one wins: 4096 planned and 1024
            // needed now leaves 4096.
            const int64_t bytes = storedBytes(blob);
            // The sizes of a window needn't be those of a tensor; hasElements() sees to the others.
            if (bytes < 0 && backEnd_->remote) return false;
            // A net made once more from the same buffer may have smaller tensors than planned.
            blob.planned_size =
                std::max(blob.planned_size, static_cast<uint32_t>(std::max<int64_t>(bytes, 0)));
            blob.data = 0;
            // Location 0 stands for no reference, so they count from 1: with 3 references, 3
            // passes and 4 doesn't. The pool can be read here because pool() has claimed and
            // checked it.
            if (net_->device_type != kOpenCl || !blob.location) continue;
            if (!net_->pool || blob.location > at<opencl::OclPool>(net_, net_->pool)->references.count)
                return false;
        }
        return true;
    }

    /// Operators share constants.
    bool constants(const TovN_List& l) {
        if (l.count > 1 && !take(l.value, uint64_t{l.count} * 4, Use::taken)) return false;
        for (uint32_t i = 0; i < l.count; ++i) {
            const uint32_t offset = listAt(net_, l, i);
            // The first operator that names a constant claims and checks it; the next ones find
            // the tag and skip both. An offset that is already a tensor has another tag, and
            // take() refuses it.
            if (is(offset, Use::constant)) continue;
            if (!take(offset, sizeof(TovN_Blob_Stru), Use::constant)) return false;
            auto& blob = *at<TovN_Blob_Stru>(net_, offset);
            blob.data = 0;
            std::fill(std::begin(blob.device_dims), std::end(blob.device_dims), 1u);
            const int64_t bytes = storedBytes(blob);
            // At least 1, so that the remainder below never divides by zero.
            const uint32_t alignment =
                blob.data_type == kNone ? 4 : std::max(elementBytes(blob.data_type), 1u);
            // Places count from 8 bytes before the weights.
            const bool inside = blob.location >= 8 && blob.location - int64_t{8} + bytes <= weightSize_;
            // With 100 bytes of weights, a constant of 40 bytes may have location 68, as 68 - 8 +
            // 40 = 100, but not 72, which would end at 104.
            if (bytes < 0 || !inside || blob.location % alignment) return false;
        }
        return true;
    }

    /// Whether there are elements wherever the operator reads some.
    bool hasElements(const TovN_Op_Stru& op, uint32_t type) const {
        // Inputs of which the operator reads nothing but the sizes may be without valid storage.
        // Follows the offsets in bottoms, so list() must have passed them before.
        for (uint32_t i = 0; i < op.bottoms.count; ++i) {
            if (!takesSizesOnly(type, i) && storedBytes(*bottom(net_, op, i)) < 0) return false;
        }
        return true;
    }
    bool sameElements(const TovN_Op_Stru& op, uint32_t type) const {
        // A tensor without a type counts as 4 bytes, as in constants().
        const auto bytes = [&](const TovN_List& l, uint32_t i) {
            const uint32_t t = at<TovN_Blob_Stru>(net_, listAt(net_, l, i))->data_type;
            return t == kNone ? 4 : elementBytes(t);
        };
        // Everything is compared with the first output; without one there is nothing to compare
        // with.
        if (converts(type) || op.tops.count == 0) return true;
        for (uint32_t i = 0; i < op.bottoms.count; ++i) {
            if (!takesSizesOnly(type, i) && bytes(op.bottoms, i) != bytes(op.tops, 0)) return false;
        }
        for (uint32_t i = 1; i < op.tops.count; ++i) {
            if (bytes(op.tops, i) != bytes(op.tops, 0)) return false;
        }
        return true;
    }

    /// The state must be of the class that runs this operator here.
    bool state(TovN_Op_Stru& op, uint32_t type) {
        // The class isn't known yet, so just the unit with its reference is claimed. Once the
        // class has told the object's size, takeRest() claims what follows.
        if (!op.openv || !take(op.openv, sizeof(uint32_t), Use::taken)) return false;
        uint32_t& reference = *at<uint32_t>(net_, op.openv);
        uint32_t id = 0;
        if (backEnd_->classFor(net_, op, type, &id) != NetStatus::ok) return false;
        // A remote back end may have stored a state of another class that can stand in for the
        // expected one. That class is kept, and its size is the one claimed below.
        if (backEnd_->remote && opencl::replaces(idOf(reference), id)) id = idOf(reference);
        const bool fits = idOf(reference) == id && kindOf(reference) == Kind::state &&
                          takeRest(op.openv, TovN_ResolveClass(net_, &reference)->object_size);
        // Comes after the claim, because forget() gets the state as a whole object of this class.
        if (fits && net_->device_type == kOpenCl) opencl::conversionOf(id)->forget(&reference);
        if (fits && net_->device_type == kVulkan) vulkan::conversionOf(id)->forget(&reference);
        return fits;
    }
    /// The pieces of an object behind its first one.
    bool takeRest(uint32_t offset, uint32_t size) {
        // The first claim took a full unit, whatever its size. A state of 24 bytes has 16 left,
        // from offset + 8 on.
        return size <= kUnit || take(offset + kUnit, size - kUnit, Use::taken);
    }

    template <class F>
    bool ops(const TovN_Vec& list, F typeFits) {
        for (uint32_t i = 0; i < list.count; ++i) {
            const uint32_t offset = entries(net_, list)[i];
            if (!take(offset, sizeof(TovN_Op_Stru), Use::taken)) return false;
            auto& op = *at<TovN_Op_Stru>(net_, offset);
            // Must be known to be an operator before classOf() reads the class as one.
            if (kindOf(op.class_ref) != Kind::op) return false;
            const auto& c = *classOf<TovN_Op_Stru_VTable>(net_, offset);
            if (!c.compute_dims || !typeFits(c.op_type) || !parameters(offset, c.object_size)) return false;
            // The order matters: hasElements() and sameElements() follow offsets that the two
            // list() calls have checked, and state() chooses a class for an operator whose tensors
            // and constants are known to be there.
            if (!hasItsTensors(c.op_type, op) || !this->list(op.tops, Use::tensor) ||
                !this->list(op.bottoms, Use::tensor) || !hasElements(op, c.op_type) ||
                !sameElements(op, c.op_type) || !constants(op.consts) || !state(op, c.op_type)) {
                return false;
            }
            if (c.op_type == kInput) at<InputOp>(net_, offset)->user_data = 0;
            if (c.op_type == kOutput) at<OutputOp>(net_, offset)->user_data = 0;
        }
        return true;
    }
    // Tags the units behind the common header one by one, where take() would tag the first alone,
    // since params() asks about places in the middle.
    bool parameters(uint32_t offset, uint32_t objectSize) {
        constexpr uint32_t kHeader = sizeof(TovN_Op_Stru);
        if (!take(offset + kHeader, objectSize - kHeader, Use::parameters)) return false;
        const auto begin = uses_.begin() + (offset + kHeader) / kUnit;
        std::fill(begin, begin + (objectSize - kHeader) / kUnit, Use::parameters);
        return true;
    }

    /// Callers write through these offsets: only into an operator's parameters.
    bool params() {
        if (!(net_->flags & kExtended)) return true;
        auto& e = *at<TovN_NetExtension>(net_, sizeof *net_);
        e.forward_arg = 0;
        if (!vector(e.param_ids, 4) || !vector(e.param_values, 4)) return false;
        for (uint32_t i = 0; i < e.param_values.count; ++i) {
            // A value has 4 bytes and may begin anywhere, so the units of its first and last byte
            // are both looked up. At 46 it ends at 49, and units 40 and 48 must both be
            // parameters. If first + 3 wraps, first itself lies beyond used_end and is refused.
            const uint32_t first = entries(net_, e.param_values)[i], last = first + 3;
            if (!is(first / kUnit * kUnit, Use::parameters) || !is(last / kUnit * kUnit, Use::parameters)) {
                return false;
            }
        }
        return true;
    }

    TovN_Net_Stru* net_;
    int64_t weightSize_;
    // One entry for 8 bytes of the graph, up to used_end.
    Buf<Use> uses_;
    // Used without a test, so the device must be one that has a back end.
    const BackEnd* backEnd_;
};

}  // namespace

// The last condition leaves 16 bytes behind the records: a used_end of 4096 needs a working_size
// of at least 4112. It is summed in 64 bits, since used_end near the top of its range would wrap.
bool validHeader(const TovN_Net_Stru* graph) {
    constexpr uint32_t kFreeList = 8, kLeastTop = 8;
    // A stored graph has one free block, from the last record to the end.
    return graph->free_count == 1 && graph->working_size % kUnit == 0 && graph->used_end % kUnit == 0 &&
           graph->used_end >= headerSize(graph) &&
           uint64_t{graph->used_end} + kLeastTop + kFreeList <= graph->working_size;
}

NetStatus validate(TovN_Net_Stru* graph, int64_t weightSize) {
    // Zeroed entries are Use::none, so nothing is claimed at first. The division is exact because
    // validHeader() asks for a used_end that is a multiple of 8.
    auto uses = Buf<Use>::zeroed(graph->used_end / kUnit);
    if (!uses) return NetStatus::noMemory;
    return Validator(graph, weightSize, std::move(uses)).run() ? NetStatus::ok : NetStatus::invalid;
}

}  // namespace tov::nn
