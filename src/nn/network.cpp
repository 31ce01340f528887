// The public functions: they check buffers and hand everything else to the net's front end.
#include "tovalin/network.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "nn/graph/net_methods.h"
#include "nn/registry.h"
#include "nn/validate.h"
#include "platform/log.h"

using namespace tov::nn;

// A const at namespace scope has internal linkage in C++ unless an earlier declaration says
// otherwise, so without this line the symbol wouldn't be exported.
extern "C" TOV_API const uint32_t g_Brio_Version[4];
// versionsMatch compares the first two numbers with those of graphs and weights. The last two play
// no part in that check and can change without turning old graphs away.
constinit const uint32_t g_Brio_Version[4] = {1, 2, 0, 145};

namespace {

using Net = TovN_Net_Stru;

constexpr uint32_t number(NetStatus s) { return static_cast<uint32_t>(s); }

Net* netOf(TovN_NetHandle* handle) { return reinterpret_cast<Net*>(handle); }

/// Null for what isn't a net.
const NetMethods* methodsOf(TovN_NetHandle* handle) {
    // The field holds the address as an integer, so 0 in it comes out as null too. make writes
    // that 0 before it calls create, so until methods are stored the net counts as missing.
    return handle ? reinterpret_cast<const NetMethods*>(netOf(handle)->net_methods) : nullptr;
}

/// f(methods, net), or `otherwise` without a net.
template <class T, class F>
T call(TovN_NetHandle* handle, T otherwise, F f) {
    const NetMethods* const methods = methodsOf(handle);
    return methods ? f(*methods, netOf(handle)) : otherwise;
}

/// The same for what ends with a status, which is invalid without a net.
template <class F>
NetStatus run(TovN_NetHandle* handle, F f, const char* name = __builtin_FUNCTION()) {
    const NetMethods* const methods = methodsOf(handle);
    return methods ? f(*methods, netOf(handle)) : tov::refuse(NetStatus::invalid, "there is no net", name);
}

// A default argument is evaluated at the place of the call, so `name` is the public function that
// refused, not this helper. run and make use the same trick.
uint32_t refuseOption(const char* name = __builtin_FUNCTION()) {
    return number(tov::refuse(NetStatus::invalid, "there is no option record, or no such bit", name));
}

/// Says what a host can have described wrongly. Devices and memory fail without its doing.
NetStatus explained(NetStatus status) {
    const char* const why =
        status == NetStatus::invalid       ? "the net isn't ready, or an input or output can't be used"
        : status == NetStatus::badShape    ? "the sizes of inputs and outputs don't fit the net"
        : status == NetStatus::unsupported ? "the net doesn't know this option, type or layout"
                                           : nullptr;
    // Statuses without a text, ok among them, go back as they came.
    return why ? tov::refuse(status, why, "TovN_Forward") : status;
}

using Ends = NetMethods::Ends;

// Serves the ten public setters: `end` picks the table of inputs or of outputs within the methods,
// and `setter` the function in that table. Without a net the value is dropped without a word, as
// the public setters return nothing.
template <class T>
void set(TovN_NetHandle* handle, Ends NetMethods::*end, void (*Ends::*setter)(Net*, uint32_t, T), uint32_t i,
         T value) {
    if (const NetMethods* const m = methodsOf(handle)) (m->*end.*setter)(netOf(handle), i, value);
}

/// What the graph and its weights begin with must agree, in the first two numbers with the engine too.
bool versionsMatch(const Net* graph, const uint8_t* weights) {
    // Eight bytes are the first two numbers of the version.
    const auto same = [](const void* version) { return std::memcmp(version, g_Brio_Version, 8) == 0; };
    // Weights begin with a version as well, and their 8 bytes from offset 16 must equal the
    // graph's 8 bytes from model_id on. That reads 24 bytes of the weights, so make compares their
    // size with kWeightHeader before it calls this. memcmp also spares the weights any need for
    // alignment here.
    return same(graph->version) && same(weights) && std::memcmp(&graph->model_id, weights + 16, 8) == 0;
}

/// Points the net at its workspace. Vector nets need theirs aligned, which takes a few of its bytes.
NetStatus takeWorkspace(const NetBuffers& buffers) {
    Net* const net = buffers.graph;
    // Drops an address left from an earlier use. It stays 0 if there is no workspace or if it
    // turns out too small.
    net->workspace_base = 0;
    // Whether it may be missing, or there, is up to the front end.
    if (!buffers.workspace || net->device_type == kDsp) return NetStatus::ok;
    const auto start = reinterpret_cast<uint64_t>(buffers.workspace);
    // Rounds up to a multiple of 16: a buffer at 0x1004 is used from 0x1010 on, which costs 12
    // bytes.
    const uint64_t first = net->device_type == kNeon ? (start + 15) / 16 * 16 : start;
    // The bytes skipped for alignment count too: with 12 of them and a workspace_size of 1000 the
    // buffer needs 1012 bytes.
    if (buffers.workspaceSize < static_cast<int64_t>(first - start) + net->workspace_size) {
        // The same shortage has another status for OpenCL nets, so a caller can't look for
        // noMemory alone.
        return net->device_type == kOpenCl ? NetStatus::badVersion : NetStatus::noMemory;
    }
    if (net->device_type == kOpenCl) {
        // Clears the whole buffer, including what lies beyond workspace_size.
        std::memset(buffers.workspace, 0, static_cast<size_t>(buffers.workspaceSize));
    }
    // The base lies 8 bytes before the first usable byte, as weight_base does for the weights, so
    // that byte has offset 8.
    net->workspace_base = first - 8;
    return NetStatus::ok;
}

using Create = decltype(NetMethods::create);

// Both ways to create a net end here and differ in the member of NetMethods that they pass. The
// checks build on each other: the buffers must hold the headers before versions are read, and the
// versions must match before the sizes in the graph's header are used. `*handle` isn't written
// before the records have been validated, so an earlier refusal leaves the caller's variable as it
// was.
NetStatus make(TovN_NetHandle** handle, const NetBuffers& buffers, Create NetMethods::*create,
               const char* call = __builtin_FUNCTION()) {
    constexpr int64_t kWeightHeader = 24;
    constexpr char kTooSmall[] = "the buffer of the graph or of the weights is too small",
                   kDamaged[] = "the graph is damaged";
    const auto refuse = [&](NetStatus status, const char* why) { return tov::refuse(status, why, call); };
    Net* const net = buffers.graph;
    if (!handle || !net || !buffers.weights) return refuse(NetStatus::invalid, tov::kNullArgument);
    if (buffers.graphSize < static_cast<int64_t>(sizeof *net) || buffers.weightSize < kWeightHeader)
        return refuse(NetStatus::noMemory, kTooSmall);
    const auto* const weights = static_cast<const uint8_t*>(buffers.weights);
    if (!versionsMatch(net, weights))
        return refuse(NetStatus::badVersion, "another version, or weights of another graph");
    // The graph itself says how much memory it needs while it runs, which can be more than the
    // bytes it was stored in. Callers learn the number from TovN_GetModelMemSize.
    if (buffers.graphSize < net->working_size || buffers.weightSize < net->weight_size)
        return refuse(NetStatus::noMemory, kTooSmall);
    if (!validHeader(net)) return refuse(NetStatus::invalid, kDamaged);

    // The last 8 bytes of the working memory describe the free block: where it begins and how long
    // it is. With a working_size of 1000 and a used_end of 600 they become 600 and 392. The
    // subtraction is unsigned, so used_end must not be greater than working_size - 8.
    uint32_t* const topBlock = at<uint32_t>(net, net->working_size - 8);
    topBlock[0] = net->used_end;
    topBlock[1] = net->working_size - 8 - net->used_end;
    // Addresses that the buffer may still hold from an earlier use must not be followed.
    net->net_methods = net->env = 0;
    net->weight_base = reinterpret_cast<uint64_t>(weights) - 8;
    // Comes before the search for methods, so a workspace that is too small is reported even if
    // nothing runs the graph's device.
    if (const NetStatus status = takeWorkspace(buffers); status != NetStatus::ok)
        return refuse(status, "the workspace is too small");

    // The device is the one stored in the graph. The device in an option record has no say here.
    const NetMethods* const methods = TovN_FindNetClass(net->device_type);
    if (!methods) return refuse(NetStatus::noDevice, "nothing runs graphs for this device");
    // Checks prepare the records, and the signal processor gets them as they are stored: with its own
    // classes.
    if (net->device_type != kDsp) {
        // These bits describe a running net, and a buffer that was used before can still have them
        // set.
        net->flags &= ~uint32_t{kOwnsWorkspace | kHasMemory | kHasScratch | kReady};
        // Sizes aren't trusted before the shape rules have seen them.
        net->flags |= kInputsChanged | kOutputsChanged | kShapesStale;
        const NetStatus status = validate(net, buffers.weightSize);
        // Only a damaged graph gets its text here; NN_TRY passes other failures on with their own
        // status.
        if (status == NetStatus::invalid) return refuse(status, kDamaged);
        NN_TRY(status);
    }
    *handle = reinterpret_cast<TovN_NetHandle*>(net);
    // create gets the address of this pointer and may put another one there, so the handle is
    // stored again afterwards. That happens on failure too: the status, not the handle, tells
    // whether the net can be used.
    Net* made = net;
    const NetStatus status = (methods->*create)(&made, buffers);
    *handle = reinterpret_cast<TovN_NetHandle*>(made);
    return status;
}

}  // namespace

