// A network with one operator of any kind, damaged anywhere: it's refused or runs, and touches no memory but
// its own.
#include <fuzzer/FuzzedDataProvider.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <tuple>
#include <vector>

#include "nn/env.h"
#include "nn/graph/op_classes.h"
#include "tools/make_model/graph_writer.h"
#include "tovalin/network.h"

using namespace tov::nn;
using Input = FuzzedDataProvider;

namespace {

constexpr Shape kSide{1, 8, 8, 8, 1};
constexpr int kSideCount = 8 * 8 * 8;

/// Operator types from 2 on with a class for outputs of this type.
std::vector<uint32_t> typesOf(uint32_t device, uint32_t dataType) {
    std::vector<uint32_t> types;
    GraphWriter w(device, 1);
    // classFor is given an operator record that lies in a net, so one operator of type 4 serves
    // for all of them; only the type passed beside it changes from call to call.
    const uint32_t relu = w.op(4, {w.input(kSide, dataType)}, {}, 1, dataType);
    for (uint32_t type = 2; type <= 102; ++type) {
        uint32_t id;
        // Asks about 2 to 87 without 22, and about 102; 88 to 101 are left out before classFor
        // sees them.
        const bool known = type < 88 ? type != 22 : type == 102;
        if (known &&
            backEndOf(device)->classFor(w.net(), w.record<TovN_Op_Stru>(relu), type, &id) == NetStatus::ok) {
            types.push_back(type);
        }
    }
    return types;
}

/// Those that cut take where as the sizes of a second input.
bool takesWindow(uint32_t type) { return type != 20 && takesSizesOnly(type, 1); }

/// Inputs with elements.
uint32_t inputsOf(uint32_t type) {
    switch (type) {
        case 9:    // Concat
        case 15:   // Eltwise
        case 20:   // Priorbox
        case 45:   // Unpooling
        case 50:   // Axpy
        case 59:   // EqualSelect
        case 102:  // MatMul
            return 2;
        case 51:  // DetectionOutput
        case 54:  // BilateralSlice
            return 3;
        default:
            return 1;
    }
}

Model modelOf(uint32_t device, uint32_t type, uint32_t dataType) {
    GraphWriter w(device, 1);
    std::vector<uint32_t> inputs;
    for (uint32_t i = 0; i < inputsOf(type); ++i) inputs.push_back(w.input(kSide, dataType));
    // For an operator with one input this lands at index 1, the index that takesWindow asks about.
    // The loop over inputsOf below doesn't reach it there, so it keeps these dims.
    if (takesWindow(type)) inputs.push_back(w.input({0, 2, 4, 3, 1}, dataType));
    const std::vector<float> weights(8 * 8, 0.25f), offsets(8, 1.0f);
    std::vector<Constant> constants(4, Constant::floats({8, 1, 1, 1, 1}, offsets));
    constants[0] = Constant::floats({8, 8, 1, 1, 1}, weights);
    // With kU8 the first two constants become 64 weight bytes of 3 and eight int32 offsets of 5;
    // the other two remain floats.
    if (dataType == kU8) {
        constants[0] = Constant::of({8, 8, 1, 1, 1}, std::vector<uint8_t>(64, 3), kU8);
        constants[1] = Constant::of({8, 1, 1, 1, 1}, std::vector<int32_t>(8, 5), kI32);
    }
    const uint32_t op = w.op(type, inputs, constants, 1, dataType);
    // Eight outputs agree with the 8 x 8 weights, the 8 offsets and the 8 channels of kSide.
    if (type == 2) w.record<ConvOp>(op).num_output = 8;
    for (uint32_t i = 0; i < inputsOf(type); ++i)
        std::copy(kSide.begin(), kSide.end(), w.tensor(inputs[i]).dims);
    std::copy(kSide.begin(), kSide.end(), w.tensor(w.top(op)).dims);
    w.output(w.top(op));
    // Without working memory behind the tensors the sanitizer sees who writes beyond them.
    return w.finishAsSized();
}

/// Writes numbers over the graph, most of them small and near each other.
void damage(Input& in, std::vector<uint8_t>& graph, size_t stored) {
    const int count = in.ConsumeIntegralInRange(0, 12);
    size_t at = 0;
    for (int i = 0; i < count; ++i) {
        // Either jumps to any whole word of the stored bytes or moves 4 to 32 bytes on from the
        // last place, capped at stored - 4 so that the four bytes copied stay inside. With stored
        // = 100, 88 plus 8 x 4 gives 120 and becomes 96.
        at = in.ConsumeBool() ? in.ConsumeIntegralInRange<size_t>(0, stored / 4 - 1) * 4
                              : std::min(at + in.ConsumeIntegralInRange<size_t>(1, 8) * 4, stored - 4);
        // A draw of 1 to 3 gives a small value from -2 to 20, a draw of 0 any int32.
        const int32_t value = in.ConsumeIntegralInRange(0, 3) ? in.ConsumeIntegralInRange(-2, 20)
                                                              : in.ConsumeIntegral<int32_t>();
        std::memcpy(graph.data() + at, &value, 4);
    }
}

void run(TovN_NetHandle* net, uint32_t inputs) {
    const std::vector<float> from(kSideCount, 0.5f);
    const int32_t align[] = {1, 1, 1, 1};
    for (uint32_t i = 0; i < inputs; ++i) {
        TovN_SetInputDataType(net, i, kFloat32);
        TovN_SetInputLayout(net, i, TOVN_LAYOUT_NCHW);
        TovN_SetInputParam4(net, i, align);
        TovN_SetInputShape(net, i, kSide.data());
        TovN_SetInputData(net, i, from.data());
    }
    TovN_SetOutputDataType(net, 0, kFloat32);
    TovN_SetOutputLayout(net, 0, TOVN_LAYOUT_NCHW);
    TovN_SetOutputParam4(net, 0, align);
    int32_t dims[5] = {1, 1, 1, 1, 1};
    const int32_t rank = TovN_GetOutputShape(net, 0, dims, 5);
    constexpr size_t kMost = 1 << 18;
    size_t count = 1;
    // Dims below 1 count as 1, and the loop stops once the product passes 262144, so the largest
    // step is 2^18 times an int32, which fits a 64-bit size_t. Dims of 1, 8, 8, 8, 1 give 512.
    for (int32_t i = 0; i < rank && count <= kMost; ++i) {
        count *= static_cast<size_t>(std::max(dims[i], 1));
    }
    if (count > kMost) return;
    // As much as a caller would provide.
    std::vector<float> to(count);
    TovN_SetOutputData(net, 0, to.data());
    // The second pass meets whatever state the first left in the net.
    for (int i = 0; i < 2; ++i) TovN_Forward(net, nullptr);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    const uint32_t device = in.ConsumeBool() ? kNeon : kHost, dataType = in.ConsumeBool() ? kU8 : kFloat32;
    static std::map<std::pair<uint32_t, uint32_t>, std::vector<uint32_t>> typesOfKind;
    // Filled on the first input of each device and data type and kept for the process, since
    // finding the types builds a graph and asks about each one.
    std::vector<uint32_t>& types = typesOfKind[{device, dataType}];
    if (types.empty()) types = typesOf(device, dataType);
    const uint32_t type = types[in.ConsumeIntegralInRange<size_t>(0, types.size() - 1)];
    static std::map<std::tuple<uint32_t, uint32_t, uint32_t>, Model> models;
    Model& model = models[{device, dataType, type}];
    if (model.graph.empty()) model = modelOf(device, type, dataType);

    // Damage goes to a copy, so the cached model stays intact for later inputs.
    std::vector<uint8_t> graph = model.graph;
    const size_t stored = graph.size();
    // The size is taken from the intact graph; bytes added beyond stored are zero, and damage
    // doesn't reach them.
    graph.resize(TovN_GetModelMemSize(model.graph.data(), TOVN_GRAPH_SIZE));
    damage(in, graph, stored);
    // A caller sees this before there is a net, and decides.
    if (TovN_GetModelMemSize(graph.data(), TOVN_WORKSPACE_SIZE) > 1 << 24) return 0;
    TovN_NetHandle* net = nullptr;
    const auto weightSize = static_cast<int64_t>(model.weights.size());
    if (TovN_CreateNetNoWorkspace(&net, graph.data(), static_cast<int64_t>(graph.size()),
                                  model.weights.data(), weightSize, nullptr) == 0) {
        run(net, inputsOf(type));
    }
    TovN_ReleaseNet(net);
    return 0;
}
