// The container of module calibration: 2048 bytes with up to 200 typed segments, a directory with checksums
// and a trailer, stored from the last byte to the first.
//
//     0        payloads, back to back
//     ...      filler
//     2024-8i  entry i: type, offset, size, checksum, each 16 bits big-endian
//     2037     bit 0: the doubles inside are big-endian
//     2038     number of segments, 16 bits big-endian
//     2040     eight bytes 0xFF
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/status.h"

namespace tov {

inline constexpr int kContainerSize = 2048;

enum SegmentType : uint16_t {
    kSameView = 0xFFB1,      ///< a pair with one field of view: 32 doubles
    kSameViewLong = 0xFFB2,  ///< 64 doubles
    kWideTele = 0xFFC1,
    kWideTeleLong = 0xFFC2,
    kPair = 0xFFC3,
    kMakers = 0xFFD1,  ///< the maker's own 48 doubles
    kOther = 0xFFE1,
};

/// Statuses that only containers have.
inline constexpr Status kSegmentsDontFit = static_cast<Status>(9);
inline constexpr Status kNoSuchSegment = static_cast<Status>(32768);
inline constexpr Status kSegmentTooLarge = static_cast<Status>(32769);

struct Segment {
    uint16_t type;
    std::span<const uint8_t> data;
};

/// A container in reading order. It copies what it reads; the caller's bytes stay as they are.
class CalibContainer {
  public:
    explicit CalibContainer(const void* stored);

    /// Whether trailer, directory and all checksums are right.
    bool valid() const { return valid_; }
    int count() const { return count_; }
    Segment segment(int index) const;
    bool bigEndian() const { return (bytes_[2037] & 1) != 0; }

    /// As much of a segment as fits, its doubles in this machine's order; returns the number of bytes.
    size_t read(int index, std::span<double> out) const;

    /// What older readers took from containers without a directory: the bytes from the start on.
    std::span<const uint8_t> legacyPayload() const;

  private:
    bool check();
    int word(int at) const {
        return bytes_[static_cast<size_t>(at)] << 8 | bytes_[static_cast<size_t>(at) + 1];
    }

    std::array<uint8_t, kContainerSize> bytes_;
    int count_ = 0;
    bool valid_ = false;
};

/// The sum of all bytes.
uint16_t checksum(std::span<const uint8_t> data);

/// Writes a container. Invalid without segments, with more than 200 or an empty one.
Status composeContainer(std::span<const Segment> segments, uint8_t out[kContainerSize]);

}  // namespace tov
