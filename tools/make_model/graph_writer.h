// Writes graphs for the network engine, with the engine's own functions: the model converter and tests use
// it.
//
//     GraphWriter w(kHost, 60);
//     const uint32_t in = w.input({1, 3, 320, 320});
//     const uint32_t conv = w.op(kConvType, {in}, {{{16, 3, 3, 3}, weights}});
//     w.record<ConvOp>(conv).num_output = 16;
//     w.output(w.top(conv));
//     const Model model = w.finish();
//
// Records must be complete before finish(), which works out all sizes and plans the memory. Misuse ends the
// program with a message.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "nn/graph/ops.h"
#include "nn/registry.h"

namespace tov::nn {

/// The two buffers that make a network.
struct Model {
    std::vector<uint8_t> graph, weights;
};

/// N, C, H, W, D
using Shape = std::array<int32_t, 5>;

struct Constant {
    Shape dims;
    uint32_t type = kFloat32;
    std::vector<uint8_t> bytes;
    float scale = 1;
    int32_t zeroPoint = 0;
    uint32_t layout = 0;  ///< 2 for one number for each channel, where operators take several forms

    template <class T>
    static Constant of(const Shape& dims, const std::vector<T>& values, uint32_t type) {
        const auto* const data = reinterpret_cast<const uint8_t*>(values.data());
        return {dims, type, {data, data + values.size() * sizeof(T)}};
    }
    static Constant floats(const Shape& dims, const std::vector<float>& values) {
        return of(dims, values, kFloat32);
    }
};

class GraphWriter {
  public:
    /// Weights start with `weights`, if a model shares those of another one: constants that are there already
    /// aren't stored again.
    GraphWriter(uint32_t device, uint64_t modelId, std::vector<uint8_t> weights = {});

    /// Appends an operator with `outputs` tensors of a type; returns its offset.
    uint32_t op(uint32_t type, const std::vector<uint32_t>& inputs,
                const std::vector<Constant>& constants = {}, uint32_t outputs = 1,
                uint32_t dataType = kFloat32);
    template <class Op>
    Op& record(uint32_t op) {
        return *at<Op>(net_, op);
    }
    uint32_t top(uint32_t op, uint32_t i = 0) { return listAt(net_, record<TovN_Op_Stru>(op).tops, i); }
    TovN_Blob_Stru& tensor(uint32_t offset) { return *at<TovN_Blob_Stru>(net_, offset); }

    /// An Input operator; returns its tensor.
    uint32_t input(const Shape& dims, uint32_t dataType = kFloat32);
    /// An Output operator; returns its offset.
    uint32_t output(uint32_t tensor);

    TovN_Net_Stru* net() { return net_; }

    /// Has another class than the usual one run an operator on the device.
    void useClass(uint32_t op, uint32_t classId) { chosen_.push_back({op, classId}); }

    /// `scratch` is working memory for operators, in bytes.
    Model finish(uint32_t scratch = 0);
    /// The same for tensors that have their sizes already, whether they fit the operators or not.
    Model finishAsSized(uint32_t scratch = 0);

  private:
    bool onDevice() const { return net_->device_type == kOpenCl || net_->device_type == kVulkan; }
    uint32_t place(const Constant& constant);
    void planMemory();
    void forgetRun();

    std::vector<uint64_t> buffer_;
    TovN_Net_Stru* net_;
    TovN_Env_Stru env_;  ///< doesn't open the device
    std::vector<uint8_t> weights_;
    std::vector<std::array<uint32_t, 2>> chosen_;
};

}  // namespace tov::nn