// `size` is the size of the caller's block, which may be larger than the record known here. All of
// it is cleared and the size is kept in the record. The result is the block itself, so the caller
// still owns it; a block that is too small gives null and isn't touched.
TovN_Option* TovN_InitOption(void* block, uint32_t size) {
    if (!block || size < sizeof(TovN_Option)) return nullptr;
    std::memset(block, 0, size);
    auto* const option = static_cast<TovN_Option*>(block);
    option->size = size;
    option->device = kNeon;
    return option;
}

// Takes the number as it is, without checking that such a device exists.
uint32_t TovN_SetOptionDevice(TovN_Option* option, uint32_t device) {
    if (!option) return refuseOption();
    option->device = device;
    return 0;
}
// The mask has 256 bits in 32 bytes. Number 10, for example, is bit 2 of byte 1, so that byte is
// combined with 4.
uint32_t TovN_EnableOpBit(TovN_Option* option, uint32_t n) {
    if (!option || n > 255) return refuseOption();
    option->op_mask[n / 8] = static_cast<uint8_t>(option->op_mask[n / 8] | 1u << n % 8);
    return 0;
}
uint32_t TovN_DisableOpBit(TovN_Option* option, uint32_t n) {
    if (!option || n > 255) return refuseOption();
    // The inverted mask is as wide as an int, and the cast cuts the result back to its byte. For
    // 10, byte 1 keeps everything but the bit of value 4.
    option->op_mask[n / 8] = static_cast<uint8_t>(option->op_mask[n / 8] & ~(1u << n % 8));
    return 0;
}
uint32_t TovN_EnableFlag(TovN_Option* option) {
    if (!option) return refuseOption();
    option->flag = 1;
    return 0;
}
uint32_t TovN_DisableFlag(TovN_Option* option) {
    if (!option) return refuseOption();
    option->flag = 0;
    return 0;
}

