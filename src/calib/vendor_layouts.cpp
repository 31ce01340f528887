// The decoders of tovalin/calibration.h for other consumers: every record is a list of where its floats come
// from.
#include <algorithm>
#include <cstring>

#include "base/numeric.h"
#include "calib/answer.h"
#include "calib/container.h"
#include "calib/decode.h"
#include "calib/pair_record.h"
#include "tovalin/calibration.h"

namespace {

using tov::arrange;
using tov::kZero;
using tov::places;
using tov::Places;
using tov::Run;
using tov::Status;

// ---- chip maker ----

/// What follows the 32 values of a pair.
enum Derived : uint8_t {
    // Slots 0 to 31 hold the decoded pair, so the derived values start at 32. decodeForChip fills
    // four per camera in the order width, height, rest of width, rest of height, which puts camera
    // 1's rests in 34 and 35.
    kWidth1 = 32,  ///< and the height
    kP1Camera1 = 34,
    kWidth2 = 36,
    kP1Camera2 = 38,
    kTurn = 40,  ///< the three angles, negated
    kOne = 43,
    kMinusOne,
    kVersion,
    kDerivedEnd
};

// Each entry names the slot that its float is copied from, and a Run takes consecutive slots:
// Run(10, 4) yields v[10] to v[13]. The template argument is the record's length, and the entries
// add up to it.
constexpr auto kShortRecord =
    places<38>(kOne, kMinusOne, kZero, Run(kWidth1, 2), Run(0, 4), kZero, Run(kWidth2, 2), Run(10, 4),
               Run(kTurn, 3), Run(26, 3), Run(2, 2), Run(5, 3), Run(kP1Camera1, 2), Run(12, 2), Run(15, 3),
               Run(kP1Camera2, 2), kMinusOne, kMinusOne);

// Starts with the version, unlike the short record, and gives each camera's size twice, around a
// zero.
constexpr auto kLongRecord =
    places<59>(kVersion, kOne, kMinusOne, kMinusOne, Run(kWidth1, 2), kZero, Run(kWidth1, 2), Run(kZero, 4),
               kMinusOne, kMinusOne, Run(kWidth2, 2), kZero, Run(kWidth2, 2), Run(kZero, 6), kMinusOne, kZero,
               Run(0, 4), Run(kZero, 2), Run(10, 4), kZero, Run(kTurn, 3), Run(26, 3), Run(2, 2), Run(5, 3),
               Run(kP1Camera1, 2), Run(12, 2), Run(15, 3), Run(kP1Camera2, 2));

// Decodes 32 doubles, adds the derived slots and only then lets the layout pick, so `out` must
// hold N floats. As a default argument, __builtin_FUNCTION() yields the caller's name, so failures
// are reported under the exported function.
template <size_t N>
int32_t decodeForChip(const void* container, int32_t size, const Places<N>& layout, float* out,
                      const char* call = __builtin_FUNCTION()) {
    if (!container || !out || size != tov::kContainerSize) return tov::refuseArgument(call);
    double v[kDerivedEnd];
    uint16_t type = 0;
    const Status status = tov::calDataDecodeDoubles(container, std::span(v).first(32), type);
    if (status != Status::ok) return tov::answer(status, call);
    // Slots 8 and 9 pack camera 1's width and height, 18 and 19 camera 2's. The rests must land
    // two slots behind the sizes, where kP1Camera1 and kP1Camera2 point.
    for (const auto& [packed, to] : {std::pair{v + 8, v + kWidth1}, {v + 18, v + kWidth2}}) {
        const tov::Packed width(packed[0]), height(packed[1]);
        to[0] = width.size, to[1] = height.size, to[2] = width.rest, to[3] = height.rest;
    }
    // The originals in slots 23 to 25 stay as they are; both layouts read these negated copies.
    for (int i = 0; i < 3; ++i) v[kTurn + i] = -v[23 + i];
    v[kOne] = 1, v[kMinusOne] = -1, v[kVersion] = 11001;
    arrange(layout, v, out);
    return TOV_OK;
}

// ---- depth cameras ----

constexpr int kDepthFloats = 79, kDepthBytes = 316;

/// What follows the floats of a depth camera's segment.
enum DepthDerived : uint8_t {
    // The segment itself takes slots 0 to 78. Behind it come the packed sizes in 79 to 82, the
    // matrix in 83 to 91 and the count in 92.
    kPackedSize1 = kDepthFloats,
    kPackedSize2 = kPackedSize1 + 2,
    kRotation = kPackedSize2 + 2,
    kCount = kRotation + 9,
    kDepthEnd
};

// The record's first float is its own length, so the template argument and the value put into
// s[kCount] must change together.
constexpr auto kTimeOfFlight =
    places<55>(kCount, Run(1, 2), Run(19, 8), Run(29, 10), Run(41, 2), Run(kRotation, 9), Run(46, 8),
               Run(55, 2), Run(7, 2), 54, 18, Run(13, 2), Run(kZero, 7));

constexpr auto kPairWithOddOrders =
    places<38>(Run(19, 5), Run(57, 3), Run(kPackedSize1, 2), Run(31, 5), Run(63, 3), Run(kPackedSize2, 2),
               Run(43, 11), kZero, Run(60, 3), Run(66, 3));

constexpr auto kCalibrationData =
    places<30>(Run(43, 3), Run(49, 3), Run(57, 2), Run(kPackedSize1, 2), Run(59, 4), Run(63, 2),
               Run(kPackedSize2, 2), Run(65, 4), Run(19, 4), Run(31, 4));

// Common path of the three depth records. A segment may be longer than 316 bytes, but what follows
// them is ignored.
template <size_t N>
int32_t arrangeDepth(const void* segment, int32_t size, const Places<N>& layout, float* out, uint32_t* count,
                     const char* call) {
    if (!segment || !out || size < kDepthBytes) return tov::refuseArgument(call);
    float s[kDepthEnd];
    std::memcpy(s, segment, kDepthBytes);
    // These four slots carry the bits of int32 values among the floats. Copying the bytes out
    // recovers the integer, which a cast of s[i] would not.
    for (const int i : {7, 8, 13, 14}) {
        int32_t whole;
        std::memcpy(&whole, s + i, sizeof whole);
        s[i] = static_cast<float>(whole);
    }
    // Packs a size as size times 100 plus rest: 640 in s[29] and 3 in s[27] give 64003. Likewise
    // 30 goes with 28, 41 with 39 and 42 with 40.
    for (int i = 0; i < 2; ++i) {
        s[kPackedSize1 + i] = s[29 + i] * 100 + s[27 + i];
        s[kPackedSize2 + i] = s[41 + i] * 100 + s[39 + i];
    }
    s[kCount] = 55;
    // Only kTimeOfFlight picks the resulting matrix; the other two layouts copy the vector in
    // slots 43 to 45 itself.
    const double turn[] = {s[43], s[44], s[45]};
    _tag_Matrix3 rotation;
    tovRodriguesVec2Mat(turn, &rotation, nullptr);
    std::copy_n(rotation.m, 9, s + kRotation);
    arrange(layout, s, out);
    // The count is optional, and a refused call leaves it untouched.
    if (count) *count = N;
    return TOV_OK;
}

int32_t calDataTofToRecord(const void* segment, int32_t size, float* out, uint32_t* count,
                           const char* call = __builtin_FUNCTION()) {
    return arrangeDepth(segment, size, kTimeOfFlight, out, count, call);
}
int32_t calDataRgbdV2ToRecord(const void* segment, int32_t size, float* out, uint32_t* count,
                              const char* call = __builtin_FUNCTION()) {
    return arrangeDepth(segment, size, kPairWithOddOrders, out, count, call);
}
int32_t calDataRgbdV2F30ToRecord(const void* segment, int32_t size, float* out, uint32_t* count,
                                 const char* call = __builtin_FUNCTION()) {
    return arrangeDepth(segment, size, kCalibrationData, out, count, call);
}

/// Fills a record from a container's first segment.
int32_t fromContainer(const void* container, int32_t size, decltype(calDataTofToRecord)& fill, float* out,
                      uint32_t* count, bool zerosMayFollow = false, const char* call = __builtin_FUNCTION()) {
    // A null `out` passes here and is refused by `fill`, after the container has been read.
    if (!container || size != tov::kContainerSize) return tov::refuseArgument(call);
    double segment[tov::kContainerSize / sizeof(double)];
    size_t bytes = 0;
    const Status status = tov::calDataReadFirstSegment(container, segment, bytes);
    if (status != Status::ok) return tov::answer(status, call);
    // Handing `call` on keeps the exported name in the report. With zerosMayFollow, the size check
    // in arrangeDepth sees the size of the whole buffer instead of the bytes read.
    return fill(segment, static_cast<int32_t>(zerosMayFollow ? sizeof segment : bytes), out, count, call);
}

// ---- versions ----

constexpr uint32_t kVersionMark = 0x544F5612;
// Positions count doubles: the depth pair fills 2 to 39, and the plain pair begins right behind it
// at 40.
constexpr size_t kVersionedDoubles = 82, kDepthPair = 2, kDepthPairDoubles = 38, kPlainPair = 40;

constexpr auto kVersionedData = places<30>(Run(72, 6), Run(45, 2), Run(48, 2), 47, Run(kZero, 3), Run(55, 2),
                                           Run(58, 2), 57, Run(kZero, 3), Run(40, 4), Run(50, 4));

}  // namespace

