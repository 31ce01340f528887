// Any 2048 bytes are a container or a status, and what was composed reads back as it was.
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "tovalin/calibration.h"

namespace {

// Aborting makes the fuzzer keep the input as a crash, and unlike assert it also works in builds
// with NDEBUG.
void require(bool holds) {
    if (!holds) std::abort();
}

// `stored` must point to 2048 bytes. Whatever they contain, once a decomposer exists, every
// segment it counts must describe itself and give up its data.
void readAll(const uint8_t* stored) {
    CalibDecomposer* d = nullptr;
    const int32_t status = TovCalibDataDecomposerInit(stored, &d);
    // Success and a decomposer must come together: a failure that leaves a pointer behind is as
    // wrong as a success without one.
    require((status == 0) == (d != nullptr));
    if (!d) return;
    uint32_t count = 0;
    require(TovCalibDataDecomposerGetDataSegmentCnt(d, &count) == 0);
    for (uint32_t i = 0; i < count; ++i) {
        CalibSegmentInfo info;
        require(TovCalibDataDecomposerGetDataSegmentInfo(d, static_cast<int32_t>(i), &info) == 0);
        // The buffer has exactly the size reported, so that a write beyond it leaves the
        // allocation, where a sanitizer can see it.
        std::vector<uint8_t> data(info.size);
        require(TovCalibDataDecomposerGetDataSegmentData(d, static_cast<int32_t>(i), data.data(),
                                                         static_cast<int32_t>(info.size)) == 0);
    }
    TovCalibDataDecomposerUninit(d);
}

/// Cuts the input into segments by its own bytes.
void composeAndRead(const uint8_t* data, size_t size) {
    constexpr uint32_t kTypes[] = {0xFFB1, 0xFFB2, 0xFFC1, 0xFFC2, 0xFFC3, 0xFFD1, 0xFFE1};
    std::vector<uint32_t> types;
    std::vector<const void*> payloads;
    std::vector<int32_t> sizes;
    // Two bytes, one for the type and one for the length, precede each payload, so more than two
    // must be left. A length byte of 3 asks for 13 bytes, 255 for 1021, and the rest of the input
    // caps both.
    while (size > 2) {
        const size_t part = std::min<size_t>(data[1] * 4u + 1, size - 2);
        types.push_back(kTypes[data[0] % 7]);
        payloads.push_back(data + 2);
        sizes.push_back(static_cast<int32_t>(part));
        data += part + 2;
        size -= part + 2;
    }
    uint8_t stored[2048];
    // A refusal is a valid outcome, as the segments together may exceed the 2048 bytes.
    if (TovCalibDataComposeN(types.data(), payloads.data(), sizes.data(), static_cast<uint32_t>(types.size()),
                             stored) != 0)
        return;
    CalibDecomposer* d = nullptr;
    require(TovCalibDataDecomposerInit(stored, &d) == 0);
    for (size_t i = 0; i < types.size(); ++i) {
        std::vector<uint8_t> back(static_cast<size_t>(sizes[i]));
        // Segments are read by index, so types that occur twice are still compared one by one, in
        // the order they were given.
        require(TovCalibDataDecomposerGetDataSegmentData(d, static_cast<int32_t>(i), back.data(), sizes[i]) ==
                0);
        require(std::memcmp(back.data(), payloads[i], back.size()) == 0);
    }
    TovCalibDataDecomposerUninit(d);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::vector<uint8_t> stored(data, data + size);
    // Short inputs are filled up with zeros and long ones cut.
    stored.resize(2048);
    readAll(stored.data());
    uint8_t out[600];
    // The output size varies with the input length from 0 to 599; an input of 1000 bytes gives
    // 400. The status does not matter here.
    TovCalibDataDecompose32D(stored.data(), out, static_cast<int32_t>(size % sizeof out));
    composeAndRead(data, size);
    return 0;
}
