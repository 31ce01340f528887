/*
 * Turns a model number into an engine and runs its networks on prepared images. The constructor
 * copies the sizes from the model table, init() builds the networks and the mask buffers, and
 * segment() picks the way to run by type. Its scores then go to one of the get_ methods, which
 * make bytes of them. Between frames the engine keeps the last mask, the mask of faces and the
 * count of instances found, so the result of a call can depend on the calls before it.
 */
#include "segmentation/seg_engine.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "base/numeric.h"
#include "segmentation/solo.h"

using tov::Buf;

namespace {

constexpr int kMostInstances = 10;

/// What the mask of the last frame is made of, as the network was trained to see its own last answer.
struct LastMaskRule {
    KSEG_MODEL id;
    bool stretched;  ///< the probability of `channel`, stretched to 0..255
    int channel;
    uint8_t value;           ///< otherwise: for pixels where the second class is at least as likely
    bool withPrior = false;  ///< whether there is one where the network also takes a mask of faces
};
// `stretched` decides which field counts: with it `channel`, without it `value`. rememberMask()
// knows only two values, 127 and, for anything else, 255.
constexpr LastMaskRule kLastMaskRules[] = {{8000, true, 0, 0},
                                           {8001, true, 0, 0},
                                           {44, true, 1, 0},
                                           {1003, false, 0, 127},
                                           {957, false, 0, 127, true}};
constexpr LastMaskRule kUsualRule{0, false, 0, 255};

}  // namespace

// A number outside the table or without a getter leaves type none and no models, which init()
// reports as noModel. init_global_list() must have filled the table before.
SegEngine::SegEngine(PlatMemHandle memoryHandle, KSEG_MODEL id) : modelId(id), memory(memoryHandle) {
    EngineSpec spec;
    const SegDataGetter getter =
        id >= 0 && id < kModelNumbers ? g_init_func_list[static_cast<size_t>(id)] : nullptr;
    if (!getter || !getter(&spec)) return;
    type = spec.type;
    inputHeight = spec.inputHeight;
    inputWidth = spec.inputWidth;
    outputHeight = spec.outputHeight;
    outputWidth = spec.outputWidth;
    outputChannels = spec.outputChannels;
    modelCount = std::clamp(spec.modelCount, 0, EngineSpec::kMostModels);
    // A model that gets no memory stays null here, for init() to report.
    for (size_t i = 0; i < static_cast<size_t>(modelCount); ++i)
        models[i].reset(new (std::nothrow) BrioModel<unsigned char>(spec.models[i], memory));
}

// Decides whether init() makes the buffer. segmentWithMasks() chooses its inputs by type on its
// own, so a new type has to be entered in both.
bool SegEngine::keepsLastMask() const {
    return type == EngineType::withLastMask || type == EngineType::withLastMaskAndPrior ||
           type == EngineType::lastMaskOnly;
}
bool SegEngine::keepsPrior() const {
    return type == EngineType::withPrior || type == EngineType::withLastMaskAndPrior ||
           type == EngineType::priorOnly;
}

SegStatus SegEngine::init() {
    if (modelCount == 0) return SegStatus::noModel;
    // Matting takes a picture of the output's size, and preprocess() makes one of the input's.
    if (type == EngineType::matting && (inputWidth != outputWidth || inputHeight != outputHeight))
        return SegStatus::invalid;
    for (size_t i = 0; i < static_cast<size_t>(modelCount); ++i) {
        if (!models[i]) return SegStatus::noMemory;
        SEG_TRY(models[i]->init());
    }
    const int64_t pixels = int64_t{inputHeight} * inputWidth;
    // True when the buffer isn't wanted or was made, so the chain below stops at the first that
    // fails. The zeros matter: the first frame has no last mask, and prior_ may be read before any
    // faces are set.
    const auto zeroed = [&](bool wanted, auto& buffer, int64_t size) {
        if (wanted) buffer = std::decay_t<decltype(buffer)>::zeroed(size, memory);
        return !wanted || buffer;
    };
    const bool instances = type == EngineType::instances;
    // A network with one input takes the mask of faces as a fourth channel of the image, hence
    // four bytes a pixel.
    const bool packs = type == EngineType::withPrior && models[0]->entry().inputCount == 1;
    const bool done = zeroed(keepsLastMask(), lastMask_, pixels) && zeroed(keepsPrior(), prior_, pixels) &&
                      zeroed(packs, packedInput_, 4 * pixels) &&
                      zeroed(instances, maskFeatures_, models[0]->output(1).size()) &&
                      zeroed(instances, categories_, models[0]->output(0).size());
    ready_ = done;
    return done ? SegStatus::ok : SegStatus::noMemory;
}

