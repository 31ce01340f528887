// The object behind a handle of tovalin/segmentation.h, and the table of models that it is made from.
#pragma once

#include "segmentation/model.h"
#include "tovalin/toolkit/segmentation_tools.h"

/// How an engine uses its networks.
enum class EngineType : int32_t {
    plain = 0,
    withLastMask = 1,          ///< the last frame's mask is a second input
    withPrior = 3,             ///< a mask of faces is
    withLastMaskAndPrior = 4,  ///< both
    priorOnly = 5,             ///< these two have their mask, but no way to run
    lastMaskOnly = 6,
    instances = 7,  ///< a mask for each person
    matting = 9,    ///< two networks, the second one for the outline
    none = 10
};

struct EngineSpec {
    static constexpr int kMostModels = 8;

    EngineType type = EngineType::plain;
    int32_t modelCount = 0;
    int32_t inputHeight = 0, inputWidth = 0;
    int32_t outputHeight = 0, outputWidth = 0, outputChannels = 0;
    std::array<ModelEntry, kMostModels> models;
};

/// Fills `spec` and returns it, or null for a model that isn't linked in.
using SegDataGetter = EngineSpec* (*)(EngineSpec*);

/// By model number; null where there is none.
inline constexpr int kModelNumbers = 10000;
extern std::array<SegDataGetter, kModelNumbers> g_init_func_list;
/// Enters the models that are linked in; the first call does it.
void init_global_list();

struct SegEngine {
    SegEngine(PlatMemHandle memory, KSEG_MODEL id);

    SegStatus init();
    SegStatus uninit();

    SegStatus preprocess(const __tag_PXFR_OFFSCREEN* source, const __tag_rect* crop, int32_t rotation,
                         uint8_t* destination, int32_t interpolation) const;
    SegStatus postprocess(const uint8_t* mask, const __tag_rect* crop, int32_t rotation, uint8_t* destination,
                          int32_t interpolation, int32_t height, int32_t width) const;

    /// `scores` takes scoreCount() floats.
    SegStatus segment(const uint8_t* input, float* scores);
    /// For engines of type matting, whose input and output have one size.
    SegStatus segment_matting(const uint8_t* input, uint8_t* alpha);

    SegStatus get_softmask_from_logits(float* scores, uint8_t* mask, int32_t channel) const;
    SegStatus get_hardmask_from_logits(const float* scores, uint8_t* classes) const;
    SegStatus get_softmask_from_logits_inst(const float* planes, uint8_t* masks) const;

    SegStatus set_face_attention(const _tag_SEG_FACE_PARAM* faces);
    void forgetLastFrame();

    /// With the engine's memory.
    int32_t merge_hands2body(const uint8_t* const* hands, const __tag_rect* rects, int32_t handCount,
                             uint8_t* body, int32_t height, int32_t width, int32_t handThreshold,
                             float minArea) const {
        return Merge_Hands2bodyv2(memory, hands, rects, handCount, body, height, width, handThreshold,
                                  minArea);
    }
    int32_t remove_noportrait_areas(__tag_PXFR_OFFSCREEN* mask, const _tag_SEG_FACE_PARAM* faces,
                                    int32_t threshold) const {
        return Remove_Noportrait_Area(memory, mask, faces, threshold);
    }

    int64_t outputPixels() const { return int64_t{outputHeight} * outputWidth; }
    int64_t scoreCount() const;

    std::array<std::unique_ptr<Model<unsigned char>>, EngineSpec::kMostModels> models;
    EngineType type = EngineType::none;
    int32_t modelCount = 0;
    int32_t inputHeight = 0, inputWidth = 0;
    int32_t outputHeight = 0, outputWidth = 0, outputChannels = 0;
    KSEG_MODEL modelId = 0;
    PlatMemHandle memory = nullptr;
    int32_t instanceCount = 0;

  private:
    bool keepsLastMask() const;
    bool keepsPrior() const;
    SegStatus segmentWithMasks(const uint8_t* input, float* scores);
    SegStatus segmentInstances(const uint8_t* input, float* planes);
    void rememberMask(float* scores);

    bool ready_ = false;
    tov::Buf<uint8_t> lastMask_, prior_, packedInput_;
    tov::Buf<float> maskFeatures_, categories_;
};
