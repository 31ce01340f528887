// The decoders of tovalin/calibration.h.
#include <algorithm>
#include <array>
#include <cstring>

#include "base/numeric.h"
#include "calib/container.h"
#include "calib/pair_record.h"
#include "tovalin/calibration.h"

namespace {

using tov::CalibContainer;
using tov::PairRecord;
using tov::Status;

constexpr double kLeastFocal = 10;

bool plausible(const PairRecord& r) { return r[0] > kLeastFocal && r[1] > kLeastFocal; }

/// The first camera pair of a container, from its directory or, where that is damaged, from its start.
/// `type` says how the record means itself; 0 when nothing tells.
Status readPair(const void* container, std::span<double> out, uint16_t& type) {
    const CalibContainer c(container);
    type = 0;
    if (!c.valid()) {
        const std::span<const uint8_t> data = c.legacyPayload();
        std::memcpy(out.data(), data.data(), std::min(data.size(), out.size_bytes()));
    } else {
        int index = 0;
        const auto isPair = [](uint16_t t) {
            return t == tov::kSameView || t == tov::kWideTele || t == tov::kPair || t == tov::kMakers;
        };
        while (index < c.count() && !isPair(c.segment(index).type)) ++index;
        if (index == c.count()) return Status::invalid;
        type = c.segment(index).type;
        c.doubles(index, out);
    }
    if (out.size() >= 32 && !(out[30] + out[31] < 0.1))
        type = out[30] > out[31] ? tov::kSameView : tov::kWideTele;
    return Status::ok;
}

/// The packed sizes go through their parts, so that the record says what the sizes are.
double repacked(double packed) {
    const double size = tov::truncSat<int>(packed / 100 + 0.5) * 100.0;
    return packed - size + size;
}

/// Which value of a pair record stands at each of the 24 places.
constexpr std::array<uint8_t, 24> kPlaces = {20, 21, 22, 26, 27, 28, 5, 6, 8,  9,  7,  15,
                                             16, 18, 19, 17, 0,  1,  2, 3, 10, 11, 12, 13};

template <class T>
void write24(const PairRecord& r, T (&out)[24]) {
    for (size_t i = 0; i < 24; ++i) {
        const size_t place = kPlaces[i];
        const bool packed = place % 10 >= 8 && place < 20;
        out[i] = static_cast<T>(packed ? repacked(r[place]) : r[place]);
    }
}

template <class T>
Status decodeContainer(const void* container, int flip, bool swap, T (&out)[24]) {
    PairRecord r;
    uint16_t type = 0;
    const Status status = readPair(container, r.v, type);
    if (status != Status::ok) return status;
    if (flip == 1) r.flip();
    if (swap) r.swapCameras();
    if (type != tov::kSameView && type != tov::kWideTele) return Status::invalid;
    write24(r, out);
    return plausible(r) ? Status::ok : Status::invalid;
}

int32_t decodeD(const void* container, int32_t size, int32_t flip, bool swap, CalibRecordD24* out) {
    if (!container || !out || size != tov::kContainerSize) return TOV_INVALID;
    return code(decodeContainer(container, flip, swap, out->v));
}

/// Raw layouts hold the first values of a pair record as floats.
Status decodeRaw(const uint8_t* blob, size_t bytes, bool swap, float (&out)[24]) {
    std::array<float, 32> raw{};
    std::memcpy(raw.data(), blob, std::min(bytes, sizeof raw));
    PairRecord r;
    std::copy(raw.begin(), raw.end(), r.v.begin());
    if (swap) r.swapCameras();
    for (size_t i = 0; i < 24; ++i) out[i] = static_cast<float>(r[kPlaces[i]]);
    return plausible(r) && r[10] > kLeastFocal && r[11] > kLeastFocal ? Status::ok : Status::invalid;
}

int32_t decodeF(const void* input, int32_t size, bool swap, CalibRecordF24* out) {
    if (!input || !out) return TOV_INVALID;
    const auto* const blob = static_cast<const uint8_t*>(input);
    switch (size) {
        case tov::kContainerSize:
            return code(decodeContainer(blob, 0, swap, out->v));
        case 200:
        case 512:
            return code(decodeRaw(blob, static_cast<size_t>(size), swap, out->v));
        case 388:
            return code(decodeRaw(blob, 196, swap, out->v));
        case 4112:
            return code(decodeRaw(blob + 4, 196, swap, out->v));
        default:
            return TOV_INVALID;
    }
}

/// A segment as it is stored; `count` tells its doubles.
Status readSegment(const void* container, std::span<double> out, uint32_t index, int& count) {
    if (!container || !out.data()) return Status::invalid;
    const CalibContainer c(container);
    if (!c.valid()) return Status::invalid;
    if (index >= static_cast<uint32_t>(c.count())) return tov::kNoSuchSegment;
    const size_t size = c.segment(static_cast<int>(index)).data.size();
    if (size > out.size_bytes()) return tov::kSegmentTooLarge;
    count = c.doubles(static_cast<int>(index), out);
    return Status::ok;
}

}  // namespace