SegStatus SegEngine::uninit() {
    ready_ = false;
    SegStatus status = SegStatus::ok;
    // Goes on after a failure, so that the other networks are released too; the last failure is
    // the one returned.
    for (auto& model : models)
        if (const SegStatus s = model ? model->uninit() : SegStatus::ok; s != SegStatus::ok) status = s;
    lastMask_ = {};
    prior_ = {};
    packedInput_ = {};
    maskFeatures_ = {};
    categories_ = {};
    return status;
}

int64_t SegEngine::scoreCount() const {
    if (type != EngineType::instances) return outputPixels() * outputChannels;
    // segmentInstances() writes planes of the network's mask size, which may differ from the
    // output's, so the greater counts: 80 x 80 against 320 x 320 makes 10 * 102400 floats.
    return kMostInstances * std::max(outputPixels(), models[0] ? models[0]->output(1).pixels() : 0);
}

SegStatus SegEngine::segment(const uint8_t* input, float* scores) {
    if (!input || !scores || !ready_) return SegStatus::invalid;
    switch (type) {
        case EngineType::plain:
            return models[0]->forward(&input, &scores, data_format::interleaved);
        case EngineType::withLastMask:
        case EngineType::withPrior:
        case EngineType::withLastMaskAndPrior:
            return segmentWithMasks(input, scores);
        case EngineType::instances:
            return segmentInstances(input, scores);
        default:
            return SegStatus::invalid;
    }
}

SegStatus SegEngine::segmentWithMasks(const uint8_t* input, float* scores) {
    const uint8_t* inputs[3] = {input};
    int count = 1;
    if (packedInput_) {
        for (int64_t i = 0; i < int64_t{inputHeight} * inputWidth; ++i) {
            // Pixel 2 takes input bytes 6 to 8 to packed bytes 8 to 10, and prior_[2] to byte 11.
            std::memcpy(&packedInput_[4 * i], input + 3 * i, 3);
            packedInput_[4 * i + 3] = prior_[i];
        }
        inputs[0] = packedInput_.data();
    } else {
        // The order is image, last mask, mask of faces, and the model's entry must list its inputs
        // that way.
        if (type != EngineType::withPrior) inputs[count++] = lastMask_.data();
        if (type != EngineType::withLastMask) inputs[count++] = prior_.data();
    }
    SEG_TRY(models[0]->forward(inputs, &scores, data_format::interleaved));
    // Reached only when the run succeeded, so a failed frame leaves the last mask as it was.
    rememberMask(scores);
    return SegStatus::ok;
}

void SegEngine::rememberMask(float* scores) {
    const auto* const known = std::find_if(std::begin(kLastMaskRules), std::end(kLastMaskRules),
                                           [&](const LastMaskRule& r) { return r.id == modelId; });
    const LastMaskRule& rule = known == std::end(kLastMaskRules) ? kUsualRule : *known;
    // Engines that take both masks keep the last one unchanged unless the rule has withPrior.
    if (type != EngineType::withLastMask && !(type == EngineType::withLastMaskAndPrior && rule.withPrior))
        return;
    const int32_t width = std::min(inputWidth, outputWidth), height = std::min(inputHeight, outputHeight);
    if (rule.stretched) {
        SegClf2Mask(scores, width, height, lastMask_.data(), rule.channel);
    } else if (rule.value == 127) {
        PreMaskAdjust_old(scores, width, height, lastMask_.data());
    } else {
        PreMaskAdjust(scores, width, height, lastMask_.data());
    }
}

