// The models that are linked in, by number.
#include "nn/models/models.h"

#include <mutex>

#include "segmentation/seg_engine.h"

std::array<SegDataGetter, kModelNumbers> g_init_func_list{};

namespace {

// Only pointers are copied, so the linked data must outlive the specs and models made from it.
NetworkData dataOf(const tov::nn::LinkedModel& m) { return {m.graph, m.graphSize, m.weights, m.weightSize}; }

/// Both networks tell people from the rest, at the size of their input.
template <int id, int side>
EngineSpec* peopleModel(EngineSpec* spec) {
    const uint32_t device = tov::nn::preferredDevice();
    // Checked before anything is written, so a caller that gets null has its spec unchanged.
    if (!tov::nn::linkedModel(id, device).graph) return nullptr;
    spec->type = EngineType::plain;
    spec->modelCount = 1;
    spec->inputHeight = spec->inputWidth = spec->outputHeight = spec->outputWidth = side;
    spec->outputChannels = 2;
    ModelEntry& model = spec->models[0];
    static_cast<NetworkData&>(model) = dataOf(tov::nn::linkedModel(id, device));
    // On kNeon itself the spare stays empty, and BrioModel then tries nothing else.
    if (device != tov::nn::kNeon) model.spare = dataOf(tov::nn::linkedModel(id, tov::nn::kNeon));
    model.inputCount = model.outputCount = 1;
    // With mean 0 and scale 255, bytes 0 to 255 become 0 to 1.
    model.inputs[0] = {.height = side, .width = side, .channels = 3, .mean = {}, .scale = {255, 255, 255}};
    model.outputs[0] = {.height = side, .width = side, .channels = 2};
    return spec;
}

}  // namespace

void init_global_list() {
    static std::once_flag once;
    // Threads that come during the first call wait here until the entries are in.
    std::call_once(once, [] {
        g_init_func_list[35] = peopleModel<35, 320>;
        g_init_func_list[60] = peopleModel<60, 448>;
    });
}
