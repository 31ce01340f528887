// The decoders of tovalin/calibration.h that give camera pairs.
#include "calib/decode.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "calib/answer.h"
#include "calib/container.h"
#include "calib/pair_record.h"

namespace tov {

// Fills `out` in one of two ways. A valid container gives its first segment of a pair type, in
// this machine's byte order; any other gives the bytes from its start. Values 30 and 31 may then
// overrule the type that the directory gave.
Status calDataDecodeDoubles(const void* container, std::span<double> out, uint16_t& type) {
    const CalibContainer c(container);
    type = 0;
    std::fill(out.begin(), out.end(), 0.0);
    if (!c.valid()) {
        const std::span<const uint8_t> data = c.legacyPayload();
        // These bytes are copied without a change of byte order, and `type` is still 0 after it.
        std::memcpy(out.data(), data.data(), std::min(data.size(), out.size_bytes()));
    } else {
        int index = 0;
        const auto isPair = [](uint16_t t) {
            // The long types and kOther are passed over, even if they come first in the directory.
            return t == kSameView || t == kWideTele || t == kPair || t == kMakers;
        };
        while (index < c.count() && !isPair(c.segment(index).type)) ++index;
        // A sound container without such a segment is an error, not a reason to fall back on its
        // start; `out` is all 0 then.
        if (index == c.count()) return Status::invalid;
        type = c.segment(index).type;
        c.read(index, out);
    }
    // Values 1 and 0 give kSameView, 0 and 1 give kWideTele. If both are 0 the type stays as it
    // was. The negated comparison lets NaN in as well, which ends as kWideTele.
    if (out.size() >= 32 && !(out[30] + out[31] < 0.1)) type = out[30] > out[31] ? kSameView : kWideTele;
    return Status::ok;
}

Status calDataReadSegment(const void* container, std::span<double> out, uint32_t index, size_t& bytes) {
    if (!container || !out.data()) return Status::invalid;
    const CalibContainer c(container);
    if (!c.valid()) return Status::invalid;
    // Comparing unsigned values first makes the cast to int below harmless for large indices.
    if (index >= static_cast<uint32_t>(c.count())) return kNoSuchSegment;
    const int i = static_cast<int>(index);
    // Unlike CalibContainer::read, this never gives part of a segment. On this and the earlier
    // failures `out` and `bytes` stay untouched.
    if (c.segment(i).data.size() > out.size_bytes()) return kSegmentTooLarge;
    std::fill(out.begin(), out.end(), 0.0);
    bytes = c.read(i, out);
    return Status::ok;
}

void calDataRgbdToFloatRecord(const double* values, size_t count, _tagCALIBRATIONDATA& out) {
    // Puts the third value of a Run of three behind the pair that follows it: slots 6 to 10 come
    // from 5, 6, 8, 9 and 7. The two groups of zeros, slots 11 to 13 and 19 to 21, wait for the
    // odd-order coefficients.
    constexpr auto kPlaces = places<30>(Run(20, 3), Run(26, 3), Run(5, 2), Run(8, 2), 7, Run(kZero, 3),
                                        Run(15, 2), Run(18, 2), 17, Run(kZero, 3), Run(0, 4), Run(10, 4));
    // Reads up to values[28] whatever `count` says, so the caller's array must reach that far.
    arrange(kPlaces, values, out.v);
    if (count < 38) return;
    // Newer records have one more value before the odd-order coefficients.
    const double* const odd = values + (count == 38 ? 32 : 33);
    // With 38 values the six come from 32 to 37, with more from 33 to 38, so 39 are enough for the
    // newer form.
    for (int i = 0; i < 3; ++i) {
        out.v[11 + i] = static_cast<float>(odd[i]);
        out.v[19 + i] = static_cast<float>(odd[3 + i]);
    }
}

}  // namespace tov