// So many bytes from the start of a graph are enough for TovN_GetModelMemSize to read the three
// sizes in the header, before the rest is loaded.
uint32_t TovN_GetModelHeaderSize(void) { return sizeof(Net); }

// The answer is 0 for a missing header, an unknown kind and a device without methods alike, so a
// caller can't tell these from a size that really is 0.
uint32_t TovN_GetModelMemSize(const void* header, uint32_t kind) {
    const auto* const graph = static_cast<const Net*>(header);
    if (!graph) return 0;
    switch (kind) {
        case TOVN_GRAPH_SIZE:
            // What make demands of graphSize, so a buffer of this size passes that check.
            return graph->working_size;
        case TOVN_WEIGHT_SIZE:
            return graph->weight_size;
        case TOVN_WORKSPACE_SIZE:
            return graph->workspace_size;
        case 0x80000001:
        case 0x80000002:
        case 0x80000004:
        case 0x40000001: {
            // Kinds that the header has no field for are answered by the device's own front end.
            const NetMethods* const methods = TovN_FindNetClass(graph->device_type);
            return methods ? methods->query(graph, kind) : 0;
        }
        default:
            return 0;
    }
}

// The option record isn't read here. It has an effect through TovN_Forward, which hands it to the
// net on each run.
uint32_t TovN_CreateNet(TovN_NetHandle** net, void* graph, int64_t graphSize, const void* weights,
                        int64_t weightSize, void* workspace, int64_t workspaceSize, const TovN_Option*) {
    return number(make(net,
                       {static_cast<Net*>(graph), graphSize, weights, weightSize, workspace, workspaceSize},
                       &NetMethods::create));
}
// With a null workspace, takeWorkspace leaves workspace_base at 0, and memory is up to the
// device's create_with_workspace.
uint32_t TovN_CreateNetNoWorkspace(TovN_NetHandle** net, void* graph, int64_t graphSize, const void* weights,
                                   int64_t weightSize, const TovN_Option*) {
    return number(make(net, {static_cast<Net*>(graph), graphSize, weights, weightSize, nullptr, 0},
                       &NetMethods::create_with_workspace));
}

// A missing net is refused by run, and explained adds a text to what forward itself returns.
uint32_t TovN_Forward(TovN_NetHandle* handle, const TovN_Option* option) {
    return number(
        run(handle, [&](const NetMethods& m, Net* net) { return explained(m.forward(net, option)); }));
}
uint32_t TovN_ReleaseNet(TovN_NetHandle* handle) {
    return number(run(handle, [](const NetMethods& m, Net* net) { return m.release(net); }));
}