int32_t TOV_GEOMKIT_DecodeForMTK(const void* container, int32_t size, float* out) {
    return decodeForChip(container, size, kShortRecord, out);
}
int32_t TOV_GEOMKIT_DecodeForMTK59(const void* container, int32_t size, float* out) {
    return decodeForChip(container, size, kLongRecord, out);
}

// The container's size is ignored. The room needed at `out` depends on the mode: 656 bytes for
// mode 0, 304 for mode 1, a CalibRecord32 for 2 and a _tagCALIBRATIONDATA for 3 and 4.
int32_t TOV_GEOMKIT_Decode_V3(const void* container, int32_t, uint32_t mode, void* out) {
    if (!out) return tov::refuseArgument();
    // Zeroed first, so doubles that the reader leaves unwritten count as 0.
    double v[kVersionedDoubles] = {};
    size_t bytes = 0;
    const Status status = tov::calDataReadSegment(container, v, 0, bytes);
    if (status != Status::ok) return tov::answer(status);
    // The mark is stored as a double, which holds any 32-bit integer exactly, so comparing for
    // equality works.
    if (tov::truncSat<uint32_t>(v[0]) != kVersionMark) return tov::answer(Status::invalid);
    // Checked after the container, so a bad container is what gets reported when both are wrong.
    if (mode > 4) return tov::refuse(TOV_INVALID, "modes are 0 to 4");
    _tagCALIBRATIONDATA data{};
    switch (mode) {
        case 0:
            std::memcpy(out, v, sizeof v);
            return TOV_OK;
        case 1:
            std::memcpy(out, v + kDepthPair, kDepthPairDoubles * sizeof(double));
            return TOV_OK;
        case 2:
            std::memcpy(out, v + kPlainPair, sizeof(CalibRecord32));
            return TOV_OK;
        case 3:
            tov::calDataRgbdToFloatRecord(v + kDepthPair, kDepthPairDoubles, data);
            break;
        default:
            arrange(kVersionedData, v, data.v);
    }
    std::memcpy(out, &data, sizeof data);
    return TOV_OK;
}

