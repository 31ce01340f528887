// Soft outlines in two steps: a coarse network finds the band that the outline runs through, a second one
// measures how much of each pixel there belongs to the person.
#include <algorithm>
#include <cstring>

#include "base/numeric.h"
#include "segmentation/seg_engine.h"
#include "tovalin/toolkit/filter.h"

using tov::Buf;

namespace {

// The marks of a trimap, with 0 for the background. Bilinear resizing mixes them, so later steps
// test for ranges and not for these exact values.
constexpr uint8_t kSure = 255, kUnsure = 127;

// The image functions return plain numbers, and this cast relies on SegStatus using the same
// numbers for the same outcomes.
SegStatus imageStatus(int32_t status) { return static_cast<SegStatus>(status); }

/// Where people are at the size of the coarse network.
SegStatus coarseTrimap(SegEngine& engine, const uint8_t* input, uint8_t* trimap) {
    const InoutBlobSpec& spec = engine.models[0]->input(0);
    const int64_t pixels = spec.pixels();
    const auto small = Buf<uint8_t>::alloc(3 * pixels, engine.memory),
               soft = Buf<uint8_t>::alloc(pixels, engine.memory);
    // Two scores for each pixel, one for each of the two classes.
    const auto scores = Buf<float>::alloc(2 * pixels, engine.memory);
    if (!small || !soft || !scores) return SegStatus::noMemory;
    // The input is read at the engine's output size and reduced to what the coarse network takes.
    SEG_TRY(
        imageStatus(RGB2RGB_Resize_area_buffer(engine.memory, input, engine.outputWidth, engine.outputHeight,
                                               small.data(), spec.width, spec.height)));
    const uint8_t* const inputs[] = {small.data()};
    float* const outputs[] = {scores.data()};
    SEG_TRY(engine.models[0]->forward(inputs, outputs, data_format::interleaved));
    // Works in place and has to come before the scaling below, which needs shares from 0 to 1 and
    // not raw scores.
    adpseg_softmax_floatout(engine.memory, scores.data(), spec.width, spec.height, 2, 0);
    // The second half of the buffer holds the person's share, the first half that of the
    // background.
    for (int64_t i = 0; i < pixels; ++i) soft[i] = tov::truncSat<uint8_t>(scores[pixels + i] * 255);
    // Above 235 is sure, above 40 possible. Three rounds each of erosion and dilation then widen
    // the unsure band by up to three pixels on either side.
    return imageStatus(get_trimap_from_softmask(soft.data(), trimap, spec.height, spec.width, 235, 40, 3, 3));
}

/// The share of the person in each pixel of `roi`, at the size of the second network.
SegStatus alphaIn(SegEngine& engine, const uint8_t* input, const uint8_t* trimap, const __tag_rect& roi,
                  uint8_t* alpha) {
    const InoutBlobSpec& spec = engine.models[1]->input(0);
    const int64_t pixels = spec.pixels();
    const auto colour = Buf<uint8_t>::alloc(3 * pixels, engine.memory);
    const auto share = Buf<float>::alloc(pixels, engine.memory);
    if (!colour || !share) return SegStatus::noMemory;
    // `alpha` has two roles: here it receives the cropped trimap, which is the network's first
    // input, and below the unsure part of it is replaced by the result. Both crops use the same
    // roi and size, so their pixels correspond.
    SEG_TRY(imageStatus(Gray_Crop_Resize_bilinear_buffer(engine.memory, trimap, engine.outputWidth,
                                                         engine.outputHeight, alpha, spec.width, spec.height,
                                                         &roi)));
    SEG_TRY(imageStatus(RGB2RGB_Crop_Resize_area_buffer(engine.memory, input, engine.outputWidth,
                                                        engine.outputHeight, colour.data(), spec.width,
                                                        spec.height, &roi)));
    // The trimap comes first and the colours second; the order must match the inputs of the model.
    const uint8_t* const inputs[] = {alpha, colour.data()};
    float* const outputs[] = {share.data()};
    SEG_TRY(engine.models[1]->forward(inputs, outputs, data_format::interleaved));
    // Only the values between the extremes are replaced. Where the trimap says 0 or 255, the
    // network's answer is ignored.
    for (int64_t i = 0; i < pixels; ++i)
        if (alpha[i] > 0 && alpha[i] < kSure) alpha[i] = tov::truncSat<uint8_t>(share[i] * 255);
    return SegStatus::ok;
}

}  // namespace