SegStatus SegEngine::segmentInstances(const uint8_t* input, float* planes) {
    // Cleared first, so that a failed run doesn't leave the count of the frame before.
    instanceCount = 0;
    float* const outputs[] = {categories_.data(), maskFeatures_.data()};
    SEG_TRY(models[0]->forward(&input, outputs, data_format::interleaved));
    const InoutBlobSpec &grid = models[0]->output(0), &mask = models[0]->output(1);
    Solo::Instances found;
    SEG_TRY(Solo::solo_get_instance(maskFeatures_.data(), categories_.data(), mask.height, mask.width,
                                    grid.height,
                                    {.categories = 1,
                                     .categoryScore = 0.5f,
                                     .finalScore = 0.7f,
                                     .candidates = 500,
                                     .instances = kMostInstances,
                                     .maskThreshold = 0.5f},
                                    memory, found));
    instanceCount = found.count;
    // Found cells needn't be neighbours, so their planes are closed up: cells 7 and 40 become
    // planes 0 and 1.
    for (int i = 0; i < found.count; ++i)
        std::memcpy(planes + i * mask.pixels(), &maskFeatures_[found.cells[i] * mask.pixels()],
                    static_cast<size_t>(mask.pixels()) * sizeof(float));
    return SegStatus::ok;
}

SegStatus SegEngine::get_softmask_from_logits(float* scores, uint8_t* mask, int32_t channel) const {
    if (!scores || !mask || outputChannels < 1 || !models[0]) return SegStatus::invalid;
    // The softmax works in place, so `scores` holds probabilities afterwards and shouldn't be
    // passed in again as scores.
    if (!models[0]->output(0).probability &&
        adpseg_softmax_floatout(memory, scores, outputWidth, outputHeight, outputChannels, 0) != 0) {
        return SegStatus::noMemory;
    }
    // Wraps any channel into range, negative ones from the end: of 2 channels, -1 gives (-1 + 2) %
    // 2 = 1.
    const int32_t plane = (channel % outputChannels + outputChannels) % outputChannels;
    const float* const from = scores + plane * outputPixels();
    for (int64_t i = 0; i < outputPixels(); ++i) mask[i] = tov::truncSat<uint8_t>(from[i] * 255);
    return SegStatus::ok;
}

SegStatus SegEngine::get_hardmask_from_logits(const float* scores, uint8_t* classes) const {
    return static_cast<SegStatus>(argmax(scores, classes, outputWidth, outputHeight, outputChannels));
}

SegStatus SegEngine::get_softmask_from_logits_inst(const float* planes, uint8_t* masks) const {
    if (!planes || !masks) return SegStatus::invalid;
    // Instances come in the network's mask size, one plane after another, and leave in the
    // output's size, so `masks` needs instanceCount * outputPixels() bytes.
    const bool resizes = type == EngineType::instances;
    const int32_t height = resizes ? models[0]->output(1).height : outputHeight,
                  width = resizes ? models[0]->output(1).width : outputWidth;
    const int64_t pixels = int64_t{height} * width;
    const auto bytes = Buf<uint8_t>::alloc(pixels, memory);
    if (!bytes) return SegStatus::noMemory;
    for (int i = 0; i < instanceCount; ++i) {
        uint8_t* const mask = masks + i * outputPixels();
        for (int64_t p = 0; p < pixels; ++p) bytes[p] = tov::truncSat<uint8_t>(planes[i * pixels + p] * 255);
        SEG_TRY(static_cast<SegStatus>(Gray_Resize_bilinear_buffer(memory, bytes.data(), width, height, mask,
                                                                   outputWidth, outputHeight)));
    }
    return SegStatus::ok;
}

SegStatus SegEngine::set_face_attention(const _tag_SEG_FACE_PARAM* faces) {
    if (!faces) return SegStatus::invalid;
    // No buffer means that the model takes no faces or isn't initialised; either way the call does
    // nothing and returns ok.
    if (!prior_) return SegStatus::ok;
    return static_cast<SegStatus>(
        adpseg_attention(faces->rects, inputWidth, inputHeight, faces->count, prior_.data()));
}

// The mask of faces is left alone: it lasts until set_face_attention() writes it again.
void SegEngine::forgetLastFrame() { std::fill(lastMask_.begin(), lastMask_.end(), uint8_t{0}); }