int32_t TOV_GEOMKIT_Decode_RGBD_TOF(const void* container, int32_t size, float* out, uint32_t* count) {
    return fromContainer(container, size, calDataTofToRecord, out, count);
}
int32_t TOV_GEOMKIT_Decode_RGBD_TOF_ZQ(const void* segment, int32_t size, float* out, uint32_t* count) {
    return calDataTofToRecord(segment, size, out, count);
}
int32_t TOV_GEOMKIT_DecodeF_RGBD_V2(const void* container, int32_t size, float* out, uint32_t* count) {
    return fromContainer(container, size, calDataRgbdV2ToRecord, out, count);
}
int32_t TOV_GEOMKIT_DecodeF_RGBD_V2_ZQ(const void* segment, int32_t size, float* out, uint32_t* count) {
    return calDataRgbdV2ToRecord(segment, size, out, count);
}
// A null `out` is passed on as null instead of being dereferenced, and arrangeDepth refuses it.
int32_t TOV_GEOMKIT_DecodeF_RGBD_V2_F30(const void* container, int32_t size, _tagCALIBRATIONDATA* out) {
    return fromContainer(container, size, calDataRgbdV2F30ToRecord, out ? out->v : nullptr, nullptr, true);
}
int32_t TOV_GEOMKIT_DecodeF_RGBD_V2_F30_ZQ(const void* segment, int32_t size, _tagCALIBRATIONDATA* out) {
    return calDataRgbdV2F30ToRecord(segment, size, out ? out->v : nullptr, nullptr);
}