const TovGeomkitVersion* TOV_GEOMKIT_GetVersion() {
    static constexpr TovGeomkitVersion kVersion = {
        {1, 0, 12523, 49}, "TOV_GEOMKIT_1.0.12523.49", "12/22/2026", "All rights reserved."};
    return &kVersion;
}

int32_t TOV_GEOMKIT_Decode(const void* container, int32_t size, double* out, uint32_t capacity) {
    if (!container || !out || size != tov::kContainerSize || capacity < 2) return TOV_INVALID;
    uint16_t type = 0;
    const Status status = readPair(container, {out, capacity}, type);
    if (status != Status::ok) return code(status);
    return out[0] > kLeastFocal && out[1] > kLeastFocal ? TOV_OK : TOV_INVALID;
}

int32_t TOV_GEOMKIT_Decode_sc(const void* container, int32_t size, double* out, uint32_t capacity) {
    if (capacity < 32) return TOV_INVALID;
    const int32_t status = TOV_GEOMKIT_Decode(container, size, out, capacity);
    if (!out) return status;
    PairRecord r;
    std::copy_n(out, 32, r.v.begin());
    r.swapCameras();
    std::copy_n(r.v.begin(), 32, out);
    return status;
}

int32_t TOV_GEOMKIT_Decode_RGBD(const void* container, double* out) {
    return TOV_GEOMKIT_Decode_EX(container, 0, out, 64, 0);
}

int32_t TOV_GEOMKIT_Decode_EX(const void* container, int32_t, double* out, uint32_t capacity,
                              uint32_t index) {
    int count = 0;
    return code(readSegment(container, {out, capacity}, index, count));
}

int32_t TOV_GEOMKIT_DecodeD(const void* c, int32_t size, CalibRecordD24* out) {
    return decodeD(c, size, 0, false, out);
}
int32_t TOV_GEOMKIT_DecodeD_sc(const void* c, int32_t size, CalibRecordD24* out) {
    return decodeD(c, size, 0, true, out);
}
int32_t TOV_GEOMKIT_DecodeDWithFlip(const void* c, int32_t size, int32_t flip, CalibRecordD24* out) {
    return decodeD(c, size, flip, false, out);
}
int32_t TOV_GEOMKIT_DecodeD_scWithFlip(const void* c, int32_t size, int32_t flip, CalibRecordD24* out) {
    return decodeD(c, size, flip, true, out);
}

int32_t TOV_GEOMKIT_DecodeF(const void* blob, int32_t size, CalibRecordF24* out) {
    return decodeF(blob, size, false, out);
}
int32_t TOV_GEOMKIT_DecodeF_sc(const void* blob, int32_t size, CalibRecordF24* out) {
    return decodeF(blob, size, true, out);
}

int32_t TOV_GEOMKIT_DecodeF_RGBD(const void* container, _tagCALIBRATIONDATA* out) {
    if (!out) return TOV_INVALID;
    std::array<double, 64> d{};
    int count = 0;
    const Status status = readSegment(container, d, 0, count);
    if (status != Status::ok) return code(status);
    constexpr std::array<uint8_t, 30> places = {20, 21, 22, 26, 27, 28, 5, 6, 8, 9, 7, 0,  0,  0,  15,
                                                16, 18, 19, 17, 0,  0,  0, 0, 1, 2, 3, 10, 11, 12, 13};
    for (size_t i = 0; i < 30; ++i) out->v[i] = static_cast<float>(d[places[i]]);
    // Newer records have one more value before the odd-order coefficients; older ones have none of them.
    const size_t odd = count == 38 ? 32 : 33;
    for (size_t i = 0; i < 3; ++i) {
        out->v[11 + i] = count >= 38 ? static_cast<float>(d[odd + i]) : 0;
        out->v[19 + i] = count >= 38 ? static_cast<float>(d[odd + 3 + i]) : 0;
    }
    return TOV_OK;
}

int32_t TOV_GEOMKIT_DecodeD_RGBD(const void* container, CalibRecordD24* out) {
    if (!out) return TOV_INVALID;
    std::array<double, 64> d{};
    int count = 0;
    const Status status = readSegment(container, d, 0, count);
    if (status != Status::ok) return code(status);
    const tov::Vec3 rotation = tov::angleToVector({d[32], d[33], d[34]});
    std::copy(rotation.begin(), rotation.end(), out->v);
    constexpr std::array<uint8_t, 21> places = {35, 36, 37, 8, 9, 11, 12, 10, 18, 19, 21,
                                                22, 20, 3,  4, 5, 6,  13, 14, 15, 16};
    for (size_t i = 0; i < places.size(); ++i) out->v[3 + i] = d[places[i]];
    return TOV_OK;
}

int32_t TOV_GEOMKIT_GetDistortionTable(const double* record, double* first, double* second) {
    if (!record || !first || !second) return TOV_INVALID;
    std::copy_n(record + 18, 10, first);
    std::copy_n(record + 46, 10, second);
    return TOV_OK;
}
