/*
 * Turns the caller's pixels into float planes in the output map, then shifts and scales them in
 * place. Separate planes are copied row by row, while interleaved bytes go through `spread`, which
 * resizes them first if the sizes differ and then has them converted. Both public forms run the
 * same `inputImage` and differ in the set of kernels they hand it. The first step that returns a
 * nonzero word ends the work, so the samples aren't normalised after a failure.
 */
#include "qcnn/input_image.h"

#include <algorithm>
#include <memory>

#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"
#include "tovalin/toolkit/qcnn.h"

namespace {

using tov::Form;

// `kOtherSize` answers wrong channel counts as well as sides below 1.
enum : uint32_t { kNoData = 578, kOtherSize = 580, kNoMemory = 0x1002, kOtherShape = 868 };

// Memory from `qcFastMalloc_Align16Byte_Sgl` has to go back through its own partner, not through
// `delete`. As a deleter this covers each way out of `spread`.
struct FreeAligned {
    void operator()(uint8_t* block) const { qcFastFree_Align16Byte_Sgl(block); }
};

/// What the caller doesn't give is 0, not what the last run left there.
template <class Sample>
void copyPlanes(const Sample* pixels, int32_t width, int32_t height, const QCNNIMG& out, Form form) {
    if (width != out.iImgWth || height != out.iImgHgt) {
        if (form == Form::vector)
            QCNN_LOG("Not Support QCNN_PIXEL_R_G_B with resize.(InW:%d, OutW:%d, InH:%d, OutH:%d) \n", width,
                     out.iImgWth, height, out.iImgHgt);
        else
            QCNN_LOG("Not Support QCNN_PIXEL_R_G_B with resize%s \n", sizeof(Sample) == 1 ? "" : ".");
        // Clears all planes with the gaps between them before the shared part is copied. With
        // equal sizes this isn't needed, because each row is overwritten in full.
        std::fill_n(out.pfImgData, int64_t{out.iImgChnl} * out.iImgPitch, 0.0f);
    }
    // The shared part starts at the top left. A source 5 wide and 4 high in a map 4 wide and 6
    // high gives 4 rows of 4 samples, and rows 4 and 5 stay 0.
    const int64_t rows = std::min(height, out.iImgHgt), columns = std::min(width, out.iImgWth);
    // Source planes follow each other without gaps, those of the map are `iImgPitch` apart. With
    // width 5 and height 4, row 2 of plane 1 starts at (1 * 4 + 2) * 5 = 30. Bytes become floats
    // of the same value, so 255 becomes 255.0.
    for (int64_t c = 0; c < out.iImgChnl; ++c)
        for (int64_t y = 0; y < rows; ++y)
            std::copy_n(pixels + (c * height + y) * width, columns,
                        out.pfImgData + c * out.iImgPitch + y * out.iImgWth);
}

/// Bytes of a pixel, and planes that the conversion writes; 0 for a layout that it doesn't know.
struct Interleaved {
    int32_t bytes, planes;
};
Interleaved interleaved(int32_t layout) {
    // The low 16 bits name the layout of the pixels, the high ones the layout to convert to, where
    // 0 means to keep the channels as they are.
    const int32_t given = layout & 0xFFFF, wanted = layout >> 16;
    const int32_t bytes = given == QCNN_PIXEL_RGB || given == QCNN_PIXEL_BGR ? 3
                          : given == QCNN_PIXEL_GRAY                         ? 1
                          : given == QCNN_PIXEL_RGBA                         ? 4
                                                                             : 0;
    // Without a wanted layout, each byte of a pixel gets its own plane, so RGBA gives 4. An
    // unknown given layout has `bytes` 0 in each of the branches, and that is the field `spread`
    // tests.
    if (wanted == 0) return {bytes, bytes};
    if (wanted == given) return {};
    if (wanted == QCNN_PIXEL_GRAY) return {bytes, 1};
    return wanted == QCNN_PIXEL_RGB || wanted == QCNN_PIXEL_BGR ? Interleaved{bytes, 3} : Interleaved{};
}

/// The kernels that the two forms of the layer differ in.
struct Kernels {
    Form form;
    // Taking the types from the portable kernels makes a vector kernel with another signature fail
    // to compile. The order of the members matters, as both public functions fill them by
    // position.
    decltype(&qcResizeU8_c_Sgl) resize;
    decltype(&qcImgPixFmtConverse_Sgl) convert;
    decltype(&qcSubMeanAndNorm_c_Sgl) normalise;
};

uint32_t spread(const uint8_t* pixels, int32_t channels, int32_t width, int32_t height, int32_t layout,
                const QCNNIMG& out, const Kernels& use) {
    const Interleaved known = interleaved(layout);
    if (!known.bytes) return 0;
    // The conversion reads and writes what the layout has, whatever the caller gives and the map wants.
    if (known.planes != out.iImgChnl || channels != known.bytes) return kOtherSize;
    // At equal size the conversion reads the caller's pixels directly and no buffer is needed.
    if (width == out.iImgWth && height == out.iImgHgt)
        return use.convert(pixels, width, height, layout, &out);
    // Counted in bytes: 3 channels and a pitch of 64 take 192. The pitch has to be at least width
    // times height of the map for the resized pixels to fit.
    const std::unique_ptr<uint8_t, FreeAligned> resized(static_cast<uint8_t*>(qcFastMalloc_Align16Byte_Sgl(
        static_cast<uint64_t>(channels) * static_cast<uint64_t>(out.iImgPitch))));
    if (!resized) return kNoMemory;
    const uint32_t word =
        use.resize(pixels, channels, width, height, resized.get(), out.iImgWth, out.iImgHgt);
    // Resizing comes first because it works on interleaved bytes; its result still has the
    // caller's layout, so `layout` stays valid for the conversion.
    return word ? word : use.convert(resized.get(), out.iImgWth, out.iImgHgt, layout, &out);
}

uint32_t inputImage(int32_t channels, int32_t width, int32_t height, const void* pixels, int32_t layout,
                    int32_t sample, const QCNNMEANNORM* meanNorm, const QCNNIMG* out, const Kernels& use) {
    // Only the sample pointers are tested here. `out` and `meanNorm` are read without a test, so
    // the caller has to supply both.
    if (!pixels || !out->pfImgData) return kNoData;
    if (channels < 1 || width < 1 || height < 1) return kOtherSize;
    // `copyPlanes` reads one source plane for each channel of the map, so fewer would take it past
    // the end of the pixels. Further source planes are ignored.
    if (layout == QCNN_PIXEL_R_G_B && channels < out->iImgChnl) return kOtherSize;
    if (layout == QCNN_PIXEL_R_G_B && sample == QCNN_SAMPLE_F32) {
        copyPlanes(static_cast<const float*>(pixels), width, height, *out, use.form);
    } else if (layout == QCNN_PIXEL_R_G_B && sample == QCNN_SAMPLE_U8) {
        copyPlanes(static_cast<const uint8_t*>(pixels), width, height, *out, use.form);
    } else {
        const auto* const bytes = static_cast<const uint8_t*>(pixels);
        if (const uint32_t word = spread(bytes, channels, width, height, layout, *out, use)) return word;
    }
    // Planes and interleaved pixels meet here, so the mean and norm refer to samples that are
    // already in the map.
    const uint32_t word = use.normalise(out, meanNorm);
    if (word) QCNN_LOG("qcSubMeanAndNorm_neon Err: %x \n", word);
    return word;
}

}  // namespace

