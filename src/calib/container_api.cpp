// The functions of tovalin/calibration.h that deal with containers as such.
#include <algorithm>
#include <array>
#include <bit>
#include <new>
#include <utility>

#include "calib/answer.h"
#include "calib/container.h"
#include "calib/pair_record.h"
#include "tovalin/calibration.h"

using tov::kContainerSize;

// What the caller holds as a handle. Init hands one out only if its container is valid, and the
// container is a copy, so the stored bytes may go away after Init.
struct CalibDecomposer {
    tov::CalibContainer container;
};

namespace {

/// Copies what fits. Records of 32 doubles are followed by a 0, which readers of longer ones look at.
int32_t copyOut(std::span<const uint8_t> data, void* out, int32_t outSize,
                const char* call = __builtin_FUNCTION()) {
    constexpr size_t kPair = 256;
    // The default of `call` is evaluated where copyOut is called, so the name passed on is that of
    // the exported function and not of this helper.
    if (!out || outSize < 0) return tov::refuseArgument(call);
    const size_t room = static_cast<size_t>(outSize);
    auto* const to = static_cast<uint8_t*>(out);
    // A short buffer is no error: it gets the first `outSize` bytes, and the caller still sees
    // TOV_OK.
    std::copy_n(data.begin(), std::min(data.size(), room), to);
    // A record of 256 bytes gets its 0 only from 264 bytes of room on; with less, nothing is
    // written behind it.
    if (data.size() == kPair && room >= kPair + sizeof(double)) std::fill_n(to + kPair, sizeof(double), 0);
    return TOV_OK;
}

// Guards each use of a caller's index, because segment() itself doesn't test it. The null test has
// to come first.
bool has(const CalibDecomposer* d, int32_t index) { return d && index >= 0 && index < d->container.count(); }

/// A segment of type `pair`, or of the longer type after it; `kind` is where the record says that it is one.
int32_t interpret(int pair, size_t kind, uint32_t type, int32_t size, const CalibRecord32* record,
                  CalibInterpRecord* result, const char* call = __builtin_FUNCTION()) {
    // With kSameView as `pair`, 0xFFB1 needs 256 bytes and 0xFFB2 needs 512. 0xFFB3 counts as 32
    // doubles here and is then refused, as it isn't `pair` itself.
    const int doubles = static_cast<int>(type) - pair == 1 ? 64 : 32;
    if (!record || !result || (static_cast<int>(type) != pair && doubles == 32) || size != doubles * 8)
        return tov::refuseArgument(call);
    CalibInterpRecord& out = *result;
    const double* const v = record->v;
    // Even for the longer type, only values among the first 32 are read from here on.
    out.kind = v[kind];
    std::copy_n(v + 20, 3, out.rotation);
    std::copy_n(v + 26, 3, out.translation);
    for (int i = 0; i < 2; ++i) {
        // Camera i has the ten values from 10i on. Its last two each hold two things: the size
        // goes to width or height, and the rest becomes a tangential coefficient. c[4] isn't
        // passed on.
        const double* const c = v + 10 * i;
        const tov::Packed width(c[8]), height(c[9]);
        out.fx[i] = c[0], out.fy[i] = c[1], out.cx[i] = c[2], out.cy[i] = c[3];
        std::copy_n(c + 5, 3, out.radial[i]);
        out.width[i] = width.size, out.height[i] = height.size;
        out.tangential[i][0] = width.rest, out.tangential[i][1] = height.rest;
    }
    return TOV_OK;
}

}  // namespace

int32_t TovCalibDataComposeN(const uint32_t* types, const void* const* payloads, const int32_t* sizes,
                             uint32_t count, void* out) {
    std::array<tov::Segment, 200> segments;
    // The limit on `count` keeps the loop inside the fixed array. A count of 0 passes here and is
    // refused by composeContainer.
    if (!types || !payloads || !sizes || !out || count > segments.size()) return tov::refuseArgument();
    for (uint32_t i = 0; i < count; ++i) {
        // A negative size has to stop here, since as size_t it would become a huge length.
        if (!payloads[i] || sizes[i] < 1) return tov::refuseArgument();
        // Types keep their low 16 bits, so 0x1FFB1 is stored as 0xFFB1. The segment only points to
        // the payload, which must last until the container is composed.
        segments[i] = {static_cast<uint16_t>(types[i]),
                       {static_cast<const uint8_t*>(payloads[i]), static_cast<size_t>(sizes[i])}};
    }
    // Just the filled part goes on; the unused segments behind it are not meant to be written.
    return tov::answer(tov::composeContainer(std::span(segments).first(count), static_cast<uint8_t*>(out)));
}

int32_t TovCalibDataCompose(uint32_t type, const void* payload, int32_t size, void* out) {
    // The addresses of the parameters serve as arrays of length one.
    return TovCalibDataComposeN(&type, &payload, &size, 1, out);
}

int32_t TovCalibDataCompose2(uint32_t type1, const void* payload1, int32_t size1, uint32_t type2,
                             const void* payload2, int32_t size2, void* out) {
    const uint32_t types[] = {type1, type2};
    const void* const payloads[] = {payload1, payload2};
    const int32_t sizes[] = {size1, size2};
    return TovCalibDataComposeN(types, payloads, sizes, 2, out);
}

