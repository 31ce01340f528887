// The packed form of a depth blob, damaged in places, on its way to a finished picture through the functions
// that applications call.
#include <cstdlib>
#include <cstring>

#include "api/depth_container.h"
#include "fuzz/input.h"
#include "tovalin/refocus.h"

namespace {

using tov::Input;
using tov::Picture;

// Packs a depth blob, damages the result and has it decoded and rendered. The entry point gives
// the same packed bytes to decode, which checks that the unpacked image lies within its blob, and
// then to two renderings, one into a picture of the source's size and one into a picture of any
// size. Before that, processPhotoDepth may send a different blob through the same handle, split
// into a header and a gray image; a reset stands between the two routes.
std::vector<uint8_t> containerFrom(Input& in) {
    std::vector<uint8_t> blob = tov::blobFrom(in, 180, 300);
    // Can only grow the blob: the larger size wins, and the added bytes are zero.
    blob.resize(std::max<size_t>(blob.size(), in.ConsumeIntegralInRange(0, 60000)));
    std::vector<uint8_t> packed(blob.size() + tov::kContainerOverhead);
    if (tov::DepthmapEncoder::EncodeDepth(blob.data(), static_cast<int32_t>(blob.size()), packed.data()) !=
        tov::Status::ok) {
        // Without an encoded form, the marker alone goes in front of zeros. Four characters are
        // copied, as the array's fifth is the terminator.
        const char marker[] = "PMPD";
        std::copy_n(marker, 4, packed.begin());
    }
    const int changes = in.ConsumeIntegralInRange(0, 4);
    for (int i = 0; i < changes; ++i) {
        // Mostly in the two headers.
        const size_t last = in.ConsumeBool() ? 31 : in.ConsumeBool() ? 1200 : packed.size() - 1;
        // Starts at 4 to leave the marker alone. About half of the changes land in bytes 4 to 31
        // and a quarter in 4 to 1200. Index 1200 exists even in the smallest container, because a
        // depth image of 180 by 180 already takes 32400 bytes.
        packed[in.ConsumeIntegralInRange<size_t>(4, last)] = in.ConsumeIntegral<uint8_t>();
    }
    // May leave a single byte, less than the marker itself.
    if (in.ConsumeBool()) packed.resize(in.ConsumeIntegralInRange<size_t>(1, packed.size()));
    return packed;
}

void decode(const std::vector<uint8_t>& data) {
    uint8_t* blob;
    int32_t size;
    int64_t owned;
    if (TOV_ZVKP_DecodeDepthmap(data.data(), static_cast<int32_t>(data.size()), &blob, &size, &owned)) return;
    __tag_PXFR_OFFSCREEN image;
    const int32_t offset = TOV_ZVKP_GetDepthmapPXFR(blob, size, &image);
    // The rows have to fit behind the offset: a pitch of 300 and 200 rows need 60000 bytes, which
    // just fit a size of 60040 with an offset of 40. The product is formed in 64 bits, as damaged
    // numbers could overflow 32.
    if (offset >= 0 && int64_t{image.pitches[0]} * image.height > size - offset) std::abort();
    // The blob is freed only when the decoder hands over its ownership.
    if (owned) std::free(blob);
}

/// The form in which photo files carry depth: a gray image, and the rest in a header.
void processPhotoDepth(_tag_TOV_ZVKP_Handle* handle, Input& in, Picture& source,
                       const _tag_TOV_ZVKP_REFOCUS_PARAM& request, Picture& destination) {
    const std::vector<uint8_t> blob = tov::blobFrom(in, 1, 100);
    const auto view = tov::DisparityBlob::parse(blob.data(), static_cast<int64_t>(blob.size()));
    if (!view) return;
    // The number of bytes that come before the depth samples in the blob; they become the content
    // of the header.
    const auto length = static_cast<int32_t>(view->depth.data - blob.data());
    constexpr int kHeader = 36, kLengthAt = 8;
    // With 700 bytes before the samples this makes 736. The minimum of 512 keeps the damage below,
    // at index 80 at most, inside the vector.
    std::vector<uint8_t> header(static_cast<size_t>(std::max(512, kHeader + length)));
    std::memcpy(&header[kLengthAt], &length, sizeof length);
    std::copy_n(blob.data(), length, &header[kHeader]);
    // This can hit the length at byte 8 as well as the start of the copied content at byte 36.
    if (in.ConsumeBool()) header[in.ConsumeIntegralInRange<size_t>(0, 80)] = in.ConsumeIntegral<uint8_t>();
    Picture image(in, TOV_GRAY8, view->depth.width, view->depth.height);
    // Picture overloads the address operator, so `*&image` is the descriptor, copied into the
    // record without its samples.
    const _tagTOV_ZVK_GDepthData record = {*&image, header.data(), static_cast<int32_t>(header.size())};
    TOV_ZVKP_ProcessWithGDepth(handle, &source, &record, &request, nullptr, &destination);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    _tag_TOV_ZVKP_Handle* handle = nullptr;
    if (TOV_ZVKP_Init(&handle, 2) != TOV_OK) return 0;
    constexpr uint32_t kFormats[] = {TOV_NV21, TOV_NV12, TOV_BGR888, TOV_RGB888};
    const uint32_t format = in.PickValueInArray(kFormats);
    Picture source(in, format, 120);
    // Has the source's size but a format of its own; `other` is the reverse, with the source's
    // format and its own size.
    Picture same(in, in.PickValueInArray(kFormats), source->width, source->height);
    Picture other(in, format, 120);
    TOV_ZVKP_SetCurrentISO(handle, in.ConsumeIntegralInRange(0, 100));
    TOV_ZVKP_SetNoiseOnOff(handle, in.ConsumeBool());
    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {in.ConsumeIntegralInRange(-1, 120),
                                                 in.ConsumeIntegralInRange(-1, 120),
                                                 in.ConsumeIntegralInRange(0, 100)};
    const __tag_rect crop = tov::rectFrom(in);
    const bool cropped = in.ConsumeBool();

    if (in.ConsumeBool()) processPhotoDepth(handle, in, source, request, same);
    TOV_ZVKP_Reset(handle);
    const std::vector<uint8_t> depth = containerFrom(in);
    const auto depthSize = static_cast<int32_t>(depth.size());
    decode(depth);
    TOV_ZVKP_Process(handle, depth.data(), depthSize, &source, &request, &same);
    // Set only now, so that the first rendering runs without a crop and the second one with it.
    if (cropped) TOV_ZVKP_SetCropRect(handle, &crop);
    TOV_ZVKP_Process(handle, depth.data(), depthSize, &source, &request, &other);
    TOV_ZVKP_Uninit(&handle);
    return 0;
}
