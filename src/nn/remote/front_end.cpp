/*
 * Puts a net that lives on the processor behind the same method table that local graphs use.
 * Creation checks the ends of the graph, copies their descriptions into an array of its own, and
 * sends graph and weights over; what stays here is a RemoteNet with the processor's handle and
 * that array. The setters only change the array, and the processor sees the changes when forward
 * or outputShape next sends it. Inputs come first in the array, and all access by index depends on
 * that.
 */
#include "nn/remote/front_end.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/buf.h"
#include "nn/graph/lists.h"
#include "nn/graph/ops.h"
#include "nn/remote/driver.h"

namespace tov::nn {
namespace remote {
namespace {

using Net = TovN_Net_Stru;

/// What a handle points to instead of a graph.
struct RemoteNet {
    uint64_t reserved;
    uint64_t net_methods;  ///< where a graph has it
    uint64_t remote_net;
    uint32_t input_count, output_count;
    TensorDescriptor* tensors;  ///< inputs first
};
// Three fields of 8 bytes, two counts of 4 and a pointer of 8 make 40 without padding.
static_assert(sizeof(RemoteNet) == 40);

// Only right for handles that create made: the memory behind them holds a RemoteNet, so no field
// of a graph may be read through `net`.
RemoteNet& own(Net* net) { return *reinterpret_cast<RemoteNet*>(net); }
uint32_t count(const RemoteNet& net) { return net.input_count + net.output_count; }

// An index past the end gives null, which the setters and getters below take as nothing to do.
struct Inputs {
    static TensorDescriptor* at(Net* net, uint32_t i) {
        return i < own(net).input_count ? own(net).tensors + i : nullptr;
    }
};
struct Outputs {
    static TensorDescriptor* at(Net* net, uint32_t i) {
        return i < own(net).output_count ? own(net).tensors + own(net).input_count + i : nullptr;
    }
};

/// `count` records from `offset` on, or null if they aren't in the graph. The processor's engine knows all of
/// its graph; here only the ends are read.
template <class T>
const T* recordsAt(const Net* graph, uint32_t offset, uint64_t count = 1) {
    constexpr uint32_t kUnit = 8;
    // The order matters: `offset` is compared with used_end before the subtraction, which would
    // wrap around otherwise. Dividing the room that is left, instead of multiplying `count`, can't
    // overflow. With 40 bytes left, 10 entries of 4 bytes pass and 11 don't.
    const bool inside = offset % kUnit == 0 && offset >= sizeof(Net) && offset <= graph->used_end &&
                        count <= (graph->used_end - offset) / sizeof(T);
    return inside ? at<T>(graph, offset) : nullptr;
}
bool inside(const Net* graph, const TovN_Vec& list) {
    // An empty list passes with whatever offset it has, as none of its entries will be read.
    return list.count == 0 || recordsAt<uint32_t>(graph, list.offset, list.count);
}

/// What an output is made of.
const TovN_Blob_Stru* source(const Net* graph, const OutputOp& op) {
    const TovN_List& list = op.bottoms;
    // Only a list of two or more entries has its `value` checked as an offset. A shorter one goes
    // to listAt as it is, and the offset that comes back is checked like the others.
    const bool known = list.count < 2 || recordsAt<uint32_t>(graph, list.value, list.count);
    return known ? recordsAt<TovN_Blob_Stru>(graph, listAt(graph, list, 0)) : nullptr;
}

// Frees only what is here. The processor's net needs its own call, which release makes first,
// while remote_net can still be read.
void destroy(RemoteNet* net) {
    PlatMemFree(nullptr, net->tensors);
    PlatMemFree(nullptr, net);
}

/// `blob` has the scale, which Output operators don't.
template <class Op, class Scaled>
TensorDescriptor describe(const Op& op, const Scaled& scaled) {
    // `data` stays 0 until the caller sets a buffer for this tensor.
    TensorDescriptor t{};
    storeSizes(op.dims, 5, t.dims);
    storeSizes(op.align, 4, t.align);
    t.data_type = op.user_data_type;
    t.layout = op.user_layout;
    t.scale = scaled.scale;
    t.zero_point = scaled.zero_point;
    return t;
}

// Needs both lists checked by `inside` and room for all tensors, which create sees to. `t` runs on
// from the inputs into the outputs: with two inputs and one output, the output gets place 2, where
// Outputs::at looks for it.
NetStatus describeAll(Net* graph, RemoteNet& net) {
    TensorDescriptor* t = net.tensors;
    for (uint32_t i = 0; i < net.input_count; ++i) {
        const auto* const op = recordsAt<InputOp>(graph, entries(graph, graph->inputs)[i]);
        if (!op) return NetStatus::invalid;
        *t++ = describe(*op, *op);
    }
    for (uint32_t i = 0; i < net.output_count; ++i) {
        const auto* const op = recordsAt<OutputOp>(graph, entries(graph, graph->outputs)[i]);
        const TovN_Blob_Stru* const blob = op ? source(graph, *op) : nullptr;
        if (!blob) return NetStatus::invalid;
        *t++ = describe(*op, *blob);
    }
    return NetStatus::ok;
}

NetStatus createRemote(const NetBuffers& buffers, RemoteNet& net) {
#pragma pack(push, 1)
    // Packed, as the other side reads these bytes by their place.
    struct {
        uint32_t graphSize, weightSize, workspaceSize;
    } sizes{static_cast<uint32_t>(buffers.graphSize), static_cast<uint32_t>(buffers.weightSize),
            buffers.graph->workspace_size};
    struct {
        uint64_t net;
        uint32_t status, unused;
    } made{};
#pragma pack(pop)
    // The first three travel there, the last comes back with the processor's handle.
    Buffer all[] = {{&sizes, sizeof sizes},
                    {buffers.graph, sizes.graphSize},
                    {const_cast<void*>(buffers.weights), sizes.weightSize},
                    {&made, sizeof made}};
    const auto status = static_cast<NetStatus>(invoke(Method::create, all));
    net.remote_net = made.net;
    return status;
}

// Until the end both blocks belong to their Buf, so each early return frees them, and `*out` stays
// null on failure.
NetStatus create(Net** out, const NetBuffers& buffers) {
    *out = nullptr;
    // The processor has its own workspace.
    if (buffers.workspace || !inside(buffers.graph, buffers.graph->inputs) ||
        !inside(buffers.graph, buffers.graph->outputs)) {
        return NetStatus::invalid;
    }
    auto object = Buf<RemoteNet>::zeroed(1);
    if (!object) return NetStatus::noMemory;
    RemoteNet& net = object[0];
    // Later calls with this handle find their methods through this field, at the place where a
    // graph has its own.
    net.net_methods = reinterpret_cast<uint64_t>(&kRemoteMethods);
    net.input_count = buffers.graph->inputs.count;
    net.output_count = buffers.graph->outputs.count;
    auto tensors = Buf<TensorDescriptor>::zeroed(count(net));
    if (!tensors) return NetStatus::noMemory;
    net.tensors = tensors.data();
    NN_TRY(describeAll(buffers.graph, net));
    // Last of the steps that can fail: if one failed after it, the processor would keep a net that
    // no handle here could release.
    NN_TRY(createRemote(buffers, net));
    // From here on the handle owns both blocks, and destroy frees them.
    tensors.release();
    *out = reinterpret_cast<Net*>(object.release());
    return NetStatus::ok;
}

/// A copy in memory that the processor sees.
class Shared {
  public:
    Shared(const void* data, int64_t size) : data_(allocateShared(size)) {
        // Without memory nothing is copied, and data() is null, which createShared reports.
        if (data_) std::memcpy(data_, data, static_cast<size_t>(size));
    }
    ~Shared() { freeShared(data_); }
    // A second owner would free the block twice.
    Shared(const Shared&) = delete;
    Shared& operator=(const Shared&) = delete;
    void* data() const { return data_; }