uint32_t qcInpImgInter_c_Sgl(int32_t channels, int32_t width, int32_t height, const void* pixels,
                             int32_t layout, int32_t sample, const QCNNMEANNORM* meanNorm,
                             const QCNNIMG* out) {
    return inputImage(channels, width, height, pixels, layout, sample, meanNorm, out,
                      {Form::portable, qcResizeU8_c_Sgl, qcImgPixFmtConverse_Sgl, qcSubMeanAndNorm_c_Sgl});
}

uint32_t qcInpImgInter_neon_Sgl(int32_t channels, int32_t width, int32_t height, const void* pixels,
                                int32_t layout, int32_t sample, const QCNNMEANNORM* meanNorm,
                                const QCNNIMG* out) {
    return inputImage(
        channels, width, height, pixels, layout, sample, meanNorm, out,
        {Form::vector, qcResizeU8_neon_Sgl, qcImgPixFmtConverse_neon, qcSubMeanAndNorm_neon_Sgl});
}

uint32_t qcSubMeanAndNorm_c_Sgl(const QCNNIMG* map, const QCNNMEANNORM* meanNorm) {
    // Only shape 0, with one value for each channel, is handled; others are refused before a
    // sample changes.
    if (meanNorm->enMeanNormShape != 0) {
        QCNN_LOG("Mean Norm Data Shape Err: %d \n", meanNorm->enMeanNormShape);
        return kOtherShape;
    }
    // A flag counts only when it is exactly 1. The pointer that belongs to a flag that is off is
    // never read, so it may be null.
    const bool shift = meanNorm->iHasMean == 1, scale = meanNorm->iHasNorm == 1;
    if (!shift && !scale) return 0;
    const int32_t samples = map->iImgHgt * map->iImgWth;
    for (int64_t c = 0; c < map->iImgChnl; ++c) {
        float* const x = map->pfImgData + c * map->iImgPitch;
        // A missing half is replaced by the value that changes nothing, 0 or 1. With mean 128 and
        // norm 0.5, a sample of 200 becomes (200 - 128) * 0.5 = 36.
        const float mean = shift ? meanNorm->pfMean[c] : 0, norm = scale ? meanNorm->pfNorm[c] : 1;
        for (int32_t i = 0; i < samples; ++i) x[i] = (x[i] - mean) * norm;
    }
    return 0;
}

// Runs the same loop as the portable form, so the two give the same results.
uint32_t qcSubMeanAndNorm_neon_Sgl(const QCNNIMG* map, const QCNNMEANNORM* meanNorm) {
    return qcSubMeanAndNorm_c_Sgl(map, meanNorm);
}
