/*
 * Creates and frees small images, each made of a record and a separate block of pixels from the
 * same memory handle. The caller owns both and returns them through the free function for that
 * type. A record can come back without pixels, so its data needs a check as well as the pointer.
 */
#include "hdr/align/small_images.h"

#include "base/buf.h"
#include "base/numeric.h"

using namespace tov;

namespace {

template <class Image>
Image* newImage(PlatMemHandle memory, Image form, int64_t elements) {
    Buf<Image> record = Buf<Image>::alloc(1, memory);
    if (!record) return nullptr;
    record[0] = form;
    using Element = std::remove_reference_t<decltype(*form.data)>;
    // A negative size gets no pixels: data stays null as in the form passed in, but the record is
    // still returned.
    if (form.width >= 0 && form.height >= 0) record[0].data = Buf<Element>::alloc(elements, memory).release();
    return record.release();
}

template <class Image>
Image* newBytes(PlatMemHandle memory, int width, int height) {
    // Rows are padded to multiples of 4 bytes, so a width of 5 gives a pitch of 8. 64 bits keep
    // pitch * height from overflowing.
    const int64_t pitch = roundUp<int64_t>(width, 4);
    return newImage<Image>(memory, {width, height, static_cast<int32_t>(pitch), nullptr}, pitch * height);
}

template <class Image>
void freeImage(PlatMemHandle memory, Image* image) {
    if (!image) return;
    // The pixels go first, since their address is stored in the record.
    PlatMemFree(memory, image->data);
    PlatMemFree(memory, image);
}

}  // namespace

KmeImageU8* KME_CreateImageU8(PlatMemHandle memory, int32_t width, int32_t height) {
    return newBytes<KmeImageU8>(memory, width, height);
}
KmeImageS8* KME_CreateImageS8(PlatMemHandle memory, int32_t width, int32_t height) {
    return newBytes<KmeImageS8>(memory, width, height);
}
KmeImageS32* KME_CreateImageS32(PlatMemHandle memory, int32_t width, int32_t height) {
    return newImage<KmeImageS32>(memory, {width, height, nullptr}, int64_t{width} * height);
}
void KME__FreeImageU8(PlatMemHandle memory, KmeImageU8* image) { freeImage(memory, image); }
void KME__FreeImageS8(PlatMemHandle memory, KmeImageS8* image) { freeImage(memory, image); }
void KME__FreeImageS32(PlatMemHandle memory, KmeImageS32* image) { freeImage(memory, image); }

KmeImageS32* KME_CreateWeightImage32(PlatMemHandle memory, const KmeImageU8* a, const KmeImageU8* b) {
    // The first image may be larger than the second; then only its upper left part counts.
    if (!a || !b || !a->data || !b->data || a->width < b->width || a->height < b->height) return nullptr;
    KmeImageS32* const product = KME_CreateImageS32(memory, b->width, b->height);
    if (!product || !product->data) return product;
    const Plane<const uint8_t> in = planeOf(*a), other = planeOf(*b);
    for (int y = 0; y < other.height; ++y) {
        // At most 255 * 255 = 65025.
        for (int x = 0; x < other.width; ++x) planeOf(*product).at(x, y) = in.at(x, y) * other.at(x, y);
    }
    return product;
}