// The address travels as an integer, so the constant data of inputs and the writable data of
// outputs go through one type of setter.
void TovN_SetInputData(TovN_NetHandle* net, uint32_t i, const void* data) {
    set(net, &NetMethods::input, &Ends::set_data, i, reinterpret_cast<uint64_t>(data));
}
void TovN_SetInputShape(TovN_NetHandle* net, uint32_t i, const int32_t* dims) {
    set(net, &NetMethods::input, &Ends::set_shape, i, dims);
}
void TovN_SetInputParam4(TovN_NetHandle* net, uint32_t i, const int32_t* align) {
    set(net, &NetMethods::input, &Ends::set_param4, i, align);
}
void TovN_SetInputDataType(TovN_NetHandle* net, uint32_t i, uint32_t type) {
    set(net, &NetMethods::input, &Ends::set_data_type, i, type);
}
void TovN_SetInputLayout(TovN_NetHandle* net, uint32_t i, uint32_t layout) {
    set(net, &NetMethods::input, &Ends::set_layout, i, layout);
}
// Without a net the answers are 1 here and 0 for the zero point, the neutral pair: (q - 0) * 1
// leaves a number as it is.
float TovN_GetInputScale(TovN_NetHandle* handle, uint32_t i) {
    return call(handle, 1.0f, [&](const NetMethods& m, Net* net) { return m.input.scale(net, i); });
}
int32_t TovN_GetInputZeroPoint(TovN_NetHandle* handle, uint32_t i) {
    return call(handle, 0, [&](const NetMethods& m, Net* net) { return m.input.zero_point(net, i); });
}
// Without a net the result is 0 and `dims` isn't written.
int32_t TovN_GetInputShape(TovN_NetHandle* handle, uint32_t i, int32_t* dims, int32_t capacity) {
    return call(handle, 0,
                [&](const NetMethods& m, Net* net) { return m.input_shape(net, i, dims, capacity); });
}

void TovN_SetOutputData(TovN_NetHandle* net, uint32_t i, void* data) {
    set(net, &NetMethods::output, &Ends::set_data, i, reinterpret_cast<uint64_t>(data));
}
void TovN_SetOutputShape(TovN_NetHandle* net, uint32_t i, const int32_t* dims) {
    set(net, &NetMethods::output, &Ends::set_shape, i, dims);
}
void TovN_SetOutputParam4(TovN_NetHandle* net, uint32_t i, const int32_t* align) {
    set(net, &NetMethods::output, &Ends::set_param4, i, align);
}
void TovN_SetOutputDataType(TovN_NetHandle* net, uint32_t i, uint32_t type) {
    set(net, &NetMethods::output, &Ends::set_data_type, i, type);
}
void TovN_SetOutputLayout(TovN_NetHandle* net, uint32_t i, uint32_t layout) {
    set(net, &NetMethods::output, &Ends::set_layout, i, layout);
}
float TovN_GetOutputScale(TovN_NetHandle* handle, uint32_t i) {
    return call(handle, 1.0f, [&](const NetMethods& m, Net* net) { return m.output.scale(net, i); });
}
int32_t TovN_GetOutputZeroPoint(TovN_NetHandle* handle, uint32_t i) {
    return call(handle, 0, [&](const NetMethods& m, Net* net) { return m.output.zero_point(net, i); });
}
int32_t TovN_GetOutputShape(TovN_NetHandle* handle, uint32_t i, int32_t* dims, int32_t capacity) {
    return call(handle, 0,
                [&](const NetMethods& m, Net* net) { return m.output_shape(net, i, dims, capacity); });
}

uint32_t TovN_SetOpParam(TovN_NetHandle* handle, uint32_t id, const void* value, uint32_t type) {
    return number(run(handle, [&](const NetMethods& m, Net* net) {
        // This method is optional, so it has to be looked at before the call. The function's name
        // is spelled out because __builtin_FUNCTION would give the lambda's operator() here.
        if (!m.set_op_param)
            return tov::refuse(NetStatus::unsupported, "this net offers no numbers", "TovN_SetOpParam");
        m.set_op_param(net, id, value, type);
        // Says that the net takes numbers, not that it knew this id or type: nothing is reported
        // back from the call above.
        return NetStatus::ok;
    }));
}
uint32_t TovN_ReservedOp(TovN_NetHandle* handle, void* argument) {
    return number(run(handle, [&](const NetMethods& m, Net* net) { return m.reserved(net, argument); }));
}

// `version` must have room for four numbers and can't be null. It is returned so that the call can
// stand within an expression.
uint32_t* TovN_GetVersion(uint32_t version[4]) {
    std::copy(std::begin(g_Brio_Version), std::end(g_Brio_Version), version);
    return version;
}
