// Every decoder and encoder of module calibration takes any bytes and any size: a status comes out, or
// cameras made of finite numbers.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "tovalin/calibration.h"

namespace {

constexpr int32_t kContainer = 2048;

// A refused blob passes whatever the record holds. `r` is a reference, so although callers name
// the record in the same call as its decoder, it is read after the decoder has filled it.
template <class Record>
void check(int32_t status, const Record& r) {
    if (status == 0 && !std::all_of(std::begin(r.v), std::end(r.v), [](auto x) { return std::isfinite(x); }))
        std::abort();
}

// Runs one blob through the decoders. Where no check surrounds a call, its status and numbers are
// ignored and only a crash or a sanitizer report counts.
void decode(const uint8_t* blob, int32_t size) {
    CalibRecordF24 f{};
    CalibRecordD24 d{};
    float floats[59];
    uint32_t count;
    check(TOV_GEOMKIT_DecodeF(blob, size, &f), f);
    check(TOV_GEOMKIT_DecodeF_sc(blob, size, &f), f);
    check(TOV_GEOMKIT_DecodeDWithFlip(blob, size, 1, &d), d);
    check(TOV_GEOMKIT_DecodeD_sc(blob, size, &d), d);
    TOV_GEOMKIT_DecodeForMTK(blob, size, floats);
    TOV_GEOMKIT_DecodeForMTK59(blob, size, floats);
    TOV_GEOMKIT_Decode_RGBD_TOF(blob, size, floats, &count);
    TOV_GEOMKIT_Decode_RGBD_TOF_ZQ(blob, size, floats, &count);
    TOV_GEOMKIT_DecodeF_RGBD_V2(blob, size, floats, &count);
    TOV_GEOMKIT_DecodeF_RGBD_V2_ZQ(blob, size, floats, &count);
    _tagCALIBRATIONDATA all;
    TOV_GEOMKIT_DecodeF_RGBD_V2_F30_ZQ(blob, size, &all);
    // Some of the decoders below take no size and read a whole container, so a blob of any other
    // length must stop here.
    if (size != kContainer) return;
    check(TOV_GEOMKIT_DecodeF_RGBD(blob, &all), all);
    check(TOV_GEOMKIT_DecodeD_RGBD(blob, &d), d);
    TOV_GEOMKIT_DecodeF_RGBD_V2_F30(blob, size, &all);
    double raw[82];
    for (uint32_t mode = 0; mode < 6; ++mode) TOV_GEOMKIT_Decode_V3(blob, 0, mode, raw);
    TOV_GEOMKIT_Decode_EX(blob, 0, raw, 82, 1);
    TOV_GEOMKIT_Decode_sc(blob, size, raw, 82);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t length) {
    const auto size = static_cast<int32_t>(length);
    // The raw input goes first, at its own size, which reaches the second half of decode only when
    // it is 2048 bytes long.
    decode(data, size);
    uint8_t container[kContainer];
    // As the content of a container, whose checksums no random bytes would get right.
    constexpr uint32_t kTypes[] = {0xFFB1, 0xFFC1, 0xFFC3, 0xFFD1, 0xFFE1};
    // The first byte serves twice: its remainder by 5 picks the type and its top bit the byte
    // order. 0x87 is 135, so it gives type 0xFFB1 and order 1. With a size above 1, at least one
    // byte of content is left.
    if (size > 1 && TovCalibDataCompose(kTypes[data[0] % 5], data + 1, size - 1, container) == 0) {
        container[10] = data[0] >> 7;  // the byte order
        decode(container, kContainer);
    }
    // `container` starts uninitialized and is decoded only after an encoder has reported success.
    for (uint32_t layout = 0; layout < 8; ++layout) {
        if (TOV_GEOMKIT_Encode4OEM(layout, data, size, container, kContainer) == 0)
            decode(container, kContainer);
    }
    for (const int32_t mainFirst : {0, 1}) {
        if (TOV_GEOMKIT_Encode4QZ(data, size, mainFirst, container, kContainer) == 0)
            decode(container, kContainer);
    }
    // The status is dropped and the result is not decoded, so this call is tested only for its own
    // memory accesses.
    TOV_GEOMKIT_Encode4OEM_64(4, data, size, container, kContainer);
    return 0;
}
