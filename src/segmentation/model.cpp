/*
 * Runs one network on the engine, with a second one for another device to fall back on. init()
 * builds the first and turns to the spare when that fails; forward() does the same when the first
 * is built but doesn't run. Each call converts the images into float tensors, hands the engine
 * their addresses and those of the outputs, and runs. init() must come before forward(), and
 * uninit() undoes it.
 */
#include "segmentation/model.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tovalin/network.h"

namespace {

using tov::Buf;

constexpr uint32_t kFloat32 = 20, kPlanes = 0;

SegStatus fromNetwork(uint32_t status) { return static_cast<SegStatus>(status); }

}  // namespace

template <class Pixel>
SegStatus BrioModel<Pixel>::init() {
    // Without a spare this is true from the start, so neither init() nor forward() looks for one.
    onSpare_ = !this->entry_.spare.graph;
    const SegStatus status = make(this->entry_);
    return status == SegStatus::ok || onSpare_ ? status : makeSpare();
}

template <class Pixel>
SegStatus BrioModel<Pixel>::makeSpare() {
    SEG_TRY(make(this->entry_.spare));
    // Set after make(), so that a spare that can't be built leaves the flag false and a later
    // failing run tries again.
    onSpare_ = true;
    return SegStatus::ok;
}

/// The network that there was stays until the new one stands: without memory for that, the next call needs
/// it.
template <class Pixel>
SegStatus BrioModel<Pixel>::make(const NetworkData& e) {
    if (!e.graph || !e.weights || e.graphSize < TovN_GetModelHeaderSize()) return SegStatus::invalid;
    const uint32_t graphBytes = TovN_GetModelMemSize(e.graph, TOVN_GRAPH_SIZE);
    const uint32_t workspaceBytes = TovN_GetModelMemSize(e.graph, TOVN_WORKSPACE_SIZE);

    // The engine runs the graph in place and needs room behind it.
    Network fresh{nullptr, Buf<uint8_t>::zeroed(graphBytes, memory_), {}};
    if (workspaceBytes != 0) fresh.workspace = Buf<uint8_t>::alloc(workspaceBytes, memory_);
    if (!fresh.graph || (workspaceBytes != 0 && !fresh.workspace)) return SegStatus::modelMemory;
    // The smaller size bounds the copy on both sides: a graph of 1000 bytes in a buffer of 1200
    // leaves the last 200 zero.
    std::memcpy(fresh.graph.data(), e.graph, static_cast<size_t>(std::min<int64_t>(e.graphSize, graphBytes)));
    const SegStatus status =
        fromNetwork(TovN_CreateNet(&fresh.handle, fresh.graph.data(), graphBytes, e.weights, e.weightSize,
                                   fresh.workspace.data(), workspaceBytes, nullptr));
    // After the swap `fresh` holds the old network, so the next line releases that one. Its
    // buffers go at the end of the function, after the handle that works in them.
    if (status == SegStatus::ok) std::swap(net_, fresh);
    if (fresh.handle) TovN_ReleaseNet(fresh.handle);
    return status;
}

template <class Pixel>
SegStatus BrioModel<Pixel>::makeInput(int index, const Pixel* image, data_format layout) {
    const InoutBlobSpec& spec = this->input(index);
    Buf<float>& tensor = tensors_[static_cast<size_t>(index)];
    if (!tensor) tensor = Buf<float>::alloc(spec.size(), memory_);
    if (!tensor) return SegStatus::modelMemory;
    const int64_t pixels = spec.pixels();
    const bool together = layout == data_format::interleaved;
    for (int c = 0; c < spec.channels; ++c) {
        const float mean = spec.raw ? 0 : spec.mean[static_cast<size_t>(c)];
        const float scale = spec.raw ? 1 : spec.scale[static_cast<size_t>(c)];
        // With 3 channels and 100 pixels, channel 1 of pixel 2 is read at 1 + 2 * 3 = 7 when
        // interleaved and at 100 + 2 = 102 when planar; it is written to 102 either way.
        const Pixel* const from = together ? image + c : image + c * pixels;
        const int64_t step = together ? spec.channels : 1;
        float* const to = tensor.data() + c * pixels;
        for (int64_t p = 0; p < pixels; ++p) to[p] = (static_cast<float>(from[p * step]) - mean) / scale;
    }
    return SegStatus::ok;
}

template <class Pixel>
SegStatus BrioModel<Pixel>::forward(const Pixel* const* inputs, float* const* outputs, data_format layout) {
    if (!inputs || !outputs || !net_.handle ||
        (layout != data_format::interleaved && layout != data_format::planar))
        return SegStatus::invalid;
    for (int i = 0; i < this->entry_.inputCount; ++i) SEG_TRY(makeInput(i, inputs[i], layout));
    const SegStatus status = run(outputs);
    if (status == SegStatus::ok || onSpare_) return status;
    // Some drivers take a network, and refuse to run it.
    SEG_TRY(makeSpare());
    // The tensors are still filled, and run() gives their addresses to the new handle, so nothing
    // is converted again.
    return run(outputs);
}

template <class Pixel>
SegStatus BrioModel<Pixel>::run(float* const* outputs) {
    const int32_t noPadding[] = {1, 1, 1, 1};
    TovN_NetHandle* const net = net_.handle;
    for (int i = 0; i < this->entry_.inputCount; ++i) {
        const auto index = static_cast<uint32_t>(i);
        TovN_SetInputParam4(net, index, noPadding);
        TovN_SetInputData(net, index, tensors_[index].data());
        TovN_SetInputDataType(net, index, kFloat32);
        TovN_SetInputLayout(net, index, kPlanes);
    }
    for (int i = 0; i < this->entry_.outputCount; ++i) {
        const auto index = static_cast<uint32_t>(i);
        TovN_SetOutputParam4(net, index, noPadding);
        TovN_SetOutputData(net, index, outputs[i]);
        TovN_SetOutputDataType(net, index, kFloat32);
        TovN_SetOutputLayout(net, index, kPlanes);
    }
    return fromNetwork(TovN_Forward(net, nullptr));
}

template <class Pixel>
SegStatus BrioModel<Pixel>::uninit() {
    // The handle goes before the buffers that its graph runs in. A second call finds none and
    // returns ok.
    const SegStatus status = net_.handle ? fromNetwork(TovN_ReleaseNet(net_.handle)) : SegStatus::ok;
    net_ = {};
    for (Buf<float>& t : tensors_) t = {};
    return status;
}

template class BrioModel<unsigned char>;