namespace {

using tov::arrange;
using tov::PairRecord;
using tov::Run;
using tov::Status;

// Focal lengths must be greater than this, which also turns away records that are still all 0.
constexpr double kLeastFocal = 10;

// The order of the depth layout above without its six odd-order slots. The highest place is 28, so
// 29 values are enough as a source.
constexpr auto kPairPlaces = tov::places<24>(Run(20, 3), Run(26, 3), Run(5, 2), Run(8, 2), 7, Run(15, 2),
                                             Run(18, 2), 17, Run(0, 4), Run(10, 4));

template <class T, size_t N>
Status finite(const T (&values)[N]) {
    const bool all = std::all_of(values, values + N, [](T x) { return std::isfinite(x); });
    return all ? Status::ok : Status::invalid;
}

// The flip comes before the swap and works on the stored order of the cameras. `out` is filled
// before the last tests, so it may hold values although the result is invalid.
template <class T>
Status decodeContainer(const void* container, int flip, bool swap, T (&out)[24]) {
    PairRecord r;
    uint16_t type = 0;
    TOV_TRY(tov::calDataDecodeDoubles(container, r.v, type));
    if (flip == 1) r.flip();
    if (swap) calDataSwapCamerasD(r);
    // A directory type of kPair or kMakers doesn't pass by itself: values 30 and 31 must have
    // turned it into one of these two.
    if (type != tov::kSameView && type != tov::kWideTele) return Status::invalid;
    arrange(kPairPlaces, r.v.data(), out);
    // Only the camera that stands first after a swap has its focal lengths tested here; decodeRaw
    // tests both.
    return r[0] > kLeastFocal && r[1] > kLeastFocal ? finite(out) : Status::invalid;
}

int32_t calDataDecodeDCore(const void* container, int32_t size, int32_t flip, bool swap, CalibRecordD24* out,
                           const char* call = __builtin_FUNCTION()) {
    if (!container || !out || size != tov::kContainerSize) return tov::refuseArgument(call);
    return tov::answer(decodeContainer(container, flip, swap, out->v), call);
}

/// Raw layouts hold the first values of a pair record as floats.
Status decodeRaw(const uint8_t* blob, bool swap, float (&out)[24]) {
    std::array<float, 29> raw;
    // Takes 116 bytes, which even the smallest raw layout of 200 has. Copying them means that
    // `blob` needn't be aligned for floats.
    std::memcpy(raw.data(), blob, sizeof raw);
    if (swap) tov::calDataSwapCamerasF(raw);
    arrange(kPairPlaces, raw.data(), out);
    const bool seen = std::min({raw[0], raw[1], raw[10], raw[11]}) > kLeastFocal;
    return seen ? finite(out) : Status::invalid;
}

}  // namespace

Status tov::decodePair(const void* container, bool swapCameras, CalibRecordD24& out) {
    return decodeContainer(container, 0, swapCameras, out.v);
}

// The size alone decides how the bytes are read. Neither overload tests its pointers; the exported
// functions do that first.
Status tov::decodePair(const void* blob, int32_t size, bool swapCameras, CalibRecordF24& out) {
    const auto* const bytes = static_cast<const uint8_t*>(blob);
    switch (size) {
        case kContainerSize:
            return decodeContainer(bytes, 0, swapCameras, out.v);
        // These three sizes share one beginning, and what follows the first 29 floats is ignored.
        case 200:
        case 388:
        case 512:
            return decodeRaw(bytes, swapCameras, out.v);
        case 4112:
            // Here the same floats start four bytes further on.
            return decodeRaw(bytes + 4, swapCameras, out.v);
        default:
            return Status::invalid;
    }
}

Status tov::decodeDepthPair(const void* container, _tagCALIBRATIONDATA& out) {
    // Being all 0, the array also serves for short segments: arrange reads zeros where the segment
    // has ended. More than 512 bytes are refused.
    std::array<double, 64> d{};
    size_t bytes = 0;
    TOV_TRY(calDataReadSegment(container, d, 0, bytes));
    // 256 bytes are 32 values and leave the odd-order slots 0; 304 bytes are 38 and fill them.
    calDataRgbdToFloatRecord(d.data(), bytes / sizeof(double), out);
    return finite(out.v);
}

const TovGeomkitVersion* TOV_GEOMKIT_GetVersion() {
    // Static, so the pointer stays good for the whole run and the caller has nothing to release.
    static constexpr TovGeomkitVersion kVersion = {
        {1, 0, 12523, 49}, "TOV_GEOMKIT_1.0.12523.49", "12/22/2026", "All rights reserved."};
    return &kVersion;
}

int32_t TOV_GEOMKIT_Decode(const void* container, int32_t size, double* out, uint32_t capacity) {
    // `capacity` counts doubles. Two are the least, because the test at the end looks at out[0]
    // and out[1].
    if (!container || !out || size != tov::kContainerSize || capacity < 2) return tov::refuseArgument();
    uint16_t type = 0;
    const Status status = tov::calDataDecodeDoubles(container, {out, capacity}, type);
    if (status != Status::ok) return tov::answer(status);
    return tov::answer(out[0] > kLeastFocal && out[1] > kLeastFocal ? Status::ok : Status::invalid);
}

