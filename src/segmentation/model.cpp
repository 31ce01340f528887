#include "segmentation/model.h"

#include <algorithm>
#include <cstring>

#include "tovalin/network.h"

namespace {

using tov::Buf;

SegStatus fromNetwork(uint32_t status) { return static_cast<SegStatus>(status); }

constexpr uint32_t kFloat32 = 20, kPlanar = 0, kOptionBytes = 64, kPortable = 1;

/// As much of the linked data as fits; the engine may want room behind it.
Buf<uint8_t> workingCopy(const uint8_t* data, int64_t size, uint32_t wanted, PlatMemHandle memory) {
    Buf<uint8_t> copy = Buf<uint8_t>::zeroed(wanted, memory);
    if (copy) std::memcpy(copy.data(), data, static_cast<size_t>(std::min<int64_t>(size, wanted)));
    return copy;
}

}  // namespace

template <class Pixel>
SegStatus BrioModel<Pixel>::init() {
    const ModelEntry& e = this->entry_;
    const uint32_t headerBytes = TovN_GetModelHeaderSize();
    if (!e.graph || !e.weights || e.graphSize < headerBytes || headerBytes == 0) return SegStatus::invalid;
    Buf<uint8_t> header = workingCopy(e.graph, e.graphSize, headerBytes, memory_);
    if (!header) return SegStatus::modelMemory;
    const uint32_t graphBytes = TovN_GetModelMemSize(header.data(), 1);
    const uint32_t weightBytes = TovN_GetModelMemSize(header.data(), 2);
    const uint32_t workspaceBytes = TovN_GetModelMemSize(header.data(), 3);

    graph_ = workingCopy(e.graph, e.graphSize, graphBytes, memory_);
    weights_ = workingCopy(e.weights, e.weightSize, weightBytes, memory_);
    if (workspaceBytes != 0) workspace_ = Buf<uint8_t>::alloc(workspaceBytes, memory_);
    options_ = Buf<uint8_t>::alloc(kOptionBytes, memory_);
    if (!graph_ || !weights_ || (workspaceBytes != 0 && !workspace_) || !options_)
        return SegStatus::modelMemory;
    TovN_InitOption(options_.data(), kOptionBytes);
    SEG_TRY(fromNetwork(TovN_SetOptionDevice(options_.data(), kPortable)));
    SEG_TRY(fromNetwork(TovN_CreateNet(&net_, graph_.data(), graphBytes, weights_.data(), weightBytes,
                                       workspace_.data(), workspaceBytes, nullptr)));
    ready_ = true;
    return SegStatus::ok;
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
        const Pixel* const from = together ? image + c : image + c * pixels;
        const int64_t step = together ? spec.channels : 1;
        float* const to = tensor.data() + c * pixels;
        for (int64_t p = 0; p < pixels; ++p) to[p] = (static_cast<float>(from[p * step]) - mean) / scale;
    }
    return SegStatus::ok;
}

template <class Pixel>
SegStatus BrioModel<Pixel>::forward(const Pixel* const* inputs, float* const* outputs, data_format layout) {
    if (!inputs || !outputs || !ready_ ||
        (layout != data_format::interleaved && layout != data_format::planar))
        return SegStatus::invalid;
    const int32_t noPadding[] = {1, 1, 1, 1};
    for (int i = 0; i < this->entry_.inputCount; ++i) {
        SEG_TRY(makeInput(i, inputs[i], layout));
        const auto index = static_cast<uint32_t>(i);
        TovN_SetInputParam4(net_, index, noPadding);
        TovN_SetInputData(net_, index, tensors_[index].data());
        TovN_SetInputDataType(net_, index, kFloat32);
        TovN_SetInputLayout(net_, index, kPlanar);
    }
    for (int i = 0; i < this->entry_.outputCount; ++i) {
        const auto index = static_cast<uint32_t>(i);
        TovN_SetOutputParam4(net_, index, noPadding);
        TovN_SetOutputData(net_, index, outputs[i]);
        TovN_SetOutputDataType(net_, index, kFloat32);
        TovN_SetOutputLayout(net_, index, kPlanar);
    }
    return fromNetwork(TovN_Forward(net_, options_.data()));
}

template <class Pixel>
SegStatus BrioModel<Pixel>::uninit() {
    SegStatus status = SegStatus::ok;
    if (net_) status = fromNetwork(TovN_ReleaseNet(net_));
    net_ = nullptr;
    ready_ = false;
    graph_ = {};
    weights_ = {};
    workspace_ = {};
    options_ = {};
    for (Buf<float>& t : tensors_) t = {};
    return status;
}

template class BrioModel<unsigned char>;