// Splits a soft mask into sure, unsure and background. Returns 2 for missing pointers or a side
// below 2, and 4 when memory runs out.
int32_t get_trimap_from_softmask(const uint8_t* soft, uint8_t* trimap, int32_t height, int32_t width,
                                 int32_t high, int32_t low, int32_t erosions, int32_t dilations) {
    if (!soft || !trimap || height < 2 || width < 2) return 2;
    const int64_t pixels = int64_t{height} * width;
    const auto planes = Buf<uint8_t>::alloc(3 * pixels);
    if (!planes) return 4;
    // One allocation serves three planes of equal size, so there is a single failure to handle.
    // The scratch plane lets the filters below work in place.
    uint8_t *const sure = planes.data(), *const maybe = sure + pixels, *const scratch = maybe + pixels;
    for (int64_t i = 0; i < pixels; ++i) {
        // Both comparisons are strict: with high = 235, a value of 235 is only possible and 236 is
        // sure.
        sure[i] = soft[i] > high ? 255 : 0;
        maybe[i] = soft[i] > low ? 255 : 0;
    }
    // Growing the possible area and shrinking the sure one moves the two borders apart. The space
    // between them is the unsure band.
    for (int i = 0; i < dilations; ++i) qcvFilterDilate3x3u8(maybe, maybe, scratch, width, height);
    for (int i = 0; i < erosions; ++i) qcvFilterErode3x3u8(sure, sure, scratch, width, height);
    // `sure` must be tested first, because sure pixels normally lie in the possible area as well.
    for (int64_t i = 0; i < pixels; ++i) trimap[i] = sure[i] ? kSure : maybe[i] ? kUnsure : 0;
    return 0;
}

// Returns 1 if a box was found and 0 if not, which isn't a status as in the function above: 0 also
// stands for null arguments. All four ends are inclusive, so a single pixel at (5, 7) gives {5, 7,
// 5, 7}.
int32_t get_roi_from_trimap(const uint8_t* trimap, int32_t height, int32_t width, __tag_rect* roi) {
    if (!trimap || !roi) return 0;
    *roi = {width - 1, height - 1, 0, 0};
    int32_t found = 0;
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            // Values below 31 don't widen the box, so the faint rim left by resizing is ignored.
            if (trimap[int64_t{y} * width + x] < 31) continue;
            *roi = {std::min(roi->left, x), std::min(roi->top, y), std::max(roi->right, x),
                    std::max(roi->bottom, y)};
            found = 1;
        }
    }
    return found;
}

// Makes a coarse trimap, brings it to the output size, boxes in the people, refines that box with
// the second network and pastes it into an empty mask. `alpha` needs outputPixels() bytes.
SegStatus SegEngine::segment_matting(const uint8_t* input, uint8_t* alpha) {
    if (!input || !alpha || !ready_ || type != EngineType::matting || modelCount < 2)
        return SegStatus::invalid;
    const InoutBlobSpec &coarse = models[0]->input(0), &fine = models[1]->input(0);
    const auto small = Buf<uint8_t>::alloc(coarse.pixels(), memory),
               trimap = Buf<uint8_t>::alloc(outputPixels(), memory);
    if (!small || !trimap) return SegStatus::noMemory;
    SEG_TRY(coarseTrimap(*this, input, small.data()));
    SEG_TRY(imageStatus(Gray_Resize_bilinear_buffer(memory, small.data(), coarse.width, coarse.height,
                                                    trimap.data(), outputWidth, outputHeight)));
    // Cleared before the search for people, so a picture without any yields a mask of zeros and
    // the status ok. It also provides the 0 outside the box.
    std::memset(alpha, 0, static_cast<size_t>(outputPixels()));
    __tag_rect roi;
    if (!get_roi_from_trimap(trimap.data(), outputHeight, outputWidth, &roi)) return SegStatus::ok;

    // The box includes its ends, hence the + 1: from 10 to 19 is 10 pixels wide.
    const int32_t width = roi.right - roi.left + 1, height = roi.bottom - roi.top + 1;
    const auto share = Buf<uint8_t>::alloc(fine.pixels(), memory),
               part = Buf<uint8_t>::alloc(int64_t{width} * height, memory);
    if (!share || !part) return SegStatus::noMemory;
    SEG_TRY(alphaIn(*this, input, trimap.data(), roi, share.data()));
    // Undoes the stretching of the box to the second network's input size, so that the part fits
    // its place in the mask pixel for pixel.
    SEG_TRY(imageStatus(Gray_Resize_bilinear_buffer(memory, share.data(), fine.width, fine.height,
                                                    part.data(), width, height)));
    for (int32_t y = 0; y < height; ++y)
        std::memcpy(alpha + int64_t{roi.top + y} * outputWidth + roi.left, &part[int64_t{y} * width],
                    static_cast<size_t>(width));
    return SegStatus::ok;
}
