// What an engine does before and after its networks run: it brings frames to their size, and masks back.
#include <cstring>

#include "segmentation/seg_engine.h"

using tov::Buf;

namespace {

// Passes numbers through, so SegStatus must use those of the image functions: 0 done, 2 bad
// arguments, 4 no memory.
SegStatus imageStatus(int32_t status) { return static_cast<SegStatus>(status); }

/// Resizes a colour image, then turns it.
SegStatus colourToInput(const SegEngine& engine, const __tag_PXFR_OFFSCREEN& source, const __tag_rect* crop,
                        int32_t rotation, const __tag_PXFR_OFFSCREEN& input, bool area) {
    // A quarter turn swaps the sides, so the resize aims at the swapped size: for an input of 320
    // x 240 at 90 degrees it makes 240 x 320. There are no gaps between rows, as RGB_rotate
    // expects.
    const bool turn = rotation == 90 || rotation == 270;
    const int32_t width = turn ? input.height : input.width, height = turn ? input.width : input.height;
    const auto small = Buf<uint8_t>::alloc(int64_t{3} * width * height, engine.memory);
    if (!small) return SegStatus::noMemory;
    const __tag_PXFR_OFFSCREEN resized{TOV_BGR888, width, height, {small.data()}, {3 * width}};
    SEG_TRY(
        imageStatus((area ? RGB2RGB_Resize_area : RGB2RGB_Resize)(engine.memory, &source, &resized, crop)));
    return imageStatus(RGB_rotate(rotation, small.data(), input.planes[0], 3, width, height));
}

}  // namespace

// Makes the network's packed BGR input. An `interpolation` of 1 takes means of areas, any other
// value the plain resize. `destination` needs 3 * inputWidth * inputHeight bytes and is filled
// last, so an unknown format leaves it as it was.
SegStatus SegEngine::preprocess(const __tag_PXFR_OFFSCREEN* source, const __tag_rect* crop, int32_t rotation,
                                uint8_t* destination, int32_t interpolation) const {
    if (!source || !destination || inputWidth < 1 || inputHeight < 1) return SegStatus::invalid;
    const int64_t bytes = int64_t{3} * inputWidth * inputHeight;
    const auto image = Buf<uint8_t>::alloc(bytes, memory);
    if (!image) return SegStatus::noMemory;
    const __tag_PXFR_OFFSCREEN input{TOV_BGR888, inputWidth, inputHeight, {image.data()}, {3 * inputWidth}};
    const bool area = interpolation == 1;
    switch (source->format) {
        case TOV_NV21:
            SEG_TRY(imageStatus((area ? NV212RGB_Resize_area_Rotate_sgl : NV212RGB_Resize_Rotate_sgl)(
                memory, rotation, source, &input, crop)));
            break;
        case TOV_NV12:
            SEG_TRY(imageStatus((area ? NV122RGB_Resize_area_Rotate_sgl : NV122RGB_Resize_Rotate_sgl)(
                memory, rotation, source, &input, crop)));
            break;
        case TOV_BGR888:
            SEG_TRY(colourToInput(*this, *source, crop, rotation, input, area));
            break;
        default:
            return SegStatus::invalid;
    }
    std::memcpy(destination, image.data(), static_cast<size_t>(bytes));
    return SegStatus::ok;
}

// `crop` is in the mask's own pixels. The unnamed parameter is ignored and the rows of
// `destination` are written without gaps. Height comes before width.
SegStatus SegEngine::postprocess(const uint8_t* mask, const __tag_rect* crop, int32_t rotation,
                                 uint8_t* destination, int32_t, int32_t height, int32_t width) const {
    if (!mask || !destination || height < 1 || width < 1 || outputWidth < 1 || outputHeight < 1)
        return SegStatus::invalid;
    // Undoes the turn of preprocess: a frame turned by 90 goes on by 270. For 640 x 480 the mask
    // is therefore resized to 480 x 640 first. A rotation of 0 gives 360, which counts as no turn.
    const int32_t back = 360 - rotation;
    const bool turn = back == 90 || back == 270;
    const int32_t w = turn ? height : width, h = turn ? width : height;
    const __tag_PXFR_OFFSCREEN from{
        TOV_GRAY8, outputWidth, outputHeight, {const_cast<uint8_t*>(mask)}, {outputWidth}};
    // Without a turn the resize can write straight to `destination`.
    if (back == 0 || back == 360) {
        const __tag_PXFR_OFFSCREEN to{TOV_GRAY8, w, h, {destination}, {w}};
        return imageStatus(GRAY2GRAY_Resize(memory, &from, &to, crop));
    }
    const auto resized = Buf<uint8_t>::alloc(int64_t{w} * h, memory);
    if (!resized) return SegStatus::noMemory;
    const __tag_PXFR_OFFSCREEN to{TOV_GRAY8, w, h, {resized.data()}, {w}};
    SEG_TRY(imageStatus(GRAY2GRAY_Resize(memory, &from, &to, crop)));
    return imageStatus(RGB_rotate(back, resized.data(), destination, 1, w, h));
}
