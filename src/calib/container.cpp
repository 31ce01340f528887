/*
 * Reads a stored container into reading order and checks it once, in the constructor, and builds
 * new ones from segments. Both directions rest on one address rule: entry i starts at 2024 - 8i,
 * so the directory grows down towards the payloads. A failed check leaves the count at 0, and
 * callers must keep their index below the count, since segment() and read() don't test it.
 */
#include "calib/container.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

namespace tov {
namespace {

constexpr int kFirstEntry = 2024, kEntrySize = 8, kMostSegments = 200;
constexpr uint8_t kFillerMask = 0x5A;

bool knownType(int type) {
    constexpr int kTypes[] = {kSameView, kSameViewLong, kWideTele, kWideTeleLong, kPair, kMakers, kOther};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

}  // namespace

// Only the low 16 bits of the sum stay: 300 bytes of 0xFF add up to 76500 and give 10964. No bytes
// give 0.
uint16_t checksum(std::span<const uint8_t> data) {
    return static_cast<uint16_t>(std::accumulate(data.begin(), data.end(), 0u));
}

CalibContainer::CalibContainer(const void* stored) {
    const auto* const from = static_cast<const uint8_t*>(stored);
    std::reverse_copy(from, from + kContainerSize, bytes_.begin());
    valid_ = check();
    // check() sets the count before it has looked at the entries, so a failure has to take it
    // back.
    if (!valid_) count_ = 0;
}

bool CalibContainer::check() {
    if (!std::all_of(bytes_.begin() + 2040, bytes_.end(), [](uint8_t b) { return b == 0xFF; })) return false;
    count_ = word(2038);
    if (count_ > kMostSegments) return false;
    for (int i = 0; i < count_; ++i) {
        const int entry = kFirstEntry - kEntrySize * i, offset = word(entry + 2), size = word(entry + 4);
        // The bounds come before the checksum because segment() cuts its span from these same
        // numbers. Offset 1791 with size 256 ends at 2047 and passes; offset 1792 doesn't.
        if (!knownType(word(entry)) || size == 0 || offset + size > kContainerSize - 1) return false;
        if (checksum(segment(i).data) != word(entry + 6)) return false;
    }
    return true;
}

Segment CalibContainer::segment(int index) const {
    const int entry = kFirstEntry - kEntrySize * index;
    return {static_cast<uint16_t>(word(entry)),
            std::span(bytes_).subspan(static_cast<size_t>(word(entry + 2)),
                                      static_cast<size_t>(word(entry + 4)))};
}

size_t CalibContainer::read(int index, std::span<double> out) const {
    const std::span<const uint8_t> data = segment(index).data;
    const size_t bytes = std::min(data.size(), out.size_bytes());
    auto* const to = reinterpret_cast<uint8_t*>(out.data());
    std::copy_n(data.begin(), bytes, to);
    if (bigEndian() != (std::endian::native == std::endian::big)) {
        // `out` holds whole doubles, so the last step stays inside it even when a segment's size
        // isn't a multiple of eight.
        for (size_t i = 0; i < bytes; i += sizeof(double)) std::reverse(to + i, to + i + sizeof(double));
    }
    return bytes;
}

std::span<const uint8_t> CalibContainer::legacyPayload() const {
    // The size in entry 0 counts even if the check failed, hence the limit: 0xFFFF gives 2048
    // bytes.
    return std::span(bytes_).first(static_cast<size_t>(std::min(word(kFirstEntry + 4), kContainerSize)));
}

Status composeContainer(std::span<const Segment> segments, uint8_t out[kContainerSize]) {
    const int count = static_cast<int>(segments.size());
    if (count < 1 || count > kMostSegments) return Status::invalid;
    size_t total = 0;
    for (const Segment& s : segments) {
        if (s.data.empty()) return Status::invalid;
        total += s.data.size();
    }
    // Two payloads of 256 bytes need 512 + 16 + 16 = 544. Within this limit the payloads end at or
    // before the lowest entry.
    if (total + static_cast<size_t>(kEntrySize) * segments.size() + 16 > kContainerSize)
        return kSegmentsDontFit;

    std::array<uint8_t, kContainerSize> bytes{};
    const auto putWord = [&](int at, size_t value) {
        bytes[static_cast<size_t>(at)] = static_cast<uint8_t>(value >> 8);
        bytes[static_cast<size_t>(at) + 1] = static_cast<uint8_t>(value);
    };
    std::fill(bytes.begin() + 2040, bytes.end(), uint8_t{0xFF});
    putWord(2038, segments.size());
    bytes[2037] = std::endian::native == std::endian::big ? 1 : 0;
    size_t offset = 0;
    for (int i = 0; i < count; ++i) {
        const Segment& s = segments[static_cast<size_t>(i)];
        const int entry = kFirstEntry - kEntrySize * i;
        putWord(entry, s.type);
        putWord(entry + 2, offset);
        putWord(entry + 4, s.data.size());
        putWord(entry + 6, checksum(s.data));
        std::copy(s.data.begin(), s.data.end(), bytes.begin() + static_cast<std::ptrdiff_t>(offset));
        offset += s.data.size();
    }
    const std::span<const uint8_t> pattern = segments[0].data;
    const size_t end = static_cast<size_t>(kFirstEntry - kEntrySize * (count - 1));
    // With those two payloads the filler runs from 512 up to 2016, and byte 512 is the first
    // payload byte XOR 0x5A. The modulo needs the first segment not to be empty, which was tested
    // above.
    for (size_t i = offset; i < end; ++i) bytes[i] = pattern[(i - offset) % pattern.size()] ^ kFillerMask;
    std::reverse_copy(bytes.begin(), bytes.end(), out);
    return Status::ok;
}

}  // namespace tov
