// One network of a segmentation engine: 8-bit images in, planes of floats out.
#pragma once

#include <array>
#include <memory>

#include "base/buf.h"
#include "segmentation/status.h"

/// One input or output of a network.
struct InoutBlobSpec {
    int32_t height = 320, width = 320, channels = 3;
    std::array<float, 4> mean{}, scale{};  ///< of inputs: (byte - mean) / scale
    bool probability = false;              ///< outputs: probabilities already, not scores
    bool raw = false;                      ///< inputs: bytes as they are

    int64_t pixels() const { return int64_t{height} * width; }
    int64_t size() const { return pixels() * channels; }
};

/// What is linked in for one network.
struct NetworkData {
    const uint8_t* graph = nullptr;
    int64_t graphSize = 0;
    const uint8_t* weights = nullptr;
    int64_t weightSize = 0;
};

struct ModelEntry : NetworkData {
    NetworkData spare;  ///< the same for another device, where that of the first can't run it
    int32_t inputCount = 0, outputCount = 0;
    std::array<InoutBlobSpec, 3> inputs, outputs;
};

enum class data_format { interleaved = 0, planar = 1 };

template <class Pixel>
class Model {
  public:
    explicit Model(const ModelEntry& entry) : entry_(entry) {}
    virtual ~Model() = default;

    virtual SegStatus init() = 0;
    /// As many inputs and outputs as the entry says, of the sizes that it says.
    virtual SegStatus forward(const Pixel* const* inputs, float* const* outputs, data_format layout) = 0;
    virtual SegStatus uninit() = 0;

    const InoutBlobSpec& input(int i) const { return entry_.inputs[static_cast<size_t>(i)]; }
    const InoutBlobSpec& output(int i) const { return entry_.outputs[static_cast<size_t>(i)]; }
    const ModelEntry& entry() const { return entry_; }

  protected:
    ModelEntry entry_;
};

struct TovN_NetHandle;

/// A model on the network engine.
template <class Pixel>
class BrioModel final : public Model<Pixel> {
  public:
    BrioModel(const ModelEntry& entry, PlatMemHandle memory) : Model<Pixel>(entry), memory_(memory) {}
    ~BrioModel() override { static_cast<void>(uninit()); }
    BrioModel(const BrioModel&) = delete;
    BrioModel& operator=(const BrioModel&) = delete;

    SegStatus init() override;
    SegStatus forward(const Pixel* const* inputs, float* const* outputs, data_format layout) override;
    SegStatus uninit() override;

  private:
    struct Network {
        TovN_NetHandle* handle = nullptr;
        tov::Buf<uint8_t> graph, workspace;
    };

    SegStatus make(const NetworkData& data);
    SegStatus makeSpare();
    SegStatus run(float* const* outputs);
    SegStatus makeInput(int index, const Pixel* image, data_format layout);

    PlatMemHandle memory_;
    Network net_;
    bool onSpare_ = false;  ///< or there is none
    /// Kept from call to call: a new address would make the engine prepare the network again.
    std::array<tov::Buf<float>, 3> tensors_;
};