  private:
    void* data_;
};

NetStatus createShared(Net** out, const NetBuffers& buffers) {
    *out = nullptr;
    // The copies last only until this function returns. That is enough for the descriptors, which
    // hold values and no pointers into the graph.
    const Shared graph(buffers.graph, buffers.graphSize), weights(buffers.weights, buffers.weightSize);
    if (!graph.data() || !weights.data()) return NetStatus::noMemory;
    // No workspace is passed, since create refuses one.
    return create(out, {static_cast<Net*>(graph.data()), buffers.graphSize, weights.data(),
                        buffers.weightSize, nullptr, 0});
}

/// A run with room for kSlots inputs and as many outputs.
template <uint32_t kSlots>
NetStatus run(RemoteNet& net, Method method) {
#pragma pack(push, 1)
    // The byte counts go along for each slot, used or not. With four slots the message has 8 + 4 +
    // 16 + 16 + 4 = 48 bytes.
    struct {
        uint64_t net;
        uint32_t tensors, inputBytes[kSlots], outputBytes[kSlots];
        uint32_t unused;
    } message{net.remote_net, count(net), {}, {}, 0};
#pragma pack(pop)
    uint32_t status = 0;
    // The places are fixed by kSlots, not by how many tensors there are. With four slots: 0 is the
    // message, 1 the descriptors, 2 to 5 the inputs, 6 the status and 7 to 10 the outputs. Slots
    // without a tensor stay null with 0 bytes.
    Buffer buffers[2 * kSlots + 3] = {{&message, sizeof message},
                                      {net.tensors, count(net) * sizeof(TensorDescriptor)}};
    Buffer* const inputs = buffers + 2;
    Buffer* const outputs = inputs + kSlots + 1;
    // The status is the first buffer that comes back, so it stands between inputs and outputs.
    inputs[kSlots] = {&status, sizeof status};
    for (uint32_t i = 0; i < count(net); ++i) {
        const TensorDescriptor& t = net.tensors[i];
        // Inputs and outputs each count from 0: with two inputs, tensor 2 is output 0.
        const uint32_t bytes = bufferBytes(t), place = i < net.input_count ? i : i - net.input_count;
        const bool input = i < net.input_count;
        (input ? inputs : outputs)[place] = {reinterpret_cast<void*>(t.data), bytes};
        (input ? message.inputBytes : message.outputBytes)[place] = bytes;
    }
    return static_cast<NetStatus>(invoke(method, buffers));
}

// Takes the smallest form with room for the larger end: three inputs and one output go by
// forward4, five inputs by forward8, and nine of either are unsupported. The caller must have set
// the buffers, as their addresses are read from the descriptors.
NetStatus forward(Net* handle, const TovN_Option* argument) {
    if (argument && argument->flag) return NetStatus::unsupported;
    RemoteNet& net = own(handle);
    const uint32_t most = std::max(net.input_count, net.output_count);
    if (net.input_count == 1 && net.output_count == 1) return run<1>(net, Method::forward);
    if (most <= 4) return run<4>(net, Method::forward4);
    return most <= 8 ? run<8>(net, Method::forward8) : NetStatus::unsupported;
}

NetStatus release(Net* handle) {
    RemoteNet& net = own(handle);
    uint32_t status = 0;
    Buffer buffers[] = {{&net.remote_net, sizeof net.remote_net}, {&status, sizeof status}};
    const auto result = static_cast<NetStatus>(invoke(Method::release, buffers));
    // Done even if the call failed, so the handle is dead after this whatever the result.
    destroy(&net);
    return result;
}

// kField points to a member, so this one template serves for data, type and layout. A wrong index
// is ignored without a word, as the setters return nothing.
template <class End, auto kField, class T>
void set(Net* net, uint32_t i, T value) {
    if (TensorDescriptor* const t = End::at(net, i)) t->*kField = value;
}
template <class End>
void setShape(Net* net, uint32_t i, const int32_t* dims) {
    TensorDescriptor* const t = End::at(net, i);
    // Null sizes leave the old ones in place.
    if (t && dims) storeSizes(dims, 5, t->dims);
}
template <class End>
void setAlign(Net* net, uint32_t i, const int32_t* align) {
    TensorDescriptor* const t = End::at(net, i);
    if (t && align) storeSizes(align, 4, t->align);
}
// For a wrong index 1 here and 0 from zeroPoint, which together change no value.
template <class End>
float scale(Net* net, uint32_t i) {
    const TensorDescriptor* const t = End::at(net, i);
    return t ? t->scale : 1;
}
template <class End>
int32_t zeroPoint(Net* net, uint32_t i) {
    const TensorDescriptor* const t = End::at(net, i);
    return t ? t->zero_point : 0;
}
// Filled by position, so the order has to follow NetMethods::Ends. Both ends share the code and
// differ only in `End::at`.
template <class End>
constexpr NetMethods::Ends kEnds{set<End, &TensorDescriptor::data, uint64_t>,
                                 setShape<End>,
                                 setAlign<End>,
                                 set<End, &TensorDescriptor::data_type, uint32_t>,
                                 set<End, &TensorDescriptor::layout, uint32_t>,
                                 scale<End>,
                                 zeroPoint<End>};

// Answered from the descriptors here, without a call. 0 means that there is no such input.
int32_t inputShape(Net* net, uint32_t i, int32_t* out, int32_t capacity) {
    const TensorDescriptor* const t = Inputs::at(net, i);
    return t ? reportSizes(t->dims, out, capacity) : 0;
}

/// The processor works out the sizes of outputs.
int32_t outputShape(Net* handle, uint32_t i, int32_t* out, int32_t capacity) {
    RemoteNet& net = own(handle);
#pragma pack(push, 1)
    struct {
        uint64_t net;
        uint32_t there, back;
    } message{net.remote_net, count(net), count(net)};
#pragma pack(pop)
    uint32_t status = 0;
    const uint64_t bytes = count(net) * sizeof(TensorDescriptor);
    // The same array goes there and comes back, so the call overwrites the descriptors with the
    // processor's answer. Later runs send what it left.
    Buffer buffers[] = {
        {&message, sizeof message}, {net.tensors, bytes}, {&status, sizeof status}, {net.tensors, bytes}};
    if (invoke(Method::outputs, buffers) != 0) return 0;
    const TensorDescriptor* const t = Outputs::at(handle, i);
    return t ? reportSizes(t->dims, out, capacity) : 0;
}

NetStatus reserved(Net*, void*) { return NetStatus::unsupported; }
uint32_t query(const Net*, uint32_t) { return static_cast<uint32_t>(NetStatus::unsupported); }

}  // namespace

// Sizes go through `times` and `up`, where -1 marks a failure and stays -1 through all later
// steps; the end turns it into 0. As a product beyond INT_MAX becomes -1 at once, it never enters
// the next multiplication.
uint32_t bufferBytes(const TensorDescriptor& t) {
    constexpr uint32_t kBlocksOfImages = 22;
    // -1, and from there on too, for what isn't a size.
    const auto times = [](int64_t a, int64_t b) { return a < 0 || b < 0 || a * b > INT_MAX ? -1 : a * b; };
    // An alignment of 0 or 1 changes nothing; 5 with a unit of 8 gives 8.
    const auto up = [](int64_t x, int64_t unit) {
        return x < 0 || unit < 2 ? x : (x + unit - 1) / unit * unit;
    };
    const int64_t n = t.dims[0], c = t.dims[1], h = t.dims[2], w = t.dims[3];
    int64_t count = 0;
    if (t.layout == TOVN_LAYOUT_NCHW) {
        // Rows, planes and images are padded in turn. For sizes 1, 3, 4, 5 and alignments 8, 64,
        // 0: a row of 5 becomes 8, a plane of 32 becomes 64, and three planes give 192 elements.
        const int64_t plane = up(times(up(w, t.align[0]), h), t.align[1]);
        count = times(up(times(plane, c), t.align[2]), n);
    } else if (t.layout == TOVN_LAYOUT_NHWC) {
        // Channels lie within the row here, and align[0] plays no part: 3 channels by width 5 are
        // 15, which align[1] of 16 makes 16.
        count = times(up(times(up(times(c, w), t.align[1]), h), t.align[2]), n);
    } else if (t.layout == kBlocksOfImages) {
        // The number of images is rounded up to whole blocks, so 5 images take the room of 128.
        count = times(times(times(up(n, 128), c), h), w);
    }
    return static_cast<uint32_t>(std::max<int64_t>(times(count, elementBytes(t.data_type)), 0));
}

}  // namespace remote

// Filled by position, so the order has to follow NetMethods. constinit has it ready before any
// constructor of a global runs.
constinit const NetMethods kRemoteMethods{remote::create,
                                          remote::forward,
                                          remote::release,
                                          remote::kEnds<remote::Inputs>,
                                          remote::kEnds<remote::Outputs>,
                                          remote::reserved,
                                          remote::createShared,
                                          remote::inputShape,
                                          remote::outputShape,
                                          remote::query,
                                          nullptr};

}  // namespace tov::nn