int32_t TovCalibDataDecomposerInit(const void* container, CalibDecomposer** out) {
    if (!out) return tov::refuseArgument();
    *out = nullptr;
    // By now the caller's handle is null, so after any later failure it can still be given to
    // Uninit, where deleting null does nothing.
    if (!container) return tov::refuseArgument();
    // Without std::nothrow a failed allocation would throw through the exported function instead
    // of giving TOV_NO_MEMORY.
    auto* const d = new (std::nothrow) CalibDecomposer{tov::CalibContainer(container)};
    if (!d) return TOV_NO_MEMORY;
    if (!d->container.valid()) {
        delete d;
        return tov::answer(tov::Status::invalid);
    }
    *out = d;
    return TOV_OK;
}

void TovCalibDataDecomposerUninit(CalibDecomposer* d) { delete d; }

// Gives 1 for big-endian doubles and 0 otherwise. Callers of GetDataSegmentData need it, because
// that function copies the bytes without changing their order.
int32_t TovCalibDataDecomposerGetEndianess(const CalibDecomposer* d, uint64_t* out) {
    if (!d || !out) return tov::refuseArgument();
    *out = d->container.bigEndian();
    return TOV_OK;
}

int32_t TovCalibDataDecomposerGetDataSegmentCnt(const CalibDecomposer* d, uint32_t* out) {
    if (!d || !out) return tov::refuseArgument();
    *out = static_cast<uint32_t>(d->container.count());
    return TOV_OK;
}

int32_t TovCalibDataDecomposerGetDataSegmentInfo(const CalibDecomposer* d, int32_t index,
                                                 CalibSegmentInfo* out) {
    if (!has(d, index) || !out) return tov::refuseArgument();
    const tov::Segment s = d->container.segment(index);
    *out = {s.type, static_cast<uint32_t>(s.data.size())};
    return TOV_OK;
}

int32_t TovCalibDataDecomposerGetDataSegmentData(const CalibDecomposer* d, int32_t index, void* out,
                                                 int32_t outSize) {
    // The bytes go out as they are stored; CalibContainer::read, which would turn the doubles
    // round, isn't used here.
    return has(d, index) ? copyOut(d->container.segment(index).data, out, outSize) : tov::refuseArgument();
}

int32_t TovCalibDataDecompose32D(const void* container, void* out, int32_t outSize) {
    if (!container) return tov::refuseArgument();
    // The temporary container lives until the end of this statement, so the span into it holds
    // while copyOut works. Nobody asks whether the container is valid.
    return copyOut(tov::CalibContainer(container).legacyPayload(), out, outSize);
}

int32_t TovCalibDataDecompose64D(const void* container, void* out, int32_t outSize) {
    if (!container || !out || outSize != 512) return tov::refuseArgument();
    // Byte k in reading order is stored at 2047 - k, so the first 512 bytes are the last 512
    // stored, reversed. The directory plays no part.
    const auto* const end = static_cast<const uint8_t*>(container) + kContainerSize;
    std::reverse_copy(end - 512, end, static_cast<uint8_t*>(out));
    return TOV_OK;
}

int32_t TovCalibDataDecompose32D_Tricam(const void* container, void* first, void* second, int32_t outSize) {
    if (!container || !first || !second || outSize != 256) return tov::refuseArgument();
    const auto* const end = static_cast<const uint8_t*>(container) + kContainerSize;
    std::reverse_copy(end - 256, end, static_cast<uint8_t*>(first));
    // Bytes 256 to 511 in reading order are stored from 1791 down to 1536, just before those of
    // the first record.
    std::reverse_copy(end - 512, end - 256, static_cast<uint8_t*>(second));
    return TOV_OK;
}

// Only reverses the 2048 bytes in place, so a second call restores them. There is no test for
// null.
void TovEncryptCalibData(void* container) {
    auto* const bytes = static_cast<uint8_t*>(container);
    std::reverse(bytes, bytes + kContainerSize);
}

uint16_t TovCalibGetCheckSum16(const void* data, uint32_t size) {
    return tov::checksum({static_cast<const uint8_t*>(data), size});
}

int32_t TovCalibUtils_IsDeviceBigEndian() { return std::endian::native == std::endian::big; }
int32_t TovIsDeviceBigEndian() { return TovCalibUtils_IsDeviceBigEndian(); }

// `count` is in doubles, not bytes, and each one is reversed in place.
void TovCalibUtils_ReverseDoubleEndianess(void* data, uint32_t count) {
    auto* bytes = static_cast<uint8_t*>(data);
    for (; count > 0; --count, bytes += sizeof(double)) std::reverse(bytes, bytes + sizeof(double));
}

// Takes 0xFFC1 or 0xFFC2 and reads the kind from value 30; the variant for one field of view reads
// value 31. The unnamed argument is ignored.
int32_t TovCalibDataInterpretWT(uint32_t type, const CalibRecord32* record, int32_t size, uint64_t,
                                CalibInterpRecord* out) {
    return interpret(tov::kWideTele, 30, type, size, record, out);
}
int32_t TovCalibDataInterpretSameFOV(uint32_t type, const CalibRecord32* record, int32_t size, uint64_t,
                                     CalibInterpRecord* out) {
    return interpret(tov::kSameView, 31, type, size, record, out);
}

void swapData(int32_t* a, int32_t* b) { std::swap(*a, *b); }