int32_t TOV_GEOMKIT_Decode_sc(const void* container, int32_t size, double* out, uint32_t capacity) {
    if (capacity < 32) return tov::refuseArgument();
    const int32_t status = TOV_GEOMKIT_Decode(container, size, out, capacity);
    // The decoder has already refused a null `out`, and this keeps the copy away from it. Other
    // failures don't end the call: the 32 doubles are swapped whatever `status` is.
    if (!out) return status;
    PairRecord r;
    std::copy_n(out, 32, r.v.begin());
    calDataSwapCamerasD(r);
    std::copy_n(r.v.begin(), 32, out);
    return status;
}

// `out` must have room for 64 doubles, since nothing here can learn its real size.
int32_t TOV_GEOMKIT_Decode_RGBD(const void* container, double* out) {
    return TOV_GEOMKIT_Decode_EX(container, 0, out, 64, 0);
}

// Gives one segment by its index without interpreting it. The unnamed argument is ignored, and
// null pointers are refused in calDataReadSegment.
int32_t TOV_GEOMKIT_Decode_EX(const void* container, int32_t, double* out, uint32_t capacity,
                              uint32_t index) {
    size_t bytes = 0;
    return tov::answer(tov::calDataReadSegment(container, {out, capacity}, index, bytes));
}

int32_t TOV_GEOMKIT_DecodeD(const void* c, int32_t size, CalibRecordD24* out) {
    return calDataDecodeDCore(c, size, 0, false, out);
}
int32_t TOV_GEOMKIT_DecodeD_sc(const void* c, int32_t size, CalibRecordD24* out) {
    return calDataDecodeDCore(c, size, 0, true, out);
}
// Only a `flip` of 1 has an effect; other values decode as TOV_GEOMKIT_DecodeD does.
int32_t TOV_GEOMKIT_DecodeDWithFlip(const void* c, int32_t size, int32_t flip, CalibRecordD24* out) {
    return calDataDecodeDCore(c, size, flip, false, out);
}
int32_t TOV_GEOMKIT_DecodeD_scWithFlip(const void* c, int32_t size, int32_t flip, CalibRecordD24* out) {
    return calDataDecodeDCore(c, size, flip, true, out);
}

int32_t TOV_GEOMKIT_DecodeF(const void* blob, int32_t size, CalibRecordF24* out) {
    return blob && out ? tov::answer(tov::decodePair(blob, size, false, *out)) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_DecodeF_sc(const void* blob, int32_t size, CalibRecordF24* out) {
    return blob && out ? tov::answer(tov::decodePair(blob, size, true, *out)) : tov::refuseArgument();
}

int32_t TOV_GEOMKIT_DecodeF_RGBD(const void* container, _tagCALIBRATIONDATA* out) {
    return out ? tov::answer(tov::decodeDepthPair(container, *out)) : tov::refuseArgument();
}

int32_t TOV_GEOMKIT_DecodeD_RGBD(const void* container, CalibRecordD24* out) {
    if (!out) return tov::refuseArgument();
    std::array<double, 64> d{};
    size_t bytes = 0;
    const Status status = tov::calDataReadSegment(container, d, 0, bytes);
    if (status != Status::ok) return tov::answer(status);
    // Both cameras stand three places later than in kPairPlaces, 3 for 0 and 13 for 10, and the
    // run from 26 comes from 35. These 21 values follow the three that are converted from d[32] to
    // d[34].
    constexpr auto kPlaces = tov::places<21>(Run(35, 3), Run(8, 2), Run(11, 2), 10, Run(18, 2), Run(21, 2),
                                             20, Run(3, 4), Run(13, 4));
    KSSC_Angle2Rad_Convert(d[32], d[33], d[34], out->v);
    arrange(kPlaces, d.data(), out->v + 3);
    return tov::answer(finite(out->v));
}

int32_t TOV_GEOMKIT_GetDistortionTable(const double* record, double* first, double* second) {
    if (!record || !first || !second) return tov::refuseArgument();
    // The tables are values 18 to 27 and 46 to 55, so `record` must have at least 56 doubles.
    std::copy_n(record + 18, 10, first);
    std::copy_n(record + 46, 10, second);
    return TOV_OK;
}
